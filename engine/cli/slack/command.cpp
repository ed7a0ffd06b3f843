/*
 * Installs, shows or renews the Slack bot of this computer and reports how it went. The words give
 * one action, which is carried out under an interrupt guard whose cancel signal is passed down to
 * the slow steps. What comes back is an installation, no installation, or an error, and each has
 * its own text. Errors arrive as short names and are turned into sentences by a table, while JSON
 * output keeps the name beside the sentence.
 */
#include "engine/cli/slack/command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/cut.h"
#include "base/text/flags.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/moment_text.h"
#include "engine/cli/slack/setup.h"
#include "engine/cli/usage_error.h"

namespace zelk::cli {
namespace {

using slack::Installation;

// `text` is used as a format string at run time, so a literal brace in it must be doubled.
struct Words {
    std::string_view error, text;  // "{}" is the file's place
};
// Shared by several errors below that call for the same remedy.
constexpr std::string_view kDamaged =
    "{}/slack/installation.json is damaged; remove it and run zelk slack install";
constexpr std::string_view kUnsafePlace =
    "{}/slack must be a folder of your own that nobody else can write to, and no link";
constexpr Words kWords[] = {
    {"InvalidSlackTestOrigin",
     "the test address, ZELK_TEST_SLACK_ORIGIN, is http://127.0.0.1:<port> with a port from 1024 to 65535"},
    {"SlackRelayMissing", "this build of zelk knows no web service that installs the bot"},
    {"HomeNotSet", "HOME is not set to an absolute path"},
    {"LockBusy", "another zelk slack command is still running; end it, or try again when it's done"},
    {"UnsafeSlackCredentialFile",
     "{}/slack/installation.json is a link or can be read by others, so zelk doesn't use it; remove it and "
     "run zelk slack install"},
    {"NotDir", kUnsafePlace},
    {"DurablePathUnsafe", kUnsafePlace},
    {"PrivateStatePermissionsUnsupported", kUnsafePlace},
    {"InvalidSlackCredentialFile", kDamaged},
    {"SyntaxError", kDamaged},
    {"UnknownField", kDamaged},
    {"DuplicateField", kDamaged},
    {"MissingField", kDamaged},
    {"SlackInstallationOriginMismatch",
     "the bot on this computer was installed through another web service; remove {}/slack/installation.json "
     "to install it anew"},
    {"SlackInstallationMissing", "there is no Slack bot on this computer yet; run zelk slack install"},
    {"SlackRequestFailed", "Slack refused the request"},
    {"InvalidSlackConfiguration", "the web service that installs the bot gave settings that zelk can't use"},
    {"InvalidSlackCallback",
     "the browser came back with an answer that zelk can't use; run zelk slack install again"},
    {"SlackAuthorizationExpired",
     "nobody authorized the installation within 5 minutes; run zelk slack install again"},
    {"SlackAuthorizationDenied", "the installation wasn't authorized, so nothing was installed"},
    {"SlackInstallationIdentityMismatch",
     "Slack answered for another app, workspace or bot than expected; run zelk slack install"},
    {"SlackRefreshExpired", "the bot's tokens are too old to be renewed; run zelk slack install"},
    {"InvalidSlackResponse", "Slack gave an answer that zelk can't read"}};

std::string error_text(const Error& error) {
    const auto words = std::ranges::find(kWords, error.name, &Words::error);
    // A name that isn't in the table gets the general notice for errors.
    if (words == std::end(kWords)) return error_notice(error.name);
    // fmt::runtime is needed because the format comes from the table and can't be checked at
    // compile time. Sentences without "{}" simply leave the argument unused.
    std::string text = fmt::format(fmt::runtime(words->text), state_folder_label());
    // Only here does the detail help the user, as it follows the bare statement that Slack
    // refused.
    if (error == "SlackRequestFailed" && !error.text.empty()) text += " (" + error.text + ")";
    return text;
}

std::string report(std::string_view action, const std::optional<Installation>& bot) {
    if (!bot) return "No local Slack bot installation. Run zelk slack install.\n";
    std::string text = action == "install" ? "zelk is now installed in your Slack workspace.\n"
                                           : "Your zelk Slack bot credentials are saved on this computer.\n";
    // -1 takes the place of a missing renewal. If local_time can't make anything of the value, the
    // report says that the time is unavailable.
    const auto ends_ms = bot->renewal ? bot->renewal->access_ends_ms : -1;
    text += local_time(ends_ms)
                ? fmt::format("Access expires on {} at {}.\n", day_text(ends_ms), clock_text(ends_ms))
                : "Access expiration time is unavailable.\n";
    return text + "Run zelk slack refresh to renew locally.\n";
}

// The same keys are written in every case, with null for what isn't known, so a reader needn't
// test for missing members. Ids and times are decided separately: a bot without renewal has its
// ids but null for both times.
std::string report_json(std::string_view action, const std::optional<Installation>& bot) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("action", action).member("installed", bot.has_value());
    if (bot)
        out.member("app_id", bot->app_id)
            .member("team_id", bot->team_id)
            .member("bot_user_id", bot->bot_user_id);
    else
        out.key("app_id").null().key("team_id").null().key("bot_user_id").null();
    if (bot && bot->renewal)
        out.member("expires_at_ms", bot->renewal->access_ends_ms)
            .member("refresh_expires_at_ms", bot->renewal->ends_ms);
    else
        out.key("expires_at_ms").null().key("refresh_expires_at_ms").null();
    out.end_object();
    return text + "\n";
}

// An empty optional means that no bot is installed, which is an answer and not an error.
Result<std::optional<Installation>> carry_out(std::string_view action, const Cancel& cancel) {
    const auto site = slack::Site::find();
    // Status only reads what is stored, so it works even in a build without a web service. Any
    // other problem with the site, such as an invalid test address, still fails for status as
    // well.
    if (action == "status" && (site || site.error() == "SlackRelayMissing"))
        return slack::read_installation();
    if (!site) return std::unexpected(site.error());
    // Opened before the web service is called, so that a failure to open the file ends the command
    // with nothing yet asked of Slack. The same object then gives the installation that is
    // reported.
    auto file = TRY(slack::InstallationFile::open(cancel));
    TRY(action == "install" ? slack::install(*site, file, cancel) : slack::refresh(*site, file, cancel));
    return file.installation();
}

}  // namespace

