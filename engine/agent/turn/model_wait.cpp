/*
 * Carries out on the turn what the retry supervisor decides while a model can't answer. wait() and
 * resume() both end in take(), which adds new input to the log and then gives up, ends the turn,
 * or clears away the broken answer and adapts the draft for another request.
 */
#include "engine/agent/turn/model_wait.h"

#include "engine/agent/turn/start.h"

namespace zelk::agent {
namespace {

constexpr std::string_view kUnfinishedCall =
    "The previous response ended during an incomplete tool call. zelk did not execute that call. Recreate it "
    "only if it is still needed.";
constexpr std::string_view kUnfinishedSearch =
    "The previous response ended while a search was running at the provider, and zelk did not run any other "
    "call from it. Use a search result shown above, or search again if you still need one.";

}  // namespace

ModelWait::ModelWait(RunningTurn& turn, AnswerOutput& output, RequestCredential& credential)
    : retry(turn.session, turn.host, turn.cancel), turn_(turn), output_(output), credential_(credential) {
    // The callback keeps a reference, so the credential must live as long as `retry` may call it.
    retry.look_for_sign_in([&credential] { return credential.somebody_signed_in(); });
}

Ending ModelWait::interrupted() {
    turn_.log.final_text = output_.text();
    turn_.cards.close_open(ToolActivity::Stage::cancelled, "Cancelled");
    return {.outcome = TurnEnd::Outcome::interrupted, .finish_reason = "interrupted"};
}

Result<ModelWait::End> ModelWait::take(RetrySupervisor::Next next) {
    using Kind = RetrySupervisor::Next::Kind;
    // Asked before output_.withdraw() below, while the output still tells where the answer broke
    // off.
    note = !next.input.empty()          ? std::string_view()  // the new message says what to do
           : output_.in_provider_tool() ? kUnfinishedSearch
           : output_.in_tool_call()     ? kUnfinishedCall
                                        : std::string_view();
    // Comes before the kind is looked at, so the input is in the log even when the model isn't
    // asked again.
    for (UserMessage& message : next.input) turn_.log.messages.emplace_back(std::move(message));
    if (next.kind == Kind::give_up) return End::gave_up;
    if (next.kind != Kind::again) {
        ending = interrupted();
        if (next.kind == Kind::handoff) ending->finish_reason = "steering_handoff";
        return End::turn_over;
    }
    credential_.replaced = false;
    turn_.cards.close_interrupted();
    output_.withdraw();
    if (next.route) TRY(change_route(turn_, *next.route));
    // The changes below come after the new route, so they apply to the draft as that leaves it.
    providers::ModelRequest& request = turn_.draft.request;
    request.person_retry = next.ordered;
    if (next.options.without_fast) request.fast_mode = false;
    if (next.options.without_effort_change)
        for (ModelMessage& message : request.messages)
            if (auto* user = std::get_if<UserMessage>(&message)) user->effort.reset();
    return End::again;
}

}  // namespace zelk::agent
