#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/providers/provider.h"
#include "engine/providers/wire/call_ids.h"

namespace zelk::providers {

// Puts together the tool calls of a gateway's answer: their input comes in pieces, then whole, and the
// results of tools that the provider runs itself come after it. What doesn't fit together never ends the
// stream: the first such thing is told with the answer.
class ToolStream {
public:
    using Sink = std::function<void(const StreamEvent&)>;
    // `provider_tool`: the one that the gateway runs itself in this request, if any. Not all of its events
    // say so.
    ToolStream(wire::ReceivedIds& ids, const Sink& sink, std::string_view provider_tool)
        : ids_(ids), sink_(sink), provider_tool_(provider_tool) {}

    // The id by which the call of a tool event is known here. Nothing for an id that is no text.
    std::optional<std::string> identify(std::string_view type, json::Value event);

    // One event; `id` comes from identify(). ArgumentsTooLarge, TooManyTools.
    Result<void> take(std::string_view type, json::Value event, const std::optional<std::string>& id);

    std::vector<ToolCall> take_calls();
    std::optional<ProviderResultDefect> defect() const { return defect_; }

private:
    struct Alias {
        std::string received, given;
        bool closed{};
    };
    struct Input {
        std::string id, tool_name, text;
        enum class State { open, ended, taken } state{};
        bool announced{};
    };

    Alias* newest_alias(std::string_view received, bool open_only);
    Input* find_input(std::string_view id);
    Input* open_input(std::string_view id, std::string_view anomaly);
    Input* input_with_arguments(const ToolCall& call);
    void start(json::Value event, std::string_view id);
    Result<void> delta(json::Value event, std::string_view id);
    void call(json::Value event, const std::optional<std::string>& id);
    void result(json::Value event);
    void set_arguments(ToolCall& call, std::string_view text);
    bool runs_at_provider(json::Value event, std::string_view tool_name) const;
    void send(const StreamEvent& event) const {
        if (sink_) sink_(event);
    }
    void note(ProviderResultDefect defect) {
        if (!defect_) defect_ = defect;
    }

    wire::ReceivedIds& ids_;
    const Sink& sink_;
    const std::string provider_tool_;
    std::vector<Alias> aliases_;
    std::vector<Input> inputs_;
    std::vector<ToolCall> calls_;
    std::vector<bool> final_;  // by call: has its last result
    json::Document parsed_;
    std::optional<ProviderResultDefect> defect_;
};

}  // namespace zelk::providers
