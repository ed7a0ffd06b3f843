/*
 * Lets a person look through the running agents, switch between them, and start or close
 * instances. The menu is a layer that rebuilds its list from face.agents whenever it is drawn, so
 * states and running times are current, and it shows the end of the selected agent's conversation
 * above the list. It keeps only the typed filter and the state of a pending close between keys;
 * the agents themselves belong to Face. Opening, showing and closing go through the shared
 * functions, and the commands report trouble in the transcript of the agent on screen.
 */
#include "engine/tui/commands/agent_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/retry/status_line.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/footer.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// The same colour for a name wherever it stands.
ListView::Look colour_of(std::string_view name) {
    // Six colours serve all names, so two names can share one; the hash depends on nothing but the
    // bytes, which keeps a name's colour the same however the list changes.
    constexpr ListView::Look kColours[] = {&Theme::agent1, &Theme::agent2, &Theme::agent3,
                                           &Theme::agent4, &Theme::agent5, &Theme::agent6};
    uint32_t hash = 0x811C9DC5;
    // Bytes are read unsigned, so that those above 127 in UTF-8 names aren't sign-extended into
    // the upper bits. The product wraps at 32 bits.
    for (unsigned char byte : name) hash = (hash ^ byte) * 0x01000193;
    return kColours[hash % std::size(kColours)];
}

struct State {
    std::string word;
    ListView::Look look{};
};
// The first match wins, so whatever waits for a person hides the running time, and a running agent
// hides how its last turn ended. An outcome is told for subagents only; an instance at rest is
// "idle".
State state_of(const AgentTab& tab, bool is_child) {
    using Outcome = agent::TurnEnd::Outcome;
    // Only the first question is looked at: the body returns in its first pass, and the loop
    // merely covers the case of no questions.
    for (const AgentTab::Question& question : tab.questions())
        return {std::holds_alternative<policy::ApprovalRequest>(*question.asked) ? "needs approval"
                                                                                 : "has a question",
                &Theme::hint};
    if (tab.needs_person()) return {"needs you", &Theme::hint};
    if (tab.running()) {
        // Whole seconds, rounded down: 65,400 ms gives 65.
        const auto seconds = static_cast<uint64_t>(monotonic_ms() - tab.status().started_ms) / 1000;
        return {"working " + agent::wait_duration(seconds), &Theme::text};
    }
    if (!is_child || !tab.last_outcome()) return {"idle", &Theme::dim};
    if (*tab.last_outcome() == Outcome::failed) return {"failed", &Theme::dim};
    return {*tab.last_outcome() == Outcome::completed ? "finished" : "stopped", &Theme::dim};
}

// All agents as a tree. Moving in it shows each one's conversation, on a screen of its own, so that nothing
// of this stays in the terminal's scrollback.
class AgentsMenu : public Layer {
public:
    explicit AgentsMenu(Face& face) : face_(face) {
        renew();
        // The list needs its items before one of them can be selected.
        list_.select(face.agents.shown_id());
    }

    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (is_for_program(key)) return false;
        if (key.kind == Kind::delete_ || (key.kind == Kind::backspace && typed_.empty())) {
            // Held down, backspace empties the filter and does no more.
            if (key.kind == Kind::delete_ || !emptying_) close_selected();
            return true;
        }
        // Any other key that gets this far calls off a pending close, so the two presses have to
        // follow each other.
        armed_ = 0;
        // Stays set while backspace repeats, so the presses after the filter's last character
        // don't start closing an agent. The next other key that gets here clears it.
        emptying_ = key.kind == Kind::backspace;
        const bool up = key.is(Kind::control, 'k'), down = key.is(Kind::control, 'j');
        // The list gets the first say. An up that it leaves alone ends in the branch below, which
        // closes the menu and shows the selected agent, as enter does.
        if (list_.key(up ? Key{Kind::up} : down ? Key{Kind::down} : key)) return true;
        if (key.kind == Kind::enter || key.kind == Kind::up || up || key.is(Kind::control, 'x')) {
            closed = true;
            // With nothing selected the id is 0, and the menu closes without switching.
            if (const AgentId chosen = selected()) show_agent(face_, chosen);
        } else if (key.kind == Kind::escape && typed_.empty()) {
            closed = true;
        } else if (edit_filter(key, typed_)) {
            list_.filter(typed_);
        }
        return true;
    }

    View view(const Room& room, const Theme& theme) override {
        constexpr int kMostRows = 12;
        renew();
        const int columns = room.columns;
        Style strong = theme.text;
        strong.bold = true;
        Line head{{fmt::format("  Agents {}", list_.size()), strong, {}}};
        if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
        std::vector<Line> menu{rule_row(columns, theme), fit_line(std::move(head), columns), {}};
        // The 5 are the rows around the list: rule, heading, blank, rule and hints. A terminal of
        // 24 rows allows 12 list rows and leaves 7 for the conversation; one of 10 allows 5 and
        // leaves none when they are all used.
        const int most = std::clamp(room.terminal.rows - 5, 1, kMostRows);
        for (Line& row : list_.view(columns, most, theme)) menu.push_back(std::move(row));
        menu.push_back(rule_row(columns, theme));
        menu.push_back(hint_row(hints(), columns, theme));

        View view{.rows = {}, .place = View::Place::screen};
        const int above = room.terminal.rows - static_cast<int>(menu.size());
        if (above > 0) view.rows = conversation(selected(), columns, static_cast<size_t>(above), theme);
        std::ranges::move(menu, std::back_inserter(view.rows));
        return view;
    }

