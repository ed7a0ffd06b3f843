#pragma once
#include <optional>
#include <string>

#include "engine/providers/provider.h"

namespace zelk::agent {

// Whether a model's answer can be used, before anything of it is done.
enum class Completion {
    usable,
    length,   // cut at the output limit
    cut_off,  // the stream ended before the answer did
    refused,  // by the provider, or by its content filter
    invalid   // the reason to stop and the calls contradict each other
};
Completion classify_completion(const providers::ModelReply& reply);

// The first thing wrong with the identity of an answer's calls, or with what the provider says it ran itself.
struct CallDefect {
    std::string_view error, finish_reason;  // how the turn ends
    std::string detail;                     // for the trace
};
std::optional<CallDefect> find_call_defect(const providers::ModelReply& reply);

}  // namespace zelk::agent
