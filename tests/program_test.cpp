/*
 * Runs the real program as a child process and compares its output, its complaints and its exit
 * status with what a user should get. Each test has a Program, and so a home folder, of its own;
 * within a test the runs share that folder, so later ones see what earlier ones stored and their
 * order matters. Local model servers answer where a command asks a service, and a Terminal is
 * there for commands that want one.
 */
#include "tests/program.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

#include "engine/cli/command_table.h"
#include "engine/config/service.h"
#include "tests/model_server/model_server.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

using Words = std::vector<std::string>;

TEST(Program, AnswersItsPlainCommands) {
    test::Program zelk;
    RunResult version = zelk.run({"--version"});
    EXPECT_TRUE(version.end.ok());
    EXPECT_TRUE(version.out.starts_with("zelk 0.")) << version.out;

    RunResult help = zelk.run({"help"}, {"COLUMNS=100"});
    EXPECT_TRUE(help.end.ok());
    EXPECT_TRUE(help.out.contains(
        "\nCommands:\n  ask <prompt>                       Run one noninteractive request\n"))
        << help.out;
    // At 1000 columns no summary should be broken over two lines, so the search below for an
    // English one can't miss it because of a line break.
    const RunResult german = zelk.run({"help"}, {"COLUMNS=1000", "ZELK_LANG=de"});
    for (const cli::CommandSpec& command : cli::commands()) {
        // Hidden commands need no row, and mod gets its own only with the experiment switched on,
        // as tested further down.
        if (command.hidden || command.name == "mod") continue;
        // The newline and two spaces mark the start of a row; the same name within another text
        // doesn't count.
        EXPECT_TRUE(help.out.contains("\n  " + std::string(command.name)))
            << command.name << " has no row in help.cpp";
        EXPECT_FALSE(german.out.contains(command.summary))
            << command.summary << " isn't in engine/config/language/translations";
    }
    // Output is captured here and doesn't go to a terminal, so it must hold no escape codes.
    EXPECT_FALSE(help.out.contains('\x1b'));
    EXPECT_FALSE(help.out.contains("mod|mods"));  // still an experiment
    zelk.home.write(".zelk/settings.json", R"({"experimental": {"mods": true}})");
    EXPECT_TRUE(zelk.run({"-h"}).out.contains("mod|mods"));

    // The flag wins over ZELK_LANG: Japanese comes out although the variable asks for German. 60
    // columns force line breaks.
    help = zelk.run({"--lang", "ja", "help"}, {"COLUMNS=60", "ZELK_LANG=de"});
    EXPECT_TRUE(help.out.contains("\n使い方:\n  zelk [flags]\n")) << help.out;
    EXPECT_TRUE(help.out.contains("zelk ask")) << help.out;
    // A Japanese full stop or comma must not begin a line, indented or not; it belongs to the end
    // of the line before.
    for (const char* end : {"\n。", "\n、", "\n  。"}) EXPECT_FALSE(help.out.contains(end)) << help.out;
    // With neither flag nor ZELK_LANG, the locale in LANG chooses the language.
    EXPECT_TRUE(zelk.run({"pr", "--help"}, {"LANG=de_DE.UTF-8"}).out.contains("\nVerwendung:\n  zelk pr "));

    std::string pr = zelk.run({"help", "pr"}).out;
    EXPECT_TRUE(pr.starts_with("zelk pr\n\nDraft or publish a pull request\n\nUsage:\n  zelk pr [--perm"))
        << pr;
    EXPECT_TRUE(pr.contains("\n  --create                    Publish the drafted pull request")) << pr;
    // Both ways of asking must give the same text, to the byte.
    EXPECT_EQ(zelk.run({"pr", "--help"}).out, pr);
    EXPECT_FALSE(zelk.run({"ask", "-h"}).out.contains("--resume-id"));
}

