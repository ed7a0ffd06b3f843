/*
 * Shows a searchable list over the window, of commands, saved prompts or models, and runs the row
 * that is picked. window.palette holds the mode while the list is open and is empty otherwise; the
 * query, the choice and the scroll lie in PaletteMemory, which the modes share. items_of builds
 * the rows afresh for each drawing and each key, so no list is kept that could fall behind the
 * state. Clicks and the Enter action both end in run_item. connect_palette must have run for
 * typing to bring the choice back to the top.
 */
#include "app/window/palette.h"

#include <algorithm>
#include <utility>

#include "app/chat/dictation.h"
#include "app/parts/commands.h"
#include "app/settings/pages.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/state/saved_prompts.h"
#include "app/state/session_options.h"
#include "app/state/threads.h"
#include "background/providers/model_words.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/input/text_input.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element;

// kMostRows caps what a search gives, while a blank query isn't cut. kRecentTasks caps the tasks
// listed while the query is blank.
constexpr size_t kMostRows = 60, kRecentTasks = 6;
// The list is at most 396 high, which is eleven rows of 36. kTop is the space above the panel, and
// is also taken off when the list is fitted to a small window.
constexpr float kTop = 110, kLongestList = 396;

struct PaletteMemory {
    ui::Entity<ui::TextInput> query = ui::make_text_input({.placeholder = "Type to search"_t});
    size_t chosen = 0;  // beyond the end: the last one
    ui::Scroll scroll;
};

// Walks the projects in their order, and skips the open task and the archived ones before
// counting, so that these don't use up places. Without a search, the seventh that would fit ends
// both loops and six are listed; a search takes them all. The project's name is a keyword, so
// typing it finds its tasks too.
void add_tasks(std::vector<PaletteItem>& items, const App& app, bool searched) {
    size_t count = 0;
    for (const SidebarProject& project : app.projects)
        for (const SidebarThread& thread : project.threads) {
            if (thread.id == app.current_thread_id || app.archived_threads.contains(thread.id)) continue;
            if (!searched && count++ == kRecentTasks) return;
            items.push_back({.label = thread.title,
                             .keywords = project.name,
                             .icon = "message",
                             .run = [id = thread.id](MainWindow& in, Cx&) { select_thread(in.app, id); }});
        }
}

// A blank query gives the offered commands and a few tasks; a search looks through all tasks and
// the settings pages as well. Each page has the translated word for Settings as its keyword, so
// that typing it matches them as their own labels do.
std::vector<PaletteItem> command_items(const MainWindow& window, bool searched) {
    std::vector<PaletteItem> items;
    for (const Command& command : commands())
        if (is_offered(window, command, searched))
            items.push_back({.label = translate(command.label),
                             .keywords = {},
                             .icon = std::string(command.icon),
                             .run = command.run});
    add_tasks(items, window.app, searched);
    if (searched)
        for (const SettingsPage& page : settings_pages())
            items.push_back({.label = translate(page.label),
                             .keywords = translate("Settings"),
                             .icon = "settings",
                             .run = [word = page.word](MainWindow& in, Cx&) {
                                 show_page(in.app, {Page::Kind::settings, std::string(word)});
                             }});
    return items;
}

// Picking a prompt adds it to the text in the message box. The item's prompt field is filled as
// well, which is what makes row_of draw the button that deletes it.
std::vector<PaletteItem> prompt_items(const MainWindow& window) {
    std::vector<PaletteItem> items;
    for (const std::string& prompt : saved_prompts(*window.store))
        items.push_back({.label = prompt_preview(prompt),
                         .keywords = {},
                         .icon = "chat",
                         .run = [prompt](MainWindow& in, Cx&) { append_composer_text(in.app, prompt); },
                         .prompt = prompt});
    return items;
}

