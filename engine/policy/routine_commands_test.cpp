/*
 * Checks the verdicts on routine commands, plain readings and named files against real temporary
 * folders, and then how unseen changes hold back commands that would run them. The first tests
 * call the functions directly. Those of the UnseenChanges fixture go through Access and judge: a
 * write is allowed and noted, and a later command is judged with the changes that still wait to be
 * seen. State builds up in access_ within a test, so the order of the calls there matters.
 */
#include "engine/policy/routine_commands.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "engine/policy/access.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "tests/temp_folder.h"

namespace zelk::policy {
namespace {

TEST(RoutineCommands, AreTheProjectsOwn) {
    test::TempFolder folder;
    // "build" is the only script, which is what separates "bun run build" here from "bun run
    // other" below.
    folder.write("package.json", R"({"scripts": {"build": "vite build"}})");
    for (std::string_view command :
         {"npm test 2>&1", "npm ci && npm run build -- --x", "yarn install", "which node npm", "node -v",
          "zig build test -Doptimize=Debug", "zelk session current --tail 1000 --json",
          "zelk session current --tail=007", "npm install -D vite @types/node@22 --no-audit", "bun run build",
          "pnpm test src/a"})
        EXPECT_TRUE(is_routine_command(command, folder.path())) << command;
    // Refused at different stages: "npm test; ls" by its characters, "npm test &&" as unfinished,
    // "npm install x.tgz" by the package's name, "npm run" for want of a script, and "--tail 1001"
    // by its number.
    for (std::string_view command : {"",
                                     "npm",
                                     "npm run",
                                     "npm test 2> err",
                                     "npm install --prefix=/opt",
                                     "npm run --prefix /elsewhere build",
                                     "npm test --script-shell=./x.sh",
                                     "npm run -- build",
                                     "npm install ./x",
                                     "npm install x.tgz",
                                     "npm install somebody/x",
                                     "npm install x@https://example.org/x",
                                     "npm test -- -e 'a b'",
                                     "npm test -- --import=data:text/javascript,f%28%29",
                                     "bun run x.ts",
                                     "bun run other",
                                     "bun test --preload ./x.ts",
                                     "zig build --build-file x.zig",
                                     "pnpm ci",
                                     "npm -v x",
                                     "npm test; ls",
                                     "npm test | head",
                                     "npm test & ls",
                                     "npm test &&",
                                     "npm test\nls",
                                     "A=1 npm test",
                                     "git status",
                                     "npm test && git fetch --all",
                                     "which -a node",
                                     "node -e x",
                                     "zelk session current --tail 1001",
                                     "zelk session current --tail=00",
                                     "zelk session current --tail +5"})
        EXPECT_FALSE(is_routine_command(command, folder.path())) << command;
}

// The project is mine/src, and the manifests lie two folders above it. They are root's at first,
// like the project, and are accepted; then they go to user 65534, who is neither root nor the
// project's owner.
TEST(RoutineCommands, RunNoStrangersProjectFromAbove) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    test::TempFolder shared;
    shared.write("package.json", R"({"scripts": {"test": "x"}})");
    shared.write("build.zig", "");
    shared.write("mine/src/a.c", "");
    auto is_routine = [&](std::string_view command) {
        return is_routine_command(command, shared / "mine/src");
    };
    EXPECT_TRUE(is_routine("npm test") && is_routine("zig build"));
    for (const char* name : {"package.json", "build.zig"})
        ASSERT_EQ(::chown((shared / name).c_str(), 65534, 65534), 0);
    // With || both commands have to be refused for this to hold.
    EXPECT_FALSE(is_routine("npm test") || is_routine("zig build"));
    // A question for the version reads no manifest, so it stays routine.
    EXPECT_TRUE(is_routine("npm -v"));
}

TEST(RoutineCommands, PlainReadingChangesNothing) {
    // Covers the edges of reading: output to /dev/null or another descriptor, a program given by
    // its path, waiting, and a line of several commands.
    for (std::string_view command :
         {"ls -la src 2>/dev/null | head", "cat a.txt 2>&1", "sleep 5; test -e ready",
          "cd src && git status && /usr/bin/grep -rn x .", "[ -e x ] && echo yes"})
        EXPECT_TRUE(is_plain_reading(command)) << command;
    // One part that isn't reading spoils the line: a redirection into a file, a command inside $(
    // ), a shell at the end of a pipe, or the second command after a semicolon.
    for (std::string_view command : {"sed -i s/a/b/ x", "cat a > b", "ls $(rm x)", "git commit -m x", "git",
                                     "cat <<E | sh\nrm x\nE", "make", "ls; npm install"})
        EXPECT_FALSE(is_plain_reading(command)) << command;
    const std::string blank(1 << 20, '\n');  // a model's flood is read in a moment
    // The shell lets newlines follow a pipe, so the flood in the middle doesn't part "ls" from
    // "head".
    EXPECT_TRUE(is_plain_reading(blank + "ls |" + blank + "head" + blank));
}

TEST(RoutineCommands, NameFiles) {
    test::TempFolder folder;
    folder.write("tools/run.sh", "");
    // The link's target is relative to the folder in which the link lies, so link/run.sh is really
    // tools/run.sh.
    ASSERT_EQ(::symlink("tools", (folder / "link").c_str()), 0);
    // The same file by five ways: directly, after cd, as input through a link, behind a variable,
    // and without its ending inside the line given to "sh -c".
    for (std::string_view command : {"./tools/run.sh", "cd tools && ./run.sh", "sh < link/run.sh",
                                     "\"$PROJECT\"/tools/run.sh -x", "sh -c 'node --require=link/run'"})
        EXPECT_TRUE(line_names_file(command, folder.path(), folder / "tools/run.sh")) << command;
    // "test" is a bare program here, looked for on the PATH. Were it read as a file, it would
    // match test.sh, because an ending may be left out.
    EXPECT_FALSE(line_names_file("test -f tools", folder.path(), folder / "test.sh"));
}

// Auto mode writes files of the project unasked, and runs its scripts unasked: not one after the other.
class UnseenChanges : public testing::Test {
protected:
    UnseenChanges() {
        // "test" names a file directly. "build" reaches tools/make only if cd is followed, and its
        // "prebuild" leads on to "clean".
        folder_.write("package.json", R"({"scripts": {"test": "node test/run.js", "prebuild": "npm run clean",
                                          "build": "cd tools && ./make", "clean": "rm -rf dist"}})");
    }
    // Goes through one action as a whole: add_unseen attaches the waiting changes, judge decides
    // with them, and only what may run is noted. A command that is held thus leaves its changes
    // unseen. The action is a copy, so the caller's stays without the attached changes.
    Verdict allow(Action action) {
        access_->add_unseen(action);
        auto verdict = judge(action, *access_->now(), {.rules_only = true}, Cancel::never());
        EXPECT_TRUE(verdict);
        if (verdict && verdict->decision == Verdict::Decision::run) access_->note(action, *verdict);
        return verdict.value_or(Verdict());
    }
    Action command(std::string text) const {
        return describe_command({.id = "1", .name = "shell"},
                                {.command = std::move(text), .cwd = folder_.path()});
    }
    // Only describes a write and puts nothing into the folder, so the package.json that the
    // scripts are read from remains the constructor's.
    Action write(const std::string& name) const {
        Action action = describe_path({.id = "1", .name = "write_file"}, folder_ / name, false);
        CommittedFilePresentation shown{.path = name, .review_lines = {{{.text = "new " + name}}}};
        action.detail =
            FileMutation{.path = folder_ / name,
                         .workspace_root = folder_.path(),
                         .preview = std::make_shared<const CommittedFilePresentation>(std::move(shown))};
        return action;
    }
    bool runs(const std::string& text) { return allow(command(text)).decision == Verdict::Decision::run; }

    // Has to stand before access_, whose initializer already asks for its path.
    test::TempFolder folder_;
    std::shared_ptr<Access> access_ = std::make_shared<Access>(
        std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder_.path()),
        PermissionMode::auto_);
};

