#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "base/text/cut.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

// A damaged session as each face of the real program meets it: what can be read goes on, and whoever asks for
// the rest learns which session it is, why, and what helps.
namespace zelk {
namespace {

namespace fs = std::filesystem;
using test::ModelAnswer;

class DamagedSession : public testing::Test {
protected:
    // Two turns; the first has an output that lies beside the log.
    void SetUp() override {
        use_model(zelk.home, model.url("/v1"));
        model.add({.calls = {{"shell", R"({"command":"seq 5000"})"}}});
        model.add({.text = "It is long."});
        ASSERT_EQ(zelk.run({"ask", "--full-access", "read it"}).end.value, 0);
        model.add({.text = "You are welcome."});
        ASSERT_EQ(zelk.run({"ask", "--resume", "last", "thanks"}).end.value, 0);
        for (auto& entry : fs::directory_iterator(sessions_))
            if (entry.is_directory() && !entry.path().filename().string().starts_with('.'))
                id_ = entry.path().filename();
        fs::copy(sessions_ / id_, zelk.home / "whole", fs::copy_options::recursive);
    }
    void restore() {
        fs::remove_all(sessions_ / id_);
        fs::remove(sessions_ / "index.jsonl");
        fs::copy(zelk.home / "whole", sessions_ / id_, fs::copy_options::recursive);
    }
    std::string log() const { return zelk.home.read(".zelk/sessions/v2/" + id_ + "/log.jsonl"); }
    void write_log(const std::string& text) const {
        zelk.home.write(".zelk/sessions/v2/" + id_ + "/log.jsonl", text);
    }

    std::string by_ask() const { return zelk.run({"ask", "--resume", id_, "and now?"}).err; }
    std::string by_session() const { return zelk.run({"session", id_}).err; }
    std::string by_protocol() const {
        test::AcpClient client(zelk.command({"acp"}));
        (void)client.result("initialize", R"({"protocolVersion":1})");
        return client.error("session/load", R"({"sessionId":")" + id_ + R"(","cwd":")" + zelk.home.path() +
                                                R"(","mcpServers":[]})");
    }
    std::string by_terminal() const {
        test::Terminal::Options options;
        options.cwd = zelk.home.path();
        options.environment = {"HOME=" + zelk.home.path(), "PATH=/usr/bin:/bin", "TERM=xterm-256color"};
        test::Terminal terminal({std::getenv("ZELK_PROGRAM"), "--resume", id_}, options);
        terminal.wait_for_end();
        return terminal.screen();
    }

    test::Program zelk;
    test::ModelServer model{std::vector<ModelAnswer>{}};
    const fs::path sessions_ = zelk.home / ".zelk/sessions/v2";
    std::string id_;
};

TEST_F(DamagedSession, EveryFaceSaysWhyItCantBeOpened) {
    const std::string whole = log();
    const fs::path folder = sessions_ / id_;
    struct Case {
        std::string_view what, said;
        std::function<void()> damage;
    };
    const std::string recover = "session " + id_ + " is corrupt; run `zelk session recover " + id_ + "`";
    for (const Case& c : {
             Case{"an old line", recover,
                  [&] {
                      std::string text = whole;
                      text[text.find("It is long.")] ^= 1;
                      write_log(text);
                  }},
             Case{"no log", "can't be read: log.jsonl is missing; run `zelk doctor sessions`",
                  [&] { fs::remove(folder / "log.jsonl"); }},
             Case{"a folder for a log", "can't be read safely: log.jsonl is no file",
                  [&] {
                      fs::remove(folder / "log.jsonl");
                      fs::create_directory(folder / "log.jsonl");
                  }},
             Case{"a link for its folder", "can't be read safely: its folder can't be opened (",
                  [&] {
                      fs::remove_all(folder);
                      fs::create_directory_symlink(zelk.home / "whole", folder);
                  }},
         }) {
        SCOPED_TRACE(c.what);
        restore();
        c.damage();
        for (const std::string& said : {by_ask(), by_session(), by_protocol(), by_terminal()}) {
            std::string line = said;  // a terminal breaks it
            std::erase(line, '\n');
            EXPECT_TRUE(line.contains(c.said)) << said;
        }
        if (c.said != recover) {
            const std::string rescue = zelk.run({"session", "recover", id_}).err;
            EXPECT_EQ(rescue.contains("session " + id_ + " can't be recovered safely: "),
                      c.said.contains("safely"))
                << rescue;
        }
        const std::string list = zelk.run({"sessions", "--all"}).out;
        EXPECT_TRUE(list.contains("Skipped 1 unreadable saved session; run `zelk doctor sessions`")) << list;
        const std::string doctor = zelk.run({"doctor", "sessions"}).out;
        EXPECT_TRUE(doctor.contains("warn: session " + id_)) << doctor;
        EXPECT_TRUE(model.requests().size() == 3) << "nothing was sent";
    }
}

TEST_F(DamagedSession, ALostOutputCostsThatOutput) {
    for (auto& blob : fs::directory_iterator(sessions_ / id_ / "blobs")) fs::remove(blob.path());
    const std::string doctor = zelk.run({"doctor", "sessions"}).out;
    EXPECT_TRUE(doctor.contains("opens, but 2 pictures or long texts that it shows can't be read")) << doctor;
    model.add({.text = "Still here."});
    const RunResult next = zelk.run({"ask", "--resume", "last", "go on"});
    EXPECT_EQ(next.out, "Still here.") << next.err;
    const std::string asked = model.requests().back().http.body;
    EXPECT_TRUE(asked.contains("It is long.") && asked.contains("You are welcome."));
    EXPECT_TRUE(asked.contains("could not be restored. It began:")) << asked.substr(asked.find("read it"));
}

// What is left of a session with a broken line is a session again.
TEST_F(DamagedSession, IsRescuedByTheCommandThatIsNamed) {
    std::string text = log();
    text[text.find("It is long.")] ^= 1;
    write_log(text);
    const RunResult recovered = zelk.run({"session", "recover", id_});
    ASSERT_EQ(recovered.end.value, 0) << recovered.err;
    EXPECT_TRUE(recovered.out.contains("missing: turn 1: a line of its log")) << recovered.out;
    std::string_view line = trim(recovered.out);
    const std::string copy(line.substr(line.rfind(' ') + 1));
    EXPECT_TRUE(zelk.run({"session", copy}).out.contains("You are welcome."));
    EXPECT_EQ(log(), text);
    model.add({.text = "On we go."});
    EXPECT_EQ(zelk.run({"ask", "--resume", copy, "go on"}).out, "On we go.");
}

}  // namespace
}  // namespace zelk
