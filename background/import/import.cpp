/*
 * Turns the histories of other agents into sessions of our own store. Each history gets an id made
 * from its source and path, so importing again finds the session and skips it, unless what is
 * there has to be replaced. Project folders are gathered along the way and saved in one change at
 * the end, also when a session could not be written. Counting goes through the same reader but
 * writes nothing.
 */
#include "background/import/import.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <string>

#include "background/store/project_folder.h"
#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/store/staged_session.h"
#include "engine/sessions/store/store.h"

namespace zelk::background {
namespace {

using namespace sessions;

// A line of the log holds no more; a longer text ends earlier.
std::string quoted_start(std::string_view text) {
    // The limit is for the quoted text, since escapes make it longer. For 4 MiB of line breaks,
    // each two bytes when quoted, starts of 3 MiB and 1.5 MiB are still too long with their quotes
    // and the ellipsis; 768 KiB fits.
    constexpr size_t kMost = 3 << 20;
    std::string quoted = json::quoted(text);
    for (size_t bytes = kMost; quoted.size() > kMost; bytes /= 2)
        quoted = json::quoted(std::string(utf8_prefix(text, bytes)) + "…");
    return quoted;
}

// Writes one turn in the order of a finished one: started, question, answer, end, committed, all
// with the same number and time. The first failure ends it.
Result<void> add_turn(StagedSession& session, const HistoryTurn& turn, uint64_t number, uint64_t ts) {
    TRY(session.add(TurnStarted{number}, ts));
    // The text arrives as a complete JSON string with its quotes, so the template has none around
    // it.
    TRY(session.add(Item{"user",
                         fmt::format(R"({{"text":{},"images":[],"work_id":null}})", quoted_start(turn.user)),
                         {},
                         number},
                    ts));
    // A question that was never answered comes with an empty text and gets no assistant item.
    if (!trim_white_space(turn.assistant).empty())
        TRY(session.add(
            Item{"assistant",
                 fmt::format(R"({{"text":{},"standalone_response":false}})", quoted_start(turn.assistant)),
                 {},
                 number},
            ts));
    TRY(session.add(Item{"turn_end", R"({"files":[]})", {}, number}, ts));
    return session.add(TurnCommitted{number}, ts);
}

Result<void> write_session(SessionStore& store, const std::string& id, const History& history) {
    using Key = SessionSettingKey;
    // All records carry the time of the history, not that of the import, and it is never zero.
    const uint64_t ts = std::max<uint64_t>(history.updated_ms, 1);
    StagedSession session = TRY(StagedSession::begin(store,
                                                     {.id = id,
                                                      .workspace = history.folder,
                                                      .role = SessionRole::root,
                                                      .host = SessionHost::app,
                                                      .parent = {},
                                                      .forked_from = {}},
                                                     ts, Folder()));
    TRY(session.add(
        SettingChanged{Key::prefs,
                       fmt::format(R"({{"model":"{}","effort":"auto","fast_mode":false}})", kImportedModel),
                       {}},
        ts));
    TRY(session.add(
        SettingChanged{Key::permissions, R"({"schema_version":2,"next_generation":1,"rules":[]})", {}}, ts));
    TRY(session.add(SettingChanged{Key::language, R"("und")", {}}, ts));
    uint64_t number = 0;
    // Turn numbers begin at 1.
    for (const HistoryTurn& turn : history.turns) TRY(add_turn(session, turn, ++number, ts));
    TRY(session.add(SettingChanged{Key::title, json::quoted(history.title), {}}, ts));
    TRY(session.add(Closed{}, ts));
    // Comes last: if any step before it fails, the function returns without publishing.
    return session.publish();
}

// As known ones, each once.
class Projects {
public:
    // Folders are compared by their project_key, so two spellings with the same key count as one
    // project.
    explicit Projects(AppStore& store) : store_(store), all_(store.list("known_projects")) {
        for (const std::string& path : all_) known_.insert(project_key(path));
    }
    const std::vector<std::string>& all() const { return all_; }
    void add(const std::string& folder) {
        const std::string key = project_key(folder);
        // The insertion stands last in the condition, so a folder that is refused leaves no key
        // behind.
        if (!key.empty() && key != "/" && is_folder(folder) && known_.insert(key).second) {
            fresh_.push_back(folder);
            all_.push_back(folder);
        }
    }
    Result<size_t> save() {
        if (fresh_.empty()) return 0;
        // The list is read again inside the change and only the fresh folders are appended, so
        // entries that others have added meanwhile stay. `fresh_` isn't emptied, so call this
        // once.
        TRY(store_.change([&](StoreEdit& edit) {
            std::vector<std::string> all = edit.list("known_projects");
            all.insert(all.end(), fresh_.begin(), fresh_.end());
            edit.set_list("known_projects", all);
        }));
        return fresh_.size();
    }

private:
    AppStore& store_;
    std::set<std::string> known_;
    std::vector<std::string> all_, fresh_;
};

// An earlier version's import left a log that no engine reads; others may have left a folder without one.
bool must_be_made_anew(const Folder& session, std::string_view id) {
    const auto log = session.file("log.jsonl", O_RDONLY);
    // Only a log that doesn't exist calls for a new session. With any other error the session is
    // left as it is.
    if (!log) return log.error() == "FileNotFound";
    std::string start(4096, '\0');
    const ssize_t got = ::pread(log->get(), start.data(), start.size(), 0);
    start.resize(static_cast<size_t>(std::max<ssize_t>(got, 0)));
    // The first line is enough to tell. If it doesn't fit into 4096 bytes or isn't valid JSON, the
    // session is left alone.
    const auto line = json::Document::parse(start.substr(0, start.find('\n')));
    return line && line->root()["host"].text() == "import" && line->root()["id"].text() == id;
}

// The new session keeps the old log, of several the first.
Result<void> make_anew(SessionStore& store, const Folder& old, const std::string& id,
                       const History& history) {
    const Folder* root = TRY(store.root());
    const std::string aside = ".earlier-" + id;
    // A folder of that name may remain from an earlier run and would be in the way of the rename.
    TRY(root->remove_tree(aside));
    TRY(root->rename(id, aside));
    // The id is free now, so the new session can take it. If writing fails, the old folder gets
    // its name back.
    if (auto written = write_session(store, id, history); !written) {
        (void)root->rename(aside, id);
        return written;
    }
    const auto fresh = store.session(id);
    // "log.pre-repair" is tried first, and the first rename that works ends the loop. Whichever
    // log it was, it is called "log.pre-repair" in the new session.
    for (const char* log : {"log.pre-repair", "log.jsonl"})
        if (fresh && old.rename(log, *fresh, "log.pre-repair")) break;
    return root->remove_tree(aside);
}

// The same whenever that file is imported.
std::string imported_session_id(const HistorySource& source, std::string_view path) {
    // The id has the form "imp-claude-" and twelve hex digits. It depends on the path and not on
    // the content: a conversation that has grown since keeps its id and is skipped, while a file
    // that has moved gets a new one.
    return fmt::format("imp-{}-{}", source.id,
                       sha256_hex(std::string(source.id).append(":").append(path)).substr(0, 12));
}

Result<void> import_one(const HistorySource& source, SessionStore& sessions, const History& history,
                        Projects& projects, ImportCounts& counts) {
    const std::string id = imported_session_id(source, history.source);
    const auto there = sessions.session(id);
    if (there && !must_be_made_anew(*there, id)) {
        ++counts.skipped;
        return {};
    }
    const Result<void> written =
        there ? make_anew(sessions, *there, id, history) : write_session(sessions, id, history);
    // "Exists" means that the id was taken between the check above and the writing. That counts as
    // skipped and not as a failure.
    if (!written && written.error() != "Exists") return written;
    if (written) projects.add(history.folder);
    ++(written ? counts.imported : counts.skipped);  // somebody else imports them, too
    return {};
}

}  // namespace

Result<ImportCounts> import_histories(const HistorySource* only, AppStore& store, const Cancel& stop) {
    const auto sessions = SessionStore::of_home();
    ImportCounts counts;
    Projects projects(store);
    Result<void> imported;
    // `only` is compared by address, so it must point into kHistorySources; null means all. The
    // reader gets a copy of the folders, because the callbacks add to that list while it is being
    // read.
    for (const HistorySource& source : kHistorySources) {
        if (only && only != &source) continue;
        // Some keep theirs in the projects, also in those that another agent has just named.
        read_histories(source, std::vector(projects.all()),
                       {.conversation =
                            [&](const History& history) {
                                // The reader can't be stopped from in here, so after the first
                                // failure the remaining conversations are passed over and the
                                // error is kept.
                                if (imported)
                                    imported = import_one(source, *sessions, history, projects, counts);
                            },
                        .project = [&](const std::string& folder) { projects.add(folder); }},
                       stop);
        // The projects found so far are saved even so; the error that is returned is that of the
        // conversation.
        if (!imported) {
            (void)projects.save();
            return fail(imported.error().name,
                        "The conversations could not be saved: " + error_notice(imported.error().name));
        }
    }
    counts.projects = TRY(projects.save());
    return counts;
}

std::vector<HistoryCounts> count_histories(const AppStore& store, const Cancel& stop) {
    std::vector<HistoryCounts> all;
    for (const HistorySource& source : kHistorySources) {
        HistoryCounts counts;
        std::set<std::string> folders;
        // Uses the stored projects only, not folders that turn up while counting. Conversations
        // that were imported before are counted as well.
        read_histories(source, store.list("known_projects"),
                       {.conversation =
                            [&](const History& history) {
                                ++counts.sessions;
                                if (is_folder(history.folder)) folders.insert(history.folder);
                            },
                        .project = [&](std::string folder) { folders.insert(std::move(folder)); }},
                       stop);
        // Folders are told apart by their exact path, and those already known as projects count,
        // too.
        counts.projects = folders.size();
        all.push_back(counts);
    }
    return all;
}

}  // namespace zelk::background
