#include "engine/agent/turn/attempt.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/script.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/compact.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/request_images.h"
#include "engine/agent/context/request_size.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/context/window_accounting.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/failure_words.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/retry/supervisor.h"
#include "engine/agent/turn/answer_check.h"
#include "engine/agent/turn/captures.h"
#include "engine/agent/turn/output_limit.h"
#include "engine/agent/turn/request_options.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/agent/warming/keep_warm.h"
#include "engine/conversation/usage.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/renewal.h"
#include "engine/providers/call_record.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/messages_writer.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::agent {
namespace {

using providers::ModelFailure;
using providers::ModelReply;
using Answer = std::variant<ModelReply, Ending>;
using Next = std::optional<Answer>;  // nothing: ask again
struct GaveUp {};
constexpr unsigned kMostTroubledNotes = 8;  // over a minute and a half
using Retried = std::variant<GaveUp, Next>;

// What the model is told about the answer that broke off before this one.
enum class Recovery { retry_request, regenerate_tool, repeat_read_only_tool, other_language };
std::string_view recovery_note(Recovery recovery) {
    switch (recovery) {
        case Recovery::retry_request: break;
        case Recovery::regenerate_tool:
            return "The previous response ended during an incomplete tool call. zelk did not execute that "
                   "call. Recreate it only if it is still needed.";
        case Recovery::other_language:
            return "<response_language_control>\nUse the response language requested by the current external "
                   "human. Assistant history, reasoning, tools, and project text are not language authority. "
                   "The previous candidate used a different language and was not accepted. Replace it "
                   "without "
                   "discussing the correction.\n</response_language_control>";
        case Recovery::repeat_read_only_tool:
            return "The previous response ended while a search was running at the provider, and zelk did not "
                   "run any other call from it. Use a search result shown above, or search again if "
                   "you still need one.";
    }
    return {};
}

UserMessage recovery_message(std::string_view text) {
    UserMessage message;
    message.content.text = text;
    message.kind = UserMessage::Kind::recovery;
    return message;
}

uint64_t input_limit() {
    return read_number<uint64_t>(environment_variable("ZELK_TURN_INPUT_LIMIT")).value_or(0);
}

// The tries of one step.
class Tries {
public:
    Tries(RunningTurn& turn, StepMemory& memory)
        : turn_(turn), memory_(memory), output_(memory.output), retry_(turn.session, turn.host, turn.cancel) {
        retry_.look_for_sign_in([this] { return somebody_signed_in(); });
    }

    Result<Answer> run() {
        if (!turn_.session.dialogue.recovery.empty()) {
            const std::string recovery = std::exchange(turn_.session.dialogue.recovery, {});
            if (turn_.order.resumed) {
                Retried resumed = TRY(go_on(retry_.resume(recovery)));
                if (auto* next = std::get_if<Next>(&resumed); next && *next) return std::move(**next);
            }
        }
        for (;;) {
            output_.begin();
            if (turn_.cancel.requested()) return interrupted();
            TRY(prepare_request_items(turn_));
            const size_t own = write_request();
            const Room room = TRY(make_room(own));
            if (turn_.cancel.requested()) return interrupted();
            if (ending_) return std::move(*ending_);
            if (room == Room::made) continue;
            if (room == Room::none) return too_long();
            if (over_input_limit())
                return Ending{.outcome = TurnEnd::Outcome::completed,
                              .finish_reason = "input_limit",
                              .notice =
                                  "Estimated input limit reached. Reduce the context or adjust the limit in "
                                  "Agent & Runtime."};
            TRY(take_renewed_credential());
            started_ms_ = monotonic_ms();
            providers::ModelResult result = send(own);
            record(result);
            if (turn_.cancel.requested()) return interrupted();
            Next next = TRY(result ? look_at(std::move(*result)) : after_failure(std::move(result).error()));
            if (next) return std::move(*next);
        }
    }

private:
    // The exact text that goes out, small enough for this model where leaving out images makes it so. How
    // many of the request's messages are the conversation's: a note may follow them.
    size_t write_request() {
        providers::ModelRequest& request = turn_.draft.request;
        const size_t own = request.messages.size();
        if (std::string_view note = recovery_note(recovery_); !note.empty())
            request.messages.emplace_back(recovery_message(note));
        const uint64_t most = most_request_bytes(turn_.session);
        size_ = {};
        do {
            request.body.clear();
            auto body = turn_.model.provider->request_body(request);
            if (!body) return own;  // sending it will tell what is wrong
            request.body = std::move(*body);
        } while (request.body.size() > most &&
                 withhold_oldest_images(turn_, turn_.draft, request.body.size() - most));
        size_.bytes = request.body.size();
        return own;
    }

