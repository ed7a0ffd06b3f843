/*
 * Builds the place where people write to the crew: the input with its buttons, and above it
 * errors, attached files and whatever the caller passes in. Everything is drawn from CrewMemory
 * and the window, and the handlers change that state and ask for a new drawing. The send button
 * and Enter both end in send_from_crew_composer, which decides whether to post, start a relay or
 * stop. The chooser for the project folder is a separate element with its own menu.
 */
#include <algorithm>

#include "app/chat/option_menus.h"
#include "app/crew/crew_chat.h"
#include "app/crew/crew_files.h"
#include "app/crew/crew_page.h"
#include "app/crew/mentions.h"
#include "app/parts/open_menu.h"
#include "app/state/composer.h"
#include "app/state/projects.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Serves both as the button's id and as the value of window.open_menu that means this menu is
// open.
constexpr std::string_view kProjectMenu = "crew-project";

// The answer to the file question comes later, so it reaches the window through a weak handle.
// Files chosen twice are added once.
void attach_to_crew(MainWindow& window, Cx& cx) {
    ui::Application::current().ask_for_files(
        {.several = true, .button = translate("Attach"), .folder = crew_of(window).files.choices.project},
        [self = cx.weak()](std::vector<std::string> paths) {
            self.update([&](MainWindow& in, Cx& now) {
                auto& attached = crew_of(in).attached;
                for (std::string& path : paths)
                    if (!contains(attached, path)) attached.push_back(std::move(path));
                now.notify();
            });
        });
}

// The paths share one line that is cut off when too long, and the cross removes all of them
// together.
Element attachments(const CrewMemory& crew, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .align(ui::Align::center)
        .gap(6)
        .padding(8, 0)
        .text_size(12, 17)
        .colour(theme.text_muted)
        .child(ui::icon("paperclip", 12))
        .child(ui::text(join(crew.attached, ", ")).id("crew-files").ellipsis().fill_rest())
        .child(ui::icon_button("crew-clear-files", "close", 13, theme)
                   .id("crew-clear-files")
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       crew_of(in).attached.clear();
                       now.notify();
                   })));
}

// A square when a click would stop the work, an arrow otherwise. Both call the same function,
// which looks at the state at the time of the click, so the icon itself decides nothing.
Element send_button(Cx& cx, bool stops, bool can) {
    const Theme& theme = cx.theme();
    return ui::round_button(
               "cr-send", 30,
               stops ? ui::row().size(11, 11).radius(3).fill(theme.on_accent) : ui::icon("send", 15),
               stops || can, theme)
        .on_click(cx.listen(send_from_crew_composer));
}

// Names first, while one is being typed; then Enter sends.
Element with_keys(Element area, Cx& cx) {
    // Worked out again at each key press, so it fits the text as it is then. The relay view offers
    // no names.
    auto names = [](MainWindow& in) {
        const CrewMemory& crew = crew_of(in);
        const auto query = crew.relay_view ? std::nullopt : mention_query(crew.input->text());
        return query ? mention_candidates(*query, crew.files.roster) : std::vector<std::string>();
    };
    auto move = [names](bool down) {
        return [names, down](MainWindow& in, Cx& now, ui::ActionEvent& event) {
            const size_t count = names(in).size();
            // Without names to choose from, the arrow keys are left to whoever handles them next.
            if (count == 0) return event.pass_on();
            size_t& at = crew_of(in).mention;
            // Goes round at both ends: with three names, up from 0 gives (0 + 2) % 3 = 2, and down
            // from 2 gives 3 % 3 = 0. The old place is limited first, because it may come from a
            // longer list.
            at = (std::min(at, count - 1) + (down ? 1 : count - 1)) % count;
            now.notify();
        };
    };
    return std::move(area)
        .key_context("Picker")
        .on_action("picker::PickUp", cx.listen(move(false)))
        .on_action("picker::PickDown", cx.listen(move(true)))
        .on_action("picker::PickEnter", cx.listen([names](MainWindow& in, Cx& now, ui::ActionEvent& event) {
            CrewMemory& crew = crew_of(in);
            const auto on = now.window();
            // Enter counts only while the input has the focus; elsewhere in the row, as on a
            // button, it is passed on.
            if (!on || on->focused() != crew.input->focus) return event.pass_on();
            const std::vector<std::string> offered = names(in);
            if (offered.empty()) return send_from_crew_composer(in, now);
            // The list may have become shorter since the place was chosen, so the last name stands
            // in for one beyond it.
            const std::string& name = offered[std::min(crew.mention, offered.size() - 1)];
            crew.input.cell().value.set_text(with_mention(crew.input->text(), name));
            now.notify();
        }))
        .on_key_first(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
            // Escape gives up the reply and goes no further. Without a reply it is left alone and
            // can do its usual work.
            if (event.key != "escape" || crew_of(in).reply_to.empty()) return;
            event.stop();
            forget_reply(in, now);
        }));
}

