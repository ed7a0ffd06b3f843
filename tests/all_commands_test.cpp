#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/tui/commands/command_table.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

constexpr std::string_view kUp = "\x1b[A", kDown = "\x1b[B", kEscape = "\x1b[27u", kClearLine = "\x15";

// Whatever a command opens, its keys lead back to the composer, on a terminal of any size.
TEST(AllCommands, LeadBackToTheComposer) {
    constexpr std::string_view kEndsTheProgram = "/quit";
    // Their enter goes on to servers of others.
    const std::vector<std::string_view> reach_out{"/login", "/provider", "/logout", "/feedback"};
    for (const auto& [columns, rows] : {std::pair(80, 24), std::pair(24, 6)}) {
        TempFolder home;
        ModelServer model([](const ModelRequest&) { return ModelAnswer{.text = "Yes."}; });
        use_model(home, model.url("/v1"));
        Terminal::Options options{.columns = columns, .rows = rows, .cwd = home.path()};
        options.environment = {"HOME=" + home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
        Terminal zelk({std::getenv("ZELK_PROGRAM")}, options);
        ASSERT_TRUE(zelk.shows("tiny")) << zelk.screen();
        int round = 0;
        for (const tui::CommandEntry& command : tui::commands()) {
            if (command.name == kEndsTheProgram) continue;
            std::vector<std::string> lines{std::string(command.name),
                                           std::string(command.name) + " nonsense"};
            for (std::string_view word : split(command.arguments, ' '))
                if (!word.empty()) lines.push_back(fmt::format("{} {}", command.name, word));
            for (const std::string& line : lines) {
                SCOPED_TRACE(fmt::format("{}x{} {}", columns, rows, line));
                zelk.type(line + "\r");
                for (std::string_view key : {kDown, kUp, std::string_view("\t"), std::string_view(" "),
                                             std::string_view("r"), kDown})
                    zelk.type(key);
                if (!contains(reach_out, command.name)) zelk.type("\r");
                const std::string mark = fmt::format("z{}z", ++round);
                bool back = false;
                for (int escapes = 1; escapes < 8 && !back; ++escapes) {
                    for (int i = 0; i < escapes; ++i) zelk.type(kEscape);
                    zelk.type(std::string(kClearLine) + mark);
                    back = zelk.shows("┃ " + mark, std::chrono::milliseconds(300));
                }
                EXPECT_TRUE(back) << zelk.screen();
                zelk.type(kClearLine);
            }
        }
    }
}

}  // namespace
}  // namespace zelk::test