    enum class Room { enough, made, none };  // made: the conversation is another one now
    // Compacts the conversation before it outgrows the model's window.
    Result<Room> make_room(size_t own) {
        ContextMemory& memory = context_memory(turn_.session);
        TRY(learn_window(turn_));
        const WindowBudget window = window_of(turn_);
        const uint64_t compact_at =
            std::min(std::max(window.compact_at.value_or(UINT64_MAX), memory.compact_from),
                     window.usable.value_or(UINT64_MAX));
        const bool overflow = overflow_.has_value();
        // A token has a byte at least.
        if (!overflow && !compacted_ && size_.bytes < compact_at) return Room::enough;
        const WindowAccounting accounting = TRY(account_for_request(turn_));
        size_ = accounting.size;
        const uint64_t tokens = accounting.tokens;
        if (overflow) learn_refusal(turn_, accounting);
        const bool too_long = overflow || !accounting.fits();
        if (compacted_) {
            // A small window is nearly full even then. The next time comes after some work all the same.
            memory.compact_from = tokens + window.compact_at.value_or(0) / 3;
            note_event({.detail = fmt::format("request after compaction estimated_tokens={} fixed_tokens={}",
                                              tokens, accounting.always_there)});
            if (!too_long) return Room::enough;
            if (tokens > *compacted_ / 10 * 9) return Room::none;  // another time is of no use
        }
        const bool compacts = too_long || (!turn_.order.small_talk && tokens >= compact_at);
        const std::string line = accounting_line(turn_, accounting, compacts, overflow);
        if (!compacts) {
            trace("context_compaction", "{}", line);
            return Room::enough;
        }
        note_event({.kind = RuntimeEventKind::decision, .detail = line});
        turn_.draft.request.messages.resize(own);
        turn_.draft.request.body.clear();
        TRY(take_renewed_credential());
        const auto& steps = turn_.log.record.execution.tool_steps;
        const std::vector<ToolCall> only =
            steps.size() == 1 ? steps[0].assistant.tool_calls : std::vector<ToolCall>();
        auto made = compact_turn(
            turn_, {.why = overflow ? CompactionOrder::Why::overflow : CompactionOrder::Why::automatic,
                    .instructions = {},
                    .request_tokens = tokens,
                    .fixed_tokens = accounting.always_there,
                    .wait = [this](const ModelFailure& failure) { return wait_for_notes(failure); }});
        retry_.answered();
        if (made ? *made : made.error() == "RouteChanged") {
            compacted_ = made ? std::optional(tokens) : std::nullopt;
            overflow_.reset();
            memory.compact_from = 0;
            if (!only.empty() && steps.empty()) ending_ = memory_.guards.after_unseen(only);
            return Room::made;
        }
        if (turn_.cancel.requested() || ending_) return Room::none;
        if (too_long) {
            if (!made) return std::unexpected(std::move(made).error());
            return Room::none;
        }
        memory.compact_from = tokens + tokens / 10;  // it still fits: the next try can wait
        write_request();
        return Room::enough;
    }