// The model in use is left out, since the list is for trying again with another. Without a "model"
// option the list stays empty, and the palette shows a hint in its place.
std::vector<PaletteItem> model_items(const App& app) {
    std::vector<PaletteItem> items;
    const ConfigOption* models = find_option(shown_options(app), "model");
    if (!models) return items;
    for (const ConfigChoice& choice : models->choices)
        if (choice.value != models->current_value)
            items.push_back(
                {.label = background::shown_model_name(choice.name),
                 .keywords = choice.group,
                 .icon = "retry",
                 .run = [value = choice.value](MainWindow& in, Cx&) { retry_with_model(in.app, value); }});
    return items;
}

std::vector<PaletteItem> items_of(const MainWindow& window, PaletteMode mode) {
    // Trimmed here, so a query of spaces counts as none, both for what is gathered and for how it
    // is matched.
    const std::string_view query = trim(window.memory.of<PaletteMemory>().query->text());
    switch (mode) {
        case PaletteMode::commands: return matching(command_items(window, !query.empty()), query);
        case PaletteMode::models: return matching(model_items(window.app), query);
        case PaletteMode::prompts: break;
    }
    auto items = matching(prompt_items(window), query);
    const std::string_view written = trim(window.app.composer.text);
    // This row is added after the matching, so it stands last and is never ranked. It appears
    // while nothing is searched for, and if the message is neither blank nor already among the
    // saved prompts.
    if (query.empty() && !written.empty() && !contains(saved_prompts(*window.store), written))
        items.push_back({.label = translate("Save the message you're writing"),
                         .keywords = {},
                         .icon = "plus",
                         .run = [](MainWindow& in, Cx&) { save_written_prompt(in.app); }});
    return items;
}

Phrase title_of(PaletteMode mode) {
    switch (mode) {
        case PaletteMode::commands: return {};
        case PaletteMode::prompts: return "Saved prompts"_t;
        case PaletteMode::models: return "Try again with another model"_t;
    }
    return {};
}

// A search, or the list of commands, can just come up without matches. The other two lists can be
// empty from the start, and then the text says how to fill them.
Phrase empty_text(PaletteMode mode, bool searched) {
    if (searched || mode == PaletteMode::commands) return "No matches"_t;
    return mode == PaletteMode::prompts
               ? "No saved prompts yet. Write a message, then open this list to save it."_t
               : "No other models are connected. Add one in Settings, under Providers."_t;
}

// The function is copied first, so that it can run even if closing does away with the item.
// Closing comes before running, because a command such as "Saved prompts" opens the palette anew
// in another mode, and closing afterwards would shut that list at once.
void run_item(MainWindow& window, Cx& cx, const PaletteItem& item) {
    const auto run = item.run;
    close_palette(window);
    run(window, cx);
    cx.notify();
}

void act_on_key(MainWindow& window, Cx& cx, std::string_view action) {
    auto& memory = window.memory.of<PaletteMemory>();
    if (!window.palette) return;
    // The rows are gathered as they are for drawing, so an index means the same row that is seen
    // highlighted. An empty list has to end here, since size() - 1 and the remainder below need at
    // least one row.
    const std::vector<PaletteItem> items = items_of(window, *window.palette);
    if (items.empty()) return;
    const size_t chosen = std::min(memory.chosen, items.size() - 1);
    if (action == "picker::PickEnter") return run_item(window, cx, items[chosen]);
    // Wraps at both ends. Of 5 rows with 0 chosen, up gives (0 + 4) % 5 = 4; from 4, down gives (4
    // + 1) % 5 = 0. Adding size() - 1 in place of taking 1 away keeps the unsigned index from
    // going below zero.
    memory.chosen = (chosen + (action == "picker::PickUp" ? items.size() - 1 : 1)) % items.size();
    // This has to name the row as row_of does with its id, or the choice could move out of sight.
    memory.scroll.to_element("pal/" + std::to_string(memory.chosen));
    cx.notify();
}

