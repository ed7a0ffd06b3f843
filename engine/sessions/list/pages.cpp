/*
 * Lists saved sessions, page by page or at once, and picks the one to go on with. These calls
 * start from read_listing, which brings the index up to date and sorts what it finds into
 * readable, damaged and older sessions; catalog_entry then turns index entries into what people
 * see. comes_before is the one order that sorting, cursors and last_of share; if they differed,
 * pages could skip or repeat sessions. probe_live_session and works_elsewhere stand apart and look
 * at a single session without a listing.
 */
#include "engine/sessions/list/pages.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <set>

#include "base/error_words.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/list/diagnosis.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/item_json.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxCursor = 279;

// The last active first; of two at the same time the one with the greater id.
bool comes_before(int64_t a_time, std::string_view a_id, int64_t b_time, std::string_view b_id) {
    // The id settles equal times, so that a cursor has one exact place: (5,"b") comes before
    // (5,"a"), and that before (4,"z").
    return a_time != b_time ? a_time > b_time : a_id > b_id;
}

std::string json_text(const std::optional<std::string>& json) {
    if (!json) return {};
    // A quoted text without a backslash has nothing to decode, so cutting off the quotes is
    // enough. With an escape in it, it goes through the parser, and what doesn't parse gives an
    // empty text.
    if (json->size() >= 2 && json->front() == '"' && !json->contains('\\'))
        return json->substr(1, json->size() - 2);
    auto document = json::Document::parse(*json);
    return document ? std::string(document->root().text()) : std::string();
}

// A session gets its title when its first turn ends. Until then, and when the process died before, it goes by
// its prompt.
std::string first_words(SessionStore& store, const std::string& id) {
    const auto log = open_log(store, id);
    if (!log) return {};
    LogReader lines(log->file.get(), 0, log->end);
    for (auto line = lines.next(); line && *line; line = lines.next()) {
        if ((*line)->kind != "item") continue;
        auto record = read_record((*line)->kind, (*line)->members);
        const auto* item = record && *record ? std::get_if<Item>(&**record) : nullptr;
        if (!item || item->type != "user") continue;
        json::Document memory;
        auto prompt = read_item<UserContent>(item->json, memory);
        // The first user item decides: if it can't be read, the title stays empty and no later
        // prompt is tried.
        if (!prompt) return {};
        ShownTitle shown = title_from(*prompt);
        return shown.title == "Untitled session" ? std::string() : std::move(shown.title);
    }
    return {};
}

CatalogEntry catalog_entry(SessionStore& store, const IndexEntry& entry) {
    // A session without a finished turn in the index still counts as one turn long.
    CatalogEntry shown{.id = entry.id,
                       .workspace_root = entry.workspace,
                       .origin_workspace_root = entry.origin.value_or(""),
                       .title = json_text(entry.title_json),
                       .created_at_ms = static_cast<int64_t>(entry.created),
                       .updated_at_ms = static_cast<int64_t>(entry.updated),
                       .history_len = std::max<uint64_t>(entry.turns, 1)};
    // This opens and reads the log, so it is done just where the index has no title at all. A
    // title that is there but empty stays empty.
    if (!entry.title_json) shown.title = first_words(store, entry.id);
    std::string language = json_text(entry.language_json);
    // A tag that is blank or longer than 24 bytes is dropped, and the entry keeps its default
    // "und".
    if (std::string_view tag = trim(language); !tag.empty() && tag.size() <= 24)
        shown.conversation_language = tag;
    return shown;
}

// What read_listing found. The pointers in sessions lead into table and older, so the table
// mustn't change once they are taken, and a copy of a Listing would still point into the first
// one. older is a deque because push_back there leaves earlier elements where they are; a vector
// could move them and break the pointers.
struct Listing {
    IndexTable table;
    std::vector<const IndexEntry*> sessions;  // of the workspace, in no order
    struct Damaged {
        IndexEntry entry;
        Error error;
    };
    std::vector<Damaged> damaged;  // of it as well
    std::deque<IndexEntry> older;  // of earlier versions
    bool lost{};                   // damaged ones that can't even say where they belong
};

