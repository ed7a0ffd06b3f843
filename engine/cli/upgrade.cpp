/*
 * Finds the newest release of a channel, installs it in place of the running program if it is
 * newer, and reports the result as text or as one line of JSON. run_upgrade reads the flags,
 * settles the channel and saves one that was asked for; upgrade_now then does the work and packs
 * what came of it into an Outcome, which report or report_json puts into words. The interrupt
 * guard is installed just before the lookup, and its cancel reaches both the lookup and the
 * install.
 */
#include "engine/cli/upgrade.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/flags.h"
#include "base/upgrade/install.h"
#include "base/version.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"
#include "engine/config/release_source.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"

namespace zelk::cli {
namespace {

using upgrade::Build;

// Three results fit in here: an error, an upgrade, or neither, which means already up to date.
// `latest` is empty when the lookup failed or the program's path is unknown, so look at `error`
// before reading it.
struct Outcome {
    Build latest;
    std::optional<Error> error;
    bool upgraded{};
};

Outcome upgrade_now(bool dev, bool shows_progress, const Cancel& cancel) {
    const upgrade::Source source = config::release_source();
    const auto newest = upgrade::newest_release(source, dev, cancel);
    if (!newest) return {.latest = {}, .error = newest.error()};
    if (!upgrade::is_newer(newest->build, upgrade::this_build()))
        return {.latest = newest->build, .error = {}};
    const std::string& program = own_program();
    if (program.empty()) return {.latest = {}, .error = Error{"SelfExeNotFound", {}}};
    // Both the time of the last drawing and the sign that something was drawn; while it is 0 there
    // is no line to wipe away afterwards.
    int64_t shown_ms = 0;
    upgrade::Progress progress;
    if (shows_progress)
        progress = [&](uint64_t done, uint64_t all) {
            // At most one drawing in 100 ms, but a call where done equals all gets through, so
            // that 100% is shown. With 512 of 2048 bytes the line says 25%; with a total of 0,
            // which can't be divided by, it counts KB instead.
            if (done != all && monotonic_ms() < shown_ms + 100) return;
            shown_ms = monotonic_ms();
            (void)write_err(all ? fmt::format("\r\x1b[Kupgrading... {}%", done * 100 / all)
                                : fmt::format("\r\x1b[Kupgrading... {} KB", done / 1024));
        };
    auto done = upgrade::install_release(source, *newest, program, progress, cancel);
    if (shown_ms) (void)write_err("\r\x1b[K");
    if (!done) return {.latest = newest->build, .error = done.error()};
    return {.latest = newest->build, .error = {}, .upgraded = true};
}

std::string with_v(const std::string& version) { return version.starts_with('v') ? version : "v" + version; }

std::string report(const Outcome& outcome, bool dev) {
    if (outcome.error) return fmt::format("error: {}\n", upgrade::upgrade_error_text(*outcome.error));
    // After an upgrade this is still the old build, for the running process goes on as it was;
    // release_page gets both ends of the step that way.
    const Build now = upgrade::this_build();
    const Build& latest = outcome.latest;
    if (!outcome.upgraded)
        return dev ? fmt::format("zelk dev {} is already up to date ({})\n", now.commit.substr(0, 12),
                                 with_v(now.version))
                   : fmt::format("zelk is already up to date ({})\n", with_v(now.version));
    std::string text = "upgraded to " + upgrade::release_name(latest) + "\n";
    if (const std::string page = config::release_page(latest, now); !page.empty())
        text += fmt::format("{}: {}\n", dev ? "changes" : "notes", page);
    return text;
}

std::string report_json(const Outcome& outcome, bool dev) {
    const Build now = upgrade::this_build();
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "upgrade");
    if (outcome.error) {
        out.member("error", upgrade::upgrade_error_text(*outcome.error)).end_object();
        return text + "\n";
    }
    out.member("current", now.version).member("latest", outcome.latest.version);
    // Leaving dev for stable counts as well: channels and revisions are shown when either side is
    // dev.
    if (dev || now.dev)
        out.member("channel", dev ? "dev" : "stable")
            .member("current_channel", now.dev ? "dev" : "stable")
            .member("current_revision", now.commit)
            .member("latest_revision", outcome.latest.commit);
    out.member("status", outcome.upgraded ? "upgraded" : "up_to_date").end_object();
    return text + "\n";
}

Result<int> complain(std::string_view text, const Error& error, bool json) {
    TRY(json ? write_out(json_error_line("upgrade", text, error.name))
             : write_err(fmt::format("zelk upgrade: {}\n", text)));
    return 1;
}

}  // namespace

Result<int> run_upgrade(const Invocation& invocation) {
    using Channel = config::Settings::Channel;
    bool json = false;
    std::optional<Channel> chosen;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        if (item->flag.empty()) return report_usage_error(invocation, "InvalidUpgradeArgs");
        json |= item->flag == "--json";
        if (item->flag != "--channel") continue;
        // Lowered first, so the case of the value doesn't matter. Of several --channel flags the
        // last one counts.
        chosen = config::kChannelWords.find(lower_ascii(item->value));
        if (chosen) continue;
        TRY(write_err(
            fmt::format("zelk upgrade: invalid value for --channel: {}\n", printable(item->value))));
        return report_usage_error(invocation, "InvalidUpgradeArgs");
    }
    // The loop also ends at a flag that the reader can't take, so its end alone doesn't mean that
    // the words were fine.
    if (reader.problem()) return report_usage_error(invocation, "InvalidUpgradeArgs");
    const std::string workspace = TRY(current_folder());
    const auto settings = load_reported_settings(workspace);
    if (!settings) return complain("failed to load update settings", settings.error(), json);
    const Channel channel = chosen.value_or(settings->settings.update_channel);
    if (!json && is_terminal(STDOUT_FILENO)) {
        const bool plain =
            !environment_variable("NO_COLOR").empty() || environment_variable("TERM") == "dumb";
        TRY(write_out(
            fmt::format("{}zelk{} v{}\n\n", plain ? "" : "\x1b[1m", plain ? "" : "\x1b[0m", ZELK_VERSION)));
    }
    // Saved before the upgrade starts, so the choice stays even when the upgrade then fails. If it
    // can't be saved, no upgrade is tried.
    if (chosen) {
        const std::string_view word = config::kChannelWords[channel];
        const auto written = config::write_settings(config::UserChange().set("update_channel", word));
        if (!written) return complain("failed to save update channel", written.error(), json);
        if (!json)
            TRY(write_out(written->committed ? fmt::format("Release channel set to {} in {}/settings.json.\n",
                                                           word, state_folder_label())
                                             : fmt::format("Release channel is already {}.\n", word)));
    }
    const bool dev = channel == Channel::dev;
    const auto guard = TRY(InterruptGuard::install());
    // Progress is drawn on standard error, so that stream has to be a terminal, whatever standard
    // output is.
    const Outcome outcome = upgrade_now(dev, !json && is_terminal(STDERR_FILENO), guard->cancel());
    // An upgrade error goes to standard output too, in either form; the status below tells it from
    // a success.
    TRY(write_out(json ? report_json(outcome, dev) : report(outcome, dev)));
    return guard->status_of(outcome.error ? 1 : 0);
}

}  // namespace zelk::cli
