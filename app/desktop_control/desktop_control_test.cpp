/*
 * Tests the parts of desktop control that need no real desktop: batches, the commands sent to the
 * overlay, the parsing of window and program lists, and the permissions and words shown to a
 * person. Most input is JSON text that goes through use_desktop or deeds_of and is compared with
 * exact output. A shell script stands in for the overlay program and hands its input back through
 * a named pipe.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "app/desktop_control/computer_use.h"
#include "app/desktop_control/without_worker.h"
#include "app/state/client_tools.h"
#include "app/state/desktop_actions.h"
#include "base/files/fd.h"
#include "base/json/json.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

std::string use(std::string input) {
    return use_desktop(json::Document::parse(std::move(input))->root(), Cancel::never());
}

TEST(ComputerUse, StepsRunInTurnAndTellWhatTheyDid) {
    EXPECT_EQ(use(R"({"action":"batch"})"),
              R"({"ok":false,"error":"batch requires an 'actions' array of step objects"})");
    // Three steps go in and two results come out: the bare 7 fails and ends the batch, so the last
    // wait never runs. The first step shows that "op" works like "action", and that 5 ms is raised
    // to 10.
    EXPECT_EQ(
        use(R"({"action":"batch","actions":[{"op":"wait","ms":5},7,{"action":"wait"}]})"),
        R"({"ok":false,"count":2,"results":[{"step":0,"action":"wait","result":{"ok":true,"waited_ms":10}},)"
        R"({"step":1,"action":"","ok":false,"error":"Expected a step object with a non-batch action, e.g. )"
        R"({\"action\":\"wait\",\"ms\":500}"}]})");
}

// Commands reach what draws them, and go to the next one when it has died. Without an X server the agent
// hears that nobody saw anything.
TEST(ComputerUse, ShowsWhereItPoints) {
    const test::TempFolder folder;
    // The script copies its standard input into a pipe named after itself, where the test can read
    // it.
    const std::string draws = folder.write("draw", "#!/bin/sh\nexec cat >\"$0.seen\"\n");
    ::chmod(draws.c_str(), 0700);
    ::mkfifo((draws + ".seen").c_str(), 0600);
    // Opened for reading and writing, so that open doesn't wait for the script to come and the
    // pipe keeps a reader throughout.
    const Fd commands(::open((draws + ".seen").c_str(), O_RDWR));
    const test::TempEnvironment program("ZELK_BIN", draws.c_str());
    {
        const test::TempEnvironment none("DISPLAY", nullptr);
        EXPECT_TRUE(use(R"({"action":"circle","x":0.5})").starts_with(R"({"ok":false)"));
    }
    const test::TempEnvironment display("DISPLAY", ":0");
    // A width without a height makes no box: the command sent is a plain point, with status and
    // text filled in.
    EXPECT_EQ(use(R"({"action":"circle","x":0.5,"y":1,"w":3})"), R"({"ok":true,"shown":"point"})");
    // Zeroed and larger than the command expected, so that what is read ends as a C string.
    char command[200] = {};
    ASSERT_GT(::read(commands.get(), command, sizeof command), 0);
    EXPECT_STREQ(command,
                 "{\"op\":\"point\",\"status\":\"Showing\",\"text\":\"Look here\",\"x\":0.5,\"y\":1}\n");
    stop_desktop_workers();
}

TEST(ComputerUse, ListsWhatRunsWithoutItsWorker) {
    // Spaces inside a title stay as they are, and a line that ends after the machine gives an
    // empty title.
    for (auto [line, title] : {std::pair("0x0460 -1 machine A title  with spaces", "A title  with spaces"),
                               {"0x0460  0 machine Files", "Files"},
                               {"0x0460 0 machine", ""}})
        EXPECT_EQ(listed_window(line), title);
    EXPECT_EQ(listed_program(" gvfsd "), "");
    EXPECT_EQ(listed_program(" foot "), "foot");
}

// What a person is asked about.
TEST(ComputerUse, LookingAndActingAreTwoPermissions) {
    const ClientTool tool = computer_tool();
    struct Case {
        std::string_view input, permissions;
    };
    for (const Case& each :
         {Case{R"({"action":"pill","text":"x"})", ""}, Case{R"({"action":"screenshot"})", "look "},
          Case{R"({"action":"clipboard_get"})", "act "}, Case{R"({"action":"unheard of"})", "act "},
          Case{R"({"action":"batch","actions":[{"action":"wait"},{"action":"list_apps"},{"op":"type"}]})",
               "look act "}}) {
        // Steps that need no permission add nothing. In the last case wait is skipped, list_apps
        // adds "look " and type adds "act ". An unknown action counts as acting.
        std::string permissions;
        const auto input = json::Document::parse(std::string(each.input));
        for (const conversation::CallDeed& deed : deeds_of(tool.effects, input->root()))
            if (deed.kind != conversation::CallEffect::Kind::nothing) permissions += deed.permission + " ";
        EXPECT_EQ(permissions, each.permissions) << each.input;
    }
    const auto batch = json::Document::parse(
        R"({"action":"batch","actions":[{"action":"click","x":0.5,"y":0.25},{"action":"type","text":"all\nof it"}]})");
    EXPECT_EQ(desktop_call_words(batch->root()), "Click at 50 %, 25 %\nType: all\nof it");
}

}  // namespace
}  // namespace zelk::app
