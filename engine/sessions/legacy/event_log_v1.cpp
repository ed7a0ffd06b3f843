/*
 * Reads a session kept as a log of JSON events and turns it into the entries and facts that the
 * converter works with. A commit file, named after the generation in the log's first event, says
 * where the log must end, and EventLog then goes through the log twice: look() finds where the
 * current state begins, and hand_out() passes entries from there to a receiver. Facts such as the
 * workspace, language and model build up on the way. The session's manifest is a quicker source
 * for the same facts, and the log is replayed for them when the manifest doesn't match its length.
 */
#include "engine/sessions/legacy/event_log_v1.h"

#include <fcntl.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/sessions/legacy/lines.h"
#include "engine/sessions/legacy/object_stream.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/turn_json.h"

namespace zelk::sessions {
namespace {

// kMaxSmall, 16 KiB, is the limit given when reading the authority and commit files. kChunk, 4
// MiB, is the decoded size of a replacement chunk other than the last, so changing it would make
// existing logs fail replace().
constexpr size_t kMaxSmall = 16 << 10, kChunk = 4 << 20;
constexpr std::string_view kFormat = "event_log_v1";

bool is_id(std::string_view text) { return is_hex(text, 32); }

// The end of the committed log: next() accepts the end of the lines only if the sequence number,
// the last event id and the byte position all agree with these.
struct Marker {
    std::string generation, last_event;
    uint64_t seq{}, bytes{};
};

// What changed since the session began.
struct LoggedFacts {
    std::string workspace, language;
    std::optional<ModelChoice> model;
    int64_t updated_ms{};
};

// Call look() before hand_out() on the same object, with a freshly opened file for each: look()
// leaves behind from_ and the latest timestamp, which hand_out() relies on.
class EventLog {
public:
    EventLog(const Marker& marker, const std::function<Result<void>(OldEntry)>& receive)
        : marker_(marker), receive_(receive) {}

    // The last replacement of the state: all before it counts no more.
    Result<void> look(Fd file) {
        begin(std::move(file));
        // Starts and commits must alternate. A second start before a commit, a commit without a
        // start, or a log that ends between the two is refused before the receiver has been given
        // anything.
        bool open = false;
        while (TRY(next())) {
            // Later starts overwrite earlier ones. With starts at 5 and 20, from_ ends as 20 and
            // turns committed at 3 or 12 are not handed out. Without a start it stays 0, which
            // lets the whole log through.
            if (kind_ == "state_replacement_started") from_ = seq_;
            if (kind_ == "state_replacement_started" || kind_ == "state_replacement_committed") {
                if (open == (kind_ == "state_replacement_started")) return fail("InvalidReplacement");
                open = !open;
            }
        }
        return open ? fail("InvalidSessionFormat") : Result<void>();
    }

    Result<void> hand_out(Fd file) {
        begin(std::move(file));
        while (TRY(next())) {
            // Facts are taken even from events before from_, because the session's start and its
            // later changes of workspace or preferences may lie there.
            TRY(take_facts());
            if (seq_ < from_) continue;
            // replace() reads on through the chunks to the commit event, so kind_ is
            // "state_replacement_committed" when it returns and the tests below don't match.
            if (kind_ == "state_replacement_started") TRY(replace());
            if (kind_ == "history_turn_committed") TRY(entry(payload()["turn"]));
            if (kind_ == "recovery_checkpoint_set") TRY(checkpoint(payload()["checkpoint"]));
            if (kind_ == "recovery_checkpoint_cleared") open_.reset();
        }
        // The unfinished turn goes out last, after the committed entries, and only if no later
        // event cleared it.
        if (!open_) return {};
        return receive_({.what = *std::move(open_), .at_ms = facts_.updated_ms, .open = true});
    }

    const LoggedFacts& facts() const { return facts_; }

private:
    static constexpr json::ParseOptions kStrict = {.max_depth = 512, .refuse_duplicates = true};

    // Rewinds the per-pass state but leaves from_ and facts_ alone. After look(), updated_ms is
    // therefore already the latest time in the whole log when hand_out() begins.
    void begin(Fd file) {
        lines_.emplace(std::move(file), marker_.bytes);
        last_event_.clear();
        seq_ = 0;
    }

