/*
 * Turns the lines of an old log back into turns and compactions and hands them to a receiver in
 * the order of the conversation. Each line is checked as an envelope, then its one event is
 * applied to a turn builder, and an event that ends a turn sends that turn out. The reader
 * remembers how far the conversation had come behind each line, since a checkpoint names what it
 * covers by line number. After the last line, a turn still open is closed with the help of the
 * recovery file, which counts only if it was taken at exactly that line.
 */
#include "engine/sessions/legacy/events_log.h"

#include <fcntl.h>

#include <algorithm>

#include "base/files/file.h"
#include "engine/sessions/legacy/lines.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxLine = 64 << 20;

class EventsReader {
public:
    // Keeps a reference to the receiver, so the function has to outlive the reader.
    explicit EventsReader(const std::function<Result<void>(OldEntry)>& receive) : receive_(receive) {}

    // Takes the lines in order, beginning with the first: the count made here is what a line's seq
    // is compared with. A line that fails adds no place, so reading can't go on behind it.
    Result<void> take(std::string_view line) {
        const std::string place = "events.jsonl line " + std::to_string(++number_) + " ";
        if (auto read = document_.read(line, {.max_depth = 256, .refuse_duplicates = true}); !read)
            return read.error() == "OutOfMemory" ? read
                                                 : fail("InvalidSessionFormat", place + "is not valid JSON");
        const json::Value root = document_.root(), event = root["event"];
        const int64_t at = root["timestamp_ms"].integer().value_or(-1);
        // Without a schema_version the line counts as schema 3. One that is there but is no
        // unsigned number becomes 0, which is refused below.
        const uint64_t schema = root["schema_version"] ? root["schema_version"].unsigned_().value_or(0) : 3;
        // timestamp_ms, event and seq are each required by a check of their own, so the size of 3,
        // or 4 with schema_version, rules out unknown members.
        const size_t known = 3 + static_cast<bool>(root["schema_version"]);
        if (schema < 1 || schema > 3 || at < 0 || event.size() != 1 || root.size() != known)
            return fail("InvalidSessionFormat", place + "is not a valid event");
        if (root["seq"].unsigned_() != number_)
            return fail("InvalidSessionFormat", place + "is out of order");
        // Time doesn't run backwards in what is handed out: after lines at 500 and 300, at_ is
        // still 500.
        at_ = std::max(at_, at);
        const json::Member member = *event.members().begin();
        auto fits = apply(member.key, member.value);
        // Running out of memory and a failing receiver say nothing about the log, so they aren't
        // reported as a wrong line.
        if (!fits && fits.error() != "OutOfMemory" && fits.error() != kReceiver)
            return fail("InvalidSessionFormat",
                        place + "does not fit its turn (" + std::string(fits.error().name) + ")");
        if (!fits) return std::unexpected(fits.error() == kReceiver ? receiver_error_ : fits.error());
        // Added after the event was applied, so places_[n - 1] is how things stood behind line n.
        // checkpoint() relies on that.
        places_.push_back({turns_, builder_.steps(), builder_.steering_messages()});
        return {};
    }

    uint64_t last() const { return number_; }

    // A turn without an end: `recovered` knows it better, where there is one. It may have been cut off before
    // any of it stood in the log.
    Result<void> finish(std::optional<Turn> recovered) {
        // With no turn open in the log, the recovered one is all there is of it. Without a user's
        // text or images there is nothing to show, and it is dropped.
        if (!builder_.is_open()) {
            if (!recovered || (recovered->user.text.empty() && recovered->user.images.empty())) return {};
            recovered->interruption.emplace().failed = true;
            return ended(*std::move(recovered), true);
        }
        Turn turn = builder_.break_off(true);
        // A provider's own form of an answer names its calls: the last one's may not have been written.
        if (auto& steps = turn.execution.tool_steps; !steps.empty()) steps.back().assistant.replay.reset();
        // The recovered turn replaces what the log had, but takes over the log's user message if
        // its own has no text, and the interruption that break_off() made.
        if (recovered) {
            if (recovered->user.text.empty()) recovered->user = std::move(turn.user);
            recovered->interruption = std::move(turn.interruption);
            turn = *std::move(recovered);
        }
        return ended(std::move(turn), true);
    }

private:
    static constexpr std::string_view kReceiver = "ReceiverFailed";
    struct Place {  // behind an event
        size_t turn{}, steps{}, steering{};
    };

