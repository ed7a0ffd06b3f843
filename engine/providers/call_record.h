#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/conversation/turn.h"
#include "engine/providers/provider.h"

// What is kept of a model call once it has ended, however it ended.
namespace zelk::providers {

std::string_view stop_word(ModelReply::Stop stop);             // "tool_calls"
std::string_view purpose_word(ModelRequest::Purpose purpose);  // "permission_review"

// All but the counts of steps, which the turn knows. `started_at` is of the monotonic clock. Texts that can't
// be stored are left out.
ModelCallRecord record_call(const ProviderRef& provider, std::string_view model, int64_t started_at_ms,
                            const ModelResult& result);

// "local did not send a first response within 30 s; raise timeouts.first_response_ms for this connection in
// settings", in at most 256 bytes.
std::string first_response_notice(std::string_view connection, uint32_t limit_ms);

}  // namespace zelk::providers
