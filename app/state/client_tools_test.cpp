/*
 * Checks that client calls outlive their task, are answered once and leave the map when they end.
 * A `sed` process plays the engine: it turns each answer into a message and sends it back, which
 * ends up in `heard`. Two calls wait for their stop while a third returns a picture, so the order
 * of the answers is known.
 */
#include "app/state/client_tools.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <semaphore>

#include "app/state/engine_events.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"

namespace zelk::app {
namespace {

using background::EngineConnection;
using background::EngineEvent;

class ClientCalls : public testing::Test, protected TestWindow {
protected:
    // An engine that only says again what it was answered.
    std::shared_ptr<EngineConnection> start_echo() {
        // Messages come outside the state's own thread, so they go through the door before they
        // touch `heard`. The exit goes to the window's usual handler, as for a real engine.
        auto hear = [this, door = app->backstage->door, to_window = app->backstage->events()](
                        EngineConnection& from, EngineEvent event) {
            if (event.kind == EngineEvent::Kind::exited) return to_window(from, std::move(event));
            door->push(
                [this, said = std::string(event.message.root().raw())](App&) { heard.push_back(said); });
        };
        // An answer's "result" becomes "method":"said","params", so it comes back as a message
        // that still bears its id. Without -u, sed could hold lines back in its buffer.
        auto started = EngineConnection::start(
            {.argv = {"/bin/sed", "-u", R"(s/"result"/"method":"said","params"/)"}}, hear);
        EXPECT_TRUE(started);
        return started ? *std::move(started) : nullptr;
    }
    void begin(const ThreadState& task, const ClientTool& tool, const std::string& id) {
        // The id is put in as a bare number: "1" gives {"n":1}, which wait_for_stop reads back as
        // the text 1.
        begin_client_call(*app, task, tool, id,
                          *json::Document::parse(R"({"params":{"input":{"n":)" + id + "}}}"));
    }

    std::vector<std::string> heard;
};

std::counting_semaphore begun(0);  // one for each call that waits

ClientAnswer wait_for_stop(const ClientCall& call, const Cancel& stop) {
    begun.release();
    // The limit of a minute keeps a lost stop from hanging the test: the answer then says "went
    // on" and the comparison fails.
    pollfd stopped{stop.fd(), POLLIN, 0};
    const bool came = ::poll(&stopped, 1, 60'000) == 1;
    return {.text = std::string(call.input["n"].raw()) + (came ? " stopped" : " went on"), .failed = true};
}

ClientAnswer show_picture(const ClientCall&, const Cancel&) {
    conversation::ToolImage image{.media_type = "image/png"};
    image.base64 = std::make_shared<const std::string>("AAAA");
    return {.text = "Look", .images = {image}};
}

TEST_F(ClientCalls, AreAnsweredOnceWhateverBecomesOfTheTask) {
    open();
    ASSERT_TRUE(until_ready());
    std::shared_ptr<EngineConnection> engine = start_echo();
    ASSERT_TRUE(engine);
    const uint64_t connection = engine->id();
    ThreadState& task = app->threads["task"];
    task.id = "task";
    bind_engine(*app, task, engine);
    const ClientTool waits{.run = wait_for_stop}, shows{.run = show_picture};
    begin(task, waits, "1");
    begin(task, waits, "2");
    // Once for each waiting call: both are surely inside their tools before the third begins and
    // the task closes.
    begun.acquire();
    begun.acquire();
    begin(task, shows, "3");  // behind nobody
    close_thread(*app, "task");
    ASSERT_TRUE(until([&] { return heard.size() == 1; }));
    // The content is a JSON text within a JSON string, hence the escaped quotes.
    EXPECT_EQ(heard[0], R"({"jsonrpc":"2.0","id":3,"method":"said","params":{"content":)"
                        R"("{\"text\":\"Look\",\"images\":[{\"type\":\"image\",\"mimeType\":\"image/png\",)"
                        R"(\"data\":\"AAAA\"}]}","contentType":"rich"}})");

    EngineEvent cancel{.kind = EngineEvent::Kind::notification};
    ASSERT_TRUE(cancel.message.read(R"({"method":"$/cancel_request","params":{"requestId":1}})"));
    // The cancel finds its call by connection and request id, though the task is closed by now.
    handle_engine_event(*app, connection, std::move(cancel));
    ASSERT_TRUE(until([&] { return heard.size() == 2; }));
    EXPECT_EQ(heard[1], R"({"jsonrpc":"2.0","id":1,"method":"said","params":)"
                        R"({"content":"1 stopped","isError":true}})");
    // Only call 2 is left.
    EXPECT_TRUE(until([&] { return app->backstage->client_calls.size() == 1; }));

    engine.reset();  // nobody asks any more
    EXPECT_TRUE(until([&] { return app->backstage->client_calls.empty(); }));
    // Call 2 was stopped and left the map, but its answer had nobody to go to.
    EXPECT_EQ(heard.size(), 2u);
    close();
}

}  // namespace
}  // namespace zelk::app
