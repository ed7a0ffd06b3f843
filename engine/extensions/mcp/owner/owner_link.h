#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "engine/extensions/mcp/connection/link.h"
#include "engine/extensions/mcp/owner/frame_pipe.h"
#include "engine/extensions/mcp/owner/messages.h"

namespace zelk::extensions::mcp {

// The servers that the owner runs for this process, as a Registry has its own. The owner is looked for, or
// started, once one of them is wanted. It belongs to one thread, where its hooks are called.
class OwnerLink {
public:
    struct Options {
        std::string state_folder;
        bool forms = true, links = true;  // which questions people can be asked
    };
    struct Left {  // these can't be shared: what was wanted of them, and never sent
        std::vector<std::string> servers, wanted;
        std::vector<StartCall> calls;
    };
    struct Hooks {
        Post post;  // to its thread
        std::function<void(RegistryEvent)> tell;
        std::function<void(Left)> leave;
    };
    OwnerLink(Options options, Hooks hooks) : options_(std::move(options)), hooks_(std::move(hooks)) {}
    ~OwnerLink();

    void set_servers(const std::map<std::string, Launch>& servers);  // these, and no others
    void want_tools(const std::string& server);
    void call(StartCall call);
    void cancel(uint32_t call);
    void answer(AnswerQuestion answer);
    static bool asked(uint64_t question);  // by one of its servers

private:
    struct Server {
        Launch launch;
        bool held{}, wanted{};  // by the owner, for us; by us: its tools
        ServerStatus status;
    };
    struct Call {
        StartCall what;
        bool sent{};
    };
    void look_for_owner();
    void found(Result<Connection> connection);
    void lost();
    void give_up();
    void leave(const std::function<bool(const std::string& server)>& which);
    void hold(const std::string& key, Server& server);
    void send(const EngineMessage& message) { pipe_->send(write_message(message)); }
    void hear(OwnerMessage message);

    const Options options_;
    const Hooks hooks_;
    std::map<std::string, Server> servers_;
    std::map<uint32_t, Call> calls_;
    std::unique_ptr<FramePipe> pipe_;
    unsigned silent_ = 0;    // owners in a row that said nothing
    unsigned failures_ = 0;  // searches in a row that found none
    int64_t search_at_ = 0;  // the next one, at the earliest
    bool looking_ = false;
    std::shared_ptr<int> alive_ = std::make_shared<int>();  // what others post finds nobody once it is gone
    Cancel stop_;
    Thread search_;
};

}  // namespace zelk::extensions::mcp
