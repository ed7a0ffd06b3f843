/*
 * Plays an editor that drives the program, and a model that asks for a command which a rule sends
 * to the sandbox. The program must first ask whether the project may be copied; the test says yes,
 * once through a form and once through a permission request, depending on what the editor said it
 * can do. In the end the model must have got the output of the command.
 */
#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/sandbox_platform/sandbox_platform.h"

namespace zelk::test {
namespace {

// An editor asks its person whether the project may be copied: by a form, or as it asks for leave.
TEST(RemoteEditor, AsksWhetherFilesMayBeCopied) {
    const Program zelk;
    ModelServer model{std::vector<ModelAnswer>{}};
    use_model(zelk.home, model.url("/v1"));
    const std::string settings = zelk.home.read(".zelk/settings.json");
    // Adds a member in front: substr(1) drops the opening brace, so {"a":1} becomes
    // {"experimental":{"sandbox_execution":true},"a":1}. The settings must hold a member already,
    // or a comma would stand before the closing brace.
    zelk.home.write(".zelk/settings.json",
                    R"({"experimental":{"sandbox_execution":true},)" + settings.substr(1));
    zelk.home.write(".zelk/sandbox/config.json", R"({"rules":[{"command":"make*","runner":"remote"}]})");
    // Both rounds share the home, but the project is new in each, so the question is due again.
    for (const std::string_view capabilities : {R"({"elicitation":{"form":{}}})", "{}"}) {
        const TempFolder project;
        project.write("Makefile", "all:\n\t@echo made there\n");
        const SandboxPlatform platform(project.path());
        Command command = zelk.command({"acp", "--full-access"}, platform.environment());
        command.cwd = project.path();
        AcpClient client(command);
        std::string asked;
        client.on_request = [&](const rpc::Frame& frame) -> std::string {
            asked = std::string(frame.method) + " " + std::string(frame.params.raw());
            if (frame.method == "session/request_permission")
                return R"({"outcome":{"outcome":"selected","optionId":"q0"}})";
            return R"({"action":"accept","content":{"copy":"Yes"}})";
        };
        (void)client.result(
            "initialize", R"({"protocolVersion":1,"clientCapabilities":)" + std::string(capabilities) + "}");
        const std::string opened =
            client.result("session/new", R"({"mcpServers":[],"cwd":)" + json::quoted(project.path()) + "}");
        const auto session = json::Document::parse(opened);
        // Two answers a round: the first calls the shell, the second ends the turn once the call's
        // result has gone back.
        model.add({.calls = {{"shell", R"({"action":"run","command":"make"})"}}});
        model.add({.text = "Done."});
        (void)client.result("session/prompt", R"({"sessionId":)" +
                                                  json::quoted((*session)["sessionId"].text()) +
                                                  R"(,"prompt":[{"type":"text","text":"go"}]})");
        EXPECT_TRUE(asked.contains("Copy this repository to Brantel team Our Team, project zelk-sandbox?"))
            << asked;
        EXPECT_FALSE(asked.contains("MCP")) << asked;
        const std::string read = model.requests().back().results.back();
        EXPECT_TRUE(read.contains("made there")) << read;
    }
}

}  // namespace
}  // namespace zelk::test
