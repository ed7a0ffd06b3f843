/*
 * Lays out the open or finished tasks as a list under a toolbar that filters, sorts and sets the
 * density. It works in two steps: the tasks in AttentionMemory are first planned as flat lines
 * (composer, stage heads, items), then each line becomes an element when the window draws that
 * row. Lines hold indexes and not copies, so they fit the tasks only while both belong to the same
 * plan. Clicks either edit the memory or go through change_attention, and a new plan is made on
 * the next draw that finds the stale flag set.
 */
#include <algorithm>

#include "app/attention/attention_page.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using background::Attention, background::AttentionTask;
using ui::Element, ui::Theme;
using Line = AttentionMemory::Line;

bool is_history(const AttentionMemory& memory) { return memory.tab == AttentionMemory::Tab::history; }

// Divides the tasks by tab, where history takes those with status "done" and the other tab the
// rest, and then by source. A task counts as the user's unless created_by is exactly "agent": with
// source user, the inner comparison is false and equals by_agent for such tasks.
bool belongs(const AttentionTask& task, const AttentionMemory& memory) {
    using enum AttentionMemory::Source;
    const bool by_agent = task.created_by == "agent";
    return (task.status == "done") == is_history(memory) &&
           (memory.source == all || (memory.source == agent) == by_agent);
}

// Smaller ranks come first. "low" and any word not named here share rank 3, so an unknown priority
// sorts to the end.
int priority_rank(const AttentionTask& task) {
    return task.priority == "urgent" ? 0 : task.priority == "high" ? 1 : task.priority == "medium" ? 2 : 3;
}

// Moves indexes into memory.tasks and leaves the tasks where they are. The sort is stable and
// plan_tasks passes the indexes in rising order, so tasks with equal keys keep the order they have
// in memory.tasks.
void sort_tasks(std::vector<size_t>& order, const AttentionMemory& memory) {
    auto by = [&](auto key) {
        std::ranges::stable_sort(order, std::less{}, [&](size_t i) { return key(memory.tasks[i]); });
    };
    switch (memory.sort) {
        case AttentionMemory::Sort::recent:
            // Negated so that the ascending sort puts the newest first: times 100 and 300 become
            // -100 and -300, and 300 leads.
            return by([](const AttentionTask& task) { return -task.updated_ms; });
        case AttentionMemory::Sort::priority: return by(priority_rank);
        case AttentionMemory::Sort::title: break;
    }
    // Titles are lowered once for each task instead of in each comparison. The vector has a place
    // for every task in memory, not just for those in order, because it is read with the same
    // index.
    std::vector<std::string> titles(memory.tasks.size());
    for (size_t i : order) titles[i] = lower_letters(memory.tasks[i].title);
    std::ranges::stable_sort(order, std::less{}, [&](size_t i) -> const std::string& { return titles[i]; });
}

std::span<const Stage> stages(const AttentionMemory& memory) {
    // History skips the first two stages, so all_stages() must hold at least two. Head lines store
    // a place in the span returned here: index 0 in history means all_stages()[2].
    return is_history(memory) ? all_stages().subspan(2) : open_stages();
}

// Empty where none of the tab's tasks shows for want of any.
void plan_tasks(AttentionMemory& memory) {
    // Takes the flag and clears it, so further draws reuse the lines. A change to the tasks, tab,
    // source, sort or collapsed stages doesn't reach the lines until stale is set again.
    if (!std::exchange(memory.stale, false)) return;
    memory.lines.clear();
    std::vector<size_t> order;
    for (size_t i = 0; i < memory.tasks.size(); ++i)
        if (belongs(memory.tasks[i], memory)) order.push_back(i);
    // With a narrowed source the plan goes on even when no task matches, so that the open tab
    // keeps its composer. Under source all, the lines stay empty if the tab has no tasks, and
    // task_list relies on this to choose the empty page.
    if (!order.empty() || memory.source != AttentionMemory::Source::all) {
        sort_tasks(order, memory);
        if (!is_history(memory)) memory.lines.push_back({Line::Kind::composer});
        size_t position = 0;
        // Stages give the outer order, the sort the order within each. For tasks 4 and 7 in one
        // open stage the lines are composer, head, item 4 at position 0 and item 7 at position 1;
        // if that stage is collapsed, just composer and head remain. A task whose status matches
        // no stage here gets no line.
        for (size_t stage = 0; stage < stages(memory).size(); ++stage) {
            const std::string_view status = stages(memory)[stage].status;
            const bool open = !memory.collapsed.contains(std::string(status));
            bool headed = false;
            for (size_t i : order) {
                if (memory.tasks[i].status != status) continue;
                // Written at the first task of the stage, so a stage without tasks has no head.
                if (!std::exchange(headed, true)) memory.lines.push_back({Line::Kind::head, stage});
                // position runs on across the stages and counts items alone, not heads or
                // collapsed tasks.
                if (open) memory.lines.push_back({Line::Kind::item, i, position++});
            }
        }
    }
    // The list's row count must equal the number of lines, since task_list uses the row number as
    // an index into them.
    memory.list.reset(memory.lines.size());
}

