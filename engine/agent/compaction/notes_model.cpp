/*
 * Asks models for the notes of a compaction, or the provider for a compaction block of its own,
 * and judges how each reply ended. ask() picks the model, builds the request, and passes the reply
 * of send() through text_of(); compact_conversation() uses the same send() but takes the replay
 * block out of the reply. send() holds the retry loop: it records every try, waits through `wait_`
 * where that can help, and otherwise leaves the failure in `trouble` for the caller. Usage flows
 * into the running turn's counts and the saved session.
 */
#include "engine/agent/compaction/notes_model.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/agent/compaction/notes_request.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/config/words.h"
#include "engine/conversation/usage.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/call_record.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::agent {
namespace {

using providers::ModelFailure;
using providers::ModelReply;
using Event = RuntimeEventKind;

// In bytes: 8 << 20 is 8,388,608. text_of() cuts a longer answer down to this before anyone parses
// it.
constexpr size_t kMostAnswer = 8 << 20;

// A reply without a stop reason never came to its end. One marked non_retryable that has a stop
// reason doesn't count as broken off: send() hands it on, and the stop reason decides what becomes
// of it.
bool broke_off(const ModelReply& reply) {
    using Failure = ModelReply::Failure;
    return !reply.stop_reason || (reply.failure != Failure::none && reply.failure != Failure::non_retryable);
}

// Gives a reply that broke off the form of a failed call, so that send() has one path for both. A
// rate limit keeps its class instead of passing for a mere interruption.
ModelFailure broken_answer(const ModelReply& reply) {
    ModelFailure failure{.error = {"StreamInterrupted", reply.error_text},
                         .transport = ModelFailure::Transport::interrupted};
    if (reply.failure == ModelReply::Failure::rate_limited)
        failure.error_class = providers::ProviderErrorClass::rate_limited;
    return failure;
}

// By time, or by the person. Else another try would end as this one did.
bool can_be_mended(const ModelFailure& failure, CredentialSource source) {
    // Comes before failure_kind(), whose verdict doesn't matter here: a person can renew the
    // credential. Below, a failure without a kind counts as one that can't be mended.
    if (failure.error_class == providers::ProviderErrorClass::unauthorized) return true;
    const auto kind = failure_kind(failure, source);
    return kind && kind != TurnFailureKind::rejected && kind != TurnFailureKind::content_filter &&
           kind != TurnFailureKind::too_long;
}

// Notes the event and makes the error in one step, so callers can return it as their own result.
// `reply` goes into the event's detail, not into the error.
std::unexpected<Error> bad_end(Event kind, std::string_view error, const std::string& model,
                               std::string_view reply) {
    note_event({.kind = kind, .failed = true, .detail = fmt::format("model={} {}", model, reply)});
    return fail(error);
}

}  // namespace

// Another model that the gateway has, for when the session's own is of no use.
std::optional<std::string> NotesModel::other_model() {
    const ModelChoice& choice = turn_.session.route.model;
    if (choice.provider.kind != ProviderKind::gateway) return {};
    // The candidate has another prefix than the session's model, since trouble with one maker's
    // models may well hit its others too. If the plan check fails, the last line picks from a
    // second pair by the same idea.
    const std::string_view candidate =
        lower_ascii(choice.model).starts_with("zai/") ? "deepseek/deepseek-v4.1-flash" : "zai/glm-5.3";
    if (providers::plan_has_both(*turn_.model.provider, turn_.model.credential, choice.model, candidate,
                                 turn_.cancel))
        return std::string(candidate);
    return choice.model.starts_with("anthropic/") ? "openai/gpt-6-sol" : "anthropic/claude-sonnet-5";
}