// Of a damaged session that the index never knew, its first line may still say whose it is.
IndexEntry unknown_entry(SessionStore& store, const std::string& id) {
    IndexEntry entry;
    auto log = open_log(store, id);
    if (log) {
        LogReader lines(log->file.get(), 0, log->end, 1);
        auto line = lines.next();
        auto record = line && *line ? read_record((*line)->kind, (*line)->members) : fail("Corrupt");
        if (auto* created = record && *record ? std::get_if<SessionCreated>(&**record) : nullptr) {
            entry = index_entry(*created, {});
            entry.created = (*line)->ts;
        }
    }
    // Set after the log was read, because the assignment above replaces the whole entry. It also
    // holds where the first line told nothing.
    entry.id = id;
    struct stat status{};
    auto root = store.root();
    // The log's modification time stands in for the last use, or the folder's where the log can't
    // be opened or asked. last_of needs it to see whether the damaged session is the newest.
    if (log && ::fstat(log->file.get(), &status) == 0)
        entry.updated = modified_ms(status);
    else if (auto folder = root ? (*root)->status(id) : std::unexpected(root.error()))
        entry.updated = modified_ms(*folder);
    return entry;
}

Result<Listing> read_listing(SessionStore& store, const std::optional<std::string>& workspace) {
    Listing listing{.table = TRY(load_index(store))};
    const std::string wanted = to_valid_utf8(workspace.value_or(""));  // a folder's name as JSON keeps it
    auto listed = [&](const IndexEntry& entry) {
        // Without a workspace, root sessions of every folder are listed.
        return !entry.deleted && entry.role == SessionRole::root && (!workspace || entry.workspace == wanted);
    };
    // Holds views of the ids in unreadable, which therefore has to stay alive and unchanged as
    // long as this set is used.
    std::set<std::string_view> damaged;
    // Has to come before the pointers into the table are taken further down, since it may change
    // the table.
    const auto unreadable = refresh_index(store, listing.table);
    for (const UnreadableSession& session : unreadable) {
        damaged.insert(session.id);
        const IndexEntry* known = listing.table.find(session.id);
        IndexEntry entry = known ? *known : unknown_entry(store, session.id);
        // Such a session fails the test for a named workspace and would vanish without a trace;
        // the flag lets latest_session say NoReadableSessions instead of NoSavedSessions.
        listing.lost |= entry.workspace.empty();
        if (listed(entry)) listing.damaged.push_back({std::move(entry), session.error});
    }
    for (const IndexEntry& entry : listing.table.entries())
        if (listed(entry) && !damaged.contains(entry.id)) listing.sessions.push_back(&entry);
    // An old session counts as known when the index, the damaged ones or a folder in the store
    // already have its id.
    auto known = [&](const std::string& id) {
        return listing.table.find(id) || damaged.contains(id) || store.session(id);
    };
    for (OldRow& row : list_old_sessions(store, known)) {
        listing.lost |= row.entry.workspace.empty();
        if (!listed(row.entry)) continue;
        // The damaged ones go in here too, so that ids_of finds them and list_all_sessions marks
        // them as older. The pointer below is taken after the move, to the element in its final
        // place.
        listing.older.push_back(std::move(row.entry));
        if (!row.problem)
            listing.sessions.push_back(&listing.older.back());
        else  // in the words that the store has for its own
            listing.damaged.push_back({listing.older.back(), {"Corrupt", std::move(row.problem->text)}});
    }
    return listing;
}

