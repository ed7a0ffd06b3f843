/*
 * Tries the crew code from its plain text rules up to what it keeps on disk: how a model's answer
 * becomes a verdict, how verdicts move a relay from mate to mate, who answers in the chat, and
 * what survives in files. The earlier tests work on values in memory. Those on CrewFilesTest point
 * ZELK_HOME into a temp folder first, so that loading and saving go through real files there. The
 * two tables of cases print their input when one fails.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "background/crew/baton.h"
#include "background/crew/conversation.h"
#include "background/crew/relay.h"
#include "background/crew/relay_leg.h"
#include "background/crew/talk.h"
#include "background/crew/teammates.h"
#include "background/crew/words.h"
#include "background/crew/work_tree.h"
#include "base/files/file_stamp.h"
#include "base/git/run.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

using enum RoleKind;
using enum LegVerdict;

TEST(CrewWords, AreOneLineThatEndsNoBlock) {
    // Blank characters at the ends go, a zero-width one included, and a run of them inside becomes
    // one space. Backticks turn into quotes, so that a text can't close the fenced block it is put
    // into.
    EXPECT_EQ(flatten_to_line("\xe2\x80\x8b\n a\t\xc2\xa0 b ```x```"), "a b '''x'''");
    // The limit counts characters, not bytes, and the mark is one of them: two stay and "…" is the
    // third.
    EXPECT_EQ(clip_chars("ééééé", 3), "éé…");
    // The last 600 characters begin with the space, which is dropped: 599 stay behind the mark.
    EXPECT_EQ(clip_tail("first " + std::string(599, 'x')), "…" + std::string(599, 'x'));
    std::string unbroken;
    // With the 6 characters of " Zelk。" this makes 600, which all stay. The only space is so near
    // the end that starting at the next word would lose nearly everything.
    for (int i = 0; i < 594; ++i) unbroken += "好";
    EXPECT_EQ(clip_tail("好好好好" + unbroken + " Zelk。"), "…" + unbroken + " Zelk。");
}

// The role decides what the same words mean: a block from a critic is `blocked`, from a maker
// `failed`, and an answer without a baton passes for a maker but not for a tester.
TEST(Baton, IsReadHoweverModelsWriteIt) {
    struct Case {
        std::string answer;
        RoleKind kind;
        LegVerdict state;
        std::string note, problem;
        std::vector<std::string> files = {};
    };
    const std::string fence = "```";
    // The block may be JSON or plain `key: value` lines, may miss its closing fence and may have a
    // raw line break or a fence within a string. Of the six paths in the first case only "./a.c"
    // stays, as "a.c": those that climb out, are absolute, start with a dash or name a drive are
    // dropped. A block that gives only a note has it as its problem too.
    for (const Case& c :
         {Case{"Done.\n```baton\n{\"status\":\"pass\",\"note\":\"use "
               "b()\",\"files\":[\"./a.c\",\"../x\",\"/etc/x\",\"-x\",\"a\\\\..\\\\x\",\"C:x\"]}\n```",
               scout,
               passed,
               "use b()",
               "",
               {"a.c"}},
          Case{"```Baton\nstatus: **block**", critic, no_verdict, "", "It gave no clear verdict."},
          Case{"```baton\n- status: block\nproblem: \"off by one\",\n```\nbye", critic, blocked, "",
               "off by one"},
          Case{"```baton\n{\"status\":\"block\",\"note\":\"see a\nb\"}\n```", maker, failed, "see a b",
               "see a b"},
          Case{"```baton\n{\"status\":\"pass\"}\n```", tester, no_verdict, "",
               "It said the work passes, but ran no check."},
          Case{"It all works.", maker, passed, "It all works.", ""},
          Case{"It all works.", tester, no_verdict, "It all works.", "It gave no clear verdict."},
          // The one that was quoted before it isn't the verdict.
          Case{
              "You said ```baton\nstatus: fail\n``` but\n```baton\n{\"status\":\"pass\",\"note\":\"n\"}\n```",
              keeper, passed, "n", ""},
          Case{"```baton\n{\"status\":\"pass\",\"note\":\"say ```x``` then\"}\n```", scout, passed,
               "say '''x''' then", ""}}) {
        // The run has its last words but no tool steps, which is why a tester's pass counts for
        // nothing here.
        const RelayLeg leg = leg_from_run({.kind = c.kind, .run = {.last = c.answer}});
        EXPECT_EQ(leg.state, c.state) << c.answer;
        EXPECT_EQ(leg.note, c.note) << c.answer;
        EXPECT_EQ(leg.problem, c.problem) << c.answer;
        EXPECT_EQ(leg.files, c.files) << c.answer;
    }
    // How the run ended goes before what it wrote: a stopped one doesn't pass.
    EXPECT_EQ(leg_from_run({.run = {.how = RunEnd::How::stopped, .last = "```baton\nstatus: pass"}}).state,
              stopped);
}

// Builds a relay whose first leg is about to start: that one is in `step`, the others wait in
// `ahead`. There must be at least one kind, since the front of an empty queue is taken otherwise.
CrewRelay relay_of(std::vector<RoleKind> kinds) {
    CrewRelay relay{.id = "relay-7", .goal = "fix it\nsoon", .cwd = "/src", .created_ms = 7};
    for (RoleKind kind : kinds) {
        relay.mates.push_back({.id = std::string(role_of(kind).id),
                               .name = std::string(role_of(kind).name.english),
                               .kind = kind});
        relay.ahead.push_back({relay.mates.size() - 1});
    }
    relay.step = relay.ahead.front();
    relay.ahead.pop_front();
    return relay;
}

TEST(Relay, GoesBackToTheMakerOnceForEachWhoBlocks) {
    CrewRelay relay = relay_of({maker, critic, tester});
    // Who is at work, as which pass, by the verdict before: "m" the maker, "c!" the critic once more.
    auto go = [&](LegVerdict verdict, std::string problem = {}) {
        const size_t mate = relay.step->mate;
        // Only the maker names a.c and the others name seen.c, so the checks below can tell whose
        // files were handed on.
        apply_leg(relay, {.mate = mate,
                          .pass = relay.step->pass,
                          .state = verdict,
                          .note = "n" + std::to_string(mate),
                          .problem = problem,
                          .files = {mate == 0 ? "a.c" : "seen.c"}});
        if (relay.state != CrewRelay::State::running)
            return relay.reason.empty() ? std::string("end") : relay.reason;
        // The letter is picked by the mate's index, then comes the pass and then the problem
        // handed over: "m+leaks" is the maker fixing what the critic called "leaks".
        return std::string(1, "mct"[relay.step->mate]) +
               (relay.step->pass == RelayPass::forward ? ""
                : relay.step->pass == RelayPass::fix   ? "+"
                                                       : "!") +
               relay.handoff->problem;
    };
    EXPECT_EQ(go(passed), "c");
    EXPECT_EQ(relay.handoff->trail, std::vector<std::string>());
    EXPECT_EQ(go(blocked, "leaks"), "m+leaks");
    // A fix goes back to the one who blocked, with the problem, before the tester gets a turn.
    EXPECT_EQ(go(passed), "c!leaks");
    EXPECT_EQ(relay.handoff->files, std::vector<std::string>{"a.c"});
    // An unclear second look neither ends the relay nor sends it back again. The next mate is told
    // of it ahead of the critic's own note, "n1".
    EXPECT_EQ(go(no_verdict), "t");
    EXPECT_EQ(relay.handoff->note, "Critic gave no clear verdict. n1");
    // The critic's trip back doesn't use up the tester's: each blocker has one. A second block by
    // the same mate ends the relay, with the problem as its reason.
    EXPECT_EQ(go(blocked, "red"), "m+red");
    EXPECT_EQ(go(passed), "t!red");
    EXPECT_EQ(go(blocked, "still red"), "still red");
    EXPECT_EQ(relay.step->mate, 2u) << "that leg can be run again";
    // Three legs named a.c and four seen.c, yet each is listed once.
    EXPECT_EQ(relay_changed_files(relay), (std::vector<std::string>{"a.c", "seen.c"}));

    relay = relay_of({tester});
    EXPECT_EQ(go(blocked, "no maker"), "no maker");
    relay = relay_of({maker});
    EXPECT_EQ(go(passed), "end");
}

TEST(CrewTalk, IsForWhoIsNamedOrFits) {
    std::vector<CrewTeammate> crew;
    for (RoleKind kind : {scout, maker, critic, tester})
        crew.push_back(
            {.id = std::string(role_of(kind).id), .name = std::string(role_of(kind).name.english)});
    // "al" is also how "alex", "@alx" and "@all" begin, so a mention that matched by its beginning
    // would pick the wrong one.
    crew.push_back({.id = "al", .name = "Al", .role = "Database migrations expert"});
    crew.push_back({.id = "alex", .name = "Alex"});
    const CrewMessage by_al{.id = "m", .from_bot = "al", .ts_ms = 1000};
    struct Case {
        std::string_view text;
        std::vector<std::string> ids;
        const CrewMessage* reply = nullptr;
    };
    // Those mentioned come in the order of the text, each once. "@all" means the ids of the third
    // argument, without "gone", whom nobody has. An address such as me@alex mentions nobody, so it
    // falls to Al, who spoke last, as "hm" does. Words that fit a role go before that.
    for (const Case& c :
         {Case{"@alex and @Critic, @alex", {"alex", "crew:critic"}}, Case{"(@al) hi", {"al"}},
          Case{"@all of you", {"crew:maker", "crew:scout"}}, Case{"me@alex and @alx", {"al"}},
          Case{"thanks", {"al"}, &by_al}, Case{"please review the security fix", {"crew:critic"}},
          Case{"about the migrations", {"al"}}, Case{"hm", {"al"}}})
        EXPECT_EQ(pick_responders(c.text, crew, {"crew:maker", "gone", "crew:scout"}, c.reply, {by_al}, 2000),
                  c.ids)
            << c.text;
    // Al's message is now over 66 minutes old, too long ago to go on with him, so the first of the
    // crew answers.
    EXPECT_EQ(pick_responders("hm", crew, {}, nullptr, {by_al}, 4'000'000),
              std::vector<std::string>{"crew:scout"});
}

TEST(CrewTalk, AnswersAreBubblesWithWhatTheyOffer) {
    // Blank lines part the bubbles, except before a list or within a code block, which stay with
    // the text before them. The speaker's own name and the markers are taken out, and a marker is
    // read in any case, even between backticks.
    const ChatAnswer answer = read_chat_answer(
        "`[[React:LIKE]]`\nscout: One.\n\n- a\n\nTwo.\n\n```\n\nx\n```\nThree.\n\nFour. [[task:no]]\n[[task: "
        "do  it]]",
        "Scout");
    EXPECT_EQ(answer.reaction, ReactionKind::like);
    // Of two offered tasks the later one counts, with its spaces made single.
    EXPECT_EQ(answer.task, "do it");
    EXPECT_EQ(answer.bubbles,
              (std::vector<std::string>{"One.\n\n- a", "Two.\n\n```\n\nx\n```\nThree.", "Four."}));
}

TEST(CrewTalk, NobodySpeaksTwiceUnasked) {
    constexpr int64_t kMinute = 60'000, kNow = 100'000'000'000;
    CrewConversation chat;
    EXPECT_TRUE(may_talk_first(chat, kNow));
    auto say_first = [&](int64_t minutes_ago) {
        chat.messages.push_back(
            {.id = "x", .about = "relay-1", .ts_ms = uint64_t(kNow - minutes_ago * kMinute), .first = true});
    };
    say_first(25);
    EXPECT_FALSE(may_talk_first(chat, kNow)) << "nobody answered";
    // The person was active a minute after that message, which counts as an answer.
    chat.last_user_activity_ms = kNow - 24 * kMinute;
    EXPECT_TRUE(may_talk_first(chat, kNow));
    // Six minutes earlier the message was only 19 minutes old: answered, but too recent.
    EXPECT_FALSE(may_talk_first(chat, kNow - 6 * kMinute));
    EXPECT_TRUE(has_first_message_about(chat.messages, "relay-1"));
    chat.messages.insert(chat.messages.begin(), 2, chat.messages[0]);
    // All three are answered and 25 minutes old, so only their number forbids another.
    EXPECT_FALSE(may_talk_first(chat, kNow)) << "three a day";
}

class CrewFilesTest : public testing::Test {
protected:
    test::TempFolder home;
    // Uses the path of `home`, so it has to be declared after it; it also ends first.
    test::TempEnvironment state{"ZELK_HOME", (home / "z").c_str()};
};

TEST_F(CrewFilesTest, KeepRelaysAndSayWhichWereCutOff) {
    CrewRelay relay = relay_of({scout, maker});
    ASSERT_TRUE(save_relay(relay));
    const auto read = load_relay("relay-7");
    ASSERT_TRUE(read);
    // It was saved as running, but nobody holds a RunningRelay for it, so loading takes it as cut
    // off.
    EXPECT_TRUE(read->interrupted);
    EXPECT_EQ(read->reason, "Zelk closed during this leg.");
    EXPECT_EQ(read->step, relay.step);
    EXPECT_EQ(relay_summary(*read).title, "fix it");
    {
        // While this lives, the relay counts as running, and a second holder of the same id learns
        // that it is `elsewhere`. After the block it is cut off again.
        const RunningRelay runs("relay-7");
        EXPECT_EQ(load_relays().at(0).state, CrewRelay::State::running) << "in another window";
        EXPECT_TRUE(RunningRelay("relay-7").elsewhere());
    }
    EXPECT_TRUE(load_relay("relay-7")->interrupted);
    // The id becomes a file name, so one that leads out of the folder is refused.
    relay.id = "../../x";
    EXPECT_FALSE(save_relay(relay));
    home.write("z/crew/relays/relay-8.json", home.read("z/crew/relays/relay-7.json"));
    EXPECT_FALSE(load_relay("relay-8")) << "it is another's";
    EXPECT_EQ(load_relays().size(), 1u);
}

TEST_F(CrewFilesTest, OfManyChangedOnesOnlyThoseOfTheLegAreNamed) {
    home.write("kept", "1");
    const KeptStamp kept{1, stamp_of(home / "kept").value().modified_ns};
    // The leg lasts from 10 to 20, and a stamp is a size and a time. "edited" moved from 5 to 11
    // and "gone" is no longer on disk. "kept" left the list but has the same stamp on disk, and
    // "older" was last written at 9, before the leg.
    const RepoSnapshot before{home.path(), "", {{"edited", {1, 5}}, {"gone", {1, 5}}, {"kept", kept}}, 10};
    const RepoSnapshot after{home.path(), "", {{"edited", {1, 11}}, {"new", {1, 12}}, {"older", {1, 9}}}, 20};
    EXPECT_EQ(changed_between(before, after, Cancel()), (std::vector<std::string>{"edited", "gone", "new"}));
}

// Git is asked without its filters here.
TEST_F(CrewFilesTest, WhatAFilterWroteIsNobodysEdit) {
    // Keeps the person's own ~/.gitconfig out of these commands.
    const test::TempEnvironment settings("HOME", home.path().c_str());
    const std::string folder = home / "work";
    home.write("work/.gitattributes", "*.big filter=up\n");
    home.write("work/1.big", "TEXT\n");
    home.write("work/a", "1\n");
    // The filter has to be set before `add`, so that Git stores "text" while the disk has "TEXT".
    // Compared without the filter the two differ, though nobody edited the file.
    for (const std::vector<std::string>& words :
         {std::vector<std::string>{"init", "-q"},
          {"config", "filter.up.clean", "tr A-Z a-z"},
          {"add", "-A"},
          {"-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qm", "first"}}) {
        const auto result = run(git::persons_git(folder, words), {});
        ASSERT_TRUE(result && result->end.ok()) << words[0];
    }
    home.write("work/a", "2\n2\n");
    const auto changes = uncommitted_changes(folder, Cancel());
    ASSERT_TRUE(changes);
    EXPECT_EQ(changes->files, std::vector<std::string>{"a"});
    // One line went and two came. Lines of 1.big would add to this.
    EXPECT_EQ(changes->added + changes->removed, 3u);
    const auto snapshot = snapshot_repo_state(folder, Cancel());
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->dirty.size(), 1u);
}

TEST_F(CrewFilesTest, ChangeOnlyWhatWasMeantAndNothingUnreadable) {
    // A file kept by hand: its own spacing, an unknown key, an id with blanks around it and an
    // entry that is no teammate.
    home.write("dotfiles/mates", R"({"keep": 1, "bots": [{"id": " a ", "own": [1,  2]}, 7]})");
    ASSERT_TRUE(crew_folder());
    ASSERT_EQ(::symlink("../dotfiles/mates", (home / "z/crew.json").c_str()), 0);
    ASSERT_TRUE(change_teammate("a", {{"model", "\"m\""}}));
    // The change went through the link to the file behind it, and what it didn't concern kept even
    // its double space.
    EXPECT_TRUE(home.read("dotfiles/mates").contains(R"("own": [1,  2])"));
    EXPECT_EQ(*add_teammate("Relay", {}), "relay-2") << "the crew's settings have that name";
    // A name without Latin letters gives nothing to build an id from, so "bot" is used, then
    // numbered.
    EXPECT_EQ(*add_teammate("Аня", {}), "bot");
    EXPECT_EQ(*add_teammate("Оля", {}), "bot-2");
    // Values are given as JSON text, hence the inner quotes. Reading must clean and shorten such a
    // name.
    ASSERT_TRUE(change_teammate("bot-2", {{"name", "\"\\u001b[2J\\n" + std::string(10'000, 'x') + "\""}}));
    const CrewFiles crew = read_crew();
    EXPECT_EQ(crew.roster.size(), 10u);
    for (const CrewTeammate& teammate : crew.roster) {
        EXPECT_TRUE(teammate.name.size() < 70 && !teammate.name.contains('\x1b')) << teammate.id;
    }
    EXPECT_EQ(history_name("relay"), "mate-relay.json") << "as earlier versions named somebody";
    EXPECT_EQ(crew.lineup.size(), 4u);
    EXPECT_EQ(crew.problem, "");

    // A file cut off in the middle: writing a change over it would lose what can still be saved by
    // hand, so the change has to fail and leave every byte.
    home.write("z/crew/relay.json", "{\"lineup\":[");
    EXPECT_FALSE(change_character("crew:maker", {{"name", "\"Ann\""}}));
    EXPECT_EQ(home.read("z/crew/relay.json"), "{\"lineup\":[");
    EXPECT_TRUE(read_crew().problem.starts_with("relay.json can't be read, so it was left alone"));
}

TEST_F(CrewFilesTest, KeepTheConversationWithItsReactions) {
    CrewMessage hello = new_crew_message(std::nullopt, "hello");
    ASSERT_TRUE(append_crew_message(hello));
    // Like a write that was cut off: a half line without its end. It must spoil neither the
    // message before it nor the reactions added after it.
    home.write("z/crew/conversation.jsonl", home.read("z/crew/conversation.jsonl") + "{\"id\":\"half");
    ASSERT_TRUE(append_crew_reaction(hello.id, kPerson, ReactionKind::love, 5));
    ASSERT_TRUE(append_crew_reaction(hello.id, "crew:scout", ReactionKind::laugh, 6));
    // No reaction takes back the person's own one and leaves the scout's.
    ASSERT_TRUE(append_crew_reaction(hello.id, kPerson, std::nullopt, 7));
    const CrewConversation read = read_crew_conversation();
    ASSERT_EQ(read.messages.size(), 1u);
    ASSERT_EQ(read.messages[0].reactions.size(), 1u);
    EXPECT_EQ(read.messages[0].reactions[0].by, "crew:scout");
}

}  // namespace
}  // namespace zelk::background