providers::ModelRequest NotesModel::request_for(const NotesQuestion& question,
                                                const std::string& model) const {
    // Where the instructions go depends on the branch: into the appended user message after a
    // conversation, into the system text of a request that stands alone.
    auto add_instructions = [&](std::string text) {
        if (!instructions_.empty()) text += "\n\nAdditional instructions for this summary:\n" + instructions_;
        return text;
    };
    if (question.after_conversation) {
        // Else as the last request went out: any other difference would cost the provider's cache.
        providers::ModelRequest request = turn_.draft.request;
        request.messages.emplace_back(UserMessage{.content = {.text = add_instructions(question.text)}});
        // Whatever body the draft holds was made before the question was appended, so it can't be
        // sent along.
        request.body.clear();
        return request;
    }
    providers::ModelRequest request{.model = model};
    request.system.push_back({.text = add_instructions(std::string(kNotesSystemText))});
    request.messages.emplace_back(UserMessage{.content = {.text = question.text}});
    request.session_id = turn_.session.setup.session_id;
    // The list of efforts describes the session's own model, so another model gets no effort set.
    // For the own one, "none" is taken if offered, else the first in the list.
    const auto& efforts = turn_.model.info.efforts;
    if (!question.other_model && !efforts.empty())
        request.effort = contains(efforts, "none") ? Effort("none") : efforts.front();
    return request;
}

Result<std::string> NotesModel::ask(const NotesQuestion& question) {
    std::string model = turn_.session.route.model.model;
    if (question.other_model) {
        auto other = other_model();
        // The search for another model takes the cancel token and may end early because of it.
        // Asked in this order, a cancel isn't reported as NoOtherModel.
        if (turn_.cancel.requested()) return fail("Cancelled");
        if (!other) return fail("NoOtherModel");
        note_event({.detail = fmt::format("fallback model={} after={}", *other, model)});
        model = std::move(*other);
    }
    // Counts questions, not tries: the retries inside send() don't add to it.
    ++asked;
    return text_of(TRY(send(request_for(question, model))), model);
}

std::optional<ProviderCompaction> NotesModel::compact_conversation() {
    providers::ModelRequest request = turn_.draft.request;
    request.body.clear();
    request.compact = true;
    // A copy, because `request` is moved into send() while the events below still need the name.
    const std::string model = request.model;
    note_event({.kind = Event::provider_start,
                .detail = fmt::format("model={} path=provider_block whole=true older_messages=null", model)});
    // Each refusal is noted with its reason and ends as nullopt. That holds for a cancel as well,
    // which arrives here as an error of send().
    auto refuse = [&](std::string why) {
        note_event({.kind = Event::provider_block_failed,
                    .failed = true,
                    .detail = fmt::format(
                        "model={} reason={}; zelk writes its own summary and keeps no turns", model, why)});
        return std::nullopt;
    };
    auto reply = send(std::move(request));
    if (!reply) return refuse(fmt::format("provider err={}", reply.error().name));
    using Stop = ModelReply::Stop;
    if (!reply->message.tool_calls.empty()) return refuse("tool_call");
    if (reply->stop_reason != Stop::stop && reply->stop_reason != Stop::other) return refuse("incomplete");
    // The block travels in the replay state, not in the text. A reply that ended well but carries
    // no compaction there is refused, however good its text is.
    auto& replay = reply->message.replay;
    if (!replay || !providers::wire::is_compaction(replay->parts_json))
        return refuse("provider kind=no_block");
    // Noted before the return moves the text and the parts away, as their sizes can't be relied on
    // afterwards.
    note_event({.kind = Event::provider_completed,
                .detail = fmt::format("model={} path=provider_block text_bytes={} parts_bytes={}", model,
                                      reply->message.text.size(), replay->parts_json.size())});
    return ProviderCompaction{.provider = std::string(config::provider_word(replay->provider)),
                              .model = std::move(replay->model),
                              .text = std::move(reply->message.text),
                              .parts_json = std::move(replay->parts_json)};
}