// Builds the click handler for a change to one task. It captures the id and not the task, whose
// place in memory may be another by the time of the click. act is a plain function pointer, so the
// lambdas passed in can't capture and get the id as an argument.
auto acting(Cx& cx, int64_t id, Result<void> (*act)(Attention&, int64_t), bool anew) {
    return cx.listen([id, act, anew](MainWindow&, Cx& now, ui::PointerEvent& event) {
        event.stop();
        // generation is part of each row's animation id. With anew it grows by 1 and every row
        // gets a new id; without, 0 is added and the remaining rows keep theirs.
        change_attention(
            now, [id, act](Attention& attention) { return act(attention, id); },
            [anew](AttentionMemory& memory) { memory.generation += anew; });
    });
}

Element check_box(Cx& cx, const AttentionTask& task, bool done) {
    const Theme& theme = cx.theme();
    Element box = ui::row()
                      .id("attn-check-" + std::to_string(task.id))
                      .size(16, 16)
                      .rigid()
                      .centred()
                      .radius(5)
                      .fill(done ? theme.text : theme.surface_high)
                      .hover({.fill = done ? theme.text : theme.tint_strong})
                      .cursor(ui::Cursor::hand)
                      .on_click(acting(
                          cx, task.id,
                          [](Attention& attention, int64_t id) -> Result<void> {
                              // What toggle_task gives on success is dropped, so that the lambda
                              // fits the Result<void> that acting expects.
                              TRY(attention.toggle_task(id));
                              return {};
                          },
                          true));
    if (done) box.add(ui::row().size(6, 6).radius(2).fill(theme.bg));
    return box;
}

// A title needs its room first: the columns beside it give way in a narrow window.
struct Columns {
    bool topic_and_source, priority;
};
// Without a window or a box for "main" the width counts as 800, which shows all columns. At 600
// priority shows alone, below 480 neither. Rows and stage headers both ask here, so cells and
// captions come and go together.
Columns shown_columns(const Cx& cx) {
    const auto screen = cx.window();
    const auto place = screen ? screen->box_of("main") : std::nullopt;
    const float width = place ? place->width : 800;
    return {width >= 700, width >= 480};
}

// Rigid, so that the column keeps its width while the title gives way. The widths passed in must
// equal those of the captions in stage_header, or the columns no longer line up.
Element cell(std::string words, float width, ui::Colour colour) {
    return ui::text(std::move(words)).width(width).rigid().text_size(12.5f, 18).colour(colour).ellipsis();
}

Element small_action(std::string id, std::string label, ui::Colour colour, ui::Colour hover) {
    return ui::text(std::move(label))
        .id(std::move(id))
        .text_size(12, 18)
        .colour(colour)
        .hover({.text = hover})
        .cursor(ui::Cursor::hand);
}

std::string priority_label(std::string_view priority) {
    return translate(priority == "low"      ? "Low"_t
                     : priority == "high"   ? "High"_t
                     : priority == "urgent" ? "Urgent"_t
                                            : "Medium"_t);
}