// Each line that the user gets for a command line that is refused, with the status.
TEST(Program, RefusesWhatItCantDo) {
    test::Program zelk;
    // An ordinary file, for the case below in which ZELK_HOME leads through it.
    zelk.home.write("file", "");
    // The cases add to this: with "/" it is still the home folder itself, with "/file/x" a path
    // below a file.
    std::string home = "ZELK_HOME=" + zelk.home.path();
    struct Case {
        Words words, environment;
        int status;
        std::string line;
    };
    // Status 1 goes with the unknown profile, the missing display and the variables that can't be
    // used, 2 with the other cases. No DISPLAY is passed on by Program::command, so --gui finds
    // none even when the tests run on a desktop.
    for (const Case& c : std::vector<Case>{
             {{"sesions"}, {}, 2, "zelk: unknown command sesions (did you mean sessions?)"},
             {{"--version", "x"}, {}, 2, "usage: zelk --version"},
             {{"--model", "m", "status"},
              {},
              2,
              "zelk: agent-run flags such as --model apply to a session and to zelk ask, zelk pr, zelk "
              "issue, and zelk acp"},
             {{"--effort", "high", "--yolo", "ask", "hello"},
              {},
              2,
              "zelk: put agent-run flags after the command, as in zelk ask --permission-mode <mode>"},
             {{"--fast", "--ultrafast", "acp"},
              {},
              2,
              "zelk: put agent-run flags after the command, as in zelk acp --fast"},
             {{"--profile", "p", "--add-dir", "d", "status"},
              {},
              2,
              "zelk: --add-dir and --no-additional-dirs are only supported for interactive, resume, "
              "ask, ACP, PR, and issue launches"},
             {{"--profile", "careful"}, {}, 1, "zelk: no profile named 'careful'. Profiles: agent, main"},
             {{"--control-dir", "d", "--control-key-fd", "3"},
              {},
              2,
              "zelk: --control-key-fd must give 64 hex digits and then end; zelk reads it once at startup"},
             {{"--gui"}, {}, 1, "zelk: no display to open a window on"},
             {{"--version"}, {"ZELK_HOME=///"}, 1, "zelk: ZELK_HOME can't be the root folder"},
             {{"--version"}, {"ZELK_HOME=here"}, 1, "zelk: ZELK_HOME must be an absolute path"},
             {{"--version"},
              {home + "/"},
              1,
              "zelk: ZELK_HOME can't be your home folder; zelk keeps its folder private"},
             {{"--version"},
              {home + "/file/x"},
              1,
              "zelk: ZELK_HOME must name a folder, but it or a folder above it is a file"},
             {{"teams"}, {"ZELK_AUTH_MODE="}, 1, "zelk: ZELK_AUTH_MODE must be local or host-managed"}}) {
        RunResult result = zelk.run(c.words, c.environment);
        // The whole of the error output is compared: one line, with nothing before or after it.
        EXPECT_EQ(result.err, c.line + "\n");
        EXPECT_EQ(result.end.value, c.status) << c.line;
        EXPECT_EQ(result.out, "");
    }
    EXPECT_TRUE(zelk.run({}, {"ZELK_BENCH="}).end.ok());  // as little as a start can be
}

TEST(Program, WordsThatACommandDoesntKnowAreAFailure) {
    test::Program zelk;
    struct Case {
        Words words;
        std::string complaint;
    };
    // Where the complaint is empty, the output must begin with the usage at once, as "usage: zelk
    // memory" for the first case. Otherwise the usage follows right behind the complaint.
    for (const Case& c : {Case{{"memory", "lst"}, ""}, Case{{"import", "ALL"}, ""},
                          Case{{"remote-serve", "--port", "99999"},
                               "zelk remote-serve: --port takes a whole number from 0 to 65535, not 99999\n"},
                          Case{{"remote-serve", "--prot", "80"},
                               "zelk remote-serve: unknown flag --prot (did you mean --port?)\n"},
                          Case{{"remote-serve", "80"}, ""}}) {
        const RunResult result = zelk.run(c.words);
        EXPECT_TRUE(result.err.starts_with(c.complaint + "usage: zelk " + c.words[0])) << result.err;
        EXPECT_EQ(result.end.value, 2) << c.words[0];
        EXPECT_EQ(result.out, "");
    }
}

