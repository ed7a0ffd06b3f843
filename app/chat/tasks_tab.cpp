/*
 * Shows the plan of the current task and the agent calls among its items, as a tab with a badge
 * and a list. Both entry points share one TasksMemory in the window: AgentCalls finds the calls
 * without reading the whole thread each time, and ui::Rows holds the state of the list. tasks_tab
 * first brings the number of rows up to date, then hands over a function that builds a row from
 * its index. That index runs through the checklist with its heading, then the agents with theirs,
 * so the counting there and in the row function must agree.
 */
#include "app/chat/tasks_tab.h"

#include <algorithm>

#include "app/chat/tool_words.h"
#include "app/parts/main_window.h"
#include "background/providers/model_words.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Limits only the line taken from an agent's result; the line from a delegation's message is
// limited just by the card's two lines.
constexpr size_t kLongestAbout = 160;  // characters

// Which items are agents' calls. Those before the first call that still runs are looked at once.
class AgentCalls {
public:
    // Returns the indexes in thread.items of the agents' calls, in order. The first over_ items
    // are settled and gave the first known_ results, so only later items are read. With a text, an
    // ended call, a running call and another ended call, over_ stops at 2, and the last two are
    // read again next time. Another thread, or one that has become shorter than over_, starts from
    // nothing. The reference holds until the next call changes the list.
    const std::vector<size_t>& of(const ThreadState& thread) {
        if (thread_ != thread.id || over_ > thread.items.size()) *this = {}, thread_ = thread.id;
        // Drops what came from items that weren't settled, as the loop is about to add those
        // again.
        items_.resize(known_);
        for (size_t i = over_; i < thread.items.size(); ++i) {
            const auto* call = std::get_if<ToolCallItem>(&thread.items[i]);
            // True only while i keeps pace with over_, so the first running call stops the settled
            // part from growing, even if calls after it have ended.
            const bool settled = i == over_ && (!call || call->ended());
            if (call && is_agent_tool_call(*call)) items_.push_back(i);
            // Must follow the push_back above, so that known_ counts this item too.
            if (settled) ++over_, known_ = items_.size();
        }
        return items_;
    }

private:
    std::string thread_;
    size_t over_ = 0, known_ = 0;
    std::vector<size_t> items_;
};

struct TasksMemory {
    AgentCalls agents;
    ui::Rows rows;
    std::string rows_of;    // the task…
    size_t first_rows = 0;  // …and how many of them are the checklist's
};

// What a card says under its name: the first line of the message while the agent works, and
// afterwards the first line of its result that isn't blank. A working agent without a message
// falls through to the result as well.
std::string about(const ToolCallItem& call, const Delegation& delegation) {
    if (agent_works(call) && !delegation.message.empty())
        return std::string(
            trim(std::string_view(delegation.message).substr(0, delegation.message.find('\n')), "\r"));
    const std::string result = agent_result(call);
    for (std::string_view line : split(result, '\n'))
        if (!trim(line).empty()) return std::string(first_characters(trim(line), kLongestAbout));
    return {};
}

Element heading(std::string words, std::string beside, const Theme& theme) {
    return ui::row()
        .gap(8)
        .padding(ui::Edges{2, 0, 2, 2})
        .align(ui::Align::center)
        .text_size(12, 18)
        .child(ui::text(std::move(words)).weight(ui::Weight::medium).colour(theme.text_soft).fill_rest())
        .child(ui::text(std::move(beside)).colour(theme.text_faint).rigid());
}

// Any status other than "completed" and "in_progress" is drawn as still to do, with a circle. The
// place goes into the pulse's id to tell the rows that run apart.
Element todo_row(const PlanEntry& entry, size_t place, const Theme& theme) {
    const bool done = entry.status == "completed", runs = entry.status == "in_progress";
    Element sign = ui::icon(runs   ? "loading"
                            : done ? "check"
                                   : "circle",
                            12, runs ? theme.text_secondary : theme.text_faint);
    if (runs) sign = ui::pulse(std::move(sign), "tkp-" + std::to_string(place), 0.35f, 0.9f);
    ui::Text words{.text = entry.content};
    if (done) words.runs.push_back({.begin = 0, .end = entry.content.size(), .strike = true});
    return ui::row()
        .gap(9)
        .padding(2, 4)
        .child(ui::row().height(19).rigid().align(ui::Align::center).child(std::move(sign)))
        .child(ui::text(std::move(words))
                   .fill_rest()
                   .text_size(12.5f, 19)
                   .weight(runs ? ui::Weight::medium : ui::Weight::normal)
                   .colour(done   ? theme.text_faint
                           : runs ? theme.text
                                  : theme.text_soft));
}

