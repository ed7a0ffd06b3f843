/*
 * Builds the usage snapshot that is shown, from kept figures and, where wanted, from new answers.
 * begin() finds the credential, the account and what was kept for it; Loader asks the services and
 * changes the kept figures; show() sums them up by period. known_usage() leaves out the middle
 * step and only says that a fetch is due, while load_usage() takes it and keeps the result.
 * Failures are recorded in the snapshot's status beside the older figures, which are still shown.
 */
#include "engine/providers/account/usage_report.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/net/url.h"
#include "base/sync/date.h"
#include "base/trace/trace.h"
#include "engine/config/settings.h"
#include "engine/providers/account/documents.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/account/usage_cache.h"
#include "engine/providers/account/usage_request.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

using Status = UsageSnapshot::Status;
using Failure = UsageSnapshot::Failure;
using Unavailable = UsageSnapshot::Unavailable;

constexpr int64_t kFreshMs = 60'000, kDayMs = 86'400'000;

// Day 20820 is 2 January 2027, so 20820 - 2 + 1 gives 20819, the first. A day that has no date
// stands for itself.
int64_t first_of_month(int64_t day) {
    const auto date = utc_time(day * kDayMs);
    return date ? day - date->day + 1 : day;
}

// A first look at whose usage it is: what can't be told needs no credential.
struct Asked {
    UsageSnapshot shown;
    std::optional<ResolvedCredential> credential;
    std::optional<std::string> account;
    KeptUsage kept;

    void fail(Failure why) {
        shown.status = Status::failed;
        shown.failure = why;
    }
    void cannot(Unavailable why) {
        shown.status = Status::unavailable;
        shown.unavailable = why;
    }
    // Having a credential isn't enough: after a failed renewal begin() supplies the stored one for
    // its account, but the status is already failed.
    bool can_ask() const { return shown.status == Status::ready && credential.has_value(); }
    // Zero means never fetched. A negative age, from a clock set back, counts as stale, and so
    // does an age of exactly 60'000 ms.
    bool is_fresh() const {
        const int64_t age = shown.now_ms - kept.fetched_at_ms;
        return kept.fetched_at_ms > 0 && age >= 0 && age < kFreshMs;
    }
};

// The two named errors are told apart first, whatever the source. What remains means signing in
// for the gateway, and a refusal for the other services.
void no_credential(Asked& asked, const Error& error) {
    const bool gateway = asked.shown.source == UsageSnapshot::Source::sorvane;
    if (error == "LoginWithoutTeam") return asked.cannot(Unavailable::no_team);
    if (error == "CredentialTemporarilyUnavailable") return asked.cannot(Unavailable::refresh_needed);
    if (gateway) return asked.cannot(Unavailable::no_gateway_sign_in);
    asked.fail(Failure::refused);
}

// The status begins as ready, the first enumerator, and is still so at the end only if a usable
// credential was found at the first try. The later steps rely on that through can_ask().
Asked begin(const UsageOf& whose, const config::Settings& settings, RefreshPolicy policy,
            const Cancel& cancel) {
    Asked asked;
    asked.shown.now_ms = usage_clock_ms();
    asked.shown.has_gateway = knows_gateway(settings);
    switch (whose.provider.kind) {
        case ProviderKind::gateway: break;
        case ProviderKind::codex: asked.shown.source = UsageSnapshot::Source::chatgpt; break;
        case ProviderKind::grok: asked.shown.source = UsageSnapshot::Source::grok; break;
        // These two return before any credential is looked for, as there is no usage to ask for.
        case ProviderKind::google: asked.cannot(Unavailable::google_plan); return asked;
        case ProviderKind::connection: asked.cannot(Unavailable::unsupported_provider); return asked;
    }
    auto resolve = [&](RefreshPolicy how) {
        return resolve_provider_credential(whose.provider, settings,
                                           whose.credential ? whose.credential : settings.credential_source,
                                           how, nullptr, cancel);
    };
    auto found = resolve(policy);
    if (!found && found.error() == "CredentialTemporarilyUnavailable") {  // whose figures to show it tells
        // The stored credential may be out of date, but it still names the account, so the kept
        // figures can be shown with the failure.
        found = resolve(RefreshPolicy::stored);
        if (found && *found) asked.fail(Failure::network);
    }
    if (!found || !*found || (*found)->token.empty()) {
        no_credential(asked, found ? Error{} : found.error());
        return asked;
    }
    asked.credential = std::move(**found);
    // A credential that doesn't tell its account can still be used for asking; nothing is read
    // from the cache or kept then.
    asked.account = account_key(*asked.credential);
    if (asked.account)
        if (auto kept = read_kept_usage(*asked.account)) asked.kept = std::move(*kept);
    return asked;
}