TEST(Program, EndsWithoutAWordWhenNobodyReads) {
    test::Program zelk;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // With the reading end closed before the program starts, its first write to the pipe finds no
    // reader.
    close(ends[0]);
    Command command = zelk.command({"help"});
    // The child's output must not be captured here, as the pipe's writing end is to become its
    // descriptor 1.
    command.out = Command::Stream::inherit;
    command.extra_fds = {{ends[1], 1}};
    RunResult result = *run(command, {});
    close(ends[1]);
    // 128 + 13, the way shells report a death by SIGPIPE. A message about the failed write would
    // be noise, so the error output must be empty too.
    EXPECT_EQ(result.end.value, 141);
    EXPECT_EQ(result.err, "");
}

TEST(Program, ShowsAndChangesSettings) {
    test::Program zelk;
    struct Case {
        Words words;
        int status;
        std::string out, err;
    };
    // The cases build on each other, so their order counts: "on" is stored as true, which makes
    // the next "true" no change; --show-origin then lists both settings made so far, and unset
    // takes fast_mode away again.
    const std::string file = "~/.zelk/settings.json";
    for (const Case& c : std::vector<Case>{
             {{"get", "effort"}, 0, "auto\n", ""},
             {{"set", "fast_mode", "on"}, 0, "fast_mode set to true in " + file + ".\n", ""},
             {{"set", "fast_mode", "true"}, 0, "fast_mode is already true in " + file + ".\n", ""},
             {{"set", "shortcuts.alt+f", "/fast"}, 0, "shortcuts.alt+f set to /fast in " + file + ".\n", ""},
             {{"--show-origin"},
              0,
              "file:" + file + "\tfast_mode=true\nfile:" + file + "\tshortcuts.alt+f=/fast\n",
              ""},
             {{"get", "fast_mode", "--json"},
              0,
              R"({"key":"fast_mode","value":true,"origin":"global","file":")" + file + "\"}\n",
              ""},
             {{"get", "shortcuts.ALT+F"}, 0, "/fast\n", ""},
             {{"get", "shortcuts"}, 0, "shortcuts.alt+f=/fast\n", ""},
             {{"unset", "fast_mode"}, 0, "fast_mode removed from " + file + ".\n", ""},
             {{"unset", "experimental.mods"}, 0, "experimental.mods isn't set in " + file + ".\n", ""},
             {{"unset", "provider"}, 2, "", "zelk config: can't unset provider; use zelk provider <name>\n"},
             {{"get", "theme"}, 1, "", "zelk config: theme isn't set\n"},
             {{"get", "auto_upgrade"}, 0, "true\n", ""},
             {{"set", "fast_mode", "maybe"},
              2,
              "",
              "zelk config: invalid value for fast_mode: maybe (use true or false)\n"},
             {{"set", "provider", "x"},
              2,
              "",
              "zelk config: can't change provider with x; use zelk provider <name>\n"},
             {{"set", "experimental.workspace_capture", "on"},
              2,
              "",
              "zelk config: can't change experimental.workspace_capture with on; edit " + file + "\n"}}) {
        Words words = c.words;
        // Each case leaves out this word: {"--show-origin"} runs as zelk config --show-origin.
        words.insert(words.begin(), "config");
        RunResult result = zelk.run(words);
        EXPECT_EQ(result.out, c.out);
        EXPECT_EQ(result.err, c.err);
        EXPECT_EQ(result.end.value, c.status) << c.words.back();
    }
    // Compared only at its start, so that the test doesn't depend on the usage text that follows.
    EXPECT_TRUE(
        zelk.run({"config", "get", "fastmode"})
            .err.starts_with("zelk config: unknown setting fastmode (did you mean fast_mode?)\nusage: "));
}

