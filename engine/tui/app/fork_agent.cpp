/*
 * Lets a person pick an earlier prompt and opens a new session that ends just before it, with that
 * prompt as the draft. `fork_agent` reads the possible points in a job and opens a `ForkMenu` with
 * them. Enter there starts a second job, which looks for subagents from before that point; if
 * there are some, the menu asks whether they come along. `ForkMenu::fork` then closes the menu and
 * makes the fork in a third job, whose end opens the new session. The jobs do the slow work on the
 * store, and the functions they return touch the tabs and layers.
 */
#include "engine/tui/app/fork_agent.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <span>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/sessions/load/fork_points.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/transcript/others_words.h"
#include "engine/tui/view/status_rows.h"
#include "engine/workspace/capture/upkeep.h"

namespace zelk::tui {
namespace {

using sessions::ForkPoint;
using Children = std::vector<sessions::ForkChild>;

constexpr size_t kMostRows = 3;  // of a prompt

// Part of a text, with "…" where it was cut.
std::vector<Line> some_rows(std::string_view text, const Style& style, const Wrapping& how) {
    // Three rows need little text, so a huge prompt is cut before it is made printable and
    // wrapped.
    constexpr size_t kMostRead = 4096;
    std::vector<Line> rows;
    const std::string shown = printable(utf8_prefix(trim(text), kMostRead), Keep::lines_and_tabs);
    wrap({{shown.empty() ? "(empty prompt)" : shown, style, {}}}, how, rows);
    if (rows.size() <= kMostRows) return rows;
    rows.resize(kMostRows);
    append(rows.back(), "…", style);
    // The mark may stand one column beyond a full row, which is then cut to fit.
    if (line_width(rows.back()) > how.columns) rows.back() = fit_line(std::move(rows.back()), how.columns);
    return rows;
}

class ForkMenu : public Layer {
public:
    // Needs at least one point, as the last one is selected at first. `selected_` is worked out
    // from the member, not from the parameter that was moved from; this relies on `points_` being
    // declared before it.
    ForkMenu(Face& face, AgentId agent, std::vector<ForkPoint> points)
        : face_(face),
          agent_(agent),
          points_(std::move(points)),
          selected_(points_.size() - 1),
          jobs_(face.loop) {}

    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (is_for_program(key)) return false;
        // Children waiting here mean that the question is on the screen. Escape answers no and
        // forks without them; it doesn't go back to the list. Taking them out with `exchange` ends
        // the question, and other keys are swallowed.
        if (!children_.empty()) {
            const std::string_view typed = key.kind == Kind::text ? std::string_view(key.text) : "";
            if (key.kind == Kind::enter || typed == "y" || typed == "Y") fork(std::exchange(children_, {}));
            if (key.kind == Kind::escape || typed == "n" || typed == "N") fork({});
            return true;
        }
        const size_t last = points_.size() - 1, page = 5;
        switch (key.kind) {
            case Kind::up: selected_ = selected_ ? selected_ - 1 : last; break;
            case Kind::down: selected_ = selected_ < last ? selected_ + 1 : 0; break;
            // The index has no sign, so it goes down by no more than itself: from 3, a page up
            // ends at 0 and doesn't wrap round to a huge number.
            case Kind::page_up: selected_ -= std::min(selected_, page); break;
            case Kind::page_down: selected_ = std::min(selected_ + page, last); break;
            case Kind::home: selected_ = 0; break;
            case Kind::end: selected_ = last; break;
            case Kind::escape: closed = true; break;
            case Kind::enter: look_for_children(); break;
            default: break;
        }
        return true;
    }