// Whether figures of that day still say something of the period. Where no newer ones can be had, they are the
// last ones, with their time.
bool holds(UsagePeriod which, int64_t day, int64_t today) {
    // With today at 20820, the week takes figures of day 20814 but not of 20813. The month takes
    // those whose month has the same first day.
    if (which == UsagePeriod::today) return day == today;
    return which == UsagePeriod::week ? day > today - 7 : first_of_month(day) == first_of_month(today);
}

// The finished days of a period, and the last one.
PeriodUsage sum_up(UsagePeriod which, const KeptUsage& kept, int64_t today) {
    PeriodUsage period;
    // Figures too old for the period leave it empty, without a time or a budget.
    if (!holds(which, kept.today, today)) return period;
    auto add = [&](const std::vector<ModelUsage>& models) {
        for (const ModelUsage& model : models) {
            // Rows with the same name are merged, so a model used today and on finished days
            // appears once. The totals are added up separately and include each row.
            auto row = std::ranges::find(period.models, model.model, &ModelUsage::model);
            if (row == period.models.end())
                period.models.push_back(model);
            else
                row->totals += model.totals;
            period.totals += model.totals;
        }
    };
    // The finished days must end just where `so_far` begins. If they ended at 20819 while the kept
    // day is 20820, day 19 would be missing from the sum, so they are left out.
    const bool finished = kept.finished && kept.finished->until == kept.today;
    if (finished && which == UsagePeriod::week) add(kept.finished->week);
    if (finished && which == UsagePeriod::month) add(kept.finished->month);
    add(kept.so_far);
    std::ranges::sort(period.models, [](const ModelUsage& a, const ModelUsage& b) {
        // Equal spending is ordered by name, which keeps rows from changing places between two
        // showings.
        return a.totals.spend != b.totals.spend ? a.totals.spend > b.totals.spend : a.model < b.model;
    });
    period.budget = kept.budget;
    if (kept.fetched_at_ms > 0) period.fetched_at_ms = kept.fetched_at_ms;
    return period;
}

UsageSnapshot show(Asked asked) {
    const KeptUsage& kept = asked.kept;
    UsageSnapshot& shown = asked.shown;
    // The enumerator is the index, as UsageSnapshot::period() expects.
    for (UsagePeriod which : kUsagePeriods)
        shown.periods[static_cast<size_t>(which)] = sum_up(which, kept, shown.now_ms / kDayMs);
    shown.chatgpt = kept.chatgpt;
    shown.grok = kept.grok;
    if (kept.chatgpt || kept.grok) shown.plan_fetched_at_ms = kept.fetched_at_ms;
    // `shown` is a reference into the parameter, so without the move the whole snapshot would be
    // copied.
    return std::move(shown);
}

// Called for statuses other than 200 only, so a 204 or a redirect ends as a bad response.
Failure failure_of(int status) {
    if (status == 401 || status == 403) return Failure::refused;
    if (status == 402 || status == 404) return Failure::not_available;
    if (status == 429) return Failure::rate_limited;
    return status >= 500 ? Failure::server : Failure::bad_response;
}

// Works directly on the caller's Asked: answers go into its kept figures, reasons for failure into
// its snapshot. It holds references only and must not outlive what it was given.
class Loader {
public:
    Loader(Asked& asked, const config::Settings& settings, const Cancel& cancel)
        : asked_(asked), kept_(asked.kept), settings_(settings), cancel_(cancel) {}

    // False: why stands in the snapshot, and what was kept holds.
    bool load() {
        switch (asked_.shown.source) {
            case UsageSnapshot::Source::sorvane: return load_gateway();
            case UsageSnapshot::Source::chatgpt: {
                auto document = ask(UsageService::chatgpt, "/backend-api/codex/usage");
                if (document) kept_.chatgpt = read_chatgpt_usage(document->root());
                return document.has_value();
            }
            case UsageSnapshot::Source::grok: {
                auto document = ask(UsageService::grok, "/usage");
                if (document) kept_.grok = read_grok_usage(document->root());
                return document.has_value();
            }
        }
        return false;
    }

private:
    // Each way out without a document has called fail() first, so callers only need to pass the
    // absence on.
    std::optional<json::Document> ask(UsageService service, const std::string& path) {
        auto answer = request_usage(service, path, *asked_.credential, settings_, cancel_);
        if (!answer) {
            asked_.fail(answer.error() == "BadResponse" ? Failure::bad_response : Failure::network);
            return {};
        }
        if (answer->status != 200) {
            asked_.fail(failure_of(answer->status));
            return {};
        }
        auto document = json::Document::parse(std::move(answer->body));
        if (document && document->root().is(json::Kind::object)) return std::move(*document);
        asked_.fail(Failure::bad_response);
        return {};
    }