// The one that was used last, by `used`. Who asks for the last one mustn't go on in an older conversation
// because that one is damaged.
Result<std::string> last_of(const Listing& listing, std::string_view none, const auto& used) {
    const IndexEntry* last = nullptr;
    auto look = [&](const IndexEntry& entry) {
        // A use of 0 means that it was never used in the sense asked for, and takes the entry out
        // of the choice.
        if (used(entry) > 0 && (!last || comes_before(used(entry), entry.id, used(*last), last->id)))
            last = &entry;
    };
    for (const IndexEntry* entry : listing.sessions) look(*entry);
    // Remembers the best readable one before the damaged ones compete. With a readable one at 100,
    // a damaged one at 200 gives LastSessionDamaged, while one at 50 changes nothing.
    const IndexEntry* whole = last;
    for (const Listing::Damaged& damaged : listing.damaged) look(damaged.entry);
    if (!last) return fail(none);
    if (last == whole) return whole->id;
    // last points at the entry inside an element of damaged, so comparing addresses finds that
    // element and with it the error.
    const auto& damaged =
        *std::ranges::find(listing.damaged, last, [](const Listing::Damaged& one) { return &one.entry; });
    const std::string recover = "zelk session recover " + last->id;
    // Recovery is advised just where the text for this error names that very command; otherwise
    // the advice is to run the doctor.
    const bool helps = unopenable_text(last->id, damaged.error).contains(recover);
    return fail("LastSessionDamaged",
                "the last session here, " + last->id + ", is damaged and can't be read; run `" +
                    (helps ? recover : "zelk doctor sessions") + "`, or name the one to go on with");
}

std::set<std::string, std::less<>> ids_of(const std::deque<IndexEntry>& entries) {
    std::set<std::string, std::less<>> ids;
    for (const IndexEntry& entry : entries) ids.insert(entry.id);
    return ids;
}

bool listed_before(const CatalogEntry& a, const CatalogEntry& b) {
    return comes_before(a.updated_at_ms, a.id, b.updated_at_ms, b.id);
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
    // A number that can't be read becomes 0 here, and the comparison below catches it: "v1:x:abc"
    // would be written as "v1:0:abc". In the same way it refuses leading zeros and times too great
    // for int64_t, which turn negative.
    cursor.updated_at_ms = read_number<uint64_t>(parts[1]).value_or(0);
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
            // Strictly behind the cursor, so its own entry goes too: after (100,"b"), (100,"a")
            // and (90,"z") stay, (100,"c") goes. The cursor's session needn't exist any more.
            return !comes_before(cursor->updated_at_ms, cursor->id, static_cast<int64_t>(entry->updated),
                                 entry->id);
        });
    const auto end = found.begin() + static_cast<ptrdiff_t>(std::min(limit, found.size()));
    // Puts just the page in order; what lies behind it stays unsorted and is cut off. has_more has
    // to be worked out before that cut.
    std::ranges::partial_sort(found, end, [](const IndexEntry* a, const IndexEntry* b) {
        return comes_before(static_cast<int64_t>(a->updated), a->id, static_cast<int64_t>(b->updated), b->id);
    });
    SessionListPage page{.skipped_invalid = listing.damaged.size(), .has_more = found.size() > limit};
    if (page.has_more) found.resize(limit);
    for (const IndexEntry* entry : found) page.entries.push_back(catalog_entry(store, *entry));
    return page;
}

Result<std::vector<CatalogEntry>> list_all_sessions(SessionStore& store,
                                                    const std::optional<std::string>& workspace) {
    auto listing = TRY(read_listing(store, workspace));
    std::vector<CatalogEntry> entries;
    entries.reserve(listing.sessions.size() + listing.damaged.size());
    const std::set<std::string, std::less<>> older = ids_of(listing.older);
    for (const IndexEntry* entry : listing.sessions) entries.push_back(catalog_entry(store, *entry));
    for (const Listing::Damaged& damaged : listing.damaged) {
        entries.push_back(catalog_entry(store, damaged.entry));
        std::string text = unopenable_text(damaged.entry.id, damaged.error);
        // An empty problem would mean that the session can be opened, so the error's name supplies
        // the words where there is no fuller text.
        entries.back().problem = text.empty() ? error_notice(damaged.error.name) : std::move(text);
    }
    if (!older.empty())
        for (CatalogEntry& entry : entries) entry.older = older.contains(entry.id);
    std::ranges::sort(entries, listed_before);
    return entries;
}

