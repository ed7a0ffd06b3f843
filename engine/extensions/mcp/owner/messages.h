#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/error.h"
#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/runtime/events.h"

// What an engine and the owner tell each other, which runs servers for all engines of a user. Both are of the
// same build: no others meet.
namespace zelk::extensions::mcp {

// An engine's. Its numbers for calls are its own; questions have the owner's.
struct Hello {
    uint32_t pid{};
};
struct Hold {  // the server is to be there for this engine, which answers such questions
    Launch launch;
    bool forms{}, links{};
};
struct LetGo {
    std::string server;
};
struct WantTools {
    std::string server;
};
struct StartCall {
    uint32_t id{};
    std::string server, tool, arguments;
};
struct CancelCall {
    uint32_t id{};
};
struct AnswerQuestion {
    uint64_t question{};
    std::string action, content;
};
struct Peek {  // how are these, if somebody holds them?
    std::vector<std::string> servers;
};
using EngineMessage =
    std::variant<Hello, Hold, LetGo, WantTools, StartCall, CancelCall, AnswerQuestion, Peek>;

// The owner's.
struct Welcome {
    uint32_t pid{};
};
struct Refused {
    enum class Why : uint8_t { not_held, too_many_servers, too_many_calls } why{};
    std::string server;
    uint32_t call{};  // 0: none
};
struct Peeked {
    std::string server;
    bool held{};
    ServerPhase phase{};
    std::optional<uint32_t> tools;
};
struct SameTools {  // as ToolsKnown, with those of the last time
    std::string server;
};
using OwnerMessage = std::variant<Welcome, Refused, Peeked, SameTools, ServerChanged, ToolsKnown, CallEnded,
                                  CallMoved, ServerAsks, Withdrawn, LinkOver>;

std::string write_message(const EngineMessage& message);
std::string write_message(const OwnerMessage& message);
// UnsupportedVersion; Malformed for anything else that is none.
Result<EngineMessage> read_engine_message(std::string text);
Result<OwnerMessage> read_owner_message(std::string text);

}  // namespace zelk::extensions::mcp
