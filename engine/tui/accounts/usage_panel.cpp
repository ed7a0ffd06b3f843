/*
 * Two commands meet here: one opens a panel of usage figures, the other posts a credits notice in
 * the agent's tab. The panel starts a background job as it is built; the job sends closures back,
 * and these put a whole new snapshot in place through show, which rebuilds the list. Drawing and
 * keys work on that stored snapshot, so neither waits for the service. The credits command follows
 * the same pattern, with ask_credits doing the slow part and tell_credits reporting what came of
 * it.
 */
#include "engine/tui/accounts/usage_panel.h"

#include <memory>
#include <utility>

#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/providers/account/credits.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/account/usage_report.h"
#include "engine/providers/account/usage_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/accounts/usage_tables.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using providers::UsagePeriod;
using providers::UsageSnapshot;

// Shows at once what is known, and what the service says when it has answered.
class UsagePanel : public Layer {
public:
    // The provider and the settings are taken once, at opening. A model or setting changed later
    // doesn't alter what an open panel asks for, even on ctrl+r.
    explicit UsagePanel(Face& face)
        : whose_{.provider = face.agents.shown().model().provider, .credential = {}},
          settings_(face.settings->now()),
          jobs_(face.loop) {
        load(false);
    }

    // The order of the branches matters: with a model's detail open, a leaving key goes back to
    // the overview instead of closing the panel, and typing can't change the filter.
    bool key(const Key& key) override {
        if (is_for_program(key)) return false;
        if (key.is(Key::Kind::control, 'r')) {
            load(true);
        } else if (detail_) {
            if (leaves(key, {})) detail_ = false;
            (void)list_.key(key);  // the next model
        } else if (key.kind == Key::Kind::enter) {
            // Detail needs figures for a single model, which usage_of_model takes from the
            // per-model totals that the list shows for this source alone. With no row selected,
            // enter does nothing.
            detail_ = usage_.source == UsageSnapshot::Source::sorvane && list_.selected();
        } else if (leaves(key, typed_)) {
            closed = true;
        } else if (key.kind == Key::Kind::tab || key.kind == Key::Kind::left ||
                   key.kind == Key::Kind::right) {
            // Going back adds kCount - 1 instead of subtracting 1, because the index is unsigned
            // and would wrap below zero. With three periods, back from 0 gives (0 + 2) % 3 = 2,
            // and forward from 2 gives 0. This relies on the enum values running from 0 without
            // gaps.
            const bool back = key.kind == Key::Kind::left || key.shift;
            constexpr size_t kCount = providers::kUsagePeriods.size();
            period_ =
                static_cast<UsagePeriod>((static_cast<size_t>(period_) + (back ? kCount - 1 : 1)) % kCount);
            // The list rows carry the figures of one period, so they have to be built again when
            // it changes.
            renew();
        } else if (!list_.key(key) && edit_filter(key, typed_)) {
            list_.filter(typed_);
        }
        return true;
    }

