/*
 * Finds out whether a newer build is offered, installs it over the running program and starts that
 * again. Slow work runs in jobs of app.backstage: the first function of each sees just a stop
 * signal and hands back a value, the second puts that into App. The state they share is
 * app.update, whose kind decides what may begin: a check needs one that isn't busy, an install
 * needs `ready`. After an install, restart_when_idle holds back until running tasks and folder
 * jobs have ended, then asks the host to quit; start_again puts the new program in this process.
 */
#include "app/state/updates.h"

#include <unistd.h>

#include <algorithm>

#include "app/state/backstage.h"
#include "base/process/environment.h"
#include "base/text/interface_language.h"
#include "base/upgrade/install.h"
#include "engine/config/release_source.h"
#include "engine/config/settings.h"

namespace zelk::app {
namespace {

using upgrade::Build, upgrade::Release, upgrade::Source;
using Kind = UpdateState::Kind;

constexpr auto kAfterStart = std::chrono::seconds(8);

// Settings that can't be loaded count as not dev.
bool wants_dev_builds() {
    const auto settings = config::load_settings("");
    return settings && settings->settings.update_channel == config::Settings::Channel::dev;
}

Phrase words_for(const Error& error) {
    if (error == "FetchFailed") return "Could not check for updates"_t;
    if (error == "ChecksumMismatch" || error == "SignatureInvalid")
        return "The update did not match its checksum, so it was not installed"_t;
    if (error == "DoesNotRun")
        return "The new version does not run on this computer, so it was not installed"_t;
    // Looks at the text, and stands ahead of the next test: a ReplaceFailed whose text is
    // NoSpaceLeft is told as a full disk.
    if (error.text == "NoSpaceLeft") return "The disk is full, so the update was not installed"_t;
    if (error == "ReplaceFailed" || error == "CantBeReplaced")
        return "This copy of Zelk can't be replaced. Install the new version the way you installed this one."_t;
    return "Could not download the update"_t;
}

// Newer than the running build isn't enough: once 99.0.0 is on record, 98.0.0 is refused even
// where this build is older than both.
bool is_news(const Source& source, const Build& build) {
    return upgrade::is_newer(build, upgrade::this_build()) && !upgrade::goes_back(source, build);
}

UpdateState look(const Cancel& stop) {
    const Source source = config::release_source();
    const auto newest = upgrade::newest_release(source, wants_dev_builds(), stop);
    if (!newest) return {.kind = Kind::failed, .error = words_for(newest.error())};
    if (!is_news(source, newest->build)) return {.kind = Kind::up_to_date};
    return {.kind = Kind::ready,
            .version = upgrade::release_label(newest->build),
            .notes = upgrade::release_notes(source, *newest, stop),
            .by_hand = (source.key.empty() && !source.is_own()) || !upgrade::can_be_replaced(own_program())};
}

// `installed` counts too: a new check would overwrite the state that restart_when_idle looks for.
bool is_busy(const UpdateState& state) {
    return state.kind == Kind::checking || state.kind == Kind::downloading || state.kind == Kind::installed;
}

bool has_running_task(const App& app) {
    return std::ranges::any_of(app.threads, [](const auto& entry) { return entry.second.running; });
}

}  // namespace

void check_for_updates(App& app, bool silent) {
    if (is_busy(app.update)) return;
    // A silent check leaves the state alone, so the person can still start one of their own during
    // its wait.
    if (!silent) app.update = {.kind = Kind::checking};
    app.backstage->run(
        [silent](const Cancel& stop) {
            // The wait is part of the job, so a stop cuts it short; the empty state that comes
            // back then is `idle`.
            if (silent && stop.wait(Deadline::in(kAfterStart))) return UpdateState();
            return look(stop);
        },
        [silent](App& state, UpdateState found) {
            if (silent && is_busy(state.update)) return;  // somebody asks already
            if (silent && found.kind != Kind::ready) found = {};
            state.update = std::move(found);
        });
}

void install_update(App& app) {
    if (app.update.kind != Kind::ready || app.update.by_hand) return;
    if (has_running_task(app)) {
        // This drops `ready`, so the next try needs a new check first.
        app.update = {.kind = Kind::failed, .error = "Wait for running tasks to finish, then update"_t};
        return;
    }
    // Just the kind changes: version and notes stay as the check found them.
    app.update.kind = Kind::downloading;
    app.backstage->run(
        [](const Cancel& stop) -> Result<bool> {
            const Source source = config::release_source();
            const Release newest = TRY(upgrade::newest_release(source, wants_dev_builds(), stop));
            // The server may name another one by now: whoever holds it can't bring an old one back.
            if (!is_news(source, newest.build)) return false;
            TRY(upgrade::install_release(source, newest, own_program(), {}, stop));
            return true;
        },
        [](App& state, Result<bool> installed) {
            // A false means that the second look found nothing newer any more: that ends as
            // up_to_date, not as a failure.
            if (!installed)
                state.update = {.kind = Kind::failed, .error = words_for(installed.error())};
            else
                state.update.kind = *installed ? Kind::installed : Kind::up_to_date;
            restart_when_idle(state);
        });
}

void restart_when_idle(App& app) {
    // `restarts` lets this through once, however many turns end afterwards.
    if (app.update.kind != Kind::installed || app.update.restarts) return;
    // What the last turn changed is still being written down: without that it couldn't be undone.
    if (has_running_task(app) || !app.backstage->folder_jobs.empty()) return;
    app.update.restarts = true;
    if (app.backstage->host.quit) app.backstage->host.quit();
}

void start_again() {
    // execv takes pointers to writable chars, so the words live in local strings. It returns only
    // when it fails.
    std::string program = own_program(), name = "zelk", window = "--gui";
    char* words[] = {name.data(), window.data(), nullptr};
    ::execv(program.c_str(), words);
}

}  // namespace zelk::app
