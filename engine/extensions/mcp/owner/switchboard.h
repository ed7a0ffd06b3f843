#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/owner/messages.h"

namespace zelk::extensions::mcp {

// Who of the engines holds which server, whose calls run, and who was asked what. What engines and servers
// say goes in; what is to be told and done comes out of take(), in order. It knows no process and no socket.
class Switchboard {
public:
    static constexpr size_t kMostEngines = 256, kMostServers = 256, kMostHeld = 32, kMostCalls = 1024,
                            kMostCallsOfOne = 24, kMostQuestions = 64;

    struct Tell {
        uint32_t engine{};
        OwnerMessage message;
    };
    struct ServersChanged {};  // launches() are to run, and no others
    // The others are for the registry; a call's number is one that it can know.
    using Step = std::variant<Tell, ServersChanged, WantTools, StartCall, CancelCall, AnswerQuestion>;

    void hear(uint32_t engine, EngineMessage message);
    void gone(uint32_t engine);  // what only it held ends, and so do its calls
    void hear(RegistryEvent event);

    std::vector<Launch> launches() const;
    std::vector<Step> take() { return std::exchange(steps_, {}); }

private:
    struct Held {
        Launch launch;
        ServerStatus status;
        std::map<uint32_t, std::shared_ptr<const ToolList>> engines;  // and the tools that they know
    };
    struct Call {
        uint32_t engine{}, id{};  // the engine's own; 0: nobody waits any more
        std::string server;
    };
    struct Asked {
        uint32_t engine{};
        std::string server;
    };
    struct Answers {  // which questions an engine can put to somebody
        bool forms{}, links{};
    };
    void take(uint32_t engine, Hold hold);
    void let_go(uint32_t engine, const std::string& server);
    void start(uint32_t engine, StartCall call);
    void ask(ServerAsks asks);
    void tell(uint32_t engine, OwnerMessage message) { steps_.push_back(Tell{engine, std::move(message)}); }
    void tell_holders(const std::string& server, const OwnerMessage& message);
    void tell_tools(Held& held, uint32_t engine, const ToolsKnown& known);
    bool holds(uint32_t engine, const std::string& server) const;

    std::map<std::string, Held> held_;
    std::map<uint32_t, Answers> answers_;
    std::map<uint32_t, Call> calls_;  // by the registry's number
    std::map<uint64_t, Asked> questions_;
    uint32_t last_call_ = 0;
    std::vector<Step> steps_;
};

}  // namespace zelk::extensions::mcp
