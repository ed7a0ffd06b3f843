/*
 * Turns the records of a log back into turns and compactions, and gives them to receive in the
 * order of the log. Rebuild::take sorts the records: items go to the TurnBuilder, and whatever
 * ends a turn leads to ended(). A turn that was broken off is held back until the next one shows
 * whether it goes on with it, and compactions noted meanwhile wait behind it. So finish() has to
 * come after the last record, or what is held would never be handed out.
 */
#include "engine/sessions/load/rebuild.h"

#include <optional>
#include <utility>
#include <vector>

#include "base/trace/trace.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/item_json.h"
#include "engine/sessions/store/saved_outputs.h"
#include "engine/sessions/store/turn_writer.h"

namespace zelk::sessions {
namespace {

// Doesn't leave Rebuild: take() makes a gap in the turn of it, and use() a skipped item.
constexpr std::string_view kLostItem = "LostItem";

class Rebuild {
public:
    // Both are kept as references and must live as long as the Rebuild.
    Rebuild(const ReadBlob& read_blob, const std::function<Result<void>(StoredEntry)>& receive)
        : read_blob_(read_blob), receive_(receive) {}

    Result<void> take(Record record) {
        if (auto* item = std::get_if<Item>(&record)) {
            auto taken = this->item(std::move(*item));
            // The turn goes on without the item. The builder learns of the gap, which later
            // excuses items that depended on the lost one.
            if (!taken && taken.error() == kLostItem) {
                builder_.items_missing();
                ++turn_.lost;
                return {};
            }
            // Behind a gap, an item without a place is expected: a tool_result, say, whose
            // tool_call is gone. In a turn without gaps the same error ends the whole rebuild.
            if (!taken && taken.error() == "InvalidConversationFrame" && builder_.has_gap()) {
                trace("session", "turn {}: no place for a {} behind a gap", turn_.number, taken.error().text);
                return {};
            }
            return taken;
        }
        if (auto* started = std::get_if<TurnStarted>(&record)) {
            builder_.open();
            // A fresh Open forgets what the turn before was continuing, lost or recovering from.
            // held_ isn't part of it, since it has to outlast this start.
            turn_ = Open{.number = started->turn};
        } else if (auto* delivered = std::get_if<InputDelivered>(&record)) {
            builder_.delivered(delivered->id);
        } else if (std::holds_alternative<TurnCommitted>(record) && builder_.is_open() &&
                   builder_.has_gap()) {  // the item that tells of its end is gone
            // In a turn without a gap the turn_end item has done this already, and the commit
            // changes nothing.
            return ended(TRY(builder_.complete({})), false);
        } else if (auto* interrupted = std::get_if<TurnInterrupted>(&record)) {
            return broken_off(interrupted->reason);
        } else if (auto* compacted = std::get_if<Compacted>(&record)) {
            return this->compacted(std::move(compacted->json));
        }
        return {};
    }

    Result<void> finish(bool running) {
        // The unfinished turn of a running session is shown as it stands. It counts as not broken
        // off, so it is handed out at once instead of being held. When the session isn't running,
        // such a turn is only traced.
        if (running && builder_.has_content()) TRY(ended(builder_.break_off(false), false));
        TRY(hand_out_held());
        if (builder_.has_content()) trace("session", "turn {} has no end yet", turn_.number);
        return {};
    }

private:
    // What is known of the turn being read, besides the content that the builder gathers.
    struct Open {
        uint64_t number{};
        bool superseded{};
        std::string recovery;
        std::optional<TurnContinuedItem> continues;
        enum class Held { stays, joined, replaced } held{};  // what becomes of the turn before
        unsigned lost{};
    };

