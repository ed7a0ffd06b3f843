/*
 * Builds the rows around the composer from the state of the shown agent, its subagents, the
 * accounts and the features. App calls follow() after changes, asks moves() whether to redraw on a
 * clock, and while painting calls add_status() for the rows above and footer() for the last one.
 * Apart from the branch name, which follow() asks for ahead of time, nothing is kept between
 * frames: each one is computed from what is true then.
 */
#include "engine/tui/app/bottom_rows.h"

#include <algorithm>
#include <utility>

#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/cards.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/full_access.h"
#include "engine/tui/app/prompt_keys.h"
#include "engine/tui/commands/keys.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

// For a conversation whose provider takes nothing from us.
std::string way_out(ProviderKind provider, const config::Settings& settings) {
    // With nobody else to go on with, the hint is "/login"; otherwise it names the other one, as
    // in "/provider" and its name.
    const std::string other = providers::provider_to_go_on_with(provider, settings);
    return other.empty() ? "/login" : "/provider " + other;
}

}  // namespace

BottomRows::BottomRows(Face& face, const Cards& cards, const std::vector<std::unique_ptr<Feature>>& features)
    : face_(face),
      cards_(cards),
      features_(features),
      accounts_(face.kept<AccountDesk>()),
      full_access_(face.kept<FullAccessMark>()),
      branch_(face.loop, face.workspace) {}

void BottomRows::follow() {
    // The branch is looked up only while the status line shows the folder, as footer() leaves it
    // out otherwise.
    if (face_.settings->now()->settings.status_line.workspace) branch_.want();
}

// While this holds, App paints again every 250 ms, which keeps the running times going. Of the
// subagents only direct children of the shown agent count, the same ones that team_row() counts.
bool BottomRows::moves() const {
    const auto& agents = face_.agents;
    return agents.shown().running() || accounts_.busy() ||
           std::ranges::any_of(agents.all(), [&](const Agents::Entry& entry) {
               return entry.parent == agents.shown_id() && entry.tab->running();
           });
}

// At most one activity row comes out, chosen in this order: the session's opening or an account
// errand, the team, the agent's own turn. The prompts that wait follow below it. From 16 rows up,
// blank rows set these apart.
void BottomRows::add_status(const Theme& theme, std::vector<Line>& rows) const {
    AgentTab& tab = face_.agents.shown();
    const auto [columns, height] = face_.screen.size();
    const bool roomy = height >= 16;
    if (roomy) rows.push_back({});
    std::vector<std::string> waiting;
    auto add_waiting = [&](AgentTab& agent) {
        for (const std::string& prompt : agent.queue().texts())
            waiting.push_back(agent.transcript().in_short(prompt));
    };
    add_waiting(tab);
    // An agent that isn't open yet is mentioned only once a prompt waits for it; before that, its
    // opening needs no row.
    const bool opening = !tab.is_open() && !waiting.empty();
    // While a card is open the turn waits for the person, so no working row is shown.
    const bool runs = tab.running() && !cards_.open(face_.agents.shown_id());
    Line row;
    const std::string doing = opening ? "Opening the session" : accounts_.errand();
    if (!doing.empty())
        row = {{one_line("• " + doing, columns), theme.statusline, {}}};
    else if ((!tab.running() || tab.status().waits_for_team) && !tab.stopping())
        row = team_row(theme);
    // Also the way out when the turn waits for its team but team_row() came back empty: the
    // running turn still gets a row.
    if (row.empty() && runs)
        row = working_row(tab.status(), monotonic_ms(), columns, theme,
                          escape_use(face_) == EscapeUse::stop_turn);
    if (!row.empty()) {
        rows.push_back(std::move(row));
        if (roomy) rows.push_back({});
    }
    // Prompts for the session on its way into this place are added only now, so that they don't
    // count for "Opening the session" above. The comparison keeps the same queue from being listed
    // twice.
    if (AgentTab& next = face_.agents.for_prompts(); &next != &tab) add_waiting(next);
    queue_rows(waiting, columns, theme, rows);
}

// Its subagents work while it waits, or rests.
Line BottomRows::team_row(const Theme& theme) const {
    const Agents& agents = face_.agents;
    size_t working = 0;
    int64_t since = 0;
    for (const Agents::Entry& entry : agents.all()) {
        if (entry.parent != agents.shown_id() || !entry.tab->running()) continue;
        const int64_t started = entry.tab->status().started_ms;
        // The postfix ++ makes the first worker set the time, since the initial 0 would win every
        // min(). With starts at 5000 and 3000, since becomes 5000, then 3000, and working ends at
        // 2: the time shown runs from the earliest start.
        since = working++ ? std::min(since, started) : started;
    }
    // The arrow key is offered only while the composer is empty; with text in it the hint is
    // ctrl+x.
    return waiting_row(working, since, monotonic_ms(),
                       agents.shown().prompt().composer().empty() ? "↓" : "ctrl+x",
                       face_.screen.size().columns, theme);
}

std::string BottomRows::news() const {
    std::string news = face_.agents.news();
    // The first one with something to say wins, and news of the agents goes before that of the
    // features.
    for (auto feature = features_.begin(); news.empty() && feature != features_.end(); ++feature)
        news = (*feature)->news();
    return news;
}

Line BottomRows::footer(Footer::Armed armed, const Theme& theme) const {
    AgentTab& tab = face_.agents.shown();
    const ModelChoice& model = tab.model();
    const auto settings = face_.settings->now();
    const auto& segments = settings->settings.status_line;
    std::string agent = face_.agents.name_of(face_.agents.shown_id());
    const bool signed_out = tab.models().offered().needs_sign_in;
    // Segments that are switched off are passed as 0 or empty. Before the session is open, the
    // mode comes from the settings, afterwards from the tab's own access. The full access text,
    // when there is one, takes the place of the prompt's alert.
    return footer_row(
        {.armed = armed,
         .signed_out = signed_out ? way_out(model.provider.kind, settings->settings) : "",
         .mode = tab.is_open() ? tab.access()->now()->mode : settings->settings.permission_mode,
         .model = signed_out && !settings->settings.provider ? "" : model.model,  // nobody chose that one
         .effort = model.effort,
         .fast = model.fast_mode,
         .ultrafast = model.ultrafast_mode,
         .context_tokens = segments.context ? tab.context_use().tokens : 0,
         .context_window = tab.context_use().window,
         .folder = segments.workspace ? display_path(face_.workspace, home_folder()) : "",
         .branch = segments.workspace ? branch_.name() : "",
         .agent = agent == "main" ? "" : std::move(agent),
         .session_title = segments.session ? tab.title() : "",
         .news = news(),
         .errand = errand_news(face_),
         .alert = full_access_.text().empty() ? tab.prompt().alert() : full_access_.text()},
        face_.screen.size().columns, theme);
}

}  // namespace zelk::tui