Element task_row(const AttentionMemory& memory, Cx& cx, const AttentionTask& task, size_t position) {
    const Theme& theme = cx.theme();
    const bool done = task.status == "done";
    const std::string id = std::to_string(task.id);
    ui::Text title{.text = task.title};
    if (done) title.runs.push_back({.begin = 0, .end = task.title.size(), .strike = true});
    // The width is the same for a done task, which has one action instead of two. The stage header
    // ends in an empty box just as wide.
    Element actions = ui::row().width(92).rigid().gap(10).align(ui::Align::center).justify(ui::Justify::end);
    if (!done)
        actions.add(small_action("attn-step-" + id,
                                 translate(task.status == "in_progress" ? "Done"_t : "Start"_t),
                                 theme.text_muted, theme.text)
                        .on_click(acting(
                            cx, task.id,
                            [](Attention& attention, int64_t which) -> Result<void> {
                                TRY(attention.step_task(which));
                                return {};
                            },
                            true)));
    actions.add(small_action("attn-del-" + id, translate("Remove"), theme.text_faint, theme.red)
                    .on_click(acting(
                        cx, task.id,
                        [](Attention& attention, int64_t which) {
                            // The false below leaves the generation as it is: removing one task
                            // doesn't give the others new animation ids.
                            return attention.remove(Attention::Kind::task, which);
                        },
                        false)));
    // Tags made of blanks alone become empty here and show as a dash.
    const std::string_view topic = trim(task.tags);
    const Columns columns = shown_columns(cx);
    Element row =
        ui::row()
            .id("attn-task-" + id)
            .group("attn-row-" + id)
            .padding(12, memory.compact ? 6 : 10)
            .gap(12)
            .radius(12)
            .align(ui::Align::center)
            .hover({.fill = theme.tint_soft})
            .child(ui::row()
                       .fill_rest()
                       .gap(10)
                       .align(ui::Align::center)
                       .child(check_box(cx, task, done))
                       .child(ui::text(std::move(title))
                                  .fill_rest()
                                  .text_size(13.5f, 20)
                                  .colour(done ? theme.text_muted : theme.text)
                                  .ellipsis()
                                  .tooltip(task.title)))
            .when(columns.topic_and_source,
                  [&] { return cell(topic.empty() ? "—" : std::string(topic), 130, theme.text_muted); })
            .when(columns.priority, [&] { return cell(priority_label(task.priority), 90, theme.text_muted); })
            .when(columns.topic_and_source,
                  [&] {
                      return cell(translate(task.created_by == "agent" ? Phrase("Zelk") : "You"_t), 80,
                                  theme.text_faint);
                  })
            .child(std::move(actions).opacity(0).group_hover("attn-row-" + id, {.opacity = 1}));
    // The first number grows with the position and stops at 10: 0.18 for the first row, 0.29 at
    // position 5, 0.40 from position 10 on. Without the cap it would keep growing down a long
    // list.
    return entering(std::move(row), "attn-row-anim-" + std::to_string(memory.generation) + "-" + id,
                    0.18f + 0.022f * static_cast<float>(std::min<size_t>(position, 10)), 0.2f, 6);
}

Element stage_header(const AttentionMemory& memory, Cx& cx, const Stage& stage) {
    const Theme& theme = cx.theme();
    const std::string status(stage.status);
    const bool closed = memory.collapsed.contains(status);
    // Counted from the tasks and not from the lines, because a collapsed stage has no item lines
    // but still shows its number. Using belongs keeps the count in step with the source filter.
    const auto count = std::ranges::count_if(memory.tasks, [&](const AttentionTask& task) {
        return task.status == status && belongs(task, memory);
    });
    const Columns columns = shown_columns(cx);
    auto caption = [&](Phrase words, float width) {
        return ui::text(translate(words)).width(width).rigid().text_size(11.5f, 16).colour(theme.text_faint);
    };
    return ui::row()
        .id("attn-stage-" + status)
        .padding(12, 7)
        .gap(12)
        .radius(10)
        .align(ui::Align::center)
        .cursor(ui::Cursor::hand)
        .hover({.fill = theme.tint_soft})
        .on_click(cx.listen([status](MainWindow& in, Cx& now) {
            auto& collapsed = in.memory.of<AttentionMemory>().collapsed;
            // erase returns how many it removed: 0 means the stage was open, so its status is put
            // in and the stage closes.
            if (!collapsed.erase(status)) collapsed.insert(status);
            attention_changed(in, now);
        }))
        .child(ui::row()
                   .fill_rest()
                   .gap(8)
                   .align(ui::Align::center)
                   .child(ui::icon(closed ? "chevron-right" : "chevron-down", 12, theme.text_muted))
                   .child(ui::text(translate(stage.label))
                              .text_size(12.5f, 18)
                              .weight(ui::Weight::medium)
                              .colour(theme.text_muted))
                   .child(ui::text(std::to_string(count)).text_size(12, 18).colour(theme.text_faint)))
        .when(columns.topic_and_source, [&] { return caption("Topic"_t, 130); })
        .when(columns.priority, [&] { return caption("Priority"_t, 90); })
        .when(columns.topic_and_source, [&] { return caption("Source"_t, 80); })
        .child(ui::row().width(92).rigid());
}

