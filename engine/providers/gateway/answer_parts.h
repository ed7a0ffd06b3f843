#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// Some providers want parts of an answer back exactly as they sent them: reasoning with its signature, the
// ids of texts and calls. This keeps the parts in their order while an answer streams.
class AnswerParts {
public:
    // One event. `ref` is the part's id as it is known here, `text_bytes` the length of the
    // answer's text before the event, `separated` whether an empty line was just put into
    // it. InvalidProviderState, ProviderStateTooLarge.
    Result<void> take(std::string_view type, json::Value event, std::string_view ref, size_t text_bytes,
                      bool separated);

    // The record that goes back with later requests; nothing when no provider asked for one.
    Result<std::optional<std::string>> record(size_t text_bytes, const std::vector<ToolCall>& calls) const;

private:
    enum class Kind { text, reasoning, call, custom };
    struct Part {
        Kind kind{};
        std::string ref, text, options;  // text: of reasoning; options: JSON, empty when there are none
        size_t offset{}, length{};       // of a text, in the answer's
        bool from_provider{}, ended{};   // from_provider: it carries more than the gateway's own notes
    };

    Result<Part*> part_of(Kind kind, std::string_view type, std::string_view ref, size_t text_bytes);
    Result<void> delta(Part& part, json::Value delta, size_t text_bytes, bool separated);
    Result<void> options(Part& part, json::Value metadata);
    Result<void> spend(size_t bytes);

    std::vector<Part> parts_;
    size_t spent_ = 0;
    bool wanted_ = false;
};

}  // namespace zelk::providers
