#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "engine/terminal/tape_format.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

namespace fs = std::filesystem;

const std::string kKey = "ghp_Zq8vT3nXw7Lk2Pf9Rb4Yc6Hd1Jm5Sg0AeQ2W";

// What a terminal session leaves for who looks for a fault.
class Reports : public testing::Test {
protected:
    Reports() { use_model(zelk.home, model.url("/v1")); }

    std::unique_ptr<Terminal> start(std::vector<std::string> environment = {}) {
        environment.push_back("TERM=xterm-256color");
        environment.push_back("TMPDIR=" + zelk.home.path());
        Command command = zelk.command({}, environment);
        command.cwd = zelk.home.path();
        auto terminal = std::make_unique<Terminal>(command, Terminal::Options{});
        EXPECT_TRUE(terminal->shows(" · tiny")) << terminal->screen();
        return terminal;
    }
    void talk(Terminal& terminal) {
        model.add({.text = "Your key " + kKey + " is known.\n\nIn a narrow place: " + kKey.substr(0, 20) +
                           "\n" + kKey.substr(20)});
        terminal.type("export TOKEN=" + kKey + "\r");
        EXPECT_TRUE(terminal.shows("In a narrow place")) << terminal.screen();
    }
    static void expect_no_key(const std::string& text) {
        for (size_t at = 0; at + 12 <= kKey.size(); ++at)
            EXPECT_EQ(text.find(kKey.substr(at, 12)), text.npos)
                << text.substr(text.find(kKey.substr(at, 12)), 200);
    }

