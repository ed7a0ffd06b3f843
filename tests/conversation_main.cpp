// Prints a conversation as the terminal face shows it: `conversation [columns] [light] [full]`.
#include <fmt/format.h>

#include <cstdlib>
#include <cstring>

#include "engine/tui/render/theme.h"
#include "engine/tui/transcript/full_view.h"

namespace {

using namespace zelk;

void colour(std::string& out, const tui::Colour& c, int base) {
    if (c.kind == tui::Colour::Kind::indexed) out += fmt::format(";{};5;{}", base, c.r);
    if (c.kind == tui::Colour::Kind::rgb) out += fmt::format(";{};2;{};{};{}", base, c.r, c.g, c.b);
}

void print(const tui::Line& line) {
    std::string out;
    for (const tui::Span& span : line) {
        const tui::Style& s = span.style;
        out += "\x1b[0";
        colour(out, s.text, 38);
        colour(out, s.background, 48);
        for (auto [on, code] :
             {std::pair(s.bold, 1), {s.dim, 2}, {s.italic, 3}, {s.underline, 4}, {s.strike, 9}})
            if (on) out += fmt::format(";{}", code);
        out += "m" + span.text;
    }
    fmt::print("{}\x1b[0m\n", out);
}

constexpr const char* kAnswer = R"(I looked at **three things** before I changed anything:

1. `parse_header` reads *past the end* when the line has no colon
2. the test for it never ran, because its name doesn't start with `test_`
   - CMake finds tests by name
   - so nobody saw it fail, and the list of names that it uses is longer than a single row can be
10. the [manual](https://example.org/manual) says otherwise

## What changes

> A header without a colon is an error,
> not an empty value.

```cpp
// Finds the colon, or says that there is none.
std::optional<size_t> colon(std::string_view line) {
    size_t at = line.find(':');
    return at == line.npos ? std::nullopt : std::optional(at);
}
```

| Case | Before | After |
|:--|--:|:--:|
| no colon | crash | `BadHeader` |
| empty | 0 | 0 |

- [x] fix the parser
- [ ] tell the others

---
Done. See https://example.org/x for more.
)";

void play(tui::Transcript& transcript) {
    using Text = agent::SessionText;
    using Stage = agent::ToolActivity::Stage;
    transcript.add_notice(
        tui::Notice{.title = "session resumed", .text = "Fix the header parser", .extra = {}});
    transcript.apply(agent::PromptBegun{
        .prompt = {.text = "The header parser crashes on lines without a colon.\nPlease fix it, and look for "
                           "other places that do the same.",
                   .work_id = {},
                   .images = {}},
        .skills = {}});
    auto call = [&](std::string id, std::string name, std::string now, std::string done,
                    std::string arguments, ToolResult result, std::string output = {}) {
        agent::ToolActivity activity{.stage = Stage::started,
                                     .call = {.id = id, .name = name, .arguments_json = std::move(arguments)},
                                     .title = now,
                                     .text = {}};
        transcript.apply(activity);
        if (!output.empty()) transcript.apply(agent::CommandOutput{.call_id = id, .bytes = output});
        activity.stage = result.failed ? Stage::failed : Stage::completed;
        if (!result.failed) activity.title = done;
        activity.result = std::make_shared<ToolResult>(std::move(result));
        transcript.apply(activity);
    };
    transcript.apply(Text{.kind = Text::Kind::answer_started});
    transcript.apply(Text{.kind = Text::Kind::answer, .text = "I'll start with the parser and its tests."});
    transcript.apply(Text{.kind = Text::Kind::answer_ended});
    call("1", "read_file", "Reading src/header.cpp", "Read src/header.cpp", R"({"path":"src/header.cpp"})",
         {});
    call("7", "read_file", "Reading src/header.cpp", "Read src/header.cpp", R"({"path":"tests/header.cpp"})",
         {});
    call("2", "grep_files", "Searching find(':')", "Searched find(':')", R"x({"pattern":"find(':')"})x", {});
    ToolResult missing{.failed = true, .output = "File not found: src/headers.cpp. Look again."};
    call("3", "read_file", "Reading src/headers.cpp", "", R"({"path":"src/headers.cpp"})", missing);
    ToolResult tests{
        .failed = true,
        .output = R"({"output_delta":"header_test.cpp:12: Failure\nmake: *** [test] Error 1\n"})"};
    tests.process = ActionEnd{.kind = ActionEnd::Kind::exit_code, .value = 2};
    call("4", "shell", "Running make test ARGS=\"-R header\" | tail -20", "Ran make test",
         R"({"command":"make test ARGS=\"-R header\" | tail -20"})", tests,
         "[ 50%] Building \x1b[32mheader.o\x1b[0m\n[100%] Linking\nheader_test.cpp:12: Failure\nExpected: "
         "1\n  "
         "Actual: 2\nmake: *** [test] Error 1\n");
    auto file = std::make_shared<CommittedFilePresentation>();
    file->path = "src/header.cpp";
    using Kind = DiffLine::Kind;
    file->lines = {
        {"std::string_view value(std::string_view line) {", 11, 11, Kind::context},
        {"    return line.substr(line.find(':') + 1);", 12, std::nullopt, Kind::deletion},
        {"    auto at = colon(line);", std::nullopt, 12, Kind::addition},
        {"    return at ? line.substr(*at + 1) : std::string_view();", std::nullopt, 13, Kind::addition},
        {"}", 13, 14, Kind::context}};
    file->additions = 2;
    file->deletions = 1;
    ToolResult edit;
    edit.file = file;
    call("5", "edit_file", "Editing src/header.cpp", "Edited src/header.cpp", R"({"path":"src/header.cpp"})",
         edit);
    ToolResult well{.output = "{}"};
    well.process = ActionEnd{};
    call("8", "shell", "Running make test", "Ran make test", R"({"command":"make test"})", well);
    transcript.apply(Text{.kind = Text::Kind::answer_started});
    transcript.apply(Text{.kind = Text::Kind::answer, .text = "Now the rest of the tests:"});
    transcript.apply(Text{.kind = Text::Kind::answer_ended});
    call("9", "shell", "Running ctest", "Ran ctest --output-on-failure",
         R"({"command":"ctest --output-on-failure"})", well);
    transcript.apply(Text{.kind = Text::Kind::answer_started});
    transcript.apply(Text{.kind = Text::Kind::answer, .text = "All pass. One more thing:"});
    transcript.apply(Text{.kind = Text::Kind::answer_ended});
    transcript.apply(agent::ToolActivity{
        .stage = Stage::started,
        .call = {.id = "6", .name = "shell", .arguments_json = R"({"command":"make test"})"},
        .title = "Running make test",
        .text = {}});
    transcript.apply(agent::ToolActivity{
        .stage = Stage::denied,
        .call = {.id = "6", .name = "shell", .arguments_json = R"({"command":"make test"})"},
        .title = "Running make test",
        .text = "Denied"});
    transcript.apply(Text{.kind = Text::Kind::answer_started});
    transcript.apply(Text{.kind = Text::Kind::answer, .text = kAnswer});
    transcript.apply(Text{.kind = Text::Kind::answer_ended});
    transcript.apply(Text{.kind = Text::Kind::attention,
                          .text = "The context is almost full; older turns will be summarized. See "
                                  "https://example.org/a/very/long/address/about/context",
                          .label = "context"});
    transcript.apply(Text{.kind = Text::Kind::error, .text = "API request failed · HTTP 500"});
}

}  // namespace

int main(int argc, char** argv) {
    auto has = [&](const char* word) {
        for (int i = 1; i < argc; ++i)
            if (std::strcmp(argv[i], word) == 0) return true;
        return false;
    };
    const int columns = argc > 1 && std::atoi(argv[1]) ? std::atoi(argv[1]) : 80;
    tui::Transcript transcript;
    transcript.set_layout(columns, tui::built_in_theme(!has("light")));
    play(transcript);
    if (has("full")) {
        for (const tui::Line& line : tui::FullView(transcript).rows(1000)) print(line);
        return 0;
    }
    for (size_t i = 0; i < transcript.size(); ++i) print(transcript.row(i));
}