TEST_F(UnseenChanges, AreLookedAtBeforeTheyDecideWhatRuns) {
    struct Case {
        // After a write to file, held must not run and free still must; an empty one is skipped.
        std::string_view file, held, free;
    };
    // The cases go through the ways to decide: by a manifest's name, by lying in node_modules or
    // .yarn, by a script's line, and by an argument, where "x/y" means x/y.js. No script names
    // src/a.js, so nothing is held for it.
    for (const Case& c :
         {Case{"src/a.js", "", "npm test && npm run build && npm install"},
          Case{"package.json", "npm test", ""}, Case{"sub/.npmrc", "npm ci", "zig build"},
          Case{"binding.gyp", "npm install", "zig build"},
          Case{".yarn/releases/yarn.cjs", "yarn install", ""}, Case{"build.zig", "zig build", "npm test"},
          Case{"node_modules/.bin/vite", "npm test", ""}, Case{"test/run.js", "npm test", "npm run build"},
          Case{"tools/make", "npm run build", "npm test"}, Case{"x/y.js", "npm test -- x/y", "npm test"}}) {
        // The write itself runs by auto mode, with nobody looking, which is what leaves the change
        // unseen.
        ASSERT_EQ(allow(write(std::string(c.file))).source, PermissionSource::auto_mode);
        // Comes before the held command, as the change is still unseen here and must not matter to
        // this one.
        if (!c.free.empty()) {
            EXPECT_TRUE(runs(std::string(c.free))) << c.file;
        }
        if (c.held.empty()) continue;
        Action held = command(std::string(c.held));
        EXPECT_NE(allow(held).decision, Verdict::Decision::run) << c.file;
        // Somebody sees it beside the command, and with that it is settled.
        access_->add_unseen(held);
        // Just one, although src/a.js was written earlier as well: only changes that decide about
        // this command are attached.
        ASSERT_EQ(std::get<CommandAction>(held.detail).unseen.size(), 1u) << c.file;
        // Settles the change for the cases that follow, too. They share access_, and an unsettled
        // package.json would also hold "npm ci" and be counted there.
        access_->note(held,
                      {.decision = Verdict::Decision::run, .source = PermissionSource::auto_classifier});
        EXPECT_TRUE(runs(std::string(c.held))) << c.file;
    }
}

