/*
 * Writes the notice for one model call: a text on who answered, how long it took and what it used,
 * or on why it failed, and a tone to go with it. Failures have a text of their own, with the
 * details on a second line. model_call_notice() first fills in from the later calls whether a
 * failed one was tried again, because both the text and the tone depend on that.
 */
#include "engine/tui/transcript/model_calls.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>

#include "base/error_words.h"
#include "base/text/utf8.h"
#include "engine/providers/account/usage_words.h"

namespace zelk::tui {
namespace {

using Outcome = ModelCallRecord::Outcome;

std::string elapsed(uint64_t ms) {
    // Everything is cut, not rounded: 59,999 ms gives "59.9 s" and 3,725,000 ms gives "1h 2m".
    const uint64_t seconds = ms / 1000, minutes = seconds / 60;
    if (minutes == 0) return fmt::format("{}.{} s", seconds, ms % 1000 / 100);
    if (minutes < 60) return fmt::format("{}m {}s", minutes, seconds % 60);
    return fmt::format("{}h {}m", minutes / 60, minutes % 60);
}

std::string failure_text(const ModelCallRecord& call, std::string_view model) {
    const std::string why = call.failure.empty() ? "request failed" : error_notice(call.failure);
    // A retry's cause takes the first line; the call's own failure then moves to the second, so
    // neither is lost.
    const bool has_cause = call.next_try && !call.retry_cause.empty();
    std::string text = has_cause ? std::string(utf8_prefix(call.retry_cause, 256)) : why;
    if (call.next_try) text += fmt::format(" · retrying (try {})", *call.next_try);
    text += fmt::format("\n{} · {}", call.provider, model);
    if (!call.served_by.empty()) text += " via " + call.served_by;
    if (has_cause) text += " · " + why;
    if (call.retry_after_s) text += fmt::format(" · server asked to wait {} s", *call.retry_after_s);
    if (!call.generation_id.empty()) text += " · " + call.generation_id;
    return text;
}

// Who answered, how long that took and what it cost: "gpt-5.6 via acme · 3.2 s · in 12,040 · out 310".
std::string model_call_text(const ModelCallRecord& call) {
    // Without a slash rfind() gives npos, and npos + 1 is 0, so the whole name stays.
    const std::string_view model = std::string_view(call.model).substr(call.model.rfind('/') + 1);
    if (call.outcome == Outcome::failed) return failure_text(call, model);
    std::string text(model);
    if (!call.served_by.empty()) text += " via " + call.served_by;
    text += " · " + elapsed(call.elapsed_ms);
    if (call.input_tokens) text += " · in " + providers::grouped(*call.input_tokens);
    if (call.output_tokens) text += " · out " + providers::grouped(*call.output_tokens);
    if (call.recovered_on_try) text += fmt::format(" · recovered on try {}", *call.recovered_on_try);
    if (!call.generation_id.empty()) text += " · " + call.generation_id;
    if (call.outcome == Outcome::cancelled) text += " · cancelled";
    if (call.for_compaction) text += " (compaction)";
    return text;
}

}  // namespace

Notice model_call_notice(ModelCallRecord call, std::span<const ModelCallRecord> later) {
    const bool failed = call.outcome == Outcome::failed;
    if (failed && !call.next_try && !call.for_compaction) {
        // The first later call with the same step count is taken as the retry; compaction calls
        // are passed over, as they may share that count.
        const auto again = std::ranges::find_if(later, [&](const ModelCallRecord& other) {
            return other.after_tool_step_count == call.after_tool_step_count && !other.for_compaction;
        });
        if (again != later.end()) {
            call.next_try = again->resent_as_try;
            call.retry_cause = again->resent_cause;
        }
    }
    return {.tone = !failed         ? Notice::Tone::note
                    : call.next_try ? Notice::Tone::warning
                                    : Notice::Tone::error,
            .title = "model call",
            .text = model_call_text(call),
            .extra = {}};
}

}  // namespace zelk::tui