// Offers up to twelve projects, followed by a row for any other folder.
Element project_menu(MainWindow& window, Cx& cx) {
    constexpr size_t kMostProjects = 12;
    const Theme& theme = cx.theme();
    const std::string& chosen = crew_of(window).files.choices.project;
    std::vector<Element> rows;
    for (const SidebarProject& project : window.app.projects) {
        // Skipped projects don't use up a place, because the limit counts the rows already made.
        if (project.path.empty() || project.gone) continue;
        if (rows.size() == kMostProjects) break;
        rows.push_back(ui::menu_row("crew-pr/" + std::to_string(rows.size()), project.name,
                                    project.path == chosen, theme)
                           .on_click(cx.listen([path = project.path](MainWindow& in, Cx& now) {
                               set_crew_project(in, now, path);
                           })));
    }
    rows.push_back(ui::menu_row("crew-pr-other", translate("Choose folder"), false, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // The menu is closed before the question for a folder opens, as the
                           // answer may take a while or never come.
                           in.open_menu.clear();
                           ui::Application::current().ask_for_files(
                               {.kind = ui::FileQuestion::open_folder, .button = translate("Open")},
                               [self = now.weak()](std::vector<std::string> folders) {
                                   // No folder chosen leaves the project as it was.
                                   if (folders.empty()) return;
                                   self.update([&](MainWindow& then, Cx& later) {
                                       set_crew_project(then, later, folders[0]);
                                   });
                               });
                           now.notify();
                       })));
    return ui::menu_popover(kProjectMenu, std::move(rows), theme, window.menu_scroll, close_menu(cx))
        .width(230);
}

}  // namespace

Element project_chooser(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string& project = crew_of(window).files.choices.project;
    const bool open = window.open_menu == kProjectMenu;
    Element button = ui::row()
                         .id(std::string(kProjectMenu))
                         .height(28)
                         .rigid()
                         .padding(9, 0)
                         .gap(5)
                         .align(ui::Align::center)
                         .radius(ui::kRound)
                         .fill(open ? theme.tint_soft : theme.tint_faint)
                         .hover({.fill = theme.tint_soft, .text = theme.text})
                         .colour(theme.text_soft)
                         .text_size(12.5f, 18)
                         .cursor(ui::Cursor::hand)
                         .on_click(cx.listen([open](MainWindow& in, Cx& now) {
                             // Uses the state from when the button was drawn: a click on the open
                             // one closes it, and opening it replaces any other menu named in
                             // open_menu.
                             in.open_menu = open ? "" : kProjectMenu;
                             now.notify();
                         }))
                         .child(ui::icon("folder", 13))
                         .child(ui::text(project.empty() ? translate("Choose folder")
                                                         : project_display_name(*window.store, project))
                                    .max_width(130)
                                    .ellipsis())
                         .child(ui::icon("chevron-down", 11));
    // The menu is a child of its button and is built only while it is open.
    if (open) button.add(project_menu(window, cx));
    return button;
}

// The elements in above go between the error and the attached files. busy tells that there is work
// to stop, which matters only while nothing is typed or attached.
Element crew_composer(MainWindow& window, Cx& cx, std::vector<Element> above, bool busy) {
    const Theme& theme = cx.theme();
    CrewMemory& crew = crew_of(window);
    const std::string_view text = crew.input->text();
    const bool many_lines = text.contains('\n');
    // Set at each drawing, because the same input serves both the chat and the relay view.
    crew.input.cell().value.options.placeholder =
        crew.relay_view ? "What should the crew get done?"_t : "Message the crew"_t;

    Element column = ui::column().width(ui::percent(100)).max_width(720).padding(28, 0).gap(8);
    if (!crew.error.empty())
        column.add(ui::text(crew.error)
                       .id("crew-error")
                       .padding(ui::Edges{8, 0, 8, 0})
                       .text_size(13, 18)
                       .colour(theme.red));
    for (Element& element : above) column.add(std::move(element));
    if (!crew.attached.empty()) column.add(attachments(crew, cx));
    Element line = ui::row()
                       .id("crew-composer")
                       .radius(28)
                       .padding(10, many_lines ? 14 : 8)
                       .gap(8)
                       .align(many_lines ? ui::Align::end : ui::Align::center)
                       .fill(theme.surface)
                       .border(1, theme.tint_faint);
    line.add(
        ui::icon_button("attach", "plus", 16, theme).id("cr-attach").on_click(cx.listen(attach_to_crew)));
    line.add(ui::row().fill_rest().max_height(200).child(ui::text_input(crew.input, cx)));
    // Left out while something is being edited. The picker starts from the focused teammate's
    // model, or an empty one if nobody is focused or the teammate has none of its own.
    if (!crew.editing) {
        const background::CrewTeammate* focused = crew.teammate(crew.focused);
        if (auto picker = model_picker(
                window, cx, ModelOwner{focused ? focused->model.value_or("") : "", set_crew_model}))
            line.add(*std::move(picker));
    }
    // Follows the cases of send_from_crew_composer. Busy with an empty input, it stops; busy with
    // text, it sends. Files alone are enough in the chat but not in the relay view, where a goal
    // is needed and the button stays off.
    line.add(send_button(cx, busy && text.empty() && crew.attached.empty(),
                         !text.empty() || (!crew.relay_view && !crew.attached.empty())));
    column.add(with_keys(std::move(line), cx));
    // The margin of -28 and the padding of 28 cancel out, so the content keeps its place while the
    // background reaches further. There it fades in from transparent and is solid from 65 per cent
    // on.
    return ui::column()
        .rigid()
        .align(ui::Align::center)
        .margin(ui::Edges{0, -28, 0, 0})
        .padding(ui::Edges{0, 28, 0, 16})
        .gradient({.angle = 180, .from = theme.bg.faded(0), .to = theme.bg, .to_at = 0.65f})
        .child(std::move(column));
}

}  // namespace zelk::app
