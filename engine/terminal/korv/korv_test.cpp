#include "engine/terminal/korv/korv.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/net/unix_socket.h"
#include "engine/terminal/korv/pane.h"
#include "engine/terminal/korv/resume_rule.h"
#include "engine/terminal/korv/session_name.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::terminal::korv {
namespace {

// Plays the program: it trusts us once its configuration takes the rule in. Files make it misbehave.
constexpr const char* kKorv = R"sh(#!/bin/sh
cd "$(dirname "$0")"
echo "$*" >>calls
[ -e hangs ] && exec sleep 60
case "$1 $2" in
"block call")
    [ -e silent ] && exit 0
    [ -e rubbish ] && { echo '{"records":'; exit 0; }
    if grep -q '^require("zelk")' ../config/init.lua 2>/dev/null && [ ! -e stubborn ]; then
        echo '{"records":[{"owner":{"pid":7},"trusted":true}]}'
    else
        echo '{"records":[{"owner":{"pid":3}},{"owner":{"pid":7},"trusted":false,"untrusted_reason":"no_rule"}]}'
    fi;;
"config check") [ ! -e broken ];;
"skill status") echo '{"harnesses":[{"session_naming":true}]}';;
"session inspect") printf '{"label":"%s"}' "$(cat label)";;
"session rename") printf %s "$5" >label;;
esac
)sh";

class Korv : public testing::Test {
protected:
    Korv() {
        // is_trusted() wants a program that can be executed and that neither group nor others can
        // write, whatever the umask made of it.
        program_ = folder_.write("bin/korv", kKorv);
        ::chmod(program_.c_str(), 0755);
        // The file is there only to make the folder `work` exist, since is_trusted() refuses a
        // workspace without a real path.
        folder_.write("work/x", "");
        // The pid must be 7, the owner in the script's record that turns from untrusted to
        // trusted. The quotes in the scope are there to test how they are escaped in Lua.
        job_ = {.pane = {program_, "b1"},
                .config_folder = folder_ / "config",
                .workspace = folder_ / "work",
                .state_folder = folder_ / "state",
                .scope = "/home/\"me\"",
                .executable = "/usr/bin/zelk",
                .pid = 7,
                .pause_ms = 1};
    }
    // Joins outcome and reason, so one comparison checks both. "none: " is an outcome with an
    // empty reason.
    std::string keep() {
        const RuleResult result = keep_resume_rule(job_, Cancel::never());
        return std::string(word(result.outcome)) + ": " + result.reason;
    }
    test::TempFolder folder_;
    std::string program_;
    RuleJob job_;
};

// Each keep() starts from what the one before left in the config folder: added, found in place,
// removed, then nothing to do.
TEST_F(Korv, GetsARuleAndLosesIt) {
    // The text has "\r\n" between its lines and none at its end. The rule must use the same line
    // ending and finish the last line first, or it would run on behind "b = 2".
    folder_.write("config/init.lua", "a = 1\r\nb = 2");
    EXPECT_EQ(keep(), "added: rule added");
    const std::string init = folder_.read("config/init.lua");
    EXPECT_TRUE(init.starts_with("a = 1\r\nb = 2\r\nrequire(\"zelk\") -- ")) << init;
    // A quote has the code 34, and Lua reads \034 as that character. Written plainly it would end
    // the string early.
    EXPECT_TRUE(folder_.read("config/zelk.lua").contains(R"(korv.match.under("/home/\034me\034"))"));
    EXPECT_EQ(keep(), "skipped: trusted");
    job_.wanted = false;
    EXPECT_EQ(keep(), "removed: rule removed");
    // The rule is gone, but the line ending that was put behind "b = 2" stays.
    EXPECT_EQ(folder_.read("config/init.lua"), "a = 1\r\nb = 2\r\n");
    EXPECT_NE(::access((folder_ / "config/zelk.lua").c_str(), F_OK), 0);
    EXPECT_EQ(keep(), "skipped: setting_off");
}

