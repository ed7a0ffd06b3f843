#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/policy/action.h"

namespace zelk::policy {

// What a session's person decided about exact actions: the same command in another folder or terminal, or
// the same change to a file that has changed since, is another action.
class RememberedDecisions {
public:
    enum class Kind : uint8_t { command, file_mutation, structured_tool };
    struct Entry {
        uint64_t id{}, generation{};
        Kind kind{};
        std::string canonical, label;
        bool refused{};
    };

    // The session's stored permissions, also in the layout of earlier versions. Nothing is taken from a text
    // that breaks any rule: InvalidSessionFormat, InvalidPermissionState.
    static Result<RememberedDecisions> parse(std::string_view json);

    // Whether the action was refused (true) or approved (false); nothing when it wasn't decided.
    std::optional<bool> refused(const Action& action) const;
    std::optional<bool> refused(Kind kind, std::string_view canonical) const;
    // Also decides about this action, in place of what was decided before. Fails with PermissionStateFull, or
    // InvalidPermissionIdentity for what is too long to be remembered.
    Result<void> remember(const Action& action, bool refused, std::string_view label);
    bool forget(uint64_t id);
    std::string json() const;  // as parse() takes it
    const std::vector<Entry>& entries() const { return entries_; }

private:
    std::vector<Entry> entries_;
    uint64_t next_ = 1;  // above every id and generation
};

// Everything that a decision about the action depends on, as one text; empty when that is too
// long to be remembered.
std::string canonical_action(const Action& action);

// Whether parse() takes them.
bool are_stored_rules(std::string_view json);

}  // namespace zelk::policy
