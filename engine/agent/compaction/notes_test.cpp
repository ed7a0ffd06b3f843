/*
 * Follows compaction notes from the model's reply to the finished state: reading and doubting a
 * reply, joining saved parts, the ways in which `write_notes` asks, and folding or reading back an
 * earlier compaction. The model and the saved files are lambdas with fixed answers, so each test
 * decides what fails. Where `Work` is used, expected IDs rest on its numbering: turn 1 starts with
 * calls T1 and T2, turn 2 with none, and the running turn with T3 to T5.
 */
#include "engine/agent/compaction/notes.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>

#include "base/crypto/hash.h"
#include "base/text/cut.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/earlier.h"
#include "engine/agent/compaction/notes_check.h"
#include "engine/agent/compaction/notes_request.h"

namespace zelk::agent {
namespace {

// Two turns that are over and one that runs, with calls 1 to 5; the second call failed.
struct Work {
    Work() {
        for (uint64_t number : {1, 2, 0}) {
            WorkTurn& turn = turns.emplace_back();
            turn.number = number;
            turn.prompt = number == 1 ? "Look at src/parse.c. Never touch the lexer, please." : "Go on.";
            if (number) turn.final_reply = "Done.";
        }
        call(0, R"({"path":"src/parse.c"})", "int parse(void); // 1234 lines");
        // The nonzero exit code is the only sign of failure given here, and `NotesCheck` relies on
        // it for `T2 failed`.
        call(0, R"({"command":"make test"})", R"({"exit_code":2,"output":"3 tests failed"})");
        for (int i = 0; i < 3; ++i) call(2, "{}", "nothing");
    }
    // `turn` is an index into `turns`, while the call's number runs over the whole work from 1.
    // The piece takes the size of the turn's list before the push, which is the index of the call
    // about to be added.
    void call(size_t turn, std::string arguments, std::string output) {
        calls.push_back({.id = "c", .name = "look", .arguments_json = std::move(arguments)});
        results.push_back({.call_id = "c", .output = std::move(output)});
        WorkTurn& in = turns[turn];
        in.pieces.push_back({WorkPiece::Kind::call, {}, in.calls.size()});
        in.calls.push_back({calls.size(), &calls.back(), &results.back()});
    }

