/*
 * Keeps host records, small JSON files that each list sessions with their profiles, and finds what
 * was noted beside a given session. Loading leaves out and traces a record that is invalid, so one
 * bad file doesn't hide the rest. The number of files is held down when a record gets a new name
 * and when take_sessions_beside has loaded them. Both callers sort with is_newer first, because
 * prune keeps whatever comes first.
 */
#include "engine/sessions/list/hosts.h"

#include <algorithm>
#include <optional>
#include <set>
#include <tuple>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

// The first bounds one record's file, the second how many records prune leaves besides the one it
// is told to keep.
constexpr size_t kMostBytes = 64 << 10, kKept = 100;
constexpr std::string_view kEnding = ".json";

bool is_name(std::string_view text) { return is_plain_name(text, 128); }

// Any flaw gives nothing at all, so a caller never sees part of a list.
std::optional<std::vector<NotedSession>> read_sessions(json::Value record) {
    const json::Value ids = record["sessions"], profiles = record["profiles"];
    const bool with_profiles = profiles && !profiles.is(json::Kind::null);
    if (!ids.is(json::Kind::array)) return {};
    // Profiles belong to sessions by position, so the two arrays must be equally long; the loop
    // below relies on it when it counts `place` up. Absent or null profiles are accepted and leave
    // each one empty.
    if (with_profiles && (!profiles.is(json::Kind::array) || profiles.size() != ids.size())) return {};
    std::vector<NotedSession> sessions;
    for (json::Value id : ids.items()) {
        if (!id.is(json::Kind::string) || !is_name(id.text())) return {};
        sessions.push_back({.id = std::string(id.text()), .profile = {}});
    }
    if (!with_profiles) return sessions;
    size_t place = 0;
    for (json::Value profile : profiles.items()) {
        NotedSession& session = sessions[place++];
        if (profile.is(json::Kind::null)) continue;
        if (!profile.is(json::Kind::string) || !is_name(profile.text())) return {};
        session.profile = profile.text();
    }
    return sessions;
}

Result<HostRecord> read_host_record(const Folder& folder, std::string_view name) {
    auto text = TRY(read_file(folder, std::string(name) + std::string(kEnding), kMostBytes));
    auto document = json::Document::parse(std::move(text));
    // A text that doesn't parse goes on as an empty value, and the checks below refuse it like any
    // other invalid record.
    const json::Value record = document ? document->root() : json::Value();
    auto sessions = read_sessions(record);
    const auto updated = record["updated_ms"].integer();
    if (!is_name(name) || record["version"].integer() != 1 || !updated || !sessions)
        return fail("InvalidHostRecord");
    return HostRecord{std::string(name), *updated, *std::move(sessions)};
}

// The name settles equal times: of two records from millisecond 5, "b" comes before "a". File
// names are unique, so the order is the same at each run.
bool is_newer(const HostRecord& a, const HostRecord& b) {
    return std::tie(a.updated_ms, a.name) > std::tie(b.updated_ms, b.name);
}

bool has(const HostRecord& record, std::string_view id) {
    return std::ranges::find(record.sessions, id, &NotedSession::id) != record.sessions.end();
}

// `records`: the newest first.
void prune(const std::string& path, const std::vector<HostRecord>& records, std::string_view kept_name) {
    auto folder = Folder::open(path);
    size_t kept = 0;
    for (const HostRecord& record : records) {
        // The kept name is passed over before the count, so up to 100 others stay beside it. The
        // count goes up only for those others.
        if (!folder || record.name == kept_name || ++kept <= kKept) continue;
        auto removed = folder->remove_file(record.name + std::string(kEnding));
        // Another process may have removed the file first, which is just as good.
        if (!removed && removed.error() != "FileNotFound")
            trace("session", "host record {} stays: {}", record.name, removed.error().name);
    }
}

}  // namespace