    Program zelk;
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(Reports, ATraceTellsEverythingButSecrets) {
    auto terminal = start();
    talk(*terminal);
    model.add({.calls = {{"shell", R"({"command":"sleep 60"})"}}});
    terminal->type("/permissions full-access\rwait\r");
    ASSERT_TRUE(terminal->shows("Running sleep 60")) << terminal->screen();
    terminal->type("\x03");
    ASSERT_TRUE(terminal->shows("What can zelk do differently?")) << terminal->screen();
    terminal->type("/trace\r");
    EXPECT_TRUE(terminal->shows("before sharing")) << terminal->screen();
    std::string trace;
    for (const auto& file : fs::directory_iterator(zelk.home.path()))
        if (const std::string name = file.path().filename(); name.starts_with("zelk-trace-")) {
            EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
            trace = zelk.home.read(name);
        }
    expect_no_key(trace);
    std::vector<std::string> types;
    for (std::string_view line : split(trim(trace), '\n')) {
        const auto record = json::Document::parse(std::string(line));
        ASSERT_TRUE(record) << line;
        types.emplace_back((*record)["type"].text());
    }
    EXPECT_EQ(types.front(), "zelk_trace");
    EXPECT_EQ(types.back(), "end");
    for (std::string_view type : {"summary", "current_state", "network_call", "sign_in", "model_catalog",
                                  "settings", "renderer_state", "transcript_entry", "mcp_sign_ins"})
        EXPECT_EQ(std::ranges::count(types, type) > 0, true) << type;
    EXPECT_TRUE(trace.contains(R"({"type":"interrupted_turn","in_flight_tool":"shell","in_flight_args":)"))
        << trace;
    EXPECT_TRUE(trace.contains(R"("kind":"assistant","text":"Your key [redacted] is known.)"));
    EXPECT_TRUE(trace.contains(R"({"type":"problem","kind":"tool_call","call":{"at":")")) << trace;
}

TEST_F(Reports, ACrashSaysHowToGoOn) {
    auto terminal = start({"ASAN_OPTIONS=handle_segv=0"});  // else a checked build tells of it in its own way
    talk(*terminal);
    terminal->signal(SIGSEGV);
    EXPECT_EQ(terminal->wait_for_end(), 128 + SIGSEGV);
    EXPECT_TRUE(terminal->as_before());
    const std::string said = terminal->scrollback() + terminal->screen();
    EXPECT_TRUE(said.contains("zelk stopped because of a fault of its own: ")) << said;
    EXPECT_TRUE(said.contains("zelk --resume ")) << said;
    const std::string report = zelk.home.read(".zelk/diagnostics/last-crash.jsonl");
    EXPECT_TRUE(report.starts_with(R"({"type":"zelk_trace","format_version":1,)")) << report;
    EXPECT_TRUE(report.contains(R"({"type":"fatal_error","error":"SegmentationFault",)")) << report;
    EXPECT_TRUE(report.contains(R"({"type":"place","at":")")) << report;

    fs::remove_all(zelk.home / ".zelk/diagnostics");
    zelk.home.write("elsewhere/notes", "mine");
    fs::create_directory_symlink(zelk.home / "elsewhere", zelk.home / ".zelk/diagnostics");
    auto linked = start({"ASAN_OPTIONS=handle_segv=0"});
    linked->signal(SIGSEGV);
    linked->wait_for_end();
    EXPECT_TRUE(
        (linked->scrollback() + linked->screen()).contains("/diagnostics is a link or is not a folder"))
        << linked->screen();
    EXPECT_FALSE(fs::exists(zelk.home / "elsewhere/last-crash.jsonl"));
    fs::remove_all(zelk.home / ".zelk/diagnostics");
    zelk.home.write(".zelk/diagnostics/last-crash.jsonl", report);

    auto again = start();  // the next report knows of it
    again->type("/trace\r");
    EXPECT_TRUE(again->shows("Includes the crash report from ")) << again->screen();
}

TEST_F(Reports, ATapeEndsWithWhatTheTerminalShowed) {
    const std::string tape = zelk.home / "session.zktape";
    auto terminal = start({"ZELK_RECORD=" + tape});
    talk(*terminal);
    terminal->resize(60, 20);
    terminal->type("/version\r");
    EXPECT_TRUE(terminal->shows("version: ")) << terminal->screen();
    auto replayed = [&](std::vector<std::string> more = {}) {
        more.insert(more.begin(), {"replay", tape});
        const RunResult replay = zelk.run(std::move(more));
        std::string rows;
        for (std::string_view row : split(trim(replay.out, "\n"), '\n')) {
            EXPECT_TRUE(row.starts_with('|') && row.ends_with('|')) << row << replay.err;
            row = row.substr(1, row.size() - 2);
            while (row.ends_with(' ')) row.remove_suffix(1);
            rows.append(row).append("\n");
        }
        return std::string(trim(rows, "\n"));
    };
    // It is written behind the screen.
    EXPECT_TRUE(until([&] { return replayed() == trim(terminal->screen(), "\n"); }));
    terminal->signal(SIGKILL);
    terminal->wait_for_end();
    EXPECT_EQ(replayed({"--frames-dir", zelk.home / "out"}), trim(terminal->screen(), "\n"));
    EXPECT_TRUE(zelk.home.read("out/manifest.json").contains(R"("resize_count":1,)"));
    EXPECT_TRUE(zelk.home.read("out/frames/0001.json").starts_with(R"({"index":1,"delta_ms":)"));
}

TEST_F(Reports, ATapeTakesNoOtherFilesPlace) {
    const std::string notes = zelk.home.write("notes.txt", "mine");
    talk(*start({"ZELK_RECORD=" + notes}));
    EXPECT_EQ(zelk.home.read("notes.txt"), "mine");
}

TEST_F(Reports, AnotherProgramStopsTheScreenAtAFrame) {
    zelk.home.write("frames/arm",
                    "scenario=s\ncheckpoint=c\nkind=normal\nsequence_floor=0\ncontains=version: \n");
    auto terminal = start({"ZELK_UI_OBSERVE_DIR=" + zelk.home / "frames"});
    terminal->type("/version\r");
    EXPECT_TRUE(terminal->shows("version: ")) << terminal->screen();
    terminal->type("typed on");
    EXPECT_FALSE(terminal->shows("typed on", std::chrono::milliseconds(200)));
    EXPECT_TRUE(until([&] {
        return zelk.home.read("frames/frame-summary.txt").contains("system_notice i version: ");
    })) << zelk.home.read("frames/frame-summary.txt");
    zelk.home.write("frames/release", "");
    EXPECT_TRUE(terminal->shows("typed on")) << terminal->screen();
    EXPECT_TRUE(zelk.home.read("frames/checkpoint.json").starts_with(R"({"scenario":"s","checkpoint":"c",)"));
}

// Tapes come from anywhere.
TEST(Replay, SaysWhatIsWrongWithATape) {
    Program zelk;
    using terminal::TapeKind;
    const std::string head = terminal::tape_head({.columns = 10, .rows = 2, .epoch_ms = 1, .version = "v"});
    auto record = [](TapeKind kind, std::string payload) {
        return terminal::tape_record_head({5, kind, payload}) + payload;
    };
    struct Case {
        std::string tape, out, err;
        int status;
    };
    for (const Case& c : {
             Case{"ZKTP", "", "zelk replay: bad tape: TapeTooShort\n", 1},
             Case{std::string("ZKTP\x02", 5) + std::string(20, '\0'), "",
                  "zelk replay: bad tape: BadTapeMagic\n", 1},
             Case{terminal::tape_head({.columns = 0, .rows = 24}), "",
                  "zelk replay: bad tape: its terminal is 0 columns by 24 rows, and zelk replays at least 1 "
                  "row and 1 "
                  "column.\n",
                  1},
             Case{head + record(TapeKind::resize, terminal::tape_size(600, 600)), "",
                  "zelk replay: bad tape: frame 1 resizes its terminal to 600 columns by 600 rows, and zelk "
                  "replays at "
                  "most 262144 cells, rows times columns, and at most 65534 rows or columns.\n",
                  1},
             Case{head + record(TapeKind::output, "hi") + std::string("\0\0\0\0\x01\xff\xff\xff\xff", 9),
                  "|hi        |\n|          |\n", "zelk replay: ignored incomplete final tape frame\n", 0},
         }) {
        const RunResult played = zelk.run({"replay", zelk.home.write("tape", c.tape)});
        EXPECT_EQ(played.out, c.out);
        EXPECT_EQ(played.err, c.err);
        EXPECT_EQ(played.end.value, c.status);
    }
    const RunResult json = zelk.run({"replay", "--what", "--json"});
    EXPECT_EQ(json.out, R"({"kind":"replay","error":"zelk replay: unknown flag","code":"UnknownFlag"})"
                        "\n");
    EXPECT_EQ(json.end.value, 2);
}

}  // namespace
}  // namespace zelk::test
