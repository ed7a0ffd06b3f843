/*
 * Turns a refusal by the Gemini API into a ModelFailure with a class, a wait and texts that people
 * can act on. google_failure() fills in what the status alone tells, lets Reading boil status and
 * body down to a Verdict, and has describe() choose the class and wording for it. The wording
 * often depends on the road: on the plan it is a sentence of zelk's own, with an API key it may
 * quote Google. Since server text can get into the messages, secrets are masked and the texts made
 * printable as the last step. The notice of a used-up plan is built by google_plan_notice(), which
 * also serves requests stopped before they are sent.
 */
#include "engine/providers/direct/google_errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <limits>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/text/time_span.h"
#include "base/text/utf8.h"
#include "engine/config/service.h"
#include "engine/providers/errors.h"

namespace zelk::providers {
namespace {

// What Reading can conclude from an answer. describe() has a case for each, so a new value needs
// one there too.
enum class GoogleTrouble {
    rate_limited,
    quota_exhausted,
    model_unavailable,
    plan_required,
    key_invalid,
    token_scope_insufficient,
    sign_in_disabled,
    plan_setup_pending,
    service_disabled,
    endpoint_not_allowlisted,
    location_unsupported,
    stored_state_rejected,
    authentication_failed,
    service_error,
    request_failed
};
// Only quota() fills in the model and the seconds. A rate_limited verdict must have seconds,
// because describe() reads them without a check.
struct Verdict {
    GoogleTrouble trouble{};
    std::string model;                // that the quota is for, where the answer names one
    std::optional<uint32_t> seconds;  // to wait, or until the quota is back
};

// Stands before the short type names that detail() is asked for:
// "type.googleapis.com/google.rpc.ErrorInfo" is "ErrorInfo".
constexpr std::string_view kTypes = "type.googleapis.com/google.rpc.";

// A name that stood in the answer as it is. Escaped ones are nobody's model.
std::string plain_name(json::Value holder, std::string_view name) {
    // Looks for a backslash in the whole raw value, not just in the name. A message with an
    // escaped quote anywhere thus gives no model, and the text falls back to a general word for
    // it.
    return holder.raw().contains('\\') ? std::string() : std::string(name);
}

// Without a blank the whole text is the word; if it begins with a blank, the word is empty.
std::string_view first_word(std::string_view text) {
    return text.substr(0, text.find_first_of(" \t\n\v\f\r"));
}

// "12.5s" is 13.
std::optional<uint32_t> delay_seconds(std::string_view text) {
    if (!text.ends_with('s')) return {};
    text.remove_suffix(1);
    const size_t point = text.find('.');
    const std::string_view whole = text.substr(0, point),
                           fraction = point == text.npos ? "0" : text.substr(point + 1);
    // Digits are required on both sides of a point: "12s" is taken, with "0" as its fraction, but
    // "12.s", ".5s", "-1s" and "1.2.3s" give nothing.
    if (whole.empty() || fraction.empty() || !std::ranges::all_of(whole, is_digit) ||
        !std::ranges::all_of(fraction, is_digit))
        return {};
    constexpr uint32_t kMost = std::numeric_limits<uint32_t>::max();
    // Too many digits for 32 bits become the largest value. That value is not rounded up below,
    // since adding one would wrap it to 0.
    const uint32_t seconds = read_number<uint32_t>(whole).value_or(kMost);
    // Rounds up so that nobody retries too early, but a fraction of zeros adds nothing: "12.000s"
    // stays 12.
    return seconds < kMost && fraction.find_first_not_of('0') != fraction.npos ? seconds + 1 : seconds;
}

// Reads one refusal. It keeps a reference to the refusal, which must outlive it, and views into
// document_, which must not change once the constructor is done.
class Reading {
public:
    explicit Reading(const GoogleRefusal& refusal) : refusal_(refusal) {
        constexpr size_t kMostBytes = 8192, kMostLevels = 32;
        // A body over 8192 bytes or nested deeper than 32 levels is not parsed, and neither is
        // broken JSON kept. The document then stays empty, and the verdict rests on the status and
        // the wait given with the refusal.
        if (refusal.body.size() <= kMostBytes && !json::deeper_than(refusal.body, kMostLevels))
            if (auto parsed = json::Document::parse(std::string(refusal.body)))
                document_ = std::move(*parsed);
        error_ = document_.root()["error"];
        message_ = error_["message"].text();
        // Lowering ASCII letters changes no lengths, so a position found in lower_ is the same
        // position in message_. allowance() and rate_limit() search in the one and cut from the
        // other.
        lower_ = lower_ascii(message_);
    }