TEST(Program, SaysWhatIsWrongWithItsFiles) {
    test::Program zelk;
    // Runs the program where no file can grow, and gives back what it complains of.
    auto run_on_full_disk = [&](Words words) {
        Command limited = zelk.command(std::move(words));
        // The shell sets the limit and then becomes the program. "sh" fills $0, so that "$@" is
        // exactly the program and its words. A file-size limit doesn't touch pipes, so the message
        // still gets out.
        limited.argv.insert(limited.argv.begin(), {"/bin/sh", "-c", "ulimit -f 0; exec \"$@\"", "sh"});
        return run(limited, {})->err;
    };
    EXPECT_EQ(run_on_full_disk({"config", "set", "fast_mode", "on"}),
              "zelk config: failed to save ~/.zelk/settings.json: a file-size limit was reached\n");
    EXPECT_EQ(run_on_full_disk({"mcp", "add", "notes", "--", "notes"}),
              "Couldn't add notes to ~/.zelk/mcp.json: a file-size limit was reached.\n");
    // Valid JSON with a value of the wrong type. Setting another key must fail as well, and name
    // the key that stands in the way.
    zelk.home.write(".zelk/settings.json", "{\"effort\": 5}");
    EXPECT_EQ(
        zelk.run({"config", "set", "fast_mode", "on"}).err,
        "zelk config: failed to save ~/.zelk/settings.json: its value for effort can't be used; correct "
        "or remove it\n");
    // These are 11 characters, so the text ends at column 12, which the messages below must name.
    zelk.home.write(".zelk/settings.json", "{\"provider\"");
    EXPECT_EQ(
        zelk.run({"config"}).err,
        "zelk config: ~/.zelk/settings.json isn't valid JSON; line 1, column 12: the text ends too early\n");
    EXPECT_TRUE(zelk.run({"config", "set", "fast_mode", "on"})
                    .err.ends_with("fix it or move it aside; line 1, column 12: the text ends too early\n"));
    // A command that only reads goes on without the broken file and says so first.
    EXPECT_TRUE(zelk.run({"models"}).err.starts_with("zelk: ~/.zelk/settings.json is ignored"));
    // No session is stored yet, so "last" has nothing to stand for.
    EXPECT_EQ(zelk.run({"session", "--id", "last"}).err, "zelk session: record not found\n");
    // Two empty objects for a log: the session is found by its id, but can't be read. The recovery
    // then finds no point to go back to and has to leave the log alone.
    zelk.home.write(".zelk/sessions/v2/s1/log.jsonl", "{}\n{}\n");
    EXPECT_EQ(zelk.run({"session", "s1"}).err,
              "zelk session: session s1 is corrupt; run `zelk session recover s1`\n");
    EXPECT_EQ(
        zelk.run({"session", "recover", "s1"}).err,
        "zelk session: no exact trustworthy recovery boundary was found; the source was left unchanged\n");
}

