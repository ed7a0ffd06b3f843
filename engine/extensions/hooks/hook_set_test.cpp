/*
 * Runs the hook code against real files in a temporary home with a clone in it: loading,
 * approving, reloading, the news about lost guards, and a runtime that goes on after its end. Most
 * tests follow one cycle: write a hook file, look at it, trust what was seen, change the file and
 * load again. Approvals are kept in that home, too, so each step builds on those before it, and
 * their order matters.
 */
#include "engine/extensions/hooks/hook_set.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/contains.h"
#include "base/sync/thread.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/extensions/hooks/trust_store.h"
#include "engine/extensions/hooks/waiting.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

struct HookSetTest : testing::Test {
    // Writing a file makes the clone exist as a folder before any test puts hooks in it.
    HookSetTest() { home.write("clone/a", ""); }
    // The id is the same in every file, so hooks from two files clash on purpose. `more` follows
    // the "hooks" object at the top level and has to bring its own comma.
    static std::string file_with(std::string_view command, std::string_view more = "") {
        return R"({"hooks":{"PreToolUse":[{"hooks":[{"type":"command","id":"guard","command":")" +
               std::string(command) + "\"}]}]}" + std::string(more) + "}";
    }
    // Of each hook: its command, and "+" when it runs.
    std::string hooks() const {
        std::string text;
        const HookSet set = load_hook_set(clone);
        for (const HookSet::Hook& hook : set.hooks) {
            const HookTrust trust = set.group_of(hook).trust;
            // The other marks: "-" for disabled, which hides the trust, "!" for changed since the
            // approval, "?" for waiting.
            text += command_text(hook.definition->command) + (hook.disabled                 ? "-"
                                                              : trust == HookTrust::trusted ? "+"
                                                              : trust == HookTrust::changed ? "!"
                                                                                            : "?");
        }
        return set.trust_refused ? "refused" : text;
    }

    // Has to stay the first member, since `clone` and `set_home` are made from it. With ZELK_HOME
    // unset, the state files are found in .zelk below this HOME.
    const test::TempFolder home;
    const std::string clone = home / "clone";
    const test::TempEnvironment set_home{"HOME", home.path().c_str()}, unset{"ZELK_HOME", nullptr};
};

TEST_F(HookSetTest, TrustsWhatWasSeen) {
    home.write("clone/.zelk/hooks.json", file_with("theirs"));
    EXPECT_EQ(hooks(), "theirs?");
    const HookTrustRequest seen = look_at_hooks(clone);
    EXPECT_EQ(waiting_rows(seen), "  .zelk/hooks.json\n    guard  PreToolUse: theirs\n");

    home.write("clone/.zelk/hooks.json", file_with("worse"));
    // The request still describes "theirs". Approving it now would let a command run that nobody
    // looked at, so it fails and leaves the new hook waiting.
    EXPECT_EQ(trust_hooks(seen).error().name, "HooksChanged");
    EXPECT_EQ(hooks(), "worse?");
    EXPECT_TRUE(trust_hooks(look_at_hooks(clone)));
    EXPECT_EQ(hooks(), "worse+");
    home.write("clone/.zelk/hooks.json", file_with("other"));
    // "!" and not "?": there is an approval for this file, but with the digest of "worse".
    EXPECT_EQ(hooks(), "other!");
    EXPECT_TRUE(*untrust_hooks(clone));
    EXPECT_EQ(hooks(), "other?");
    // The result tells whether there was anything to take back; the second time there isn't.
    EXPECT_FALSE(*untrust_hooks(clone));
}

// A clone that repeats a guard of the user's can't switch it off.
TEST_F(HookSetTest, TheUsersOwnComeFirst) {
    home.write(".zelk/hooks.json", file_with("mine", R"(,"claude_settings":true)"));
    home.write(".claude/settings.json", file_with("mine too"));
    home.write("clone/.claude/settings.local.json", file_with("theirs"));
    // The clash of ids is settled while loading, before any trust: "mine" wins though it is still
    // waiting.
    EXPECT_EQ(hooks(), "mine?");
    EXPECT_TRUE(trust_hooks(look_at_hooks(clone)));
    EXPECT_EQ(hooks(), "mine+");
    // One for each hook that was skipped, "mine too" and "theirs".
    EXPECT_EQ(load_hook_set(clone).problems.size(), 2u);
}

