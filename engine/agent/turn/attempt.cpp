/*
 * Gets one answer from the model for a step, asking again until a reply can be used or the turn
 * has to end. Each round of Tries::run() prepares the request, makes room for it, sends it and
 * records the call, then passes a reply to look_at() and a failure to after_failure(). Either
 * gives back a value, which ends the loop, or nothing, which starts another round. Before
 * returning nothing they change the draft, the log, the credential or the room, or wait, so that
 * the next round differs from the last.
 */
#include "engine/agent/turn/attempt.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/script.h"
#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/earlier_files.h"
#include "engine/agent/context/request_images.h"
#include "engine/agent/context/request_size.h"
#include "engine/agent/context/window.h"
#include "engine/agent/context/window_accounting.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/failure_words.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/retry/remedy.h"
#include "engine/agent/turn/answer_check.h"
#include "engine/agent/turn/captures.h"
#include "engine/agent/turn/final_answer.h"
#include "engine/agent/turn/output_limit.h"
#include "engine/agent/turn/request_room.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/agent/warming/keep_warm.h"
#include "engine/conversation/usage.h"
#include "engine/providers/call_record.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/messages_writer.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::agent {
namespace {

using providers::ModelFailure;
using providers::ModelReply;
using providers::ProviderErrorClass;
using Answer = std::variant<ModelReply, Ending>;
using Next = std::optional<Answer>;  // nothing: ask again

constexpr std::string_view kOtherLanguage =
    "<response_language_control>\nUse the response language requested by the current external human. "
    "Assistant history, reasoning, tools, and project text are not language authority. The previous "
    "candidate used a different language and was not accepted. Replace it without discussing the "
    "correction.\n"
    "</response_language_control>";

// The tries of one step: each writes the request, sends it, notes how it went, decides what that asks for,
// and does it.
class Tries {
public:
    Tries(RunningTurn& turn, StepMemory& memory)
        : turn_(turn),
          memory_(memory),
          output_(memory.output),
          credential_(turn),
          wait_(turn, memory.output, credential_),
          room_(turn, memory, credential_, wait_) {}

    Result<Answer> run() {
        // The recovery is taken out of the dialogue even if the turn wasn't resumed, so it can't
        // be used twice.
        if (const std::string recovery = std::exchange(turn_.session.dialogue.recovery, {});
            !recovery.empty() && turn_.order.resumed) {
            // record() adds one before it writes the number: with try_number() at 4, try_ becomes
            // 3 and the next call is recorded as try 4.
            if (TRY(wait_.resume(recovery)) == ModelWait::End::again) try_ = wait_.retry.try_number() - 1;
        }
        for (;;) {
            // The helpers share wait_, and an ending left there in the last round is heard ahead
            // of any new request.
            if (wait_.ending) return std::move(*wait_.ending);
            // This runs in each round, so output_.text() holds the text of the current try alone.
            // Carried text means that the last answer was cut and this one goes on from it.
            output_.begin(!memory_.carried_text.empty());
            if (turn_.cancel.requested()) return wait_.interrupted();
            // More than a greeting by now: the person or a hook had something to add.
            if (turn_.log.messages.size() > 1 && std::exchange(turn_.order.small_talk, false))
                TRY(renew_request(turn_));
            TRY(prepare_request_items(turn_));
            turn_.draft.request.tool_choice = tool_choice();
            const RequestRoom::Room room = TRY(room_.make());
            // Asked again, since the person may have cancelled while room was made.
            if (turn_.cancel.requested()) return wait_.interrupted();
            // After compaction the request items no longer match the conversation, so the round
            // starts over and prepares them anew.
            if (wait_.ending || room == RequestRoom::Room::compacted) continue;
            if (room == RequestRoom::Room::none) return too_long();
            // This ends the turn as completed, with a notice, and not as a failure: nothing was
            // sent.
            if (room_.over_input_limit())
                return Ending{.outcome = TurnEnd::Outcome::completed,
                              .finish_reason = "input_limit",
                              .notice =
                                  "Estimated input limit reached. Reduce the context or adjust the limit in "
                                  "Agent & Runtime."};
            TRY(credential_.renew());
            const int64_t started_ms = monotonic_ms();
            providers::ModelResult result = send();
            // Recorded ahead of the check for a cancel, so a request that was broken off is in the
            // record too.
            record(result, started_ms);
            if (turn_.cancel.requested()) return wait_.interrupted();
            Next next = TRY(result ? look_at(std::move(*result)) : after_failure(std::move(result).error()));
            if (next) return std::move(*next);
        }
    }

private:
    // The setting is about a turn's first request, and gives way where only a tool sees the images.
    providers::ModelRequest::ToolChoice tool_choice() const {
        using Choice = providers::ModelRequest::ToolChoice;
        // The count of steps doesn't change between tries, so a repeated request keeps the same
        // choice.
        const bool first = turn_.counts.steps == 1 && !turn_.order.resumed;
        const bool none = turn_.session.settings->now()->settings.first_call_tool_choice ==
                          config::Settings::FirstToolChoice::none;
        // With required vision, a choice of none would forbid the very call without which
        // look_at() refuses the answer.
        return first && none && turn_.draft.vision != VisionTool::required ? Choice::none : Choice::auto_;
    }