    // The receiver's own error is put aside and kReceiver returned in its place, so that take()
    // can tell it from an error in the line and then give back the original.
    Result<void> hand_out(OldEntry entry) {
        auto received = receive_(std::move(entry));
        if (received) return {};
        receiver_error_ = std::move(received).error();
        return fail(kReceiver);
    }

    // The turn goes out before the compactions that waited for it, and is counted in between. The
    // exchange empties waiting_, so none goes out twice.
    Result<void> ended(Turn turn, bool open) {
        TRY(hand_out({.what = std::move(turn), .at_ms = at_, .open = open}));
        ++turns_;
        for (OldCompaction& compaction : std::exchange(waiting_, {}))
            TRY(hand_out({.what = std::move(compaction), .at_ms = at_}));
        return {};
    }

    Result<void> apply(std::string_view kind, json::Value body) {
        if (kind == "user") {
            // A turn has to end before the next user message: a second one in an open turn makes
            // the line invalid.
            if (builder_.is_open()) return fail("InvalidConversationFrame");
            builder_.open();
            return builder_.user(TRY(read_item<UserContent>(body)));
        }
        if (kind == "assistant") return builder_.assistant(TRY(read_item<AssistantMessage>(body)));
        if (kind == "tool_call") return builder_.tool_call(TRY(read_item<ToolCall>(body)));
        if (kind == "tool_result") {
            auto result = TRY(read_item<ToolResult>(body));
            // The output handed on is the preview that the log holds.
            result.output = result.preview;
            return builder_.tool_result(std::move(result));
        }
        if (kind == "steering") return builder_.steering(TRY(read_item<SteeringEntry>(body)));
        if (kind == "context_note") return builder_.context_note(TRY(read_item<ContextNote>(body)));
        if (kind == "runtime_context")
            return builder_.runtime_context(TRY(read_item<RuntimeContextItem>(body)));
        if (kind == "toolbox_menu") return builder_.toolbox_menu(TRY(read_item<ToolboxMenuItem>(body)));
        if (kind == "toolbox_noted") return builder_.toolbox_noted(TRY(read_item<ToolboxNotedItem>(body)));
        if (kind == "turn_effort") return builder_.turn_effort(TRY(read_item<TurnEffortItem>(body)));
        if (kind == "model_call") {  // which only people look at
            auto call = read_item<ModelCallRecord>(body);
            // A record that can't be read is passed over and doesn't make the line invalid.
            if (call) builder_.model_call(*std::move(call));
            return {};
        }
        if (kind == "turn_completed") {
            auto end = TRY(read_item<TurnEndItem>(body));
            auto turn = TRY(builder_.complete(std::move(end)));
            return ended(std::move(turn), false);
        }
        if (kind == "interrupted") {
            auto end = TRY(read_item<InterruptionItem>(body));
            auto turn = TRY(builder_.interrupt(std::move(end)));
            return ended(std::move(turn), false);
        }
        if (kind == "context_checkpoint") return checkpoint(body);
        return fail("InvalidConversationFrame");
    }

