#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/connection/http_link.h"
#include "engine/extensions/mcp/connection/session.h"
#include "engine/extensions/mcp/runtime/events.h"
#include "engine/extensions/mcp/runtime/supervisor.h"
#include "engine/extensions/mcp/values.h"

namespace zelk::extensions::mcp {

int64_t usual_idle_ms();  // after which a server that nobody uses is stopped

// Runs MCP servers: starts them when they are wanted, again when they end, and carries calls and questions.
// It belongs to one thread, which calls tick() when due() has come. An engine has one, and so has the process
// that runs servers for several engines.
class Registry {
public:
    struct SignIns {  // for servers by HTTP that want one; without them nobody is signed in
        std::function<HttpLink::Token(const Launch&)> saved;
        std::function<void(const Launch&, const Secret& old)> refresh;  // refresh_ended() follows
        std::function<void(const Launch&, const std::vector<std::string>&)>
            wants_scopes;  // beyond its token's
    };
    struct Options {
        int64_t idle_ms = usual_idle_ms();
        bool forms = true, links = true;  // which questions people can be asked
        SignIns sign_ins;
    };
    Registry(Options options, Post post, std::function<void(RegistryEvent)> tell);
    ~Registry();  // ends at once what still runs

    // These, and no others: what is equal goes on as it is.
    void set_servers(const std::vector<Launch>& launches);
    void close();  // all in good order; running() says how many are left
    size_t running() const;

    void want_tools(const std::string& server);
    void call(uint32_t number, const std::string& server, std::string tool, std::string arguments);
    void cancel(uint32_t number);
    void answer(uint64_t question, std::string_view action, std::string_view content);

    // `why`: in what words a refused one is told, or why a new one couldn't be saved.
    void refresh_ended(const std::string& server, TokenGate::Refresh how, HttpLink::Token token,
                       std::string why);

    void tick();
    int64_t due() const;  // milliseconds of the steady clock

private:
    struct Server;
    Server* find(const std::string& key);
    void act(Server& server, const Supervisor::Actions& actions);
    void take_saved_login(Server& server);
    void refused(Server& server, const Challenge& challenge);
    LinkHooks hooks_of(const Server& server);
    Result<void> open_link(Server& server);
    void start(Server& server);
    void stop(Server& server);
    void pump(Server& server);
    void handle(Server& server, SessionStep step);
    bool begin_otherwise(Server& server);
    void down(Server& server, std::string_view label);
    void tell_status(Server& server);
    void tell_trouble(Server& server);

    Options options_;
    Post post_;
    std::function<void(RegistryEvent)> tell_;
    std::map<std::string, std::unique_ptr<Server>> servers_;
    struct Closing {  // told to go, and not gone yet
        uint64_t id{};
        std::string server;
        std::unique_ptr<Link> link;
    };
    std::vector<Closing> closing_;
    int64_t closing_until_ = kNever;
    uint64_t question_ids_ = 0, link_ids_ = 0;
};

std::string key_text(const Launch& launch);  // 32 hexadecimal digits

}  // namespace zelk::extensions::mcp