    // Builds the rows from the top down. The tables get what is left after the frame, and the list
    // then takes the rows the tables didn't use.
    View view(const Room& room, const Theme& theme) override {
        constexpr int kFrame = 7, kFewestListed = 4;  // rules, header, tabs, hints and the rows between them
        const int rows = std::min(room.rows, 40);
        const int columns = std::min(room.columns, 100);
        // Moves the report's own time on by what has passed since the last drawing, so that ages
        // and reset times stay right while the panel is open. With clock_ms_ at 1000 and the clock
        // at 1600, now_ms grows by 600 and clock_ms_ becomes 1600, which keeps the same span from
        // being counted twice.
        usage_.now_ms += monotonic_ms() - std::exchange(clock_ms_, monotonic_ms());
        std::vector<Line> lines{rule_row(room.columns, theme), header(room.columns, theme), {}};
        // A refresh can leave the list without a selected row while detail_ is still set; the
        // overview is drawn then.
        const ListView::Item* model = detail_ ? list_.selected() : nullptr;
        if (model) {
            const UsageSnapshot its = usage_of_model(usage_, model->name);
            for (Line& row : usage_tables(its, period_, columns, rows - kFrame, theme))
                lines.push_back(std::move(row));
        } else if (known_) {
            // Some rows are held back here for the list, so tall tables lose blocks before the
            // list loses its place.
            for (Line& row : usage_tables(usage_, period_, columns, rows - kFrame - kFewestListed, theme))
                lines.push_back(std::move(row));
            if (usage_.status != UsageSnapshot::Status::unavailable && (list_.size() > 0 || has_figures())) {
                lines.push_back(tabs(columns, theme));
                // With 40 rows and 20 lines already made, 17 are left and the list gets its limit
                // of 12. The lower bound keeps the request at one row or more when the window is
                // too short.
                const int left = rows - static_cast<int>(lines.size()) - 3;
                for (Line& row : list_.view(columns, std::clamp(left, 1, 12), theme))
                    lines.push_back(std::move(row));
                lines.emplace_back();
            }
        }
        // Whatever was drawn above ends in an empty row: the one after the header, the one
        // usage_tables puts after a block, or the one after the list. The closing rule takes its
        // place.
        lines.pop_back();
        lines.push_back(rule_row(room.columns, theme));
        lines.push_back(hints(room.columns, theme));
        return {.rows = std::move(lines)};
    }

private:
    // The wordings in an array go from the longest to the shortest, for hint_row to choose by
    // width. The tests below go from the state with the fewest usable keys to the fullest one.
    Line hints(int columns, const Theme& theme) const {
        constexpr std::string_view kClose[] = {"esc close", "esc"};
        constexpr std::string_view kPeriod[] = {"↑↓ navigate     tab period     ctrl+r refresh     esc close",
                                                "↑↓ move  tab period  ctrl+r  esc", "tab  ctrl+r  esc"};
        constexpr std::string_view kRefresh[] = {"ctrl+r refresh     esc close", "ctrl+r  esc"};
        constexpr std::string_view kModel[] = {"↑↓ next model     esc back     ctrl+r refresh",
                                               "↑↓ model  esc back  ctrl+r", "↑↓  esc  ctrl+r"};
        constexpr std::string_view kNavigate[] = {
            "↑↓ navigate     tab period     enter detail     ctrl+r refresh     esc close",
            "↑↓ move  tab period  enter detail  ctrl+r  esc", "↑↓  enter  tab  ctrl+r  esc"};
        const bool gateway = usage_.source == UsageSnapshot::Source::sorvane;
        const bool periods = usage_.chatgpt && usage_.chatgpt->breakdown;
        if (!known_ || usage_.status == UsageSnapshot::Status::unavailable)
            return hint_row(kClose, columns, theme);
        if (!gateway && periods) return hint_row(kPeriod, columns, theme);
        if (!gateway) return hint_row(kRefresh, columns, theme);
        if (!has_figures()) return hint_row(kRefresh, columns, theme);
        return hint_row(detail_ ? std::span(kModel) : std::span(kNavigate), columns, theme);
    }

    // Today's fetch time stands for the whole report: without it the gateway tables and the detail
    // view have nothing to draw.
    bool has_figures() const { return usage_.fetched_at_ms(UsagePeriod::today).has_value(); }

    // A second request during a running load is dropped. Only the status changes at the start, so
    // earlier figures stay on screen until show replaces them.
    void load(bool anew) {
        if (jobs_.running()) return;
        usage_.status = UsageSnapshot::Status::fetching;
        (void)jobs_.start(
            "usage",
            [this, whose = whose_, settings = settings_, anew](const Jobs::Running& running) -> Jobs::Done {
                // The first load shows what is already known before it asks the service; a refresh
                // goes straight to asking.
                if (!anew)
                    running.tell(
                        [this, usage = providers::known_usage(whose, settings->settings)] { show(usage); });
                // The loading happens in the capture, while the job runs. The returned closure
                // merely stores the result; loading in its body would move the wait to wherever
                // that closure is run.
                return [this, usage = providers::load_usage(whose, settings->settings, anew, running)] {
                    show(usage);
                };
            });
    }

    // The clock is read together with the new snapshot because view adds the time since clock_ms_
    // to the snapshot's now_ms. Setting one without the other would shift the ages shown.
    void show(const UsageSnapshot& usage) {
        usage_ = usage;
        clock_ms_ = monotonic_ms();
        known_ = true;
        renew();
    }

    // The filter is applied again after the new items are in, so text typed before a refresh or a
    // change of period still holds.
    void renew() {
        list_.renew(usage_list(usage_, period_));
        list_.filter(typed_);
    }

    Line header(int columns, const Theme& theme) const {
        Style strong = theme.text;
        strong.bold = true;
        const bool trouble = usage_.status == UsageSnapshot::Status::failed;
        Line head{{"  Usage", strong, {}}};
        const ListView::Item* model = detail_ ? list_.selected() : nullptr;
        if (model) append(head, "  " + model->name, theme.text);
        if (known_ && usage_.status != UsageSnapshot::Status::unavailable)
            append(head, "  " + std::string(providers::source_name(usage_.source)), theme.text);
        const std::string freshness = known_ ? usage_freshness(usage_) : "fetching…";
        append(head, "  " + freshness, trouble ? theme.warning : theme.dim);
        if (const std::string advice = usage_advice(usage_); known_ && !advice.empty())
            append(head, " " + advice, theme.dim);
        return fit_line(std::move(head), columns);
    }

