#include "engine/sessions/legacy/event_log_v1.h"

#include <fcntl.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/lines.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/turn_json.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxSmall = 16 << 10, kChunk = 4 << 20;
constexpr std::string_view kFormat = "event_log_v1";

bool is_id(std::string_view text) {
    return text.size() == 32 &&
           std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

struct Marker {
    std::string generation, last_event;
    uint64_t seq{}, bytes{};
};

class EventLog {
public:
    EventLog(const Marker& marker, const std::function<Result<void>(OldEntry)>& receive)
        : marker_(marker), receive_(receive) {}

    // The last replacement of the state that was finished: all before it counts no more.
    Result<void> look(Fd file) {
        return read(std::move(file), [this](std::string_view kind, json::Value payload) -> Result<void> {
            if (kind == "state_replacement_started") started_ = seq_;
            if (kind == "state_replacement_committed") {
                if (!started_) return fail("InvalidReplacement");
                from_ = std::exchange(started_, 0);
                size_ = payload["encoded_bytes"].unsigned_().value_or(0);
                digest_ = payload["sha256"].text();
            }
            return {};
        });
    }

    Result<void> hand_out(Fd file) {
        TRY(read(std::move(file), [this](std::string_view kind, json::Value payload) -> Result<void> {
            if (seq_ < from_) return {};
            if (kind == "state_replacement_chunk") return chunk(payload);
            if (kind == "state_replacement_committed") return replace();
            if (kind == "history_turn_committed") return entry(payload["turn"]);
            if (kind == "recovery_checkpoint_set") return checkpoint(payload["checkpoint"]);
            if (kind == "recovery_checkpoint_cleared") open_.reset();
            return {};
        }));
        if (!open_) return {};
        return receive_({.what = *std::move(open_), .at_ms = at_, .open = true});
    }

private:
    using Take = std::function<Result<void>(std::string_view kind, json::Value payload)>;

    Result<void> read(Fd file, const Take& take) {
        OldLines lines(std::move(file), marker_.bytes);
        json::Document document;
        std::string last_event;
        seq_ = 0;
        while (auto line = TRY(lines.next())) {
            TRY(document.read(*line, {.max_depth = 512, .refuse_duplicates = true}));
            const json::Value root = document.root();
            if (root["schema_version"].unsigned_() != 1 || root.size() != 7 ||
                !is_id(root["event_id"].text()))
                return fail("InvalidEventFrame");
            if (root["seq"].unsigned_() != ++seq_) return fail("NonContiguousSequence");
            if (root["log_generation"].text() != marker_.generation) return fail("GenerationChanged");
            at_ = std::max(at_, root["timestamp_ms"].integer().value_or(0));
            last_event = root["event_id"].text();
            TRY(take(root["kind"].text(), root["payload"]));
        }
        if (seq_ != marker_.seq || last_event != marker_.last_event || lines.end() != marker_.bytes)
            return fail("InvalidSessionFormat");
        return {};
    }

    Result<void> chunk(json::Value payload) {
        auto bytes = from_base64(payload["base64"].text());
        if (!bytes || bytes->size() > kChunk || payload["raw_bytes"].unsigned_() != bytes->size() ||
            payload["chunk_sha256"].text() != sha256_hex(*bytes))
            return fail("InvalidReplacement");
        state_ += *bytes;
        return {};
    }

    Result<void> replace() {
        if (state_.size() != size_ || sha256_hex(state_) != digest_) return fail("InvalidReplacement");
        const auto state = TRY(json::Document::parse(std::exchange(state_, {}), {.max_depth = 512}));
        if (json::Value rules = state["permission_state"])
            TRY(receive_({.what = OldRules{std::string(rules.raw())}, .at_ms = at_}));
        for (json::Value stored : state["history"].items()) TRY(entry(stored));
        if (json::Value stored = state["recovery_checkpoint"]) TRY(checkpoint(stored));
        return {};
    }

    Result<void> entry(json::Value stored) {
        PictureSource pictures;
        auto read = TRY(read_history_entry(stored, pictures));
        OldEntry entry{.at_ms = at_};
        if (auto* turn = std::get_if<Turn>(&read))
            entry.what = std::move(*turn);
        else
            entry.what = OldCompaction{std::move(std::get<CompactedSummary>(read)), {}, 0, 0};
        return receive_(std::move(entry));
    }

    Result<void> checkpoint(json::Value stored) {
        open_ = TRY(read_checkpoint_turn(stored));
        return {};
    }

    const Marker& marker_;
    const std::function<Result<void>(OldEntry)>& receive_;
    uint64_t seq_ = 0, started_ = 0, from_ = 0, size_ = 0;
    int64_t at_ = 0;
    std::string digest_, state_;
    std::optional<Turn> open_;  // that was cut off last
};

Result<Marker> read_marker(const Folder& folder, const std::string& id) {
    auto file = TRY(folder.file("events.jsonl", O_RDONLY));
    OldLines lines(std::move(file));
    const auto first = TRY(lines.next());
    if (!first) return fail("InvalidSessionFormat");
    const auto start = TRY(json::Document::parse(std::string(*first), {.max_depth = 512}));
    Marker marker{.generation = std::string(start["log_generation"].text())};
    if (!is_id(marker.generation) || start["kind"].text() != "session_started")
        return fail("InvalidSessionFormat");
    auto text = read_file(folder, "commit." + marker.generation + ".json", kMaxSmall);
    if (!text) return fail("InvalidSessionFormat");
    const auto stored = TRY(json::Document::parse(*std::move(text)));
    marker.last_event = stored["through_event_id"].text();
    marker.seq = stored["through_seq"].unsigned_().value_or(0);
    marker.bytes = stored["through_event_log_bytes"].unsigned_().value_or(0);
    if (stored["schema_version"].unsigned_() != 1 || stored.root().size() != 6 ||
        stored["session_id"].text() != id || stored["log_generation"].text() != marker.generation ||
        !marker.bytes)
        return fail("InvalidSessionFormat");
    return marker;
}

}  // namespace

