/*
 * Pins, word for word, the English that a person reads when an action is put to them: risk notes,
 * the preview's header and description, the request's label and notes, and the message for a
 * safety review that gave no answer. Shell actions come from command(), other ones from the
 * describe functions, and then go to the function under test. The tests share no state, so a
 * changed sentence fails where it is spelled out.
 */
#include "engine/policy/approval.h"

#include <gtest/gtest.h>

#include "engine/policy/review/unavailable_review.h"
#include "engine/policy/risk_note.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using Run = CommandAction::Run;

Action command(std::string text, Run how = Run::foreground, std::string every = {}, std::string until = {}) {
    return describe_command({.id = "1", .name = "shell"}, {.command = std::move(text),
                                                           .shell_path = "/bin/bash",
                                                           .every = std::move(every),
                                                           .until = std::move(until),
                                                           .env = CommandAction::Env::user,
                                                           .run = how});
}

TEST(RiskNote, WarnsOfWhatIsLost) {
    constexpr std::string_view kFiles =
        "risk: command may remove files forcefully; safer: inspect targets first";
    // Wrappers, a path, assignments, a list and a quoted line for su lead to the same removal, so
    // one sentence serves them all. In "nice -n 5 rm x" the 5 must be taken as the option's value,
    // or it would pass for the program.
    for (std::string_view text :
         {"rm -rf build", "/bin/rm x", "sudo -u root rm x", "doas rm x", "su -c 'rm x'", "nice -n 5 rm x",
          "timeout 10s rm x", "FOO=1 rm x", "NODE_ENV=test nice rm x", "ls; rm x", "git clean -fd",
          "git rm file", "sudo FOO=1 sudo rm x", "shred -n 3 x", "rm -- -x", "stdbuf -o L rm x"})
        EXPECT_EQ(risk_note(text).english, kFiles) << text;
    for (std::string_view text : {"git -C repo reset --hard HEAD~1", "/usr/bin/git reset --hard"})
        EXPECT_TRUE(risk_note(text).english.contains("version-control state; safer: inspect git status"))
            << text;
    // No note where nothing is named to remove ("rm -rf"), where git is only asked to show what it
    // would do ("-fdn"), or where the target hangs on an expansion, a redirection or an open
    // quote. An empty string means no note.
    for (std::string_view text : {"rm -rf",
                                  "rm --help x",
                                  "FOO=1 nice rm x",
                                  "env rm x",
                                  "timeout -s KILL 5 rm x",
                                  "sudo nice rm x",
                                  "git reset --soft",
                                  "git clean -fdn",
                                  "git clean -h",
                                  "git rm -n file",
                                  "git rm --cached",
                                  "rm \"$DIR\"",
                                  "rm x > log",
                                  "rm $(cat list)",
                                  "FOO=1 cat x",
                                  "cat a | head",
                                  "cat \"$f\"",
                                  "rm 'x",
                                  "make",
                                  ""})
        EXPECT_EQ(risk_note(text).english, "") << text;
    EXPECT_EQ(risk_note("cat README").english, "safer: use read_file for file inspection");
    EXPECT_EQ(risk_note("LANG=C grep -r foo .").english, "safer: use grep_files for exact local search");
}

TEST(ApprovalPreview, SaysWhatRunsAndForHowLong) {
    // Of 130 letters 120 are kept, then come the dots.
    ApprovalPreview run = approval_preview(command(std::string(130, 'x')), "");
    EXPECT_EQ(run.header, "shell.run " + std::string(120, 'x') + "...");

    EXPECT_EQ(approval_preview(command("tail -f log", Run::monitor_stream), "").description,
              "Runs in the background as a monitor until it ends, is stopped, or reaches 100 events.");
    EXPECT_EQ(
        approval_preview(command("tail\n -f log", Run::monitor_stream, "", "a\n b"), "").description,
        "Runs in the background as a monitor until a line matches \"a b\", or until it ends, is stopped, or "
        "reaches 100 events.");
    // A line end and the indentation behind it fold into one blank. In the header the interval
    // stands before the command.
    ApprovalPreview scheduled =
        approval_preview(command("date\n +%s", Run::monitor_scheduled, "5m", "x"), "");
    EXPECT_EQ(scheduled.header, "monitor.scheduled 5m date +%s");
    EXPECT_EQ(
        scheduled.description,
        "Runs every 5m until a line matches \"x\", or until it is stopped, ends, or reaches 100 events.");
    // An action without a command is headed by the title passed in.
    EXPECT_EQ(approval_preview(describe_plain({.id = "1", .name = "x"}, false), "Title").header, "Title");
}

TEST(ApprovalRequest, OffersWhatASessionMayKeep) {
    EXPECT_EQ(approval_request(command("make"), {}).always_label,
              "Yes, and don't ask again for this exact command");
    EXPECT_EQ(approval_request(command("rm x"), {}).notes,
              Texts{"risk: command may remove files forcefully; safer: inspect targets first"});
    // The file lies in the workspace, but under .git/hooks, so no "always" is offered: its label
    // is empty.
    Action edit = describe_path({.id = "1", .name = "edit_file"}, "/project/.git/hooks/x", false);
    edit.detail = FileMutation{.path = edit.targets[0], .workspace_root = "/project"};
    EXPECT_EQ(approval_request(edit, {}).always_label, "");
    // The targets still name the old file, so the folder in the label, /etc/x for /etc/x/y, must
    // come from the detail.
    std::get<FileMutation>(edit.detail).path = "/etc/x/y";
    EXPECT_EQ(approval_request(edit, {}).always_label,
              "Apply + allow file changes under /etc/x for this session");
}

TEST(UnavailableReview, SaysWhy) {
    using enum ReviewOutcomeCode;
    // Three tries kept and two left out make five. The last error has 46 + 2 * 3 = 52 bytes; the
    // expected text ends before the first character of three bytes, not within it.
    ReviewAttempts attempts{.last = {{"a"}, {"b"}, {std::string(46, 'x') + "日本", 0}}, .omitted = 2};
    EXPECT_EQ(unavailable_review_message(transport_transient, attempts),
              "Safety review unavailable: no answer after 5 tries (" + std::string(46, 'x') +
                  "). Allow or reject this action yourself.");
    // The refusal names the status of the last try.
    attempts.last.back().http_status = 503;
    EXPECT_EQ(
        unavailable_review_message(transport_permanent, attempts),
        "Safety review unavailable: the reviewer refused the request (HTTP 503). Allow or reject this action "
        "yourself.");
    // For this code its own word is shown, though the last try still carries status 503.
    EXPECT_EQ(unavailable_review_message(provider_failed, attempts),
              "Safety review unavailable (provider_failed). Allow or reject this action yourself.");
}

}  // namespace
}  // namespace zelk::policy