    // The status decides first; the body refines 400, 403 and 429 alone. Statuses 500 to 599 are
    // service errors, and whatever else is not named is a failed request.
    Verdict verdict() const {
        using enum GoogleTrouble;
        switch (refusal_.status) {
            case 400: return {bad_request()};
            case 401: return {authentication_failed};
            case 402: return {plan_required};
            case 403: return {forbidden()};
            case 404: return {endpoint_not_allowlisted};
            case 429: return quota();
        }
        return {refusal_.status >= 500 && refusal_.status < 600 ? service_error : request_failed};
    }

private:
    // The words must be given in lower case, or they can never match.
    bool says(std::string_view lower_words) const { return lower_.contains(lower_words); }

    // The first detail of that type, or an empty value, from which further lookups find nothing.
    json::Value detail(std::string_view type) const {
        for (json::Value one : error_["details"].items()) {
            const std::string_view name = one["@type"].text();
            if (name.starts_with(kTypes) && name.substr(kTypes.size()) == type) return one;
        }
        return {};
    }
    std::string_view reason() const { return detail("ErrorInfo")["reason"].text(); }

    // Google's machine-readable reason or its wording may each settle the case, since either can
    // be absent. What matches nothing stays a plain failed request.
    GoogleTrouble bad_request() const {
        using enum GoogleTrouble;
        if (reason() == "API_KEY_INVALID" || says("api key not valid")) return key_invalid;
        if (says("location is not supported") || says("not available in your current location"))
            return location_unsupported;
        if (says("stored instructions") || says("previous_interaction_id")) return stored_state_rejected;
        if (says("not supported for per-user quota") || says("isn't supported for this request") ||
            says("aren't supported for this request"))
            return model_unavailable;
        return request_failed;
    }

    // Anything unrecognized ends as plan_required. For a key that does no harm to the text:
    // describe() then shows Google's own words and does not ask for a plan.
    GoogleTrouble forbidden() const {
        using enum GoogleTrouble;
        if (reason() == "ACCESS_TOKEN_SCOPE_INSUFFICIENT" || says("insufficient authentication scopes"))
            return token_scope_insufficient;
        if (reason() == "SERVICE_DISABLED") return service_disabled;
        if (says("oauth client is not authorized")) return sign_in_disabled;
        if (says("serviceusage.services.use")) return plan_setup_pending;
        return plan_required;
    }

    // What the message says of a quota, and for which model.
    struct Phrase {
        bool found{}, limit_is_zero{};
        std::string model;
    };

    // From "You've reached your monthly allowance for gemini-x today" it takes "gemini-x".
    // "Reached today's limit." counts as found, but without a model. The word need not follow at
    // once: "your monthly spending limit" is found as well.
    Phrase allowance() const {
        for (std::string_view start : {"reached your monthly ", "reached today's "}) {
            size_t at = lower_.find(start);
            if (at == lower_.npos) continue;
            at += start.size();
            for (std::string_view word : {"allowance", "limit"}) {
                const size_t found = lower_.find(word, at);
                if (found == lower_.npos) continue;
                std::string_view after = message_.substr(found + word.size());
                if (!after.starts_with(" for ")) return {.found = true};
                // Skips the five characters of " for " and takes the name from message_, where its
                // upper and lower case is kept.
                return {.found = true, .model = plain_name(error_["message"], first_word(after.substr(5)))};
            }
        }
        return {};
    }