    View view(const Room& room, const Theme& theme) override {
        constexpr int kMost = 18;
        const int columns = room.columns, rows = std::min(room.rows, kMost);
        Style strong = theme.text;
        strong.bold = true;
        const bool asks = !children_.empty();
        Line head{{"  Fork" + (asks ? "" : " " + std::to_string(points_.size())), strong, {}}};
        if (!asks) append(head, "  Select a prompt to fork before", theme.dim);
        std::vector<Line> view{rule_row(columns, theme), fit_line(std::move(head), columns), {}};
        // Five rows go to the two rules, the heading, the blank row and the hint; with the most
        // rows, 18, the list gets 13.
        std::ranges::move(asks ? question(columns, theme)
                               : list(columns, static_cast<size_t>(std::max(rows - 5, 1)), theme),
                          std::back_inserter(view));
        constexpr std::string_view kList[] = {"↑↓ navigate     enter fork     esc close",
                                              "↑↓ navigate  enter fork  esc close", "enter fork  esc"},
                                   kQuestion[] = {"enter yes     n or esc no", "enter yes  n no"};
        view.push_back(rule_row(columns, theme));
        view.push_back(asks ? hint_row(kQuestion, columns, theme) : hint_row(kList, columns, theme));
        return {.rows = std::move(view)};
    }

private:
    std::vector<Line> question(int columns, const Theme& theme) const {
        const Line indent{{"  ", {}, {}}};
        const Wrapping how{.columns = columns - 1, .first = indent, .rest = indent};
        std::vector<Line> rows;
        const size_t count = children_.size();
        const std::string text = count == 1 ? "Bring 1 subagent into the fork?"
                                            : fmt::format("Bring {} subagents into the fork?", count);
        wrap({{text, theme.selected_completion, {}}}, how, rows);
        rows.emplace_back();
        std::ranges::move(some_rows(points_[selected_].prompt.text, theme.dim, how),
                          std::back_inserter(rows));
        return rows;
    }

    // The selected prompt stands among them, whole if there is room.
    std::vector<Line> list(int columns, size_t room, const Theme& theme) {
        // Numbers are padded to the width of the largest, so the prompts start in the same column.
        // With 12 points, 7 is written with one more space before it.
        const size_t digits = std::to_string(points_.size()).size();
        std::vector<Line> rows;
        auto add = [&](size_t i) {
            const Style& style = i == selected_ ? theme.selected_completion : theme.dim;
            const std::string number = fmt::format("  {:>{}}  ", i + 1, digits);
            return some_rows(points_[i].prompt.text, style,
                             {.columns = columns - 1,
                              .first = {{number, style, {}}},
                              .rest = {{std::string(number.size(), ' '), {}, {}}}});
        };
        // Starts from the selected prompt and grows outwards, so that it is in the list wherever
        // it stands.
        rows = add(selected_);
        size_t first = selected_, last = selected_;
        // Those above it first, as a conversation is read.
        while (rows.size() < room && (first > 0 || last + 1 < points_.size())) {
            // Takes turns, starting above: with as many above as below the next comes from above,
            // else from below. When one end is reached, the other side gets the remaining room.
            const bool above =
                first > 0 && (selected_ - first <= last - selected_ || last + 1 == points_.size());
            std::vector<Line> next = add(above ? --first : ++last);
            if (above) {
                next.emplace_back();
                // A prompt above that doesn't fit loses its first rows, so that what remains joins
                // on to the list. With 3 rows left and 4 to add, counting the blank one, the first
                // is dropped. Below, the list is simply cut at its end.
                if (const size_t more = room - rows.size(); next.size() > more)
                    next.erase(next.begin(), next.end() - static_cast<ptrdiff_t>(more));
                rows.insert(rows.begin(), next.begin(), next.end());
            } else {
                rows.emplace_back();
                std::ranges::move(next, std::back_inserter(rows));
            }
        }
        if (rows.size() > room) rows.resize(room);
        return rows;
    }

    void look_for_children() {
        // Another enter while the first is being worked on must not start a second fork.
        if (jobs_.running()) return;
        const AgentTab* tab = face_.agents.find(agent_);
        if (!tab) return void(closed = true);
        auto started = jobs_.start(
            "fork",
            [this, session = tab->session_id(), point = points_[selected_]](const Cancel&) -> Jobs::Done {
                auto found = std::make_shared<Result<Children>>(
                    sessions::children_at(*sessions::SessionStore::of_home(), session, point.last_turn));
                // Not knowing who could come along doesn't stop the fork: it is noted in the
                // trace, and the fork is made without subagents, as when there are none.
                return [this, found] {
                    if (!*found) trace("tui", "who comes along isn't known: {}", found->error().name);
                    if (*found && !(*found)->empty())
                        children_ = std::move(**found);
                    else
                        fork({});
                };
            });
        // Even without a job to look for them the fork goes on, with nobody brought along.
        if (!started) fork({});
    }

    void fork(Children children);