    // The next event, good until the one after it. At the end the log must be where its marker says.
    Result<bool> next() {
        const auto line = TRY(lines_->next());
        if (!line) {
            if (seq_ != marker_.seq || last_event_ != marker_.last_event || lines_->end() != marker_.bytes)
                return fail("InvalidSessionFormat");
            return false;
        }
        TRY(document_.read(*line, kStrict));
        const json::Value root = document_.root();
        // A missing or non-integer time becomes -1 and fails the range check below.
        const int64_t at = root["timestamp_ms"].integer().value_or(-1);
        if (root["schema_version"].unsigned_() != 1 || root.size() != 7 || !is_id(root["event_id"].text()) ||
            at < 0 || !payload().is(json::Kind::object))
            return fail("InvalidEventFrame");
        // The counter is raised before comparing, so the first event must carry 1 and a gap or a
        // repeat fails.
        if (root["seq"].unsigned_() != ++seq_) return fail("NonContiguousSequence");
        if (root["log_generation"].text() != marker_.generation) return fail("GenerationChanged");
        facts_.updated_ms = std::max(facts_.updated_ms, at);
        last_event_ = root["event_id"].text();
        kind_ = root["kind"].text();
        return true;
    }
    json::Value payload() const { return document_["payload"]; }

    Result<void> take_facts() {
        const json::Value told = payload();
        const bool starts = kind_ == "session_started";
        // The start event and sequence number 1 must go together: another kind at 1 means the
        // start is missing, and a start further on would change the session's identity.
        if (starts != (seq_ == 1)) return fail(starts ? "ImmutableSessionIdentity" : "MissingSessionStarted");
        if (kind_ == "workspace_rebound") {
            // A rebind must name the workspace known so far and move to a different one, so the
            // moves form an unbroken chain.
            if (told["previous_workspace_root"].text() != facts_.workspace ||
                told["workspace_root"].text() == facts_.workspace)
                return fail("ImmutableSessionIdentity");
            facts_.workspace = told["workspace_root"].text();
        }
        if (starts) {
            facts_.workspace = told["workspace_root"].text();
            facts_.model = TRY(read_model_choice(std::string(told["preferences"].raw())));
        }
        if (kind_ == "preferences_changed" && facts_.model) TRY(change_model(told));
        if (auto language = told["conversation_language"].string()) facts_.language = *language;
        return {};
    }

    // Fields absent from the event keep their present value. An unknown provider or effort fails
    // the read instead of being passed over.
    Result<void> change_model(json::Value told) {
        ModelChoice& model = *facts_.model;
        if (told["provider"]) {
            const auto provider = read_provider(told["provider"]);
            if (!provider) return fail("InvalidEventFrame");
            model.provider = *provider;
        }
        if (auto name = told["model"].string()) model.model = *name;
        if (auto effort = told["effort"].string()) {
            const auto known = config::parse_effort(*effort);
            if (!known) return fail("InvalidEventFrame");
            model.effort = *known;
        }
        model.fast_mode = told["fast_mode"].boolean().value_or(model.fast_mode);
        model.ultrafast_mode = told["ultrafast_mode"].boolean().value_or(model.ultrafast_mode);
        return {};
    }

