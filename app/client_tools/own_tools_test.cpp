// The tools that the window runs itself, called as the engine calls them.
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>

#include "app/client_tools/background_tasks.h"
#include "app/state/client_tools.h"
#include "base/files/file.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

// Gives each test a home folder and a store of its own. The members are built in the order they
// stand in: the folder must exist before the environment and the store use its path, and it goes
// last when the test ends.
class OwnTools : public testing::Test {
protected:
    // Finds the tool by name in the real table and runs it. Only the text comes back, so a test
    // can't see the failed flag. Bad JSON or an unknown tool gives "no such call", which shows up
    // in the failed expectation.
    std::string call(std::string_view tool, std::string input, std::string folder = {}) {
        auto parsed = json::Document::parse(std::move(input));
        const auto row = std::ranges::find(
            client_tools(), tool,
            [](const ClientTool& each) -> std::string_view { return each.definition.name; });
        if (!parsed || row == client_tools().end()) return "no such call";
        if (folder.empty()) folder = home / "work";
        // The input refers to the parsed document, which therefore has to live until the run is
        // over.
        return row->run({"task", folder, parsed->root(), *store, nullptr}, Cancel::never()).text;
    }

    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr};
    std::unique_ptr<background::AppStore> store = background::AppStore::open(home / ".zelk");
};