    Result<void> compacted(std::string json) {
        auto record = TRY(read_compaction(std::move(json)));
        CompactedSummary summary{.summary = std::move(record.summary),
                                 .removed_turns = record.removed_turn_count,
                                 .compaction_count = record.compaction_count};
        summary.root_user_messages_complete = summary.permission_feedback_complete = !summary.removed_turns;
        StoredEntry entry{.entry = std::move(summary), .turn = turn_.number};
        // Handed out now, it would come before the held turn, which is older.
        if (!held_) return receive_(std::move(entry));
        behind_held_.push_back(std::move(entry));
        return {};
    }

    // The turn goes first and then the compactions behind it, as in the log. Both places are
    // emptied before receive is called, so nothing is given out twice, even if receive fails.
    Result<void> hand_out_held() {
        if (held_) {
            StoredEntry held = std::move(*held_);
            held_.reset();
            TRY(receive_(std::move(held)));
        }
        for (StoredEntry& entry : std::exchange(behind_held_, {})) TRY(receive_(std::move(entry)));
        return {};
    }

    // `broken_off`: the next turn may go on with it, so it waits for that one.
    Result<void> ended(Turn turn, bool broken_off, bool crashed = false) {
        StoredEntry entry{.turn = turn_.number, .broken_off = broken_off, .lost = turn_.lost};
        if (broken_off) entry.recovery = std::move(turn_.recovery);
        // Counts along a chain of continued turns: if the turn_continued item says 2 and this one
        // crashed as well, it is 3.
        entry.crashes = (turn_.continues ? turn_.continues->crashes : 0) + crashed;
        // The entry takes the held turn's number, since it stands in its place: if turn 8 goes on
        // with turn 7, the result is turn 7. Losses of the held turn count only when its content
        // is joined, so 1 and 2 make 3; a replaced turn takes its losses with it.
        if (turn_.held != Open::Held::stays) {
            entry.turn = held_->turn;
            if (turn_.held == Open::Held::joined) entry.lost += held_->lost;
            if (turn_.held == Open::Held::joined)
                turn = joined(std::get<Turn>(std::move(held_->entry)), std::move(turn));
            held_.reset();
        }
        entry.entry = std::move(turn);
        // A held turn that this one doesn't go on with is older and must go out first. If it was
        // joined or replaced, held_ is empty by now, and only compactions are left to hand out.
        TRY(hand_out_held());
        if (!broken_off) return receive_(std::move(entry));
        held_ = std::move(entry);
        return {};
    }

    Result<void> broken_off(InterruptReason reason) {
        // Such a turn leaves no entry. A turn held from before stays held, so the one after this
        // can still go on with it.
        if (turn_.superseded || !builder_.has_content()) {
            builder_.reset();
            return {};
        }
        bool crashed = reason == InterruptReason::crash;
        // The reason decides two things apart from each other. A crash and a closed session leave
        // a turn that is held for the next one; after a failure or any other reason it is handed
        // out at once. The builder is told of a crash or a failure, but not of a close.
        return ended(builder_.break_off(crashed || reason == InterruptReason::failed),
                     crashed || reason == InterruptReason::closed, crashed);
    }

    template <typename Body>
    Result<Body> read(Item& item) {
        if (auto fetched = fetch_item_json(read_blob_, item); !fetched) {
            trace("session", "a {} item of turn {} can't be read: {}", item.type, turn_.number,
                  fetched.error().name);
            // Running out of memory says nothing about the log, so it ends the rebuild rather than
            // passing for a lost item.
            return fetched.error() == "OutOfMemory" ? std::unexpected(fetched.error()) : fail(kLostItem);
        }
        return read_item<Body>(item.json, document_);
    }

