/*
 * Tests how a Transcript turns session events or stored turns into rows, and how a FullView
 * scrolls through the whole conversation. Most tests apply events such as prompts, pieces of
 * answers and tool activity, set a width and compare the text of the rows. The helpers strip the
 * styling and lay out complete parts, so that the short screen and the full account can be checked
 * side by side. The later tests turn to size: long logs and outputs, turns that leave memory, and
 * older pages that a FullView asks for through a callback and gets back through add().
 */
#include "engine/tui/transcript/transcript.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <iterator>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/transcript/full_view.h"

namespace zelk::tui {
namespace {

using agent::SessionText;
using agent::ToolActivity;

// Blanks at the end are dropped, so a row that is filled up to the edge compares equal to its
// text. Styles and links don't take part.
std::string text_of(const Line& line) {
    std::string text;
    for (const Span& span : line) text += span.text;
    while (text.ends_with(' ')) text.pop_back();
    return text;
}

// Each row ends with a newline, the last one too, which is why the expected texts end with one.
std::string screen(const Transcript& transcript) {
    std::string text;
    for (size_t i = 0; i < transcript.size(); ++i) text += text_of(transcript.row(i)) + "\n";
    return text;
}

// A part gives pieces, and each piece makes its rows only when called with a width and a theme.
// Here all are laid out in order, at the transcript's own width.
std::vector<Line> whole_part(const Transcript& transcript, size_t index) {
    std::vector<Line> rows;
    for (const Transcript::Piece& piece : transcript.part(index).read())
        std::ranges::move(piece(transcript.columns(), transcript.theme()), std::back_inserter(rows));
    return rows;
}

// A complete answer in one piece. Between two calls it also keeps them from being told together,
// and several tests use it just for that.
void answer(Transcript& transcript, std::string text) {
    transcript.apply(SessionText{.kind = SessionText::Kind::answer_started});
    transcript.apply(SessionText{.kind = SessionText::Kind::answer, .text = std::move(text)});
    transcript.apply(SessionText{.kind = SessionText::Kind::answer_ended});
}

ToolActivity call(ToolActivity::Stage stage, std::string id, std::string name, std::string title) {
    return {.stage = stage,
            .call = {.id = std::move(id), .name = std::move(name), .arguments_json = R"({"a":1})"},
            .title = std::move(title),
            .text = {}};
}

// A turn with a command that fails and an edit that succeeds, with an answer before and after. No
// text comes between the two calls, so they share one heading.
void play(Transcript& transcript) {
    using Stage = ToolActivity::Stage;
    transcript.apply(agent::PromptBegun{.prompt = {.text = "Why does the build fail?"}});
    answer(transcript, "I'll run it **once**.");
    transcript.apply(call(Stage::started, "1", "shell", "Running make"));
    // The cuts fall inside an escape sequence and inside the word "seven", so the transcript has
    // to carry both over from one piece to the next. The carriage return after 10% has 100%
    // written over it.
    for (const char* piece : {"one\ntwo\r\n\x1b[3", "2mthree\x1b(B\x1b[0m\n10%\r100%\nfive\nsix\nse", "ven"})
        transcript.apply(agent::CommandOutput{.call_id = "1", .bytes = piece});
    ToolActivity end = call(Stage::failed, "1", "shell", "Running make");
    // The result holds other output than the stream did: the short row takes its reason, "one",
    // from here, while the full view shows the streamed lines.
    ToolResult result{.failed = true, .output = R"({"output_delta":"one\nmake: *** [all] Error 2\n"})"};
    result.process = ActionEnd{.kind = ActionEnd::Kind::exit_code, .value = 2};
    end.result = std::make_shared<ToolResult>(result);
    transcript.apply(end);

    auto file = std::make_shared<CommittedFilePresentation>();
    // The two numbers are the line in the old file and in the new one; a deletion has only the
    // first, an addition only the second.
    file->lines = {{"int old;", 9, std::nullopt, DiffLine::Kind::deletion},
                   {"int a_new_name_that_is_too_long;", std::nullopt, 9, DiffLine::Kind::addition}};
    file->additions = file->deletions = 1;
    // This call comes completed without having been started, which the transcript must accept as
    // well.
    end = call(Stage::completed, "2", "edit_file", "Edited a.c");
    end.call.arguments_json = R"({"path":"a.c"})";
    end.result = std::make_shared<ToolResult>(ToolResult{.file = file});
    transcript.apply(end);
    answer(transcript, "Fixed:\n\n1. a declaration in `a.c` had the wrong name\n2. that's all");
}

TEST(Transcript, ShowsALongPasteByItsLabel) {
    Transcript transcript;
    transcript.set_layout(60, built_in_theme(true));
    // The label stands for exactly this text, its last newline included.
    transcript.know_paste("[Pasted text #1, 2 lines]", std::make_shared<const std::string>("one\ntwo\n"));
    EXPECT_EQ(transcript.in_short("See one\ntwo\nhere"), "See [Pasted text #1, 2 lines]here")
        << "as it waits";
    // The second time the paste stands at the very end, without its last newline, and is still
    // replaced by the label. The newline before it isn't part of it and stays.
    transcript.apply(agent::PromptBegun{.prompt = {.text = "See one\ntwo\n and say\none\ntwo"}});
    EXPECT_EQ(screen(transcript), "┃ See [Pasted text #1, 2 lines] and say\n┃ [Pasted text #1, 2 lines]\n");
}

TEST(Transcript, ShowsATurnAtAnyWidth) {
    Transcript transcript;
    // Played before any layout is set, so the rows below also show that a later layout applies to
    // what is already there.
    play(transcript);
    transcript.set_layout(80, built_in_theme(true));
    EXPECT_EQ(screen(transcript), R"(┃ Why does the build fail?

  I'll run it once.

● Edited a file, ran a command ✗
├ Exited 2 make: one
└ Edited a.c +1/-1
  │ 9 -int old;
  │ 9 +int a_new_name_that_is_too_long;

  Fixed:

    1. a declaration in a.c had the wrong name
    2. that's all
)");
    const uint64_t generation = transcript.generation();
    transcript.set_layout(36, built_in_theme(true));
    // A new width makes new rows, and the generation has to grow so that whoever keeps rows can
    // tell that they are out of date.
    EXPECT_GT(transcript.generation(), generation);
    // The row of the addition is cut at exactly 36 columns: 6 for the frame and the number, 30 for
    // the sign and the code. The rest, "ng;", goes below the code and not below the number.
    EXPECT_EQ(screen(transcript), R"(┃ Why does the build fail?

  I'll run it once.

● Edited a file, ran a command ✗
├ Exited 2 make: one
└ Edited a.c +1/-1
  │ 9 -int old;
  │ 9 +int a_new_name_that_is_too_lo
  │    ng;

  Fixed:

    1. a declaration in a.c had the
       wrong name
    2. that's all
)");
    // Some of these widths are narrower than the frames and numbers themselves; even then no row
    // may stick out, on the screen or in the full parts.
    for (int columns = 1; columns < 20; ++columns) {
        transcript.set_layout(columns, built_in_theme(true));
        for (size_t i = 0; i < transcript.size(); ++i)
            ASSERT_LE(display_width(text_of(transcript.row(i))), columns) << text_of(transcript.row(i));
        for (size_t i = 0; i < transcript.parts(); ++i)
            for (const Line& row : whole_part(transcript, i))
                ASSERT_LE(display_width(text_of(row)), columns) << text_of(row);
    }
    transcript.set_layout(36, built_in_theme(true));
    std::string full;
    for (const Line& line : FullView(transcript).rows(100)) full += text_of(line) + "\n";
    // What the short rows leave out: the arguments, the word that came in two pieces and the exit
    // code as a line of its own.
    for (const char* row :
         {"  Turn · ", "    a: 1\n", "  │ seven\n", "  │ exit code 2\n", "  │ 9 -int old;\n"})
        EXPECT_NE(full.find(row), full.npos) << row;
}

// What a stream shows on its way never depends on where it was cut.
TEST(Transcript, EndsTheSameHoweverAnAnswerArrives) {
    // One of each kind of block, among them some that later lines change: a title underlined
    // afterwards, a quote that goes on without its mark, a table known only by its second line,
    // and a footnote that is explained at the end.
    constexpr std::string_view kText =
        "A title\n=====\n\nSome *text* with `code`\nand more.\n\n```cpp\nint x; /* a\n  b */\n\n```\n| a | b "
        "|\n|---|--:|\n| 1 | 2 "
        "|\n\n- x\n  - y\n\n> quoted\nlazily\n\n***\nend[^n]\n\n[^n]: a note\n";
    std::string whole;
    // First all at once, which sets the text the others are compared with, then byte by byte, then
    // in sevens, which cut through marks and words at other places.
    for (size_t step : {kText.size(), size_t{1}, size_t{7}}) {
        Transcript transcript;
        transcript.apply(SessionText{.kind = SessionText::Kind::answer_started});
        for (size_t at = 0; at < kText.size(); at += step) {
            transcript.apply(
                SessionText{.kind = SessionText::Kind::answer, .text = std::string(kText.substr(at, step))});
            // The same beginning of the text, given in one go to a fresh transcript. Near the end
            // substr() stops at the last byte, so a last step that is too long does no harm.
            Transcript at_once;
            at_once.apply(SessionText{.kind = SessionText::Kind::answer,
                                      .text = std::string(kText.substr(0, at + step))});
            // The counts come first, because the loop below asks both transcripts for the same row
            // numbers.
            ASSERT_EQ(transcript.size(), at_once.size());
            for (size_t i = 0; i < transcript.size(); ++i) {
                ASSERT_EQ(transcript.row(i), at_once.row(i)) << at;
                // No layout was set here, so these are the rows of the default width.
                ASSERT_LE(display_width(text_of(transcript.row(i))), 80);
            }
        }
        transcript.apply(SessionText{.kind = SessionText::Kind::answer_ended});
        if (whole.empty()) whole = screen(transcript);
        EXPECT_EQ(screen(transcript), whole);
    }
    EXPECT_EQ(whole, R"(  A title

  Some text with code
  and more.

  ─ cpp ─────
  int x; /* a
    b */

  ───────────

  ┌───┬───┐
  │ a │ b │
  ├───┼───┤
  │ 1 │ 2 │
  └───┴───┘

  • x
    • y

  │ quoted
  │ lazily

  ──────────────────────────────────────────────────────────────────────────────

  end[1]

  [1] a note
)");
}

TEST(Transcript, ShowsPromptsAsTheyAreWritten) {
    Transcript transcript;
    transcript.set_layout(60, built_in_theme(true));
    // The joiner U+200C is part of how the Persian word is written and must stay. The override
    // U+202E would turn the rest of the row around, so it shows as a visible escape.
    transcript.apply(agent::PromptBegun{.prompt = {.text = "می\u200cخواهم \u202eturned"}});
    EXPECT_EQ(screen(transcript), "┃ می\u200cخواهم \\u{202e}turned\n");
}

// They go to the terminal's scrollback, where nothing mends them.
TEST(Transcript, FinalRowsOfAnAnswerNeverChange) {
    using Kind = SessionText::Kind;
    // Made of places where later text could change rows above it: bold that is never closed, a
    // line that becomes a heading by the dashes below it, and lines that turn out to be the head
    // of a table. A row may count as final only when none of this can reach it any more.
    const std::string text =
        "Some **bold words and a [link](https://example.org/far/away) that** goes on for `several rows`.\n\n"
        "1. One item that is longer than a row\n   - and one below\n\n"
        "```cpp\nint first = 1;  // a line that is longer than a row\n    return second(first);\n```\n"
        "> Quoted words that are longer than a row\n\n"
        "Here **nothing ends\nwhat begins, and\nthere are `many rows\nthat it could\nreach\n\n"
        "| Name | What |\n|---|---|\n| ant | small |\n| elephant | rather large |\n\nHeading?\n---\n"
        "See:\n| A heading that takes three rows or more | and one more, so that it is long |\n |-|-|\n| 1 | "
        "2 |\n\n"
        "Name | What\n--- | ---\n1 | 2\n\n"
        "The end, [a link with long words](https://example.org/even/further/away) [and `another one`](src) "
        "end";
    Transcript transcript;
    transcript.set_layout(24, built_in_theme(true));
    transcript.apply(agent::PromptBegun{.prompt = {.text = "Go"}});
    transcript.apply(SessionText{.kind = Kind::answer_started});
    // The rows as they read when they were first called final. It only grows, even if a later
    // count should be smaller.
    std::vector<std::string> final;
    // The text is plain ASCII, so one char at a time never splits a character.
    for (const char c : text) {
        transcript.apply(SessionText{.kind = Kind::answer, .text = std::string(1, c)});
        const size_t rows = transcript.final_rows();
        for (size_t i = 0; i < std::min(final.size(), transcript.size()); ++i) {
            if (final[i].contains("─")) continue;  // the rule above code grows with it
            ASSERT_EQ(text_of(transcript.row(i)), final[i]) << screen(transcript);
        }
        // Only rows that have just become final are added; the older ones keep their first
        // reading, against which the loop above compares them after each further character.
        for (size_t i = final.size(); i < rows; ++i) final.push_back(text_of(transcript.row(i)));
    }
    // Without this, a transcript that never called a row final would pass.
    EXPECT_GT(final.size(), 20u);
}

TEST(Transcript, LeavesDetailsToTheWholeConversation) {
    using Kind = SessionText::Kind;
    Transcript transcript;
    transcript.set_layout(80, built_in_theme(true));
    // The fields are kind, text, label and detail. On the screen a notice shows its label and text
    // but not the detail, and an aside doesn't show at all.
    transcript.apply(SessionText{Kind::notice, "2 skills", "skills", "why one is missing"});
    transcript.apply(SessionText{Kind::aside, "A list was cut", "context", {}});
    answer(transcript, "Done.");
    EXPECT_EQ(screen(transcript), "* skills: 2 skills\n\n  Done.\n");
    ToolActivity page = call(ToolActivity::Stage::completed, "1", "web_fetch", "Fetched a page");
    // These facts about the request are only looked for in the full account below.
    page.result = std::make_shared<ToolResult>(ToolResult{
        .web_fetch = R"({"bytes":10,"status":200,"duration_ms":87,"cache_hit":true,"artifact":"stored"})"});
    transcript.apply(page);
    std::string whole;
    for (size_t i = 0; i < transcript.parts(); ++i)
        for (const Line& line : whole_part(transcript, i)) whole += text_of(line) + "\n";
    EXPECT_TRUE(whole.contains("why one is missing")) << whole;
    EXPECT_TRUE(whole.contains("context: A list was cut")) << whole;
    EXPECT_TRUE(whole.contains("| 10 bytes | HTTP 200 | 87ms | cache hit | artifact stored")) << whole;
}

TEST(Transcript, AFailedRequestSaysHowItWentOn) {
    using Outcome = ModelCallRecord::Outcome;
    // Three tries of one request. Each later record carries the cause that made it necessary and
    // its own number; only the last is completed and says on which try it recovered.
    const ModelCallRecord first{
        .outcome = Outcome::failed, .provider = "p", .model = "m", .failure = "unavailable"};
    ModelCallRecord second = first, third = first;
    second.resent_cause = third.resent_cause = "Gateway error";
    second.resent_as_try = 2;
    third.resent_as_try = third.recovered_on_try = 3;
    third.outcome = Outcome::completed;
    // Collects the rows about tries from the full parts. "retrying" contains the word as well, so
    // both kinds of row are found.
    auto tries = [](const Transcript& transcript) {
        std::string found;
        for (size_t i = 0; i < transcript.parts(); ++i)
            for (const Line& line : whole_part(transcript, i))
                if (const std::string text = text_of(line); text.contains("try"))
                    found.append(trim(text)).append("\n");
        return found;
    };
    // The same records by both ways in: as events while the turn runs, and from a stored turn.
    // Someone who opens the conversation again must read the same.
    Transcript live, stored;
    live.apply(agent::PromptBegun{.prompt = {.text = "Go."}});
    live.apply(agent::TurnPhase::working);
    for (const ModelCallRecord& call : {first, second, third}) live.apply(call);
    answer(live, "Done.");
    Turn turn{.user = {.text = "Go."}, .assistant = {.text = "Done."}};
    turn.execution.model_calls = {first, second, third};
    stored.load({std::make_shared<HistoryEntry>(turn)}, 0);
    EXPECT_EQ(tries(live), tries(stored));
    EXPECT_EQ(tries(live),
              "Gateway error · retrying (try 2)\nGateway error · retrying (try 3)\n"
              "m · 0.0 s · recovered on try 3\n");
}

TEST(Transcript, NeverPrintsWhatATerminalWouldObey) {
    // Sequences that set a title or clear the screen, in plain text, in a link's address, in code
    // and in a code block, and a byte that isn't UTF-8.
    const std::string evil =
        "a\x1b]0;title\x07 [link](https://e.org/\x1b[2J) `\x1b[2J` \xff\n\n```\n\x1b[2J\n```\n";
    Transcript transcript;
    // The same text goes in by every door used here, since prompts, answers, notices, command
    // output and arguments each need the treatment.
    transcript.apply(agent::PromptBegun{.prompt = {.text = evil}});
    answer(transcript, evil);
    transcript.add_notice(evil);
    transcript.apply(call(ToolActivity::Stage::started, "1", "shell", "Running x"));
    transcript.apply(agent::CommandOutput{.call_id = "1", .bytes = "\x1b[2J\x07\x1b]0;t\x07\xff"});
    ToolActivity subagent = call(ToolActivity::Stage::failed, "2", "subagent", "Using x");
    // The escape character is itself escaped in the JSON, so it comes into being only when the
    // arguments are read; a check of the raw text would miss it.
    subagent.call.arguments_json = R"({"action":"\u001b[2J"})";
    transcript.apply(subagent);
    // A text that printable() gives back unchanged has nothing left in it to replace. Links are
    // checked too, as their addresses also go to the terminal.
    for (size_t i = 0; i < transcript.size(); ++i)
        for (const Span& span : transcript.row(i))
            for (const std::string& text : {span.text, span.link}) EXPECT_EQ(printable(text), text);
    for (size_t i = 0; i < transcript.parts(); ++i)
        for (const Line& line : whole_part(transcript, i)) EXPECT_EQ(printable(text_of(line)), text_of(line));
}

TEST(Transcript, AFailedCallSaysWhy) {
    Transcript transcript;
    ToolActivity end = call(ToolActivity::Stage::failed, "1", "read_file", "Reading src/a.c");
    end.result = std::make_shared<ToolResult>(ToolResult{
        .tool_name = "read_file",
        .failed = true,
        .output = R"({"error":{"message":"read_file failed","details":{"error":"FileNotFound"}}})"});
    transcript.apply(end);
    EXPECT_EQ(screen(transcript), "● Couldn't read src/a.c: file not found\n");
    // Keeps the next call from joining this one under a common heading.
    answer(transcript, ".");
    // There is no result here, so the row says only what failed, with "Waiting" turned into
    // "wait".
    end = call(ToolActivity::Stage::failed, "2", "subagent", "Waiting for ants");
    end.call.arguments_json = R"({"action":"wait"})";
    transcript.apply(end);
    EXPECT_TRUE(screen(transcript).ends_with("● Couldn't wait for ants\n")) << screen(transcript);

    // The command gives way to it.
    end = call(ToolActivity::Stage::failed, "3", "shell",
               "Running make check TESTS=unit VERBOSE=1 --directory=/none/build --jobs=4");
    ToolResult result{.failed = true,
                      .output = R"({"output_delta":"make: *** /none/build: No such file.\n"})"};
    result.process = ActionEnd{.kind = ActionEnd::Kind::exit_code, .value = 2};
    end.result = std::make_shared<ToolResult>(std::move(result));
    Transcript long_one;
    long_one.apply(end);
    long_one.set_layout(70, built_in_theme(true));
    // The row takes 65 of the 70 columns. One more word of the command, " VERBOSE=1", would make
    // it 75, so the command ends before it and the reason stays whole.
    EXPECT_EQ(screen(long_one), "● Exited 2 make check TESTS=unit…: *** /none/build: No such file.\n");
    long_one.set_layout(50, built_in_theme(true));
    // At 50 columns the reason moves to a row of its own. That leaves the first row room for
    // VERBOSE=1, at 43 columns, but not for the long directory after it.
    EXPECT_EQ(screen(long_one),
              "● Exited 2 make check TESTS=unit VERBOSE=1…\n  *** /none/build: No such file.\n");
}

// Calls as "tool arguments", with "!" before those that fail: what their rows say at the end.
TEST(Transcript, CallsThatFollowEachOtherAreToldTogether) {
    using Stage = ToolActivity::Stage;
    struct Case {
        std::vector<std::string> calls;
        std::string rows;
    };
    // Two files of the same name in different directories. Alone each is just a.c; named together
    // they need their directories to be told apart.
    const std::string a = R"(read_file {"path":"src/a.c"})", b = R"(read_file {"path":"lib/a.c"})";
    const std::string make = R"(shell {"command":"make"})";
    for (const Case& c : {
             Case{{a}, "● Read a.c\n"},
             Case{{R"(read_file {"path":"a.c","start_line":5,"line_count":10})"}, "● Read a.c L5-14\n"},
             Case{{a, b}, "● Read src/a.c, lib/a.c\n"},
             Case{{a, a, a}, "● Read a.c · 3 parts\n"},
             Case{{a, make, b}, "● Read files, ran a command ✓\n├ Read src/a.c, lib/a.c\n└ Ran make\n"},
             Case{{"!" + a, a}, "● Read a.c · 2nd try\n"},
             Case{{"!" + make, make}, "● Ran make ×2 · passed on the 2nd run ✓\n"},
             Case{{make, R"(shell {"command":"cd x && git -C y status | head -3"})",
                   R"(shell {"command":"ls -l"})"},
                  "● Ran make, git status, ls · 3 calls ✓\n"},
             Case{{R"(edit_file {"path":"a.c"})", a, R"(edit_file {"path":"./a.c"})"},
                  "● Edited a file, read a file\n├ Edited a.c · 2 edits\n└ Read src/a.c\n"},
             Case{{R"(grep_files {"pattern":"x"})", R"(grep_files {"pattern":"y"})"}, "● Searched x, y\n"},
             Case{{R"(web_search {"query":"github parsers"})"}, "● Searched GitHub for parsers\n"},
             Case{{R"(web_fetch {"url":"https://e.org/x/one"})", R"(web_fetch {"url":"https://e.org/two"})"},
                  "● Fetched one, two · e.org\n"},
         }) {
        Transcript transcript;
        transcript.set_tools(nullptr, "/project");
        transcript.set_layout(60, built_in_theme(true));
        int id = 0;
        for (std::string_view text : c.calls) {
            const bool fails = text.starts_with('!');
            if (fails) text.remove_prefix(1);
            // The first blank parts the tool from its arguments; later ones belong to the JSON.
            const size_t blank = text.find(' ');
            const std::string name(text.substr(0, blank));
            // The titles are vague on purpose: a search gets "Ran something" and is still expected
            // as "Searched", so the words must come from the tool and its arguments.
            const std::string verb = name == "read_file" ? "Read " : name == "edit_file" ? "Edited " : "Ran ";
            ToolActivity activity = call(Stage::started, std::to_string(++id), name, verb + "something");
            activity.call.arguments_json = text.substr(blank + 1);
            // Every shell call has this title, also the one that runs ls, so a row that relied on
            // it would be wrong.
            if (name == "shell") activity.title = "Ran make";
            transcript.apply(activity);
            ToolResult result{.output = "{}"};
            // The exit value is 1 for a call that fails and 0 for the others.
            if (name == "shell") result.process = ActionEnd{.value = fails};
            activity.result = std::make_shared<ToolResult>(result);
            // The same activity goes in again under the same id, so it ends the call started above
            // and doesn't add another.
            activity.stage = fails ? Stage::failed : Stage::completed;
            transcript.apply(activity);
        }
        EXPECT_EQ(screen(transcript), c.rows);
    }
}

TEST(Transcript, WhatGoesOnIsNamedByItsCommand) {
    using Stage = ToolActivity::Stage;
    Transcript transcript;
    int id = 0;
    // Each call comes already completed, and the answer after it keeps the next one in a row of
    // its own.
    auto run = [&](const char* tool, const char* arguments, ToolResult result) {
        ToolActivity activity = call(Stage::completed, std::to_string(++id), tool, "Ran something");
        activity.call.arguments_json = arguments;
        activity.result = std::make_shared<ToolResult>(std::move(result));
        transcript.apply(activity);
        answer(transcript, ".");
    };
    // This result ties two names to the command: the session s1 and the handle of its replay. The
    // next two calls give only one of them each, and the transcript has to find "make all" from
    // that.
    run("shell", R"({"command":"make all"})",
        {.output = R"({"session_id":"s1","state":"running"})",
         .command_replay = {.handle = "zelk-command-replay-1.bin"}});
    run("shell", R"({"action":"interact","session_id":"s1"})", {});
    run("read_tool_result", R"({"handle":"zelk-command-replay-1.bin"})", {});
    const std::string rows = screen(transcript);
    // The title says "Ran", but the result says that the command is still running, so the row says
    // "Started".
    EXPECT_NE(rows.find("● Started something\n"), rows.npos) << rows;
    EXPECT_NE(rows.find("● Waited for make all\n"), rows.npos) << rows;
    EXPECT_NE(rows.find("● Read more output from make all\n"), rows.npos) << rows;
}

TEST(Transcript, CallsAreFinalOnceNoOtherCanJoinThem) {
    Transcript transcript;
    answer(transcript, "First:");
    for (const char* id : {"1", "2"}) {
        transcript.apply(call(ToolActivity::Stage::started, id, "shell", "Running make"));
        // Only the answer is final. Even when both calls are completed a third could still join
        // them and change their rows.
        EXPECT_EQ(transcript.final_blocks(), 1u);
        transcript.apply(call(ToolActivity::Stage::completed, id, "shell", "Ran make"));
        EXPECT_EQ(transcript.final_blocks(), 1u);
    }
    answer(transcript, "Then:");
    // The answer closes the group. Each call is a block of its own although the two share rows:
    // one answer, two calls and the second answer make four.
    EXPECT_EQ(transcript.final_blocks(), 4u);
    transcript.apply(call(ToolActivity::Stage::completed, "3", "shell", "Ran make"));
    EXPECT_EQ(transcript.final_blocks(), 4u);
    // The end of the turn closes a group as an answer does, so the last call becomes the fifth
    // block.
    transcript.apply(agent::TurnEnd{});
    EXPECT_EQ(transcript.final_blocks(), 5u);
}

TEST(Transcript, ReadsShareARowWhileThereIsRoom) {
    using Stage = ToolActivity::Stage;
    Transcript transcript;
    transcript.set_layout(30, built_in_theme(true));
    // The name serves as the id, so the later stage of a read finds the call that was started
    // before.
    auto read = [&](Stage stage, const std::string& name) {
        ToolActivity activity =
            call(stage, name, "read_file", (stage == Stage::started ? "Reading src/" : "Read src/") + name);
        activity.call.arguments_json = R"({"path":"src/)" + name + "\"}";
        transcript.apply(activity);
    };
    for (const char* name : {"a.c", "b.c", "c.c", "d.c", "e.c"}) read(Stage::started, name);
    // All five names would need 33 columns. Leaving out one would still need 32, as "+1, " takes
    // room too; without the first two it is 27, which fits in 30. The latest ones stay.
    EXPECT_EQ(screen(transcript), "● Reading +2, c.c, d.c, e.c\n");
    for (const char* name : {"a.c", "b.c", "d.c", "e.c"}) read(Stage::completed, name);
    read(Stage::failed, "c.c");
    // The calls that succeeded keep one row, in the order they were started, and the one that
    // failed gets its own.
    EXPECT_EQ(screen(transcript), "● Read files\n├ Read a.c, b.c, d.c, e.c\n└ Couldn't read c.c\n");
}

TEST(Transcript, ACallThatWaitsForLeaveDoesNotRun) {
    Transcript transcript;
    // Announced and not started yet, so there is something to hold back.
    transcript.apply(call(ToolActivity::Stage::announced, "1", "shell", "Running make"));
    const std::string held[] = {"1"};
    transcript.hold(held);
    EXPECT_EQ(screen(transcript), "● Waiting to run make\n");
    // Starting the call ends the waiting, with no other step to release it.
    transcript.apply(call(ToolActivity::Stage::started, "1", "shell", "Running make"));
    EXPECT_EQ(screen(transcript), "● Running make\n");
}

TEST(Transcript, CallsThatATurnLeavesOpenAreClosed) {
    Transcript transcript;
    transcript.apply(call(ToolActivity::Stage::started, "1", "shell", "Running make"));
    EXPECT_EQ(screen(transcript), "● Running make\n");
    // No end ever comes for the call itself, so the end of the turn has to close it. The first row
    // is about the call, the second about the turn.
    transcript.apply(agent::TurnEnd{.outcome = agent::TurnEnd::Outcome::interrupted});
    EXPECT_EQ(screen(transcript), "▪ Cancelled make\n\n▪ Cancelled · What can zelk do differently?\n");
}

TEST(Transcript, TenThousandTurnsAreThereAtOnce) {
    auto turn = std::make_shared<HistoryEntry>(Turn{
        .user = {.text = "Do it"}, .assistant = {.text = "# Done\n\nIt `works` now.\n\n- one\n- two\n"}});
    Transcript transcript;
    const std::clock_t start = std::clock();  // the machine may have much else to do
    // All entries are the same shared object, so the test measures the transcript and not the
    // making of ten thousand turns.
    transcript.load(History(2000, turn));     // its end, before all of it was read
    const uint64_t generation = transcript.generation();
    transcript.load(History(10000, turn));
    // The longer history ends in the same turns, so the rows that are already shown stay valid and
    // nobody has to draw them again.
    EXPECT_EQ(transcript.generation(), generation);
    EXPECT_GT(transcript.size(), 100u);
    transcript.set_layout(40, built_in_theme(true));
    EXPECT_EQ(text_of(transcript.row(transcript.size() - 1)), "  • two");

    FullView all(transcript);
    EXPECT_EQ(text_of(all.rows(5).back()), "  • two");
    // From "two" three rows up: "one", the blank row, then the paragraph.
    all.move(-3);
    EXPECT_EQ(text_of(all.rows(5).back()), "  It works now.");
    all.to_start();
    EXPECT_EQ(text_of(all.rows(5).front()), "  Turn · Do it");
    // More parts than turns, so the full view reaches all of them, however few the screen has laid
    // out.
    EXPECT_GT(transcript.parts(), 10000u);
    all.move(1000);
    EXPECT_EQ(all.rows(5).size(), 5u);
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST(Transcript, OldTurnsLeaveMemoryAndTheRestStaysInPlace) {
    Transcript transcript;
    History turns;
    for (int i = 0; i < 6; ++i) {
        const std::string prompt = "prompt " + std::to_string(i);
        transcript.apply(agent::PromptBegun{.prompt = {.text = prompt}});
        answer(transcript, "done");
        transcript.apply(agent::TurnEnd{});
        turns.push_back(std::make_shared<HistoryEntry>(Turn{.user = {.text = prompt}}));
    }
    const std::string whole = screen(transcript);
    const size_t last = transcript.block_of(transcript.size() - 1);
    // The list must be the end of what the transcript has. Turn 2 isn't next to turn 5, so nothing
    // may be dropped.
    transcript.keep_last({turns[2], turns[5]}, 100);  // those aren't the last ones
    EXPECT_EQ(screen(transcript), whole);
    transcript.keep_last({turns[4], turns[5]}, 400);
    // The entries hold just the prompts, yet the answers are still on the screen: the turns that
    // stay keep their rows and aren't made again from the list.
    EXPECT_EQ(screen(transcript), whole.substr(whole.find("┃ prompt 4")));
    // Blocks keep their numbers when older ones go, so a number that somebody remembers still
    // means the same block.
    EXPECT_EQ(transcript.block_of(transcript.size() - 1), last);
    EXPECT_EQ(transcript.begin_in_log(), 400u);
}

TEST(FullView, KeepsItsPlaceInAnotherWidth) {
    Transcript transcript;
    transcript.set_layout(80, built_in_theme(true));
    std::string text;
    // Each word carries its number, so the first row tells how far into the text the view is.
    for (int i = 1; i <= 400; ++i) text += "word" + std::to_string(i) + " ";
    answer(transcript, text);
    FullView view(transcript);
    (void)view.rows(5);
    view.move(-20);
    // The number of the first word in the top row; it reads the view anew on each call.
    auto top = [&] {
        const std::string row = text_of(view.rows(5).front());
        return std::stoi(row.substr(row.find("word") + 4));
    };
    const int word = top();
    for (int columns : {37, 120, 80}) {
        transcript.set_layout(columns, built_in_theme(true));
        // Other widths break the rows at other words, so the place can only be kept to within a
        // row or two. All widths are compared with the first place, so small shifts mustn't add up
        // either.
        EXPECT_NEAR(top(), word, 20) << columns;
    }
}

// An output has more lines than anybody looks at: only those around are laid out.
TEST(FullView, ShowsEachLineOfLongOutputsOnce) {
    constexpr int kLines = 200'000;
    Transcript transcript;
    transcript.set_layout(60, built_in_theme(true));
    using Stage = ToolActivity::Stage;
    transcript.apply(call(Stage::started, "1", "shell", "Running seq"));
    std::string lines;
    for (int i = 1; i <= kLines; ++i) lines += std::to_string(i) + "\n";
    // The first output comes as a stream, the second one below only in its result, so both sources
    // are covered.
    transcript.apply(agent::CommandOutput{.call_id = "1", .bytes = lines});
    transcript.apply(call(Stage::completed, "1", "shell", "Ran seq"));
    std::string text;
    while (text.size() < 300'000) text += "and " + std::to_string(text.size()) + "\n";
    // Each line of this text names its own offset, so no two are alike and a lost or doubled one
    // would show.
    ToolActivity read = call(Stage::completed, "2", "read_file", "Read b");
    read.result = std::make_shared<ToolResult>(ToolResult{.output = text});
    transcript.apply(read);

    FullView view(transcript);
    // Started after the long texts are built, so that only the work of the view counts. It is
    // processor time, which other programs on the machine don't add to.
    const std::clock_t start = std::clock();
    // From the last "and" up to, but without, the newline that ends the text.
    const std::string last = text.substr(text.rfind("and"), text.size() - 1 - text.rfind("and"));
    EXPECT_EQ(text_of(view.rows(9).back()), "  " + last);
    view.to_start();
    view.move(150'000);
    transcript.set_layout(40, built_in_theme(true));
    const std::string row = text_of(view.rows(3).front());
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
    // Skips the frame to the first digit; no number here begins with 0.
    const int line = std::stoi(row.substr(row.find_first_of("123456789")));
    EXPECT_NEAR(line, 150'000, 10);
    // Three rows further must be three lines further, so none is shown twice or left out around
    // here.
    view.move(3);
    EXPECT_TRUE(text_of(view.rows(3).front()).ends_with(std::to_string(line + 3)));

    std::string all;
    // Here all the pieces are laid out, at 40 columns, where no line of the text has to wrap; so
    // it must come back word for word.
    for (size_t i = 0; i < transcript.parts(); ++i)
        for (const Line& each : whole_part(transcript, i)) all.append(trim(text_of(each))).append("\n");
    EXPECT_TRUE(all.contains(text)) << "nothing is lost between the pieces";
}

// A log of ten turns, the last two of which the transcript has; each takes 100 bytes.
TEST(FullView, ReadsWhatIsOlderAsOneGetsThere) {
    // Turn n begins at byte 100 * n, which lets the callback below make any page from its offsets
    // alone.
    auto turn = [](uint64_t number) {
        return Turn{.user = {.text = "prompt " + std::to_string(number)}, .assistant = {.text = "done"}};
    };
    Transcript transcript;
    transcript.load({std::make_shared<HistoryEntry>(turn(8)), std::make_shared<HistoryEntry>(turn(9))}, 800);
    // Requests wait here until the test answers them, so it can look at the view in between.
    std::vector<sessions::TurnPage> asked;
    FullView view(transcript, [&](uint64_t begin, uint64_t end, FullView::Side side) {
        sessions::TurnPage page{.begin = begin, .end = end};
        // At most 200 bytes at a time, from the side that was asked for: of 0 to 800 the end is
        // 600 to 800, turns 6 and 7, and the start is 0 to 200, turns 0 and 1.
        if (end - begin > 200 && side == FullView::Side::end) page.begin = end - 200;
        if (end - begin > 200 && side == FullView::Side::start) page.end = begin + 200;
        for (uint64_t at = page.begin; at < page.end; at += 100)
            page.entries.push_back({.entry = turn(at / 100), .turn = at / 100});
        asked.push_back(std::move(page));
    });
    auto answer = [&] {
        // The view may have only one request open at a time.
        ASSERT_EQ(asked.size(), 1u);
        // The list is emptied before the page goes in, because the view may ask for the next one
        // while it takes this one.
        view.add(std::exchange(asked, {}).front());
    };
    // One digit names a turn, as there are only ten.
    auto prompts = [&](int rows) {
        std::string found;
        for (const Line& line : view.rows(rows))
            if (const std::string text = text_of(line); text.contains("prompt ")) found += text.back();
        return found;
    };
    EXPECT_EQ(prompts(8), "89");
    // There is nothing above turn 8 yet, so the view stays where it is and asks. The rest of the
    // way is made up for when the page comes.
    view.move(-12);
    EXPECT_EQ(prompts(8), "89") << "it has no more yet";
    answer();
    EXPECT_EQ(prompts(8), "67") << "it goes on from where it had to stop";

    view.to_start();  // not by way of all between
    // Two pages are asked for here, one after the other, and the answer to each is needed before
    // the start shows.
    for (int i = 0; i < 2; ++i) answer();
    EXPECT_EQ(prompts(8), "01");
    std::string all = prompts(4);
    // Windows of four rows, moved by four, don't overlap, so each prompt is counted once. The gap
    // in the middle fills as the view comes to it, and the bound of 100 ends the loop if it never
    // does.
    for (int i = 0; i < 100 && !all.ends_with("9"); ++i) {
        view.move(4);
        all += prompts(4);
        if (!asked.empty()) answer();
    }
    EXPECT_EQ(all, "0123456789");
    view.to_start();
    EXPECT_EQ(prompts(4), "0");
    // Pages that were read are kept, so the way back to the start asks for nothing.
    EXPECT_TRUE(asked.empty());
}

// The last turns of a long conversation show before it is open.
TEST(FullView, GoesOnWhenTheRestIsThere) {
    History turns;
    for (int i = 0; i < 10; ++i)
        turns.push_back(
            std::make_shared<HistoryEntry>(Turn{.user = {.text = "prompt " + std::to_string(i)}}));
    Transcript transcript;
    transcript.load({turns[8], turns[9]}, 800);
    // The callback never answers, so nothing arrives but what the test hands over itself.
    FullView view(transcript, [](uint64_t, uint64_t, FullView::Side) {});
    auto shown = [&] {
        std::string text;
        for (const Line& row : view.rows(3)) text += text_of(row) + "\n";
        return text;
    };
    const std::string end = shown();
    view.to_start();
    // The start isn't there yet; until it is, the view stops at the oldest turn it has.
    EXPECT_TRUE(shown().contains("prompt 8"));
    transcript.load(turns, 0);
    EXPECT_TRUE(shown().contains("prompt 8")) << "what one looks at stays";
    // The page has no entries. The first prompt comes from the transcript, which holds all ten
    // turns by now, and the page only tells the view that its request is done.
    view.add(sessions::TurnPage{.begin = 0, .end = 200});
    EXPECT_TRUE(shown().contains("prompt 0"));
    view.to_end();
    // After all this the end reads as it did when only two turns were there.
    EXPECT_EQ(shown(), end);
}

TEST(FullView, SaysWhereTheLogIsDamagedAndShowsTheRest) {
    Transcript transcript;
    transcript.load({std::make_shared<HistoryEntry>(Turn{.user = {.text = "last"}})}, 300);
    // The page is added from within the callback, so the view must be able to take an answer while
    // it is still asking.
    FullView view(transcript, [&](uint64_t begin, uint64_t end, FullView::Side) {
        sessions::TurnPage page{.begin = begin, .end = end, .damaged = true};
        // A damaged page can still bring entries. The view has to show the notice, what could be
        // read and the turn that the transcript already had.
        page.entries.push_back({.entry = Turn{.user = {.text = "first"}}});
        view.add(std::move(page));
    });
    view.to_start();
    std::string all;
    for (const Line& row : view.rows(10)) all += text_of(row) + "\n";
    EXPECT_TRUE(all.contains("The log is damaged") && all.contains("first") && all.contains("last")) << all;
}

}  // namespace
}  // namespace zelk::tui
