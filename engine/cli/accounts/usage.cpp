/*
 * Answers two commands, one for the credits left at the gateway and one for what an account has
 * used, as text or as JSON. Both take the same course: read the arguments, load the settings, stop
 * at gateway trouble, install the interrupt guard, fetch, and print. load_credits reports its
 * failures inside Credits, as a message, and both credits_json and run_credits go by that message
 * to tell an error from figures. An interrupt during the fetch ends either command before its
 * result is printed.
 */
#include "engine/cli/accounts/usage.h"

#include <fmt/format.h>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/cli/accounts/usage_text.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"
#include "engine/providers/account/credits.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/account/usage_report.h"
#include "engine/providers/account/usage_words.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::cli {
namespace {

using providers::Credits;
using providers::PlanState;
using providers::UsagePeriod;
using providers::UsageSnapshot;

// One line, for people or for programs. The exit status, 1.
Result<int> complain(std::string_view command, bool json, std::string_view message, std::string_view code) {
    // With JSON the error goes to standard output, where a program reads the result; the plain
    // line goes to standard error.
    TRY(json ? write_out(json_error_line(command, message, code))
             : write_err(fmt::format("zelk {}: {}\n", command, message)));
    return 1;
}

Credits load_credits(const config::Settings& settings, const Cancel& cancel) {
    const ProviderRef provider = settings.provider.value_or(ProviderRef());
    // Only a gateway has credits, so other providers are answered before any credential is
    // resolved.
    if (provider.kind != ProviderKind::gateway) return providers::no_credits();
    const auto credential = providers::resolve_provider_credential(
        provider, settings, settings.credential_source, providers::RefreshPolicy::if_needed, nullptr, cancel);
    // Two cases end here: resolving failed, or it succeeded and found no credential. The first
    // uses the text of its error if there is one; otherwise both say that the credential is
    // missing.
    if (!credential || !*credential) {
        std::string text = credential ? "" : providers::credential_error_text(credential.error().name);
        if (text.empty())
            text = providers::missing_credential_text(provider, settings, settings.credential_source, false);
        return {.message = std::move(text)};
    }
    Credits credits = providers::fetch_credits(**credential, settings, cancel);
    // The answer also tells the state of the plan, which is noted for this credential.
    providers::note_plan(**credential, credits.quillet, "credits");
    return credits;
}

std::string credits_json(const Credits& credits) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "credits");
    // With a message the object holds only `kind` and `error`, so a reader can test for `error`
    // before it looks for figures.
    if (!credits.message.empty()) {
        out.member("error", credits.message).end_object();
        return text + "\n";
    }
    write_or_null(out, "balance", credits.balance);
    write_or_null(out, "used", credits.used);
    write_or_null(out, "plan", credits.plan);
    out.key("quillet");
    // The key is there in every state; only an active plan has an object under it, and the others
    // give null.
    if (credits.quillet == PlanState::active) {
        out.begin_object();
        write_or_null(out, "remaining", credits.quillet_remaining);
        write_or_null(out, "resets_at", credits.quillet_resets_at);
        out.end_object();
    } else {
        out.null();
    }
    out.end_object();
    return text + "\n";
}

// The defaults hold when no flag is given: the month, as text.
struct UsageArguments {
    UsagePeriod period = UsagePeriod::month;
    bool json{};
};
// Empty for an unknown flag, an unknown period or a problem that the reader found. A repeated
// --period is no error, and the last one counts.
std::optional<UsageArguments> read_arguments(const Invocation& invocation) {
    UsageArguments arguments;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        if (item->flag == "--json") {
            arguments.json = true;
        } else if (item->flag == "--period") {
            bool known = false;
            for (UsagePeriod period : providers::kUsagePeriods)
                if (item->value == providers::period_word(period)) arguments.period = period, known = true;
            if (!known) return {};
        } else {
            return {};
        }
    }
    // The loop also stops when the reader meets a problem, so the end of the items alone doesn't
    // mean that all were read.
    if (reader.problem()) return {};
    return arguments;
}

}  // namespace

Result<int> run_credits(const Invocation& invocation) {
    bool json = false;
    for (const std::string& word : invocation.words) {
        // Any other word is a usage error, while a repeated --json is harmless.
        if (word != "--json") return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
        json = true;
    }
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings loaded = TRY(load_reported_settings(workspace));
    // The endpoint is dereferenced for its error code, so gateway_trouble may give a text only
    // where an endpoint is set.
    if (std::string trouble = gateway_trouble(loaded.settings); !trouble.empty())
        return complain("credits", json, trouble, loaded.settings.gateway_endpoint->error);
    const auto interrupts = TRY(InterruptGuard::install());
    const Credits credits = load_credits(loaded.settings, interrupts->cancel());
    // Tested before the result, since a fetch that was cut short would otherwise be printed as a
    // failure of the credits.
    if (interrupts->interrupted()) return interrupts->status_of(1);
    const bool failed = !credits.message.empty();
    // With JSON a failure goes to standard output too, inside the object; the exit status is 1 in
    // both forms.
    if (json)
        TRY(write_out(credits_json(credits)));
    else if (failed)
        TRY(write_err("[credits] error: " + printable(credits.message) + "\n"));
    else
        TRY(write_out(providers::credits_text(credits, "[credits] ") + "\n"));
    return failed ? 1 : 0;
}

Result<int> run_usage(const Invocation& invocation) {
    const auto arguments = read_arguments(invocation);
    if (!arguments) return report_usage_error(invocation, "InvalidUsageArgs");
    // Follows the reading of the arguments, because the complaint needs to know whether JSON was
    // asked for.
    if (state_folder().empty())
        return complain("usage", arguments->json, "HOME is not set to an absolute path", "HomeNotSet");
    const std::string workspace = TRY(current_folder());
    const auto loaded = load_reported_settings(workspace);
    // Here a failed load is worded in the form that was asked for, with the error's name as the
    // code, whereas run_credits passes it up.
    if (!loaded) {
        const std::string_view name = loaded.error().name;
        const bool unsafe = name == "DurablePathUnsafe" || name == "PrivateStatePermissionsUnsupported";
        return complain("usage", arguments->json,
                        unsafe ? "the ~/.zelk folder is unsafe" : "couldn't load the zelk profile", name);
    }
    const config::Settings& settings = loaded->settings;
    if (std::string trouble = gateway_trouble(settings); !trouble.empty())
        return complain("usage", arguments->json, trouble, settings.gateway_endpoint->error);
    const auto interrupts = TRY(InterruptGuard::install());
    const UsageSnapshot usage =
        providers::load_usage({.provider = settings.provider.value_or(ProviderRef()), .credential = {}},
                              settings, false, interrupts->cancel());
    if (interrupts->interrupted()) return interrupts->status_of(1);
    TRY(write_out(arguments->json ? usage_json(usage, arguments->period)
                                  : usage_text(usage, arguments->period)));
    // The report is printed whatever its status, and only the exit status tells a script whether
    // the figures were ready.
    return usage.status == UsageSnapshot::Status::ready ? 0 : 1;
}

}  // namespace zelk::cli
