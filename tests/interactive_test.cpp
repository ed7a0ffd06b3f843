#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// The real program on a terminal, with a model of the test's own.
class Interactive : public testing::Test {
protected:
    Interactive() {
        home.write(".zelk/settings.json",
                   R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                   R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                       model.url("/v1") + R"("}}})");
    }

    std::unique_ptr<Terminal> start(std::vector<std::string> words = {}) {
        words.insert(words.begin(), std::getenv("ZELK_PROGRAM"));
        Terminal::Options options;
        options.cwd = home.path();
        options.environment = {"HOME=" + home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
        auto terminal = std::make_unique<Terminal>(std::move(words), options);
        EXPECT_TRUE(terminal->shows(" · tiny")) << terminal->screen();
        return terminal;
    }

    TempFolder home;
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(Interactive, AnswersAsksForPermissionAndGoesOnLater) {
    auto zelk = start();
    model.add({.text = "A **warm** welcome."});
    zelk->type("hello\r");
    EXPECT_TRUE(zelk->shows("A warm welcome."));

    model.add({.calls = {{"shell", R"({"command":"touch made-it"})"}}});
    model.add({.text = "It is there."});
    zelk->type("make it\r");
    EXPECT_TRUE(zelk->shows("Permission needed")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("$ touch made-it"));
    zelk->type("1");
    EXPECT_TRUE(zelk->shows("It is there.")) << zelk->screen();
    EXPECT_EQ(::access((home / "made-it").c_str(), F_OK), 0);
    zelk->type("/exit\r");
    EXPECT_EQ(zelk->wait_for_end(), 0);

    auto again = start({"--resume", "last"});
    EXPECT_TRUE(again->shows("It is there.")) << again->screen();
}

}  // namespace
}  // namespace zelk::test
