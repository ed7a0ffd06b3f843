/*
 * Drives the built zelk program against a temporary home and checks what its mod commands print,
 * how they exit and what a live session makes of them. The fixture turns mods on, rewrites the
 * manifest of one source folder and runs commands, keeping the exit status and error text of the
 * latest run. Each test is a chain: a step relies on what the earlier ones installed, changed or
 * removed. The last two tests also open a session in a terminal on that same home, so that
 * commands run beside it can change mods under it.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/shell_quote.h"
#include "tests/built_program.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// Starts with a comma because write() pastes it right behind the version value.
constexpr std::string_view kServer = R"(, "mcp": {"files": {"command": "./serve"}})";

class ModCommand : public testing::Test {
protected:
    ModCommand() { program_.home.write(".zelk/settings.json", R"({"experimental": {"mods": true}})"); }

    // Changes the source folder alone; an installed mod keeps its version until an update. So
    // write("3", kServer) yields {"name": "mine", "version": "3", "mcp": ...}, and other members
    // need the same leading comma.
    void write(const std::string& version, std::string_view members = {}) const {
        program_.home.write("mine/mod.json",
                            R"({"name": "mine", "version": ")" + version + "\"" + std::string(members) + "}");
    }
    // Returns standard output and overwrites status_ and error_, so both speak of the latest run
    // only. Assertions on them must come before the next call.
    std::string run(std::vector<std::string> words) {
        words.insert(words.begin(), "mod");
        RunResult result = program_.run(std::move(words));
        status_ = result.end.value;
        error_ = result.err;
        return result.out;
    }
    // The identity on the command line lets commits work without any git configuration. Trimming
    // drops the final newline, so a hash can go straight into an address.
    std::string git(std::vector<std::string> words) {
        words.insert(words.begin(), {"/usr/bin/git", "-c", "user.name=a", "-c", "user.email=a@b"});
        return std::string(trim(zelk::run({.argv = words, .cwd = program_.home / "mine"}, {})->out));
    }

    Program program_;
    int status_ = 0;
    std::string error_;
};

constexpr std::string_view kApplies =
    " Running zelk sessions pick up skills, agent profiles, and MCP servers on their next message. Model "
    "connections and themes apply when zelk starts.\n";

TEST_F(ModCommand, InstallsUpdatesAndRemovesAFolder) {
    EXPECT_EQ(run({}), "No mods installed. Add one with: zelk mod add <folder|url>\n");
    write("1");
    // With neither a terminal nor --yes nothing is installed: the description and the refusal go
    // to the error stream, and standard output stays empty.
    EXPECT_EQ(run({"add", "mine"}), "");
    EXPECT_EQ(error_,
              "Mod: mine (1)\n  source       " + (program_.home / "mine") +
                  "\n\nCannot confirm installation without a terminal. Re-run with --yes to install.\n");
    EXPECT_EQ(run({"add", "mine", "--yes"}), "Installed mine (1)." + std::string(kApplies));
    EXPECT_EQ(run({"list"}),
              "NAME  VERSION  STATUS  SOURCE\nmine  1        on      " + (program_.home / "mine") + "\n");
    write("2");
    EXPECT_EQ(run({"update", "mine"}), "Updated mine from folder." + std::string(kApplies));
    // Version 2 changed only a number and went through unasked. This one brings a server, so a
    // plain update is refused with status 1 and needs --yes.
    write("3", kServer);
    EXPECT_EQ(run({"update"}), "");
    EXPECT_EQ(error_,
              "mine: update adds or changes what the mod runs or sends; run zelk mod update mine --yes\n");
    EXPECT_EQ(status_, 1);
    run({"update", "--yes"});
    EXPECT_TRUE(
        error_.ends_with("\n\nThis update adds or changes an MCP server.\nThis update changes the files of "
                         "a mod that runs a program.\n"))
        << error_;
    auto shown = json::Document::parse(run({"show", "mine", "--json"}));
    ASSERT_TRUE(shown);
    EXPECT_EQ((*shown)["version"].text(), "3");
    EXPECT_EQ((*shown)["mcp"][0]["command"].text(), "serve");
    EXPECT_EQ(run({"off", "mine"}), "Disabled mine." + std::string(kApplies));
    EXPECT_TRUE(run({"show", "mine"}).starts_with("mine\n  status       off\n  version      3\n"));
    EXPECT_EQ(run({"rm", "mine"}), "Removed mine." + std::string(kApplies));
    run({"show", "mine"});
    EXPECT_EQ(error_, "zelk mod: No mod named mine. Run zelk mod list to see installed mods.\n");
}

TEST_F(ModCommand, FollowsARepositoryUnlessPinned) {
    write("1");
    git({"init", "-q", "-b", "main", "."});
    auto commit = [&] {
        git({"add", "."});
        git({"commit", "-qm", "x"});
        return git({"rev-parse", "HEAD"});
    };
    const std::string first = commit(), address = "file://" + (program_.home / "mine");
    run({"add", "--yes", address + "@" + first});
    EXPECT_EQ(run({"update", "mine"}), "mine is pinned at " + first + ".\n") << error_;
    // Adding it again without a ref lifts the pin; from here on updates follow new commits.
    run({"remove", "mine"});
    run({"add", "--yes", address});
    EXPECT_EQ(run({"update", "mine"}), "mine is already up to date.\n") << error_;
    write("2");
    program_.home.write("mine/skills/deploy/SKILL.md", "---\nname: deploy\n---\n");
    program_.home.write("mine/agents/tester/profile.json", "{}");
    const std::string second = commit();
    // Hashes are cut to 7 characters. The closing hint stands on a line of its own here, so its
    // leading space is trimmed and the newline put back.
    EXPECT_EQ(run({"update"}), "mine: updated " + first.substr(0, 7) + " -> " + second.substr(0, 7) +
                                   "\n  new skills   1\n    deploy\n  new profiles 1\n    tester\n" +
                                   std::string(trim(kApplies)) + "\n");
    run({"add", address + "@none"});
    EXPECT_TRUE(error_.starts_with("zelk mod add: git failed: ")) << error_;
}

// Aliases are answered under their main names: ls as list, on as enable. Misuse exits with 2,
// unlike the refused update, which exits with 1.
TEST_F(ModCommand, AnswersMistakesWithWhatWasMeant) {
    struct Case {
        std::vector<std::string> words;
        std::string_view says;
    };
    for (const Case& c :
         {Case{{"lst"},
               "'lst' isn't a zelk mod command; did you mean list?\nusage: zelk mod <command> ...\n"},
          Case{{"ls", "x"}, "zelk mod list takes no arguments.\nusage: zelk mod list [--json]\n"},
          Case{{"add"},
               "zelk mod add needs one folder or git URL.\nusage: zelk mod add [--yes] <folder|git "
               "URL[@ref]>\n"},
          Case{{"on", "--yes"}, "zelk mod enable: unknown flag --yes\nusage: zelk mod enable NAME\n"}}) {
        run(c.words);
        EXPECT_EQ(status_, 2);
        EXPECT_TRUE(error_.starts_with(c.says)) << error_;
    }
    EXPECT_EQ(run({"rm", "-h"}), "usage: zelk mod remove NAME\n");
    // With --json the error is an object on standard output, which is why it is found in the
    // returned text and not in error_.
    EXPECT_EQ(run({"show", "--json"}),
              "{\"kind\":\"mod_show\",\"error\":\"zelk mod show needs one mod "
              "NAME.\",\"code\":\"InvalidLocalSurfaceArgs\"}\n");
}

// Within a session a "--yes" means what was shown there, and nothing that came instead meanwhile.
TEST_F(ModCommand, ASessionInstallsWhatItHasShown) {
    // No answers are queued, since this test types slash commands only and never sends the model a
    // message.
    ModelServer model{std::vector<ModelAnswer>{}};
    use_model(program_.home, model.url("/v1"), R"("experimental": {"mods": true},)");
    Terminal::Options options;
    options.columns = 110;
    options.rows = 40;
    options.cwd = program_.home.path();
    options.environment = {"HOME=" + program_.home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
    // own_program.cpp sets ZELK_PROGRAM before main runs, unless the environment already has it.
    Terminal zelk({std::getenv("ZELK_PROGRAM")}, options);
    ASSERT_TRUE(zelk.shows(" · tiny")) << zelk.screen();
    write("1");
    zelk.type("/mods add mine --yes\r");
    EXPECT_TRUE(zelk.shows("Run /mods add mine --yes to install.")) << zelk.screen();
    // The folder changes between the showing and the repeated command. The second --yes therefore
    // shows version 2 instead of installing it, and the list from a separate process confirms that
    // nothing was installed.
    write("2");
    zelk.type("/mods add mine --yes\r");
    EXPECT_TRUE(zelk.shows("Mod: mine (2)")) << zelk.screen();
    EXPECT_TRUE(run({"list"}).starts_with("No mods"));
    // The session's working directory is the home, so ~/mine and mine are one folder. Its content
    // is unchanged since version 2 was shown, and now --yes installs it.
    zelk.type("/mods add ~/mine --yes\r");
    EXPECT_TRUE(zelk.shows("Installed mine (2).")) << zelk.screen();
}

// A session goes on with the version that it runs, and has the next one with its next message.
TEST_F(ModCommand, ItsServersAndPersonasJoinARunningSession) {
    ModelServer model{std::vector<ModelAnswer>{}};
    use_model(program_.home, model.url("/v1"), R"("experimental": {"mods": true},)");
    // Writes a version whose server script appends that version to "started" at each launch, then
    // becomes the real server through exec, keeping its input and output. The file is thus a
    // record of which versions were launched, and in which order.
    auto mod = [&](const std::string& version) {
        write(version, kServer);
        const std::string serve = program_.home.write(
            "mine/serve", "#!/bin/sh\necho " + version + " >> " + program_.home / "started" + "\nexec " +
                              shell_quote(built_program("mcp_server")) + "\n");
        ::chmod(serve.c_str(), 0700);
    };
    mod("1");
    program_.home.write("mine/agents/tester/profile.json", R"({"description": "tests"})");
    run({"add", "mine", "--yes"});
    ASSERT_EQ(status_, 0) << error_;

    Terminal::Options options;
    options.columns = 110;
    options.rows = 40;
    options.cwd = program_.home.path();
    options.environment = {"HOME=" + program_.home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
    Terminal zelk({std::getenv("ZELK_PROGRAM"), "--full-access"}, options);
    ASSERT_TRUE(zelk.shows(" · tiny")) << zelk.screen();
    // Both answers must be queued before the prompt is typed: the first makes the session call the
    // mod's echo tool, the second is the text that follows the tool's result. Seeing that text
    // means the round is over.
    auto call = [&](const std::string& said) {
        model.add({.calls = {{"toolbox", R"({"run":"mcp_files_echo","arguments":{"text":"x"}})"}}});
        model.add({.text = said});
        zelk.type("go\r");
        EXPECT_TRUE(zelk.shows(said)) << zelk.screen();
    };
    call("First answer.");
    EXPECT_TRUE(model.requests().back().system.contains("- tester (from mod mine): tests"));
    mod("2");
    run({"update", "--yes"});
    ASSERT_EQ(status_, 0) << error_;
    // The update came from another process while the session was idle, and must not launch the new
    // server by itself.
    EXPECT_EQ(program_.home.read("started"), "1\n");
    call("Second answer.");
    // One line for each version: the next message started version 2, and version 1 was never
    // launched a second time.
    EXPECT_EQ(program_.home.read("started"), "1\n2\n");
}

}  // namespace
}  // namespace zelk::test
