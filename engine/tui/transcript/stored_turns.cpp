/*
 * Rebuilds the blocks of a turn from its stored record, in the order in which they came live. For
 * each tool step it adds the steering that came before it, the text of the model, then the cards
 * of the calls, and one more round adds the final answer. After that come the interruption and the
 * summary. Notices of model calls are hung on the block they belong above, which is why block
 * indices are taken between these steps.
 */
#include "engine/tui/transcript/stored_turns.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/agent/compaction/block.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/titles.h"
#include "engine/tui/transcript/model_calls.h"
#include "engine/tui/transcript/others_words.h"

namespace zelk::tui {
namespace {

// A prompt of hundreds of lines was pasted: its beginning tells what it was, and the question often follows
// it.
std::vector<PromptMark> long_middle(std::string_view text) {
    constexpr size_t kFirst = 12, kLast = 6, kLong = 100;
    std::vector<size_t> starts{0};
    for (size_t at = 0; (at = text.find('\n', at)) != text.npos;) starts.push_back(++at);
    if (starts.size() < kLong) return {};
    const size_t end = starts[starts.size() - kLast] - 1;
    return {{starts[kFirst], end, fmt::format("… {} more lines", starts.size() - kFirst - kLast)}};
}

// The first block of an answer stands for itself; the others are marked as continuing it.
void add_answer(std::string_view text, std::vector<Block>& blocks) {
    MarkdownReader reader;
    reader.add(text);
    reader.finish();
    bool continues = false;
    for (MarkdownBlock& block : reader.take())
        blocks.push_back(
            {.content = std::move(block), .continues = std::exchange(continues, true), .rows = {}});
}

class StoredTurn {
public:
    StoredTurn(const std::vector<tools::Tool>* tools, const std::string& workspace_root,
               std::vector<Block>& blocks)
        : tools_(tools), workspace_root_(workspace_root), blocks_(blocks) {}

    void add(const Turn& turn) {
        const size_t first = blocks_.size();
        if (turn.user.text == agent::kUnfinishedTurn)
            add(Notice{.title = "session", .text = "Resuming the interrupted request", .extra = {}});
        else if (!turn.user.text.empty() || !turn.user.images.empty())
            blocks_.push_back(
                {.content = words_of(turn.user), .marks = long_middle(turn.user.text), .rows = {}});
        const auto& steps = turn.execution.tool_steps;
        auto steering = turn.execution.steering.begin();
        // One round more than there are steps: with 2 steps, round 2 has the final answer and no
        // calls. Steering that came after 1 step is added in round 1, below the cards of step 0
        // and above the text of step 1.
        for (size_t i = 0; i <= steps.size(); ++i) {
            for (; steering != turn.execution.steering.end() && steering->after_tool_step_count <= i;
                 ++steering) {
                add_answer(steering->assistant_prefix, blocks_);
                if (auto words = words_of(*steering)) blocks_.push_back({std::move(*words)});
            }
            // The two indices say where this round's text and its cards begin. Without text they
            // are the same, and notices for either go above the first card.
            const size_t answer = blocks_.size();
            add_answer(i < steps.size() ? steps[i].assistant.text : turn.assistant.text, blocks_);
            const size_t calls = blocks_.size();
            if (i < steps.size()) add(steps[i]);
            add_model_calls(turn.execution.model_calls, i, answer, calls);
        }
        const auto& summary = turn.execution.turn_summary;
        if (turn.interruption) add(*turn.interruption, summary.has_value());
        if (summary) blocks_.push_back({summary_of(blocks_, *summary)});
        // A card has the time of its own result, so the turn's beginning is set just on a first
        // block of another kind.
        if (first < blocks_.size() && !blocks_[first].card()) blocks_[first].at_ms = begin_of(turn);
    }

private:
    void add(Notice notice) { blocks_.push_back({std::move(notice)}); }

