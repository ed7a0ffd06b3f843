/*
 * Talks to Gemini over one of two roads, with an API key or on the person's Google plan, and lists
 * the models it has. send_chat() settles the road from the credential, has prepare() build the
 * HTTP request, and hands it to exchange() with a decoder and the rules for an accepted or refused
 * answer. Those rules also keep the plan's pause, which is shared by the whole process: a used-up
 * allowance begins it, an accepted answer on the plan ends it, and in between requests on the plan
 * fail without being sent unless a person asked for the retry. The API key road neither heeds nor
 * changes the pause.
 */
#include "engine/providers/direct/google.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/config/model_choice.h"
#include "engine/providers/call_record.h"
#include "engine/providers/direct/google_errors.h"
#include "engine/providers/direct/google_models.h"
#include "engine/providers/direct/plan_pause.h"
#include "engine/providers/errors.h"
#include "engine/providers/exchange.h"
#include "engine/providers/model_catalogue.h"
#include "engine/providers/wire/gemini_decoder.h"
#include "engine/providers/wire/gemini_writer.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers {
namespace {

using std::chrono::milliseconds;

const ProviderIdentity& google_identity() {
    static const ProviderIdentity identity{.provider = {.kind = ProviderKind::google},
                                           .title_model = "gemini-3.5-flash-lite",
                                           .reviewer_model = std::string(config::kGoogleModel)};
    return identity;
}

// One for the process and not one for each provider, so a provider made later also knows that the
// allowance is used up.
PlanPause& plan_pause() {
    static PlanPause pause;
    return pause;
}

// `what` brings its own reason= field along. The agent is "none" without a session, "main" for a
// session without a parent, and otherwise "subagent"; an unknown time is written as null.
void tell_pause(std::string_view what, const ModelRequest& request, std::optional<uint32_t> seconds) {
    const char* agent = request.session_id.empty()          ? "none"
                        : request.parent_session_id.empty() ? "main"
                                                            : "subagent";
    trace("gateway", "{} purpose={} agent={} reset_in_s={}", what, purpose_word(request.purpose), agent,
          seconds ? std::to_string(*seconds) : "null");
}

// The failure of a request that was never sent, hence without an HTTP status. It has the class and
// the notices of a real refusal on the plan, so the reader sees the same text either way.
ModelFailure used_up(std::optional<uint32_t> seconds) {
    return {.error = {"ProviderError"},
            .error_class = ProviderErrorClass::quota_exhausted,
            .retry_after_s = seconds,
            .message = google_plan_notice(seconds, false),
            .slash_message = google_plan_notice(seconds, true),
            .plan_paused = true};
}

// On which of the two roads the credential goes.
Result<bool> is_on_plan(const ResolvedCredential& credential) {
    const std::string_view text = credential.token.reveal();
    // The token ends up in a header, where a line break or other control character must not
    // appear. The bytes are taken as unsigned so that those from 128 up are not negative and
    // counted as control characters.
    const bool clean = std::ranges::none_of(text, [](unsigned char c) { return c < 32 || c == 127; });
    switch (credential.source) {
        // No token is needed here: it goes the key's road, and prepare() leaves the key header out
        // if the token is empty.
        case CredentialSource::host_managed: return false;
        case CredentialSource::gemini_api_key:
            // An empty key counts as no credential, a key with control characters as an invalid
            // one. A plan token gets GeminiCredentialRequired in both cases.
            if (text.empty()) break;
            return clean ? Result<bool>(false) : fail("InvalidGeminiApiKey");
        case CredentialSource::google_subscription:
            if (clean && !text.empty()) return true;
            break;
        default: break;
    }
    return fail("GeminiCredentialRequired");
}

class Google final : public Provider {
public:
    const ProviderIdentity& identity() const override { return google_identity(); }
    ModelInfo model_info(std::string_view model) const override { return google_model(model); }

    Result<std::vector<ModelInfo>> load_models(const ResolvedCredential& credential, const Cancel& cancel,
                                               Deadline deadline) override {
        // `!is_on_plan` asks whether the check failed, not which road was chosen: a good key gives
        // a result that holds false and passes. Just a valid API key gets to ask the server; the
        // rest see the built-in list.
        if (credential.source != CredentialSource::gemini_api_key || !is_on_plan(credential))
            return known_google_models();
        // The fetch holds its own copy of the key and does not follow this caller's cancel, which
        // goes to listed_models() with the deadline instead.
        auto fetch = [key = credential.token] { return fetch_google_models(key, Cancel::never()); };
        auto listed = listed_models("google", credential, fetch, cancel, deadline);
        // The caller's own cancel or timeout is passed on. Any other failure to list falls back to
        // the built-in models, so the choice of models is not left empty.
        if (listed || listed.error() == "Cancelled" || listed.error() == "Timeout") return listed;
        return known_google_models();
    }

