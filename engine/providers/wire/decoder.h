#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/json/json.h"
#include "base/net/event_stream.h"
#include "base/sync/cancel.h"
#include "engine/providers/provider.h"
#include "engine/providers/wire/call_ids.h"

namespace zelk::providers::wire {

inline bool is_given(json::Value value) { return value && !value.is(json::Kind::null); }

// How much of an answer is taken. A provider that sends more is broken, or means harm.
struct StreamLimits {
    size_t event_bytes, stream_bytes, text_bytes, arguments_bytes, id_bytes;
    size_t events = 100'000, calls = 128, replay_bytes = 4 << 20;
};
constexpr size_t operator""_MiB(unsigned long long count) { return count << 20; }
inline constexpr StreamLimits kResponsesLimits{1_MiB, 64_MiB, 64_MiB, 4_MiB, 1024};
inline constexpr StreamLimits kCodexLimits{32_MiB, 64_MiB, 64_MiB, 4_MiB, 1024};
inline constexpr StreamLimits kPlainLimits{1_MiB, 32_MiB, 8_MiB, 1_MiB, 256};  // Messages, Chat, Interactions

// What a stream's common failures are called in its format.
struct StreamWords {
    std::string_view malformed, invalid, incomplete, event_too_large = "EventTooLarge",
                                                     too_deep = "JsonTooDeep", too_long = "StreamTooLarge",
                                                     too_many = "TooManyEvents";
    // Of the Responses format alone:
    std::string_view over_limit = "ResourceLimitExceeded", too_many_calls = "ToolCallLimitExceeded",
                     arguments_too_large = "ToolArgumentsTooLarge";
};

// The call that an answer belongs to. What it refers to must outlive the decoder.
struct StreamCall {
    const ModelRequest& request;
    const ProviderRef& provider;
    const std::function<void(const StreamEvent&)>& sink;
    const Cancel& cancel;
    std::span<const Secret> secrets;  // never to be seen in an error's text
};

// Turns the body of a streamed answer, cut anywhere, into events as they come and one reply at the end. The
// formats fill in what an event means.
class Decoder {
public:
    virtual ~Decoder() = default;

    const ModelRequest& request() const { return call_.request; }

    bool add(std::string_view piece);  // false: the answer is complete or broken, no more is wanted
    ModelResult finish();              // once, when the body has ended or enough was read

protected:
    Decoder(const StreamCall& call, const StreamLimits& limits, const StreamWords& words)
        : call_(call), limits_(limits), words_(words), ids_(call.request), reader_(limits.event_bytes) {}

    virtual Result<void> event(json::Value event) = 0;  // any value
    virtual ModelResult reply() = 0;                    // after complete(), or at the end of the body

    void complete() { complete_ = true; }
    bool is_complete() const { return complete_; }
    std::unexpected<Error> invalid() const { return zelk::fail(words_.invalid); }

    void send(StreamEvent::Kind kind, std::string_view text = {}, std::string_view call_id = {},
              std::string_view tool_name = {}) const {
        if (call_.sink) call_.sink({.kind = kind, .text = text, .call_id = call_id, .tool_name = tool_name});
    }

    // Adds to a text that has a limit.
    static Result<void> append(std::string& text, std::string_view more, size_t limit,
                               std::string_view error_name);

    // A call as the reply carries it. `given_id` is the one it streamed under.
    ToolCall finished_call(std::string given_id, std::string_view provider_id, std::string name,
                           std::string arguments);

    const StreamCall call_;
    const StreamLimits& limits_;
    const StreamWords& words_;
    ReceivedIds ids_;
    std::string details_;  // of a failure, masked
    std::optional<ProviderErrorClass> error_class_;

private:
    Result<void> data(std::string_view data);

    EventStreamReader reader_;
    json::Document document_;  // of one event after the other, in the same memory
    size_t events_ = 0, bytes_ = 0;
    bool complete_ = false;
    std::optional<Error> failure_;
};

// The failure of an answer as the caller hands it on.
ModelFailure stream_failure(Error error);

// The model that answered, where it is not the one that was asked for: letter case and a date behind the name
// make no other model.
std::string served_model(std::string_view requested, std::string_view reported);

}  // namespace zelk::providers::wire
