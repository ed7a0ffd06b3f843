#include "engine/sessions/list/pages.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxCursor = 279;

// The last active first; of two at the same time the one with the greater id.
bool comes_before(int64_t a_time, std::string_view a_id, int64_t b_time, std::string_view b_id) {
    return a_time != b_time ? a_time > b_time : a_id > b_id;
}

std::string json_text(const std::optional<std::string>& json) {
    if (!json) return {};
    auto document = json::Document::parse(*json);
    return document ? std::string(document->root().text()) : std::string();
}

CatalogEntry catalog_entry(const IndexEntry& entry) {
    CatalogEntry shown{.id = entry.id,
                       .workspace_root = entry.workspace,
                       .origin_workspace_root = entry.origin.value_or(""),
                       .title = json_text(entry.title_json),
                       .created_at_ms = static_cast<int64_t>(entry.created),
                       .updated_at_ms = static_cast<int64_t>(entry.updated),
                       .history_len = std::max<uint64_t>(entry.turns, 1)};
    std::string language = json_text(entry.language_json);
    if (std::string_view tag = trim(language); !tag.empty() && tag.size() <= 24)
        shown.conversation_language = tag;
    return shown;
}

struct Listing {
    IndexTable table;
    std::vector<const IndexEntry*> sessions, damaged;  // of the workspace: those that can be read, and others
    uint64_t unknown{};                                // damaged ones that the index doesn't know

    uint64_t unreadable() const { return damaged.size() + unknown; }
};

// Of a damaged session that the index never knew, its first line may still say where it belongs.
bool would_be_listed(SessionStore& store, const std::string& id,
                     const std::optional<std::string>& workspace) {
    auto log = open_log(store, id);
    if (!log) return !workspace;
    LogReader lines(log->file.get(), 0, log->end, 1);
    auto line = lines.next();
    auto record = line && *line ? read_record((*line)->kind, (*line)->members) : fail("Corrupt");
    const auto* created = record && *record ? std::get_if<SessionCreated>(&**record) : nullptr;
    if (!created) return !workspace;
    return created->role == SessionRole::root && (!workspace || created->workspace == *workspace);
}

Result<Listing> read_listing(SessionStore& store, const std::optional<std::string>& workspace) {
    Listing listing { .table = TRY(load_index(store)) };
    auto unreadable = refresh_index(store, listing.table);
    for (const IndexEntry& entry : listing.table.entries()) {
        if (entry.deleted || entry.role != SessionRole::root || (workspace && entry.workspace != *workspace))
            continue;
        const bool damaged = std::ranges::find(unreadable, entry.id) != unreadable.end();
        (damaged ? listing.damaged : listing.sessions).push_back(&entry);
    }
    for (const std::string& id : unreadable)
        if (!listing.table.find(id) && would_be_listed(store, id, workspace)) ++listing.unknown;
    return listing;
}

// The one that was used last, by `used`. Who asks for the last one mustn't go on in an older conversation
// because that one is damaged.
Result<std::string> last_of(const Listing& listing, std::string_view none, const auto& used) {
    auto last = [&](const std::vector<const IndexEntry*>& entries) {
        const IndexEntry* found = nullptr;
        for (const IndexEntry* entry : entries)
            if (used(*entry) > 0 &&
                (!found || comes_before(used(*entry), entry->id, used(*found), found->id)))
                found = entry;
        return found;
    };
    const IndexEntry *whole = last(listing.sessions), *damaged = last(listing.damaged);
    if (damaged && (!whole || used(*damaged) > used(*whole)))
        return fail("LastSessionDamaged", "the last session here, " + damaged->id +
                                              ", is damaged and can't be read; run `zelk session recover " +
                                              damaged->id + "`, or name the one to go on with");
    if (!whole) return fail(none);
    return whole->id;
}

}  // namespace

std::string encode_list_cursor(const SessionListCursor& cursor) {
    return "v1:" + std::to_string(cursor.updated_at_ms) + ":" + cursor.id;
}

Result<SessionListCursor> decode_list_cursor(std::string_view text) {
    auto parts = split(text, ':');
    if (text.size() > kMaxCursor || parts.size() != 3 || parts[0] != "v1" || !is_session_id(parts[2]))
        return fail("InvalidListCursor");
    SessionListCursor cursor{.id = std::string(parts[2])};
    std::from_chars(parts[1].data(), parts[1].data() + parts[1].size(), cursor.updated_at_ms);
    if (encode_list_cursor(cursor) != text || equal_ignoring_case(cursor.id, "v2"))
        return fail("InvalidListCursor");
    return cursor;
}

Result<SessionListPage> list_sessions_page(SessionStore& store, const std::optional<std::string>& workspace,
                                           const std::optional<SessionListCursor>& cursor, size_t limit) {
    if (limit < 1 || limit > 100) return fail("InvalidSessionListLimit");
    auto listing = TRY(read_listing(store, workspace));
    std::vector<const IndexEntry*>& found = listing.sessions;
    if (cursor)
        std::erase_if(found, [&](const IndexEntry* entry) {
            return !comes_before(cursor->updated_at_ms, cursor->id, static_cast<int64_t>(entry->updated),
                                 entry->id);
        });
    std::ranges::sort(found, [](const IndexEntry* a, const IndexEntry* b) {
        return comes_before(static_cast<int64_t>(a->updated), a->id, static_cast<int64_t>(b->updated), b->id);
    });
    SessionListPage page{.skipped_invalid = listing.unreadable(), .has_more = found.size() > limit};
    if (page.has_more) found.resize(limit);
    for (const IndexEntry* entry : found) page.entries.push_back(catalog_entry(*entry));
    return page;
}

Result<std::string> latest_session(SessionStore& store, std::string_view workspace) {
    auto listing = TRY(read_listing(store, std::string(workspace)));
    return last_of(listing, listing.unreadable() ? "NoReadableSessions" : "NoSavedSessions",
                   [](const IndexEntry& entry) { return static_cast<int64_t>(entry.updated); });
}

Result<std::string> session_to_continue(SessionStore& store, std::string_view workspace, SessionHost host) {
    auto listing = TRY(read_listing(store, std::string(workspace)));
    return last_of(
        listing, "NoRememberedSession", [&](const IndexEntry& entry) {  // a new one isn't opened, it is there
            return static_cast<int64_t>(
                std::max(entry.opened[static_cast<size_t>(host)], entry.host == host ? entry.updated : 0));
        });
}

Result<LiveProbe> probe_live_session(SessionStore& store, std::string_view id) {
    if (!is_session_id(id)) return fail("InvalidArgument");
    Folder folder = TRY(store.session(id));
    auto lock = folder.file("lock", O_RDONLY);
    if (!lock) return fail(lock.error() == "FileNotFound" ? "NotFound" : "Io");
    if (::flock(lock->get(), LOCK_EX | LOCK_NB) == 0) return LiveProbe{};  // given back with the file
    if (errno != EWOULDBLOCK) return fail("Io");
    LiveProbe probe{.live = true};
    char text[32];
    ssize_t length = ::pread(lock->get(), text, sizeof text, 0);
    std::string_view pid = trim(std::string_view(text, static_cast<size_t>(std::max<ssize_t>(length, 0))));
    int64_t number = 0;
    auto [end, error] = std::from_chars(pid.data(), pid.data() + pid.size(), number);
    if (error == std::errc() && end == pid.data() + pid.size() && number > 0) probe.pid = number;
    return probe;
}

}  // namespace zelk::sessions