    // The new state comes in chunks, and may be larger than memory.
    Result<void> replace() {
        constexpr size_t kMaxEntry = 256 << 20, kMaxValue = 64 << 20;
        // Copied, because next() reuses document_ and the views into the start event would not
        // outlive the first chunk.
        const std::string id(payload()["replacement_id"].text()), digest(payload()["sha256"].text());
        const uint64_t size = payload()["encoded_bytes"].unsigned_().value_or(0);
        const uint64_t count = payload()["chunk_count"].unsigned_().value_or(0);
        // Rounds up without overflowing near the top of the range: 4194304 bytes need 1 chunk and
        // 4194305 need 2. The size of 0 is refused first, since 0 - 1 would wrap around.
        if (size == 0 || count != (size - 1) / kChunk + 1) return fail("InvalidReplacement");
        Sha256 all;
        uint64_t index = 0;
        // The stream calls this when it wants more text, so parsing the state is what moves the
        // log forward. A piece left empty tells it that the chunks are used up.
        ObjectStream state([&](std::string& piece) -> Result<void> {
            piece.clear();
            if (index == count) return {};
            const bool more = TRY(next());
            // For 10 MiB the three chunks must hold 4, 4 and 2 MiB. The subtraction can't wrap, as
            // index is below count here.
            const uint64_t expected = std::min<uint64_t>(kChunk, size - index * kChunk);
            auto bytes = from_base64(payload()["base64"].text());
            if (!more || kind_ != "state_replacement_chunk" || payload()["replacement_id"].text() != id ||
                payload()["chunk_index"].unsigned_() != index || !bytes || bytes->size() != expected ||
                payload()["raw_bytes"].unsigned_() != expected ||
                payload()["chunk_sha256"].text() != sha256_hex(*bytes))
                return fail("InvalidReplacement");
            ++index;
            all.add(*bytes);
            piece = *std::move(bytes);
            return {};
        });
        // A turn left open before the replacement belongs to the discarded state; the new state
        // brings its own checkpoint if it has one.
        open_.reset();
        json::Document value;
        while (const auto key = TRY(state.next())) {
            if (*key == "history") {
                // History is parsed one entry at a time, so the size limit applies to a single
                // entry and not to the whole conversation. Entries reach the receiver before the
                // digest of the full state is compared, so it may already hold some when this
                // fails.
                while (const auto stored = TRY(state.element(kMaxEntry))) {
                    TRY(value.read(*stored, kStrict));
                    TRY(entry(value.root()));
                }
                continue;
            }
            constexpr std::string_view kTaken[] = {"workspace_root", "conversation_language", "preferences",
                                                   "permission_state", "recovery_checkpoint"};
            // Other keys are passed over without asking for their value; the next call for a key
            // moves beyond it.
            if (std::ranges::find(kTaken, *key) == std::end(kTaken)) continue;
            const std::string text = TRY(state.value(kMaxValue));
            TRY(value.read(text, kStrict));
            if (*key == "workspace_root") facts_.workspace = value.root().text();
            if (*key == "conversation_language") facts_.language = value.root().text();
            if (*key == "preferences") facts_.model = TRY(read_model_choice(text));
            if (*key == "permission_state")
                TRY(receive_({.what = OldRules{text}, .at_ms = facts_.updated_ms}));
            if (*key == "recovery_checkpoint") TRY(checkpoint(value.root()));
        }
        // The index test catches a state object that closes before the announced chunks have been
        // read. The digest covers the decoded bytes of the chunks in order.
        if (index != count || hex(all.finish()) != digest) return fail("InvalidReplacement");
        const bool more = TRY(next());
        if (!more || kind_ != "state_replacement_committed" || payload()["replacement_id"].text() != id)
            return fail("InvalidReplacement");
        return {};
    }

    Result<void> entry(json::Value stored) {
        PictureSource pictures;
        auto read = TRY(read_history_entry(stored, pictures));
        // The log's latest time stands in where an entry has none of its own; a turn with a
        // summary uses its completion time instead.
        OldEntry entry{.at_ms = facts_.updated_ms};
        if (auto* turn = std::get_if<Turn>(&read)) {
            if (const auto& summary = turn->execution.turn_summary) entry.at_ms = summary->completed_at_ms;
            entry.what = std::move(*turn);
        } else {
            entry.what = OldCompaction{std::move(std::get<CompactedSummary>(read)), {}, 0, 0};
        }
        return receive_(std::move(entry));
    }

    Result<void> checkpoint(json::Value stored) {
        open_ = TRY(read_checkpoint_turn(stored));
        return {};
    }