Element agent_card(const ToolCallItem& call, size_t place, const Theme& theme) {
    const Delegation delegation = read_delegation(call);
    const bool failed = call.broke(), works = agent_works(call);
    // Falls back from the agent's name to its role and then to the title of the call.
    std::string name = !delegation.agent.empty()  ? delegation.agent
                       : !delegation.role.empty() ? delegation.role
                                                  : call.title;
    Element first = ui::row().gap(7).align(ui::Align::center).text_size(12.5f, 18);
    Element who = ui::text(std::move(name)).ellipsis().weight(ui::Weight::medium).colour(theme.text);
    first.add(works ? ui::pulse(std::move(who), "tka-" + std::to_string(place), 0.42f) : std::move(who));
    if (!delegation.model.empty())
        first.add(ui::row()
                      .padding(6, 1)
                      .rigid()
                      .radius(ui::kRound)
                      .fill(theme.tint_soft)
                      .child(ui::text(background::model_display_name(delegation.model))
                                 .text_size(10, 14)
                                 .colour(theme.text_muted)));
    first.add(ui::row().fill_rest());
    // The order decides where several hold: a failure hides a stop, and a stop hides that the
    // agent still works.
    first.add(ui::text(translate(failed         ? "Failed"_t
                                 : call.stopped ? "Stopped"_t
                                 : works        ? "Working"_t
                                                : "Done"_t))
                  .rigid()
                  .text_size(11.5f)
                  .colour(failed  ? theme.red
                          : works ? theme.text
                                  : theme.text_muted));
    Element card = ui::column()
                       .id("tk-agent", place)
                       .padding(12, 9)
                       .gap(3)
                       .radius(12)
                       .fill(theme.tint_faint)
                       .child(std::move(first));
    if (std::string words = about(call, delegation); !words.empty())
        card.add(ui::text(std::move(words)).max_lines(2).text_size(11.5f, 17).colour(theme.text_muted));
    return card;
}

}  // namespace

TabHead tasks_head(MainWindow& window, Cx&, std::string_view) {
    TabHead head{translate("Tasks"), "tab-tasks"};
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (!thread) return head;
    // Each comparison adds 0 or 1, so the badge counts the entries still to do, and below them the
    // agent calls that are live.
    for (const PlanEntry& entry : thread->plan) head.badge += entry.status != "completed";
    for (size_t item : window.memory.of<TasksMemory>().agents.of(*thread))
        head.badge += is_live(std::get<ToolCallItem>(thread->items[item]));
    return head;
}

Element tasks_tab(MainWindow& window, Cx& cx, std::string_view) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<TasksMemory>();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const size_t agents = thread ? memory.agents.of(*thread).size() : 0;
    if (!thread || (thread->plan.empty() && agents == 0))
        return ui::column()
            .id("right-tasks")
            .fill_rest()
            .child(empty_tab("tk-empty", "tab-tasks", translate("No tasks or agents yet"), theme));

    // A heading, and what it is of. There may be thousands.
    const size_t todos = thread->plan.empty() ? 0 : thread->plan.size() + 1,
                 all = todos + agents + (agents > 0);
    // The old rows can stay only if the task and the length of the checklist are the same and the
    // list hasn't shrunk.
    const bool is_same = std::exchange(memory.rows_of, thread->id) == thread->id &&
                         std::exchange(memory.first_rows, todos) == todos && memory.rows.count() <= all;
    // Needed because the && above skips the second exchange when the task has changed.
    memory.first_rows = todos;
    // Agents only join at the end, so new rows are added after the known ones, which are left as
    // they are. Anything else starts the list afresh.
    if (!is_same)
        memory.rows.reset(all);
    else if (const size_t known = memory.rows.count(); known < all)
        memory.rows.replace(known, known, all - known);
    // Holds the memory by reference and the thread by pointer, so both must outlive the element
    // that calls it; the theme is copied.
    auto row = [&memory, thread, theme, todos](size_t i) {
        if (i == 0 && todos > 0) {
            const auto done = std::ranges::count(thread->plan, "completed", &PlanEntry::status);
            return heading(translate("To-dos"),
                           translate("{done} of {total}", {{"done", std::to_string(done)},
                                                           {"total", std::to_string(thread->plan.size())}}),
                           theme);
        }
        if (i < todos) return todo_row(thread->plan[i - 1], i - 1, theme);
        if (i == todos)
            return heading(translate("Subagents"), {}, theme)
                .margin(ui::Edges{0, todos > 0 ? 18.f : 0.f, 0, 4});
        const size_t place = i - todos - 1;
        const size_t item = memory.agents.of(*thread)[place];
        return agent_card(std::get<ToolCallItem>(thread->items[item]), place, theme)
            .margin(ui::Edges{0, 0, 0, 6});
    };
    return ui::fade_in(
        ui::rows(memory.rows, std::move(row)).id("right-tasks").fill_rest().padding(ui::Edges{16, 6, 16, 24}),
        "tk-list", 4);
}

}  // namespace zelk::app