Result<std::vector<HostRecord>> load_host_records(const std::string& path) {
    auto folder = Folder::open(path);
    // A folder that doesn't exist yet holds no records; other failures are errors.
    if (!folder && folder.error() == "FileNotFound") return std::vector<HostRecord>();
    if (!folder) return std::unexpected(folder.error());
    std::vector<HostRecord> records;
    for (const std::string& file : TRY(folder->names())) {
        if (!file.ends_with(kEnding)) continue;
        auto record =
            read_host_record(*folder, std::string_view(file).substr(0, file.size() - kEnding.size()));
        if (record)
            records.push_back(*std::move(record));
        else
            trace("session", "host record {} left out: {}", file, record.error().name);
    }
    return records;
}

Result<std::string> write_host_record(const std::string& path, std::string name,
                                      const std::vector<NotedSession>& sessions) {
    // An empty name asks for a new record, and the caller needs the returned name to replace or
    // remove it later.
    const bool anew = name.empty();
    if (anew) name = random_hex(8);
    std::string text;
    json::Writer out(text);
    out.begin_object().member("version", 1).member("updated_ms", wall_ms()).key("sessions").begin_array();
    for (const NotedSession& session : sessions) {
        // A bad name returns before the folder is opened, so nothing on disk changes.
        if (!is_name(session.id) || (!session.profile.empty() && !is_name(session.profile)))
            return fail("InvalidHostRecord");
        out.value(session.id);
    }
    out.end_array().key("profiles").begin_array();
    // A null holds the place of an empty profile. Sessions a with profile p and b without one give
    // ["a","b"] and ["p",null].
    for (const NotedSession& session : sessions)
        session.profile.empty() ? out.null() : out.value(session.profile);
    out.end_array().end_object();
    text += '\n';
    const Folder folder = TRY(Folder::open(path, Folder::Mode::repair_private, true));
    // Only a new name adds a file. Pruning comes before the write, so the new record isn't among
    // those loaded, and up to 101 files are there afterwards.
    if (anew) {
        auto records = TRY(load_host_records(path));
        std::ranges::sort(records, is_newer);
        prune(path, records, name);
    }
    TRY(replace_file(folder, name + std::string(kEnding), text));
    return name;
}

Result<void> remove_host_record(const std::string& path, std::string_view name) {
    // Checked before it becomes part of a file name.
    if (!is_name(name)) return fail("InvalidHostRecord");
    const Folder folder = TRY(Folder::open(path));
    return folder.remove_file(std::string(name) + std::string(kEnding));
}

SessionsBeside take_sessions_beside(const std::string& path, std::string_view id) {
    SessionsBeside beside;
    auto loaded = load_host_records(path);
    // The caller can't tell this from a session that no record names: both give an empty result.
    if (!loaded) {
        trace("session", "no host records: {}", loaded.error().name);
        return beside;
    }
    std::vector<HostRecord>& records = *loaded;
    std::ranges::sort(records, is_newer);
    // Sorted newest first, so the first match is the latest record that names the session, and
    // those before it are newer.
    const auto last = std::ranges::find_if(records, [&](auto& record) { return has(record, id); });
    if (last != records.end()) {
        bool found = false;
        // The views point into `records`, which isn't changed while they are in use.
        std::set<std::string_view> taken;
        for (const NotedSession& session : last->sessions) {
            if (session.id == id) {
                // If the record lists the session twice, the first entry gives the profile.
                if (!std::exchange(found, true)) beside.profile = session.profile;
                continue;
            }
            // A session that has since turned up in a newer record belongs there. With records
            // {c}, {a, b, c}, {a} from new to old, asking for a uses the second and returns b but
            // not c.
            const bool newer_elsewhere =
                std::any_of(records.begin(), last, [&](auto& record) { return has(record, session.id); });
            if (!newer_elsewhere && taken.insert(session.id).second) beside.others.push_back(session);
        }
        if (last->name.size() == 16) beside.host = last->name;
    }
    // The record just used is kept whatever its age, so asking again can still find it.
    prune(path, records, last == records.end() ? "" : last->name);
    return beside;
}

}  // namespace zelk::sessions
