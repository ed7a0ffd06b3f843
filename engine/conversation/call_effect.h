#pragma once
#include <string>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/conversation/choices.h"

namespace zelk::conversation {

// What calls of a client's own tool do. The client declares it with the tool, as "effects"; rules, questions
// and what a yes covers are then those of such an action. The first effect that fits a call is its own.
struct CallEffect {
    Texts when;  // one of these: "action=start", or "!action" where no text stands there; none: any call
    enum class Kind {
        nothing,  // it looks, or keeps the client's own lists
        command,
        read,
        write,
        open,  // an address in a browser: servers on this machine may be looked at, others are asked about
        other
    } kind{};
    std::string subject,
        folder;  // members with command, path or address, and where it runs; missing: the task's folder
    std::string permission;  // of `other`: "look"; empty: the call's "action"
    Texts bound;             // members to whose values a yes is bound as well
};

// The same for one call: its own values.
struct CallDeed {
    CallEffect::Kind kind{};
    std::string subject, folder, permission, bound;
    bool operator==(const CallDeed&) const = default;
};

// Each step in "actions" has a deed as well. What no effect fits is `other`.
std::vector<CallDeed> deeds_of(const std::vector<CallEffect>& effects, json::Value arguments);

// The member "effects" of a tool's declaration. InvalidHostTool.
Result<std::vector<CallEffect>> read_call_effects(json::Value effects);
void write_call_effects(json::Writer& out, const std::vector<CallEffect>& effects);

}  // namespace zelk::conversation
