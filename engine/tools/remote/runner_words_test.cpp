/*
 * Checks that an order survives being written and read, that faulty words get the exact message
 * meant for them, and that profile words lead to the right network rule. The cases start from one
 * valid order and change a single thing, so the message can be traced to that change.
 */
#include "engine/tools/remote/runner_words.h"

#include <gtest/gtest.h>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/tools/remote/platform/api.h"

namespace zelk::tools::remote {
namespace {

// A remote order with the required values and none of the optional ones. The state folder must end
// in 16 lowercase hex digits and the token hash must have 64, or the tests built on it would fail
// for the wrong reason.
RunnerOrder sample() {
    return {.root = "/src/app",
            .cwd = "/src/app/lib",
            .state = "/home/a/.zelk/sandbox/state/0123456789abcdef",
            .team_id = "team",
            .project_id = "project",
            .token_sha256 = std::string(64, 'a'),
            .team_slug = "ours",
            .project_name = "box",
            .user_id = "me",
            .grace_ms = 5000,
            .command = "ls -la"};
}

// Gives the bare fault, so that the tables below needn't repeat the common beginning. The message
// about an update lacks that beginning and comes back whole.
std::string said(const Texts& words) {
    auto read = read_runner_words(words);
    if (std::holds_alternative<RunnerOrder>(read)) return "fine";
    const std::string& text = std::get<std::string>(read);
    constexpr std::string_view kWrong = "zelk: did not run: the runner arguments are wrong: ";
    return text.starts_with(kWrong) ? text.substr(kWrong.size()) : text;
}

TEST(RunnerWords, AreReadAsTheyWereWritten) {
    RunnerOrder order = sample();
    order.environment = {"HOME", "CC"};
    // The blank checks that a path stays one word.
    order.include = {"build/a b"};
    order.timeout_ms = 7;
    order.vcpus = 4;
    auto read = read_runner_words(runner_words(order, true));
    ASSERT_TRUE(std::holds_alternative<RunnerOrder>(read));
    // The words are compared in place of the orders: if the second writing equals the first, no
    // written value was lost or changed.
    EXPECT_EQ(runner_words(std::get<RunnerOrder>(read), true), runner_words(order, true));

    order = sample();
    order.isolated = true;
    order.profile = "net";
    // These aren't flags of the runner. They must pass through the reader untouched, or they would
    // be refused as unknown.
    order.profile_words = {"--network", "allow-all"};
    read = read_runner_words(runner_words(order, true));
    ASSERT_TRUE(std::holds_alternative<RunnerOrder>(read));
    EXPECT_EQ(std::get<RunnerOrder>(read).profile_words, order.profile_words);

    // Another program gets no more than it needs.
    EXPECT_EQ(join(runner_words(sample(), false), " "),
              "run --mode remote --root /src/app --cwd /src/app/lib --state "
              "/home/a/.zelk/sandbox/state/0123456789abcdef -- ls -la");
}

TEST(RunnerWords, SayWhatIsWrong) {
    const Texts good = runner_words(sample(), true);
    // The constant of the same name in runner_words.cpp is local to that file, so the text stands
    // here again and must be changed along with it.
    constexpr std::string_view kUpdated =
        "zelk: did not run: zelk was updated while this session ran. Run the command again.";
    EXPECT_EQ(said({}), kUpdated);
    struct Change {
        std::string_view word, into;  // the word after it; "": without both
        std::string_view fault;
    };
    // Each row spoils one pair of words in a valid list. Both contract rows expect the message
    // about an update, which shows that a missing version is treated like a different one.
    for (const Change& c :
         {Change{"--contract", "2", kUpdated}, Change{"--contract", "", kUpdated},
          Change{"--mode", "near", "--mode is not remote or isolated"},
          Change{"--cwd", "", "--cwd is missing"}, Change{"--cwd", "lib", "--cwd is not an absolute path"},
          Change{"--state", "/x/0123456789ABCDEF",
                 "the state folder name is not a 16-digit lowercase hex repo key"},
          Change{"--token-sha256", "a", "--token-sha256 is not 64 lowercase hex digits"},
          Change{"--grace-ms", "-1", "--grace-ms is not a whole number of milliseconds"},
          Change{"--", "", "the command after -- is missing"}}) {
        Texts words = good;
        // The word must be in the valid list, as the lines below use `at` without a test. For --
        // the word after it is the command, so an empty `into` removes both and the flags run to
        // the end of the list.
        const auto at = std::ranges::find(words, c.word);
        if (c.into.empty())
            words.erase(at, at + 2);
        else
            at[1] = c.into;
        EXPECT_EQ(said(words), c.fault) << c.word;
    }
    for (const auto& [before_command, fault] : std::initializer_list<std::pair<Texts, std::string_view>>{
             {{"--team", "x"}, "--team is given twice"},
             {{"--mode=remote"}, "an unknown flag is given"},
             {{"stray"}, "an unknown flag is given"},
             {{"--vcpus", "256"}, "--vcpus is not a whole number from 1 to 255"},
             {{"--timeout-ms", "0"}, "--timeout-ms is not a whole number of milliseconds above 0"},
             {{"--env", "A=1"}, "--env needs a name without ="},
             {{"--include", "../x"}, "--include: must not contain .. segments"},
             {{"--bring-back", "a/.git"}, "--bring-back: must not contain a .git component"}}) {
        Texts words = good;
        // Two from the end is the place of --, so the new words land behind the valid flags. That
        // is why --team counts as given twice and a stray word as an unknown flag.
        words.insert(words.end() - 2, before_command.begin(), before_command.end());
        EXPECT_EQ(said(words), fault);
    }
    Texts two = good;
    two.emplace_back("more");
    EXPECT_EQ(said(two), "the command must follow -- as exactly one word");
}

TEST(RunnerWords, AProfileOpensTheNetwork) {
    // A rule becomes its mode, a blank and its domains, so a rule without domains ends in a blank.
    // A refused word gets a question mark in front.
    const auto read = [](const Texts& words) {
        const auto rule = read_profile(words);
        if (const auto* unknown = std::get_if<std::string>(&rule)) return "? " + *unknown;
        const NetworkRule& found = std::get<NetworkRule>(rule);
        return found.mode + " " + join(found.domains, ",");
    };
    EXPECT_EQ(read({}), "deny-all ");
    EXPECT_EQ(read({"--network", "allow-all"}), "allow-all ");
    // Naming the default mode first doesn't stand in the way of domains, while allow-all in the
    // next case does.
    EXPECT_EQ(read({"--network", "deny-all", "--allow-domain", "a", "--allow-domain", "b"}), "custom a,b");
    EXPECT_EQ(read({"--network", "allow-all", "--allow-domain", "a"}), "? --allow-domain");
    EXPECT_EQ(read({"--network", "block"}), "? block");
    EXPECT_EQ(read({"--network=allow-all"}), "? --network=allow-all");
    EXPECT_EQ(read({"more"}), "? more");
}

}  // namespace
}  // namespace zelk::tools::remote