// The click handlers hold copies of the item and the prompt, as the list they come from is gone
// once the frame is built.
Element row_of(Cx& cx, const PaletteItem& item, size_t i, bool chosen) {
    const ui::Theme& theme = cx.theme();
    const std::string group = "pal-" + std::to_string(i);
    Element row = ui::row()
                      .id("pal", i)
                      .group(group)
                      .height(36)
                      .rigid()
                      .padding(12, 0)
                      .gap(10)
                      .align(ui::Align::center)
                      .radius(10)
                      .fill(chosen ? theme.tint_soft : ui::Colour{})
                      .hover({.fill = chosen ? theme.tint_soft : theme.tint_faint})
                      .cursor(ui::Cursor::hand)
                      .colour(chosen ? theme.text : theme.text_soft)
                      .on_click(cx.listen([item](MainWindow& in, Cx& now) { run_item(in, now, item); }))
                      .child(ui::icon(item.icon, 15, theme.text_muted))
                      .child(ui::text(item.label).ellipsis().text_size(13.5f).fill_rest());
    if (!item.keywords.empty())
        row.add(ui::text(item.keywords)
                    .ellipsis()
                    .text_size(12)
                    .colour(theme.text_faint)
                    .max_width(ui::percent(40)));
    if (item.prompt.empty()) return row;
    Element remove =
        ui::icon_button("prompt-del/" + std::to_string(i), "trash", 13, theme)
            .tooltip(translate("Delete"))
            .once()
            .on_click(cx.listen([prompt = item.prompt](MainWindow& in, Cx& now, ui::PointerEvent& event) {
                // Without this the click would go on to the row, and put the prompt into the
                // message as well as delete it.
                event.stop();
                remove_prompt(in.app, prompt);
                now.notify();
            }));
    // The button shows on the chosen row and, through the group, on the one under the pointer.
    remove.look.visible = chosen;
    return std::move(row).child(std::move(remove).group_hover(group, {.visible = true}));
}

}  // namespace

// Drops each item that lacks one of the words, in label and keywords taken together, then ranks
// the rest by the query as a whole. For the label "New task", the query "new" ranks 0, "task"
// ranks 1 and "ask" ranks 2. "task new" passes too, as both words are there, but ranks 2, since
// they don't stand in that order. Upper and lower case count as the same.
std::vector<PaletteItem> matching(std::vector<PaletteItem> items, std::string_view query) {
    const std::string wanted = lower_letters(trim(query));
    if (wanted.empty()) return items;
    // The words are views into wanted, which must live as long as they do.
    const std::vector<std::string_view> words = split(wanted, ' ');
    // 0: it begins like that; 1: one of its words does; 2: it holds them somewhere.
    std::vector<std::pair<int, size_t>> found;
    for (size_t i = 0; i < items.size(); ++i) {
        const std::string text = lower_letters(items[i].label + " " + items[i].keywords);
        if (!std::ranges::all_of(words, [&](std::string_view word) { return text.contains(word); })) continue;
        found.emplace_back(text.starts_with(wanted) ? 0 : text.contains(" " + wanted) ? 1 : 2, i);
    }
    // Pairs sort by rank and then by index, so equals keep the order they came in. Sorting comes
    // before the cut, so what falls away beyond 60 is the worst. Each index occurs once, which
    // lets the items be moved out below.
    std::ranges::sort(found);
    std::vector<PaletteItem> best;
    for (size_t i = 0; i < std::min(found.size(), kMostRows); ++i)
        best.push_back(std::move(items[found[i].second]));
    return best;
}

// The same mode again closes the palette; another mode switches it in place, with a blank query
// and the first row chosen. While dictation has the keys, it neither opens nor switches. An open
// menu, the shortcuts, the notice and a pending wish to focus the composer are all put away.
void toggle_palette(MainWindow& window, Cx& cx, PaletteMode mode) {
    cx.notify();
    if (window.palette == mode) return close_palette(window);
    if (dictates(window)) return;  // its keys are taken
    window.open_menu.clear();
    window.shortcuts_open = window.app.focus_composer = false;
    window.app.toast.clear();
    const bool is_open = std::exchange(window.palette, mode).has_value();
    auto& memory = window.memory.of<PaletteMemory>();
    memory.chosen = 0;
    memory.scroll = {};
    memory.query.cell().value.clear();
    const ui::Focus before = take_focus(memory.query->focus);
    // Kept just when the palette was closed before. On a switch of mode the focus was already in
    // the query, and storing that would lose the place to go back to.
    if (!is_open) window.before_palette = before;
}

