#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/runtime/registry.h"
#include "engine/extensions/mcp/server_question.h"
#include "engine/extensions/mcp/values.h"

namespace zelk::extensions::mcp {

struct ServerState {    // one for each configured server, in their order
    ServerEntry entry;  // without what it is launched with
    ServerStatus status;
    std::string key;  // names its launch, also between processes
};
// As they were at one moment. A loop may go through `servers.states()` itself: it lives as long as the loop.
class ServerStates {
public:
    using All = std::vector<ServerState>;
    ServerStates() : all_(std::make_shared<const All>()) {}
    explicit ServerStates(std::shared_ptr<const All> all) : all_(std::move(all)) {}

    All::const_iterator begin() const { return all_->begin(); }
    All::const_iterator end() const { return all_->end(); }
    const All* operator->() const { return all_.get(); }
    const All& operator*() const& { return *all_; }
    void operator*() const&& = delete;                     // they would go at once
    bool operator==(const ServerStates&) const = default;  // whether nothing was told since

private:
    std::shared_ptr<const All> all_;
};

// Who makes a call, and hears from it while it runs: on the thread that waits for it.
struct CallHost {
    // A question that comes without a call's name goes to the one agent that has calls at that server.
    const void* agent = nullptr;
    std::function<Result<ServerAnswer>(const ServerQuestion&, const Cancel& withdrawn)>
        ask;  // empty: nobody can
    std::function<void(const CallProgress&)> progress;
    std::function<void(const std::string& line)> notice;
    std::function<void(const std::string& link_id)> link_done;
};

// The MCP servers of a folder, for all who work there. One thread runs them; any may use this. Nothing is
// started before somebody wants it.
class Servers {
public:
    struct Options {
        bool forms = true, links = true;     // which questions the faces of this process can ask
        std::string state_folder = {};       // whose engines share servers; empty: all run here
        std::function<void()> changed = {};  // after each change of states(); any thread
    };
    static Result<std::shared_ptr<Servers>> start(std::vector<ServerEntry> entries, Options options);
    ~Servers();  // ends what runs here, in good order

    ServerStates states() const;
    // Only servers that changed, came or went notice. Their calls end.
    void replace(std::vector<ServerEntry> entries);

    void wake(const std::string& server);  // returns at once

    struct Tools {
        std::shared_ptr<const ToolList> list;  // null: it can't be had
        std::string why;
        bool needs_sign_in{};
    };
    // Starts it where needed. UnknownServer, Cancelled, Timeout.
    Result<Tools> tools(const std::string& server, Deadline deadline, const Cancel& cancel);
    // The list as it is known, without a word to the server.
    std::shared_ptr<const ToolList> known_tools(const std::string& server) const;

    CallOutcome call(const std::string& server, const std::string& tool, const std::string& arguments,
                     const CallHost& host, const Cancel& cancel);

private:
    struct State;
    explicit Servers(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
};

}  // namespace zelk::extensions::mcp