    // Both ends are meant to count: load_gateway() asks for a single day by giving it twice.
    std::optional<std::vector<ModelUsage>> days(int64_t first, int64_t last) {
        auto document = ask(UsageService::gateway, "/coding-agent/v1/usage?from=" + utc_date(first * kDayMs) +
                                                       "&to=" + utc_date(last * kDayMs));
        if (!document) return {};
        // Without this check, an answer lacking the list would pass for days without any use.
        if (!(*document)["models"].is(json::Kind::array)) {
            asked_.fail(Failure::bad_response);
            return {};
        }
        return read_model_usage((*document)["models"]);
    }

    bool load_gateway() {
        const int64_t today = asked_.shown.now_ms / kDayMs, month = first_of_month(today);
        auto so_far = days(today, today);
        if (!so_far) return false;
        // Today's figures are asked for each time, the finished days only when the day has
        // changed. For 20820 the week is 20814 to 20819, and the month 20819 alone.
        if (!kept_.finished || kept_.finished->until != today) {
            auto week = days(today - 6, today - 1);
            // On the first of a month no day of it is finished, so an empty list stands in without
            // a request. It must be a list that is present, since nullopt means that a request
            // failed; after a failed week the month isn't asked for.
            auto whole = !week           ? std::nullopt
                         : month < today ? days(month, today - 1)
                                         : std::optional<std::vector<ModelUsage>>(std::in_place);
            if (!whole) return false;
            // Stored only when both lists have come. Otherwise `until` would mark the days as
            // done, and they wouldn't be asked for again today.
            kept_.finished = {today, std::move(*week), std::move(*whole)};
        }
        kept_.today = today;
        kept_.so_far = std::move(*so_far);
        load_budget();
        return true;
    }

    // Only a member has one. Without it the report is whole all the same.
    void load_budget() {
        const ResolvedCredential& credential = *asked_.credential;
        const std::string& team = credential.team_id.empty() ? credential.team_slug : credential.team_id;
        if (credential.source != CredentialSource::zelk_login || team.empty()) return;
        // Not through ask(), which would mark the whole snapshot as failed when only the budget is
        // missing.
        auto answer = request_usage(UsageService::platform, "/v2/teams/" + percent_encode(team) + "/budget",
                                    credential, settings_, cancel_);
        // No answer or a 503 says nothing about the budget, so the kept one stays. A 404 does say
        // something, and clears it below.
        if (!answer || answer->status >= 500) return;
        const auto document = json::Document::parse(std::move(answer->body));
        kept_.budget = document && answer->status == 200 ? read_budget((*document)["budget"]) : std::nullopt;
    }

    Asked& asked_;
    // The same object as asked_.kept, under a shorter name.
    KeptUsage& kept_;
    const config::Settings& settings_;
    const Cancel& cancel_;
};

}  // namespace

// Sends no usage request and takes the credential as stored. Fetching tells the caller that the
// figures are missing or over a minute old and that load_usage() is due.
UsageSnapshot known_usage(const UsageOf& whose, const config::Settings& settings) {
    Asked asked = begin(whose, settings, RefreshPolicy::stored, Cancel::never());
    if (asked.can_ask() && !asked.is_fresh()) asked.shown.status = Status::fetching;
    return show(std::move(asked));
}

UsageSnapshot load_usage(const UsageOf& whose, const config::Settings& settings, bool anew,
                         const Cancel& cancel) {
    Asked asked = begin(whose, settings, RefreshPolicy::if_needed, cancel);
    // Fresh figures are shown without asking unless `anew` is set. A missing credential or a
    // failed renewal ends here even then.
    if (!asked.can_ask() || (asked.is_fresh() && !anew)) return show(std::move(asked));
    const KeptUsage before = asked.kept;
    if (!Loader(asked, settings, cancel).load()) {
        asked.kept = before;
        return show(std::move(asked));
    }
    // The time is that of begin(), before the requests, and moves on only after success, so a
    // failed load leaves the old figures with their old time.
    asked.kept.fetched_at_ms = asked.shown.now_ms;
    if (asked.account)
        if (auto kept = keep_usage(*asked.account, asked.kept, cancel); !kept) {
            trace("usage", "not kept: {}", kept.error().name);
            // The new figures are shown all the same; the status only says that they weren't kept
            // for the next run.
            asked.fail(Failure::cache);
        }
    return show(std::move(asked));
}

}  // namespace zelk::providers