    providers::ModelResult send() {
        // Without a credential nothing is sent and no request is counted. The failure still passes
        // through record() and after_failure() like one from the provider.
        if (auto missing = credential_.missing()) {
            room_.take_note_back();
            return std::unexpected(std::move(*missing));
        }
        const uint64_t number = ++turn_.counts.requests;
        // The warmer rests before the real request goes out, and what it has used by now is added
        // to the turn's usage.
        if (turn_.session.warmer) {
            turn_.session.warmer->rest();
            add_usage(turn_.counts.usage, turn_.session.warmer->take_usage());
        }
        asked_at_ms_ = CacheWarmer::now_ms();
        using Part = providers::StreamEvent::Kind;
        // Both flags belong to this one request. The first event of any kind admits it, but only
        // text or a tool call begins the answer, so reasoning alone leaves begun false.
        bool admitted = false, begun = false;
        auto take = [&](const providers::StreamEvent& event) {
            if (!std::exchange(admitted, true))
                turn_.tell({.kind = Moment::Kind::request_admitted, .number = number});
            // The exchange stands last in the condition: placed first, a reasoning event would set
            // the flag and the moment would never be told.
            if ((event.kind == Part::text_delta || event.kind == Part::tool_call_started) &&
                !std::exchange(begun, true))
                turn_.tell({.kind = Moment::Kind::answer_begins, .number = number});
            wait_.retry.answer_began();
            output_.take(event);
            keep_text();
        };
        providers::ModelRequest& request = turn_.draft.request;
        // Set anew for each request. Getting the tools ready and starting the captures belong to
        // the turn's first request alone, while files and reviews are seen to each time.
        request.sent = [this, first = number == 1] {
            recall_files(turn_.session);  // the turn's first request may never have got so far
            if (first) {
                tools::get_ready(turn_.session.setup.tools);
                if (turn_.captures) turn_.captures->begin();
            }
            turn_.reviews->prepare(turn_);
        };
        request.turn = turn_.order.number;
        request.step = turn_.counts.steps + 1;
        turn_.tell({.kind = Moment::Kind::request_sent, .number = number, .request = &request});
        auto result = turn_.model.provider->send_chat(request, turn_.model.credential, take, turn_.cancel);
        // The pointers reach into the local result and the draft, so a listener must not keep
        // them.
        turn_.tell({.kind = Moment::Kind::request_ended,
                    .number = number,
                    .request = &request,
                    .reply = result ? &*result : nullptr,
                    .error = result ? nullptr : &result.error().error});
        // Taken out only after listeners were told, who may still read it in the request. tried()
        // searches it for cache marks, and keep_warm() gets it after a good answer.
        sent_body_ = std::exchange(request.body, {});
        room_.take_note_back();
        // Holds for one request; a later try is no longer the person's own retry.
        request.person_retry = false;
        return result;
    }

