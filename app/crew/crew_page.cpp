/*
 * Draws the crew's page, its list in the sidebar and its row in the navigation from CrewMemory,
 * and turns clicks and keys into calls that change that memory. connect_crew ties the message
 * field to the window, and open_crew_page starts the readings that fill the memory. After that
 * crew_page builds the page anew from what is there, with either the chat or the relays and the
 * editor beside them. Ways out of the editor close it first, since that is when typed text is
 * saved.
 */
#include "app/crew/crew_page.h"

#include <algorithm>

#include "app/characters/character_pack.h"
#include "app/characters/film.h"
#include "app/characters/sprite.h"
#include "app/crew/crew_chat.h"
#include "app/crew/crew_files.h"
#include "app/crew/relay_run.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/state/projects.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Where the crew works from the start: in the task's project, else where it did last.
void choose_project(MainWindow& window) {
    // Settled once in a window, so that a later reload or visit doesn't undo what the person
    // chose. It has to run after the files are read, because it weighs the project that they name.
    CrewMemory& crew = crew_of(window);
    if (std::exchange(crew.knows_project, true)) return;
    std::string& project = crew.files.choices.project;
    const std::string folder = current_folder(window.app);
    // The task's folder wins if it exists and isn't the home folder; slashes at its end are cut
    // off before comparing. Otherwise the last project stays, unless its folder is gone: then
    // there is none.
    if (!folder.empty() && without_trailing_slashes(folder) != home_folder() && is_folder(folder))
        project = folder;
    else if (!is_folder(project))
        project.clear();
}

Element crew_row(std::string_view id, std::string_view icon, Phrase label, bool active, const Theme& theme) {
    Element row = nav_row(id, icon, label, theme);
    return active ? std::move(row).fill(theme.tint_soft).colour(theme.text) : std::move(row);
}

// The click holds a copy of the relay's id, because the list of summaries may be read again while
// the row is on the page. The chosen row has a steady fill in place of the one on hover.
Element relay_row(Cx& cx, const background::RelaySummary& relay, size_t i, bool chosen) {
    const Theme& theme = cx.theme();
    Element row =
        ui::column()
            .id("crew-past", i)
            .rigid()
            .padding(8, 6)
            .radius(9)
            .cursor(ui::Cursor::hand)
            .on_click(cx.listen([id = relay.id](MainWindow& in, Cx& now) { open_relay(in, now, id); }))
            .child(ui::text(relay.title)
                       .text_size(13, 19)
                       .colour(chosen ? theme.text : theme.text_soft)
                       .ellipsis())
            .child(ui::text(relay.label + "  " + relative_age(relay.created_ms))
                       .text_size(11.5f, 16)
                       .colour(theme.text_faint));
    return chosen ? std::move(row).fill(theme.tint_soft) : std::move(row).hover({.fill = theme.tint_faint});
}

}  // namespace

ui::Colour role_colour(background::RoleKind kind) { return ui::rgb(background::role_of(kind).accent); }

std::string first_letter(std::string_view name) { return upper_letters(first_characters(name, 1)); }

// Only the look of a link: whoever uses it adds the click. Aligned to the start, it is as wide as
// its text and doesn't stretch across a column.
Element crew_link(std::string id, std::string label, const Theme& theme) {
    return ui::text(std::move(label))
        .id(std::move(id))
        .rigid()
        .align_self(ui::Align::start)
        .padding(0, 3)
        .text_size(12.5f, 18)
        .weight(ui::Weight::medium)
        .colour(theme.text_muted)
        .hover({.text = theme.text})
        .cursor(ui::Cursor::hand);
}

// A picture is made the first time its name is asked for and then kept in the crew's memory. As
// its pixels don't depend on `size`, one picture serves small and large portraits.
Element portrait(CrewMemory& crew, const std::string& character, float size) {
    constexpr int kPixels = 240;  // of the largest, on a fine screen
    auto [kept, is_new] = crew.portraits.try_emplace(character);
    if (is_new) kept->second = character_picture(character, kPixels);
    return ui::row().size(size, size).rigid().child(ui::picture(kept->second).size(size, size));
}

