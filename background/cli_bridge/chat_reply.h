#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "background/cli_bridge/cli_events.h"
#include "base/net/http_server.h"

namespace zelk::background {

// The bodies of refusals: {"error":{"message":…,"type":"cli_error","code":…}}.
std::string error_body(std::string_view code, std::string_view message);
void write_json_response(http::Responder& out, int status, std::string_view json);

// Answers one request for a chat completion while the program works: piece by piece where that is wanted,
// else whole at the end. What returns bool says false once the client is gone.
class ChatReply {
public:
    ChatReply(http::Responder& out, std::string model, bool stream, bool include_usage);

    bool write(const ReplyPiece& piece);  // content and reasoning; others say nothing to the client
    bool finish(const std::optional<TokenUsage>& usage);
    void fail(const CliFailure& failure);

    // Tells who waits for a stream that somebody is still there, when that is due. Never else.
    bool keep_alive();
    Deadline next_keep_alive() const;

    http::Responder& client() { return out_; }

private:
    bool begin();
    bool send_event(std::string_view json);
    bool write_delta(std::string_view member, std::string_view text);
    bool write_chunk(std::string_view choices, const std::optional<TokenUsage>& usage = {});
    std::string opening(std::string_view object) const;

    http::Responder& out_;
    const std::string id_, model_;
    const int64_t created_s_;
    const bool stream_, include_usage_;
    bool head_sent_ = false;
    Deadline::Clock::time_point last_write_ = Deadline::Clock::now();
    std::string text_;  // of an answer that goes out whole
};

}  // namespace zelk::background
