#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::sessions {

// The result of a call that ran when its process ended.
inline constexpr std::string_view kStoppedWhileRunning =
    "zelk stopped while this tool was running, so it may have partly run. Check its effects before "
    "running it again.";

// The same of one that waited for its person.
inline constexpr std::string_view kStoppedWhileWaiting =
    "zelk stopped while this call waited for permission, so it never ran. Make it again if it is still "
    "needed.";

// Puts one turn together from the items of the log, in their order. An item that doesn't fit what came before
// is InvalidConversationFrame: a damaged log never becomes a plausible but wrong conversation. Side items
// that don't fit are skipped.
//
// Where items are known to be missing, the rest of the turn is put together around the gap: a call whose
// result is gone gets one that says so. An item that still doesn't fit is the caller's to leave out. What the
// provider wants to see again names all calls of its answer, so it goes where one of them may be missing.
class TurnBuilder {
public:
    void open() { *this = TurnBuilder(), open_ = true; }
    void reset() { *this = TurnBuilder(); }
    bool is_open() const { return open_; }
    bool has_content() const;
    void items_missing() {
        gap_ = true;
        step_.assistant.replay.reset();
        running_.replay.reset();
    }
    bool has_gap() const { return gap_; }

    Result<void> user(UserContent content);
    Result<void> assistant(AssistantMessage message);
    Result<void> tool_call(ToolCall call);
    Result<void> tool_result(ToolResult result);
    Result<void> steering(SteeringEntry steering);
    Result<void> context_note(ContextNote note);
    Result<void> runtime_context(RuntimeContextItem context);
    Result<void> toolbox_menu(ToolboxMenuItem menu);
    Result<void> toolbox_noted(ToolboxNotedItem noted);
    Result<void> turn_effort(TurnEffortItem effort);
    void model_call(ModelCallRecord call);
    void model_call_retried(const OwnResendItem& resend);
    void running(AssistantMessage message) { running_ = std::move(message); }
    void running(ToolCall call) { running_.tool_calls.push_back(std::move(call)); }
    void waiting(const std::string& call_id, bool waits);  // for a person's leave, before it runs

    // Earlier versions could note a compaction in the middle of a turn.
    Result<void> checkpoint();
    size_t steps() const;  // finished, with a text that may be the turn's end
    size_t steering_messages() const { return turn_.execution.steering.size(); }

    void delivered(uint64_t input_id);  // the input that the last user or steering text came from
    void author(std::string_view by);
    bool file_review(FileReviewItem review);  // these four: whether the item had its place
    bool subagent_started(std::string_view call_id);
    bool opened_record(OpenedRecordItem opened);
    bool display_output(DisplayOutputItem display);
    void mcp_bridge_call(McpBridgeCall call) { turn_.execution.mcp_bridge_calls.push_back(std::move(call)); }
    void cancelled_command(std::string call_id) { cancelled_command_ = std::move(call_id); }
    void cancelled_wait(CancelledWaitItem wait) { cancelled_wait_ = std::move(wait); }
    void cancelled_question() { question_cancelled_ = true; }
    void failure(std::string why) { failure_ = std::move(why); }

    // The turn's end, by one of three: its own, an interruption that was told, or one that was found later.
    // The builder is empty afterwards.
    Result<Turn> complete(TurnEndItem end);
    Result<Turn> interrupt(InterruptionItem interruption);
    Turn break_off(bool failed);

private:
    bool idle_step() const { return step_.assistant.tool_calls.empty(); }
    bool fresh() const;
    bool step_over();
    void close_step();
    void place_text();
    ToolResult* find(std::string_view call_id);
    Turn finish();

    bool open_ = false, gap_ = false;
    bool has_text_ = false;  // the step has an assistant item, maybe an empty one
    Turn turn_;
    ToolStep step_;             // in progress
    AssistantMessage running_;  // what was about to run when it was last noted
    Texts waiting_;             // calls of it that wait for a person
    uint64_t* delivered_to_ = nullptr;
    std::string cancelled_command_;
    CancelledWaitItem cancelled_wait_;
    bool question_cancelled_ = false;
    std::string failure_;
};

// The turn without its first steps and steering messages, and without what belonged to them.
Turn without_start(const Turn& turn, size_t steps, size_t steering);

// One turn from two: the second went on where the first was broken off.
Turn joined(Turn first, Turn second);

}  // namespace zelk::sessions