    // Both are references, so the marker and the receiver must outlive this object; read_log()
    // keeps them in its own scope.
    const Marker& marker_;
    const std::function<Result<void>(OldEntry)>& receive_;
    std::optional<OldLines> lines_;
    json::Document document_;
    std::string kind_, last_event_;
    uint64_t seq_ = 0, from_ = 0;
    LoggedFacts facts_;
    // Held back until the end, since a later checkpoint can overwrite it and a clear or a
    // replacement can drop it.
    std::optional<Turn> open_;  // that was cut off last
};

// The generation must be known before the commit file can be found, so the log's first line is
// read ahead of the marker.
Result<Marker> read_marker(const Folder& folder, const std::string& id) {
    auto file = TRY(folder.file("events.jsonl", O_RDONLY));
    OldLines lines(std::move(file));
    const auto first = TRY(lines.next());
    if (!first) return fail("InvalidSessionFormat");
    const auto start = TRY(json::Document::parse(std::string(*first), {.max_depth = 512}));
    Marker marker{.generation = std::string(start["log_generation"].text())};
    // The generation becomes part of a file name below, so it has to be 32 hex digits first; that
    // also keeps path separators out.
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

Result<void> read_log(const Folder& folder, const std::string& id,
                      const std::function<Result<void>(OldEntry)>& receive, LoggedFacts& facts) {
    // Remembers a failure that came from the receiver, so that it can be told apart from a fault
    // in the log once both have come back through the same result.
    Error of_receiver;
    const std::function<Result<void>(OldEntry)> hand_on = [&](OldEntry entry) -> Result<void> {
        auto received = receive(std::move(entry));
        if (!received) of_receiver = received.error();
        return received;
    };
    auto read = [&]() -> Result<void> {
        const Marker marker = TRY(read_marker(folder, id));
        EventLog log(marker, hand_on);
        Fd file = TRY(folder.file("events.jsonl", O_RDONLY));
        TRY(log.look(std::move(file)));
        // Opened again because the first pass consumed its descriptor.
        file = TRY(folder.file("events.jsonl", O_RDONLY));
        TRY(log.hand_out(std::move(file)));
        // Reached only when both passes succeed, so the caller's facts stay untouched on failure.
        facts = log.facts();
        return {};
    }();
    // Running out of memory and the receiver's own errors go back unchanged, as they say nothing
    // about the log. Other failures are traced and reported as an unreadable format.
    if (read || read.error() == "OutOfMemory") return read;
    if (!of_receiver.name.empty()) return std::unexpected(of_receiver);
    trace("convert", "{}: its log can't be read: {} {}", id, read.error().name, read.error().text);
    return no_format(read.error().name);
}

// Of a session that went on after its manifest was written.
void catch_up(const Folder& folder, OldSession& session) {
    LoggedFacts facts;
    uint64_t turns = 0;
    const auto read = read_log(
        folder, session.id,
        [&](const OldEntry& entry) -> Result<void> {
            // Permission rules are not part of the conversation. Compactions and a turn left open
            // do count.
            turns += !std::holds_alternative<OldRules>(entry.what);
            return {};
        },
        facts);
    // The session keeps its manifest values as a whole, since nothing is assigned before this
    // point.
    if (!read) return;  // who wants the conversation learns why
    session.workspace = facts.workspace;
    session.language = trim(facts.language);
    session.model = facts.model;
    session.updated_ms = facts.updated_ms;
    session.turns = turns;
}

}  // namespace

Result<OldSession> read_event_log_facts(const Folder& folder, json::Value manifest) {
    // If the check itself fails, the file is taken to be there and the session is refused.
    if (folder.exists("authority.pending.json").value_or(true))
        return no_format("SessionAuthorityBoundaryUnavailable");
    auto text = read_file(folder, "authority.json", kMaxSmall);
    // A missing authority file means there is no such session, while one that can't be read is a
    // format error.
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
    auto file = folder.file("events.jsonl", O_RDONLY);
    // Without a log that opens, the manifest's facts are returned as they are, and child keeps its
    // default.
    if (!file) return session;
    struct stat status{};
    const auto told = manifest["event_log_bytes"].unsigned_();
    // True if the manifest gives no log length, or one that differs from the file's size. If the
    // size can't be had, a given length is believed. This must be worked out before the descriptor
    // is moved into the line reader.
    const bool behind =
        !told || (::fstat(file->get(), &status) == 0 && *told != static_cast<uint64_t>(status.st_size));
    OldLines lines(*std::move(file));
    auto first = lines.next();
    auto start = first && *first ? json::Document::parse(std::string(**first), {.max_depth = 512})
                                 : fail("InvalidSessionFormat");
    // An unreadable first line counts as not being a child; it doesn't fail the call.
    session.child = start && (*start)["payload"]["subagent_child"].boolean().value_or(false);
    if (behind) catch_up(folder, session);
    return session;
}

// Builds a manifest-like document from the start event alone, without needing the commit file or
// the rest of the log.
Result<json::Document> read_logged_facts(const Folder& folder) {
    OldLines lines(TRY(folder.file("events.jsonl", O_RDONLY)));
    const auto first = TRY(lines.next());
    if (!first) return fail("InvalidSessionFormat");
    const auto start = TRY(json::Document::parse(std::string(*first), {.max_depth = 512}));
    const json::Value payload = start["payload"];
    if (start["kind"].text() != "session_started" || !payload.is(json::Kind::object))
        return fail("InvalidSessionFormat");
    std::string facts(payload.raw());
    // Drops the closing brace so that two more members can be added: {"a":1} becomes
    // {"a":1,"storage_format":"event_log_v1","updated_at_ms":0} when there is no creation time.
    // Otherwise the creation time serves as the update time.
    facts.pop_back();
    facts += R"(,"storage_format":"event_log_v1","updated_at_ms":)" +
             std::to_string(payload["created_at_ms"].integer().value_or(0)) + "}";
    return json::Document::parse(std::move(facts));
}

// Replays the log for its entries and drops the facts gathered on the way. An error from the
// receiver stops the replay and is returned as it was given.
Result<void> read_committed_log(const Folder& folder, const OldSession& session,
                                const std::function<Result<void>(OldEntry)>& receive) {
    LoggedFacts facts;
    return read_log(folder, session.id, receive, facts);
}

}  // namespace zelk::sessions
