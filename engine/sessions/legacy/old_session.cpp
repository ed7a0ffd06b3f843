#include "engine/sessions/legacy/old_session.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/config/words.h"
#include "engine/sessions/legacy/event_log_v1.h"
#include "engine/sessions/legacy/events_log.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/item_check.h"
#include "engine/sessions/records/turn_json.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxDocument = 256 << 20, kMaxFacts = 64 << 10;

std::unexpected<Error> unfit(std::string sentence) {
    return fail("InvalidSessionFormat", std::move(sentence));
}
std::unexpected<Error> unreadable(std::string_view file, const Error& error) {
    if (error == "OutOfMemory") return std::unexpected(error);
    if (error == "FileNotFound") return unfit(std::string(file) + " is missing");
    return unfit(std::string(file) + " can't be read (" + std::string(error.name) + ")");
}

bool is_folder_path(std::string_view path) { return path.starts_with('/') && path.size() <= 4096; }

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
    for (json::Member member : root.members())
        if (std::ranges::find(kKnown, member.key) == std::end(kKnown))
            return unfit("session.json InvalidSessionMetadata");
    OldSession session {
        .id = std::string(root["id"].text()),
        .origin_workspace = std::string(root["origin_workspace_root"].text()),
        .workspace = std::string(root["workspace_root"].text()), .language = TRY(language_of(root))
        , .title = std::string(root["title"].text()),
            .created_ms = root["created_at_ms"].integer().value_or(-1),
            .updated_ms = root["updated_at_ms"].integer().value_or(-1),
            .child = root["subagent_child"].boolean().value_or(false)
    };
    const auto effort = config::parse_effort(root["effort"].text());
    if (!effort) return unfit("session.json has an unknown effort");
    const auto provider = read_provider(root["provider"]);
    const std::string_view model = root["model"].text();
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

// Schemas 1 and 2: all in one document.
Result<OldSession> read_document_facts(json::Value root) {
    OldSession session {
        .id = std::string(root["id"].text()), .workspace = std::string(root["workspace_root"].text()),
        .language = TRY(language_of(root))
        , .created_ms = std::max<int64_t>(0, root["created_at_ms"].integer().value_or(-1)),
            .updated_ms = std::max<int64_t>(0, root["updated_at_ms"].integer().value_or(-1)),
            .layout = OldSession::Layout::single_file
    };
    session.origin_workspace = session.workspace;
    const json::Value history = root["history"];
    if (!history.is(json::Kind::array) || root["history_len"].unsigned_() != history.size() ||
        !root["created_at_ms"].integer() || !root["updated_at_ms"].integer())
        return unfit("session.json can't be read in any format this zelk knows (InvalidSessionFormat)");
    return session;
}

Result<json::Document> read_document(const Folder& folder) {
    auto text = read_file(folder, "session.json", kMaxDocument);
    if (!text) return unreadable("session.json", text.error());
    auto document = json::Document::parse(*std::move(text), {.max_depth = 512, .refuse_duplicates = true});
    if (!document && document.error() == "OutOfMemory") return std::unexpected(document.error());
    if (!document) return unfit("session.json is not valid JSON");
    return document;
}

Result<void> read_document_turns(const Folder& folder, const OldSession& session,
                                 const std::function<Result<void>(OldEntry)>& receive) {
    const json::Document document = TRY(read_document(folder));
    PictureSource pictures;
    size_t number = 0, turns = 0;
    for (json::Value stored : document["history"].items()) {
        const std::string place = "session.json turn " + std::to_string(++number);
        auto entry = read_history_entry(stored, pictures, true);
        if (!entry && entry.error() == "OutOfMemory") return std::unexpected(entry.error());
        if (!entry)
            return unfit(place + " has a field the current format can't keep (" + entry.error().text + ")");
        OldEntry old{.at_ms = session.updated_ms};
        if (auto* turn = std::get_if<Turn>(&*entry)) {
            if (!is_utf8(turn->user.text))
                return unfit(place +
                             " has a prompt that is not valid UTF-8, which the current format can't keep");
            std::erase_if(turn->execution.files, [](const TurnFileEntry& file) { return file.path.empty(); });
            ++turns;
            old.what = std::move(*turn);
        } else {
            old.what = OldCompaction{std::move(std::get<CompactedSummary>(*entry)), {}, 0, 0};
        }
        TRY(receive(std::move(old)));
    }
    return {};
}

}  // namespace

Result<OldSession> read_old_session(const Folder& folder, const std::string& id) {
    if (!folder.exists("session.json").value_or(false)) return fail("NotFound");
    const json::Document document = TRY(read_document(folder));
    const auto schema = document["schema_version"].unsigned_().value_or(0);
    if (schema < 1 || schema > 4) return fail("NotFound");
    if (schema == 4 && document.text().size() > kMaxFacts)
        return unfit("session.json SessionMetadataTooLarge");
    auto session = TRY(schema == 4   ? read_facts(document.root())
                       : schema == 3 ? read_event_log_facts(folder, document.root())
                                     : read_document_facts(document.root()));
    if (session.id != id) return unfit("session.json names another session");
    return session;
}

Result<void> read_old_turns(const Folder& folder, const OldSession& session,
                            const std::function<Result<void>(OldEntry)>& receive) {
    switch (session.layout) {
        case OldSession::Layout::events: return read_events_log(folder, receive);
        case OldSession::Layout::event_log_v1: return read_committed_log(folder, session, receive);
        case OldSession::Layout::single_file: return read_document_turns(folder, session, receive);
    }
    return {};
}

Result<Turn> read_checkpoint_turn(json::Value checkpoint) {
    PictureSource pictures;
    Turn turn {
        .user = TRY(read_user(checkpoint["user"], pictures))
        , .assistant = {.text = std::string(checkpoint["assistant_source"].text())},
            .execution = TRY(read_turn(checkpoint["execution"], pictures))
    };
    return turn;
}

}  // namespace zelk::sessions
