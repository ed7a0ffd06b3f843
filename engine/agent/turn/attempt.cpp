#include "engine/agent/turn/attempt.h"

#include "engine/agent/turn/ending.h"

namespace zelk::agent {
namespace {

// Hands the answer on to the host as it streams.
class AnswerStream {
public:
    explicit AnswerStream(TurnHost& host) : host_(host) {}

    void operator()(const providers::StreamEvent& event) {
        using Kind = providers::StreamEvent::Kind;
        if (event.kind == Kind::text_delta) {
            if (!std::exchange(answering_, true))
                host_.report(SessionText{SessionText::Kind::answer_started, {}, {}, {}});
            host_.report(SessionText{SessionText::Kind::answer, std::string(event.text), {}, {}});
        } else if (event.kind == Kind::reasoning_delta) {
            host_.report(SessionText{SessionText::Kind::thought, std::string(event.text), {}, {}});
        }
    }
    ~AnswerStream() {
        if (answering_) host_.report(SessionText{SessionText::Kind::answer_ended, {}, {}, {}});
    }

private:
    TurnHost& host_;
    bool answering_ = false;
};

}  // namespace

std::variant<providers::ModelReply, TurnEnd> ask_model(RunningTurn& turn) {
    turn.host.report(TurnPhase::working);
    AnswerStream stream(turn.host);
    auto reply = turn.provider->send_chat(turn.request, turn.credential, std::ref(stream), turn.cancel);
    if (reply) return std::move(*reply);
    if (turn.cancel.requested()) return finish_turn(turn, {TurnEnd::Outcome::interrupted, "interrupted", {}});
    TurnEnd end = fail_turn(turn, reply.error().error);
    end.model_failure = std::move(reply).error();
    return end;
}

}  // namespace zelk::agent