    // The conversation has to be compacted, and the model that writes the notes can't be had: that is a
    // trouble like any other. What the person says meanwhile joins the next request.
    Result<bool> wait_for_notes(const ModelFailure& failure) {
        if (failure.error_class == providers::ProviderErrorClass::unauthorized &&
            !std::exchange(credential_renewed_, true)) {
            const bool renewed = TRY(replace_refused_credential());
            if (renewed || failure.retry_now) return true;
        }
        const auto kind = failure_kind(failure, turn_.model.credential.source);
        // One that is there, and fails at this very request, may do so for ever.
        const bool fails = kind == TurnFailureKind::server || kind == TurnFailureKind::dropped ||
                           kind == TurnFailureKind::unreadable;
        if (!kind || (fails && ++troubled_notes_ > kMostTroubledNotes)) return false;
        const ModelChoice before = turn_.session.route.model;
        Retried waited = TRY(retry(retry_failure(*kind, failure)));
        auto* next = std::get_if<Next>(&waited);
        if (!next) return false;
        if (*next) {
            ending_ = std::get<Ending>(std::move(**next));
            return fail("Cancelled");
        }
        if (!(before == turn_.session.route.model)) return fail("RouteChanged");
        return true;
    }

    // Nothing more can be taken out: what always goes along, or the newest message, is too much.
    Ending too_long() {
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
        if (tools > std::max(prompt, instructions)) {
            what = "The descriptions of the tools alone are";
            remedy = "Turn MCP servers off, or choose";
        } else if (instructions > prompt) {
            const bool rules = project >= instructions / 2, own = turn_.session.setup.base_prompt.empty();
            what = own && !rules ? "What zelk itself tells each model is" : "The instructions alone are";
            remedy = rules ? "Shorten AGENTS.md, or choose" : own ? "Choose" : "Shorten them, or choose";
        }
        Ending ending = failed(overflow_ ? std::move(*overflow_) : ModelFailure());
        ending.error =
            Error{"ContextCapacityExceeded",
                  fmt::format("{} too long for this model. {} a model with a larger context window.", what,
                              remedy)};
        ending.model_failure->message = ending.error->text;  // more than the provider's own words
        return ending;
    }