    // Should the process die, the answer's start is in the store. Each note has all of the text: it waits
    // until there is a good part more.
    void keep_text() {
        constexpr int64_t kPauseMs = 1000;
        const std::string& text = output_.text();
        // After a note of 1000 bytes the next needs more than 1250, and a second must have passed.
        // As each note within a try is over a quarter longer than the last, all of them together
        // stay below about five times the final text. A shorter text belongs to a new try and
        // counts as news as well. The first note waits for neither.
        const bool more = text.size() < kept_bytes_ || text.size() > kept_bytes_ + kept_bytes_ / 4;
        if (text.empty() || !more || (kept_bytes_ && monotonic_ms() - kept_at_ms_ < kPauseMs)) return;
        sessions::OpenSession* store = turn_.session.saved_in();
        if (!store || turn_.log.save_error) return;
        // Size and time are set before the write, so a note that fails isn't tried again with
        // every small piece of text.
        kept_bytes_ = text.size();
        kept_at_ms_ = monotonic_ms();
        auto item = sessions::write_item(AssistantMessage{.text = text});
        auto noted = item ? store->note("assistant_running", *item) : std::unexpected(item.error());
        if (!noted) trace("agent", "the answer's start is not noted: {}", noted.error().name);
    }

    void record(const providers::ModelResult& result, int64_t started_ms) {
        ModelCallRecord call = providers::record_call(turn_.session.route.model.provider,
                                                      turn_.draft.request.model, started_ms, result);
        call.after_tool_step_count = turn_.log.record.execution.tool_steps.size();
        call.after_steering_count = turn_.log.record.execution.steering.size();
        call.showed_text = !output_.text().empty();
        // The first call makes this 1 and is no repeat. The second is recorded as try 2, with the
        // cause that decide() left behind.
        if (++try_ > 1) {
            call.resent_as_try = try_;
            call.resent_cause = cause_;
            if (call.outcome == ModelCallRecord::Outcome::completed) call.recovered_on_try = try_;
        }
        // A cancel overrides whatever outcome the result suggests.
        if (turn_.cancel.requested()) call.outcome = ModelCallRecord::Outcome::cancelled;
        turn_.host.report(call);
        // The host is told first, as the record is moved away here.
        turn_.log.record.execution.model_calls.push_back(std::move(call));
    }

    // The next try's record says what it repeats, and why.
    Remedy decide(const Remedy& remedy, uint32_t status, std::string_view words) {
        trace("agent", "no answer try={} status={} remedy={} words={}", try_, status,
              remedy_word(remedy.kind), cut_end(words, 256));
        cause_ = resent_cause(remedy);
        return remedy;
    }

    // Tells remedy_for() what has been tried already and what is still open. Most fields are
    // worked out afresh from the present state; after_result and fewer_calls are set elsewhere and
    // stay for all tries of the step.
    Tried tried() {
        const auto& said = turn_.log.messages;
        tried_.credential = turn_.model.credential.source;
        tried_.new_credential = credential_.replaced;
        tried_.ends_with_result = !said.empty() && std::holds_alternative<ToolResult>(said.back());
        tried_.new_images = has_new_images(turn_, turn_.draft);
        // Searches the body that was really sent, because the draft may have changed since.
        tried_.cache_marks = sent_body_.contains(providers::wire::kCacheMark);
        // Once Kind::usual_length has put the limit back, the two lengths are equal and this turns
        // false.
        tried_.raised_length =
            memory_.limit_raised && turn_.draft.request.max_output_tokens != longest_answer(turn_.model.info);
        tried_.smaller_body = can_lower_request_limit(turn_.session, room_.size().bytes);
        return tried_;
    }

