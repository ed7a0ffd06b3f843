/*
 * Reads the old formats of a session in two steps: read_old_session gets the facts and sets the
 * layout, and read_old_turns picks the reader of the conversation by that layout, so it needs the
 * facts of the same folder. The schema number chooses how the facts are read, and a document too
 * large to parse at once is streamed member by member. Turns go to the caller's callback one at a
 * time, and an error from it ends the reading. Two further checks look at the folder itself:
 * whether it belongs to a subagent, and whether others can write there.
 */
#include "engine/sessions/legacy/old_session.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/config/words.h"
#include "engine/sessions/legacy/event_log_v1.h"
#include "engine/sessions/legacy/events_log.h"
#include "engine/sessions/legacy/object_stream.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/item_check.h"
#include "engine/sessions/records/turn_json.h"

namespace zelk::sessions {
namespace {

// 64 KiB. A larger session.json is streamed instead of parsed as a whole, and in the stream this
// bounds each single fact.
constexpr size_t kMaxFacts = 64 << 10;

std::unexpected<Error> unfit(std::string sentence) {
    return fail("InvalidSessionFormat", std::move(sentence));
}
// Running out of memory says nothing about the file, so that error goes on unchanged instead of
// becoming a format error.
std::unexpected<Error> unreadable(std::string_view file, const Error& error) {
    if (error == "OutOfMemory") return std::unexpected(error);
    if (error == "FileNotFound") return unfit(std::string(file) + " is missing");
    return unfit(std::string(file) + " can't be read (" + std::string(error.name) + ")");
}

std::unexpected<Error> not_json() { return unfit("session.json is not valid JSON"); }
Result<Fd> open_facts(const Folder& folder) {
    auto file = folder.file("session.json", O_RDONLY);
    return file ? std::move(file) : unreadable("session.json", file.error());
}

bool is_folder_path(std::string_view path) { return path.starts_with('/') && path.size() <= 4096; }

// A language that is empty or above 24 bytes after trimming is refused; the default in OldSession
// doesn't step in for it.
Result<std::string> language_of(json::Value root) {
    const std::string_view language = trim(root["conversation_language"].text());
    if (language.empty() || language.size() > 24)
        return unfit("session.json has an unknown conversation language");
    return std::string(language);
}

// Schema 4: facts only, the conversation lies in events.jsonl.
Result<OldSession> read_facts(json::Value root) {
    constexpr std::string_view kKnown[] = {
        "schema_version", "id",       "origin_workspace_root", "workspace_root", "created_at_ms",
        "updated_at_ms",  "provider", "conversation_language", "model",          "effort",
        "fast_mode",      "title",    "ultrafast_mode",        "subagent_child"};
    // A member that isn't known makes the session unfit, since dropping it would lose what it
    // holds without a word.
    for (json::Member member : root.members())
        if (std::ranges::find(kKnown, member.key) == std::end(kKnown))
            return unfit("session.json InvalidSessionMetadata");
    // Missing times become -1 and fail the check below. `layout` keeps its first value, events,
    // and `turns` stays empty, so summaries have to count in the log.
    OldSession session{.id = std::string(root["id"].text()),
                       .origin_workspace = std::string(root["origin_workspace_root"].text()),
                       .workspace = std::string(root["workspace_root"].text()),
                       .language = TRY(language_of(root)),
                       .title = std::string(root["title"].text()),
                       .created_ms = root["created_at_ms"].integer().value_or(-1),
                       .updated_ms = root["updated_at_ms"].integer().value_or(-1),
                       .child = root["subagent_child"].boolean().value_or(false)};
    const auto effort = config::parse_effort(root["effort"].text());
    if (!effort) return unfit("session.json has an unknown effort");
    const auto provider = read_provider(root["provider"]);
    const std::string_view model = root["model"].text();
    // Equal times pass, but created 10 with updated 9 is refused. So is a model with blanks around
    // it, because trimming changes its size. fast_mode must be there, while a missing
    // ultrafast_mode is taken as false.
    if (!provider || !is_label(model) || trim(model).size() != model.size() ||
        !is_folder_path(session.origin_workspace) || !is_folder_path(session.workspace) ||
        session.created_ms < 0 || session.updated_ms < session.created_ms || session.title.size() > 240 ||
        !root["fast_mode"].boolean())
        return unfit("session.json InvalidSessionMetadata");
    session.model = ModelChoice{.provider = *provider,
                                .model = std::string(model),
                                .effort = *effort,
                                .fast_mode = *root["fast_mode"].boolean(),
                                .ultrafast_mode = root["ultrafast_mode"].boolean().value_or(false)};
    return session;
}

// Schemas 1 and 2: all in one document, which may be larger than memory.
Result<OldSession> read_document_facts(Fd file) {
    // These are copied from the stream into a small document. Their names are fixed and plain, so
    // they can be put between quotes without escaping.
    constexpr std::string_view kFacts[] = {
        "schema_version",        "id",         "workspace_root", "created_at_ms", "updated_at_ms",
        "conversation_language", "history_len"};
    std::string facts = "{";
    ObjectStream members(std::move(file));
    for (size_t found = 0;;) {
        auto key = members.next();
        if (!key && key.error() == "OutOfMemory") return std::unexpected(key.error());
        if (!key) return not_json();
        // With all seven facts found, reading stops in front of `history`, however long it is. If
        // one is still to come, `history` is passed over like an unknown member and the search
        // goes on behind it.
        if (!*key || (**key == "history" && found == std::size(kFacts))) break;
        if (std::ranges::find(kFacts, **key) == std::end(kFacts)) continue;
        auto value = members.value(kMaxFacts);
        if (!value) return not_json();
        // The first fact gets no comma: an id and then a time give {"id":"a","created_at_ms":5,
        // and the closing brace is added for parsing.
        facts += (found++ ? ",\"" : "\"") + **key + "\":" + *value;
    }
    auto document = json::Document::parse(facts + "}");
    if (!document) return not_json();
    const json::Value root = document->root();
    const auto schema = root["schema_version"].unsigned_().value_or(0);
    // Any schema but 3 and 4 can arrive here, as can a file too large for read_old_session to look
    // into, so the number is checked again.
    if (schema != 1 && schema != 2) return no_format("UnsupportedSessionSchema");
    OldSession session{.id = std::string(root["id"].text()),
                       .workspace = std::string(root["workspace_root"].text()),
                       .language = TRY(language_of(root)),
                       .created_ms = std::max<int64_t>(0, root["created_at_ms"].integer().value_or(-1)),
                       .updated_ms = std::max<int64_t>(0, root["updated_at_ms"].integer().value_or(-1)),
                       .turns = root["history_len"].unsigned_(),
                       .layout = OldSession::Layout::single_file};
    session.origin_workspace = session.workspace;
    // A missing time was turned into 0 above and would go unnoticed, so the members themselves are
    // asked. A negative time does exist and passes as 0.
    if (!session.turns || !root["created_at_ms"].integer() || !root["updated_at_ms"].integer())
        return no_format("InvalidSessionFormat");
    return session;
}

Result<void> read_document_turns(const Folder& folder, const OldSession& session,
                                 const std::function<Result<void>(OldEntry)>& receive) {
    constexpr size_t kMaxTurn = 256 << 20;
    // Opens the file anew, because the facts were read through another descriptor, and goes
    // forward to `history` before the first turn is taken.
    ObjectStream members(TRY(open_facts(folder)));
    for (;;) {
        auto key = members.next();
        if (!key) return key.error() == "OutOfMemory" ? std::unexpected(key.error()) : not_json();
        if (!*key) return no_format("InvalidSessionFormat");
        if (**key == "history") break;
    }
    PictureSource pictures;
    json::Document stored;
    for (uint64_t number = 1;; ++number) {
        const std::string place = "session.json turn " + std::to_string(number);
        auto text = members.element(kMaxTurn);
        // The array has ended, and `number` is one ahead: with history_len 2 it is 3 here, and 3 -
        // 1 = 2 fits. Any other count is an error, though the callback has had all the turns by
        // then.
        if (text && !*text)
            return number - 1 == session.turns ? Result<void>() : no_format("InvalidSessionFormat");
        auto parsed = text ? stored.read(**text, {.max_depth = 512, .refuse_duplicates = true})
                           : std::unexpected(text.error());
        if (!parsed) return parsed.error() == "OutOfMemory" ? std::unexpected(parsed.error()) : not_json();
        auto entry = read_history_entry(stored.root(), pictures, true);
        if (!entry && entry.error() == "OutOfMemory") return std::unexpected(entry.error());
        if (!entry)
            return unfit(place + " has a field the current format can't keep (" + entry.error().text + ")");
        OldEntry old{.at_ms = session.updated_ms};  // when each was said isn't written down
        if (auto* turn = std::get_if<Turn>(&*entry)) {
            if (!is_utf8(turn->user.text))
                return unfit(place +
                             " has a prompt that is not valid UTF-8, which the current format can't keep");
            // An entry without a path names no file; the turn is kept without it.
            std::erase_if(turn->execution.files, [](const TurnFileEntry& file) { return file.path.empty(); });
            old.what = std::move(*turn);
        } else {
            // With no keep_turn and zeros for the rest, nothing from before the compaction is kept
            // beside its summary.
            old.what = OldCompaction{std::move(std::get<CompactedSummary>(*entry)), {}, 0, 0};
        }
        // An error from the callback comes out unchanged, which lets a caller stop early and know
        // its own error again.
        TRY(receive(std::move(old)));
    }
}

// A subagent's session says so there, too.
bool is_marked_child(const Folder& folder) {
    constexpr size_t kMaxControl = 512 << 10;
    auto marks = folder.folder("subagent");
    if (!marks) return false;
    // owner.json counts by merely being there, whereas control.json must parse and hold a
    // parent_id that is a string. Marks that can't be read count as absent.
    if (marks->exists("owner.json").value_or(false)) return true;
    auto text = read_file(*marks, "control.json", kMaxControl);
    auto control = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    return control && (*control)["parent_id"].string();
}

// The first thing that others can write: "" is the folder itself.
std::optional<std::string> written_by_others(const Folder& folder, const std::string& below = {}) {
    auto open_to_others = [](const struct stat& status) {
        // 0022 are the write bits of group and others: 0664 & 0022 leaves 0020 and is reported,
        // 0644 & 0022 leaves 0 and isn't.
        return status.st_mode & 0022 && (S_ISDIR(status.st_mode) || S_ISREG(status.st_mode));
    };
    struct stat status{};
    if (::fstat(folder.fd(), &status) == 0 && open_to_others(status)) return below;
    const std::string prefix = below.empty() ? "" : below + "/";
    for (const std::string& name : folder.names().value_or(std::vector<std::string>()))
        if (auto entry = folder.status(name); entry && open_to_others(*entry)) return prefix + name;
    // The search goes down once, into `subagent`: there `below` is no longer empty and ends it. A
    // name found there comes back with its prefix, as subagent/control.json.
    if (!below.empty()) return {};
    auto marks = folder.folder("subagent");
    return marks ? written_by_others(*marks, "subagent") : std::nullopt;
}

}  // namespace

std::unexpected<Error> no_format(std::string_view why) {
    return unfit("session.json can't be read in any format this zelk knows (" + std::string(why) + ")");
}

// Whatever the format, the id inside must be the one asked for, and a mark in `subagent` makes the
// session a child even if its facts don't say so.
Result<OldSession> read_old_session(const Folder& folder, const std::string& id) {
    if (!folder.exists("session.json").value_or(false)) {
        // Without session.json, authority.json is the sign that the facts stand in the log. With
        // neither, there is no session.
        if (!folder.exists("authority.json").value_or(false)) return fail("NotFound");
        const auto facts = read_logged_facts(folder);
        if (!facts) return unreadable("events.jsonl", facts.error());
        auto session = TRY(read_event_log_facts(folder, facts->root()));
        if (session.id != id) return unfit("events.jsonl names another session");
        session.child = session.child || is_marked_child(folder);
        return session;
    }
    Fd file = TRY(open_facts(folder));
    struct stat status{};
    if (::fstat(file.get(), &status) != 0) return unreadable("session.json", error_from_errno(errno));
    // A file with a second hard link can be changed under another name, outside this folder, so it
    // is refused.
    if (status.st_nlink > 1) return unreadable("session.json", {"SessionPathUnsafe", {}});
    // Stays 0 when the file is above kMaxFacts: at 300 KiB it is neither 3 nor 4 and goes to the
    // streaming reader, which finds the number itself.
    uint64_t schema = 0;
    json::Document document;
    if (static_cast<size_t>(status.st_size) <= kMaxFacts) {
        auto text = read_file(folder, "session.json", kMaxFacts);
        if (!text) return unreadable("session.json", text.error());
        auto parsed = json::Document::parse(*std::move(text), {.max_depth = 512, .refuse_duplicates = true});
        if (!parsed && parsed.error() == "OutOfMemory") return std::unexpected(parsed.error());
        if (!parsed) return not_json();
        document = *std::move(parsed);
        schema = document["schema_version"].unsigned_().value_or(0);
    }
    // An authority.pending.json rules out reading a single document, and so does a failure to tell
    // whether it exists. Schemas 3 and 4 don't ask for it.
    auto session = TRY(schema == 4   ? read_facts(document.root())
                       : schema == 3 ? read_event_log_facts(folder, document.root())
                       : folder.exists("authority.pending.json").value_or(true)
                           ? no_format("SessionAuthorityBoundaryUnavailable")
                           : read_document_facts(std::move(file)));
    if (session.id != id) return unfit("session.json names another session");
    session.child = session.child || is_marked_child(folder);
    return session;
}

// Empty if the file can't be read within 16383 bytes, isn't JSON, has another schema or a title
// that isn't a string. The preview isn't checked, so the title counts without it.
std::optional<OldDisplay> read_old_display(const Folder& folder) {
    constexpr size_t kMaxDisplay = (16 << 10) - 1;
    auto text = read_file(folder, "display.json", kMaxDisplay);
    auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    if (!document || (*document)["schema_version"].unsigned_() != 1 || !(*document)["title"].string())
        return {};
    return OldDisplay{std::string((*document)["title"].text()), std::string((*document)["preview"].text())};
}

// Expects rules that have already failed and just picks the words: those of schema 1 or from a log
// couldn't be migrated, others couldn't be read.
std::string unusable_rules(const Result<std::string>& rules, bool logged) {
    if (!rules) return "permissions.json can't be read (" + std::string(rules.error().name) + ")";
    const auto document = json::Document::parse(*rules);
    const bool earlier = document && (*document)["schema_version"].unsigned_() == 1;
    return fmt::format("{} can't be {} (InvalidPermissionState)", logged ? "permissions" : "permissions.json",
                       earlier || logged ? "migrated" : "read");
}

Result<void> check_only_owner_writes(const Folder& folder, std::string_view id, bool member) {
    const auto name = written_by_others(folder);
    if (!name) return {};
    std::string home(state_folder_label());
    // The quotes close before /sessions, and the shell joins both parts into one path while still
    // expanding the variable.
    if (home.starts_with('$')) home = '"' + home + '"';  // it may hold blanks
    // A file's name may hold control characters, so it goes through printable before people see
    // it. An empty name stands for the folder itself.
    return unfit(
        fmt::format("{}others can write {}, so its files may not be the ones zelk saved; make it "
                    "private with `chmod -R go-w {}/sessions/{}`",
                    member ? fmt::format("its subagent {}: ", id) : "",
                    name->empty() ? "its folder" : printable(*name) + " in its folder", home, id));
}

Result<void> read_old_turns(const Folder& folder, const OldSession& session,
                            const std::function<Result<void>(OldEntry)>& receive) {
    switch (session.layout) {
        case OldSession::Layout::events: return read_events_log(folder, receive);
        case OldSession::Layout::event_log_v1: return read_committed_log(folder, session, receive);
        case OldSession::Layout::single_file: return read_document_turns(folder, session, receive);
    }
    // Reached only by a value outside the enumeration; the callback then gets nothing.
    return {};
}

Result<Turn> read_checkpoint_turn(json::Value checkpoint) {
    // One source serves both the prompt and the execution. If either can't be read, its error is
    // returned and no half-filled turn.
    PictureSource pictures;
    Turn turn{.user = TRY(read_user(checkpoint["user"], pictures)),
              .assistant = {.text = std::string(checkpoint["assistant_source"].text())},
              .execution = TRY(read_turn(checkpoint["execution"], pictures))};
    return turn;
}

}  // namespace zelk::sessions