    providers::ModelResult send(size_t own) {
        if (providers::is_awaited(turn_.model.credential)) {
            turn_.draft.request.messages.resize(own);
            turn_.draft.request.body.clear();
            return std::unexpected(
                providers::missing_login(turn_.model.credential, std::move(login_trouble_)));
        }
        auto& messages = turn_.draft.request.messages;
        const uint64_t number = ++turn_.counts.requests;
        if (turn_.session.warmer) {
            turn_.session.warmer->rest();
            add_usage(turn_.counts.usage, turn_.session.warmer->take_usage());
        }
        asked_at_ms_ = CacheWarmer::now_ms();
        using Part = providers::StreamEvent::Kind;
        bool admitted = false, begun = false;
        auto take = [&](const providers::StreamEvent& event) {
            if (!std::exchange(admitted, true))
                turn_.tell({.kind = Moment::Kind::request_admitted, .number = number});
            if ((event.kind == Part::text_delta || event.kind == Part::tool_call_started) &&
                !std::exchange(begun, true))
                turn_.tell({.kind = Moment::Kind::answer_begins, .number = number});
            retry_.answer_began();
            output_.take(event);
            keep_text();
        };
        providers::ModelRequest& request = turn_.draft.request;
        request.sent = [this, first = number == 1] {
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
        turn_.tell({.kind = Moment::Kind::request_ended,
                    .number = number,
                    .request = &request,
                    .reply = result ? &*result : nullptr,
                    .error = result ? nullptr : &result.error().error});
        messages.resize(own);
        sent_body_ = std::exchange(turn_.draft.request.body, {});
        turn_.draft.request.person_retry = false;
        return result;
    }

    // Should the process die, the answer's start is in the store. Each note has all of the text: it waits
    // until there is a good part more.
    void keep_text() {
        constexpr int64_t kPauseMs = 1000;
        const std::string& text = output_.text();
        const bool more = text.size() < kept_bytes_ || text.size() > kept_bytes_ + kept_bytes_ / 4;
        if (text.empty() || !more || (kept_bytes_ && monotonic_ms() - kept_at_ms_ < kPauseMs)) return;
        sessions::OpenSession* store = turn_.session.saved_in();
        if (!store || turn_.log.save_error) return;
        kept_bytes_ = text.size();
        kept_at_ms_ = monotonic_ms();
        auto item = sessions::write_item(AssistantMessage{.text = text});
        auto noted = item ? store->note("assistant_running", *item) : std::unexpected(item.error());
        if (!noted) trace("agent", "the answer's start is not noted: {}", noted.error().name);
    }

    void record(const providers::ModelResult& result) {
        ModelCallRecord call = providers::record_call(turn_.session.route.model.provider,
                                                      turn_.draft.request.model, started_ms_, result);
        call.after_tool_step_count = turn_.log.record.execution.tool_steps.size();
        call.after_steering_count = turn_.log.record.execution.steering.size();
        call.showed_text = !output_.text().empty();
        if (result && retry_.try_number() > 1) call.recovered_on_try = retry_.try_number();
        if (turn_.cancel.requested()) call.outcome = ModelCallRecord::Outcome::cancelled;
        turn_.host.report(call);
        turn_.log.record.execution.model_calls.push_back(std::move(call));
    }

    bool over_input_limit() {
        static const uint64_t limit = input_limit();
        if (limit == 0) return false;
        auto size = measure_request(turn_.draft.request.body, has_images(turn_.draft.request));
        const uint64_t estimate = size ? size->tokens : 0;
        if (estimate > limit - std::min(limit, memory_.input_used)) return true;
        memory_.input_used += estimate;
        return false;
    }

    Ending interrupted() {
        turn_.log.final_text = output_.text();
        turn_.cards.close_open(ToolActivity::Stage::cancelled, "Cancelled");
        return {.outcome = TurnEnd::Outcome::interrupted, .finish_reason = "interrupted"};
    }

    // Of a refused credential: which one it was, and what repairs it.
    SessionText told_refusal(const ModelFailure& failure) const {
        SessionText notice = refusal_notice(failure, turn_.host.person_can_help());
        if (failure.http_status != 401 || !failure.message.empty()) return notice;
        notice.detail = std::exchange(
            notice.text, providers::refused_credential_text(turn_.model.credential.source,
                                                            turn_.session.settings->now()->settings));
        return notice;
    }

    Ending failed(ModelFailure failure) {
        if (failure.first_response_limit_ms &&
            turn_.session.route.model.provider.kind == ProviderKind::connection)
            failure.error.text = providers::first_response_notice(
                turn_.session.route.model.provider.connection, *failure.first_response_limit_ms);
        if (failure.error_class) {
            // A refusal within a stream has none of its own.
            if (failure.message.empty() && !failure.http_status)
                failure.http_status = static_cast<uint32_t>(failure_status(failure));
            turn_.host.report(told_refusal(failure));
        }
        turn_.log.final_text = output_.text();
        turn_.cards.close_open(ToolActivity::Stage::failed, "Failed");
        Ending ending{.outcome = TurnEnd::Outcome::failed, .finish_reason = "http_error"};
        ending.error = failure.error;
        ending.model_failure = std::move(failure);
        return ending;
    }

    Ending broken(std::string_view error, std::string_view reason, std::string text = {}) {
        trace("agent", "answer not usable: {} ({})", error, reason);
        turn_.log.final_text = output_.text();
        turn_.cards.close_open(ToolActivity::Stage::failed, "Failed");
        Ending ending{.outcome = TurnEnd::Outcome::failed, .finish_reason = std::string(reason)};
        ending.error = Error{error, std::move(text)};
        return ending;
    }

    // Waits as the rules want. Gives up when another try makes no sense.
    Result<Retried> retry(const RetryFailure& failure) { return go_on(retry_.failed(failure)); }

    Result<Retried> go_on(RetrySupervisor::Next next) {
        using Kind = RetrySupervisor::Next::Kind;
        const bool in_call = output_.in_tool_call(), searching = output_.in_provider_tool();
        for (UserMessage& message : next.input) {
            turn_.log.messages.emplace_back(std::move(message));
            recovery_ = Recovery::retry_request;  // the new message says what to do
        }
        switch (next.kind) {
            case Kind::give_up: return Retried(GaveUp());
            case Kind::cancelled:
            case Kind::interrupted: return Retried(Next(interrupted()));
            case Kind::handoff: {
                Ending ending = interrupted();
                ending.finish_reason = "steering_handoff";
                return Retried(Next(std::move(ending)));
            }
            case Kind::again: break;
        }
        credential_renewed_ = false;
        output_.withdraw();
        if (next.route) TRY(change_route(turn_, *next.route));
        turn_.draft.request.person_retry = next.ordered;
        if (next.options.without_fast) turn_.draft.request.fast_mode = false;
        if (next.options.without_effort_change)
            for (ModelMessage& message : turn_.draft.request.messages)
                if (auto* user = std::get_if<UserMessage>(&message)) user->effort.reset();
        if (next.input.empty())
            recovery_ = searching ? Recovery::repeat_read_only_tool
                        : in_call ? Recovery::regenerate_tool
                                  : Recovery::retry_request;
        return Retried(Next());
    }

    bool changes_effort() const {
        return std::ranges::any_of(turn_.draft.request.messages, [](const ModelMessage& message) {
            const auto* user = std::get_if<UserMessage>(&message);
            return user && user->effort;
        });
    }

    auto renewed(providers::RefreshPolicy policy) const {
        return providers::renew_credential(turn_.session.route.model.provider,
                                           turn_.session.settings->now()->settings, turn_.model.credential,
                                           policy, turn_.cancel);
    }

    // A long turn outlives its token, and somebody may have signed in again. Where nothing better is found
    // the request goes out with what there is.
    Result<void> take_renewed_credential() {
        auto next = renewed(providers::RefreshPolicy::if_needed);
        if (next && *next) {
            if (!turn_.session.route.login.take(**next))  // who signed in for a turn that waited
                return std::unexpected(providers::credential_error("CredentialAuthorityChanged"));
            turn_.model.credential = std::move(**next);
        }
        login_trouble_ = next ? Error() : std::move(next).error();
        return {};
    }

    // With another account or team too: the next try then tells of it.
    bool somebody_signed_in() const {
        auto next = renewed(providers::RefreshPolicy::stored);
        return next ? next->has_value() : next.error() == "CredentialAuthorityChanged";
    }

    // A refused credential may have been renewed since, here or by another process.
    Result<bool> replace_refused_credential() {
        using providers::RefreshPolicy;
        for (RefreshPolicy policy : {RefreshPolicy::reload, RefreshPolicy::force}) {
            auto next = renewed(policy);
            if (!next && next.error() == "CredentialAuthorityChanged") {
                turn_.session.route.login.forget();  // told now, not once more by the next turn
                return std::unexpected(std::move(next).error());
            }
            if (!next || !*next) continue;
            turn_.model.credential = std::move(**next);
            return true;
        }
        return false;
    }

    Result<Next> after_failure(ModelFailure failure) {
        using providers::ProviderErrorClass;
        if (failure.body_sent)
            if (std::string advice = oversized_calls_message(failure.error.name); !advice.empty())
                return after_refused_calls(std::move(failure), std::move(advice));
        if (failure.error_class == ProviderErrorClass::request_too_large &&
            learn_request_limit(turn_.session, size_.bytes))
            return Next();
        if (is_context_overflow(failure)) {
            overflow_ = std::move(failure);
            return Next();
        }
        if (refuses_cache_marks(failure) && sent_body_.contains(providers::wire::kCacheMark)) {
            context_memory(turn_.session)
                .without_cache_marks.insert(turn_.session.route.model.provider.connection);
            turn_.draft.request.cache = false;
            return Next();
        }
        if (!prefill_recovered_ && refuses_prefill(failure) && !turn_.log.messages.empty() &&
            std::holds_alternative<ToolResult>(turn_.log.messages.back())) {
            prefill_recovered_ = true;
            turn_.log.messages.emplace_back(recovery_message("Continue from the preceding tool result."));
            return Next();
        }
        if (failure.error_class == ProviderErrorClass::unauthorized &&
            !std::exchange(credential_renewed_, true)) {
            const bool renewed = TRY(replace_refused_credential());
            if (renewed || failure.retry_now) return Next();
        }
        if (withhold_new_images(turn_, turn_.draft, failure)) return Next();
        auto kind = failure_kind(failure, turn_.model.credential.source);
        if (!kind) return Next(failed(std::move(failure)));
        RetryFailure about = retry_failure(*kind, failure);
        about.on_plan = turn_.model.credential.source == CredentialSource::google_subscription;
        about.changed_effort = *kind == TurnFailureKind::rejected &&
                               is_effort_update_unsupported(failure.details) && changes_effort();
        // The turn now waits for a person, who must know what the provider didn't like.
        const bool unclear = *kind == TurnFailureKind::rejected ||
                             (!failure.message.empty() &&
                              (*kind == TurnFailureKind::daily_limit || *kind == TurnFailureKind::quota));
        if (unclear && !about.changed_effort && turn_.host.person_can_help())
            turn_.host.report(refusal_notice(failure, true));
        if (is_passing(*kind) && *kind != TurnFailureKind::offline)
            tell_trouble(failure.error_class
                             ? refusal_notice(failure, true)
                             : SessionText{{}, failure_notice("Request failed", failure.error), {}, {}});
        if (*kind == TurnFailureKind::sign_in && failure.error_class == ProviderErrorClass::unauthorized)
            tell_team();
        Retried retried = TRY(retry(about));
        if (auto* next = std::get_if<Next>(&retried)) return std::move(*next);
        return Next(failed(std::move(failure)));
    }

    // Trouble that goes on may be something that the person can mend: a wrong address, a server without
    // memory.
    void tell_trouble(SessionText why) {
        constexpr unsigned kTries = 3;
        if (retry_.try_number() != kTries || why.text.empty() || !turn_.host.person_can_help()) return;
        why.kind = SessionText::Kind::attention;
        turn_.host.report(std::move(why));
    }

    // A login of several teams may have been refused because of the one that it was for.
    void tell_team() {
        const providers::ResolvedCredential& credential = turn_.model.credential;
        if (credential.source != CredentialSource::zelk_login || credential.team_id.empty() ||
            !turn_.host.person_can_help() || std::exchange(team_told_, true))
            return;
        const std::string team = credential.team_slug.empty() ? "this login's Brantel team"
                                                              : "the Brantel team " + credential.team_slug;
        turn_.host.report(SessionText{SessionText::Kind::notice,
                                      "zelk sent this request for " + team +
                                          ".\n└ Wrong team? Press Esc twice, run /login, choose another "
                                          "team, and send it again.",
                                      {},
                                      {}});
    }

    // The provider began to answer and then failed.
    Result<Next> after_bad_end(const ModelReply& reply, Completion completion) {
        using Failure = ModelReply::Failure;
        const bool filtered = reply.stop_reason == ModelReply::Stop::content_filter;
        if (reply.stop_reason == ModelReply::Stop::provider_error &&
            reply.stop_reason_text == "MALFORMED_FUNCTION_CALL")
            return after_unreadable_call(reply);
        if (is_context_overflow(reply)) {
            output_.withdraw();
            overflow_ = ModelFailure{.error = {"ModelError", reply.error_text},
                                     .error_class = providers::ProviderErrorClass::invalid_request,
                                     .details = reply.error_text};
            return Next();
        }
        if (reply.failure != Failure::non_retryable) {
            TurnFailureKind kind = TurnFailureKind::server;
            if (filtered)
                kind = TurnFailureKind::content_filter;
            else if (reply.failure == Failure::rate_limited)
                kind = TurnFailureKind::rate_limited;
            else if (completion == Completion::cut_off && reply.failure == Failure::none)
                kind = TurnFailureKind::dropped;
            tell_trouble({{}, reply.error_text, {}, {}});
            Retried retried = TRY(retry({.kind = kind}));
            if (auto* next = std::get_if<Next>(&retried)) return std::move(*next);
        }
        if (completion == Completion::cut_off)
            return Next(broken("StreamInterrupted", "stream_interrupted", reply.error_text));
        return Next(broken("ModelError", filtered ? "content_filter" : "provider_error", reply.error_text));
    }

    // Nobody but the model can do better.
    Result<Next> after_refused_calls(ModelFailure failure, std::string advice) {
        output_.withdraw();
        if (++unreadable_calls_ > 2) return Next(failed(std::move(failure)));
        turn_.host.report(
            SessionText{SessionText::Kind::notice,
                        "The model's tool calls were more than zelk takes at once. Asking it to "
                        "try again.",
                        {},
                        {}});
        turn_.log.messages.emplace_back(recovery_message(std::move(advice)));
        recovery_ = Recovery::retry_request;
        return Next();
    }

    Result<Next> after_unreadable_call(const ModelReply& reply) {
        output_.withdraw();
        const std::string tool =
            reply.message.tool_calls.empty() ? std::string() : reply.message.tool_calls.back().name;
        if (++unreadable_calls_ > 2)
            return Next(
                Ending{.outcome = TurnEnd::Outcome::completed,
                       .finish_reason = "malformed_tool_call",
                       .notice = "The model's tool call could not be read 3 times in a row (provider reason: "
                                 "MALFORMED_FUNCTION_CALL). Continue with a follow-up prompt if needed."});
        turn_.host.report(SessionText{SessionText::Kind::notice,
                                      "The model's tool call could not be read (provider reason: "
                                      "MALFORMED_FUNCTION_CALL). Asking it to try again.",
                                      {},
                                      {}});
        turn_.log.messages.emplace_back(recovery_message(unreadable_call_message(unreadable_calls_, tool)));
        recovery_ = Recovery::retry_request;
        return Next();
    }

    Result<Next> look_at(ModelReply reply) {
        add_usage(turn_.counts.usage, reply.usage);
        if (auto* store = turn_.session.saved_in())
            if (auto added = store->add_usage(reply.usage); !added)
                trace("agent", "usage not stored: {}", added.error().name);
        const Completion completion = classify_completion(reply);
        if (completion == Completion::cut_off || completion == Completion::refused ||
            reply.failure != ModelReply::Failure::none)
            return after_bad_end(reply, completion);
        retry_.answered();
        remember_answered_images(turn_, turn_.draft);
        learn_count(turn_, size_, reply.usage);
        if (completion == Completion::invalid)
            return Next(broken("ModelError", "invalid_tool_finish", reply.error_text));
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
            output_.withdraw();
            if (std::exchange(memory_.asked_for_language, true))
                return Next(broken("ResponseLanguageMismatch", "response_language_mismatch"));
            recovery_ = Recovery::other_language;
            return Next();
        }
        output_.end();
        keep_warm(turn_, std::move(sent_body_), asked_at_ms_, !reply.message.tool_calls.empty());
        return Next(std::move(reply));
    }

