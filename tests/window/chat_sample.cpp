/*
 * Fills a window's state with made-up content, so that its pages can be shown without a model or a
 * real project. fill_with_sample() sets the parts all views share, namely project, git and
 * options, and then `what` decides how far it goes: it stops for the home page, opens a settings
 * page, hands over to the hard cases, or builds a conversation of two turns. Both conversations
 * are put together as a local ThreadState and moved into the window at the end.
 */
#include "tests/window/chat_sample.h"

#include "app/chat/chat_memory.h"
#include "app/parts/settings_memory.h"

namespace zelk::app {
namespace {

// The kind serves as the name as well and the title stays empty. Diffs aren't covered here; a call
// that has some gets them afterwards.
ToolCallItem call(std::string id, std::string kind, std::string status, std::string input,
                  std::string output = "") {
    return {.id = id,
            .name = kind,
            .title = "",
            .kind = kind,
            .status = status,
            .output_text = output,
            .raw_input = input};
}

// One answer with the usual kinds of markup: bold and italic text, inline code, a numbered list, a
// code block, a table, a note, a named link and a bare address, and a last line with suggested
// follow-ups.
constexpr std::string_view kAnswer =
    R"(The window flickers because each row is **drawn twice** in one frame. Two places ask for it:

1. `Canvas::fill` is called from the list and again from its rows
2. the *hover* look paints over both

Here is the change that mends it:

```rust
fn paint(&self, canvas: &mut Canvas) {
    // Only what changed is drawn
    for row in self.rows.iter().filter(|row| row.changed) {
        canvas.fill(row.bounds, "surface", 0.5);
    }
}
```

| Painter | Before | After |
|---|---|---|
| Raster | 11.2 ms | 4.1 ms |
| OpenGL | 3.0 ms | 0.9 ms |

> [!NOTE]
> Frames that change nothing cost nothing now.

More about it stands in [the notes](https://example.com/notes) and at https://example.com/a/long/path/that/is/cut/somewhere/here.html.

[[followups: Add a test for it | Measure it on a large list | Show me where else this happens]])";

// Text that strains the layout: a path and a word without a place to break, Arabic from right to
// left with code in its midst, a very long line of code, a wide table, nested check boxes and
// formulas. The same `make` block stands here twice, so two blocks of one message have equal
// content.
constexpr std::string_view kHard =
    R"(An address without a place to break: `/usr/share/applications/a/very/long/path/that/nobody/would/ever/type/by/hand/but/tools/do/all/the/time.desktop` and aVeryLongWordWithoutAnySpaceInItThatGoesOnAndOnAndOnUntilTheLineIsFullAndThenSomeMoreOfItComesAfterThat.

النص العربي يبدأ من اليمين ويحتوي على `run(x)` في وسطه، ثم ينتهي هنا.

1. افتح `main.cpp`
2. شغّل الاختبارات

> اقتباس قصير

```cpp
const std::unordered_map<std::string, std::vector<std::pair<std::string, int>>> everything = collect_everything_that_there_is(first_argument, second_argument, third_argument);
```

| Name | Kind | Default | What it does | Since | Notes |
|---|---|---|---|---|---|
| `compact_composer` | flag | true | Keeps the composer on one line while little is typed | 1.0 | none |
| `show_task_title` | flag | true | Greets | 1.2 | see https://example.com/notes/that/are/long |

1. one
   - [x] nested and done
   - [ ] nested and open
2. two with $x^2 + \frac{a}{b}$ in it

> A quote that goes on for long enough to be broken into two lines, so that one sees how its rule runs along both of them.

$$\sum_{i=0}^{n} x_i \leq \alpha$$

```sh
make
```

and once more:

```sh
make
```
)";

// A thread in the middle of its work, with one of each state that is seldom seen together: an
// error, a warning, a retry message, a plan under way and prompts that wait in the queue.
void fill_with_hard_cases(MainWindow& window) {
    ThreadState thread{
        .id = "hard", .folder = "/tmp", .title = "Hard cases", .loaded = true, .running = true};
    auto& items = thread.items;
    items.push_back(UserMessage{.text =
                                    "Show me what is hard to show, in a question that is itself long enough "
                                    "to need more than one line of its bubble.\nAnd a second line."});
    items.push_back(AgentMessage{.text = std::string(kHard)});
    items.push_back(ErrorNotice{.text = "The model can't be reached: connection refused"});
    items.push_back(Notice{.severity = "warning", .title = "Context is nearly full", .detail = "91% used"});
    items.push_back(UserMessage{.text = "Try again"});
    // This thought has neither a duration nor the finished mark, unlike the one in the other
    // sample.
    items.push_back(Thought{.text = "Let me see."});
    thread.recovery_message = "The model is busy. Trying again in 8 s.";
    thread.plan = {{"Write the test", "completed"}, {"Run it and look at the result", "in_progress"}};
    thread.queued_prompts = {
        {.text = "Then add it to the notes, with a link to the place in the code where it is"},
        {.text = "And push"}};
    // Index 4 is "Try again": the first question, the answer, the error and the notice take 0 to
    // 3. An item added before it moves this number.
    thread.turn_start_index = 4;
    // The id is read here, before the thread is moved from in the next line.
    window.app.current_thread_id = thread.id;
    window.app.threads.emplace(thread.id, std::move(thread));
}

}  // namespace

