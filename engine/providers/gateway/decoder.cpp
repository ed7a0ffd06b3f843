/*
 * Turns the gateway's event stream into a ModelReply, sending text, reasoning and tool events to
 * the sink on the way. The base class hands each JSON event to event(), which gathers text itself
 * and leaves tool calls to ToolStream, the record of parts to AnswerParts and errors to
 * StreamErrors. A finish event fills in the stop reason, usage and routing. reply() then weighs
 * that stop against the errors seen, and moves the gathered state out, so it is good for one call.
 */
#include "engine/providers/gateway/decoder.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/providers/gateway/answer_parts.h"
#include "engine/providers/gateway/stream_errors.h"
#include "engine/providers/gateway/tool_stream.h"

namespace zelk::providers {
namespace {

using Kind = StreamEvent::Kind;
using Stop = ModelReply::Stop;
using Failure = ModelReply::Failure;

// Providers behind the gateway send whole images and documents in one event; beyond these sums something is
// wrong with the stream.
using wire::operator""_MiB;
constexpr wire::StreamLimits kGatewayLimits{.event_bytes = 32_MiB,
                                            .stream_bytes = 256_MiB,
                                            .text_bytes = 64_MiB,
                                            .arguments_bytes = 32_MiB,
                                            .id_bytes = 256,
                                            .events = 2'000'000,
                                            .calls = 1024};
// too_deep and invalid share a name, so a caller can't tell the two apart.
constexpr wire::StreamWords kWords{.malformed = "MalformedGatewaySseEvent",
                                   .invalid = "InvalidGatewaySseEvent",
                                   .incomplete = "IncompleteStream",
                                   .event_too_large = "GatewaySseEventTooLarge",
                                   .too_deep = "InvalidGatewaySseEvent"};

// "gen_" and 26 digits or capitals, without I, L, O and U. Anything else is not taken as the
// response's id.
bool is_generation_id(std::string_view id) {
    return id.size() == 30 && id.starts_with("gen_") && std::ranges::all_of(id.substr(4), [](char c) {
               return (c >= '0' && c <= '9') ||
                      (c >= 'A' && c <= 'Z' && !std::string_view("ILOU").contains(c));
           });
}

// Brings two spellings to one: "default" becomes "standard" and "fast" becomes "priority". An
// unknown tier gives an empty word. The results are literals, so they don't depend on the event's
// memory.
std::string_view tier_word(std::string_view tier) {
    if (tier == "default") return "standard";
    if (tier == "fast") return "priority";
    for (std::string_view known : {"standard", "priority", "flex", "ultrafast"})
        if (tier == known) return known;
    return {};
}

// The final provider goes first, the resolved one stands in when it is absent. A name over 128
// bytes, or with a space, control or non-ASCII character, comes back empty.
std::string_view serving_provider(json::Value routing) {
    json::Value provider = routing["finalProvider"];
    if (!provider) provider = routing["resolvedProvider"];
    bool plain = provider.text().size() <= 128 &&
                 std::ranges::all_of(provider.text(), [](char c) { return c >= '!' && c <= '~'; });
    return plain ? provider.text() : std::string_view();
}

// An unknown word gives nothing, and read_finish then treats the end as unreadable.
std::optional<Stop> stop_of(std::string_view unified) {
    if (unified == "stop") return Stop::stop;
    if (unified == "length") return Stop::length;
    if (unified == "content-filter") return Stop::content_filter;
    if (unified == "tool-calls") return Stop::tool_calls;
    if (unified == "error") return Stop::provider_error;
    if (unified == "other") return Stop::other;
    return {};
}

// Texts that are items of their own at the provider stand apart in the answer.
bool is_item(json::Value metadata) {
    for (json::Member member : metadata.members())
        if (member.key != "gateway" &&
            (!member.value["itemId"].text().empty() || !member.value["phase"].text().empty()))
            return true;
    return false;
}

// The tool that the gateway runs itself in this request. Only requests that have to call one, and offer none
// of ours, have such a tool; in a text its quotes would be escaped.
std::string_view provider_tool_of(const ModelRequest& request) {
    if (!request.tools.empty() || request.tool_choice != ModelRequest::ToolChoice::required) return {};
    constexpr std::string_view kStart = R"({"type":"provider","id":"gateway.)";
    // With {"type":"provider","id":"gateway.search", in the body the result is "search". It is a
    // view into request.body and lives no longer than that.
    const size_t at = request.body.rfind(kStart);
    if (at == request.body.npos) return {};
    const std::string_view name = std::string_view(request.body).substr(at + kStart.size());
    return name.substr(0, name.find('"'));
}

class GatewayDecoder final : public wire::Decoder {
public:
    explicit GatewayDecoder(const wire::StreamCall& call)
        : Decoder(call, kGatewayLimits, kWords),
          tools_(ids_, call.sink, provider_tool_of(call.request)),
          errors_(call.secrets) {}

private:
    Result<void> event(json::Value event) override {
        std::string_view type = event["type"].text();
        std::string_view generation = event["providerMetadata"]["gateway"]["generationId"].text();
        // The first well-formed id stays. It is read before the check for a type, so an event
        // without a type can still supply it.
        if (response_id_.empty() && is_generation_id(generation)) response_id_ = generation;
        if (type.empty()) return {};

        bool is_tool = type == "tool-call" || type.starts_with("tool-input-");
        std::optional<std::string> call_id;
        // identify may give the call another id than the event has. It has to run first, because
        // both the record of parts and the tool events below use the id it returns.
        if (is_tool) call_id = tools_.identify(type, event);
        bool separated = TRY(separate(type, event));
        std::string_view ref = !is_tool ? event["id"].text() : call_id ? std::string_view(*call_id) : "";
        // The size of text_ is the offset at which this piece starts. So the call must come after
        // separate, which may add the empty line, and before the delta is appended.
        TRY(parts_.take(type, event, ref, text_.size(), separated));

        std::string_view delta = event["delta"].text();
        if (type == "text-delta") {
            if (delta.empty()) return {};
            // The append checks the limit first, so text beyond it fails the stream without
            // reaching the sink.
            TRY(append(text_, delta, limits_.text_bytes, "StreamTooLarge"));
            send(Kind::text_delta, delta);
        } else if (type == "reasoning-start") {
            send(Kind::reasoning_started);
        } else if (type == "reasoning-delta") {
            if (!delta.empty()) send(Kind::reasoning_delta, delta);
        } else if (is_tool || type == "tool-result") {
            return tools_.take(type, event, call_id);
        } else if (type == "response-metadata") {
            std::string_view model = event["modelId"].text();
            if (model_.empty() && model.size() <= 1024) model_ = model;
        } else if (type == "error") {
            errors_.add_event(event);
        } else if (type == "finish") {
            read_finish(event);
        }
        return {};
    }

