/*
 * Runs one short command through the session's "cmd" request and collects its standard output in
 * memory. A CommandStream reads the answer as it arrives, and the flags set on the way decide
 * afterwards between a result and a refusal. A non-zero exit code is still a result, for the
 * caller to judge.
 */
#include "engine/tools/remote/platform/helper_command.h"

#include <optional>

#include "base/json/writer.h"
#include "engine/tools/remote/platform/command_stream.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostOutput = 4096;

}  // namespace

Step<HelperEnd> run_helper(SandboxApi& api, const std::string& session, const HelperCommand& command) {
    const auto path = api.session_path(command.step, session, "cmd");
    if (!path) return std::unexpected(path.error());
    std::string body;
    json::Writer out(body);
    out.begin_object().member("command", command.words.front()).key("args").begin_array();
    for (size_t i = 1; i < command.words.size(); ++i) out.value(command.words[i]);
    out.end_array().key("env").begin_object().end_object().member("wait", true).member("logs", true);
    if (command.sudo) out.member("sudo", true);
    out.end_object();

    HelperEnd end;
    std::optional<int64_t> exit_code;
    bool too_large = false, well_formed = true;
    CommandStream stream([&](const CommandNews& news) {
        if (news.kind == CommandNews::Kind::ended) exit_code = news.exit_code;
        if (news.kind != CommandNews::Kind::output || news.to_stderr) return;
        // Exactly 4096 bytes still pass: 4000 and then 96 fit, 4000 and then 97 do not.
        too_large |= end.output.size() + news.data.size() > kMostOutput;
        if (!too_large) end.output += news.data;
    });
    // Starts at 200 so that a request that fails before any head arrives is told by its own error
    // further down.
    int status = 200;
    const http::BodySink sink{
        .head = [&](const http::Response& head) { return (status = head.status) == 200; },
        .data =
            [&](std::string_view piece) {
                well_formed = stream.add(piece);
                return well_formed && !too_large;
            }};
    http::Request request = api.request("POST", *path);
    request.body = body;
    const auto answer = api.send(command.step, request, api.stop(), &sink);
    if (status != 200) return refuse(command.step, std::string("the command was refused"), status);
    // A cut connection may leave half a line, so finish() is asked only of an answer that came
    // whole.
    if (!well_formed || (answer && !stream.finish()))
        return refuse(command.step, std::string("the command output is malformed"));
    // Comes before the transport error, since the sink itself breaks off the transfer when there
    // is too much.
    if (too_large) return refuse(command.step, std::string("the command output is too large"));
    if (!answer) return refuse(command.step, answer.error().error);
    if (!exit_code) return refuse(command.step, std::string("the command did not finish"));
    end.exit_code = *exit_code;
    return end;
}

}  // namespace zelk::tools::remote