    Result<void> user(Item& item) {
        auto content = TRY(read<UserContent>(item));
        for (ImageAttachment& image : content.images) {
            std::string_view blob = blob_to_fetch(image);
            // There is nothing to fetch for this picture, so it isn't counted as lost.
            if (blob.empty()) continue;
            auto bytes = read_blob_(blob);
            if (!bytes && bytes.error() == "OutOfMemory") return std::unexpected(bytes.error());
            if (bytes) {
                image.bytes = std::make_shared<const std::string>(std::move(*bytes));
                continue;
            }
            // A lost picture costs itself only; its digest stays, and finds it where its file still is.
            trace("session", "image {} can't be read: {}", image.id, bytes.error().name);
            image.bytes = nullptr;
            ++turn_.lost;
        }
        // The turn goes on with the held one only if it says so and repeats its prompt; otherwise
        // both stay. The turn_continued item must come before the user item, since this is decided
        // just once, here. extends tells whether the old content is joined to the new or replaced
        // by it.
        if (held_ && turn_.continues && std::get<Turn>(held_->entry).user.text == content.text)
            turn_.held = turn_.continues->extends ? Open::Held::joined : Open::Held::replaced;
        return builder_.user(std::move(content));
    }

    Result<void> tool_result(Item& item) {
        auto result = TRY(read<ToolResult>(item));
        // The preview is the output to begin with. If restore_output fails, that costs one lost,
        // and the result still gets its place in the turn.
        result.output = result.preview;
        if (!restore_output(read_blob_, result, result.completeness == ToolResult::Completeness::partial))
            ++turn_.lost;
        return builder_.tool_result(std::move(result));
    }

    // The types handled here make up the turn itself, and their errors reach take(), which may end
    // the rebuild. Everything else goes to side_item, where a failure is only traced.
    Result<void> item(Item item) {
        const std::string& type = item.type;
        if (type == "user") return user(item);
        if (type == "assistant") return builder_.assistant(TRY(read<AssistantMessage>(item)));
        if (type == "tool_call") return builder_.tool_call(TRY(read<ToolCall>(item)));
        if (type == "tool_result") return tool_result(item);
        if (type == "steering") return builder_.steering(TRY(read<SteeringEntry>(item)));
        if (type == "turn_end") {
            auto end = TRY(read<TurnEndItem>(item));
            return ended(TRY(builder_.complete(std::move(end))), false);
        }
        if (type == "interruption") {
            auto interruption = TRY(read<InterruptionItem>(item));
            return ended(TRY(builder_.interrupt(std::move(interruption))), false);
        }
        if (type == "context_note") return builder_.context_note(TRY(read<ContextNote>(item)));
        if (type == "runtime_context") return builder_.runtime_context(TRY(read<RuntimeContextItem>(item)));
        if (type == "toolbox_menu") return builder_.toolbox_menu(TRY(read<ToolboxMenuItem>(item)));
        if (type == "toolbox_noted") return builder_.toolbox_noted(TRY(read<ToolboxNotedItem>(item)));
        if (type == "turn_effort") return builder_.turn_effort(TRY(read<TurnEffortItem>(item)));
        // The comma drops what running() gives and returns a plain success.
        if (type == "tool_running") return builder_.running(TRY(read<ToolCall>(item))), Result<void>();
        if (type == "assistant_running")
            return builder_.running(TRY(read<AssistantMessage>(item))), Result<void>();
        if (!side_item(item)) trace("session", "a {} item of turn {} was skipped", type, turn_.number);
        return {};
    }