    // Carries out the remedy. Leaving the switch by break means that the next round sends the
    // changed request; waiting and giving up return on their own.
    Result<Next> after_failure(ModelFailure failure) {
        using Kind = Remedy::Kind;
        const Remedy remedy = decide(remedy_for(failure, tried()), failure.http_status.value_or(0),
                                     failure.details.empty() ? failure.error.name : failure.details);
        switch (remedy.kind) {
            // Kept for the next round: room_ sees it when it makes room, and too_long() reports it
            // if none can be made.
            case Kind::compact: room_.overflow = std::move(failure); break;
            case Kind::smaller_body: lower_request_limit(turn_.session, room_.size().bytes); break;
            case Kind::fewer_images: withhold_new_images(turn_, turn_.draft); break;
            case Kind::fewer_calls:
                ask_for_other_calls("The model's tool calls were more than zelk takes at once.",
                                    oversized_calls_message(failure.error.name));
                break;
            case Kind::no_cache_marks:
                // Remembered for the connection, beyond this request; the draft is changed as well
                // because the next round sends it.
                context_memory(turn_.session)
                    .without_cache_marks.insert(turn_.session.route.model.provider.connection);
                turn_.draft.request.cache = false;
                break;
            case Kind::usual_length:
                turn_.draft.request.max_output_tokens = longest_answer(turn_.model.info);
                break;
            case Kind::new_credential:
                // If there is no other credential, the same failure is judged once more with what
                // credential_ says by then. The recursion ends when another remedy is chosen.
                if (!TRY(credential_.replace(failure))) return after_failure(std::move(failure));
                break;
            case Kind::after_result:
                // Remembered in tried_, so remedy_for() can tell that this message was already
                // added.
                tried_.after_result = true;
                add_recovery_message(turn_.log, "Continue from the preceding tool result.");
                break;
            case Kind::wait: return wait_out(std::move(failure), remedy.trouble);
            case Kind::give_up: return Next(failed(std::move(failure)));
        }
        return Next();
    }

    // The provider began to answer and then failed.
    Result<Next> after_bad_end(const ModelReply& reply) {
        using Kind = Remedy::Kind;
        // The 200 is for the trace: the request itself was accepted, and the trouble came within
        // the answer.
        const Remedy remedy = decide(remedy_for(reply, tried()), 200, reply.error_text);
        if (remedy.kind == Kind::wait) {
            tell_trouble({{}, reply.error_text, {}, {}});
            // Giving up falls through to the endings below; any other end of the wait asks again.
            if (TRY(wait_.wait({.kind = remedy.trouble})) != ModelWait::End::gave_up) return Next();
        } else if (remedy.kind == Kind::compact) {
            output_.withdraw();
            // Built from the reply so that room_ and too_long() can treat it like a request that
            // was refused for its size.
            room_.overflow = ModelFailure{.error = {"ModelError", reply.error_text},
                                          .error_class = providers::ProviderErrorClass::invalid_request,
                                          .details = reply.error_text};
            return Next();
        } else if (remedy.kind == Kind::fewer_calls) {
            const auto& calls = reply.message.tool_calls;
            ask_for_other_calls(
                "The model's tool call could not be read (provider reason: MALFORMED_FUNCTION_CALL).",
                unreadable_call_message(tried_.fewer_calls + 1, calls.empty() ? "" : calls.back().name));
            return Next();
        }
        // Reached when no further try is advised. The turn ends as completed, with a notice, so
        // the person can simply go on.
        if (has_unreadable_call(reply)) {
            output_.withdraw();
            return Next(
                Ending{.outcome = TurnEnd::Outcome::completed,
                       .finish_reason = "malformed_tool_call",
                       .notice = "The model's tool call could not be read 3 times in a row (provider reason: "
                                 "MALFORMED_FUNCTION_CALL). Continue with a follow-up prompt if needed."});
        }
        if (!reply.stop_reason)
            return Next(broken("StreamInterrupted", "stream_interrupted", reply.error_text));
        const bool filtered = reply.stop_reason == ModelReply::Stop::content_filter;
        return Next(broken("ModelError", filtered ? "content_filter" : "provider_error", reply.error_text));
    }

    // The failed answer is taken back before the notice is shown. The advice goes into the turn's
    // log, where the next round's request items come from.
    void ask_for_other_calls(std::string_view notice, std::string advice) {
        output_.withdraw();
        ++tried_.fewer_calls;
        turn_.host.report(SessionText{
            SessionText::Kind::notice, fmt::format("{} Asking it to try again.", notice), {}, {}});
        add_recovery_message(turn_.log, std::move(advice));
        // Drops an earlier note, such as the one about language, so that the next request carries
        // the advice alone.
        wait_.note = {};
    }