    // Deques, because the turns keep pointers to these elements: `push_back` leaves them valid
    // here, where a vector could move them. A copied `Work` would still point into the one it came
    // from.
    std::deque<ToolCall> calls;
    std::deque<ToolResult> results;
    std::vector<WorkTurn> turns;
    CompactionState state;
};

TEST(NotesReply, IsReadHoweverItIsDecorated) {
    Work work;
    // With F4 taken, the reply's `F4. new` must come back as F5 and its F9000 as F6, the next free
    // number, while `F4: old` repeats this entry and is dropped.
    work.state.entries = {{"R1", "R1: \"use tabs\""}, {"F4", "F4: old"}};
    struct Case {
        std::string_view answer, turns, calls, entries;
    };
    // A reply with no heading counts as notes on the last turn, number 0 here, and 8192 of its
    // 9000 bytes are kept.
    const std::string all(9000, 'x'), start = "0:" + all.substr(0, 8192);
    for (const Case& c :
         {Case{"## **Turn 1** (T1–T2)\nIn between: Looked\naround.\n- **T1**: the parser\nT2 (test): none.",
               "1:Looked around.", "1:the parser", ""},
          Case{"[Turn in progress]\nin-between: more\nT3–T5: nothing", "0:more", "3:T3–T5: nothing", ""},
          Case{"Turn 9\nIn between: unknown\nT99: unknown", "", "", ""},
          Case{"Turn 1x\nTurns 1\nno heading at all", "0:Turn 1x\nTurns 1\nno heading at all", "", ""},
          Case{"Rules: none\nFacts:\n- F4. new\n  and more\nF4: old\nF9000 (T1): far\nO1) ask", "", "",
               "F5. new\n  and more|F6 (T1): far|O1) ask"},  // taken, repeated, far ahead
          Case{"Decisions:\nD1: use A (replaced by D2).\nD2: use B", "", "", "D2: use B"},
          Case{all, start, "", ""}}) {
        const WorkNotes notes = read_notes(c.answer, work.turns, work.state);
        // Flattens notes to `number:text`, so that one string shows extra, missing and misplaced
        // ones. The line for T3–T5 is filed under 3 with its range kept, and T2 with `none` gives
        // no note.
        auto told = [](const std::vector<WorkNotes::Note>& list) {
            Texts texts;
            for (const auto& note : list) texts.push_back(std::to_string(note.number) + ":" + note.text);
            return join(texts, "|");
        };
        Texts entries;
        for (const NotesEntry& entry : notes.entries) entries.push_back(entry.text);
        EXPECT_EQ(told(notes.turns), c.turns);
        EXPECT_EQ(told(notes.calls), c.calls);
        EXPECT_EQ(join(entries, "|"), c.entries);
    }
}

TEST(NotesCheck, MarksWhatTheWorkDoesNotShow) {
    Work work;
    work.state.turn_count = 0;
    struct Case {
        std::string_view entry, doubt;  // in the mark; empty: none
    };
    // Quotes match despite case and doubled spaces, and 1,234 matches the 1234 of the tool output.
    // Passing tests are doubted because T2 failed, failing ones are not. For T4–T9 only the end
    // that does not exist is named.
    for (const Case& c :
         {Case{"R1 (M1): \"never touch  the LEXER\"", ""},
          Case{"R1 (M1): no tabs", "no quote of the user's words"},
          Case{"R1 (M1): \"never use tabs\"", "not the user's exact words"},
          Case{"F1 (T1): the parser is in `src/parse.c`, 1,234 lines", ""},
          Case{"F1 (T1): see lib/lexer.cpp", "not in the saved turns or tool calls: lib/lexer.cpp"},
          Case{"F1 (T2): all tests pass", "T2 failed"}, Case{"F1 (T2): tests failed, not green", ""},
          Case{"F1 (T4–T9): nothing", "T9 does not exist"}, Case{"F1 (turn 7): nothing", "M7 does not exist"},
          Case{"S1: going on", "no source"},
          Case{"D1 (T1): so. replaces D9", "replaces D9, which does not exist"}}) {
        WorkNotes notes;
        notes.entries = {{std::string(c.entry.substr(0, 2)), std::string(c.entry)}};
        mark_doubts(notes, work.turns, work.state, Texts{work.turns[0].prompt});
        const std::string mark = c.doubt.empty() ? "" : " [check: " + std::string(c.doubt) + "]";
        EXPECT_EQ(notes.entries[0].text, std::string(c.entry) + mark);
    }
}

TEST(SavedRecords, JoinThePartsOfALongTurn) {
    std::map<std::string, std::string> saved;
    const SavedRecords records{
        .save = {}, .names = {}, .read = [&](const std::string& name) -> Result<std::string> {
            return saved.contains(name) ? Result<std::string>(saved[name]) : fail("ResultHandleNotFound");
        }};
    Work work;
    // A part is numbered by its last call and names the part before it: P5 follows P2, and P2
    // follows 0. Reading starts at 5, yet the text comes out oldest first.
    saved["compacted-P2.txt"] = part_record(work.turns[0], 2, 0);
    saved["compacted-P5.txt"] = part_record(work.turns[2], 5, 2);
    EXPECT_EQ(turn_record(work.turns[1], read_parts(records, 5)),
              "M2 turn: Go on.\nUser 2:\nGo on.\n\n[T1 look: src/parse.c]\n\n[T2 look: make test]\n\n"
              "Assistant, final reply:\nDone.\n\n[T3 look]\n\n[T4 look]\n\n[T5 look]\n\n"
              "Assistant, final reply:\nDone.\n\n");
    // This part follows itself, so plain walking back would never end; the reader must stop and
    // say that the turn is partial.
    saved["compacted-P5.txt"] = "P5 part of the turn in progress; follows P5\n";
    EXPECT_TRUE(read_parts(records, 5).starts_with("[This saved turn is partial"));
    EXPECT_TRUE(read_parts(records, 7).starts_with("[This saved turn is partial"));

    // The highest number of a letter counts, whatever the order of the names. Lowercase `t99` is
    // passed over, and so is the `L` number of 2000000000, which leaves `earlier` at 0.
    const SavedNumbers numbers =
        saved_numbers({"compacted-T12.txt", "compacted-M3.txt", "compacted-T7.txt",
                       "compacted-L2000000000.txt", "compacted-t99.txt", "other.txt"});
    EXPECT_EQ(numbers.calls, 12u);
    EXPECT_EQ(numbers.turns, 3u);
    EXPECT_EQ(numbers.earlier, 0u);
}

TEST(NotesProgress, GrowsWithTheLinesThatCome) {
    std::vector<unsigned> told;
    NotesProgress progress([&](unsigned percent) { told.push_back(percent); });
    progress.expect(10, false);
    progress.begin(1, 10, true);
    // Pieces break in the middle of lines, so an unfinished call line must wait for its rest. The
    // figures fit 15 steps, ten calls and five sections: 5 give 33 percent, 10 give 66, 13 give
    // 86. T1 and Rules add nothing when they come again.
    for (std::string_view piece : {"Turn 1\nT1–T", "5: half\nT1: aga", "in\nT6–T10: rest\n",
                                   "Rules:\nFacts:\nDecisions:", "\nStatus: x\nOpen: none\nRules: none\n"})
        progress.take(piece);
    EXPECT_EQ(told, (std::vector<unsigned>{33, 66, 86, 100}));
}

// The rungs of the ladder, each with what the model says to it.
TEST(Notes, AreAskedForInEveryWayThatIsLeft) {
    using Answer = Result<std::string>;
    const std::string good =
        "Turn 1\nIn between: fine\nTurn 2\nIn between: none\nTurn in progress\nIn between: on";
    struct Case {
        std::vector<Answer> answers;
        std::string_view asked;  // a: after the conversation, w: written out, o: the other model
        std::string_view holds;  // in the block
    };
    const auto useless = [] { return Answer(fail("ModelFailed")); };
    const auto too_long = [] { return Answer(fail("SummaryTooLong")); };
    // `ModelFailed` or a blank answer moves on to the next way, while `SummaryTooLong` has the
    // written-out form tried again, up to four times before the other model is asked. If all fail,
    // the rule found by code still reaches the block.
    for (const Case& c :
         {Case{{good}, "a", "in between:\nfine"}, Case{{useless(), good}, "aw", "fine"},
          Case{{Answer(" \n"), too_long(), too_long(), good}, "awww", "fine"},
          Case{{useless(), useless(), good}, "awo", "fine"},
          Case{{too_long(), too_long(), too_long(), too_long(), too_long(), good}, "awwwwo", "fine"},
          Case{{useless(), useless(), useless()},
               "awo",
               "R1 (M1): \"Look at src/parse.c. Never touch the lexer, please.\""},
          Case{{Answer("Turn 1\nIn between: first"), Answer("Turn in progress\nIn between: last")},
               "aw",
               "Assistant, in between so far:\nlast"}}) {  // what the first answer left out
        Work work;
        NotesProgress progress({});
        std::string asked;
        auto ask = [&](const NotesQuestion& question) {
            asked += question.after_conversation ? 'a' : question.other_model ? 'o' : 'w';
            return asked.size() <= c.answers.size() ? c.answers[asked.size() - 1] : useless();
        };
        const auto state = write_notes({.state = work.state,
                                        .turns = work.turns,
                                        .said = {work.turns[0].prompt},
                                        .after_conversation = 10'000,
                                        .needed = true},
                                       ask, progress);
        ASSERT_TRUE(state);
        EXPECT_EQ(asked, c.asked);
        EXPECT_TRUE(compacted_conversation(*state).contains(c.holds)) << compacted_conversation(*state);
        EXPECT_EQ(state->tool_count, 5u);
    }
    // These two errors come back to the caller unchanged, where `ModelFailed` above still ended in
    // a state.
    for (std::string_view error : {"Cancelled", "RouteChanged"}) {
        Work work;
        NotesProgress progress({});
        auto stopped = write_notes(
            {.state = work.state, .turns = work.turns, .needed = true},
            [&](const NotesQuestion&) { return Answer(fail(error)); }, progress);
        EXPECT_EQ(stopped.error(), error);
    }
}

TEST(Notes, ComeInBatchesThatFit) {
    Work work;
    // Drops the running turn and calls 3 to 5. Cutting a deque at its end leaves the pointers of
    // turn 1 valid, and from here on turn 3 gets T3, turn 4 gets T4 and so on.
    work.turns.resize(2);
    work.calls.resize(2);
    work.results.resize(2);
    for (uint64_t number = 3; number < 12; ++number) {
        work.turns.push_back({.number = number, .prompt = "More."});
        work.call(number - 1, "{}", std::string(4000, 'x') + " end");
    }
    NotesProgress progress({});
    size_t asked = 0;
    auto ask = [&](const NotesQuestion& question) {
        ++asked;
        EXPECT_LE(estimate_tokens(question.text), 4000u);
        std::string notes;
        // The reply names all eleven turns whatever the batch was, so notes on turns outside it
        // must not show up as extra turns.
        for (uint64_t number = 1; number < 12; ++number)
            notes += "Turn " + std::to_string(number) + "\nIn between: did " + std::to_string(number) + "\n";
        return Result<std::string>(notes);
    };
    auto state = write_notes({.state = work.state, .turns = work.turns, .limit = 4000}, ask, progress);
    ASSERT_TRUE(state);
    EXPECT_GT(asked, 2u);
    ASSERT_EQ(state->turns.size(), 11u);
    EXPECT_EQ(state->turns.back().work, "did 11");

    // Of a conversation far beyond any window only the newest turns are worth asking about.
    for (uint64_t number = 12; number < 500; ++number) {
        work.turns.push_back({.number = number, .prompt = "Never do " + std::to_string(number) + "."});
        work.call(number - 1, "{}", std::string(4000, 'x') + " end");
    }
    // `ask` counts through a reference, so the second run needs a fresh start. It begins from the
    // same `work.state`, now with 488 more turns and as many calls, which makes 499 of each.
    asked = 0;
    state = write_notes({.state = work.state, .turns = work.turns, .limit = 4000}, ask, progress);
    ASSERT_TRUE(state);
    EXPECT_LE(asked, 8u);
    ASSERT_EQ(state->turns.size(), 499u);
    EXPECT_EQ(state->tool_count, 499u);
    EXPECT_TRUE(state->entries.front().text.contains("Never touch the lexer"));
}

TEST(EarlierCompaction, IsFoldedAndKeepsItsRules) {
    CompactionState state{.entries = {{"R1", "R1: \"a\""},
                                      {"S2", "S2: x. replaces S1"},
                                      {"S1", "S1: y"},
                                      {"D4", "D4: z"},
                                      {"F5", "F5: the page replaces R1"}},
                          .turns = {{.number = 12, .users = {"Hi"}}},
                          .turn_count = 12,
                          .tool_count = 40,
                          .ledger_count = 2};
    // `fold` changes the state it is given. Ledger count 2 names the new record L3, and of the
    // five entries R1 and S2 stay: S2 replaces S1, but the words `replaces R1` in a fact do not
    // remove a rule.
    const Folded folded = fold(state);
    ASSERT_TRUE(folded.record);
    EXPECT_EQ(folded.record->first, "compacted-L3.txt");
    EXPECT_TRUE(folded.record->second.starts_with(
        "L3 earlier compaction, through turn M12 and tool call T40\n<compacted_conversation>"));
    ASSERT_EQ(state.entries.size(), 2u);
    EXPECT_EQ(state.entries[1].id, "S2");
    // F5 and D4 are no longer among the entries, yet their numbers still count here, so the next
    // ones would be F6 and D5.
    EXPECT_EQ(state.highest, (std::array<uint64_t, 5>{1, 5, 4, 2, 0})) << "numbers are never given twice";
}

TEST(EarlierCompaction, ThatCannotBeReadCostsOnlyItself) {
    const std::string file = R"({"summary":"old times","users":["Hello"]})";
    const SavedRecords records{
        .save = {},
        .names = [] { return Result<Texts>(Texts{"compacted-T7.txt", "compacted-L2.txt"}); },
        .read = [&](const std::string&) { return Result<std::string>(file); }};
    auto pointer = [&](std::string size) {
        return std::string(kCompactorMarker) + "zelk-compaction-state-v1 h  " + size + " " +
               sha256_hex(file) + "\n";
    };
    auto read = earlier_state(pointer(std::to_string(file.size())), &records);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->earlier, "old times");
    ASSERT_EQ(read->turns.size(), 1u);
    // The file has 41 bytes, so `_41` is the right size behind a stray character and 9 a wrong
    // one. The other two are JSON that breaks off and text without the marker. The 7 expected for
    // each comes from the name of T7.
    for (const std::string& damaged :
         {pointer("_41"), pointer("9"),
          std::string(kCompactorMarker) + "{\"turn_count\":", std::string("plain")}) {
        read = earlier_state(damaged, &records);
        ASSERT_TRUE(read) << damaged;
        EXPECT_EQ(read->tool_count, 7u) << "new records are numbered behind the old ones";
        EXPECT_FALSE(read->earlier.contains("turn_count")) << "never raw data";
    }
}

}  // namespace
}  // namespace zelk::agent