Result<int> run_slack(const Invocation& invocation) {
    // Without any words the help is what the user gets, with status 0.
    if (invocation.words.empty()) {
        TRY(write_out(command_help(invocation.command)));
        return 0;
    }
    std::string action;
    bool json = false;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        json |= item->flag == "--json";
        // What follows is for plain words only; --json may stand before or behind the action.
        if (!item->flag.empty()) continue;
        // Refuses a second action as well as an unknown one, so "status refresh" is a usage error.
        if (!action.empty() || !is_one_of(item->value, {"install", "status", "refresh"}))
            return report_usage_error(invocation, "InvalidSlackArguments");
        action = item->value;
    }
    // Also catches a lone --json, which names no action.
    if (reader.problem() || action.empty()) return report_usage_error(invocation, "InvalidSlackArguments");

    // Must be in place before the work starts, as carry_out gets its cancel signal from it.
    const auto guard = TRY(InterruptGuard::install());
    const auto bot = carry_out(action, guard->cancel());
    // Asked before the result is looked at: an interrupt can make carry_out fail, and that must
    // not be reported as trouble with Slack.
    if (guard->interrupted()) return guard->status_of(1);
    if (bot) {
        // The inner optional may be empty, as for status without a bot; that is reported in words
        // and still ends with 0.
        TRY(write_out(json ? report_json(action, *bot) : report(action, *bot)));
        return 0;
    }
    const Error& error = bot.error();
    // These concern the terminal or the output itself, so they go to the caller and no message is
    // written here.
    if (is_one_of(error.name, {"TerminalHungUp", "OutputReaderGone", "OutputWriteFailed"}))
        return std::unexpected(error);
    // The trace keeps the error's own name and detail, which the sentence for the user may leave
    // out.
    trace("auth", "slack {}: {} {}", action, error.name, error.text);
    const std::string text = error_text(error);
    // With --json the error goes to standard output as JSON, otherwise to standard error; the
    // status is 1 both times.
    TRY(json ? write_out(json_error_line("slack", text, error.name))
             : write_err("zelk slack: " + text + "\n"));
    return 1;
}

}  // namespace zelk::cli