// Shows a character if the "crew_pets" flag is on and a fitting one exists, and a coloured circle
// with the teammate's first letter if not.
Element teammate_figure(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate, FigurePose pose,
                        std::string id, float size) {
    CrewMemory& crew = crew_of(window);
    const background::Role& role = background::role_of(role_kind(teammate));
    if (window.store->flag("crew_pets")) {
        const std::string look = look_of(crew, teammate);
        // From the best fit to the plainest: a working "scout" tries "scout-work", then
        // "scout-idle", then the idle figure of the teammate's role. Names without a character are
        // skipped.
        for (const std::string& name : {look + (pose == FigurePose::working ? "-work" : "-idle"),
                                        look + "-idle", std::string(role.word) + "-idle"}) {
            if (!has_character(name)) continue;
            // This replaces the id that the caller gave, so it is the same for all idle figures
            // with that name.
            if (pose == FigurePose::idle) id = "crew-" + name;  // those who look the same move as one
            if (pose != FigurePose::portrait)
                return sprite({.id = std::move(id), .name = name, .then = {}, .size = size}, cx);
            return portrait(crew, name, size);
        }
    }
    // The circle takes 0.8 of the size and the letter 0.4: at 40 that is a circle of 32 with a
    // letter of 16, centred in a box of the full size, so the layout is the same as with a
    // character.
    return ui::row()
        .size(size, size)
        .rigid()
        .centred()
        .child(
            ui::row()
                .size(0.8f * size, 0.8f * size)
                .centred()
                .radius(ui::kRound)
                .fill(role_colour(role.kind))
                .colour(ui::kWhite)
                .child(
                    ui::text(first_letter(teammate.name)).text_size(0.4f * size).weight(ui::Weight::bold)));
}

// Fills the message field with the draft that was kept, and follows what is typed or pasted there.
// The subscriptions are stored in the window, so they last as long as it keeps them.
void connect_crew(MainWindow& window, Cx& cx) {
    constexpr const char* kDraft = "crew";  // beside those of folders
    const auto& input = crew_of(window).input;
    input.cell().value.set_text(window.store->draft(kDraft));
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(input, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            in.store->save_draft(kDraft, std::string(crew_of(in).input->text()));
            // The choice in the list of names belonged to the text before, so it goes back to the
            // first.
            crew_of(in).mention = 0;
            // Who would answer is picked from the typed text, so it is worked out again after a
            // change.
            refresh_focused_teammate(in);
            now.notify();
        }));
    window.subscriptions.push_back(
        cx.subscribe<ui::ImagePasted>(input, [](MainWindow& in, Cx& now, const ui::ImagePasted& image) {
            crew_of(in).attached.push_back(image.path);
            now.notify();
        }));
    begin_crew_ticks(window, cx);
}

void open_crew_page(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    window.open_menu.clear();
    // Before the reload below, so that the save of what was typed is queued ahead of the reading.
    close_teammate_editor(window, cx);
    crew.error.clear();
    window.memory.of<SidebarMemory>().panel.open(true);
    show_page(window.app, {Page::Kind::crew, {}});
    // choose_project waits for the files: run any earlier, its choice would be replaced by the
    // first reading.
    reload_crew(window, cx, [](MainWindow& in, Cx&) { choose_project(in); });
    open_crew_chat(window, cx);
    read_relay_list(window, cx);
}

// Room is what the sidebar and the title bar leave: a screen 900 high gives 848. The sidebar
// counts by the share that its panel has now. Without a screen, 800 by 600 stands in.
Element crew_page(MainWindow& window, Cx& cx) {
    constexpr float kTitleBar = 52;
    const auto screen = cx.window();
    const float sidebar = kSidebarWidth * window.memory.of<SidebarMemory>().panel.share(cx);
    const CrewRoom room{screen ? screen->width() - sidebar : 800,
                        screen ? screen->height() - kTitleBar : 600};
    CrewMemory& crew = crew_of(window);
    // The wish is taken back only when there is a screen to fulfil it, thanks to the order of the
    // two conditions. Without one it waits for a later drawing.
    if (screen && std::exchange(window.app.focus_composer, false)) screen->focus(crew.input->focus);
    // After the message field, so that the name gets the keyboard if both are wished for.
    if (screen && std::exchange(crew.wants_name, false)) screen->focus(crew.name->focus);
    Element page =
        ui::row()
            .id("crew-page")
            .fill_rest()
            .on_key(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
                // Escape is used up only while an editor is open; otherwise it goes on to whoever
                // else listens. After closing, the next drawing gives the keyboard back to the
                // message field.
                if (event.key != "escape" || !crew_of(in).editing) return;
                close_teammate_editor(in, now);
                in.app.focus_composer = true;
                event.stop();
            }))
            .child(crew.relay_view ? relay_view(window, cx, room) : crew_chat_view(window, cx, room));
    // Looked up again at each drawing: if a reload took the teammate out of the roster, no editor
    // is drawn.
    const background::CrewTeammate* edited = crew.editing ? crew.teammate(crew.focused) : nullptr;
    if (edited) page.add(teammate_editor(window, cx, *edited));
    return page;
}

