/*
 * Keeps a session's knowledge of its model's window up to date and measures the next request
 * against it. account_for_request combines the body's size, the last count and the window. After
 * the provider has answered, learn_count stores its count; after it has refused, learn_refusal
 * stores the size that was too long. Both write to the session's context memory under the model's
 * key, where the next accounting finds them.
 */
#include "engine/agent/context/window_accounting.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/request_size.h"
#include "engine/conversation/usage.h"

namespace zelk::agent {
namespace {

// A token has some bytes: what a provider counts beyond these bounds says nothing about the request.
constexpr uint64_t kMostBytesPerToken = 64;

int percent_of(const RunningTurn& turn) {
    return turn.session.settings->now()->settings.auto_compact_percent;
}

std::string shown(std::optional<uint64_t> number) { return number ? std::to_string(*number) : "null"; }

}  // namespace

WindowBudget window_of(const RunningTurn& turn) {
    const auto& refused = context_memory(turn.session).refused_windows;
    const auto learned = refused.find(model_key(turn.session.route.model));
    WindowBudget window = window_budget(turn.model.info, percent_of(turn));
    if (learned == refused.end()) return window;
    // Nine tenths of the refused size leave a margin: refused at 100'000, usable is at most
    // 90'000. Where the model's window is unknown, UINT64_MAX lets the refusal alone set the
    // limit.
    window.usable = std::min(window.usable.value_or(UINT64_MAX), learned->second / 10 * 9);
    const auto percent = static_cast<uint64_t>(std::clamp(percent_of(turn), 10, 80));
    // Taken anew from the smaller usable, as the old threshold could lie above it. With 90'000
    // usable at 50 percent it is 45'000, unless the old one was lower still.
    window.compact_at = std::min(window.compact_at.value_or(UINT64_MAX), *window.usable * percent / 100);
    return window;
}

// Decides whether measure_request parses the body or counts it all as text, so a kind of message
// that can carry images has to be looked at here too.
bool has_images(const providers::ModelRequest& request) {
    return std::ranges::any_of(request.messages, [](const ModelMessage& message) {
        const auto* user = std::get_if<UserMessage>(&message);
        const auto* result = std::get_if<ToolResult>(&message);
        return (user && !user->content.images.empty()) || (result && !result->images.empty());
    });
}

Result<WindowAccounting> account_for_request(const RunningTurn& turn) {
    const providers::ModelRequest& request = turn.draft.request;
    const CountedRequest& counted = context_memory(turn.session).counted;
    WindowAccounting accounting{.window = window_of(turn),
                                .size = TRY(measure_request(request.body, has_images(request)))};
    // The model is compared here because calibrated_tokens checks the images and bytes but knows
    // nothing of models.
    accounting.calibrated =
        counted.model == model_key(turn.session.route.model) && applies_to(counted.size, accounting.size);
    accounting.tokens =
        accounting.calibrated ? calibrated_tokens(accounting.size, counted.size) : accounting.size.tokens;
    // These are plain estimates even when tokens is calibrated, so the two needn't add up exactly.
    for (const SystemMessage& message : request.system)
        accounting.always_there += estimate_tokens(message.text);
    for (const ToolDefinition& tool : request.tools)
        accounting.always_there += estimate_tokens(tool.description) + estimate_tokens(tool.parameters);
    return accounting;
}

void learn_count(const RunningTurn& turn, const RequestSize& size, const UsageRecord& usage) {
    // Images that were sent but not found in the body leave the digest unset; such a count would
    // later pass for one of text alone.
    if (!usage.input || size.bytes == 0 || (has_images(turn.draft.request) && !size.images)) return;
    // Some leave out what came from their cache.
    const uint64_t cached =
        conversation::saturating_sum(usage.cache_read.value_or(0), usage.cache_write.value_or(0));
    // Four bytes per token decide which reading is likelier. For 40'000 bytes the guess is 10'000:
    // input 2'000 with 8'500 cached is taken as 10'500, while input 10'500 with 8'500 cached stays
    // 10'500. A tie goes to the input alone.
    const uint64_t guess = size.bytes / 4, all = conversation::saturating_sum(*usage.input, cached);
    auto off_by = [&](uint64_t count) { return count > guess ? count - guess : guess - count; };
    const uint64_t count = off_by(all) < off_by(*usage.input) ? all : *usage.input;
    // With images the lower bound doesn't hold, because their data takes many bytes for few
    // tokens.
    if (count > size.bytes || (!size.images && count < size.bytes / kMostBytesPerToken)) return;
    // One count is kept, whatever the model: after a change of model the old one no longer
    // applies, and the next count replaces it.
    context_memory(turn.session).counted = {model_key(turn.session.route.model), {size, count}};
}

void learn_refusal(const RunningTurn& turn, const WindowAccounting& accounting) {
    // Only a counted size tells something about the window; a mere estimate may be what is wrong.
    if (!accounting.calibrated || accounting.tokens == 0 || !accounting.fits()) return;
    context_memory(turn.session).refused_windows[model_key(turn.session.route.model)] = accounting.tokens;
}

// The prior count is read from the context memory at the time of the call, so call it before
// learn_count replaces the count that this accounting was based on.
std::string accounting_line(const RunningTurn& turn, const WindowAccounting& accounting, bool compacts,
                            bool overflow) {
    const RequestSize& size = accounting.size;
    const Calibration& counted = context_memory(turn.session).counted.size;
    return fmt::format(
        "decision={} overflow={} request_bytes={} estimated_tokens={} text_tokens={} has_images={} "
        "image_baseline={} prior_input_tokens={} usable_tokens={} compact_at_tokens={} compact_at_percent={} "
        "max_output_tokens={}",
        compacts ? "compact" : "no_op", overflow, size.bytes, accounting.tokens, size.tokens,
        size.images.has_value(), size.images && accounting.calibrated,
        accounting.calibrated ? std::to_string(counted.counted_tokens) : "null",
        shown(accounting.window.usable), shown(accounting.window.compact_at), percent_of(turn),
        shown(turn.draft.request.max_output_tokens));
}

}  // namespace zelk::agent
