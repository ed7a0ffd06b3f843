/*
 * Decides whether a batch of records may go into a session's log, before a byte of it is written.
 * check_records looks at the form of each record by itself and needs no state, so it can run
 * without a lock. fit_records then plays the batch through a small copy of the session's state,
 * where each record sees the effect of those before it, and fills in the turn numbers. The last
 * two functions sort records by what must follow the write: a sync, or news for the index.
 */
#include "engine/sessions/store/append_rules.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/utf8.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {
namespace {

// 4 MiB less 64 KiB, so 4128768 bytes.
constexpr size_t kMaxJson = (4 << 20) - (64 << 10);  // leaves a line room for the rest
constexpr size_t kMaxChildJson = 4096;
constexpr size_t kMaxImages = 64;

Result<void> require(bool fits) { return fits ? Result<void>() : fail("InvalidArgument"); }

// The limit counts bytes, not characters, and an empty text doesn't pass.
bool is_text(std::string_view text, size_t max_bytes) {
    return !text.empty() && text.size() <= max_bytes && is_utf8(text);
}

// A line holds no line feed: between values one is as good as a blank, and inside strings there is none.
Result<json::Document> check_json(std::string& json, size_t max_bytes = kMaxJson) {
    // Measured before parsing, so an oversized text costs no work. The replacement below changes
    // the caller's record in place, because that text is what goes into the log.
    if (json.size() > max_bytes) return fail("TooLarge");
    std::ranges::replace_if(json, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    auto document = json::Document::parse(json, {.max_depth = 256});
    // A blank at either end is refused, also one that was a line feed: "{\n}" becomes "{ }" and
    // passes, "{}\n" becomes "{} " and fails. An empty text already fails to parse, so front and
    // back have a character to look at.
    if (!document || json.front() == ' ' || json.back() == ' ' || json.front() == '\t' || json.back() == '\t')
        return fail("InvalidArgument");
    return document;
}

// One overload for each kind of record, so that a new kind doesn't compile until somebody decides
// about it here. Turn numbers aren't checked, since Fit overwrites them.
struct Check {
    Result<void> blobs(const std::vector<std::string>& digests) {
        return require(std::ranges::all_of(digests, is_digest));
    }
    Result<void> child(const std::string& id, const std::string& work_id, std::optional<std::string>& json) {
        TRY(require(is_session_id(id) && is_text(work_id, 255)));
        if (json) TRY(check_json(*json, kMaxChildJson));
        return {};
    }

    Result<void> operator()(Item& item) {
        // One to 32 lower-case letters, digits or underscores: "mcp_bridge_call" passes, "Call"
        // doesn't.
        TRY(require(!item.type.empty() && item.type.size() <= 32 &&
                    std::ranges::all_of(item.type, [](char c) {
                        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
                    })));
        TRY(check_json(item.json));
        return blobs(item.blobs);
    }
    Result<void> operator()(Compacted& compacted) {
        TRY(check_json(compacted.json));
        return {};
    }
    Result<void> operator()(SettingChanged& setting) {
        auto value = TRY(check_json(setting.json));
        bool text = value.root().is(json::Kind::string);
        using enum SessionSettingKey;
        if (setting.key == title || setting.key == workspace || setting.key == client_prompt)
            TRY(require(text));
        // Stricter than the three settings above, which may be empty strings: a language needs 1
        // to 24 bytes.
        if (setting.key == language) TRY(require(text && is_text(value.root().text(), 24)));
        return blobs(setting.blobs);
    }
    Result<void> operator()(ChildSpawned& spawned) {
        return child(spawned.child, spawned.work_id, spawned.json);
    }
    Result<void> operator()(ChildFinished& finished) {
        return child(finished.child, finished.work_id, finished.json);
    }
    Result<void> operator()(InputAccepted& input) {
        // Comes before the other checks so that a long input is answered with TooLarge and not
        // with InvalidArgument.
        if (input.images.size() > kMaxImages || input.text.size() > kMaxJson) return fail("TooLarge");
        TRY(require(input.id != 0 && is_text(input.text, kMaxJson)));
        for (const InputImage& image : input.images)
            TRY(require(image.id != 0 && is_text(image.path, 4096) && is_text(image.media_type, 128) &&
                        is_text(image.snapshot_path, 4096) && is_digest(image.snapshot_sha256)));
        return blobs(input.blobs);
    }
    Result<void> operator()(InputDelivered& input) { return require(input.id != 0); }
    Result<void> operator()(InputWithdrawn& input) { return require(input.id != 0); }
    Result<void> operator()(TurnStarted&) { return {}; }
    Result<void> operator()(TurnCommitted&) { return {}; }
    Result<void> operator()(TurnInterrupted&) { return {}; }
    Result<void> operator()(TurnCancelling&) { return {}; }
    // The store writes these itself.
    Result<void> operator()(SessionCreated&) { return require(false); }
    Result<void> operator()(Snapshot&) { return require(false); }
    Result<void> operator()(Closed&) { return require(false); }
};

// Holds just the part of the state that the rules need, as it would be after the records visited
// so far. It is a copy, so a refused batch leaves the session's state as it was.
struct Fit {
    std::optional<uint64_t> open_turn;
    uint64_t last_turn;
    bool cancelling;
    std::vector<std::pair<std::string, std::string>> children;  // that live: id and work

    bool in_turn(uint64_t& turn) {
        // Fills in the number and tells whether there is a turn; the 0 written without one goes
        // nowhere, as the batch is then refused.
        turn = open_turn.value_or(0);
        return open_turn.has_value();
    }
    auto living(const std::string& id) {
        return std::ranges::find(children, id, [](auto& child) { return child.first; });
    }

    bool operator()(TurnStarted& started) {
        if (open_turn || last_turn >= UINT64_MAX - 2) return false;
        // With last_turn at 7, a batch of start, item and commit gets 8 in all three records, and
        // the next start gets 9.
        started.turn = last_turn += 1;
        open_turn = last_turn;
        cancelling = false;
        return true;
    }
    bool operator()(Item& item) { return in_turn(item.turn); }
    bool operator()(Compacted& compacted) {
        // May stand outside a turn, and then carries no number.
        compacted.turn = open_turn;
        return true;
    }
    bool operator()(TurnCommitted& committed) {
        bool fits = in_turn(committed.turn);
        open_turn.reset();
        return fits;
    }
    bool operator()(TurnInterrupted& interrupted) {
        bool fits = in_turn(interrupted.turn);
        open_turn.reset();
        return fits;
    }
    // Accepted once per turn; the next TurnStarted clears the flag.
    bool operator()(TurnCancelling& turn) { return in_turn(turn.turn) && !std::exchange(cancelling, true); }
    bool operator()(ChildSpawned& spawned) {
        if (living(spawned.child) != children.end()) return false;
        children.emplace_back(spawned.child, spawned.work_id);
        return true;
    }
    bool operator()(ChildFinished& finished) {
        auto child = living(finished.child);
        // The work must match as well as the id, so a late end of earlier work can't finish a
        // child that was spawned again.
        if (child == children.end() || child->second != finished.work_id) return false;
        children.erase(child);
        return true;
    }
    // Settings and inputs depend on no turn or child and fit anywhere.
    bool operator()(auto&) { return true; }
};

}  // namespace

Result<void> check_records(std::vector<Record>& records) {
    TRY(require(!records.empty()));
    for (Record& record : records) TRY(std::visit(Check{}, record));
    return {};
}

Result<void> fit_records(std::vector<Record>& records, const SessionState& state) {
    Fit fit{state.open_turn, state.last_turn, state.cancelling, {}};
    for (const ChildState& child : state.children)
        if (child.open) fit.children.emplace_back(child.id, child.work_id);
    // The same Fit visits them all, in log order; a copy for each would lose the turn that the
    // batch itself opens.
    for (Record& record : records)
        if (!std::visit(fit, record)) return fail("InvalidTransition");
    return {};
}

bool needs_sync(const Record& record) {
    using enum SessionSettingKey;
    // These three settings are written without waiting for the disk; all others are synced.
    if (auto* setting = std::get_if<SettingChanged>(&record))
        return setting->key != permissions && setting->key != usage && setting->key != moved_files;
    return std::holds_alternative<TurnCommitted>(record) || std::holds_alternative<TurnInterrupted>(record) ||
           std::holds_alternative<ChildSpawned>(record) || std::holds_alternative<ChildFinished>(record);
}

bool changes_index(const Record& record) {
    using enum SessionSettingKey;
    if (auto* setting = std::get_if<SettingChanged>(&record))
        return setting->key == title || setting->key == workspace || setting->key == language;
    return std::holds_alternative<TurnStarted>(record) || std::holds_alternative<TurnCommitted>(record) ||
           std::holds_alternative<TurnInterrupted>(record);
}

}  // namespace zelk::sessions
