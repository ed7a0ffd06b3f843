/*
 * Gathers from stored session logs which files earlier sessions changed. earlier_changes learns a
 * session's folder and children from its log's summary, then add_changes pages through the log of
 * the session and of each child, appending to one shared vector. The result is therefore grouped
 * by session, the parent's changes before its children's, and not sorted by time across them.
 */
#include "engine/agent/earlier_changes.h"

#include "base/files/resolve_path.h"
#include "base/trace/trace.h"
#include "engine/policy/access.h"
#include "engine/sessions/load/turn_pages.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/index.h"

namespace zelk::agent {
namespace {

// On failure, what the earlier pages yielded stays in `changes`: nothing is rolled back.
Result<void> add_changes(const std::string& session, const std::string& workspace,
                         std::vector<policy::UnseenChange>& changes) {
    constexpr uint64_t kPage = 1 << 20;
    const sessions::StoredLog log = TRY(sessions::open_log(*sessions::SessionStore::of_home(), session));
    const sessions::ReadBlob blobs = sessions::blobs_beside(log);
    for (uint64_t begin = 0; begin < log.end;) {
        const sessions::TurnPage page =
            TRY(sessions::turns_from(log, blobs, begin, kPage, Cancel::never(), true));
        for (const sessions::StoredEntry& stored : page.entries)
            if (const auto* turn = std::get_if<conversation::Turn>(&stored.entry)) {
                for (const conversation::ToolStep& step : turn->execution.tool_steps)
                    for (const ToolResult& result : step.tool_results)
                        if (result.file && !result.failed)
                            changes.push_back({normal_path(workspace, result.file->path), result.file});
                for (const conversation::TurnFileEntry& file : turn->execution.files)
                    if (file.action == conversation::TurnFileEntry::Action::unknown)  // by another agent
                        changes.push_back(policy::unknown_change(file.path));
            }
        // A page that doesn't get past `begin` would be read again for ever.
        if (page.end <= begin) break;
        begin = page.end;
    }
    return {};
}

}  // namespace

std::vector<policy::UnseenChange> earlier_changes(const Texts& sessions, const std::string& workspace) {
    std::vector<policy::UnseenChange> changes;
    for (const std::string& session : sessions) {
        Texts all{session};
        // Holds for a log that can't be opened or summarized; that log is still tried below,
        // without children.
        std::string folder = workspace;
        const auto log = sessions::open_log(*sessions::SessionStore::of_home(), session);
        if (const auto known = log ? sessions::summarize_log(log->file.get(), log->end) : fail("NoLog")) {
            // Children are resolved against their parent's folder, and only those that the
            // parent's own log names are read, not theirs in turn.
            folder = sessions::current_workspace(known->origin, known->state);
            for (const sessions::ChildState& child : known->state.children) all.push_back(child.id);
        }
        for (const std::string& one : all)
            if (auto read = add_changes(one, folder, changes); !read)
                trace("permission", "what {} changed can't be read: {}", one, read.error().name);
    }
    return changes;
}

}  // namespace zelk::agent
