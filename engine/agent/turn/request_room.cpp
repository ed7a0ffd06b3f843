/*
 * Makes each request of a step fit its provider and model before it goes out. write() produces the
 * body and withholds old images until the byte limit is met; make() then weighs the tokens against
 * the window and calls compact() when they are too many. After Room::compacted the caller has to
 * build the draft anew and call make() again, which judges whether compacting helped. Between
 * these rounds overflow and compacted_ carry the state, while compact_from in the session's memory
 * puts off the next attempt. If the notes can't be written, wait_for_notes() decides between
 * waiting and giving up.
 */
#include "engine/agent/turn/request_room.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/compact.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/request_images.h"
#include "engine/agent/context/request_size.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/retry/remedy.h"
#include "engine/agent/turn/request_options.h"
#include "engine/conversation/usage.h"

namespace zelk::agent {
namespace {

constexpr unsigned kMostTroubledNotes = 8;  // over a minute and a half

// Unset or not a number gives 0, which over_input_limit() takes as no limit.
uint64_t input_limit() {
    return read_number<uint64_t>(environment_variable("ZELK_TURN_INPUT_LIMIT")).value_or(0);
}

}  // namespace

// The exact text that goes out, small enough for this model where leaving out images makes it so.
void RequestRoom::write() {
    providers::ModelRequest& request = turn_.draft.request;
    // Counted before the note is added, as take_note_back() cuts back to this number. Calling
    // write() twice without taking the note back would make the first note part of the
    // conversation.
    own_ = request.messages.size();
    if (!wait_.note.empty())
        request.messages.emplace_back(
            UserMessage{.content = {.text = std::string(wait_.note)}, .kind = UserMessage::Kind::recovery});
    const uint64_t most = most_request_bytes(turn_.session);
    size_ = {};
    // The body is written anew after each withholding, because only its real length counts: at 130
    // bytes with 100 allowed, 30 are asked for. The loop ends when it fits or when no more images
    // can be withheld.
    do {
        request.body.clear();
        auto body = turn_.model.provider->request_body(request);
        if (!body) return;  // sending it will tell what is wrong
        request.body = std::move(*body);
    } while (request.body.size() > most &&
             withhold_oldest_images(turn_, turn_.draft, request.body.size() - most));
    size_.bytes = request.body.size();
}

void RequestRoom::take_note_back() {
    turn_.draft.request.messages.resize(own_);
    turn_.draft.request.body.clear();
}

Result<RequestRoom::Room> RequestRoom::make() {
    write();
    ContextMemory& memory = context_memory(turn_.session);
    TRY(learn_window(turn_));
    const WindowBudget window = window_of(turn_);
    // Compaction starts at the window's own mark or at compact_from, whichever is later, but no
    // later than the usable size: marks of 80,000 and 95,000 with 90,000 usable give 90,000.
    // Unknown values count as endless.
    const uint64_t compact_at =
        std::min(std::max(window.compact_at.value_or(UINT64_MAX), memory.compact_from),
                 window.usable.value_or(UINT64_MAX));
    // A token has a byte at least.
    if (!overflow && !compacted_ && size_.bytes < compact_at) return Room::enough;
    // Reached when the byte count alone couldn't show that there is room, or when a refusal or a
    // compaction calls for exact accounting.
    const WindowAccounting accounting = TRY(account_for_request(turn_));
    size_ = accounting.size;
    const uint64_t tokens = accounting.tokens;
    if (overflow) learn_refusal(turn_, accounting);
    const bool too_long = overflow || !accounting.fits();
    // The second round, with the draft made anew from the compacted conversation. With 80,000
    // tokens left and a mark of 90,000, compact_from becomes 110,000, so the next step doesn't
    // compact straight away.
    if (compacted_) {
        // A small window is nearly full even then. The next time comes after some work all the same.
        memory.compact_from = tokens + window.compact_at.value_or(0) / 3;
        note_event({.detail = fmt::format("request after compaction estimated_tokens={} fixed_tokens={}",
                                          tokens, accounting.always_there)});
        if (!too_long) return Room::enough;
        // A drop of less than a tenth counts as no gain: from 100,000 tokens, 90,001 gives up and
        // 90,000 may try again.
        if (tokens > *compacted_ / 10 * 9) return Room::none;  // another time is of no use
    }
    // Small talk compacts only when it would not fit otherwise, not for reaching the mark.
    const bool compacts = too_long || (!turn_.order.small_talk && tokens >= compact_at);
    const std::string line = accounting_line(turn_, accounting, compacts, overflow.has_value());
    if (compacts) {
        note_event({.kind = RuntimeEventKind::decision, .detail = line});
        return compact(accounting, too_long);
    }
    trace("context_compaction", "{}", line);
    return Room::enough;
}

Result<RequestRoom::Room> RequestRoom::compact(const WindowAccounting& accounting, bool too_long) {
    ContextMemory& memory = context_memory(turn_.session);
    // The note is no part of the conversation. It also has to be gone before write() below counts
    // the messages again.
    take_note_back();
    TRY(credential_.renew());
    // A reference on purpose: it is read again after compaction, to see whether the turn's one
    // step went into the notes. Its calls are copied now, as they would be gone with it.
    const auto& steps = turn_.log.record.execution.tool_steps;
    const std::vector<ToolCall> only =
        steps.size() == 1 ? steps[0].assistant.tool_calls : std::vector<ToolCall>();
    auto made = compact_turn(
        turn_, {.why = overflow ? CompactionOrder::Why::overflow : CompactionOrder::Why::automatic,
                .instructions = {},
                .request_tokens = accounting.tokens,
                .fixed_tokens = accounting.always_there,
                .wait = [this](const providers::ModelFailure& failure) { return wait_for_notes(failure); }});
    wait_.retry.answered();
    // A changed route counts as compacted too, as the draft must be made anew for the other model.
    // compacted_ is then cleared, so the next make() starts as a first round.
    if (made ? *made : made.error() == "RouteChanged") {
        compacted_ = made ? std::optional(accounting.tokens) : std::nullopt;
        overflow.reset();
        memory.compact_from = 0;
        if (!only.empty() && steps.empty()) wait_.ending = memory_.guards.after_unseen(only);
        return Room::compacted;
    }
    // Tested before the errors, so a cancelled turn isn't reported as a failed compaction.
    if (turn_.cancel.requested() || wait_.ending) return Room::none;
    if (too_long) {
        if (!made) return std::unexpected(std::move(made).error());
        return Room::none;
    }
    // At 100,000 tokens the next attempt comes from 110,000 on. The draft lost its body above, so
    // it is written again before it goes out.
    memory.compact_from = accounting.tokens + accounting.tokens / 10;  // it still fits: the next try can wait
    write();
    return Room::enough;
}

// The conversation has to be compacted, and the model that writes the notes can't be had: that is a trouble
// like any other. What the person says meanwhile joins the next request.
Result<bool> RequestRoom::wait_for_notes(const providers::ModelFailure& failure) {
    Tried tried{.credential = turn_.model.credential.source, .new_credential = credential_.replaced};
    Remedy remedy = remedy_for(failure, tried);
    // A refused credential is replaced first. If that brings nothing, the remedy is asked for
    // again with the attempt counted, so that it can name another way.
    if (remedy.kind == Remedy::Kind::new_credential) {
        if (TRY(credential_.replace(failure))) return true;
        tried.new_credential = true;
        remedy = remedy_for(failure, tried);
    }
    // One that is there, and fails at this very request, may do so for ever.
    const TurnFailureKind trouble = remedy.trouble;
    // Only these three kinds use up the allowance, and the ninth of them gives up. Other troubles
    // that call for waiting may wait as often as they come.
    const bool fails = trouble == TurnFailureKind::server || trouble == TurnFailureKind::dropped ||
                       trouble == TurnFailureKind::unreadable;
    if (remedy.kind != Remedy::Kind::wait || (fails && ++troubled_notes_ > kMostTroubledNotes)) return false;
    // Copied, because the route may change during the wait. RouteChanged then ends this
    // compaction, and compact() has the draft rebuilt.
    const ModelChoice before = turn_.session.route.model;
    const ModelWait::End end = TRY(wait_.wait(retry_failure(trouble, failure)));
    if (end == ModelWait::End::turn_over) return fail("Cancelled");
    if (end == ModelWait::End::gave_up) return false;
    if (!(before == turn_.session.route.model)) return fail("RouteChanged");
    return true;
}

bool RequestRoom::over_input_limit() {
    // Read once per process, so a later change of the variable has no effect.
    static const uint64_t limit = input_limit();
    if (limit == 0) return false;
    auto size = measure_request(turn_.draft.request.body, has_images(turn_.draft.request));
    const uint64_t estimate = size ? size->tokens : 0;
    // The inner min keeps the subtraction from wrapping once more than the limit is used. With a
    // limit of 1000 and 900 used, 100 still passes and 101 doesn't. A request that is held back
    // isn't added to the sum.
    if (estimate > limit - std::min(limit, memory_.input_used)) return true;
    memory_.input_used += estimate;
    return false;
}

Error RequestRoom::too_long() const {
    const WindowBudget window = window_of(turn_);
    note_event({.kind = RuntimeEventKind::overflow_without_compaction,
                .failed = true,
                .detail = fmt::format("estimated_tokens={} usable_tokens={}", size_.tokens,
                                      window.usable ? std::to_string(*window.usable) : "null")});
    uint64_t instructions = 0, tools = 0;
    for (const SystemMessage& message : turn_.draft.request.system)
        instructions += estimate_tokens(message.text);
    for (const ToolDefinition& tool : turn_.draft.request.tools)
        tools += estimate_tokens(tool.description) + estimate_tokens(tool.parameters);
    const uint64_t prompt = estimate_tokens(turn_.log.record.user.text);
    const uint64_t project = estimate_tokens(context_memory(turn_.session).instructions.text);
    std::string_view what = "Your message alone is",
                     remedy = "Shorten it, put the text into a file, or choose";
    // The largest share gets the blame, and a tie falls to the message. Tools of 20,000 tokens
    // beside instructions of 8,000 and a prompt of 500 point to the MCP servers.
    if (tools > std::max(prompt, instructions)) {
        what = "The descriptions of the tools alone are";
        remedy = "Turn MCP servers off, or choose";
    } else if (instructions > prompt) {
        // Project rules that make up half of the instructions are named as the thing to shorten:
        // 4,000 of 8,000 is enough. Otherwise it depends on whether the base prompt is zelk's own.
        const bool rules = project >= instructions / 2, own = turn_.session.setup.base_prompt.empty();
        what = own && !rules ? "What zelk itself tells each model is" : "The instructions alone are";
        remedy = rules ? "Shorten AGENTS.md, or choose" : own ? "Choose" : "Shorten them, or choose";
    }
    return {
        "ContextCapacityExceeded",
        fmt::format("{} too long for this model. {} a model with a larger context window.", what, remedy)};
}

}  // namespace zelk::agent