// Known values of `what` are "home", "hard", "asking" and "settings/" with a page name after it.
// Anything else gives the two-turn conversation in its finished form.
void fill_with_sample(MainWindow& window, std::string_view what) {
    window.memory.of<SettingsMemory>().ready = true;
    window.app.working_folder = "/tmp/petshop";
    // Two threads are listed, but "sample" is the one that gets content below; its id, title and
    // folder have to match the ThreadState there.
    window.app.projects = {
        {.path = "/tmp/petshop",
         .name = "petshop",
         .threads = {{.id = "sample", .title = "Flicker in the list", .folder = "/tmp/petshop"},
                     {.id = "other", .title = "Release notes", .folder = "/tmp/petshop"}}}};
    window.app.git_folder = "/tmp/petshop";
    window.app.git.branch = "main";
    window.app.git.branches = {"main", "zelk/flicker", "release/2.1"};
    // Three kinds of change: a modified file with both counts, an untracked one with lines added,
    // and a deleted one with lines removed.
    window.app.git.files = {{.path = "src/list.rs", .status = "M", .added = 12, .removed = 31},
                            {.path = "src/list_test.rs", .status = "??", .added = 5},
                            {.path = "docs/old/painter.md", .status = "D", .removed = 140}};
    // Each current_value is the first part of one of the choices beside it, so a change to one
    // needs a change to the other.
    window.app.config_options = {
        {.id = "mode",
         .name = "Mode",
         .category = "mode",
         .current_value = "ask",
         .choices = {{"ask", "Ask"}}},
        {.id = "model",
         .name = "Model",
         .category = "model",
         .current_value = "anthropic/claude-sonnet-5",
         .choices = {{"anthropic/claude-sonnet-5", "anthropic/claude-sonnet-5", "anthropic"},
                     {"openrouter/qwen-4", "qwen-4", "openrouter"}}},
        {.id = "effort",
         .name = "Effort",
         .category = "thought_level",
         .current_value = "high",
         .choices = {{"low", "Low"}, {"medium", "Medium"}, {"high", "High"}}}};
    if (what == "home") return;
    if (what.starts_with("settings/")) {
        // The prefix is nine characters long: "settings/models" opens the page "models".
        window.app.page_over = {Page::Kind::settings, std::string(what.substr(9))};
        return;
    }
    if (what == "hard") return fill_with_hard_cases(window);
    // "asking" is the same conversation halted in its second turn, where a command waits for
    // permission.
    const bool running = what == "asking";
    ThreadState thread{.id = "sample",
                       .folder = "/tmp/petshop",
                       .title = "Flicker in the list",
                       .loaded = true,
                       .running = running};
    auto& items = thread.items;
    items.push_back(
        UserMessage{.text = "Why does the list flicker while I scroll? Please find out and mend it."});
    items.push_back(Thought{.text = "The list is drawn twice.", .elapsed_secs = 7, .finished = true});
    items.push_back(call("c1", "read", "completed", R"({"path":"src/list.rs"})"));
    items.push_back(call("c2", "search", "completed", R"({"pattern":"fn paint"})"));
    items.push_back(call("c3", "execute", "completed", R"({"command":"cargo test list"})",
                         "running 4 tests\nall passed\n"));
    items.push_back(AgentMessage{.text = std::string(kAnswer)});
    // Durations are filed under the index of the message that began the turn, so the first turn is
    // 0.
    thread.turn_durations[0] = 74;
    // Taken before the second question is added, so it is that question's index. The first turn
    // has six items, which makes it 6, and it follows by itself when items are added above.
    size_t second = items.size();
    items.push_back(UserMessage{.text = "Add a test for it"});
    items.push_back(PlanItem{
        {{"Write the test", "completed"}, {"Run it", "in_progress"}, {"Say what it shows", "pending"}}});
    items.push_back(call("d1", "read", "completed", R"({"path":"src/list_test.rs"})"));
    items.push_back(call("d2", "read", "completed", R"({"path":"src/canvas.rs"})"));
    // The diff is added to the local copy first, because push_back below copies the call as it is
    // then.
    ToolCallItem edit = call("d3", "edit", "completed", R"({"path":"src/list_test.rs"})");
    edit.diffs.push_back({"src/list_test.rs", "fn a() {}\n",
                          "fn a() {}\n\n#[test]\nfn draws_once() {\n    assert_eq!(drawn(), 1);\n}\n"});
    items.push_back(edit);
    items.push_back(
        call("d4", "execute", "failed", R"({"command":"cargo test draws_once"})", "error: test failed"));
    // The same command as the failed call before it: a second try that is still running while
    // permission is asked, and completed otherwise.
    items.push_back(call("d5", "execute", running ? "in_progress" : "completed",
                         R"({"command":"cargo test draws_once"})"));
    // "d3" is the id of the edit above, marked as open from the start; if the ids part, the mark
    // no longer refers to it.
    window.memory.of<ChatMemory>().open.insert("d3");
    // The two endings exclude each other: a waiting permission with three options, or a closing
    // answer. The permission hangs on the thread and is not one of its items.
    if (running)
        thread.permissions.push_back({.title = "Run a command",
                                      .kind = "execute",
                                      .asked = {{conversation::AskedPart::Kind::command,
                                                 "cargo bench --bench list -- --save-baseline after"}},
                                      .options = {{"a", "Allow once", "allow_once"},
                                                  {"b", "Allow for this session", "allow_always"},
                                                  {"c", "Reject", "reject_once"}}});
    else
        items.push_back(AgentMessage{.text = "The test passes: each row is drawn **once**."});
    // Points at the second question, so the latest turn begins there and not at the top of the
    // conversation.
    thread.turn_start_index = second;
    thread.turn_durations[second] = 31;
    window.app.current_thread_id = thread.id;
    window.app.threads.emplace(thread.id, std::move(thread));
}

}  // namespace zelk::app
