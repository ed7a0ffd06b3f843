#pragma once
#include <string>

#include "engine/agent/calls/cards.h"
#include "engine/agent/host.h"

namespace zelk::agent {

// Hands the model's answers on to the host as they stream, with one blank line between two of them, and
// remembers how far the last one came.
class AnswerOutput {
public:
    AnswerOutput(TurnHost& host, CallCards& cards) : host_(host), cards_(cards) {}

    // Ahead of each request. `continues`: its answer goes on where the last one was cut, perhaps amid a word.
    void begin(bool continues);
    void take(const providers::StreamEvent& event);
    void end();       // the answer stands
    void withdraw();  // what came since begin() is thrown away: the model is asked again

    // A notice that stands below the answer, however many requests that takes.
    void tell_afterwards(std::string notice) { notices_.push_back(std::move(notice)); }

    const std::string& text() const { return text_; }
    bool in_tool_call() const { return in_call_; }                 // one had begun and not ended
    bool in_provider_tool() const { return provider_tools_ > 0; }  // a search ran at the provider
    int64_t thinking_ms() const { return thinking_ms_; }           // of all answers

    void report(TurnPhase phase);  // once for each change

private:
    void add_text(std::string_view text);
    void stop_thinking();
    void tell_notices();

    TurnHost& host_;
    CallCards& cards_;
    std::string text_;  // since begin()
    std::optional<TurnPhase> phase_;
    bool open_{};  // the host has an answer that hasn't ended
    bool continues_{}, answering_{}, in_call_{};
    Texts notices_;
    int provider_tools_ = 0;
    bool shown_any_{};       // in this turn
    size_t line_feeds_ = 0;  // at the end of what was shown, at most 2
    int64_t thinking_since_ = -1, thinking_ms_ = 0;
};

}  // namespace zelk::agent
