#pragma once
#include <limits>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/state/thread_state.h"

// What goes on in the threads, in words for a small bubble.
namespace zelk::app {

struct AskChoice {
    std::string label, option_id;
    bool operator==(const AskChoice&) const = default;
};
// A thread waits for the person. Without choices it can only be answered in the window.
struct AskRequest {
    std::string body;
    std::string notes{};  // what to think of before a yes
    std::string request_id{};
    std::vector<AskChoice> choices;
    bool is_question = false;
    bool operator==(const AskRequest&) const = default;
};

struct ThreadActivity {
    std::string id;
    std::string status;  // "Reading main.cpp"; empty: it rests
    std::optional<AskRequest> pending;
    uint64_t elapsed_ms = std::numeric_limits<uint64_t>::max();  // of its turn
    bool busy = false;
    bool ended_with_error = false;
    bool was_stopped = false;  // by the person, who knows it
};
ThreadActivity activity_of(const ThreadState& thread, int64_t now_ms);

}  // namespace zelk::app