void connect_palette(MainWindow& window, Cx& cx) {
    window.subscriptions.push_back(cx.subscribe<ui::TextChanged>(
        window.memory.of<PaletteMemory>().query, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            // Other text means other rows, so the old index would point at something else. The
            // first row, which is the best match, is chosen in its place.
            auto& memory = in.memory.of<PaletteMemory>();
            memory.chosen = 0;
            memory.scroll = {};
            now.notify();
        }));
}

std::optional<Element> palette(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<PaletteMemory>();
    if (!window.palette) return std::nullopt;
    const ui::Theme& theme = cx.theme();
    const std::vector<PaletteItem> items = items_of(window, *window.palette);

    // The panel stops a press from going on to the scrim around it, whose own handler closes the
    // palette.
    Element panel = ui::column()
                        .id("palette")
                        .key_context("Picker")
                        .width(600)
                        .max_width(ui::percent(100))
                        .padding(6)
                        .radius(20)
                        .fill(theme.surface_high)
                        .border(1, theme.tint_soft)
                        .shadow({.y = 16, .blur = 48, .colour = ui::kBlack.faded(theme.dark ? 0.5f : 0.18f)})
                        .on_press([](ui::PointerEvent& event) { event.stop(); });
    for (const char* action : {"picker::PickUp", "picker::PickDown", "picker::PickEnter"})
        panel = std::move(panel).on_action(
            action, cx.listen([action](MainWindow& in, Cx& now) { act_on_key(in, now, action); }));
    // Escape is caught here before the text field gets it; other keys pass on untouched.
    panel = std::move(panel).on_key_first(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
        if (event.key != "escape") return;
        close_palette(in);
        event.stop();
        now.notify();
    }));
    if (const Phrase title = title_of(*window.palette); !title.empty())
        panel.add(ui::text(translate(title))
                      .text_size(12.5f)
                      .weight(ui::Weight::medium)
                      .colour(theme.text_muted)
                      .padding(ui::Edges{10, 6, 10, 0}));
    panel.add(ui::row()
                  .height(44)
                  .rigid()
                  .padding(10, 0)
                  .gap(10)
                  .align(ui::Align::center)
                  .child(ui::icon("search", 15, theme.text_muted))
                  .child(ui::text_input(memory.query, cx)));
    if (items.empty()) {
        const bool searched = !memory.query->text().empty();
        panel.add(ui::text(translate(empty_text(*window.palette, searched)))
                      .text_size(13, 19)
                      .colour(theme.text_muted)
                      .padding(ui::Edges{10, 4, 10, 14}));
    } else {
        // The whole of it shows in a small window, too.
        const float room = cx.window() ? cx.window()->height() - kTop - 100 : kLongestList;
        // At a window height of 540, the least that open_main_window allows, the room is 540 - 110
        // - 100 = 330, and the list scrolls within that. From 606 up, the limit of 396 holds, as
        // it does where there is no window to ask.
        Element list =
            ui::column().id("palette-list").max_height(std::min(kLongestList, room)).scroll_y(memory.scroll);
        // Clamped in the same way as in act_on_key, so that Enter runs the row shown as chosen,
        // even after a deleted prompt has made the list shorter.
        const size_t chosen = std::min(memory.chosen, items.size() - 1);
        for (size_t i = 0; i < items.size(); ++i) list.add(row_of(cx, items[i], i, i == chosen));
        panel.add(std::move(list));
    }
    return ui::row()
        .id("palette-scrim")
        .absolute(0, 0, 0, 0)
        .justify(ui::Justify::center)
        .align(ui::Align::start)
        .padding(ui::Edges{20, kTop, 20, 20})
        .fill(theme.bg.faded(0.5f))
        .on_press(cx.listen([](MainWindow& in, Cx& now, ui::PointerEvent& event) {
            close_palette(in);
            event.stop();
            now.notify();
        }))
        .child(ui::fade_in(std::move(panel), "palette-in", -6));
}

}  // namespace zelk::app
