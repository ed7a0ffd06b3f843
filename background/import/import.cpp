#include "background/import/import.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "background/store/project_folder.h"
#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/text/letters.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/store/staged_session.h"
#include "engine/sessions/store/store.h"

namespace zelk::background {
namespace {

using namespace sessions;

Result<void> add_turn(StagedSession& session, const HistoryTurn& turn, uint64_t number, uint64_t ts) {
    TRY(session.add(TurnStarted{number}, ts));
    TRY(session.add(Item{"user",
                         fmt::format(R"({{"text":{},"images":[],"work_id":null}})", json::quoted(turn.user)),
                         {},
                         number},
                    ts));
    if (!trim_white_space(turn.assistant).empty())
        TRY(session.add(
            Item{"assistant",
                 fmt::format(R"({{"text":{},"standalone_response":false}})", json::quoted(turn.assistant)),
                 {},
                 number},
            ts));
    TRY(session.add(Item{"turn_end", R"({"files":[]})", {}, number}, ts));
    return session.add(TurnCommitted{number}, ts);
}

Result<void> write_session(SessionStore& store, const std::string& id, const History& history) {
    using Key = SessionSettingKey;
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
    for (const HistoryTurn& turn : history.turns) TRY(add_turn(session, turn, ++number, ts));
    TRY(session.add(SettingChanged{Key::title, json::quoted(history.title), {}}, ts));
    TRY(session.add(Closed{}, ts));
    return session.publish();
}

// As known ones, each once.
class Projects {
public:
    explicit Projects(AppStore& store) : store_(store) {
        for (const std::string& path : store.list("known_projects")) known_.insert(project_key(path));
    }
    void add(const std::string& folder) {
        const std::string key = project_key(folder);
        if (!key.empty() && key != "/" && is_folder(folder) && known_.insert(key).second)
            fresh_.push_back(folder);
    }
    Result<size_t> save() {
        if (fresh_.empty()) return 0;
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
    std::vector<std::string> fresh_;
};

Result<void> import_one(const HistorySource& source, SessionStore& sessions, const History& history,
                        ImportCounts& counts) {
    const std::string id = imported_session_id(source, history.source);
    if (sessions.session(id)) {
        ++counts.skipped;
        return {};
    }
    if (auto written = write_session(sessions, id, history); !written) {
        if (written.error() != "Exists") return written;
        ++counts.skipped;  // somebody else imports them, too
        return {};
    }
    ++counts.imported;
    return {};
}

}  // namespace

std::string imported_session_id(const HistorySource& source, std::string_view path) {
    return fmt::format("imp-{}-{}", source.id,
                       sha256_hex(std::string(source.id).append(":").append(path)).substr(0, 12));
}

Result<ImportCounts> import_histories(const HistorySource* only, AppStore& store, const Cancel& stop) {
    const auto sessions = SessionStore::of_home();
    ImportCounts counts;
    Projects projects(store);
    Result<void> failed;
    for (const HistorySource& source : kHistorySources) {
        if (only && only != &source) continue;
        read_histories(source, store.list("known_projects"),
                       {.conversation =
                            [&](const History& history) {
                                if (failed) failed = import_one(source, *sessions, history, counts);
                            },
                        .project = [&](const std::string& folder) { projects.add(folder); }},
                       stop);
        if (!failed)
            return fail(failed.error().name,
                        "The conversations could not be saved: " + error_notice(failed.error().name));
    }
    counts.projects = TRY(projects.save());
    return counts;
}

std::vector<HistoryCounts> count_histories(const AppStore& store, const Cancel& stop) {
    std::vector<HistoryCounts> all;
    for (const HistorySource& source : kHistorySources) {
        HistoryCounts counts;
        std::set<std::string> folders;
        read_histories(source, store.list("known_projects"),
                       {.conversation =
                            [&](const History& history) {
                                ++counts.sessions;
                                if (is_folder(history.folder)) folders.insert(history.folder);
                            },
                        .project = [&](std::string folder) { folders.insert(std::move(folder)); }},
                       stop);
        counts.projects = folders.size();
        all.push_back(counts);
    }
    return all;
}

}  // namespace zelk::background