Element input_box(const ui::Entity<ui::TextInput>& input, Cx& cx) {
    return ui::row().padding(14, 8).radius(14).fill(cx.theme().surface).child(ui::text_input(input, cx));
}

Element toolbar(const AttentionMemory& memory, Cx& cx) {
    const Theme& theme = cx.theme();
    struct Choice {
        std::string_view id;
        Phrase label;
        AttentionMemory::Source source;
    };
    std::vector<Element> sources;
    for (const Choice& choice : {Choice{"attn-src-all", "All"_t, AttentionMemory::Source::all},
                                 Choice{"attn-src-user", "Mine"_t, AttentionMemory::Source::user},
                                 Choice{"attn-src-agent", Phrase("Zelk"), AttentionMemory::Source::agent}})
        sources.push_back(segment_button(std::string(choice.id), translate(choice.label),
                                         memory.source == choice.source, theme)
                              .on_click(cx.listen([source = choice.source](MainWindow& in, Cx& now) {
                                  in.memory.of<AttentionMemory>().source = source;
                                  attention_changed(in, now);
                              })));
    // Indexed by the value of sort, so the words must stand in the order of the enum. A further
    // order needs a word here and a larger divisor in the click handler.
    constexpr Phrase kOrders[] = {"Recent"_t, "Priority"_t, "Title"_t};
    return ui::row()
        .rigid()
        .gap(12)
        .padding(ui::Edges{0, 0, 0, 12})
        .align(ui::Align::center)
        .justify(ui::Justify::between)
        .child(segmented_control(std::move(sources), theme))
        .child(
            ui::row()
                .gap(6)
                .child(pill_button("attn-sort-cycle", translate(kOrders[size_t(memory.sort)]), false, theme)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) {
                               auto& sort = in.memory.of<AttentionMemory>().sort;
                               // Steps to the next order and from the last back to the first: (2 +
                               // 1) % 3 is 0.
                               sort = AttentionMemory::Sort((int(sort) + 1) % 3);
                               attention_changed(in, now);
                           })))
                .child(pill_button("attn-density-toggle",
                                   translate(memory.compact ? "Comfortable"_t : "Compact"_t), memory.compact,
                                   theme)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) {
                               auto& compact = in.memory.of<AttentionMemory>().compact;
                               // The button is labelled with the density a click leads to, unlike
                               // the sort button, which names the order in use.
                               compact = !compact;
                               attention_changed(in, now);
                           }))));
}

}  // namespace

Element task_list(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // Must come first: the test for the empty page and the row builder both read the lines made
    // here.
    plan_tasks(memory);
    // In history a narrowed source can leave the lines empty too. That case goes on to the list,
    // since the toolbar has to stay for the user to widen the source again.
    if (memory.lines.empty() && memory.source == AttentionMemory::Source::all) {
        if (is_history(memory))
            return attention_empty(cx, memory.generation, translate("No history yet"),
                                   translate("Completed items will appear here"));
        // Uses the same new_task entity as the composer row, so both places edit one text.
        return attention_empty(cx, memory.generation, translate("Enjoy the present :)"), "",
                               input_box(memory.new_task, cx)
                                   .radius(ui::kRound)
                                   .margin(ui::Edges{0, 16, 0, 0})
                                   .width(360)
                                   .max_width(ui::percent(100)));
    }
    // Each row is made while the window draws, from what stands in the memory then.
    Element list =
        ui::rows(memory.list, [&memory, cx](size_t i) mutable {
            // index means a place in stages() for a head and in memory.tasks for an item. The
            // memory is held by reference and must outlive the list, while cx is a copy.
            const Line line = memory.lines[i];
            if (line.kind == Line::Kind::composer)
                return ui::column().padding(ui::Edges{0, 0, 0, 8}).child(input_box(memory.new_task, cx));
            // The first head gets no gap above it: it is row 1 behind the composer in the open tab
            // and row 0 in history.
            if (line.kind == Line::Kind::head)
                return ui::column()
                    .padding(ui::Edges{0, line.index > 0 && i > 1 ? 10.f : 0.f, 0, 0})
                    .child(stage_header(memory, cx, stages(memory)[line.index]));
            return task_row(memory, cx, memory.tasks[line.index], line.position);
        }).id("attn-tasks-scroll");
    return ui::column().fill_rest().child(toolbar(memory, cx)).child(std::move(list).fill_rest());
}

}  // namespace zelk::app
