#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/connection/session.h"

// The way to one server: a child's standard streams, or HTTP. It carries what a Session says and knows
// nothing of what that means. Its owner is one thread: it alone calls these, and hears the hooks, which come
// by `post`.
namespace zelk::extensions::mcp {

struct LinkEnd {
    std::string_view label;  // "process", or the name of the error that kept it from starting
    std::optional<int> exit_code, exit_signal;
    bool too_large{};  // it sent more at once than is read
};

struct LinkHooks {
    std::function<void(Message message, std::optional<uint64_t> about, int status)> message;
    std::function<void(std::string_view text, std::string_view why, std::optional<uint64_t> about)>
        unreadable;
    std::function<void(uint64_t id, Unanswered why, int status)> unanswered;
    std::function<void()> renewed;     // the server had forgotten the session: a new one has begun
    std::function<void(LinkEnd)> end;  // last, once
};
using Post = std::function<void(std::move_only_function<void()>)>;  // to the owner's thread, from any

class Link {
public:
    virtual ~Link() = default;  // ends it at once
    virtual void send(Outgoing message) = 0;
    virtual void forget(uint64_t id) = 0;  // that request's answer isn't wanted any more
    virtual void close() = 0;              // in good order; the hook `end` tells when
    virtual std::string stderr_tail() const { return {}; }
    virtual std::string_view last_error() const { return {}; }  // the network's, by name
    virtual void tick(int64_t) {}  // what it waits for has come; milliseconds of the steady clock
    virtual int64_t due() const { return kNever; }
};

// Errors are those of starting a process.
Result<std::unique_ptr<Link>> start_stdio_link(const Launch& launch, Post post, LinkHooks hooks);

}  // namespace zelk::extensions::mcp
