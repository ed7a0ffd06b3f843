/*
 * Gathers what a session runs with into labelled rows and shows them in a panel, and answers the
 * version command with a notice. run_status starts a job that looks up the credential, as this may
 * take a while and can be cancelled. The function that the job returns then builds the rows with
 * status_of from the tab as it is at that moment, and opens the panel if it still fits what is on
 * the screen.
 */
#include "engine/tui/commands/status_panel.h"

#include <fmt/format.h>

#include <utility>

#include "base/text/display.h"
#include "base/upgrade/release.h"
#include "engine/agent/retry/status_line.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tui/accounts/account_lists.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/details_panel.h"

namespace zelk::tui {
namespace {

// An empty result makes the row disappear, since `add` skips empty values. That happens for a
// connection that is no longer in the settings, for a gateway without an endpoint of its own and
// for the other kinds of provider.
std::string endpoint_of(const ProviderRef& provider, const config::Settings& settings) {
    if (provider.kind == ProviderKind::connection) {
        const auto* connection = config::find_connection(settings.connections, provider.connection);
        return connection ? connection->base_url : "";
    }
    if (provider.kind != ProviderKind::gateway || !settings.gateway_endpoint) return {};
    const std::string& url = settings.gateway_endpoint->base_url;
    const size_t host = url.find("://");
    // Shows only scheme and host. With https the separator is at 5, so the search starts at 8,
    // behind the two slashes that would otherwise end the text too early. If no path, query or
    // fragment follows, substr keeps the whole address.
    return host == url.npos ? url : url.substr(0, url.find_first_of("/?#", host + 3));
}

std::vector<Detail> status_of(const AgentTab& tab, const providers::CredentialState& credential) {
    // `settings` refers into this one reading, so the rows that use it agree with each other.
    const auto now = tab.settings()->now();
    const config::Settings& settings = now->settings;
    const ModelChoice& model = tab.model();
    const auto permissions = tab.access()->now();
    std::vector<Detail> rows;
    // Each value passes through here, which makes it printable and leaves out rows without one.
    // Callers can therefore hand over optional facts without a check.
    auto add = [&](std::string label, const std::string& value) {
        if (!value.empty()) rows.push_back({std::move(label), printable(value)});
    };
    add("Session", !tab.store() ? "none · this shell can't save sessions"
                                : tab.session_id() + (tab.was_used() ? " · saved" : " · not saved yet"));
    add("Title", one_line(tab.title(), 100));  // it may be a whole prompt
    add("Model", model.model);
    add("Effort", model.effort.empty() || model.effort == "auto" ? "default" : model.effort);
    if (model.provider.kind != ProviderKind::gateway) add("Provider", provider_name(model.provider));
    add("Endpoint", endpoint_of(model.provider, settings));
    if (model.provider.kind != ProviderKind::gateway) add("Connected", credential.connected);
    add("Auth", credential.source ? std::string(providers::credential_label(*credential.source, settings)) +
                                        (credential.expired ? " · expired" : "") +
                                        (credential.renewable ? " · refreshable" : "")
                                  : "missing");
    add("Auth help", credential.help);
    add("Team", credential.team);
    add("Permissions", std::string(config::permission_mode_label(permissions->mode)));
    add("Workspace", tab.settings()->workspace());
    add("Turns", std::to_string(tab.turns()));
    add("Session grants", std::to_string(permissions->grants.size()));
    // Only the first job gets the label: exchange returns it once and leaves an empty one for the
    // rows below. The time is cut to whole seconds, so 61500 ms counts as 61.
    if (const auto& jobs = tab.workshop().jobs)
        for (std::string_view label = "Still running"; const auto& job : jobs->running())
            add(std::string(std::exchange(label, "")),
                one_line(job.command, 100) + " · " +
                    agent::wait_duration(static_cast<uint64_t>(job.for_ms / 1000)));
    add("Step limit", settings.max_agent_steps ? std::to_string(settings.max_agent_steps) : "unlimited");
    add("Ultrafast", model.ultrafast_mode ? "requested" : "not requested");
    // A window of zero gives no row and is never divided by. The product comes before the
    // division, as integers would otherwise give 0 for nearly every share: 50000 of 200000 tokens
    // is 25.
    if (auto use = tab.context_use(); use.window)
        add("Context", fmt::format("{}% used", use.tokens * 100 / use.window));
    add("Updates", std::string(config::kChannelWords[settings.update_channel]));
    const upgrade::Build build = upgrade::this_build();
    const bool known = build.commit != "unknown";
    add("Build", fmt::format("{} · {}{}", build.version, build.dev ? "dev" : "stable",
                             known ? " · " + build.commit.substr(0, 12) : ""));
    return rows;
}

}  // namespace

// The job gets its own copies of the provider and the settings, so the lookup doesn't read the tab
// while it runs.
void run_status(Face& face, std::string_view) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    (void)tab->jobs().start(
        "status",
        [&face, tab, provider = tab->model().provider,
         now = tab->settings()->now()](const Cancel& cancel) -> Jobs::Done {
            auto credential = providers::credential_state(provider, now->settings,
                                                          now->settings.credential_source, cancel, true);
            return [&face, tab, credential = std::move(credential)] {
                // By now another tab may show or a menu may be open, and then the result is
                // dropped. The pointer is compared before anything is read through it.
                if (tab == &face.agents.shown() && !face.layers.menu_open())
                    face.layers.open(std::make_unique<DetailsPanel>("Status", status_of(*tab, credential)));
            };
        });
}

void run_version(Face& face, std::string_view) {
    say(face.agents.shown(), Notice::Tone::info, "version", upgrade::version_label(upgrade::this_build()));
}

}  // namespace zelk::tui
