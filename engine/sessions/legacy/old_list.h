#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/legacy/old_session.h"
#include "engine/sessions/store/index_line.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// A session that an earlier version left and the store doesn't have yet, as lists show it.
struct OldRow {
    IndexEntry entry;
    std::optional<Error> problem;  // it can't be opened
};
// `known`: whether the store has or had it. Subagents' sessions are never listed.
std::vector<OldRow> list_old_sessions(SessionStore& store,
                                      const std::function<bool(const std::string& id)>& known);

// The ids of those that can be converted, or say why not when one tries.
Result<std::vector<std::string>> list_previous_layout_sessions(SessionStore& store);

// The session that an earlier version had last in that workspace.
std::optional<std::string> remembered_old_session(const SessionStore& store, std::string_view workspace);

std::string old_workspace(const SessionStore& store, const std::string& id);  // empty: not known

// A conversation as it stands in the old folder, which isn't changed. NotFound, InvalidSessionFormat.
struct OldConversation {
    OldSession session;
    History history;  // with a summary wherever a compaction was made
};
Result<OldConversation> read_old_conversation(SessionStore& store, const std::string& id);

// Why an old session can't be opened, and what could still be copied of it.
struct OldProblem {
    std::string reason;
    enum class Recovery { without_rules, good_turns, nothing } recovery{};
};
std::optional<OldProblem> find_old_problem(SessionStore& store, const std::string& id,
                                           const std::function<bool(std::string_view json)>& check_rules);

}  // namespace zelk::sessions
