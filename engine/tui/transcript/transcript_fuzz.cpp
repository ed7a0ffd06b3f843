/*
 * Builds a conversation out of the fuzzer's bytes, feeds it to a Transcript and stops at the first
 * row that breaks a rule. Choices hands out the bytes one by one, and the generators below turn
 * them into calls, results, stored turns and live events. The entry point may load stored turns
 * first, then applies events until the bytes run out, now and then letting time pass or changing
 * the width. All rows are checked after each event, and the parts of the full view once at the
 * end. The order in which bytes are read is the input's format, so a change to it gives saved
 * inputs another meaning.
 */
#include <cstdint>

#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tools/workshop.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/transcript/full_view.h"
#include "engine/tui/transcript/transcript.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tui;

// Numbers and texts out of the bytes, as long as there are some.
struct Choices {
    // The next byte to read; it moves up to end and stays there.
    const uint8_t* at;
    const uint8_t* end;

    bool empty() const { return at == end; }
    // One byte makes one choice, so a bound above 256 would leave the higher numbers out of reach,
    // and a bound of 0 would divide by zero. Without bytes the answer is 0, which makes yes()
    // false and ends the counted loops early.
    size_t number(size_t below) { return empty() ? 0 : *at++ % below; }
    bool yes() { return number(2); }
    // The array's size comes from its type, so a list can grow without a count to keep up. Once
    // the bytes are gone it gives the first word.
    template <size_t count>
    std::string_view one_of(const std::string_view (&words)[count]) {
        return words[number(count)];
    }
    // Words as people and models write them, and between them whatever the bytes are.
    std::string text() {
        // Pieces that mean something to Markdown, shells, JSON or the terminal, next to invalid
        // UTF-8, a direction override and characters of several code points. Their order matters
        // to saved inputs, since a byte picks by position.
        static constexpr std::string_view kWords[] = {" ",       " in ",
                                                      " the ",   " a ",
                                                      " with ",  "git commit -m '",
                                                      "make",    "/src/a/long/path.c",
                                                      " && ",    " | ",
                                                      "(",       ")",
                                                      ", ",      "\n",
                                                      "\t",      "\r\n",
                                                      "**",      "`",
                                                      "```\n",   "| a |",
                                                      "|--|",    "\x1b[31m",
                                                      "\xff",    "\u202e",
                                                      "日本語",  "👨‍👩‍👧",
                                                      "e\u0301", "❤️",
                                                      "\"",      "\\",
                                                      "<path>a", "https://e.org/?a=b",
                                                      "-",       "- ",
                                                      "> ",      "# ",
                                                      "1. ",     "word",
                                                      "a_b",     "xxxxxxxxxxxxxxxxxxxx"};
        std::string text;
        // At most 23 pieces. The byte below is read directly and not through number(), so the
        // check for empty() has to come before it.
        for (size_t left = number(24); left > 0; --left) {
            if (empty()) break;
            // Below 192 the byte picks a word: 45 % 40 is 5, which gives "git commit -m '". From
            // 192 on, the byte after it goes in raw, so a quarter of the values can break up UTF-8
            // or add control characters; with no byte left that is a NUL.
            const uint8_t byte = *at++;
            if (byte < 192)
                text += kWords[byte % std::size(kWords)];
            else
                text += static_cast<char>(number(256));
        }
        return text;
    }
};

// No row is wider than the terminal, and none can reach it as anything but text.
static void check(const Line& row, int columns) {
    // Width is measured in columns and not in bytes, as wide and combining characters are among
    // the words.
    require(line_width(row) <= columns);
    for (const Span& span : row)
        for (const std::string& text : {span.text, span.link}) {
            // A link's address goes through the same test as the visible text, since both come
            // from the conversation. U+202E would turn the direction of what follows it.
            require(is_utf8(text) && !text.contains("\u202e"));
            // Without the cast, bytes of multibyte characters would be negative where char is
            // signed, and would count as control characters.
            for (char c : text) require(static_cast<unsigned char>(c) >= ' ' && c != '\x7f');
        }
}

// Ids come from 0 to 5 only, so calls often share one, and command output, which draws from the
// same six, can meet a call that is there.
static ToolCall call(Choices& choices) {
    static constexpr std::string_view kTools[] = {
        "shell",      "run_command", "read_file",        "write_file", "edit_file",         "grep_files",
        "glob_files", "web_fetch",   "read_tool_result", "web_search", "ask_user_question", "subagent",
        "mcp__a__b",  "vision",      "terminal",         "monitor"};
    static constexpr std::string_view kArguments[] = {"command", "path",       "pattern",    "url",
                                                      "query",   "session_id", "action",     "handle",
                                                      "name",    "start_line", "line_count", "prompt"};
    ToolCall call{.id = std::to_string(choices.number(6)), .name = std::string(choices.one_of(kTools))};
    // One value in eight leaves arguments that need not be JSON at all. Testing for 7 and not 0
    // means that exhausted bytes lead to the well-formed object below.
    if (choices.number(8) == 7) {
        call.arguments_json = choices.text();
        return call;
    }
    call.arguments_json.clear();
    json::Writer arguments(call.arguments_json);
    arguments.begin_object();
    // One to three members, and nothing keeps a name from coming twice.
    for (size_t left = 1 + choices.number(3); left > 0; --left) {
        const std::string_view name = choices.one_of(kArguments);
        // These two are written as numbers, from 0 to 255, so a start line of zero occurs too.
        if (name == "start_line" || name == "line_count")
            arguments.member(name, choices.number(256));
        else
            arguments.member(name, choices.text());
    }
    arguments.end_object();
    return call;
}