Result<std::string> NotesModel::text_of(ModelReply reply, const std::string& model) const {
    using Stop = ModelReply::Stop;
    // Tool calls are looked for first: a reply that has them is refused even if it also brought
    // text. A partial text is no result either; it goes into the event alone.
    std::string& text = reply.message.text;
    if (!reply.message.tool_calls.empty() || reply.stop_reason == Stop::tool_calls)
        return bad_end(Event::summary_tool_call_rejected, "ModelFailed", model, "");
    if (reply.stop_reason == Stop::length)
        return bad_end(Event::summary_truncated, "SummaryIncomplete", model, text);
    if (reply.stop_reason != Stop::stop && reply.stop_reason != Stop::other)
        return bad_end(Event::summary_incomplete, "SummaryIncomplete", model, text);
    if (text.size() > kMostAnswer) text.resize(kMostAnswer);
    return std::move(text);
}

Result<ModelReply> NotesModel::send(providers::ModelRequest request) {
    for (;;) {
        // The start of this try's text, for failure events. The limit is tested before appending,
        // so the last piece may overshoot: at 500 bytes a piece of 300 still goes in, and at 800
        // nothing more does.
        std::string said;
        auto take = [&](const providers::StreamEvent& event) {
            if (event.kind != providers::StreamEvent::Kind::text_delta) return;
            progress_.take(event.text);
            if (said.size() < 512) said += event.text;
        };
        const int64_t started = monotonic_ms();
        if (turn_.session.warmer) turn_.session.warmer->rest();  // the conversation won't be asked for again
        auto answer = turn_.model.provider->send_chat(request, turn_.model.credential, take, turn_.cancel);
        // Comes before every return below, so that tries which failed or were cancelled are
        // reported and their usage counted too.
        record(request.model, started, answer);
        // An answer that was complete before the cancel took effect is kept.
        if (turn_.cancel.requested() && (!answer || broke_off(*answer))) return fail("Cancelled");
        // An overflow can come as a reply or as a failure, hence the second test below. Neither
        // waits: the same request would be too long again.
        if (answer && is_context_overflow(*answer))
            return bad_end(Event::summary_too_long, "SummaryTooLong", request.model, said);
        if (answer && !broke_off(*answer)) return std::move(*answer);

        ModelFailure failure = answer ? broken_answer(*answer) : std::move(answer).error();
        if (is_context_overflow(failure))
            return bad_end(Event::summary_too_long, "SummaryTooLong", request.model, said);
        // Waiting is for the session's own model; trouble with the fallback is returned at once.
        // An error from `wait_` leaves through TRY without touching `trouble`.
        const bool own = request.model == turn_.session.route.model.model;
        if (own && wait_ && can_be_mended(failure, turn_.model.credential.source) && TRY(wait_(failure)))
            continue;
        (void)bad_end(Event::summary_transport_failed, "ModelFailed", request.model, said);
        // Built first, because the next line moves `failure` away.
        Error error("ModelFailed", failure.error.text);
        trouble = std::move(failure);
        return std::unexpected(std::move(error));
    }
}

void NotesModel::record(const std::string& model, int64_t started, const providers::ModelResult& answer) {
    ModelCallRecord call = providers::record_call(turn_.session.route.model.provider, model, started, answer);
    call.for_compaction = true;
    turn_.host.report(call);
    // A call that brought no reply is reported above but has no usage to add.
    if (!answer) return;
    const UsageRecord& used = answer->usage;
    // A count the provider didn't give shows as "null", which keeps it apart from a real 0.
    auto shown = [](std::optional<uint64_t> count) { return count ? std::to_string(*count) : "null"; };
    note_event({.detail = fmt::format("compaction model call model={} input_tokens={} cache_read_tokens={} "
                                      "cache_write_tokens={} output_tokens={}",
                                      model, shown(used.input), shown(used.cache_read),
                                      shown(used.cache_write), shown(used.output))});
    add_usage(turn_.counts.usage, used);
    // The result is dropped on purpose: failing to store the usage doesn't fail the notes.
    if (auto* store = turn_.session.saved_in()) (void)store->add_usage(used);
}

}  // namespace zelk::agent