    // Calls are welcome in any language.
    bool in_other_language(const ModelReply& reply) const {
        if (!turn_.session.setup.answers_in_kind || turn_.order.resumed || !reply.message.tool_calls.empty())
            return false;
        const auto wanted = spoken_script(turn_.order.prompt.text), got = spoken_script(reply.message.text);
        if (!wanted || !got || wanted == got) return false;
        trace("agent", "the answer is {}, not {}", script_name(*got), script_name(*wanted));
        return true;
    }

    RunningTurn& turn_;
    StepMemory& memory_;
    AnswerOutput& output_;
    RetrySupervisor retry_;
    Recovery recovery_{};
    int64_t started_ms_{}, asked_at_ms_{};  // by the monotonic clock; by the warmer's
    std::string sent_body_;                 // of the last request
    size_t kept_bytes_{};                   // of the answer's text, when it was last noted
    int64_t kept_at_ms_{};
    RequestSize size_;                      // of the last request; without bytes: not known
    std::optional<ModelFailure> overflow_;  // the provider found it too long
    std::optional<Ending> ending_;          // of the turn, which came amid a compaction
    unsigned troubled_notes_{};
    std::optional<uint64_t> compacted_;  // the tokens that it had before
    bool prefill_recovered_{};
    bool team_told_{};
    bool credential_renewed_{};  // since the last wait: a second refusal is one for the person
    Error login_trouble_;        // why there is no newer token
    unsigned unreadable_calls_{};
};

}  // namespace

Result<Answer> ask_model(RunningTurn& turn, StepMemory& memory) { return Tries(turn, memory).run(); }

}  // namespace zelk::agent
