#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

// A terminal that breaks rows anew, as most do, with a program in it.
class Tmux {
public:
    Tmux(const Program& program, int columns, int rows) : program_(program) {
        std::vector<std::string> words = {
            "new", "-d", "-x", std::to_string(columns), "-y", std::to_string(rows),
            "env"};  // a single word would be a shell's
        const Command zelk = program.command({});
        words.insert(words.end(), zelk.argv.begin(), zelk.argv.end());
        run(std::move(words));
    }
    ~Tmux() { run({"kill-server"}); }
    std::string run(std::vector<std::string> words) {
        Command tmux = program_.command({}, {"LC_ALL=C.UTF-8", "TERM=xterm-256color"});
        tmux.argv = {"tmux", "-S", program_.home / "tmux", "-f", "/dev/null"};
        tmux.argv.insert(tmux.argv.end(), words.begin(), words.end());
        auto result = zelk::run(tmux, {});
        EXPECT_TRUE(result && result->end.ok()) << words[0];
        return result ? result->out : "";
    }
    std::string screen() { return run({"capture-pane", "-p"}); }
    std::string all() { return run({"capture-pane", "-p", "-S", "-"}); }

private:
    const Program& program_;
};

TEST(Scrollback, TellsEverythingOnceAfterEachNewSize) {
    constexpr int kLines = 300;
    std::string answer, shown;
    for (int i = 1; i <= kLines; ++i) {
        answer += "- line " + std::to_string(i) + ";\n";
        shown += "  • line " + std::to_string(i) + ";\n";
    }
    Program zelk;
    ModelServer model({{.text = answer}});
    use_model(zelk.home, model.url("/v1"));
    Tmux tmux(zelk, 110, 50);
    ASSERT_TRUE(until([&] { return tmux.screen().contains(" · tiny"); })) << tmux.screen();
    tmux.run({"send-keys", "count", "Enter"});
    ASSERT_TRUE(until([&] { return tmux.all().contains(shown); })) << tmux.screen();
    for (const auto& [columns, rows] :
         {std::pair{80, 24}, {187, 60}, {100, 30}, {60, 30}, {160, 50}, {40, 12}, {110, 50}}) {
        // What is still on its way to the terminal when the size changes would come again, to be sure.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        tmux.run({"resize-window", "-x", std::to_string(columns), "-y", std::to_string(rows)});
        // It is painted for that size when the line above the prompt has it.
        std::string line = "\n";
        for (int i = 0; i < columns; ++i) line += "─";
        EXPECT_TRUE(until([&] { return tmux.screen().contains(line + "\n┃"); })) << tmux.screen();
        const std::string all = tmux.all();
        EXPECT_TRUE(all.contains(shown)) << columns << "x" << rows << "\n" << all;
        EXPECT_EQ(std::ranges::count(all, ';'), kLines) << columns << "x" << rows << "\n" << all;
    }
}

}  // namespace
}  // namespace zelk::test
