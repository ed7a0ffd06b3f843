/*
 * Answers the monitor and shell commands and offers the words that complete the former. A monitor
 * command either opens a panel or stops one monitor by its id; the panel ends up in the same
 * stop_monitor, so both ways give the same notice. The panel keeps the id of the monitor it shows,
 * not the monitor, and asks for a new list whenever it is drawn. Keys change only its state, and
 * the next drawing puts that into rows.
 */
#include "engine/tui/commands/monitor_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/shell/login_shell.h"
#include "engine/tools/workshop.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using tools::monitor::Kind;
using tools::monitor::kMostEvents;
using tools::monitor::Monitors;
using Tone = Notice::Tone;

// Null while monitors are off, so callers check before use. The panel keeps this pointer, and with
// it the monitors, for as long as it is open.
std::shared_ptr<Monitors> monitors_of(Face& face) { return face.agents.shown().workshop().monitors; }

// The id may be typed by hand or belong to a monitor that has ended by now; both get the warning.
void stop_monitor(Face& face, Monitors& monitors, std::string_view id) {
    const bool stopped = monitors.stop(id);
    say(face.agents.shown(), stopped ? Tone::info : Tone::warning, "monitor",
        stopped ? fmt::format("Monitor {} stopped.", printable(id))
                : fmt::format("No running monitor with id {}.", printable(id)));
}

std::string events_of(const Monitors::Shown& one) {
    return fmt::format("{} of {} events", one.events, kMostEvents);
}

// With both parts it reads like "every 5m · until noon". With neither there is no schedule to
// tell, so the count of events stands in for it.
std::string schedule_of(const Monitors::Shown& one) {
    std::string text = one.every.empty() ? "" : "every " + one.every;
    if (!one.until.empty()) text += (text.empty() ? "until " : " · until ") + one.until;
    return text.empty() ? fmt::format("{}/{}", one.events, kMostEvents) : text;
}

// All of them; then one, with what it does and how to end it.
class MonitorPanel : public Layer {
public:
    MonitorPanel(Face& face, std::shared_ptr<Monitors> monitors)
        : face_(face),
          monitors_(std::move(monitors)),
          watch_(monitors_->watch([&loop = face.loop] { loop.post([] {}); })) {}

    // The list gets keys first while it shows; what it doesn't take goes on to the branches below.
    // Leaving goes one step back: from one monitor to the list, from the list out of the panel.
    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (is_for_program(key)) return false;
        if (open_.empty() && list_.key(key)) return true;
        if (key.kind == Kind::enter) {
            choose();
        } else if (leaves(key, typed_)) {
            open_.empty() ? void(closed = true) : enter({});
        } else if (open_.empty() && edit_filter(key, typed_)) {
            list_.filter(typed_);
        } else if (key.kind == Kind::up || key.kind == Kind::page_up) {
            // first_ is unsigned, so no more is taken off than it holds: a page of 10 from row 4
            // ends at 0.
            first_ -= std::min(first_, key.kind == Kind::up ? 1 : page_);
        } else if (key.kind == Kind::down || key.kind == Kind::page_down) {
            // May go past the end; view knows how many rows there are and brings it back.
            first_ += key.kind == Kind::down ? 1 : page_;
        }
        // Keys without a meaning here are swallowed too, so they don't reach what is below the
        // panel.
        return true;
    }

    View view(const Room& room, const Theme& theme) override {
        constexpr int kMostListed = 8;
        const std::vector<Monitors::Shown> all = monitors_->list();
        // Looked up again at each drawing, since the monitor may have ended while it was open.
        // Then one is the end of the list and must not be read, which the title and the rows below
        // both check.
        const auto one = std::ranges::find(all, open_, &Monitors::Shown::id);
        const bool shows_one = !open_.empty();
        const int columns = room.columns;
        Style strong = theme.text;
        strong.bold = true;
        std::string title = all.empty() ? "Monitors" : fmt::format("Monitors {}", all.size());
        if (shows_one) title = one == all.end() ? "Monitor" : one->id + " · " + printable(one->label);
        Line head{{"  " + title, strong, {}}};
        if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
        View view{.rows = {rule_row(columns, theme), fit_line(std::move(head), columns), {}}};
        // Keeps two rows for the rule and the hints at the bottom. Of 20 rows, 3 are used by now,
        // so 15 are left; in a tiny room it is still 1.
        const int left = std::max(room.rows - static_cast<int>(view.rows.size()) - 2, 1);
        if (!shows_one) {
            list_.renew(listed(all));
            for (Line& row : list_.view(columns, std::min(left, kMostListed), theme))
                view.rows.push_back(std::move(row));
        } else if (one == all.end()) {
            view.rows.push_back({{"  This monitor is no longer running.", theme.dim, {}}});
        } else {
            std::vector<Line> rows = details(*one, columns, theme);
            page_ = static_cast<size_t>(left);
            // The last page stays full: 12 rows with a page of 5 let first_ reach 7. If all rows
            // fit, it is 0.
            first_ = std::min(first_, rows.size() - std::min(rows.size(), page_));
            for (size_t i = first_; i < std::min(rows.size(), first_ + page_); ++i)
                view.rows.push_back(std::move(rows[i]));
        }
        view.rows.push_back(rule_row(columns, theme));
        constexpr std::string_view kOne[] = {"↑↓ scroll     enter stop monitor     esc back",
                                             "enter stop monitor  esc back", "enter stop  esc back",
                                             "enter esc"};
        view.rows.push_back(shows_one          ? hint_row(kOne, columns, theme)
                            : list_.selected() ? hint_row(open_hints, columns, theme)
                                               : hint_row(close_hints, columns, theme));
        return view;
    }

