/*
 * Checks how a command line is read: each test hands words to parse_command_line and looks at the
 * result or the complaint. asked_for boils either one down to a line of text, so the first test
 * can be a table of words and expected lines, and the second can treat session folders in a
 * temporary home the same way. The last test looks at the record itself, for flags whose values
 * asked_for leaves out.
 */
#include "engine/cli/launch_options.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk::cli {
namespace {

using Words = std::vector<std::string>;

// What a line asks for, in a few words: "launch abc model=m -> go on", "ask: x", or the first line of the
// complaint, with "+usage" when the usage follows.
std::string asked_for(const Words& words) {
    auto line = parse_command_line(words);
    if (!line) {
        std::string text = line.error().text;
        // Without a newline `end` is npos and `end + 1` wraps to 0, so `rest` and the returned
        // part are both the whole text. The usage is known by its first words, so the one-line
        // answer "usage: zelk session resume ..." gets no "+usage".
        size_t end = text.find('\n');
        std::string_view rest = std::string_view(text).substr(end + 1);
        return text.substr(0, end) + (rest.starts_with("usage: zelk [--context-limit") ? " +usage" : "");
    }
    // The name comes from the command's entry and not from the typed word: {"hooks", "list"} is
    // seen as "hook: list", and {"-v"} as "--version:".
    std::string seen = line->command ? std::string(line->command->name) + ":" : "launch";
    // Starts at 1, since words[0] is the command word itself.
    for (size_t i = 1; i < line->words.size(); ++i) seen += " " + line->words[i];
    const auto& launch = line->launch;
    // Indexed by the kind's numeric value, so the order here must follow that enum's. "id " ends
    // in a space because the session's id is put right after it, as in "launch id abc".
    constexpr std::string_view kKinds[] = {"latest", "picker", "last", "id "};
    if (launch.resume)
        seen.append(" ").append(kKinds[static_cast<int>(launch.resume->kind)]).append(launch.resume->text);
    if (launch.flags.overrides.model) seen += " model=" + *launch.flags.overrides.model;
    if (launch.upgrade_relaunch) seen += " relaunch";
    if (launch.prompt) seen += " -> " + *launch.prompt;
    // The warning is joined on without a space and keeps its newline, hence the expected text
    // "launchzelk: --tool-placement: ..." below.
    return seen + line->warning;
}

TEST(CommandLine, IsASessionOrACommand) {
    struct Case {
        Words words;
        std::string seen;
    };
    // Neighbouring rows often differ in one detail that decides the outcome. "fix it" as one word
    // is a prompt, while "fix", "it" is refused; --resume followed by a flag opens the picker, but
    // followed by "abc" it takes that as the id; the relaunch value passes with seven characters
    // and not with six.
    for (const Case& c : std::vector<Case>{
             {{}, "launch"},
             {{"--"}, "launch"},
             {{"--model", " m ", "fix it"}, "launch model=m -> fix it"},
             {{"fix it", "--model=m"}, "launch model=m -> fix it"},
             {{"--", "--model"}, "launch -> --model"},
             {{"fix", "it"}, "zelk: put the prompt in quotes: zelk \"fix it\""},
             {{" "}, "zelk: the prompt is empty"},
             {{"--model", "m", "status", "--json"}, "status: --json model=m"},
             {{"hooks", "list"}, "hook: list"},
             {{"-v"}, "--version:"},
             {{"resume", "--help"},
              "zelk: zelk resume was removed; use zelk --resume [last|<id>] or zelk session "
              "resume [last|<id>]"},
             {{"--resume", "-h"}, "resume: -h"},
             // Saved sessions
             {{"-c"}, "launch latest"},
             {{"-c", "fix", "it"}, "zelk: put the prompt in quotes: zelk \"fix it\""},
             {{"--resume"}, "launch picker"},
             {{"-r", "last"}, "launch last"},
             {{"--resume= abc "}, "launch id abc"},
             {{"--resume", "/x/\x1by"}, "zelk: /x/\\x1by is not a session folder in this profile"},
             {{"--resume", "--model", "m"}, "launch picker model=m"},
             {{"--resume", "abc", "go on"}, "launch id abc -> go on"},
             {{"--model", "m", "session", "resume", "abc"}, "launch id abc model=m"},
             {{"session", "resume"}, "launch last"},
             {{"session", "resume", "--id", "x"},
              "zelk session resume: --id was removed; use zelk session resume <id>"},
             {{"--resume-last"}, "zelk: --resume-last was removed; use zelk --resume last"},
             {{"--resume="}, "zelk: could not read the launch options: invalid resume args +usage"},
             {{"-c", "--bogus"}, "zelk: unknown flag --bogus +usage"},
             {{"resume", "abc", "--upgrade-relaunch", "0123abc"}, "launch id abc relaunch"},
             {{"resume", "abc", "--upgrade-relaunch", "0123ab"},
              "usage: zelk session resume [last|<id>|<folder>] | -r, --resume [last|<id>|<folder>] | "
              "--continue | -c"},
             // What was probably meant
             {{"sesions"}, "zelk: unknown command sesions (did you mean sessions?)"},
             {{"--modle", "m"}, "zelk: unknown flag --modle (did you mean --model?) +usage"},
             {{"--versoin"}, "zelk: unknown flag --versoin (did you mean --version?) +usage"},
             {{"-p", "fix it"},
              "zelk: -p isn't a zelk flag; to run one request and exit, use zelk ask \"fix it\""},
             {{"--print"},
              "zelk: --print isn't a zelk flag; to run one request and exit, use zelk ask \"<prompt>\""},
             {{"mod", "list"},
              "zelk: mods are off; turn them on with zelk config set experimental.mods true"},
             // Values
             {{"--model"}, "zelk: --model needs a value +usage"},
             {{"--model="}, "zelk: --model requires a model id +usage"},
             {{"--provider", "9"},
              "zelk: --provider accepts gateway, google, codex, grok, or a configured provider name +usage"},
             {{"--profile", "Work"},
              "zelk: --profile names use lowercase letters, digits, '-', or '_' +usage"},
             {{"--instances", "0"}, "zelk: --instances takes a whole number of at least 1 +usage"},
             {{"--control-dir", "d"},
              "zelk: --control-dir requires --control-key-fd <n>, the fd zelk reads its signing key from "
              "+usage"},
             {{"--context-limit", "skill_file_bytes=0x10"},
              "zelk: --context-limit takes a whole number of bytes or off after its limit's name +usage"},
             {{"--tool-placement", "shell=toolbox"},
              "launchzelk: --tool-placement: toolbox is now on_demand; zelk 0.0.24 stops taking the older "
              "word\n"}}) {
        // EXPECT rather than ASSERT, so a row that fails doesn't keep the later ones from being
        // tried.
        EXPECT_EQ(asked_for(c.words), c.seen);
    }
}

TEST(CommandLine, ASessionIsNamedByItsFolder) {
    test::TempFolder home;
    // Sessions are looked up under this home. Declared after the folder, so it is destroyed before
    // the folder is.
    test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    // An empty log is enough: it makes the folder abc-1 exist where sessions are kept.
    home.write("sessions/v2/abc-1/log.jsonl", "");
    const std::string folder = home / "sessions/v2/abc-1";
    // The trailing "/." must not become the name; the id is still the folder's own, abc-1.
    EXPECT_EQ(asked_for({"--resume", folder + "/."}), "launch id abc-1");
    EXPECT_EQ(asked_for({"session", "resume", folder}), "launch id abc-1");
    // A path inside the session's folder doesn't stand for the session, even though the file
    // exists.
    EXPECT_EQ(asked_for({"--resume", folder + "/log.jsonl"}),
              "zelk: " + folder + "/log.jsonl is not a session folder in this profile");
}

TEST(CommandLine, FlagsFillTheirRecord) {
    auto line = parse_command_line(Words{"--ultrafast", "--fast", "--yolo", "--context-limit",
                                         "skill_file_bytes=1_024", "--add-dir", "sub", "--instances", "1_0",
                                         "--tool-placement=shell=on_demand"});
    ASSERT_TRUE(line);
    const config::LaunchFlags& flags = line->launch.flags;
    EXPECT_EQ(flags.overrides.fast_mode, true);
    // --fast comes later on the line than --ultrafast, and the later one wins: it also sets the
    // earlier one's field to false.
    EXPECT_EQ(flags.overrides.ultrafast_mode, false);
    EXPECT_EQ(flags.overrides.permission_mode, PermissionMode::full_access);
    // Digits may be grouped with underscores: 1_024 is read as 1024 here, and 1_0 as 10 for the
    // instances.
    EXPECT_EQ(flags.context_limits[static_cast<int>(config::ContextLimitName::skill_file_bytes)]->bytes,
              1024u);
    EXPECT_EQ(flags.instances, 10u);
    // at() throws on an empty list, which gtest reports as a failure, where [] would read out of
    // bounds.
    EXPECT_TRUE(flags.tool_placements.at(0).on_demand);
    char here[4096];  // sessions that are started elsewhere get the same folder
    ASSERT_TRUE(getcwd(here, sizeof here));
    // The flags are forwarded in the order given, each as one word: a value that was typed apart
    // is joined with "=", and its text stays as typed (1_024). The relative "sub" becomes
    // absolute, and --instances isn't passed on.
    EXPECT_EQ(flags.forwarded,
              (Words{"--ultrafast", "--fast", "--yolo", "--context-limit=skill_file_bytes=1_024",
                     "--add-dir=" + std::string(here) + "/sub", "--tool-placement=shell=on_demand"}));
}

}  // namespace
}  // namespace zelk::cli