TEST_F(Korv, LeavesAloneWhatItMustNotTouch) {
    struct Case {
        const char *name, *text, *result;
    };
    // In each case one file stands in the way, must keep its exact text and is unlinked again, so
    // that it can't decide the next case. The files in bin are for the script, the others for the
    // code under test.
    for (const Case& c : {Case{"config/init.lua", "  require 'zelk' -- mine", "skipped: foreign_line"},
                          Case{"config/init.lua", "korv.set('resume.trust.zelk', 1)", "skipped: user_rule"},
                          Case{"config/init.lua", "\xff", "skipped: init_not_text"},
                          Case{"config/zelk.lua", "mine", "skipped: foreign_zelk_lua"},
                          Case{"bin/silent", "", "skipped: record_not_no_rule"},
                          Case{"bin/rubbish", "", "skipped: record_not_no_rule"}}) {
        folder_.write(c.name, c.text);
        EXPECT_EQ(keep(), c.result) << c.name << c.text;
        EXPECT_EQ(folder_.read(c.name), c.text);
        ::unlink((folder_ / c.name).c_str());
    }
    // What Korv doesn't take is undone, and never tried again.
    folder_.write("config/init.lua", "a = 1\n");
    // With this file the script calls the record untrusted even when the rule is in init.lua, so
    // the rule has to be taken out again.
    folder_.write("bin/stubborn", "");
    EXPECT_EQ(keep(), "rolled_back: record not trusted after reload");
    EXPECT_EQ(folder_.read("config/init.lua"), "a = 1\n");
    EXPECT_NE(::access((folder_ / "config/zelk.lua").c_str(), F_OK), 0);
    ::unlink((folder_ / "bin/stubborn").c_str());
    // The script would accept the rule now, as `stubborn` is gone. The refusal can only come from
    // what the failed try left behind.
    EXPECT_EQ(keep(), "skipped: gave up on this config folder");
    // A program that others could have put there isn't started.
    ::unlink((folder_ / "bin/calls").c_str());
    ::chmod(program_.c_str(), 0775);
    EXPECT_EQ(keep(), "none: ");
    ::chmod(program_.c_str(), 0755);
    // Now the mode is fine again, but the workspace is the whole temporary folder, and bin/korv
    // lies in it.
    job_.workspace = folder_.path();
    EXPECT_EQ(keep(), "none: ");
    // `calls` was unlinked before both tries, and the script writes it before anything else. That
    // it is still absent shows that the script wasn't started.
    EXPECT_NE(::access((folder_ / "bin/calls").c_str(), F_OK), 0);
}

TEST_F(Korv, HoldsNobodyUpWhenItHangs) {
    folder_.write("bin/hangs", "");
    Cancel cancel;
    // The script notes its call before it hangs, so the cancel comes while it runs and not before
    // it was started.
    std::jthread end([&] {
        EXPECT_TRUE(test::until([&] { return !folder_.read("bin/calls").empty(); }));
        cancel.request();
    });
    EXPECT_EQ(keep_resume_rule(job_, cancel).reason, "cancelled while Korv answered");
    bool waited = true;
    for (int tries = 0; tries < 10 && waited; ++tries) {  // a busy machine may take that long once
        const Deadline soon = Deadline::in_ms(4000);      // less than it is given for one answer
        {
            // The inner block ends the name's life before the clock is read, so its destructor is
            // timed too. One round under 4000 ms in ten is enough, while waiting out a hanging
            // answer would take 5000 ms each time.
            SessionName name(job_.pane, job_.workspace);
            name.set("Title");
        }
        waited = soon.passed();
    }
    EXPECT_FALSE(waited);
}

