/*
 * Drives the real program in a terminal through the slash commands in its table, checking that
 * each can be left by keys alone. For both setups it starts one program with its own home folder
 * and local servers, then feeds it command lines one after another. After each line it presses a
 * fixed run of keys, then escapes until a fresh mark shows in the composer. The program is shared
 * by the lines of a setup, so each round has to leave the composer empty for the next.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <tuple>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/tui/commands/command_table.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/sign_in_server/sign_in_server.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

constexpr std::string_view kEscape = "\x1b[27u", kClearLine = "\x15";
// All that any panel says it takes, but for enter and escape: down, up, tab, the other two arrows, space,
// delete, ctrl+r, and what is typed.
constexpr std::string_view kKeys[] = {"\x1b[B",  "\x1b[A", "\t",     "\x1b[C", "\x1b[D", " ",
                                      "\x1b[3~", "\x12",   "\x1b[B", "n",      "2"};

// Whatever a command opens, its keys lead back to the composer, on a terminal of any size, whoever is signed
// in, and with a browser that never opens.
TEST(AllCommands, LeadBackToTheComposer) {
    constexpr std::string_view kEndsTheProgram = "/quit";
    for (const auto& [columns, rows, signed_in] : {std::tuple(80, 24, false), std::tuple(24, 6, true)}) {
        TempFolder home;
        ModelServer model(tiny_model);
        SignInServer people(model);
        if (!signed_in) use_model(home, model.url("/v1"));
        for (const char* helper : {"bin/xdg-open", "bin/xclip"}) {
            home.write(helper, "#!/bin/sh\nwhile [ -e \"$0\" ]; do sleep 0.1; done\n");
            ::chmod((home / helper).c_str(), 0700);
        }
        Terminal::Options options{.columns = columns, .rows = rows, .cwd = home.path()};
        options.environment = people.environment();
        for (const std::string& one : {"HOME=" + home.path(), "PATH=" + home.path() + "/bin:/usr/bin:/bin",
                                       std::string("DISPLAY=:nobody"),
                                       std::string(signed_in ? "SORVANE_API_KEY=any" : "LANG=C.UTF-8")})
            options.environment.push_back(one);
        Terminal zelk({std::getenv("ZELK_PROGRAM")}, options);
        ASSERT_TRUE(zelk.shows(signed_in ? "auto · " : "tiny")) << zelk.screen();
        int round = 0;
        for (const tui::CommandEntry& command : tui::commands()) {
            if (command.name == kEndsTheProgram) continue;
            std::vector<std::string> lines{std::string(command.name),
                                           std::string(command.name) + " nonsense"};
            // Arguments of "on off" would give four lines: bare, with nonsense, with on and with
            // off.
            for (std::string_view word : split(command.arguments, ' '))
                if (!word.empty()) lines.push_back(fmt::format("{} {}", command.name, word));
            for (const std::string& line : lines) {
                SCOPED_TRACE(fmt::format("{}x{} {}", columns, rows, line));
                zelk.type(line + "\r");
                for (std::string_view key : kKeys) zelk.type(key);
                zelk.type("\r");
                // The number keeps an older mark still on screen from matching, and the closing z
                // keeps z1z from matching within z12z.
                const std::string mark = fmt::format("z{}z", ++round);
                bool back = false;
                // Tries send 1 to 7 escapes and wait 300 ms times the square, so 300, 1200, up to
                // 14700 ms: quick when one escape is enough, patient when panels are nested or
                // slow.
                for (int escapes = 1; escapes < 8 && !back; ++escapes) {
                    for (int i = 0; i < escapes; ++i) zelk.type(kEscape);
                    // Clearing first drops the mark of a failed try, which would otherwise stand
                    // before this one.
                    zelk.type(std::string(kClearLine) + mark);
                    back = zelk.shows("┃ " + mark, std::chrono::milliseconds(300 * escapes * escapes));
                }
                EXPECT_TRUE(back) << zelk.screen();
                zelk.type(kClearLine);
            }
        }
    }
}

}  // namespace
}  // namespace zelk::test