    Phrase rate_limit() const {
        constexpr std::string_view kPhrase = "rate limit exceeded", kModel = " for model ";
        // A mention that no quota window follows is passed over, and the search goes on one
        // character further. With " for model " the name is cut off first, and the window is
        // sought in what comes after it.
        for (size_t at = lower_.find(kPhrase); at != lower_.npos; at = lower_.find(kPhrase, at + 1)) {
            const std::string_view after = message_.substr(at + kPhrase.size());
            if (after.starts_with(kModel)) {
                const std::string_view name = first_word(after.substr(kModel.size()));
                auto window = quota_window(after.substr(kModel.size() + name.size()));
                if (!name.empty() && window)
                    return {true, window->limit_is_zero, plain_name(error_["message"], name)};
            }
            if (auto window = quota_window(after)) return {true, window->limit_is_zero, {}};
        }
        return {};
    }

    // Sorts a 429 into three: a model that this quota never allows, a quota that is used up for
    // long, and a short rate limit. The order of the checks matters, as one answer can show signs
    // of several.
    Verdict quota() const {
        constexpr std::array kLongPeriods{"Month", "Per30Days", "Week", "PerDay"};
        constexpr uint32_t kLongWait = 300, kUsualWait = 15;
        json::Value violation;
        bool long_period = false;
        for (json::Value one : detail("QuotaFailure")["violations"].items()) {
            // The first violation serves unless a later one has a long period in its id. That one
            // tells more, as it outlasts a limit per minute.
            if (!violation) violation = one;
            const std::string_view id = one["quotaId"].text();
            if (!std::ranges::any_of(kLongPeriods, [&](const char* word) { return id.contains(word); }))
                continue;
            violation = one;
            long_period = true;
            break;
        }
        const json::Value value = violation["quotaValue"], named = violation["quotaDimensions"]["model"];
        // The value may come as a number or as a string, so both 0 and "0" are looked for.
        const bool none_allowed = value.integer() == 0 || value.text() == "0";
        const Phrase allowed = allowance(), rate = rate_limit();

        // The delay in the body goes before the wait that came with the refusal, which is used
        // only if the body has none.
        auto seconds = delay_seconds(detail("RetryInfo")["retryDelay"].text());
        if (!seconds) seconds = refusal_.retry_after_s;
        const bool wants_upgrade = !seconds && message_.contains("Please upgrade your tier") &&
                                   !message_.contains("Please retry in");
        // An empty optional compares as less than any number, so an unknown wait is not a long
        // one. 300 seconds is already long, 299 is not.
        const bool long_wait = seconds >= kLongWait;

        // The named dimension goes first, then the allowance. An allowance without a model leaves
        // the name empty even if the rate limit has one, since the verdict is then about the
        // allowance.
        std::string model = !named.text().empty() ? plain_name(named, named.text())
                            : allowed.found       ? allowed.model
                                                  : rate.model;
        // Waiting does not help where the limit is zero, so another model is advised. An allowance
        // that was reached shows there was one, and it outweighs a zero value or the upgrade hint,
        // but not a rate limit of zero.
        if ((rate.found && rate.limit_is_zero) || (!allowed.found && (none_allowed || wants_upgrade)))
            return {GoogleTrouble::model_unavailable, std::move(model), {}};
        // A short delay is not the time until such a quota is back. With a "PerDay" violation and
        // "12s" the verdict is quota_exhausted without seconds; with "3600s" it keeps 3600.
        if (long_period || rate.found || allowed.found || long_wait)
            return {GoogleTrouble::quota_exhausted, std::move(model), long_wait ? seconds : std::nullopt};
        // With no delay named, 15 seconds are assumed, so the seconds are set in every
        // rate_limited verdict.
        return {GoogleTrouble::rate_limited, {}, seconds.value_or(kUsualWait)};
    }