    // Whether an empty line now stands between two items.
    Result<bool> separate(std::string_view type, json::Value event) {
        if (type == "text-start") {
            // Only notes what the new part is; the empty line waits for its first text, so a part
            // that stays empty leaves no gap.
            item_ = is_item(event["providerMetadata"]);
            fresh_ = true;
        }
        // The exchange stands last on purpose: an empty delta must not use up fresh_.
        if (type != "text-delta" || event["delta"].text().empty() || !std::exchange(fresh_, false))
            return false;
        // Both the part before, as far as it had text, and this one must be items. "first" and
        // "second" as two items give "first\n\nsecond"; if either is no item, they join directly.
        bool apart = item_ && after_item_;
        after_item_ = item_;
        if (apart) {
            // The empty line goes into text_ as well as to the sink, so both hold the same text
            // and later offsets count its two bytes.
            TRY(append(text_, "\n\n", limits_.text_bytes, "StreamTooLarge"));
            send(Kind::text_delta, "\n\n");
        }
        return apart;
    }

    void read_finish(json::Value event) {
        // Stands before the early return below, so it also runs for a finish whose reason can't be
        // read.
        complete();
        timed_out_ = reports_stream_timeout(event);
        json::Value reason = event["finishReason"];
        stop_ = stop_of(reason["unified"].text());
        if (!stop_) {
            trace("gateway", "the answer's end can't be read");
            // Usage, provider and tier stay unset in this case, and reply() sees no stop.
            return;
        }
        if (stop_ == Stop::provider_error) errors_.describe(event);
        reason_ = reason["raw"].text().substr(0, 48);
        // A count that is not an unsigned number, such as -1, stays unset and doesn't become 0.
        json::Value input = event["usage"]["inputTokens"], output = event["usage"]["outputTokens"];
        usage_ = {.input = input["total"].unsigned_(),
                  .output = output["total"].unsigned_(),
                  .cache_read = input["cacheRead"].unsigned_(),
                  .cache_write = input["cacheWrite"].unsigned_(),
                  .reasoning = output["reasoning"].unsigned_()};
        json::Value metadata = event["providerMetadata"];
        served_by_ = serving_provider(metadata["gateway"]["routing"]);
        // The tier is also looked up under provider_metadata, but only when providerMetadata is
        // absent altogether.
        service_tier_ =
            tier_word((metadata ? metadata : event["provider_metadata"])["gateway"]["serviceTier"].text());
    }