Result<std::string> latest_session(SessionStore& store, std::string_view workspace) {
    auto listing = TRY(read_listing(store, std::string(workspace)));
    return last_of(listing, listing.lost ? "NoReadableSessions" : "NoSavedSessions",
                   [](const IndexEntry& entry) { return static_cast<int64_t>(entry.updated); });
}

Result<std::string> session_to_continue(SessionStore& store, std::string_view workspace, SessionHost host) {
    auto listing = TRY(read_listing(store, std::string(workspace)));
    // Who had a session of an earlier version last stands in a file of that version.
    const std::set<std::string, std::less<>> older = ids_of(listing.older);
    auto last = last_of(
        listing, "NoRememberedSession", [&](const IndexEntry& entry) {  // a new one isn't opened, it is there
            // last_of passes over a use of 0, so older sessions are left to the fallback below.
            if (older.contains(entry.id)) return int64_t{0};
            // Work in the front end that the entry names as its host counts as well as opening.
            // With opened 50 and updated 80 the result is 80 for that host, but 50 for another one
            // opened at 50.
            return static_cast<int64_t>(
                std::max(entry.opened[static_cast<size_t>(host)], entry.host == host ? entry.updated : 0));
        });
    // The older version's memory is asked just when nothing here was used in this front end.
    // LastSessionDamaged goes back as it is, so that it isn't hidden behind an older conversation.
    if (last || last.error() != "NoRememberedSession" || older.empty()) return last;
    auto remembered = remembered_old_session(store, workspace);
    return remembered && older.contains(*remembered) ? Result<std::string>(*std::move(remembered)) : last;
}

Result<LiveProbe> probe_live_session(SessionStore& store, std::string_view id) {
    if (!is_session_id(id)) return fail("InvalidArgument");
    Folder folder = TRY(store.session(id));
    auto lock = folder.file("lock", O_RDONLY);
    if (!lock) return fail(lock.error() == "FileNotFound" ? "NotFound" : "Io");
    // Whoever has the session open holds this lock. LOCK_NB makes the call return at once instead
    // of waiting for that process to end.
    if (::flock(lock->get(), LOCK_EX | LOCK_NB) == 0) return LiveProbe{};  // given back with the file
    if (errno != EWOULDBLOCK) return fail("Io");
    LiveProbe probe{.live = true};
    char text[32];
    ssize_t length = ::pread(lock->get(), text, sizeof text, 0);
    // A failed read gives -1, taken as an empty text. The session is live all the same, just
    // without a pid, as it is when the number isn't positive.
    std::string_view pid = trim(std::string_view(text, static_cast<size_t>(std::max<ssize_t>(length, 0))));
    if (const auto number = read_number<int64_t>(pid); number && *number > 0) probe.pid = *number;
    return probe;
}

std::optional<std::string> works_elsewhere(SessionStore& store, std::string_view id,
                                           const std::string& here) {
    auto log = open_log(store, id);
    auto summary = log ? summarize_log(log->file.get(), log->end) : std::unexpected(log.error());
    std::string folder;
    // On an error other than NotFound the folder stays empty, and the test for a leading slash
    // below then ends in no answer.
    if (summary)
        folder = current_workspace(summary->origin, summary->state);
    else if (summary.error() == "NotFound")
        folder = old_workspace(store, std::string(id));
    struct stat there{}, ours{};
    if (folder == here || !folder.starts_with('/') || ::stat(folder.c_str(), &there) != 0 ||
        !S_ISDIR(there.st_mode))
        return {};
    // Two paths can lead to the same folder, for instance through a symbolic link, so the folders
    // themselves are compared and not just their names. If here can't be looked up, the other
    // folder is reported.
    if (::stat(here.c_str(), &ours) == 0 && identity_of(there) == identity_of(ours)) return {};
    return folder;
}

}  // namespace zelk::sessions