TEST_F(OwnTools, CommandsRunBesideTheWorkAndEndWithAllThatTheyStarted) {
    // Writing a file also makes the work folder, where commands run by default. It is the only
    // file there when the first `ls` runs, which explains the "a" in the output expected below.
    home.write("work/a", "");
    EXPECT_EQ(call("bg_task", R"({"action":"start","command":"  "})"),
              "Provide a shell command to start in the background.");
    EXPECT_TRUE(call("bg_task", R"({"action":"start","command":"ls","cwd":"/no/such"})")
                    .starts_with("Could not start background task: "));
    // The command is pasted into JSON unescaped, so it may not hold double quotes, and a backslash
    // for the shell must be written twice.
    auto start = [&](const std::string& command) {
        auto said =
            json::Document::parse(call("bg_task", R"({"action":"start","command":")" + command + R"("})"));
        return said ? std::string((*said)["task_id"].text()) : "";
    };
    // The two bytes of "é" in UTF-8, octal 303 and 251, are printed 50 ms apart. The output must
    // still join them into one letter, and the exit code must be that of the whole command.
    const std::string quick = start(R"(printf 'h\\303'; sleep 0.05; printf '\\251'; ls; exit 3)");
    std::string said = call("bg_task", R"({"action":"wait","task_id":")" + quick + R"("})");
    EXPECT_TRUE(said.contains(R"("status":"finished","timed_out":false,"exit_code":3)")) << said;
    EXPECT_TRUE(said.contains(R"("output":"héa\n")")) << said;

    said = call("bg_task", R"({"action":"wait","task_id":")" + start("echo by $AI_AGENT") + R"("})");
    EXPECT_TRUE(said.contains(R"("output":"by zelk\n")")) << said << ": it passes for no person";

    // The shell writes the child's process number to "new" and then renames it, so a reader of
    // "pid" can't catch a half-written number. The final `wait` keeps the shell running as long as
    // its child.
    const std::string slow = start("sleep 1000 & echo $! > new; mv new pid; wait");
    // A timeout of 0 comes back at once, with the task still running and no exit code yet.
    EXPECT_TRUE(call("bg_task", R"({"action":"wait","timeout_secs":0,"task_id":")" + slow + R"("})")
                    .contains(R"("status":"running","timed_out":true,"exit_code":null)"));
    // Zero stands for "not there yet". The loop looks again about every millisecond and gives up
    // after a minute.
    pid_t child = 0;
    for (const Deadline soon = Deadline::in_ms(60'000); child == 0 && !soon.passed(); ::usleep(1000))
        child = std::atoi(home.read("work/pid").c_str());
    ASSERT_GT(child, 0);
    // Opened before the stop, so it stands for this very process even if its number is used again
    // later. The process is a child of the shell and not of the test, so the test couldn't wait
    // for it in the usual way.
    const Fd ended(static_cast<int>(::syscall(SYS_pidfd_open, child, 0)));
    EXPECT_EQ(call("bg_task", R"({"action":"stop","task_id":")" + slow + R"("})"),
              R"({"task_id":")" + slow + R"(","status":"stopped"})");
    // A process descriptor becomes readable when its process ends. A result of 1 thus proves that
    // the stop reached the sleeping child and not just the shell.
    pollfd end{ended.get(), POLLIN, 0};
    EXPECT_TRUE(::poll(&end, 1, 60'000) == 1);
    EXPECT_EQ(call("bg_task", R"({"action":"status","task_id":"bg-x"})"), "Unknown background task: bg-x");
    // A call without an action lists the tasks, and a stopped one is still among them.
    EXPECT_TRUE(call("bg_task", "{}").contains(R"("command":"sleep 1000 &)"));
    // The tasks belong to the window and not to the fixture, so they would otherwise stay for the
    // tests that follow. This also empties the list.
    BackgroundTasks::of_window().stop_all();
    EXPECT_EQ(call("bg_task", "{}"), R"({"tasks":[]})");
}

// What all projects are told, or may be.
TEST(OwnMemories, TakeAYesWhereTheyReachOtherProjects) {
    // Needs no store or folder, because only the effects are judged and no tool is run.
    const auto tool = std::ranges::find(client_tools(), "memory_manage",
                                        [](const ClientTool& each) { return each.definition.name; });
    struct Case {
        std::string_view call;
        bool asks;
    };
    // A null scope counts as none and passes, but an empty string is a scope that was given and
    // asks. Update, toggle and delete ask whatever the scope says.
    for (const Case& c :
         {Case{R"({"action":"add","content":"a"})", false},
          Case{R"({"action":"add","scope":"project","content":"a"})", false},
          Case{R"({"action":"add","scope":null,"content":"a"})", false},
          Case{R"({"action":"add","scope":"global","content":"a"})", true},
          Case{R"({"action":"add","scope":"","content":"a"})", true},
          Case{R"({"action":"update","scope":"project","id":1,"content":"a"})", true},
          Case{R"({"action":"toggle","id":1})", true}, Case{R"({"action":"delete","id":1})", true},
          Case{R"({"action":"search","scope":"global","query":"a"})", false},
          Case{R"({"scope":"global"})", false}}) {
        const auto call = json::Document::parse(std::string(c.call));
        const conversation::CallDeed deed = deeds_of(tool->effects, call->root())[0];
        EXPECT_EQ(deed.kind == CallEffect::Kind::other, c.asks) << c.call;
        // The content must be part of what the yes is bound to, or a yes for one text would hold
        // for another. Toggle and delete have no content here and are passed over.
        if (c.asks && (*call)["content"]) {
            EXPECT_TRUE(deed.bound.contains("content=\"a\"")) << c.call;
        }
    }
}

TEST_F(OwnTools, DocumentsAreWrittenInTheTasksFolderAndNowhereElse) {
    home.write("work/a", "");
    // The link lies inside the work folder but leads out of it, which is what the "link/deep" case
    // tries to use.
    home.write("outside/b", "");
    ASSERT_EQ(::symlink((home / "outside").c_str(), (home / "work/link").c_str()), 0);
    const std::string root = home / "work";
    // `answer` and `content` are parts to look for, not whole texts. An empty `file` means that
    // the call must be refused.
    struct Case {
        std::string input, answer, file, content;
    };
    // The first case also checks that "Chart" is taken as "chart" and that two missing folders are
    // made on the way.
    for (
        const Case& c :
        {Case{R"({"format":"Chart","title":"Sales & more","output_path":"new/sub/sales.svg",)"
              R"("data":[{"label":"<May>","value":0.5},{"label":"June","value":"x"}]})",
              R"("status":"ok","format":"chart")", "work/new/sub/sales.svg", R"(height="100" rx="6")"},
         Case{
             R"({"format":"presentation","title":"T","content":"# Intro\nhi <b>\n---\n## Next","output_path":"d.html"})",
             R"("status":"ok")", "work/d.html", "<h1>Next</h1></section>"},
         Case{R"({"format":"obj","title":"Cube","output_path":"./c.obj"})", R"("status":"ok")", "work/c.obj",
              "# Cube\no Mesh\nv -1 -1 1\n"},
         Case{R"({"output_path":"../x.md"})", "cannot contain parent directory", "", ""},
         Case{R"({"output_path":"/tmp/x.md"})", "output_path must stay inside workspace '" + root + "'", "",
              ""},
         Case{R"({"output_path":"link/deep/x.md"})", "must stay inside", "", ""}}) {
        const std::string said = call("document_create", c.input);
        EXPECT_TRUE(said.contains(c.answer)) << said;
        if (!c.file.empty()) {
            EXPECT_TRUE(home.read(c.file).contains(c.content)) << home.read(c.file);
        }
    }
    // Not even the folder may appear behind the link: the path has to be refused before anything
    // is created.
    EXPECT_FALSE(read_file(home / "outside/deep/x.md", 10));
    EXPECT_NE(::access((home / "outside/deep").c_str(), F_OK), 0);
    // Without a format or path, the document becomes Markdown and gets its file name from the
    // title. The content "x" makes one byte.
    const std::string made = call("document_create", R"({"title":"Été: 2 plans!","content":"x"})");
    EXPECT_TRUE(made.contains(root + "/t---2-plans-") || made.contains("-2-plans-")) << made;
    EXPECT_TRUE(made.contains(R"(.md","bytes":1})")) << made;
}

TEST_F(OwnTools, WhatCantBeDoneHereIsSaidAndNeverOffered) {
    // The missing recipient is reported although an image path is given and no such image was
    // made.
    EXPECT_TRUE(
        call("imessage_send", R"({"image_path":"a.png"})").starts_with("No iMessage recipient is set."));
    (void)store->set_text("imessage_to", " +1 (555) 010-2030 ");
    // With a recipient stored, the next obstacle is the platform, so this expects a run on
    // something other than a Mac.
    EXPECT_EQ(call("imessage_send", R"({"message":"hi"})"),
              "Could not send iMessage: iMessage works only on a Mac");
    EXPECT_EQ(call("email_send", "{}"), "Add an email address first");
    EXPECT_EQ(call("voice_call", R"({"action":"Speak"})"),
              "Unknown voice_call action. Use call, speak, or status.");
    EXPECT_TRUE(call("voice_call", "{}")
                    .starts_with("Voice engines: none. Active voice: auto. Bridge enabled: false."));
    // A tool can be left out of the offer and still answer when called by name, as voice_call did
    // above. Finding bg_task shows that the offer isn't simply empty.
    std::string offered;
    json::Writer out(offered);
    declare_client_tools(out, *store);
    EXPECT_FALSE(offered.contains("voice_call"));
    EXPECT_TRUE(offered.contains(R"("name":"bg_task")"));
}

TEST_F(OwnTools, DesignMaterialComesFromTables) {
    // Checks both the order of the table and the two-space indentation.
    EXPECT_TRUE(call("motion_preset", "{}").starts_with("[\n  \"strata-difference\",\n"));
    EXPECT_TRUE(
        call("motion_preset", R"({"name":" lag-columns "})").contains("translate3d(0, ${top * lag}px, 0)"));
    EXPECT_TRUE(call("motion_preset", R"({"name":"Lag-columns"})").contains("Unknown preset"));
    EXPECT_TRUE(call("font_pair_search", R"({"mood":"boska"})").contains("\"tracking\": \"-0.035em\""));
    // "warm" stands in the tool's own description but fits no row, so the full list comes without
    // the details.
    EXPECT_FALSE(call("font_pair_search", R"({"mood":"warm"})").contains("tracking"))
        << "nothing fits: all, in short";
    // Covers two rules at once: the capital letter is lowered, and 500 is cut to 64.
    EXPECT_EQ(call("generate_icon_svg", R"({"name":"Plus","size":500})"),
              R"(<svg width="64" height="64" viewBox="0 0 24 24" fill="none" stroke="currentColor" )"
              R"(stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">)"
              R"(<path d="M12 5v14M5 12h14"/></svg>)");
    // Must run before the catalogue is written below, since it expects the file to be missing.
    EXPECT_TRUE(call("reference_search", "{}").starts_with(R"({"error":"Reference catalog not found")"));
    // The bare 7 checks that an element which is no object does no harm, and "Boats" is a work
    // that the query must not find.
    home.write("work/design-reference/memorables/meta/all-works-catalog.json",
               R"([7,{"slug":"a-b","title":"Ships","mp4":"x"},{"title":"Boats"}])");
    // The limit of 0 is raised to 1, and " SHIP" is trimmed and lowered before it is compared with
    // "Ships".
    EXPECT_TRUE(call("reference_search", R"({"query":" SHIP","limit":0})")
                    .contains("\"localImg\": \"design-reference/memorables/works/images/a-b.webp\",\n      "
                              "\"hasMp4\": true"));
}

}  // namespace
}  // namespace zelk::app