    // Whether the item could be used, or says nothing to a reader. A damaged one costs itself only.
    bool side_item(Item& item) {
        const std::string& type = item.type;
        // Known types that add nothing to a turn. They are named so that they aren't traced as
        // skipped.
        constexpr std::string_view kForOthers[] = {"model_recovery", "turn_yielded", "workspace_capture",
                                                   "turn_closing", "child_report"};
        for (std::string_view other : kForOthers)
            if (type == other) return true;
        if (type == "recovery") {
            auto body = json::Document::parse(item.json);
            // A record that can't be parsed clears the recovery text instead of keeping an older
            // one.
            turn_.recovery = body ? (*body)["record"].text() : std::string_view();
            return true;
        }
        // The assignment is also the answer, true. broken_off() later drops the turn because of
        // it.
        if (type == "superseded") return turn_.superseded = true;
        // Makes a gap like a lost item does, but without adding to lost.
        if (type == "lines_lost") {
            builder_.items_missing();
            return true;
        }
        if (type == "model_call")
            return use<ModelCallRecord>(item, [&](auto call) {
                builder_.model_call(std::move(call));
                return true;
            });
        if (type == "turn_continued")
            return use<TurnContinuedItem>(item, [&](auto continued) {
                turn_.continues = continued;
                return true;
            });
        if (type == "own_resend")
            return use<OwnResendItem>(item, [&](auto resend) {
                builder_.model_call_retried(resend);
                return true;
            });
        if (type == "author")
            return use<AuthorItem>(item, [&](auto author) {
                builder_.author(author.by);
                return true;
            });
        if (type == "file_review")
            return use<FileReviewItem>(item,
                                       [&](auto review) { return builder_.file_review(std::move(review)); });
        // Both types have the same body; waits is true for call_waits and false for call_admitted.
        if (const bool waits = type == "call_waits"; waits || type == "call_admitted")
            return use<CallItem>(item, [&](auto call) {
                builder_.waiting(call.call_id, waits);
                return true;
            });
        if (type == "subagent_started")
            return use<CallItem>(item,
                                 [&](auto started) { return builder_.subagent_started(started.call_id); });
        if (type == "opened_record")
            return use<OpenedRecordItem>(
                item, [&](auto opened) { return builder_.opened_record(std::move(opened)); });
        if (type == "tool_display_output")
            return use<DisplayOutputItem>(
                item, [&](auto display) { return builder_.display_output(std::move(display)); });
        if (type == "mcp_bridge_call")
            return use<McpBridgeCall>(item, [&](auto call) {
                builder_.mcp_bridge_call(std::move(call));
                return true;
            });
        if (type == "cancelled_command")
            return use<CallItem>(item, [&](auto cancelled) {
                builder_.cancelled_command(std::move(cancelled.call_id));
                return true;
            });
        if (type == "cancelled_wait")
            return use<CancelledWaitItem>(item, [&](auto wait) {
                builder_.cancelled_wait(std::move(wait));
                return true;
            });
        if (type == "cancel_question")
            return use<CancelQuestionItem>(item, [&](auto question) {
                // A question that asks is accepted but changes nothing.
                if (!question.asks) builder_.cancelled_question();
                return true;
            });
        if (type == "failure")
            return use<FailureItem>(item, [&](auto failure) {
                builder_.failure(std::move(failure.text));
                return true;
            });
        // A type that isn't known here gets a trace and doesn't stop the rebuild.
        return false;
    }
    template <typename Body>
    bool use(Item& item, auto&& apply) {
        // Outside a turn there is nothing to apply the item to. It answers true, so that it isn't
        // traced as skipped, and its body isn't even fetched.
        if (!builder_.is_open()) return true;
        auto body = read<Body>(item);
        return body && apply(std::move(*body));
    }

    const ReadBlob& read_blob_;
    json::Document document_;  // of the latest item
    const std::function<Result<void>(StoredEntry)>& receive_;
    TurnBuilder builder_;
    Open turn_;
    std::optional<StoredEntry> held_;       // a turn that the next one may go on with
    std::vector<StoredEntry> behind_held_;  // compactions that were noted since
};

}  // namespace

Result<void> rebuild_conversation(LogReader& log, const ReadBlob& read_blob,
                                  const std::function<Result<void>(StoredEntry)>& receive, bool running) {
    Rebuild rebuild(read_blob, receive);
    while (auto line = TRY(log.next())) {
        auto record = TRY(read_record(line->kind, line->members));
        // A line for which read_record gives no record is passed over, while an error from it ends
        // the rebuild.
        if (record) TRY(rebuild.take(std::move(*record)));
    }
    return rebuild.finish(running);
}

}  // namespace zelk::sessions
