/*
 * Runs small shell scripts in the place of an engine and checks how a connection sorts what they
 * write: answers go to the waiting ask, news and requests go to the event callback, and the exit
 * comes last with its reason. A script that answers first reads a line, so its output follows the
 * request in a known order. The callback runs on the connection's own thread, so the collected
 * text is shared under a mutex and compared after the exit event.
 */
#include "background/engine/connection.h"

#include <gtest/gtest.h>

#include <condition_variable>

#include "base/sync/deadline.h"

namespace zelk::background {
namespace {

// An engine that answers by a script: `said` gets what it says unasked, in short.
class Engine {
public:
    // The callback may run before `connection` is assigned below, so it touches the guarded fields
    // alone.
    explicit Engine(const std::string& script) {
        auto started = EngineConnection::start(
            {.argv = {"sh", "-c", script}}, [this](EngineConnection&, EngineEvent event) {
                std::lock_guard lock(mutex_);
                if (event.kind == EngineEvent::Kind::exited)
                    said_ += "exited:" + event.reason;
                else
                    said_ += std::string(event.message["method"].text()) +
                             (event.kind == EngineEvent::Kind::request ? "?" : "!");
                ended_ = event.kind == EngineEvent::Kind::exited;
                changed_.notify_all();
            });
        connection = *std::move(started);
    }
    std::string all_it_said() {
        std::unique_lock lock(mutex_);
        // Bounded, so that an engine that hangs makes the comparison fail instead of blocking the
        // tests.
        changed_.wait_for(lock, std::chrono::seconds(60), [&] { return ended_; });
        return said_;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::string said_;
    bool ended_ = false;

public:
    // Declared last and so destroyed first: its thread may still call back while it ends, and
    // needs the mutex and the text above.
    std::unique_ptr<EngineConnection> connection;
};

TEST(EngineConnection, TellsAnswersFromNews) {
    // The empty line, the array, the broken JSON and the answer whose id is the string "1" must
    // neither settle request 1 nor show up as events.
    Engine engine(R"(
        read line; echo; echo '[1]'; echo '{broken'; echo '{"id":"1","result":0}'
        echo '{"jsonrpc":"2.0","method":"session/update","params":{}}'
        echo '{"id":7,"method":"session/request_permission"}'
        echo '{"id":1,"error":{"code":-1,"message":"Session is not active"}}'
        read line; echo '{"id":2,"error":null,"result":{"line":'"$line"'}}'
        read line; echo "$line" >&2)");
    auto refused = engine.connection->ask("first", "{}");
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().text, "Session is not active");
    auto reply = engine.connection->ask("second", R"({"a":1})");
    ASSERT_TRUE(reply);
    // The script puts the line it read into its result unchanged, so this compares the request as
    // it was sent. A null "error" beside a result counts as success.
    EXPECT_EQ((*reply)["result"]["line"].raw(),
              R"({"jsonrpc":"2.0","id":2,"method":"second","params":{"a":1}})");
    engine.connection->refuse("7");
    EXPECT_EQ(engine.all_it_said(),
              R"(session/update!session/request_permission?exited:{"jsonrpc":"2.0","id":7,"error":)"
              R"({"code":-32601,"message":"Method not found"}})");
}

TEST(EngineConnection, LeavesNobodyWaitingWhenTheEngineDies) {
    // The last line on standard error is blank, and the reason is still the one before it. Having
    // sent a notification first, this engine counts as disconnected and not as one that couldn't
    // start.
    Engine engine(
        R"(read line; echo '{"method":"session/update"}'; echo 'out of memory' >&2; echo ' ' >&2; exit 3)");
    auto reply = engine.connection->ask("session/prompt", "{}");
    ASSERT_FALSE(reply);
    EXPECT_EQ(reply.error().text, "Session disconnected. Send again to reconnect.");
    EXPECT_EQ(engine.all_it_said(), "session/update!exited:out of memory");
    EXPECT_FALSE(engine.connection->alive());
    EXPECT_FALSE(engine.connection->ask("again", "{}"));

    Engine never(R"(read line; echo "zelk: ZELK_HOME can't be your home folder" >&2; exit 1)");
    EXPECT_EQ(never.connection->ask("initialize", "{}").error().text,
              "Couldn't start a session: zelk: ZELK_HOME can't be your home folder");
}

// The script ignores TERM and doesn't read its input, so neither a closed input nor a polite
// signal ends it.
TEST(EngineConnection, EndsAnEngineThatDoesNotWantTo) {
    const int64_t start = monotonic_ms();
    { Engine engine("trap '' TERM; while true; do sleep 1; done"); }
    EXPECT_LT(monotonic_ms() - start, 60'000);
}

}  // namespace
}  // namespace zelk::background