    const GoogleRefusal& refusal_;
    json::Document document_;
    json::Value error_;
    std::string_view message_;
    std::string lower_;
};

// Google's own words about a key.
std::string key_refusal(const GoogleRefusal& refusal) {
    constexpr size_t kMostRead = 8192, kMostShown = 256;
    const std::span secrets(&refusal.credential, 1);
    std::string body(refusal.body);
    // Masked before the body is cut to 8192, or the cut could leave part of the key that no longer
    // matches as a whole.
    mask_secrets(body, secrets);
    std::string detail;
    if (auto parsed = json::Document::parse(body.substr(0, kMostRead)))
        detail = trim(parsed->root()["error"]["message"].text());
    // A body that does not parse, perhaps because it was cut, or that has no message is shown as
    // it is.
    if (detail.empty()) detail = trim(body);
    // Once more, because a key written with JSON escapes takes its plain form only after parsing.
    mask_secrets(detail, secrets);
    detail = utf8_prefix(detail, kMostShown);
    if (!refusal.credential.empty()) detail = readable_error_body(detail, secrets);
    return fmt::format("Google refused this Gemini API key (HTTP {}).{}{}", refusal.status,
                       detail.empty() ? "" : " ", detail);
}

// Sets the texts and the wish for another credential but not the class, which the caller has to
// set first.
void ask_for_plan(ModelFailure& failure) {
    const std::string start = fmt::format(
        "Your Google account needs an active Google AI Ultra subscription to use your plan in zelk. Upgrade "
        "to Google AI Ultra: {}",
        config::kGoogleUpgradePage);
    failure.message = start + ". Or use a Gemini API key: zelk login google --api-key.";
    failure.slash_message = start + " \u00b7 Use a Gemini API key: /provider google api-key";
    failure.needs_credential_change = true;
}

void refuse_quota(ModelFailure& failure, const GoogleRefusal& refusal, const Verdict& verdict) {
    failure.error_class = ProviderErrorClass::quota_exhausted;
    failure.plan_paused = true;
    // Replaces the wait from the refusal, even with nothing: a delay of a few seconds must not
    // pass for the time of the reset.
    failure.retry_after_s = verdict.seconds;
    if (refusal.on_plan) {
        failure.message = google_plan_notice(verdict.seconds, false);
        failure.slash_message = google_plan_notice(verdict.seconds, true);
        return;
    }
    // With a key, an empty model gives "Daily limit reached for Gemini." and an unknown time
    // leaves out the part about the reset.
    failure.message =
        fmt::format("Daily limit reached for {}{}{}. Switch models or try again after reset.",
                    verdict.model.empty() ? "Gemini" : verdict.model, verdict.seconds ? "; resets in " : "",
                    verdict.seconds ? time_span(*verdict.seconds) : std::string());
}

// Cases that do not set a class keep the one google_failure() derived from the status. Those that
// call `is` or `of_plan` replace both class and message.
void describe(ModelFailure& failure, const GoogleRefusal& refusal, const Verdict& verdict) {
    using enum GoogleTrouble;
    using Class = ProviderErrorClass;
    auto is = [&](ProviderErrorClass error_class, std::string message) {
        failure.error_class = error_class;
        failure.message = std::move(message);
    };
    // Of the person's plan in one sentence, of his key in Google's.
    auto of_plan = [&](ProviderErrorClass error_class, std::string_view message) {
        is(error_class, refusal.on_plan ? std::string(message) : key_refusal(refusal));
    };
    switch (verdict.trouble) {
        case rate_limited:
            if (!failure.retry_after_s) failure.retry_after_s = verdict.seconds;
            // quota() is the one place that gives rate_limited, and it does so with seconds, so
            // reading them unchecked holds.
            return is(Class::rate_limited,
                      fmt::format("Rate limited by Gemini; retry in {} s.", *verdict.seconds));
        case quota_exhausted: return refuse_quota(failure, refusal, verdict);
        case model_unavailable:
            return is(
                Class::invalid_request,
                fmt::format("{} is unavailable on this route. Switch to a supported Gemini model.",
                            verdict.model.empty() ? "This Gemini model" : "Gemini model " + verdict.model));
        case plan_required:
            // The class is set before ask_for_plan(), which leaves it alone. On the plan there is
            // no key to replace, so key_invalid below asks for the plan as well.
            failure.error_class = Class::forbidden;
            if (refusal.on_plan) return ask_for_plan(failure);
            failure.message = key_refusal(refusal);
            return;
        case key_invalid:
            failure.error_class = Class::forbidden;
            if (refusal.on_plan) return ask_for_plan(failure);
            failure.message =
                "Google refused this Gemini API key. Paste a valid key: zelk login google --api-key.";
            failure.slash_message =
                "Google refused this Gemini API key. Paste a valid key: /provider google api-key";
            failure.needs_credential_change = true;
            return;
        case token_scope_insufficient: return of_plan(Class::forbidden, "Sign in with Google again.");
        case sign_in_disabled:
            return is(Class::forbidden,
                      "Google has turned off sign-in for zelk. Use a Gemini API key, or update zelk.");
        case plan_setup_pending:
            return of_plan(Class::forbidden,
                           "Google is still setting up your plan for zelk. Try again in a few minutes.");
        case service_disabled:
            return is(Class::forbidden, "Generative Language API is disabled for this Google project.");
        case endpoint_not_allowlisted:
            return is(Class::provider_error, "Gemini endpoint or project is not allowlisted (HTTP 404).");
        case location_unsupported:
            return is(Class::invalid_request, "Gemini API is not available in your current location.");
        case stored_state_rejected:
            return is(Class::invalid_request,
                      "Gemini rejected stored interaction state; stateless mode is required.");
        case authentication_failed:
            return of_plan(Class::unauthorized, "Google authentication failed. Sign in with Google again.");
        case service_error: {
            // Static, so that a view of the delays stays valid after this function returns.
            static constexpr uint32_t kDelays[] = {2000, 4000};
            // 503 and 504 tend to pass, so on the plan they get retries after 2 and 4 seconds.
            // Other service errors, and those with a key, get no delays from here.
            const bool passes = refusal.status == 503 || refusal.status == 504;
            if (passes && refusal.on_plan) failure.retry_delays_ms = kDelays;
            failure.message = fmt::format("Gemini service error (HTTP {}); please retry.", refusal.status);
            return;
        }
        case request_failed: break;
    }
    // Reached by request_failed alone. Only a 400 is searched for signs of a prompt that is too
    // long; other statuses just name their number.
    const bool too_long = refusal.status == 400 && speaks_of_overflow(refusal.body);
    failure.message = too_long ? "Gemini request exceeds the context window."
                               : fmt::format("Gemini request failed (HTTP {}).", refusal.status);
}

}  // namespace

// The server has answered, so body_sent is set from the start. The class comes from the status, or
// is provider_error where the status has none, and describe() may change it.
ModelFailure google_failure(const GoogleRefusal& refusal) {
    ModelFailure failure{
        .error = {"ProviderError"},
        .error_class = classify_status(refusal.status).value_or(ProviderErrorClass::provider_error),
        .http_status = static_cast<uint32_t>(refusal.status),
        .retry_after_s = refusal.retry_after_s,
        .body_sent = true};
    const std::span secrets(&refusal.credential, 1);
    failure.details = readable_error_body(refusal.body, secrets);
    describe(failure, refusal, Reading(refusal).verdict());
    // Both texts may quote the server, through a model's name or Google's message about a key.
    // Masking comes before printable(), which could change the characters that a secret is
    // recognized by.
    for (std::string* text : {&failure.message, &failure.slash_message}) {
        mask_secrets(*text, secrets);
        *text = printable(*text);
    }
    return failure;
}

// Without a time the part about the reset drops out: "... allowance used up. All Gemini models
// share it." `in_terminal` chooses the slash command over the shell command as the way to an API
// key.
std::string google_plan_notice(std::optional<uint64_t> reset_after_s, bool in_terminal) {
    return fmt::format(
        "Monthly Google AI Ultra plan allowance used up{}{}{}{}", reset_after_s ? "; resets in " : "",
        reset_after_s ? time_span(*reset_after_s) : std::string(),
        in_terminal ? ". All Gemini models share it \u00b7 Use a Gemini API key: /provider google "
                      "api-key \u00b7 Help: "
                    : ". All Gemini models share it. Use a Gemini API key: zelk login google "
                      "--api-key. Help: ",
        config::kGoogleHelpPage);
}

}  // namespace zelk::providers