TEST(Program, ReportsWhatARunWouldGoBy) {
    test::Program zelk;
    zelk.home.write(".zelk/settings.json",
                    R"({"permission_mode":"ask","permission":{"bash":{"git *":"allow"}},
                        "experimental":{"hooks":true}})");
    zelk.home.write(".zelk/hooks.json",
                    R"({"hooks":{"Stop":[{"hooks":[{"type":"command","command":"true"}]}]}})");
    // Gives the gateway an address, whatever the build has, so that the help is about access to
    // it. Nobody has logged in in this home folder, hence auth=missing.
    const std::string status = zelk.run({"status"}, {"ZELK_GATEWAY_BASE_URL=http://127.0.0.1:9"}).out;
    // The single hook comes from the hooks.json above. Nobody has agreed to it, so it counts as
    // waiting.
    for (std::string_view line :
         {"[status] auth=missing\n", "[status] permission_mode=ask\n",
          "[status] auth_help=zelk needs access to", "[status] hooks=1 (0 trusted, 1 waiting for trust)\n"})
        EXPECT_TRUE(status.contains(line)) << status;
    if (config::kGatewayOrigin.empty()) {  // no key for the gateway could help
        EXPECT_TRUE(zelk.run({"status"}).out.contains("[status] auth_help=No model provider is set up."));
        // An empty HOME counts as none. It reaches the program because the caller's entries come
        // before the one that Program adds.
        EXPECT_TRUE(zelk.run({"ask", "hello"}, {"HOME="}).err.starts_with("zelk ask: HOME is not set"));
    }
    EXPECT_TRUE(zelk.run({"status", "--json"}).out.starts_with(R"({"kind":"status","version":"0.)"));
    // The home folder is also the folder in which the program runs, so this file counts as the
    // workspace's. The status lists the server as pending and not checked; its command would leave
    // a file named "started".
    zelk.home.write(".mcp.json", R"({"mcpServers":{"docs":{"command":"touch","args":["started"]}}})");
    EXPECT_TRUE(
        zelk.run({"status"})
            .out.contains(
                "[status] mcp_server=docs source=workspace scope=workspace admission=pending transport=stdio "
                "connection=not_checked authentication=not_checked\n"))
        << zelk.run({"status"}).out;
    // The rule written in the settings as "git *" below bash comes back as one line, and the whole
    // output is compared.
    EXPECT_EQ(zelk.run({"permissions"}).out,
              "[permissions] mode=ask\n[permissions] configured rules:\n - allow bash -> git *\n"
              "[permissions] session grants: (none)\n");
    // A word too many is a usage error.
    EXPECT_EQ(zelk.run({"permissions", "x"}).end.value, 2);
}

TEST(Program, ChoosesAProviderAndListsItsModels) {
    test::Program zelk;
    // Counted in the server's handler and read by the test, hence atomic.
    std::atomic<int> asked = 0;
    test::ModelServer server(test::tiny_model);
    // The list of models is empty, so the names that the program shows can come only from the
    // settings.
    server.serve("/v1/models", [&](const http::ServerRequest&, http::Responder& out) {
        ++asked;
        out.reply(200, {}, R"({"data":[]})");
    });
    // The JSON of one provider. The two differ just in the model that their metadata names, which
    // tells them apart in a list.
    auto connection = [&](std::string_view model) {
        return R"({"protocol":"openai-chat-completions","base_url":")" + server.url("/v1") +
               R"(","fetch_models":true,"auth":{"type":"none"},"model_metadata":{")" + std::string(model) +
               R"(":{"context_window":9000}}})";
    };
    // Only a has a chosen model. Once b is selected, "second" can come from nowhere but b's
    // metadata.
    zelk.home.write(".zelk/settings.json", R"({"provider":"a","models":{"a":"first"},"providers":{"a":)" +
                                               connection("first") + R"(,"b":)" + connection("second") +
                                               "}}");
    EXPECT_TRUE(zelk.run({"models"}).out.starts_with("[models] 1 available\n - first · a\n"))
        << zelk.run({"models"}).out;
    EXPECT_EQ(zelk.run({"provider", "b"}).out, "Provider set to configured connection.\n");
    // Taken after the switch to b, so that requests made for the switch itself don't count.
    const int before = asked;
    EXPECT_EQ(zelk.run({"provider", "b"}).out, "Configured provider is already selected.\n");
    EXPECT_EQ(asked, before) << "nobody waits for a server to hear that";
    EXPECT_TRUE(zelk.run({"models", "--json"}).out.contains(R"("ids":["second"])"));
    // A provider that the settings don't have is refused as a usage error.
    EXPECT_EQ(zelk.run({"provider", "c"}).end.value, 2);
}