    // Above what they answered; those that came later, such as safety reviews, above the calls of tools.
    void add_model_calls(std::span<const ModelCallRecord> calls, size_t step, size_t answer, size_t tools) {
        // One past the last call of this step that showed text. If the second of three calls did,
        // it is 2: the first two go above the answer and the third above the cards. At 0 all of
        // them go above the answer.
        size_t answered = 0;
        for (size_t i = 0; i < calls.size(); ++i)
            if (calls[i].after_tool_step_count == step && calls[i].showed_text) answered = i + 1;
        for (size_t i = 0; i < calls.size(); ++i) {
            if (calls[i].after_tool_step_count != step) continue;
            unplaced_.push_back(model_call_notice(calls[i], calls.subspan(i + 1)));
            const size_t block = answered && i >= answered ? tools : answer;
            // Where the step left no block to hang them on, the notices stay in `unplaced_`, and
            // the next step that has one takes them along in their order.
            if (block < blocks_.size())
                std::ranges::move(std::exchange(unplaced_, {}), std::back_inserter(blocks_[block].asides));
        }
    }

    void add(const ToolStep& step) {
        for (const ToolCall& written : step.assistant.tool_calls) {
            // A call wrapped in the toolbox is shown as the call inside it, and the result is
            // looked up by that one's id.
            const auto inner = tools::call_in_toolbox(written);
            const ToolCall& call = inner ? *inner : written;
            auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
            // No result was stored for this call, so it gets a card that has failed, without a
            // time.
            if (result == step.tool_results.end()) {
                auto lost = std::make_shared<ToolCard>();
                lost->call = call;
                lost->title = tools::past_title(tools_, call, workspace_root_, nullptr);
                lost->subject = tools::subject_of(call);
                lost->stage = ToolCard::Stage::failed;
                lost->text = "Tool completion was not reported:";
                blocks_.push_back({std::move(lost)});
                continue;
            }
            blocks_.push_back({std::make_shared<ToolCard>(
                stored_card(call, std::make_shared<ToolResult>(*result),
                            tools::past_title(tools_, call, workspace_root_, &*result), workspace_root_))});
            blocks_.back().at_ms = result->created_at_ms;
        }
    }

    // A turn whose process died has nothing of what is known at the end.
    void add(const Interruption& end, bool reached_its_end) {
        if (end.tool_call) {
            auto card = std::make_shared<ToolCard>();
            card->call = tools::call_in_toolbox(*end.tool_call).value_or(*end.tool_call);
            card->title = tools::past_title(tools_, card->call, workspace_root_, nullptr);
            card->subject = tools::subject_of(card->call);
            card->stage = ToolCard::Stage::cancelled;
            card->text = "Cancelled";
            if (!reached_its_end && card->subject.kind == CallKind::command)
                card->title += " · ended when zelk exited";
            blocks_.push_back({std::move(card)});
        }
        // A missing summary is told before a failure or a cancel, because without it the process
        // stopped before the turn could end, and the rest can't be known.
        if (!reached_its_end)
            add(Notice{.tone = Notice::Tone::warning,
                       .title = {},
                       .text = "zelk stopped before this turn finished",
                       .extra = {}});
        else if (end.failed)
            add(Notice{.tone = Notice::Tone::error,
                       .title = {},
                       .text = end.why.empty() ? "Failed" : end.why,
                       .extra = {}});
        else
            add(Notice{.tone = Notice::Tone::stopped,
                       .title = {},
                       .text = "Cancelled · What can zelk do differently?",
                       .extra = {}});
    }

    const std::vector<tools::Tool>* tools_;
    const std::string& workspace_root_;
    std::vector<Block>& blocks_;
    std::vector<Notice> unplaced_;  // model calls that led to nothing that shows
};

}  // namespace

// Takes the best time there is: the summary's start, then the first model call, then the first
// tool result with a time, which lies somewhat after the real beginning.
int64_t begin_of(const Turn& turn) {
    const TurnRecord& work = turn.execution;
    if (work.turn_summary) return work.turn_summary->started_at_ms;
    if (!work.model_calls.empty()) return work.model_calls[0].at_ms;
    for (const ToolStep& step : work.tool_steps)
        for (const ToolResult& result : step.tool_results)
            if (result.created_at_ms) return result.created_at_ms;
    return 0;
}

void add_stored_turn(const HistoryEntry& entry, const std::vector<tools::Tool>* tools,
                     const std::string& workspace_root, std::vector<Block>& blocks) {
    if (auto* turn = std::get_if<Turn>(&entry))
        StoredTurn(tools, workspace_root, blocks).add(*turn);
    else
        blocks.push_back(
            {Notice{.title = "context",
                    .text = "Earlier turns were summarized to make room",
                    .extra = agent::summary_for_model(std::get<CompactedSummary>(entry).summary)}});
}

}  // namespace zelk::tui