TEST_F(UnseenChanges, AreNoPartOfAnEarlierYes) {
    // The semicolon keeps this line from being routine, so the first run rests on the grant alone.
    access_->grant({grant_for(command("npm test; ls"), "npm test; ls")});
    EXPECT_TRUE(runs("npm test; ls"));
    allow(write("package.json"));
    // The same grant no longer suffices once package.json has changed.
    EXPECT_FALSE(runs("npm test; ls"));
}

TEST_F(UnseenChanges, AreThoseOfSubagentsAndEarlierRunsToo) {
    int asked = 0;
    // Stands for the changes of earlier runs and counts how often they are fetched.
    access_->set_earlier([&] {
        ++asked;
        return std::vector<UnseenChange>{{folder_ / "package.json", nullptr}};
    });
    EXPECT_TRUE(runs("node -v"));
    // "node -v" runs nothing of the project's, so there was no reason to fetch them.
    EXPECT_EQ(asked, 0);
    Access child(access_, PermissionMode::auto_);
    child.note(write("bunfig.toml"),
               {.decision = Verdict::Decision::run, .source = PermissionSource::auto_mode});
    // Somebody was asked about this write and saw it, so it doesn't count as unseen, unlike the
    // one before it.
    child.note(write(".npmrc"),
               {.decision = Verdict::Decision::run, .source = PermissionSource::interactive_once});
    Action test = command("npm test");
    child.add_unseen(test);
    access_->add_unseen(test);
    // package.json from the earlier run and bunfig.toml from the child. Asking both the child and
    // its parent doesn't list either of them twice.
    EXPECT_EQ(std::get<CommandAction>(test.detail).unseen.size(), 2u);
    // Fetched once, although two calls needed them.
    EXPECT_EQ(asked, 1);
}

}  // namespace
}  // namespace zelk::policy
