#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/providers/provider.h"
#include "engine/providers/wire/conversation.h"

namespace zelk::providers::wire {

// Call ids on the way out. A conversation may hold ids that a provider refuses (over 64 bytes, or with other
// characters than letters, digits, "_" and "-"): they get stand-ins, the same in every request.
class SentIds {
public:
    // InvalidToolCallId for an empty id; ProtectedToolCallId where a provider's own record holds the id.
    static Result<SentIds> of(const Conversation& conversation);
    std::string_view operator()(std::string_view id) const;

private:
    std::unordered_map<std::string_view, std::string> replaced_;
};

// Call ids on the way in: each names one call of the whole conversation. Made for one answer; the request
// must outlive it.
class ReceivedIds {
public:
    explicit ReceivedIds(const ModelRequest& request) : request_(request) {}

    // The provider's id when it is usable and new, else "zelk_call_" and a number.
    std::string claim(std::string_view provider_id);
    // For calls that the provider ran itself: their id stays, whatever it is.
    void keep(std::string_view provider_id);
    // Whether the call repeats an earlier one, so that its id may stand though it was used. Says so once.
    bool repeats_earlier(std::string_view provider_id, std::string_view name, std::string_view arguments);

private:
    void gather();

    const ModelRequest& request_;
    bool gathered_ = false;
    std::unordered_set<std::string> used_, repeated_;
    std::unordered_map<std::string_view, std::vector<const ToolCall*>> earlier_;
    uint64_t next_ = 1;
};

// Whether two calls ask for the same: equal values, in whatever order and spelling.
bool same_arguments(std::string_view a, std::string_view b);

}  // namespace zelk::providers::wire
