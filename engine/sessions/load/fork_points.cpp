#include "engine/sessions/load/fork_points.h"

#include "base/json/writer.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/fork.h"

namespace zelk::sessions {

Result<std::vector<ForkPoint>> fork_points(SessionStore& store, std::string_view id) {
    const StoredLog log = TRY(open_log(store, id));
    const auto blobs = log.folder.folder("blobs");
    LogReader lines(log.file.get(), 0, log.end);
    std::vector<ForkPoint> points;
    TRY(rebuild_conversation(
        lines,
        [&](std::string_view digest) -> Result<std::string> {
            return blobs ? read_blob(*blobs, std::string(digest)) : fail("NotFound");
        },
        [&](StoredEntry entry) -> Result<void> {
            if (auto* turn = std::get_if<Turn>(&entry.entry))
                points.push_back({std::move(turn->user), entry.turn - 1});
            return {};
        }));
    return points;
}

Result<std::string> fork_before(std::shared_ptr<SessionStore> store, std::string_view id,
                                const ForkPoint& point, std::string workspace, std::string title) {
    auto fork = TRY(fork_session(std::move(store), {.source = std::string(id),
                                                    .turn = point.last_turn,
                                                    .workspace = std::move(workspace),
                                                    .host = SessionHost::app}));
    if (!title.empty()) {
        if (!title.ends_with(" (fork)")) title += " (fork)";
        TRY(fork->append({SettingChanged{SessionSettingKey::title, json::quoted(title), {}}}));
    }
    const std::string made = fork->id();
    TRY(fork->close());
    return made;
}

}  // namespace zelk::sessions