private:
    // An empty id leads back to the list. Scrolling starts anew, so one monitor doesn't open where
    // another was left.
    void enter(std::string id) {
        open_ = std::move(id);
        typed_.clear();
        first_ = 0;
    }

    // The first enter opens the selected monitor, the second stops it and closes the panel. With
    // nothing selected the first does nothing. The value is read as a string because listed puts
    // the id there.
    void choose() {
        const ListView::Item* item = list_.selected();
        if (open_.empty()) return item ? enter(std::get<std::string>(item->value)) : void();
        closed = true;
        stop_monitor(face_, *monitors_, open_);
    }

    // The aliases let a monitor be found by its command or prompt, which its row doesn't show.
    static ListView listed(const std::vector<Monitors::Shown>& all) {
        std::vector<ListView::Item> items;
        for (const Monitors::Shown& one : all)
            items.push_back(
                {.name = one.id,
                 .cells = {{.text = printable(one.label), .searched = true},
                           {.text = schedule_of(one), .look = &Theme::dim},
                           {.text = std::string(word(one.kind)), .searched = true, .whole = true}},
                 .value = one.id,
                 .aliases = {one.text, one.every, one.until}});
        return {std::move(items),
                {.none = "No monitors are running.", .not_found = "No matching monitors."},
                {.plain = true, .whole_row = true}};
    }

    static std::vector<Line> details(const Monitors::Shown& one, int columns, const Theme& theme) {
        constexpr size_t kMostText = 8192;
        constexpr int kLeastForCommand = 56;
        std::vector<Line> rows;
        auto add = [&](std::string_view label, std::string_view value) {
            if (value.empty()) return;
            // Two spaces and a label filled up to 9 make 11 columns, the same as the blanks before
            // wrapped rows, so values line up.
            const Line first{{fmt::format("  {:<9}", label), theme.dim, {}}}, rest{{"           ", {}, {}}};
            wrap({{printable(value), theme.text, {}}},
                 {.columns = std::max(columns - 1, 20), .first = first, .rest = rest}, rows);
        };
        add("kind", word(one.kind));
        add("every", one.every);
        add("until", one.until);
        add("events", events_of(one));
        add("log", one.log.empty() ? "" : display_path(one.log, home_folder()));
        // Line breaks are collapsed and the length is limited before wrapping, so a long script
        // doesn't make endless rows.
        const std::string text = cut_end(collapse_white_space(one.text), kMostText);
        add(one.kind == Kind::reminder ? "prompt" : "command", text.empty() ? "(empty)" : text);
        rows.emplace_back();
        const std::string_view stop = columns < kLeastForCommand ? "  Stop monitor" : "  Stop monitor      ";
        // Drawn as selected because enter acts on it wherever the rows are scrolled to.
        rows.push_back({{std::string(stop), theme.selected_completion, {}}});
        if (columns >= kLeastForCommand) append(rows.back(), "/monitor stop " + one.id, theme.dim);
        return rows;
    }

    Face& face_;
    const std::shared_ptr<Monitors> monitors_;
    ListView list_;
    std::string open_, typed_;
    size_t first_{}, page_{1};  // of the rows about one
    // Holds the watch for as long as the panel lives. Keep it below monitors_: members are set up
    // in this order, and the constructor calls monitors_ to get it. They are destroyed in reverse,
    // so the watch goes first.
    std::shared_ptr<void> watch_;
};

}  // namespace

void run_monitor(Face& face, std::string_view argument) {
    AgentTab& tab = face.agents.shown();
    auto monitors = monitors_of(face);
    if (!monitors)
        return say(tab, Tone::info, "monitor",
                   "Monitors are off. Turn them on with `zelk config set experimental.monitor true`.",
                   "Sessions that you open then have them.");
    // The words are taken from left to right, and argument keeps the rest: "stop a b" leaves "b",
    // which is refused below instead of being ignored.
    const std::string_view verb = take_word(argument), id = take_word(argument);
    const bool lists = verb.empty() || verb == "list" || verb == "ls";
    if (lists && id.empty())
        return face.layers.open(std::make_unique<MonitorPanel>(face, std::move(monitors)));
    // A list command with a further word also lands here, as its verb isn't "stop".
    if (verb != "stop" || id.empty() || !argument.empty())
        return say(tab, Tone::warning, "monitor", "Usage: /monitor [list|stop <id>]");
    stop_monitor(face, *monitors, id);
}

void run_shell(Face& face, std::string_view argument) {
    AgentTab& tab = face.agents.shown();
    // The whole argument has to match, so "reload now" gets the usage and reloads nothing.
    if (argument != "reload") return say(tab, Tone::error, "", "usage: /shell reload");
    tab.workshop().login->reload();
    say(tab, Tone::info, "shell",
        "The next command reloads your shell startup files. Remembered command approvals were reset.");
}

std::vector<PaletteWord> monitor_words(Face& face) {
    const auto monitors = monitors_of(face);
    if (!monitors) return {};
    std::vector<PaletteWord> words{{.name = "list", .detail = "what runs now"}};
    PaletteWord stop{.name = "stop", .detail = "end one", .goes_on = true};
    // The ids are collected first, since "stop" is offered only if there is something to stop.
    // "list" is offered even when nothing runs.
    for (const Monitors::Shown& one : monitors->list())
        stop.next.push_back({.name = one.id, .detail = printable(one.label)});
    if (!stop.next.empty()) words.push_back(std::move(stop));
    return words;
}

}  // namespace zelk::tui