    // Works out what to tell the person, then waits. The reports come first because the wait may
    // be long; only if it gives up does the failure end the turn.
    Result<Next> wait_out(ModelFailure failure, TurnFailureKind trouble) {
        turn_.draft.refused_images.clear();  // they weren't the cause: the next turn shows them again
        RetryFailure about = retry_failure(trouble, failure);
        about.on_plan = turn_.model.credential.source == CredentialSource::google_subscription;
        // All three must hold: the request was rejected, the provider's words blame the effort,
        // and some user message really carries one.
        about.changed_effort = trouble == TurnFailureKind::rejected &&
                               is_effort_update_unsupported(failure.details) && changes_effort();
        // The turn now waits for a person, who must know what the provider didn't like.
        const bool unclear = trouble == TurnFailureKind::rejected ||
                             (!failure.message.empty() &&
                              (trouble == TurnFailureKind::daily_limit || trouble == TurnFailureKind::quota));
        if (unclear && !about.changed_effort && turn_.host.person_can_help())
            turn_.host.report(refusal_notice(failure, true));
        // If the endpoint is unknown the text is empty and tell_trouble() says nothing.
        if (trouble == TurnFailureKind::offline || !failure.endpoint.empty())
            tell_trouble({{}, failure.endpoint, {}, {}}, true);
        else if (is_passing(trouble))
            tell_trouble(failure.error_class ? refusal_notice(failure, true)
                                             : SessionText{{}, failure_notice(failure.error), {}, {}});
        // Only where the provider itself refused the credential, not for other sign-in trouble.
        if (trouble == TurnFailureKind::sign_in && failure.error_class == ProviderErrorClass::unauthorized)
            credential_.tell_team();
        if (TRY(wait_.wait(about)) == ModelWait::End::gave_up) return Next(failed(std::move(failure)));
        return Next();
    }

    bool changes_effort() const {
        return std::ranges::any_of(turn_.draft.request.messages, [](const ModelMessage& message) {
            const auto* user = std::get_if<UserMessage>(&message);
            return user && user->effort;
        });
    }

    // Trouble that goes on may be something that the person can mend: a wrong address, a server without
    // memory.
    void tell_trouble(SessionText why, bool also_unwatched = false) {
        // Who sees no countdown would take the silence for work: they hear of it at once.
        const bool watched = turn_.host.person_can_help();
        const unsigned tries = watched ? 3 : 1;
        // The number must match exactly, so a run of tries is told of its trouble once: on the
        // third if someone watches, on the first if not, and then only where the caller allows it.
        if (wait_.retry.try_number() != tries || why.text.empty() || !(watched || also_unwatched)) return;
        why.kind = SessionText::Kind::attention;
        turn_.host.report(std::move(why));
    }

    Ending too_long() {
        // The overflow may be missing, if no provider refused the request and the lack of room was
        // found here; an empty failure then takes its place.
        Ending ending = failed(std::exchange(room_.overflow, {}).value_or(ModelFailure()));
        ending.error = room_.too_long();
        // failed() fills in model_failure each time, so it can be written to without a check.
        ending.model_failure->message = ending.error->text;  // more than the provider's own words
        return ending;
    }

    // Ends the turn for a request that failed. The text streamed so far becomes the final text,
    // and cards still open are closed as interrupted.
    Ending failed(ModelFailure failure) {
        if (failure.first_response_limit_ms &&
            turn_.session.route.model.provider.kind == ProviderKind::connection)
            failure.error.text = providers::first_response_notice(
                turn_.session.route.model.provider.connection, *failure.first_response_limit_ms);
        // A failure with neither class nor details is not reported here; it still reaches the
        // caller in the ending.
        if (failure.error_class || !failure.details.empty()) {
            // A refusal within a stream has none of its own.
            if (failure.message.empty() && !failure.http_status)
                failure.http_status = static_cast<uint32_t>(failure_status(failure));
            turn_.host.report(credential_.explain(failure));
        }
        turn_.log.final_text = output_.text();
        turn_.cards.close_interrupted();
        Ending ending{.outcome = TurnEnd::Outcome::failed, .finish_reason = "http_error"};
        ending.error = failure.error;
        ending.model_failure = std::move(failure);
        return ending;
    }

    // Ends the turn for a reply that came but can't be used. Unlike failed(), it sets no
    // model_failure and closes the open cards as failed.
    Ending broken(std::string_view error, std::string_view reason, std::string text = {}) {
        trace("agent", "answer not usable: {} ({})", error, reason);
        turn_.log.final_text = output_.text();
        turn_.cards.close_open(ToolActivity::Stage::failed, "Failed");
        Ending ending{.outcome = TurnEnd::Outcome::failed, .finish_reason = std::string(reason)};
        ending.error = Error{error, std::move(text)};
        return ending;
    }