Element crew_home_button(Cx& cx) {
    return ui::icon_button("crew-home", "home", 18.5f, cx.theme())
        .id("crew-home")
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            // Closing first saves what was typed before the page changes.
            close_teammate_editor(in, now);
            show_task_again(in.app);
            now.notify();
        }));
}

// Adds a badge with the number of unread messages, or gives the plain row when there are none.
Element crew_nav_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    Element row = nav_row("crew", "crew", "Crew"_t, theme);
    const auto& messages = crew.conversation.messages;
    size_t unread = 0;
    // Goes back from the newest message and stops at the first that was seen, so it relies on
    // messages standing in order of time. With times 10, 20, 30 and 15 as seen, it looks at 30 and
    // 20. Of these, the ones with `first` set count.
    for (size_t i = messages.size(); i-- > 0 && messages[i].ts_ms > crew.files.choices.seen_ms;)
        unread += messages[i].first ? 1 : 0;
    if (unread == 0) return row;
    // The empty row takes up the free space and so pushes the badge to the far end.
    return std::move(row)
        .child(ui::row().fill_rest())
        .child(ui::row()
                   .id("crew-unread")
                   .rigid()
                   .height(17)
                   .min_width(17)
                   .padding(5, 0)
                   .centred()
                   .radius(ui::kRound)
                   .fill(theme.accent)
                   .colour(theme.on_accent)
                   .child(ui::text(std::to_string(unread)).text_size(11, 16).weight(ui::Weight::semibold)));
}

Element crew_list(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    // Null in the chat, even while a relay runs, so no relay is marked as chosen there.
    const background::CrewRelay* shown = crew.relay_view ? crew.shown_relay() : nullptr;
    Element top = ui::column().rigid().gap(1).padding(8, 0);
    top.add(crew_row("crew-chat", "chat", "Crew chat"_t, !crew.relay_view, theme)
                .on_click(cx.listen([](MainWindow& in, Cx& now) {
                    close_teammate_editor(in, now);
                    open_crew_chat(in, now);
                })));
    // Lit in the relay view when no relay is shown, which is when a new one can be set up.
    top.add(crew_row("crew-new", "compose", "New relay"_t, crew.relay_view && !shown, theme)
                .on_click(cx.listen([](MainWindow& in, Cx& now) {
                    close_teammate_editor(in, now);
                    show_relay_view(in, now);
                })));
    // Needs no closing of its own, as add_new_teammate does that first.
    top.add(nav_row("crew-add", "plus", "New teammate"_t, theme).on_click(cx.listen(add_new_teammate)));
    Element list =
        ui::column().id("crew-past").fill_rest().padding(ui::Edges{8, 0, 8, 16}).scroll_y(crew.past);
    // Relays are matched by id, since the shown one is a full relay and the rows are just
    // summaries.
    for (size_t i = 0; i < crew.relays.size(); ++i)
        list.add(relay_row(cx, crew.relays[i], i, shown && shown->id == crew.relays[i].id));
    return ui::column()
        .fill_rest()
        .child(std::move(top))
        .child(ui::text(translate("Relays"))
                   .rigid()
                   .padding(ui::Edges{16, 18, 16, 6})
                   .text_size(12, 17)
                   .weight(ui::Weight::medium)
                   .colour(theme.text_faint))
        .child(std::move(list));
}

}  // namespace zelk::app