Result<OldSession> read_event_log_facts(const Folder& folder, json::Value manifest) {
    if (folder.exists("authority.pending.json").value_or(true))
        return no_format("SessionAuthorityBoundaryUnavailable");
    auto text = read_file(folder, "authority.json", kMaxSmall);
    if (!text) return text.error() == "FileNotFound" ? fail("NotFound") : no_format(text.error().name);
    const auto authority = json::Document::parse(*std::move(text));
    const std::string_view id = manifest["id"].text();
    if (!authority || (*authority)["schema_version"].unsigned_() != 1 ||
        (*authority)["storage_format"].text() != kFormat || (*authority)["session_id"].text() != id ||
        !is_id((*authority)["authority_id"].text()))
        return no_format("InvalidSessionFormat");

    OldSession session{.id = std::string(id),
                       .origin_workspace = std::string(manifest["origin_workspace_root"].text()),
                       .workspace = std::string(manifest["workspace_root"].text()),
                       .language = std::string(trim(manifest["conversation_language"].text())),
                       .created_ms = manifest["created_at_ms"].integer().value_or(-1),
                       .updated_ms = manifest["updated_at_ms"].integer().value_or(-1),
                       .turns = manifest["history_len"].unsigned_(),
                       .layout = OldSession::Layout::event_log_v1};
    auto model = read_model_choice(std::string(manifest["preferences"].raw()));
    const auto is_path = [](std::string_view path) { return path.starts_with('/') && path.size() <= 4096; };
    if (manifest["storage_format"].text() != kFormat || !model || session.created_ms < 0 ||
        session.updated_ms < 0 || session.language.empty() || session.language.size() > 24 ||
        !is_path(session.origin_workspace) || !is_path(session.workspace))
        return no_format("InvalidManifest");
    session.model = *std::move(model);
    if (auto file = folder.file("events.jsonl", O_RDONLY)) {
        OldLines lines(*std::move(file));
        auto first = lines.next();
        auto start = first && *first ? json::Document::parse(std::string(**first), {.max_depth = 512})
                                     : fail("InvalidSessionFormat");
        session.child = start && (*start)["payload"]["subagent_child"].boolean().value_or(false);
    }
    return session;
}

Result<json::Document> read_logged_facts(const Folder& folder) {
    OldLines lines(TRY(folder.file("events.jsonl", O_RDONLY)));
    const auto first = TRY(lines.next());
    if (!first) return fail("InvalidSessionFormat");
    const auto start = TRY(json::Document::parse(std::string(*first), {.max_depth = 512}));
    const json::Value payload = start["payload"];
    if (start["kind"].text() != "session_started" || !payload.is(json::Kind::object))
        return fail("InvalidSessionFormat");
    std::string facts(payload.raw());
    facts.pop_back();
    facts += R"(,"storage_format":"event_log_v1","updated_at_ms":)" +
             std::to_string(payload["created_at_ms"].integer().value_or(0)) + "}";
    return json::Document::parse(std::move(facts));
}

Result<void> read_committed_log(const Folder& folder, const OldSession& session,
                                const std::function<Result<void>(OldEntry)>& receive) {
    Error of_receiver;
    const std::function<Result<void>(OldEntry)> hand_on = [&](OldEntry entry) -> Result<void> {
        auto received = receive(std::move(entry));
        if (!received) of_receiver = received.error();
        return received;
    };
    auto read = [&]() -> Result<void> {
        const Marker marker = TRY(read_marker(folder, session.id));
        EventLog log(marker, hand_on);
        Fd file = TRY(folder.file("events.jsonl", O_RDONLY));
        TRY(log.look(std::move(file)));
        file = TRY(folder.file("events.jsonl", O_RDONLY));
        return log.hand_out(std::move(file));
    }();
    if (read || read.error() == "OutOfMemory") return read;
    if (!of_receiver.name.empty()) return std::unexpected(of_receiver);
    trace("convert", "{}: its log can't be read: {} {}", session.id, read.error().name, read.error().text);
    return no_format(read.error().name);
}

}  // namespace zelk::sessions
