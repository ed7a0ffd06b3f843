#include "engine/agent/earlier_changes.h"

#include "base/files/resolve_path.h"
#include "base/trace/trace.h"
#include "engine/sessions/load/turn_pages.h"

namespace zelk::agent {
namespace {

Result<void> add_changes(const std::string& session, const std::string& workspace,
                         std::vector<policy::UnseenChange>& changes) {
    constexpr uint64_t kPage = 1 << 20;
    const sessions::StoredLog log = TRY(sessions::open_log(*sessions::SessionStore::of_home(), session));
    const sessions::ReadBlob blobs = sessions::blobs_beside(log);
    for (uint64_t begin = 0; begin < log.end;) {
        const sessions::TurnPage page = TRY(sessions::turns_from(log, blobs, begin, kPage, Cancel::never()));
        for (const sessions::StoredEntry& stored : page.entries)
            if (const auto* turn = std::get_if<conversation::Turn>(&stored.entry))
                for (const conversation::ToolStep& step : turn->execution.tool_steps)
                    for (const ToolResult& result : step.tool_results)
                        if (result.file && !result.failed)
                            changes.push_back({normal_path(workspace, result.file->path), result.file});
        if (page.end <= begin) break;
        begin = page.end;
    }
    return {};
}

}  // namespace

std::vector<policy::UnseenChange> earlier_changes(const Texts& sessions, const std::string& workspace) {
    std::vector<policy::UnseenChange> changes;
    for (const std::string& session : sessions)
        if (auto read = add_changes(session, workspace, changes); !read)
            trace("permission", "what {} changed can't be read: {}", session, read.error().name);
    return changes;
}

}  // namespace zelk::agent