private:
    // 0 means no agent, as it does in armed_ and in the parent of an instance.
    AgentId selected() const {
        const ListView::Item* item = list_.selected();
        return item ? std::get<uint64_t>(item->value) : 0;
    }

    // Its end, as it will be.
    std::vector<Line> conversation(AgentId id, int columns, size_t rows, const Theme& theme) const {
        std::vector<Line> shown(rows);
        AgentTab* tab = face_.agents.find(id);
        if (!tab) return shown;
        Transcript& transcript = tab->transcript();
        // The layout is set on the tab's own transcript and has to come before size() and row(),
        // which are asked in terms of it.
        transcript.set_layout(columns, theme, face_.settings->now()->settings.collapse_tool_calls);
        const size_t size = transcript.size(), count = std::min(size, rows);
        // With 100 rows and room for 7 this copies rows 93 to 99. A shorter transcript starts at
        // the top and leaves blank rows below it.
        for (size_t i = 0; i < count; ++i) shown[i] = transcript.row(size - count + i);
        return shown;
    }

    void renew() {
        std::vector<ListView::Item> items;
        // The path from an instance down to the latest entry; its length is the next entry's
        // depth. This needs listed() to give parents before their children. For 1, 2 under 1, 3
        // under 2 and 4 under 1, reaching 4 pops 3 and 2 and leaves depth 1. A parent of 0 empties
        // the path.
        std::vector<AgentId> parents;
        for (AgentId id : face_.agents.listed()) {
            // The result is used unchecked, so each listed id has to be in all() too.
            const Agents::Entry& entry = *std::ranges::find(face_.agents.all(), id, &Agents::Entry::id);
            while (!parents.empty() && parents.back() != entry.parent) parents.pop_back();
            const AgentTab& tab = *entry.tab;
            const State state = state_of(tab, entry.parent);
            const ModelChoice& model = tab.model();
            const std::string name = face_.agents.name_of(id);
            items.push_back(
                {.name = name,
                 .cells = {{.text = !tab.title().empty()     ? one_line(tab.title(), 60)
                                    : !tab.preview().empty() ? tab.preview()
                                                             : "new session",
                            .look = &Theme::dim,
                            .searched = true},
                           {.text = short_model_name(model.model) + (model.fast_mode ? " fast" : ""),
                            .look = &Theme::dim},
                           {.text = state.word, .look = state.look, .whole = true}},
                 .value = id,
                 .look = colour_of(name),
                 .depth = static_cast<uint8_t>(std::min<size_t>(parents.size(), 8))});
            parents.push_back(id);
        }
        list_.renew(ListView(std::move(items), {.none = "no matching agents"},
                             {.plain = true, .stops = true, .whole_row = true}));
    }

    bool can_close(AgentId id) const {
        const auto& all = face_.agents.all();
        const auto entry = std::ranges::find(all, id, &Agents::Entry::id);
        if (entry == all.end()) return false;
        // A subagent can always go, an instance only while another one remains. Subagents don't
        // count: parents 0, 0 and 1 make two instances.
        return entry->parent || std::ranges::count(all, AgentId{0}, &Agents::Entry::parent) > 1;
    }

    void close_selected() {
        const AgentId id = selected();
        if (!can_close(id)) return;
        // The first press stores the id and stops, as the old value differs; the second finds the
        // same id and goes on. If the selection has changed in between, the new agent is armed
        // instead and needs its own second press.
        if (std::exchange(armed_, id) != id) return;
        armed_ = 0;
        close_agent(face_, id);
    }

    std::span<const std::string_view> hints() const {
        static constexpr std::string_view kInstance[] = {"press delete again to close this instance"};
        static constexpr std::string_view kChild[] = {"press delete again to close this subagent"};
        static constexpr std::string_view kTyped[] = {
            "↑↓ preview     enter switch     esc clear", "↑↓ preview  enter switch  esc clear",
            "↑↓ preview  enter  esc clear", "enter switch  esc clear"};
        static constexpr std::string_view kCloses[] = {
            "↑↓ preview     enter switch     delete close     esc back",
            "↑↓ preview  enter switch  delete close  esc back", "↑↓ preview  enter  delete close  esc",
            "enter switch  esc back"};
        static constexpr std::string_view kStays[] = {
            "↑↓ preview     enter switch     esc back", "↑↓ preview  enter switch  esc back",
            "↑↓ preview  enter switch  esc", "enter switch  esc back"};
        // A pending close comes first, so that the person sees what the next press does. Each
        // std::span here carries its array's length in its type, so the two arms of a ?: need
        // equally many wordings. The arrays are static because the returned span points into them.
        if (armed_) return face_.agents.parent_of(armed_) ? std::span(kChild) : std::span(kInstance);
        if (!typed_.empty()) return kTyped;
        return can_close(selected()) ? std::span(kCloses) : std::span(kStays);
    }

    Face& face_;
    ListView list_;
    std::string typed_;
    AgentId armed_{};  // the next press closes it
    bool emptying_{};  // the filter, with backspace
};

