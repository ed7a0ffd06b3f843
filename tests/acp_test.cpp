#include <gtest/gtest.h>

#include "base/json/writer.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/program.h"

namespace zelk {
namespace {

using test::AcpClient;
using test::ModelAnswer;
using test::ModelServer;

// The real program with a declared connection to a model of the test's own.
class Acp : public testing::Test {
protected:
    explicit Acp(std::vector<ModelAnswer> script = {}) : model(std::move(script)) {
        zelk.home.write(".zelk/settings.json",
                        R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                        R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                            model.url("/v1") + R"("}}})");
    }

    std::string prompt_params(std::string_view session, std::string_view text, std::string_view more = "") {
        return R"({"sessionId":")" + std::string(session) + R"(","prompt":[{"type":"text","text":)" +
               json::quoted(text) + "}]" + std::string(more) + "}";
    }

    test::Program zelk;
    ModelServer model;
};

TEST_F(Acp, ServesAPlainClientAPromptWithACallAndAQuestion) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session();
    client.on_request = [](const rpc::Frame& frame) {
        EXPECT_EQ(frame.method, "session/request_permission");
        EXPECT_EQ(frame.params["toolCall"]["rawInput"]["path"].text(), "new.txt");
        EXPECT_EQ(frame.params["options"].size(), 3u);
        return R"({"outcome":{"outcome":"selected","optionId":"allow_once"}})";
    };
    model.add({.calls = {{"write_file", R"({"path":"new.txt","content":"hello\n"})"}}});
    model.add({.text = "Written.", .reasoning = "That was easy."});
    std::string result = client.result("session/prompt", prompt_params(session, "write a file"));
    EXPECT_TRUE(result.starts_with(R"({"stopReason":"end_turn","usage":{"totalTokens":)")) << result;
    EXPECT_EQ(zelk.home.read("new.txt"), "hello\n");
    EXPECT_EQ(client.text("agent_message_chunk"), "Written.");
    std::string all;
    for (const std::string& update : client.updates()) all += update + "\n";
    EXPECT_TRUE(all.contains(R"("sessionUpdate":"tool_call","toolCallId":)")) << all;
    EXPECT_TRUE(all.contains(R"("type":"diff","path":")" + zelk.home.path() + R"(/new.txt")")) << all;
    EXPECT_EQ(client.leave().value, 0);
}

}  // namespace
}  // namespace zelk
