/*
 * Turns the model name asked for into one from the provider's catalogue, or into a refusal whose
 * text tells the asking agent how to go on. The parent's own model passes without a lookup.
 */
#include "engine/agent/subagents/model_choice.h"

#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/providers/model_names.h"

namespace zelk::agent {
namespace {

constexpr int64_t kCatalogueMs = 2000;
constexpr std::string_view kList = "`zelk models ls --json`";

}  // namespace

std::variant<std::string, tools::SubagentRefusal> find_model(const RunningTurn& turn,
                                                             const std::string& wanted) {
    if (wanted == turn.session.route.model.model) return wanted;
    auto models =
        turn.model.provider->load_models(turn.model.credential, turn.cancel, Deadline::in_ms(kCatalogueMs));
    // A catalogue that can't be loaded in time, or is empty, is no reason to refuse: the name goes
    // on unchecked.
    if (!models || models->empty()) {
        trace("subagent", "model {} taken as it is: there is no catalogue", wanted);
        return wanted;
    }
    Texts ids;
    for (const providers::ModelInfo& model : *models) ids.push_back(model.id);
    const providers::ModelMatch match = providers::match_model(ids, wanted);
    // A match is looked for first, then ambiguity. What is left is unknown, and the close names,
    // if there are some, go into the text.
    if (!match.found.empty()) return match.found;
    if (match.ambiguous)
        return tools::SubagentRefusal{
            "ambiguous_model", "model override '" + wanted +
                                   "' matches multiple catalog models: " + join(match.close, ", ") +
                                   ". Retry with an exact catalog model ID from " + std::string(kList) + "."};
    std::string text = "unknown model override '" + wanted + "'";
    if (match.close.empty())
        text += "; no catalog model names match it. Run " + std::string(kList) +
                " to list the exact IDs, or omit model to inherit the parent's model.";
    else
        text += ". Closest catalog matches: " + join(match.close, ", ") +
                ". Retry with an exact catalog model ID from " + std::string(kList) + ".";
    return tools::SubagentRefusal{"unknown_model", std::move(text)};
}

}  // namespace zelk::agent
