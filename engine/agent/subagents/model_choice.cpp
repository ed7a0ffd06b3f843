#include "engine/agent/subagents/model_choice.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

constexpr int64_t kCatalogueMs = 2000;
constexpr size_t kMostNamed = 5;

constexpr std::string_view kList = "`zelk models ls --json`";

}  // namespace

std::variant<std::string, tools::SubagentRefusal> find_model(const RunningTurn& turn,
                                                             const std::string& wanted) {
    if (wanted == turn.session.route.model.model) return wanted;
    auto models =
        turn.model.provider->load_models(turn.model.credential, turn.cancel, Deadline::in_ms(kCatalogueMs));
    if (!models || models->empty()) {
        trace("subagent", "model {} taken as it is: there is no catalogue", wanted);
        return wanted;
    }
    if (contains(*models, wanted, &providers::ModelInfo::id)) return wanted;
    // "gpt-6" is openai/gpt-6, if nobody else has one of that name.
    const std::string low = lower_ascii(wanted);
    Texts same, close;
    for (const providers::ModelInfo& model : *models) {
        const std::string id = lower_ascii(model.id);
        if (id == low || id.ends_with("/" + low))
            same.push_back(model.id);
        else if (id.contains(low) && close.size() < kMostNamed)
            close.push_back(model.id);
    }
    if (same.size() == 1) return same.front();
    if (!same.empty())
        return tools::SubagentRefusal{
            "ambiguous_model", "model override '" + wanted +
                                   "' matches multiple catalog models: " + join(same, ", ") +
                                   ". Retry with an exact catalog model ID from " + std::string(kList) + "."};
    std::string text = "unknown model override '" + wanted + "'";
    if (close.empty())
        text += "; no catalog model names match it. Run " + std::string(kList) +
                " to list the exact IDs, or omit model to inherit the parent's model.";
    else
        text += ". Closest catalog matches: " + join(close, ", ") +
                ". Retry with an exact catalog model ID from " + std::string(kList) + ".";
    return tools::SubagentRefusal{"unknown_model", std::move(text)};
}

}  // namespace zelk::agent