    Face& face_;
    const AgentId agent_;
    const std::vector<ForkPoint> points_;
    size_t selected_;
    Children children_;  // the question whether they come along
    // Declared last and so destroyed first, while the fields that its jobs reach through `this`
    // still exist.
    Jobs jobs_;
};

void cannot_fork(AgentTab& tab) { say(tab, Notice::Tone::error, "session", "Unable to fork the session."); }

// Closes the menu at once and doesn't wait for the result. A failure is therefore told in the
// agent's tab.
void ForkMenu::fork(Children children) {
    constexpr size_t kLongestPrompt = 8 << 20;
    closed = true;
    AgentTab* tab = face_.agents.find(agent_);
    if (!tab) return;
    ForkPoint point = points_[selected_];
    // A prompt over 8 MiB isn't carried over as a draft; the fork is still made.
    if (point.prompt.text.size() > kLongestPrompt) point.prompt = {};
    // Runs on the tab's jobs and captures copies instead of `this`, because the menu is closing
    // and may be gone before the work is done.
    auto work = [&face = face_, tab, id = agent_, point, children = std::move(children),
                 session = tab->session_id(), title = tab->title(),
                 folder = face_.workspace](const Cancel& cancel) -> Jobs::Done {
        auto made =
            sessions::fork_before(sessions::SessionStore::of_home(), session, point, folder, title, children);
        // Needs the id of the new session, so it comes after the fork and only if that was made.
        if (made) workspace::share_captures({{.id = *made, .source = session}}, cancel);
        if (!made) trace("tui", "no fork of {}: {}", session, made.error().name);
        return [&face, tab, id, point, made, session] {
            if (!made) return cannot_fork(*tab);
            size_t busy = 0;
            // Counts the subagents of this agent that are at work right now, for the notice below.
            for (const Agents::Entry& entry : face.agents.all())
                busy += entry.parent == id && entry.tab->running();
            const bool beside = tab->child().has_value();
            // A main agent's fork takes its place, and a notice tells of the subagents that were
            // still running. A subagent's fork opens beside it: it replaces nothing (0), and there
            // is nothing to tell.
            open_agent(face, {.saved = saved_session(*made),
                              .replaces = beside ? 0 : id,
                              .notice = beside || !busy ? std::string() : stopped_subagents_text(busy),
                              .forked = beside ? "" : session,
                              .draft = point.prompt});
        };
    };
    if (!tab->jobs().start("fork", std::move(work))) cannot_fork(*tab);
}

}  // namespace

void fork_agent(Face& face, AgentId id) {
    using Tone = Notice::Tone;
    AgentTab& tab = *face.agents.find(id);
    // The reasons not to fork that are known at once are told before any job reads the log.
    if (tab.running())
        return say(tab, Tone::info, "session", "/fork is available once the current turn finishes");
    if (!tab.was_used()) return say(tab, Tone::warning, "session", "/fork needs a saved session");
    // The job belongs to the tab, which its end still uses by reference.
    auto started = tab.jobs().start(
        "fork points", [&face, &tab, id, session = tab.session_id()](const Cancel&) -> Jobs::Done {
            auto points = std::make_shared<Result<std::vector<ForkPoint>>>(
                sessions::fork_points(*sessions::SessionStore::of_home(), session));
            return [&face, &tab, id, points] {
                // A turn may have begun while the log was read. The check at the start no longer
                // holds then, and no menu is opened over it.
                if (tab.running()) return;
                if (!*points && points->error() == "NotFound")  // the disk has been full since it began
                    return say(tab, Tone::warning, "session", "/fork needs a saved session");
                if (!*points)
                    return say(
                        tab, Tone::warning, "session",
                        "/fork can't read this session's prompts because a line of its log is damaged. "
                        "Run `zelk doctor sessions`; if it is recoverable, use `zelk session recover "
                        "<id>`.");
                // Reports of subagents begin turns, too, but nobody wrote them.
                std::erase_if(**points, [&](const ForkPoint& point) {
                    return !tab.child() && !std::holds_alternative<UserContent>(words_of(point.prompt));
                });
                // Also keeps the menu's rule that there is at least one point, since the filter
                // above may have removed them all.
                if ((*points)->empty()) return say(tab, Tone::info, "session", "nothing to fork yet");
                face.layers.open(std::make_unique<ForkMenu>(face, id, std::move(**points)));
            };
        });
    if (!started) cannot_fork(tab);
}

}  // namespace zelk::tui