// The id and the name are taken from the call, so the result fits it. The rest is chosen
// independently: a failed call may have any process end, or none.
static ToolResult result(Choices& choices, const ToolCall& call) {
    ToolResult result{.call_id = call.id, .tool_name = call.name, .failed = choices.yes()};
    result.output = choices.yes() ? choices.text() : R"({"output_delta":"a\nb","session_id":"1"})";
    // The value runs from -1 to 254, so negative ones are covered as well.
    if (choices.yes())
        result.process = ActionEnd{.kind = static_cast<ActionEnd::Kind>(choices.number(10)),
                                   .value = static_cast<int64_t>(choices.number(256)) - 1};
    if (choices.yes()) {
        // The count of additions is drawn apart from the lines, so the two need not agree; neither
        // do a line's kind and its old number.
        CommittedFilePresentation file{.path = choices.text(), .additions = choices.number(256)};
        for (size_t left = choices.number(20); left > 0; --left)
            file.lines.push_back({.text = choices.text(),
                                  .old_line = static_cast<uint32_t>(choices.number(256)),
                                  .kind = static_cast<DiffLine::Kind>(choices.number(5))});
        result.file = std::make_shared<CommittedFilePresentation>(std::move(file));
    }
    return result;
}

static Turn stored_turn(Choices& choices) {
    Turn turn{.user = {.text = choices.text()}, .assistant = {.text = choices.text()}};
    for (size_t left = choices.number(4); left > 0; --left) {
        ToolStep step{.assistant = {.text = choices.text()}};
        // Each result is made from the call just stored, which keeps the two lists the same length
        // and in the same order.
        for (size_t calls = choices.number(4); calls > 0; --calls) {
            step.assistant.tool_calls.push_back(call(choices));
            step.tool_results.push_back(result(choices, step.assistant.tool_calls.back()));
        }
        turn.execution.tool_steps.push_back(std::move(step));
    }
    if (choices.yes()) turn.interruption = Interruption{.failed = choices.yes(), .tool_call = call(choices)};
    return turn;
}

static agent::SessionEvent event(Choices& choices) {
    using agent::SessionText;
    // Four and five both reach the default, so about a third of the events are tool activity. With
    // no bytes left it is an empty prompt.
    switch (choices.number(6)) {
        case 0: return agent::PromptBegun{.prompt = {.text = choices.text()}};
        case 1:
            return SessionText{.kind = static_cast<SessionText::Kind>(choices.number(12)),
                               .text = choices.text(),
                               .label = choices.text(),
                               .detail = choices.text()};
        case 2:
            return agent::CommandOutput{.call_id = std::to_string(choices.number(6)),
                                        .bytes = choices.text(),
                                        .to_stderr = choices.yes()};
        case 3: return agent::TurnEnd{.outcome = static_cast<agent::TurnEnd::Outcome>(choices.number(4))};
        default: {
            using Stage = agent::ToolActivity::Stage;
            // Braced initializers are evaluated from left to right, so the bytes are read in the
            // order of the fields.
            agent::ToolActivity activity{
                .stage = static_cast<Stage>(choices.number(8)),
                .call = call(choices),
                .title = printable((choices.yes() ? "Running " : "") + choices.text()),
                .text = choices.yes() ? choices.text() : ""};
            // Relies on the order of the stages: from completed on, a call may bring its result.
            if (activity.stage >= Stage::completed && choices.yes())
                activity.result = std::make_shared<ToolResult>(result(choices, activity.call));
            return activity;
        }
    }
}

// A conversation as it comes, in a window that is dragged about.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Static, so that tools and theme are made once for the process and not for each input.
    static const auto tools = tools::built_in_tools(tools::make_workshop({}));
    static const Theme theme = built_in_theme(true);
    Choices choices{data, data + size};
    // From 6 to 135 columns.
    int columns = 6 + static_cast<int>(choices.number(130));
    Transcript transcript;
    transcript.set_tools(choices.yes() ? tools : nullptr, "/project");
    transcript.set_layout(columns, theme, choices.yes());
    if (choices.yes()) {
        History history;
        for (size_t left = 1 + choices.number(3); left > 0; --left)
            history.push_back(std::make_shared<HistoryEntry>(stored_turn(choices)));
        transcript.load(history);
    }
    // The loop ends because event() reads at least one byte each time. The clock goes on by 1000
    // per event, even when the transcript isn't told, so the times it gets only grow.
    for (int64_t now = 1; !choices.empty(); now += 1000) {
        transcript.apply(event(choices));
        if (choices.number(4) == 3) transcript.pass_time(now);
        if (choices.number(8) == 7) {
            columns = 6 + static_cast<int>(choices.number(130));
            transcript.set_layout(columns, theme, choices.yes());
        }
        // Checked after each event, as any state in between may be drawn.
        const size_t rows = transcript.size();
        for (size_t i = 0; i < rows; ++i) {
            check(transcript.row(i), columns);
            const size_t block = transcript.block_of(i);
            // The row must lie between the start of its block and that of the next one. For the
            // last block this asks for the start of the block after it, which must then be past
            // the last row.
            require(transcript.block_start(block) <= i && i < transcript.block_start(block + 1));
        }
    }
    // A piece is laid out only when it is called, here at the width the window had last.
    for (size_t i = 0; i < transcript.parts(); ++i)
        for (const Transcript::Piece& piece : transcript.part(i).read())
            for (const Line& row : piece(columns, transcript.theme())) check(row, columns);
    return 0;
}
