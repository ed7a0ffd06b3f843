#include "tests/window/chat_sample.h"

namespace zelk::app {
namespace {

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

}  // namespace

void fill_with_sample(MainWindow& window, bool running) {
    ThreadState thread{
        .id = "sample", .folder = "/tmp", .title = "Flicker in the list", .loaded = true, .running = running};
    auto& items = thread.items;
    items.push_back(
        UserMessage{.text = "Why does the list flicker while I scroll? Please find out and mend it."});
    items.push_back(Thought{.text = "The list is drawn twice.", .elapsed_secs = 7, .finished = true});
    items.push_back(call("c1", "read", "completed", R"({"path":"src/list.rs"})"));
    items.push_back(call("c2", "search", "completed", R"({"pattern":"fn paint"})"));
    items.push_back(call("c3", "execute", "completed", R"({"command":"cargo test list"})",
                         "running 4 tests\nall passed\n"));
    items.push_back(AgentMessage{.text = std::string(kAnswer)});
    thread.turn_durations[0] = 74;
    size_t second = items.size();
    items.push_back(UserMessage{.text = "Add a test for it"});
    items.push_back(PlanItem{
        {{"Write the test", "completed"}, {"Run it", "in_progress"}, {"Say what it shows", "pending"}}});
    items.push_back(call("d1", "read", "completed", R"({"path":"src/list_test.rs"})"));
    items.push_back(call("d2", "read", "completed", R"({"path":"src/canvas.rs"})"));
    ToolCallItem edit = call("d3", "edit", "completed", R"({"path":"src/list_test.rs"})");
    edit.diffs.push_back({"src/list_test.rs", "fn a() {}\n",
                          "fn a() {}\n\n#[test]\nfn draws_once() {\n    assert_eq!(drawn(), 1);\n}\n"});
    items.push_back(edit);
    items.push_back(
        call("d4", "execute", "failed", R"({"command":"cargo test draws_once"})", "error: test failed"));
    items.push_back(call("d5", "execute", running ? "in_progress" : "completed",
                         R"({"command":"cargo test draws_once"})"));
    window.chat.open.insert("d3");
    if (running)
        thread.permissions.push_back({.title = "Run a command",
                                      .kind = "execute",
                                      .subject = "cargo bench --bench list -- --save-baseline after",
                                      .options = {{"a", "Allow", "allow_once"},
                                                  {"b", "Always allow", "allow_always"},
                                                  {"c", "Reject", "reject_once"}}});
    else
        items.push_back(AgentMessage{.text = "The test passes: each row is drawn **once**."});
    thread.turn_start_index = second;
    thread.turn_durations[second] = 31;
    window.app.current_thread_id = thread.id;
    window.app.threads.emplace(thread.id, std::move(thread));
}

}  // namespace zelk::app