std::string_view opening_trouble(std::string_view error) {
    struct Row {
        std::string_view error, reason;
    };
    static constexpr Row kRows[] = {
        {"OutOfMemory", "zelk ran out of memory"},
        {"SystemResources", "the system won't start another thread; close an instance and try again"},
        {"SessionNotFound", "its saved session is gone"},
        {"SessionStoreUnavailable", "zelk can't open its saved sessions right now"},
        {"SessionPersistenceUnavailable", "zelk can't open its saved sessions right now"},
        {"SessionBusy", "another zelk is using that session; close it there and try again"}};
    for (const Row& row : kRows)
        if (row.error == error) return row.reason;
    return "something unexpected went wrong; run zelk with ZELK_TRACE=1 to log why";
}

}  // namespace

void open_agents_menu(Face& face) { face.layers.open(std::make_unique<AgentsMenu>(face)); }

void run_launch(Face& face, std::string_view profile) {
    // Looks up the shown agent when the failure is reported, not when the command ran. It holds
    // Face by reference, so Face has to outlive the attempt. An invalid profile brings its own
    // text; other errors are put into words by name.
    auto failed = [&face](const Error& error) {
        say(face.agents.shown(), Tone::error, "instances",
            fmt::format("Couldn't start another zelk instance: {}.",
                        error == "InvalidProfile" ? error.text : std::string(opening_trouble(error.name))));
    };
    open_agent(face, {.profile = std::string(profile), .failed = failed});
}

void run_close(Face& face, std::string_view) {
    const AgentId id = face.agents.shown_id();
    if (face.agents.parent_of(id))
        return say(face.agents.shown(), Tone::info, "instances",
                   "/close closes a zelk instance. This screen is a subagent's.");
    // The menu refuses to close the last instance; here a refusal by close_agent sets face.exit
    // instead.
    if (!close_agent(face, id)) face.exit.emplace();
}

}  // namespace zelk::tui