    // Whose models the list has.
    Line tabs(int columns, const Theme& theme) const {
        Style strong = theme.text;
        strong.bold = true;
        const bool products = usage_.source == UsageSnapshot::Source::grok;
        Line line{{products ? "  product" : "  model", strong, {}}};
        for (UsagePeriod period : providers::kUsagePeriods) {
            // Products have no figures by period, so the period words are left out for them.
            if (products) break;
            const std::string word(providers::period_word(period));
            append(line, period == period_ ? "  [" + word + "]" : "  " + word,
                   period == period_ ? strong : theme.dim);
        }
        if (!typed_.empty()) append(line, "  " + printable(typed_), theme.accent);
        return fit_line(std::move(line), columns);
    }

    const providers::UsageOf whose_;
    const std::shared_ptr<const config::LoadedSettings> settings_;
    UsageSnapshot usage_;
    UsagePeriod period_ = UsagePeriod::month;
    int64_t clock_ms_ = monotonic_ms();  // when the report's own time was right
    // known_ turns true with the first snapshot and stays true, also when a later load fails.
    bool known_{}, detail_{};            // detail_: of the selected model
    std::string typed_;
    ListView list_;
    Jobs jobs_;  // goes before what it writes to
};

// What the person is told when the sign-in can't be used.
std::string sign_in_trouble(const Error& error) {
    switch (providers::credential_trouble(error.name)) {
        case providers::CredentialTrouble::sign_in_again:
        case providers::CredentialTrouble::setup:
            return "Your sign-in has expired. Run /login, then check credits again.";
        default: return "Could not renew the sign-in to check credits. Try again.";
    }
}

// A message that isn't empty means there are no credits to show, and tell_credits then prints it
// as an error. Answers given before the service is asked leave plan_before at its default.
struct CreditsAnswer {
    providers::Credits credits;
    providers::PlanState plan_before{};
};

CreditsAnswer ask_credits(const ProviderRef& provider, const config::Settings& settings,
                          const Cancel& cancel) {
    if (provider.kind != ProviderKind::gateway) return {providers::no_credits()};
    const auto credential = providers::resolve_provider_credential(
        provider, settings, settings.credential_source, providers::RefreshPolicy::if_needed, nullptr, cancel);
    // Two kinds of absence are told apart: an error while resolving the credential, and, further
    // down, a resolution that worked but found none.
    if (!credential) {
        trace("credits", "{}", credential.error().name);
        return {{.message = sign_in_trouble(credential.error())}};
    }
    if (!*credential)
        return {{.message = providers::missing_credential_text(provider, settings, settings.credential_source,
                                                               true)}};
    // Read before note_plan records the new state, since tell_credits compares the plan before the
    // request with the one in the answer.
    const providers::PlanState before = providers::known_plan(**credential);
    CreditsAnswer answer{providers::fetch_credits(**credential, settings, cancel), before};
    providers::note_plan(**credential, answer.credits.quillet, "credits");
    return answer;
}

void tell_credits(AgentTab& tab, const CreditsAnswer& answer) {
    constexpr std::string_view kWhat = "credits";
    const providers::Credits& credits = answer.credits;
    if (!credits.message.empty()) return say(tab, Notice::Tone::error, kWhat, printable(credits.message));
    say(tab, Notice::Tone::note, kWhat, providers::credits_text(credits, ""));
    // The plan was active before, but this answer doesn't say so, so the person is pointed to the
    // page where that balance can be seen.
    if (credits.quillet == providers::PlanState::unknown &&
        answer.plan_before == providers::PlanState::active)
        say(tab, Notice::Tone::note, kWhat,
            "Quillet credit is a separate balance. See it in the Quillet tab: " + providers::plan_page());
}

}  // namespace

void run_usage(Face& face, std::string_view) {
    if (ready_agent(face)) face.layers.open(std::make_unique<UsagePanel>(face));
}

void run_credits(Face& face, std::string_view) {
    // Shared by all tabs, so one check runs at a time. The job holds the token and passes it to
    // its closing closure; once both are gone the pointer expires, so no flag has to be reset
    // after a failure or a cancelled job.
    static std::weak_ptr<const bool> under_way;  // as long as somebody asks
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    if (!under_way.expired()) return say(*tab, Notice::Tone::note, "credits", "Credits are still loading.");
    auto asked = std::make_shared<const bool>(true);
    under_way = asked;
    // Provider and settings are captured before the job starts, and the shared pointer keeps the
    // settings alive for as long as the job needs them.
    auto started =
        tab->jobs().start("credits",
                          [tab, asked = std::move(asked), provider = tab->model().provider,
                           now = tab->settings()->now()](const Cancel& cancel) -> Jobs::Done {
                              return [tab, asked, answer = ask_credits(provider, now->settings, cancel)] {
                                  tell_credits(*tab, answer);
                              };
                          });
    if (started)
        say(*tab, Notice::Tone::note, "credits", "Checking credits…");
    else
        say(*tab, Notice::Tone::error, "credits",
            "zelk could not start a background task to check credits. Try again.");
}

}  // namespace zelk::tui