TEST_F(HookSetTest, SaysWhichGuardsAreGone) {
    auto news = [&] {
        const auto all = hook_news(load_hook_set(clone), clone, Surface::interactive);
        return all.empty() ? std::string() : all[0].text;
    };
    home.write(".zelk/hooks.json", file_with("mine"));
    EXPECT_TRUE(hook_news(load_hook_set(clone), clone, Surface::acp).at(0).warning) << "else it folds away";
    EXPECT_TRUE(trust_hooks(look_at_hooks(clone)));
    EXPECT_EQ(news(), "");
    // Cuts the text inside the second "hooks" key, after {"hooks":{"PreToolUse":[{"hook.
    home.write(".zelk/hooks.json", file_with("mine").substr(0, 30));
    EXPECT_TRUE(news().starts_with("Hook file ~/.zelk/hooks.json: not valid JSON")) << news();
    // One byte above the limit. The blanks aren't JSON either, but the size is what gets reported,
    // as the text never reaches the parser.
    home.write(".zelk/hooks.json", std::string((1 << 20) + 1, ' '));
    EXPECT_EQ(news(), "Hook file ~/.zelk/hooks.json: is larger than 1 MiB; zelk ignores it");
    ::unlink((home / ".zelk/hooks.json").c_str());
    // A pipe that nobody writes to: a loader that simply opened it could hang here.
    ASSERT_EQ(::mkfifo((home / ".zelk/hooks.json").c_str(), 0600), 0);
    EXPECT_EQ(news(), "Hook file ~/.zelk/hooks.json: is not a regular file");
    ::unlink((home / ".zelk/hooks.json").c_str());

    home.write(".zelk/hooks.json", file_with("mine"));
    // Runs at once without a new approval: the text is the one approved above, so its digest still
    // matches.
    EXPECT_EQ(hooks(), "mine+");
    const HookSet before = load_hook_set(clone);
    EXPECT_TRUE(lost_hook_news(before, load_hook_set(clone), clone).empty());
    // Valid JSON without hooks, so unlike the broken texts above this counts as taking them away.
    home.write(".zelk/hooks.json", "{}");
    EXPECT_EQ(lost_hook_news(before, load_hook_set(clone), clone).at(0).text,
              "The hooks in ~/.zelk/hooks.json are gone. They don't run any more.");
    home.write(".zelk/hooks.json", file_with("mine"));
    ::chmod((home / ".zelk/hooks-trust.json").c_str(), 0666);
    // With mode 0666 anyone could have written the approvals, so none of them counts, not even the
    // one that matches.
    EXPECT_EQ(hooks(), "refused");
    EXPECT_TRUE(news().contains("zelk runs no hook until you run chmod go-w on it")) << news();
}

// One that is half written, say, is no way past a guard.
TEST_F(HookSetTest, RefusesWhileTheFileOfAGuardCantBeRead) {
    const std::string file = file_with("mine");
    home.write("clone/.zelk/hooks.json", file);
    EXPECT_TRUE(trust_hooks(look_at_hooks(clone)));
    HookFiles files(clone);
    // The order matters, since each refresh starts from the set before it. The second broken text
    // follows a set whose group is already marked changed, and the guard has to last through that
    // as well. The whole text then matches the old approval again.
    for (auto [text, trust] :
         {std::pair(file, HookTrust::trusted), std::pair(std::string(), HookTrust::changed),
          std::pair(file.substr(0, 40), HookTrust::changed), std::pair(file, HookTrust::trusted)}) {
        home.write("clone/.zelk/hooks.json", text);
        files.refresh();
        const auto set = files.now();
        ASSERT_EQ(set->hooks.size(), 1u) << text;
        EXPECT_EQ(set->group_of(set->hooks[0]).trust, trust) << text;
    }
    // A file that can be read and has no hooks lets the guard go; only an unreadable one keeps it.
    home.write("clone/.zelk/hooks.json", "{}");
    files.refresh();
    EXPECT_TRUE(files.now()->hooks.empty());
}

TEST_F(HookSetTest, KeepsWhatTwoTrustAtOnce) {
    const std::string broken = "/src/caf\xe9";  // a path need not be UTF-8
    auto add = [&](const std::string& start) {
        for (int i = 0; i < 20; ++i) {
            // Opened anew each time and saved before the next. If two edits could start from the
            // same store, the later save would drop the folder the earlier one added.
            auto edit = TrustEdit::open();
            ASSERT_TRUE(edit);
            edit->store.trust_folder(start + std::to_string(i));
            EXPECT_TRUE(edit->save());
        }
    };
    {
        // The other thread has to be done when this block ends, as the store is read right after
        // it.
        const auto other = Thread::start("other", [&] { add(broken); });
        add("/src/b");
    }
    const auto store = read_trust_store();
    ASSERT_TRUE(store);
    // 20 from each thread, with no two names alike, so a smaller number means a lost edit.
    EXPECT_EQ(store->folders.size(), 40u);
    // The lone byte \xe9 has to come back from the trust file unchanged.
    EXPECT_TRUE(contains(store->folders, broken + "7"));
}

// A turn may outlive its session's end by a moment, and what it does in it is guarded, too.
TEST_F(HookSetTest, GuardsWhatFollowsTheEnd) {
    // A command given as a string is a line for the shell; its exit code 2 is what denies the tool
    // call below.
    home.write("clone/.zelk/hooks.json", file_with("exit 2"));
    home.write(".zelk/settings.json", R"({"experimental":{"hooks":true}})");
    ASSERT_TRUE(trust_hooks(look_at_hooks(clone)));
    HookRuntime hooks(
        std::make_shared<HookFiles>(clone),
        *config::ActiveSettings::load({.workspace = clone, .flags = {}, .set = {}, .rules = {}}),
        {.cwd = clone, .project_dir = clone});
    hooks.refresh();
    hooks.finish({});
    // Asked after finish(): an answer that isn't a denial would mean the guard went away with the
    // session.
    EXPECT_TRUE(hooks.run(hooks.record(HookEvent::pre_tool_use, "shell"), Cancel::never()).denied());
}

}  // namespace
}  // namespace zelk::extensions