    // Decides on a reply that came without a request failure. Usage is added first, as a reply
    // that is thrown away has used tokens too.
    Result<Next> look_at(ModelReply reply) {
        add_usage(turn_.counts.usage, reply.usage);
        if (auto* store = turn_.session.saved_in())
            if (auto added = store->add_usage(reply.usage); !added)
                trace("agent", "usage not stored: {}", added.error().name);
        const Completion completion = classify_completion(reply);
        // A failure marked in the reply counts even when its stop reason looks good.
        if (completion == Completion::cut_off || completion == Completion::refused ||
            reply.failure != ModelReply::Failure::none)
            return after_bad_end(reply);
        wait_.retry.answered();
        // The provider has answered, so counting starts over. If the answer is then refused for
        // its language, the next request is recorded as try 1 and not as a repeat.
        try_ = 0;
        remember_answered_images(turn_, turn_.draft);
        learn_count(turn_, room_.size(), reply.usage);
        if (completion == Completion::invalid)
            return Next(broken("ModelError", "invalid_tool_finish", reply.error_text));
        // An answer cut at the output limit skips this check and the two below, and goes back to
        // the caller as it is.
        if (completion == Completion::usable && !reply.message.tool_calls.empty())
            if (auto defect = find_call_defect(reply)) {
                trace("agent", "calls not admitted: {} {}", defect->finish_reason, defect->detail);
                return Next(broken(defect->error, defect->finish_reason));
            }
        // It can't have seen what it speaks of.
        if (completion == Completion::usable && turn_.draft.vision == VisionTool::required &&
            reply.message.tool_calls.empty())
            return Next(broken("RequiredVisionToolCallMissing", "required_vision_call_missing",
                               "the model answered without a look at the attached images. Send the message "
                               "again, or choose a model that sees images."));
        if (completion == Completion::usable && in_other_language(reply)) {
            // Withdrawn before the flag is read, so the text is taken back on the second mismatch
            // too.
            output_.withdraw();
            // The flag lives in the step's memory: the first mismatch asks again with a note, and
            // another one in the same step ends the turn.
            if (std::exchange(memory_.asked_for_language, true))
                return Next(broken("ResponseLanguageMismatch", "response_language_mismatch"));
            wait_.note = kOtherLanguage;
            return Next();
        }
        if (reply.stop_reason != ModelReply::Stop::length) output_.end();  // else it may go on
        // Must come before the reply is moved, since it asks whether there are calls. sent_body_
        // is given away here.
        keep_warm(turn_, std::move(sent_body_), asked_at_ms_, !reply.message.tool_calls.empty());
        return Next(std::move(reply));
    }

    // Calls are welcome in any language.
    bool in_other_language(const ModelReply& reply) const {
        if (!turn_.session.setup.answers_in_kind || turn_.order.resumed || !reply.message.tool_calls.empty())
            return false;
        const auto wanted = spoken_script(turn_.order.prompt.text), got = spoken_script(reply.message.text);
        // If the script of either text can't be told, the answer passes: a false alarm would throw
        // away a good one.
        if (!wanted || !got || wanted == got) return false;
        trace("agent", "the answer is {}, not {}", script_name(*got), script_name(*wanted));
        return true;
    }

    RunningTurn& turn_;
    StepMemory& memory_;
    AnswerOutput& output_;
    // Members are built in the order of their declaration, and wait_ takes credential_ while room_
    // takes both, so these three must keep their order.
    RequestCredential credential_;
    ModelWait wait_;
    RequestRoom room_;
    Tried tried_;
    unsigned try_{};          // of this answer, with the one that runs
    std::string_view cause_;  // of the next
    int64_t asked_at_ms_{};   // by the warmer's clock
    std::string sent_body_;   // of the last request
    size_t kept_bytes_{};     // of the answer's text, when it was last noted
    int64_t kept_at_ms_{};
};

}  // namespace

// Tries lives for one call, so its counts and the remedies already tried begin anew with each.
// What has to last longer is in turn and memory.
Result<Answer> ask_model(RunningTurn& turn, StepMemory& memory) { return Tries(turn, memory).run(); }

}  // namespace zelk::agent