    ModelResult reply() override {
        ModelReply reply{.response_id = std::move(response_id_),
                         .served_by = std::move(served_by_),
                         .served_model = wire::served_model(call_.request.model, model_),
                         .service_tier = std::move(service_tier_),
                         .usage = usage_,
                         .stop_reason = outcome(),
                         .stop_reason_text = reason_,
                         .error_text = errors_.detail(),
                         .result_defect = tools_.defect()};
        reply.failure = failure(reply.stop_reason);
        // The calls are taken out after the defect has been read above and before replay, which
        // needs them for its record.
        reply.message.tool_calls = tools_.take_calls();
        if (stop_) {
            auto record = replay(reply.message.tool_calls);
            // A whole answer whose parts can't be recorded fails as a whole; its text is not
            // returned without the record.
            if (!record) return std::unexpected(wire::stream_failure(std::move(record).error()));
            reply.message.replay = *std::move(record);
        }
        // Moved only now, since replay still needs the size of text_.
        reply.message.text = std::move(text_);
        trace("gateway", "the answer ended: {}", reason_.empty() ? "(none)" : reason_);
        return reply;
    }

    Result<std::optional<ProviderReplay>> replay(const std::vector<ToolCall>& calls) const {
        // An answer counts as whole after stop, tool-calls, or other with the raw reason
        // "compaction". One cut by length gets a record if its parts allow it; the remaining stops
        // get none.
        bool whole = stop_ == Stop::stop || stop_ == Stop::tool_calls ||
                     (stop_ == Stop::other && reason_ == "compaction");
        if (!whole && stop_ != Stop::length) return std::nullopt;
        auto record = parts_.record(text_.size(), calls);
        if (!record && !whole) return std::nullopt;  // cut off amid a part
        if (!record) return std::unexpected(std::move(record).error());
        if (!*record) return std::nullopt;
        return ProviderReplay{call_.provider, call_.request.model, **std::move(record)};
    }

    // A stop that the stream named stands, whatever errors came before it, except that a provider
    // error caused by a content filter becomes content_filter. Without a stop the worst error
    // supplies one; an uncoded error or a stream timeout supplies none.
    std::optional<Stop> outcome() const {
        using Class = StreamErrors::Class;
        if (!errors_.seen()) return stop_;
        if (stop_)
            return stop_ == Stop::provider_error && errors_.worst() == Class::content_filter
                       ? Stop::content_filter
                       : stop_;
        switch (errors_.worst()) {
            case Class::transient:
            case Class::rate_limited:
            case Class::non_retryable: return Stop::provider_error;
            case Class::content_filter: return Stop::content_filter;
            case Class::uncoded:
            case Class::stream_timeout: break;
        }
        return {};
    }

    // Reads the final outcome, not stop_, so reply() has to settle that first. A content filter is
    // no failure, and a timeout among the errors is one even if the answer has a proper stop.
    Failure failure(std::optional<Stop> outcome) const {
        using Class = StreamErrors::Class;
        if (outcome == Stop::content_filter) return Failure::none;
        Failure timeout = timed_out_ ? Failure::stream_timeout : Failure::none;
        bool answered = outcome && outcome != Stop::provider_error;
        if (errors_.seen() && errors_.worst() == Class::stream_timeout) return Failure::stream_timeout;
        if (answered) return timeout;
        // From here on the outcome is either a provider error or missing. With no error event to
        // explain it, a provider error becomes response_failed.
        if (!errors_.seen()) return timed_out_ ? timeout : outcome ? Failure::response_failed : Failure::none;
        switch (errors_.worst()) {
            case Class::uncoded:
                // An uncoded error is a failure only when the finish event reported an error too;
                // alone it leaves both outcome and failure empty.
                return timed_out_ ? timeout : outcome ? Failure::provider_error : Failure::none;
            case Class::rate_limited: return Failure::rate_limited;
            case Class::non_retryable: return Failure::non_retryable;
            case Class::content_filter: return Failure::none;
            // Transient errors land here: the stop is a provider error, but no failure is named
            // unless the stream timed out.
            default: return timeout;
        }
    }

    ToolStream tools_;
    AnswerParts parts_;
    StreamErrors errors_;
    std::string text_, response_id_, model_, served_by_, service_tier_, reason_;
    UsageRecord usage_;
    // Empty until a finish event with a known reason arrives; then reply() also builds the replay
    // record.
    std::optional<Stop> stop_;
    bool timed_out_ = false;
    bool item_ = false, after_item_ = false, fresh_ = false;  // of the text part that streams
};

}  // namespace

std::unique_ptr<wire::Decoder> make_gateway_decoder(const wire::StreamCall& call) {
    return std::make_unique<GatewayDecoder>(call);
}

}  // namespace zelk::providers