TEST_F(Korv, IsNamedAfterTheSession) {
    folder_.write("bin/label", "brave-otter");
    SessionName name(job_.pane, job_.workspace);
    // The tab becomes a space, the escape character is dropped and the ends are trimmed. The
    // spaces on both sides of the escape stay, hence two before "build".
    name.set(" Fix\tthe \x1b build ");
    EXPECT_EQ(name.settle(), "renamed");
    EXPECT_EQ(folder_.read("bin/label"), "Fix the  build");
    name.set("Next");
    EXPECT_EQ(name.settle(), "renamed");
    // The label is no longer "Next", which was set last, so somebody else has changed it and it
    // must not be overwritten.
    folder_.write("bin/label", "my own");
    name.set("Other");
    EXPECT_EQ(name.settle(), "named_by_someone_else");
}

TEST(PaneManager, HearsWhatIsNew) {
    test::TempFolder folder;
    const Fd listener = listen_unix(folder / "s").value();
    std::vector<std::string> heard;
    std::jthread manager([&] {
        // Every message comes over a connection of its own. Five calls make four messages, because
        // the second `working` says nothing new; were it sent, it would stand in heard[1].
        for (int i = 0; i < 4; ++i) {
            auto caller = accept_unix(listener, Deadline::in_ms(60'000), Cancel::never());
            if (!caller) return;
            char text[1024];
            auto got = caller->read(text, sizeof text, Deadline::in_ms(60'000), Cancel::never());
            heard.emplace_back(text, got.value_or(0));
        }
    });
    PaneManager pane(folder / "s", "p\"1");
    pane.report(PaneManager::Work::working);
    pane.report(PaneManager::Work::working);
    pane.report(PaneManager::Work::blocked, "permission");
    EXPECT_TRUE(pane.rename_pane({}));
    EXPECT_TRUE(pane.leave());
    // `heard` has no lock: it may be read only after the thread that fills it has ended.
    manager.join();
    ASSERT_EQ(heard.size(), 4u);
    EXPECT_EQ(heard[0],
              R"({"id":"0","method":"pane.report_agent","params":{"pane_id":"p\"1","source":"custom:zelk",)"
              R"("agent":"zelk","state":"working"}})"
              "\n");
    EXPECT_TRUE(heard[1].ends_with(R"("state":"blocked","custom_status":"permission"}})"
                                   "\n"));
    EXPECT_TRUE(heard[2].ends_with(R"("params":{"pane_id":"p\"1","label":null}})"
                                   "\n"));
    // The address of a Unix socket has room for about a hundred characters of path, 108 bytes on
    // Linux, so 120 can't fit.
    EXPECT_EQ(PaneManager(std::string(120, 'x'), "p").leave().error(), "NameTooLong");
}

TEST(TabCommand, ProvesWhoSentIt) {
    const std::string token(22, 't');
    TabCommand tab{Secret(token)};
    const std::string sent = tab.resume("/usr/bin/zelk", "abc", "/work", 5000);
    ASSERT_TRUE(sent.starts_with("\x1b]7577;pid="));
    const size_t seal = sent.find(":mac=");
    // The hash covers what lies between the 7 characters of the opening, "\x1b]7577;", and
    // ":mac=", followed by a colon and the token. The token itself is only hashed, and 64 hex
    // digits of SHA-256 come right after the 5 characters of ":mac=".
    EXPECT_EQ(sent.substr(seal + 5, 64), sha256_hex(sent.substr(7, seal - 7) + ":" + token));
    EXPECT_TRUE(sent.contains(":argv=L3Vzci9iaW4vemVsaw==,LS1yZXN1bWU=,YWJj:cwd=L3dvcms="));
    // The same command once more gives an empty string, as the terminal has been told already.
    EXPECT_EQ(tab.resume("/usr/bin/zelk", "abc", "/work", 5000), "");
    // With a relative program and no folder, the command clears what was set instead of setting
    // something new. That is why clear() has nothing left to send after it.
    EXPECT_TRUE(tab.resume("bin/zelk", "def", "", 5000).contains(":clear=1"));
    EXPECT_EQ(tab.clear(5000), "");
    // Five characters are too few for a token, and without a proper one no command is made.
    EXPECT_EQ(TabCommand{Secret("short")}.resume("zelk", "a", "", 5000), "");
}

}  // namespace
}  // namespace zelk::terminal::korv
