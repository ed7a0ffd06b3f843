#pragma once
#include <cstdint>
#include <string>
#include <variant>

namespace zelk::tools::monitor {

// A call of the monitor tool as it is meant.
struct Request {
    enum class Action { start, list, stop } action{};
    std::string id{};  // of stop
    // Of start: a command that streams, with `every` one that runs again and again, or a prompt.
    std::string command{}, until{}, every{}, prompt{}, label{};
    uint64_t every_ms{};
};
// Or what the model reads instead.
std::variant<Request, std::string> read_request(const std::string& arguments_json);

}  // namespace zelk::tools::monitor