TEST(Program, TakesAKeyThatNobodyCanReadAlong) {
    test::Program zelk;
    const Words gateway{"ZELK_GATEWAY_BASE_URL=http://127.0.0.1:1"};  // its key is asked for without a list
    test::Terminal terminal(zelk.command({"login", "--api-key"}, gateway), {});
    ASSERT_TRUE(terminal.shows("Paste Sorvane API key (input hidden):")) << terminal.screen();
    // \x7f is Backspace and takes the x away again, \r is Enter; "pasted-key" is what must be
    // stored.
    terminal.type("pasted-keyx\x7f\r");
    EXPECT_TRUE(terminal.shows("Saved API key to profile file.")) << terminal.screen();
    EXPECT_EQ(terminal.wait_for_end(), 0);
    // Nothing of the key may have been echoed, not even its beginning.
    EXPECT_FALSE(terminal.screen().contains("pasted"));
    EXPECT_EQ(zelk.home.read(".zelk/api-key"), "pasted-key");
    struct stat status{};
    ASSERT_EQ(::stat((zelk.home / ".zelk/api-key").c_str(), &status), 0);
    // The mask leaves the permission bits: the owner may read and write, nobody else anything.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    // Nothing is expected to listen on port 1, so the key can't be checked. It is stored all the
    // same, and the user is told.
    EXPECT_TRUE(terminal.screen().contains("couldn't be tried")) << terminal.screen();

    // A letter outside ASCII, the escape sequence of an arrow key, and a space: each makes the key
    // unusable, and it must be refused without being stored.
    for (std::string_view typed : {"schl\u00fcssel\r", "\x1b[Akey\r", "two words\r"}) {
        test::Terminal again(zelk.command({"login", "--api-key"}, gateway), {});
        ASSERT_TRUE(again.shows("(input hidden):")) << again.screen();
        again.type(typed);
        EXPECT_TRUE(again.shows("API key was not saved: it has characters that no key has")) << typed;
        EXPECT_EQ(again.wait_for_end(), 1);
    }
    // The three refusals must have left the key from before as it was.
    EXPECT_EQ(zelk.home.read(".zelk/api-key"), "pasted-key");

    // Has no answers for conversations; only the lists of models are asked for here.
    test::ModelServer server{std::vector<test::ModelAnswer>()};
    for (const char* path : {"/coding-agent/v1/models", "/v1beta/models"})
        server.serve(path, [](const http::ServerRequest& request, http::Responder& out) {
            // The two services refuse a key differently, one with 400 and INVALID_ARGUMENT, the
            // other with 401. Both must be understood as a refusal, unlike the server above that
            // couldn't be reached.
            const bool google = request.target.starts_with("/v1beta");
            out.reply(google ? 400 : 401, {}, R"({"error":{"status":"INVALID_ARGUMENT"}})");
        });
    for (const char* account : {"brantel", "google"}) {
        // Both addresses are set in both rounds, so neither account can lead to a real service.
        test::Terminal refused(
            zelk.command({"login", account, "--api-key"}, {"ZELK_GATEWAY_BASE_URL=" + server.url(),
                                                           "ZELK_TEST_GEMINI_BASE_URL=" + server.url()}),
            {});
        ASSERT_TRUE(refused.shows("(input hidden):")) << refused.screen();
        refused.type("wrong\r");
        EXPECT_TRUE(refused.shows("refused that API key. Nothing was stored.")) << refused.screen();
        EXPECT_EQ(refused.wait_for_end(), 1);
    }
    // A refused key must not replace the one that is stored.
    EXPECT_EQ(zelk.home.read(".zelk/api-key"), "pasted-key");

    // Input from a pipe is no terminal, so the key in it isn't taken.
    RunResult piped = zelk.run({"login", "google", "--api-key"}, {}, "key\n");
    EXPECT_EQ(piped.err, "zelk login google: an interactive terminal is required to paste an API key\n");
}

}  // namespace
}  // namespace zelk
