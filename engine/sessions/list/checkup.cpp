#include "engine/sessions/list/checkup.h"

#include <set>

#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"

namespace zelk::sessions {

Checkup check_session(SessionStore& store, const std::string& id) {
    std::set<std::string> lost;
    auto read = [&]() -> Result<void> {
        const StoredLog log = TRY(open_log(store, id));
        auto blobs = log.folder.folder("blobs");
        LogReader lines(log.file.get(), 0, log.end, 1);
        while (auto line = TRY(lines.next())) {
            auto record = TRY(read_record(line->kind, line->members));
            if (!record) continue;
            for (const std::string& blob : blobs_of(*record)) {
                auto there = blobs ? blobs->status(blob) : std::unexpected(blobs.error());
                if (!there || !S_ISREG(there->st_mode)) lost.insert(blob);
            }
        }
        return {};
    }();
    if (!read) trace("session", "{} can't be read to its end: {}", id, read.error().name);
    for (const std::string& blob : lost) trace("session", "{} has no blob {}", id, blob);
    return {.reads = read.has_value(), .lost_parts = lost.size()};
}

}  // namespace zelk::sessions
