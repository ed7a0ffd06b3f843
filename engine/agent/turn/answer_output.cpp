/*
 * Turns the stream of a model's answer into reports to the host: phases, thoughts, text and tool
 * cards. begin() comes ahead of each request, take() gets its events, and end() or withdraw()
 * settles what was shown. The count of line feeds outlasts begin(), which is how separate answers
 * stay one blank line apart.
 */
#include "engine/agent/turn/answer_output.h"

#include <algorithm>

#include "base/text/line_feeds.h"

namespace zelk::agent {
namespace {

constexpr std::string_view kRestarted = "\n\n↻ Restarted the answer\n\n";

}  // namespace

void AnswerOutput::report(TurnPhase phase) {
    if (phase_ == phase) return;
    phase_ = phase;
    host_.report(phase);
}

void AnswerOutput::begin(bool continues) {
    // An answer that goes on stays open at the host; otherwise the last one is closed and its
    // notices are told.
    if (!continues) end();
    text_.clear();
    continues_ = continues;
    answering_ = in_call_ = false;
    provider_tools_ = 0;
    report(TurnPhase::working);
}

void AnswerOutput::stop_thinking() {
    if (thinking_since_ < 0) return;
    // The start is set back to -1 in the same step, so a second call adds nothing.
    thinking_ms_ += monotonic_ms() - std::exchange(thinking_since_, -1);
}

void AnswerOutput::add_text(std::string_view text) {
    // This keeps leading line feeds too, though they aren't shown.
    text_ += text;
    std::string shown;
    // No line feeds are cut or added here, as the text may go on within a word.
    if (!answering_ && continues_) {
        host_.report(SessionText{SessionText::Kind::answer_continued, {}, {}, {}});
    } else if (!answering_) {
        // An answer begins with its first real character, a blank line below what stands there.
        size_t start = text.find_first_not_of("\r\n");
        // With line feeds alone the answer hasn't begun; a later piece may begin it.
        if (start == std::string_view::npos) return;
        text.remove_prefix(start);
        host_.report(SessionText{SessionText::Kind::answer_started, {}, {}, {}});
        // If the shown text ended with one line feed, one more is added; with none, two. The count
        // must not pass 2, or the subtraction would wrap around.
        if (shown_any_) shown.assign(2 - line_feeds_, '\n');
        shown_any_ = true;
        line_feeds_ = 0;
    }
    answering_ = open_ = true;
    line_feeds_ = line_feeds_at_end(text, line_feeds_);
    shown += text;
    host_.report(SessionText{SessionText::Kind::answer, std::move(shown), {}, {}});
}

void AnswerOutput::take(const providers::StreamEvent& event) {
    using Kind = providers::StreamEvent::Kind;
    const bool reasoning = event.kind == Kind::reasoning_started || event.kind == Kind::reasoning_delta;
    if (!reasoning) stop_thinking();
    switch (event.kind) {
        case Kind::reasoning_started:
        case Kind::reasoning_delta:
            if (thinking_since_ < 0) thinking_since_ = monotonic_ms();
            report(TurnPhase::thinking);
            if (!event.text.empty())
                host_.report(SessionText{SessionText::Kind::thought, std::string(event.text), {}, {}});
            return;
        case Kind::text_delta:
            report(TurnPhase::generating);
            if (!event.text.empty()) add_text(event.text);
            return;
        case Kind::tool_call_started: {
            report(TurnPhase::running);
            in_call_ = true;
            ToolCall call;
            call.id = event.call_id;
            call.name = event.tool_name;
            cards_.announce(call);
            return;
        }
        case Kind::tool_arguments_delta: return cards_.add_arguments(event.call_id, event.text);
        case Kind::tool_call_done:
            in_call_ = false;
            if (event.call && event.call->provider_executed) ++provider_tools_;
            return;
        // A result without a counted call must not take the count below zero.
        case Kind::provider_tool_result: provider_tools_ = std::max(0, provider_tools_ - 1); return;
    }
}

void AnswerOutput::end() {
    stop_thinking();
    answering_ = false;
    if (std::exchange(open_, false)) host_.report(SessionText{SessionText::Kind::answer_ended, {}, {}, {}});
    tell_notices();
}

void AnswerOutput::tell_notices() {
    // The list is emptied before the first report, so each notice is told once.
    for (std::string& notice : std::exchange(notices_, {}))
        host_.report(SessionText{SessionText::Kind::notice, std::move(notice), {}, {}});
}

void AnswerOutput::withdraw() {
    stop_thinking();
    cards_.close_open(ToolActivity::Stage::failed, "Failed");
    // If this request showed no text there is nothing to take back, and the notices wait on.
    if (!std::exchange(answering_, false)) return;
    open_ = false;
    host_.report(SessionText{SessionText::Kind::answer_withdrawn, std::string(kRestarted), {}, {}});
    // kRestarted ends with two line feeds, so the next answer adds none of its own.
    line_feeds_ = 2;
    tell_notices();
}

}  // namespace zelk::agent