    Result<std::string> request_body(const ModelRequest& request) const override {
        return wire::write_gemini_body(request, kRoute, TRY(thinking_level(request.model, request.effort)));
    }

    ModelResult send_chat(const ModelRequest& request, const ResolvedCredential& credential,
                          const std::function<void(const StreamEvent&)>& sink,
                          const Cancel& cancel) override {
        auto on_plan = cancel.requested() ? fail("Cancelled") : is_on_plan(credential);
        if (!on_plan) return std::unexpected(wire::stream_failure(std::move(on_plan).error()));
        // Lives in this frame so that a body written by prepare() lasts until exchange() has
        // returned.
        std::string written;
        auto prepared = prepare(request, credential, *on_plan, written);
        if (!prepared) return std::unexpected(wire::stream_failure(std::move(prepared).error()));
        // Looked at after prepare(), so a request that cannot be built reports its own error and
        // not the pause. A person's retry goes out all the same: that is how a plan that is back
        // early is noticed.
        if (const auto pause = plan_pause().left(); *on_plan && pause.paused) {
            if (!request.person_retry) {
                tell_pause("google_plan_request_skipped reason=monthly_allowance_paused", request,
                           pause.seconds);
                return std::unexpected(used_up(pause.seconds));
            }
            tell_pause("google_plan_request_sent_while_paused reason=person_retry", request, pause.seconds);
        }
        // The functions refer to locals of this call and are meant for use within exchange()
        // below.
        const AnswerRules rules{
            .accepted =
                [&] {
                    if (*on_plan) plan_pause().end();
                },
            .refused =
                [&](int status, std::string_view body, std::optional<uint32_t> retry_after_s) {
                    ModelFailure failure =
                        google_failure({*on_plan, status, body, retry_after_s, credential.token});
                    // A key's exhausted quota sets plan_paused in the failure too, so the road has
                    // to be checked here. Otherwise a daily limit on a key would stop requests on
                    // the plan.
                    if (*on_plan && failure.plan_paused) begin_pause(failure.retry_after_s);
                    return failure;
                },
            .most_refusal_bytes = 256 << 10};
        const std::span secrets(&credential.token, 1);
        auto decoder = wire::make_gemini_decoder({request, kRoute, sink, cancel, secrets});
        return exchange("google", *prepared, secrets, *decoder, cancel, rules);
    }

    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& stored,
                                                               std::span<const ToolCall> kept, bool keep_text,
                                                               bool keep_reasoning) const override {
        return wire::keep_thoughts(stored, {kept, keep_text, keep_reasoning});
    }

private:
    static inline const ProviderRef kRoute{.kind = ProviderKind::google};

    // `written` is filled only if the request brings no finished body. With a deadline the stall
    // limit is 0 and the deadline bounds the whole call; without one, a silence of 3,600,000 ms,
    // an hour, is the limit.
    Result<http::Request> prepare(const ModelRequest& request, const ResolvedCredential& credential,
                                  bool on_plan, std::string& written) const {
        if (request.body.empty()) written = TRY(request_body(request));
        http::Request http;
        const std::string base = TRY(gemini_base_url());
        // The plan has its own method on the same path:
        // ".../v1beta/interactions:createPerUserQuota" in place of ".../v1beta/interactions".
        http.url = TRY(Url::parse(base + "/v1beta/interactions" + (on_plan ? ":createPerUserQuota" : "")));
        http.headers = {{"accept", "text/event-stream"}, {"content-type", "application/json"}};
        // `key` is in scope in the else branch as well. The plan's token goes as a bearer token,
        // an API key in Google's own header, and an empty token adds no header at all.
        if (const std::string key(credential.token.reveal()); on_plan)
            http.headers.push_back({"Authorization", "Bearer " + key});
        else if (!key.empty())
            http.headers.push_back({"x-goog-api-key", key});
        http.body = request.body.empty() ? written : request.body;
        http.sent = request.sent;
        // A thought may take long, and nothing is heard of it before it ends.
        http.limits = {.first_byte = milliseconds(0),
                       .stall = milliseconds(request.deadline ? 0 : 3'600'000),
                       .total = request.deadline.value_or(Deadline())};
        return http;
    }

    // Without seconds the plan is paused with no known end; the trace then says null.
    static void begin_pause(std::optional<uint32_t> seconds) {
        plan_pause().begin(seconds);
        trace("gateway", "google_plan_paused reason=monthly_allowance reset_after_s={}",
              seconds ? std::to_string(*seconds) : "null");
    }
};

}  // namespace

std::shared_ptr<Provider> make_google_provider() { return std::make_shared<Google>(); }

}  // namespace zelk::providers
