#include "engine/sessions/list/checkup.h"

#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"

namespace zelk::sessions {

bool is_whole(SessionStore& store, const std::string& id) {
    auto checked = [&]() -> Result<void> {
        const StoredLog log = TRY(open_log(store, id));
        auto blobs = log.folder.folder("blobs");
        LogReader lines(log.file.get(), 0, log.end, 1);
        while (auto line = TRY(lines.next())) {
            auto record = TRY(read_record(line->kind, line->members));
            if (!record) continue;
            for (const std::string& blob : blobs_of(*record)) {
                auto there = blobs ? blobs->status(blob) : std::unexpected(blobs.error());
                if (!there || !S_ISREG(there->st_mode)) return fail("NotFound", "blob " + blob);
            }
        }
        return {};
    }();
    if (!checked) trace("session", "{} isn't whole: {} {}", id, checked.error().name, checked.error().text);
    return checked.has_value();
}

}  // namespace zelk::sessions
