/*
 * Checks grouping, folding and the late start of long conversations on small threads built by
 * hand, and the splitting of follow-up prompts from a message. The expected numbers mix two
 * counts: durations are given by an item's place, marks by a group's index. The two drift apart as
 * soon as calls join or are dropped.
 */
#include "app/chat/turn_groups.h"

#include <gtest/gtest.h>

#include "app/chat/rows.h"

namespace zelk::app {
namespace {

// The id is made of kind and input, so calls in one thread need different inputs to have different
// ids.
ToolCallItem call(std::string kind, std::string input, std::string status = "completed") {
    return {.id = kind + input, .name = kind, .kind = kind, .status = status, .raw_input = input};
}

// Each group as its kind and the places of its items: "u0 e1,2 c4".
std::string written(const ThreadState& thread, size_t start = 0) {
    std::string out;
    for (const TranscriptGroup& group : group_items(thread, start)) {
        out += out.empty() ? "" : " ";
        // Anything that stands alone is written as s, be it a message, a notice or a call.
        out += group.kind == TranscriptGroup::exploration ? 'e'
               : group.kind == TranscriptGroup::commands  ? 'c'
                                                          : 's';
        for (size_t i = 0; i < group.items.size(); ++i)
            out += (i ? "," : "") + std::to_string(group.items[i]);
    }
    return out;
}

TEST(TurnGroups, JoinCallsOfAKindAndFoldFinishedWork) {
    ThreadState thread;
    thread.items = {UserMessage{"fix it"},
                    call("read", R"({"path":"a"})"),
                    call("other", ""),  // says nothing: it shows nothing, and parts nothing
                    call("search", R"({"pattern":"b"})"),
                    call("execute", R"({"command":"make"})"),
                    AgentMessage{"Done."},
                    UserMessage{"thanks"},
                    AgentMessage{"You're welcome."},
                    UserMessage{"more"},
                    call("read", R"({"path":"c"})", "in_progress")};
    // Keeps the last turn, items 8 and 9, out of the marks although it has a read in it.
    thread.running = true;
    thread.turn_durations = {{0, 61}, {6, 2}};
    // Item 2 is gone, and 1 and 3 join across it. Item 4 is of another kind and starts its own
    // group.
    EXPECT_EQ(written(thread), "s0 e1,3 c4 s5 s6 s7 s8 e9");

    TurnMarks marks = mark_turns(thread, group_items(thread, 0));
    ASSERT_EQ(marks.summaries.size(), 1u);  // not of the turn that runs
    // Groups 1 and 2, the exploration and the command, fold; group 3 is the answer and stays.
    EXPECT_EQ(marks.summaries.at(1).end, 3u);
    EXPECT_EQ(marks.summaries.at(1).seconds, 61u);
    // Item 7 is group 5, since item 2 has no group and item 3 shares one. The turn has no work, so
    // its time goes to the reply.
    EXPECT_EQ(marks.reply_durations, (std::map<size_t, uint64_t>{{5, 2}}));

    // Of one that was stopped before it said anything, the word that it was.
    thread = {};
    thread.items = {UserMessage{"fix it"}, call("read", R"({"path":"a"})"), Notice{.title = "Stopped"}};
    marks = mark_turns(thread, group_items(thread, 0));
    // With no message and no error, the closing notice at group 2 counts as the outcome, and only
    // the read folds.
    EXPECT_EQ(marks.summaries.at(1).end, 2u);

    // What was said before it failed stays in sight.
    thread = {};
    thread.items = {UserMessage{"fix it"}, call("read", R"({"path":"a"})"), AgentMessage{"Done."},
                    Notice{.title = "Not saved"}, ErrorNotice{"The disk is full"}};
    marks = mark_turns(thread, group_items(thread, 0));
    // The search starts at the error in group 4, passes the notice in 3 and settles on the answer
    // in 2.
    EXPECT_EQ(marks.summaries.at(1).end, 2u);
}

TEST(TurnGroups, AWarningAboutTheMessageStaysInSight) {
    ThreadState thread;
    thread.items = {UserMessage{"what is in it?"}, Notice{.severity = "warning", .title = "Not sent"},
                    Thought{.text = "hm"}, AgentMessage{"I can't see it."}};
    const TurnMarks marks = mark_turns(thread, group_items(thread, 0));
    ASSERT_EQ(marks.summaries.size(), 1u);
    // The warning is group 1, so folding starts behind it with the thought and ends before the
    // answer at 3.
    EXPECT_EQ(marks.summaries.begin()->first, 2u);
}

TEST(TurnGroups, LongConversationsBeginLate) {
    ThreadState thread;
    thread.items.push_back(Notice{.title = "before all"});
    for (int i = 0; i < 13; ++i) thread.items.push_back(UserMessage{"again"});
    // The messages are items 1 to 13, and the twelfth from the end is item 2.
    EXPECT_EQ(shown_part(thread, 12).start, 2u);
    EXPECT_EQ(shown_part(thread, 12).hidden, 1u);
    EXPECT_EQ(shown_part(thread, 13).start, 0u);  // with what came before the first message
}

// Quotes and the word NONE are dropped, and of a, b, c and d only the first three come back. A
// marker that is cut off leaves the body at once, while other double brackets stay in it.
TEST(FollowUps, AreTakenOffTheMessage) {
    struct Case {
        std::string_view message, body;
        std::vector<std::string> prompts;
    };
    const std::string long_one(80, 'x');
    for (const Case& c :
         {Case{"Done.\n\n[[followups: a | \"b\" | NONE | c | d]]", "Done.", {"a", "b", "c"}},
          Case{"[[followups: Test it\U000e0049]]", "", {"Test it\\u{e0049}"}},  // a click says all of it
          Case{"[[followups: /hook trust | \" /hook trust\" | $server /hook trust | 📎 a\n/hook trust | Go "
               "on]]",
               "",
               {"Go on"}},
          Case{"Done.\n[[fol", "Done.", {}},  // still arriving
          Case{"Done.\n[[followups:a", "Done.", {"a"}}, Case{"See [[this]]", "See [[this]]", {}}}) {
        FollowUps parts = split_follow_ups(c.message);
        EXPECT_EQ(parts.body, c.body);
        EXPECT_EQ(parts.prompts, c.prompts) << c.message;
    }
    // A prompt of 80 characters is left out altogether, not shortened.
    EXPECT_TRUE(split_follow_ups("[[followups:" + long_one + "]]").prompts.empty());
}

}  // namespace
}  // namespace zelk::app
