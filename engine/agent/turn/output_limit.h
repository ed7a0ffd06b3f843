#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::agent {

// An answer that reached its output limit, and how the turn goes on after it.
struct OutputCut {
    enum class Recovery {
        run_complete_calls,
        ask_smaller_steps,  // only a call was cut: nothing runs
        continue_text,
        act_now,  // all went into thinking
        stop
    } recovery{};
    std::optional<uint32_t> limit;  // that the request carried
    unsigned in_a_row = 1;          // with this one
    size_t complete_calls{};
    bool cut_call{};
    std::string cut_name;               // empty: not known
    std::optional<uint32_t> raised_to;  // the limit of the next requests
    bool low_effort{};                  // of the next request
};

// `steps_left`: whether the turn may ask the model once more.
OutputCut read_output_cut(const providers::ModelReply& reply, std::optional<uint32_t> limit,
                          unsigned in_a_row, bool steps_left);

std::string cut_message(const OutputCut& cut);  // what the model is told
std::string cut_notice(const OutputCut& cut);   // what the user is told, also when the turn stops
std::string_view recovery_word(OutputCut::Recovery recovery);

// The last of them in this process, for reports about faults. Any thread.
struct NotedCut {
    OutputCut cut;
    std::string session, model;
    uint64_t turn{}, step{};
    std::optional<uint64_t> output_tokens;
};
void note_output_cut(NotedCut cut);
std::vector<NotedCut> output_cuts();  // 16, the oldest first

// A higher limit for a model whose own isn't known; nothing when it would be no higher.
std::optional<uint32_t> raised_output_limit(const providers::ModelInfo& model, std::optional<uint32_t> limit);

// After a tool call that the provider couldn't read, for the first, or a later time in a row.
std::string unreadable_call_message(unsigned in_a_row, std::string_view tool);

// The same for an answer whose calls are more, or larger, than any is taken with. Empty: it failed otherwise.
std::string oversized_calls_message(std::string_view error_name);

}  // namespace zelk::agent