    // A summary that stands for the conversation up to a given line. The body must have exactly
    // the two members, a number and a string.
    Result<void> checkpoint(json::Value body) {
        const auto covers = body["covers_through_seq"].unsigned_();
        if (!covers || !body["summary"].string() || body.size() != 2) return fail("InvalidConversationFrame");
        TRY(builder_.checkpoint());
        OldCompaction compaction;
        compaction.summary.summary = body["summary"].text();
        compaction.summary.compaction_count = ++compactions_;
        const Place place = *covers == 0 ? Place() : places_[std::min<size_t>(*covers, places_.size()) - 1];
        compaction.summary.removed_turns = place.turn;
        // Place.turn counts finished turns, so it is also the index of the turn that was under
        // way. With 3 turns finished and none open, a place of turn 3 covers everything and no
        // keep is set; turn 2 with 1 step keeps the third turn from behind its first step.
        const bool behind_all = place.turn == turns_ && !builder_.is_open();
        if (!behind_all) {
            compaction.keep_turn = place.turn;
            compaction.keep_steps = place.steps;
            compaction.keep_steering = place.steering;
        }
        // The open turn hasn't been handed out yet, and the compaction must not overtake it.
        // ended() sends it on.
        if (builder_.is_open()) {
            waiting_.push_back(std::move(compaction));
            return {};
        }
        return hand_out({.what = std::move(compaction), .at_ms = at_});
    }

    const std::function<Result<void>(OldEntry)>& receive_;
    Error receiver_error_;
    json::Document document_;
    TurnBuilder builder_;
    uint64_t number_ = 0;
    int64_t at_ = 0;
    size_t turns_ = 0, compactions_ = 0;
    std::vector<Place> places_;  // of every line
    std::vector<OldCompaction> waiting_;
};

// What the last turn had when it was cut off: good for exactly the log it was taken at.
Result<std::optional<Turn>> read_recovery(const Folder& folder, uint64_t last) {
    auto text = read_file(folder, "recovery.json", kMaxLine + 128);
    if (!text && text.error() == "FileNotFound") return std::nullopt;
    if (!text) return std::unexpected(text.error());
    const json::Document document = TRY(json::Document::parse(*std::move(text), {.max_depth = 512}));
    const auto seq = document["conversation_seq"].unsigned_();
    // If the log's last line is 12, a recovery at 13 speaks of events the log doesn't have and is
    // an error, one at 11 is outdated and ignored, and one at 12 is used.
    if (!seq || *seq > last) return fail("InvalidRecoveryCheckpoint");
    if (*seq < last) return std::nullopt;
    return read_checkpoint_turn(document["checkpoint"]);
}

}  // namespace

// A missing events.jsonl counts as an empty log, and the recovery file is still looked at, with 0
// as the last line.
Result<void> read_events_log(const Folder& folder, const std::function<Result<void>(OldEntry)>& receive) {
    EventsReader reader(receive);
    // `what` ends with an open bracket, which is closed here behind the error's name. OutOfMemory
    // passes unchanged.
    auto failed = [](std::string_view file, std::string_view what, const Error& error) {
        return error == "OutOfMemory" ? std::unexpected(error)
                                      : fail("InvalidSessionFormat", std::string(file) + std::string(what) +
                                                                         std::string(error.name) + ")");
    };
    auto file = folder.file("events.jsonl", O_RDONLY);
    if (!file && file.error() != "FileNotFound")
        return failed("events.jsonl", " can't be opened (", file.error());
    if (file) {
        OldLines lines(*std::move(file));
        for (;;) {
            const auto line = lines.next();
            if (!line) return failed("events.jsonl", " can't be read (", line.error());
            if (!*line) break;
            if (auto taken = reader.take(**line); !taken) {
                // Before the error goes back, the receiver gets the turn that was open at the
                // wrong line. The result of that is dropped, so the caller learns of the line.
                if (taken.error() == "InvalidSessionFormat") (void)reader.finish({});  // what it had
                return taken;
            }
        }
    }
    // Has to come after the loop: last() is the log's final line only once the lines have been
    // taken.
    auto recovered = read_recovery(folder, reader.last());
    if (!recovered) return failed("recovery.json", " can't be read (", recovered.error());
    return reader.finish(*std::move(recovered));
}

}  // namespace zelk::sessions
