/*
 * Draws the chips for a session's options and the model picker with its search, key handling and
 * effort slider. The string in open_menu says which menu is open; clicks and keys change such
 * state in the window and notify, and the next draw reads it. The picker's rows and its key
 * handler take their models from the same filtered list, so a row index means the same model in
 * both. Opening the picker also starts a background look for live models, whose result shows once
 * it is there.
 */
#include "app/chat/option_menus.h"

#include <algorithm>

#include "app/chat/composer_view.h"
#include "app/chat/offered_models.h"
#include "app/chat/popups.h"
#include "app/parts/open_menu.h"
#include "app/state/page.h"
#include "app/state/session_options.h"
#include "background/cli_bridge/cli_bridge.h"
#include "background/providers/model_words.h"
#include "base/contains.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/effort_slider.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Null where the current value isn't among the choices; callers then show the bare value. The
// pointer leads into the option's own list and is good only while that stands unchanged.
const ConfigChoice* choice_of(const ConfigOption& option) {
    auto found = std::ranges::find(option.choices, option.current_value, &ConfigChoice::value);
    return found == option.choices.end() ? nullptr : &*found;
}

// The menu closes first, whoever takes the value. A model goes to the owner that the picker was
// last drawn for, if there is one; otherwise the session's option is set and the composer gets the
// focus back.
void take_choice(MainWindow& window, Cx& cx, const std::string& option, std::string value) {
    const auto& owner = window.memory.of<ComposerMemory>().model_owner;
    window.open_menu.clear();
    if (owner && option == "model") return owner->choose(window, cx, std::move(value));
    window.app.focus_composer = true;
    set_session_option(window.app, option, std::move(value));
}

auto choose(Cx& cx, std::string option, std::string value) {
    return cx.listen([option = std::move(option), value = std::move(value)](MainWindow& window, Cx& now) {
        take_choice(window, now, option, value);
        now.notify();
    });
}

// "openrouter" reads OpenRouter, "my-local_box" My Local Box.
std::string heading(std::string group) {
    constexpr std::string_view kTail = " subscription";
    for (size_t at; (at = group.find(kTail)) != std::string::npos;) group.erase(at, kTail.size());
    // A name with a capital letter is taken as written already, so "Gateway" stays as it is.
    if (lower_letters(group) != group) return group;
    std::ranges::replace(group, '_', '-');
    std::string out;
    for (std::string_view piece : split(group, '-')) {
        if (!out.empty()) out += ' ';
        if (piece == "ai" || piece == "api" || piece == "llm")
            out += upper_letters(piece);
        else if (piece == "openrouter")
            out += "OpenRouter";
        else if (piece == "deepseek")
            out += "DeepSeek";
        else if (piece == "lmstudio")
            out += "LM Studio";
        else if (piece == "apple")
            out += "Apple Intelligence";
        else
            out += capitalized(piece);
    }
    return out;
}

// Modes and levels are words, all else that an engine offers are names.
std::string shown_choice(const ConfigChoice& choice) {
    constexpr Phrase kWords[] = {"Ask"_t, "Auto"_t,   "Default"_t, "Extra"_t,       "High"_t, "Low"_t,
                                 "Max"_t, "Medium"_t, "Minimal"_t, "Full access"_t, "None"_t};
    // A name of several words is looked up as it stands, a single word in the form that
    // effort_name gives it.
    std::string name = choice.name.contains(' ') ? choice.name : ui::effort_name(choice.name);
    const auto known = std::ranges::find(kWords, name, &Phrase::english);
    if (known != std::end(kWords)) return translate(*known);
    // Not one of the known words: the engine's own spelling is shown, not the form used for the
    // search.
    return choice.name;
}

std::string icon_of(const ConfigChoice& choice) {
    // Without a slash the position is npos, and npos + 1 wraps to 0, so both parts are then the
    // whole value. "other/x/y" gives other and x/y.
    const size_t slash = choice.value.find('/');
    return background::maker_icon(choice.value.substr(0, slash), choice.value.substr(slash + 1));
}

// A model that the engine doesn't offer, by its address.
ConfigChoice unlisted(const std::string& value) {
    return {.value = value, .name = value.substr(value.find('/') + 1), .group = {}, .efforts = {}};
}

// What the person's own connections serve, as it was found last.
struct LiveMemory {
    background::LiveModels models;
    std::optional<Deadline> next;  // before that nobody asks again
    ui::Task looking;
};

void look_for_live_models(MainWindow& window, Cx& cx) {
    auto& live = window.memory.of<LiveMemory>();
    if (live.next && !live.next->passed()) return;
    // Set before the look starts, so that closing and opening the menu meanwhile starts no second
    // one. A look that finds nothing also waits out the 60 seconds.
    live.next = Deadline::in(std::chrono::seconds(60));
    live.looking = cx.run([](const Cancel& stop) { return background::find_live_models(stop); },
                          [](MainWindow& in, Cx& now, background::LiveModels found) {
                              // Runs later, so it fetches the memory anew from the window that it
                              // is given.
                              in.memory.of<LiveMemory>().models = std::move(found);
                              now.notify();
                          });
}

// The session's option; where somebody else's model is shown, `own` takes it with that one.
const ConfigOption* model_option(MainWindow& window, std::optional<ConfigOption>& own) {
    const ConfigOption* option = find_option(shown_options(window.app), "model");
    const auto& owner = window.memory.of<ComposerMemory>().model_owner;
    // With no session option there is nothing to copy, so the answer is null even for an owner; an
    // owner without a model gets the session's choice.
    if (!option || !owner || owner->model.empty()) return option;
    // A copy, so that the owner's model can stand in it while the session's option stays as it is.
    // The result then points into own, which the caller must keep as long as it uses the pointer.
    own = *option;
    own->current_value = owner->model;
    return &*own;
}

std::vector<ConfigChoice> matching_models(const MainWindow& window, const ConfigOption& option) {
    const std::string query = lower_letters(trim(window.memory.of<ComposerMemory>().model_search->text()));
    std::vector<ConfigChoice> found = offered_models(option, window.memory.of<LiveMemory>().models);
    // Keeps what has the query in its name or its value, so a provider's id finds its models too.
    // An empty query is contained in every string and drops nothing.
    std::erase_if(found, [&](const ConfigChoice& choice) {
        return !lower_letters(choice.name).contains(query) && !lower_letters(choice.value).contains(query);
    });
    return found;
}

Element model_row(Cx& cx, const ConfigOption& option, const ConfigChoice& choice, bool pointed) {
    const Theme& theme = cx.theme();
    const bool chosen = choice.value == option.current_value;
    // The id begins with mm- because model_key scrolls to the row by that name.
    Element row = ui::menu_row("mm-" + choice.value, background::shown_model_name(choice.name), chosen, theme)
                      .on_click(choose(cx, option.id, choice.value));
    // The row in use keeps its own look even when the keys point at it.
    if (pointed && !chosen) row = std::move(row).fill(theme.tint_faint);
    const std::string icon = icon_of(choice);
    const ui::Colour colour = chosen ? theme.text : theme.text_muted;
    row.children.insert(row.children.begin(),
                        icon.empty() ? ui::row().size(14, 14).rigid() : ui::icon(icon, 14, colour));
    return row;
}

// Of agent programs: Zelk's rules and questions stop at their door.
Element own_tools_hint(const Theme& theme) {
    return ui::row()
        .padding(ui::Edges{10, 0, 10, 6})
        .text_size(11.5f, 16)
        .colour(theme.text_faint)
        .child(ui::text(translate("It works with its own tools. Zelk's rules don't bind them."))
                   .shrink(1)
                   .min_width(0));
}

// The button that names the model, and its effort where there is a choice.
Element model_chip(Cx& cx, const ConfigChoice& shown, const ConfigOption* effort, bool open) {
    const Theme& theme = cx.theme();
    Element chip = ui::row()
                       .id("chip-model")
                       .height(26)
                       .padding(ui::Edges{8, 0, 7, 0})
                       .gap(5)
                       .rigid()
                       .align(ui::Align::center)
                       .radius(ui::kRound)
                       .text_size(12)
                       .colour(open ? theme.text : theme.text_soft)
                       .fill(open ? theme.tint_faint : ui::Colour{})
                       .hover({.fill = theme.tint_faint, .text = theme.text})
                       .cursor(ui::Cursor::hand)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // The same chip closes its menu again, and the focus goes back to the
                           // composer.
                           if (in.open_menu == "model") {
                               in.open_menu.clear();
                               in.app.focus_composer = true;
                           } else {
                               in.open_menu = "model";
                               look_for_live_models(in, now);
                               // An old query would hide models from the new list, and an old row
                               // index could point at another model.
                               in.memory.of<ComposerMemory>().model_search.cell().value.clear();
                               in.memory.of<ComposerMemory>().model_row.reset();
                               if (auto on = now.window())
                                   on->focus(in.memory.of<ComposerMemory>().model_search->focus);
                           }
                           now.notify();
                       }));
    if (const std::string icon = icon_of(shown); !icon.empty()) chip.add(ui::icon(icon, 14, theme.text_soft));
    chip.add(ui::text(background::shown_model_name(shown.name)).ellipsis().max_width(148));
    if (effort) {
        const ConfigChoice* level = choice_of(*effort);
        chip.add(ui::text(level ? shown_choice(*level) : effort->current_value).colour(theme.text_muted));
    }
    chip.add(ui::icon("chevron-down", 12, theme.text_faint));
    return chip;
}

std::vector<Element> model_rows(MainWindow& window, Cx& cx, const ConfigOption& option) {
    const Theme& theme = cx.theme();
    const std::vector<ConfigChoice> found = matching_models(window, option);
    std::vector<Element> rows;
    // A line break stands for no group yet, so the first row gets a heading even where its group
    // is empty; that heading is then the option's name.
    std::string group = "\n";
    for (size_t i = 0; i < found.size(); ++i) {
        const ConfigChoice& choice = found[i];
        if (std::exchange(group, choice.group) != choice.group) {
            rows.push_back(
                ui::menu_section_label(heading(choice.group.empty() ? option.name : choice.group), theme));
            if (background::cli_kind_of(choice.value.substr(0, choice.value.find('/'))))
                rows.push_back(own_tools_hint(theme));
        }
        rows.push_back(model_row(cx, option, choice, window.memory.of<ComposerMemory>().model_row == i));
    }
    // Asks for the list without the query, to tell a search without a match from having no models
    // at all.
    if (rows.empty())
        rows.push_back(ui::row()
                           .padding(10, 8)
                           .text_size(12.5f)
                           .colour(theme.text_faint)
                           .child(ui::text(
                               translate(offered_models(option, window.memory.of<LiveMemory>().models).empty()
                                             ? "No models yet"_t
                                             : "No matching models"_t))));
    return rows;
}

Element connect_more(Cx& cx) {
    const Theme& theme = cx.theme();
    Element more = ui::menu_row("mi-providers", translate("Connect more providers…"), false, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           in.open_menu.clear();
                           show_page(in.app, {Page::Kind::settings, std::string(kProvidersPage)});
                           now.notify();
                       }));
    more.children.insert(more.children.begin(), ui::icon("plug", 14, theme.text_muted));
    return more;
}

Element effort_choice(Cx& cx, const ConfigOption& effort) {
    ui::EffortSlider slider{.id = "model-effort",
                            .caption = translate("Effort"),
                            .current = effort.current_value,
                            .marked = "medium",
                            .width = 236};
    for (const ConfigChoice& level : effort.choices)
        slider.levels.push_back({level.value, shown_choice(level)});
    // The weak handle and the copied id outlast this draw. The menu stays open on a change, so
    // that the slider can be moved on.
    slider.on_change = [self = cx.weak(), id = effort.id](std::string value) {
        self.update([&](MainWindow& in, Cx& now) {
            set_session_option(in.app, id, std::move(value));
            now.notify();
        });
    };
    return ui::column().padding(ui::Edges{9, 8, 9, 8}).child(ui::effort_slider(std::move(slider), cx));
}

}  // namespace

std::optional<Element> option_chip(MainWindow& window, Cx& cx, std::string_view key) {
    const ConfigOption* option = find_option(shown_options(window.app), key);
    if (!option) return std::nullopt;
    const Theme& theme = cx.theme();
    const std::string name(key);
    const ConfigChoice* current = choice_of(*option);
    const bool open = window.open_menu == name;
    Element chip = ui::dropdown_pill("chip-" + name, current ? shown_choice(*current) : option->current_value,
                                     open, theme)
                       .on_click(toggle_menu(cx, name));
    if (!open) return chip;
    std::vector<Element> rows;
    std::string group;
    for (const ConfigChoice& choice : option->choices) {
        // The first group goes without a label, as nothing above needs parting from it.
        if (!choice.group.empty() && choice.group != group && !rows.empty())
            rows.push_back(ui::menu_section_label(choice.group, theme));
        group = choice.group;
        rows.push_back(ui::menu_row("mi-" + name + "-" + choice.value, shown_choice(choice),
                                    choice.value == option->current_value, theme)
                           .on_click(choose(cx, option->id, choice.value)));
    }
    // The menu's lower left corner meets the chip's upper left, 8 higher, so it opens upwards.
    ui::Overlay place{.of = ui::Overlay::top_left, .own = ui::Overlay::bottom_left, .shift = {0, -8}};
    chip.add(ui::menu_popover(name, std::move(rows), theme, window.menu_scroll, close_menu(cx), place));
    return chip;
}

std::optional<Element> model_picker(MainWindow& window, Cx& cx, std::optional<ModelOwner> whose) {
    // Stored before anything else: model_option below reads it, and so do the clicks and keys that
    // come after this draw.
    window.memory.of<ComposerMemory>().model_owner = std::move(whose);
    std::optional<ConfigOption> own;
    const ConfigOption* option = model_option(window, own);
    if (!option) return std::nullopt;
    const Theme& theme = cx.theme();
    const ConfigChoice* current = choice_of(*option);
    const ConfigChoice shown = current ? *current : unlisted(option->current_value);
    const ConfigOption* effort = find_option(shown_options(window.app), "thought_level");
    // The effort is the session's, so it isn't offered for another owner's model.
    if (window.memory.of<ComposerMemory>().model_owner) effort = nullptr;
    // One level is no choice. An empty efforts list says that the model takes none; an unset one
    // says nothing, so the slider stays.
    if (effort && (effort->choices.size() < 2 || (current && current->efforts && current->efforts->empty())))
        effort = nullptr;
    const bool open = window.open_menu == "model";

    Element chip = model_chip(cx, shown, effort, open);
    if (!open) return chip;

    const Room room = room_at(cx, "chip-model");
    // The search field, the link and the slider need their part of the room: with 400 in height
    // the list gets 260 with the slider and 296 without; with 200 and the slider it would get 60
    // and is held at 90.
    const float most = std::min(296.f, room.height - (effort ? 140 : 90));
    Element list = ui::column()
                       .id("model-col")
                       .max_height(std::max(most, 90.f))
                       .gap(1)
                       .scroll_y(window.menu_scroll)
                       .all(model_rows(window, cx, *option));
    Element card = ui::popover_surface(theme).id("pop-model").width(264).on_press_outside(close_menu(cx));
    card.add(ui::row()
                 .padding(ui::Edges{4, 2, 4, 6})
                 .child(ui::text_field_box(
                            ui::text_input(window.memory.of<ComposerMemory>().model_search, cx), theme)
                            .height(32)
                            .fill_rest()));
    card.add(std::move(list));
    card.add(connect_more(cx));
    if (effort) card.add(effort_choice(cx, *effort));
    card = std::move(card).overlay(room.place);
    chip.add(ui::fade_in(std::move(card), "pop-model", 4));
    return chip;
}

bool model_key(MainWindow& window, Cx& cx, std::string_view key) {
    std::optional<ConfigOption> own;
    const ConfigOption* option = model_option(window, own);
    if (!option) return false;
    const std::vector<ConfigChoice> found = matching_models(window, *option);
    std::optional<size_t>& row = window.memory.of<ComposerMemory>().model_row;
    // The list may have shrunk since the row was set, by typing or by a new look.
    if (row && *row >= found.size()) row.reset();
    if (key == "escape") {
        window.open_menu.clear();
        window.app.focus_composer = true;
    } else if (found.empty()) {
        return false;
    } else if (key == "up" || key == "down") {
        const size_t n = found.size();
        // The first arrow key starts at the current model. If that isn't in the list, the start is
        // chosen so that the step below lands on the last row for up (0 + n - 1) and on the first
        // for down (n - 1 + 1 = n, which wraps to 0).
        if (!row) {
            auto now = std::ranges::find(found, option->current_value, &ConfigChoice::value);
            row = now == found.end() ? (key == "up" ? 0 : n - 1) : static_cast<size_t>(now - found.begin());
        }
        // Up adds n - 1 instead of taking 1 away, which would wrap below zero in an unsigned
        // number.
        row = (*row + (key == "up" ? n - 1 : 1)) % n;
        window.menu_scroll.to_element("mm-" + found[*row].value);
    } else if (key == "enter") {
        // Copies, as setting the option may alter what the pointer leads to. Without a marked row
        // the first match counts.
        const std::string id = option->id, value = found[row.value_or(0)].value;
        // Enter right after opening, with no row and no query, just closes the menu and keeps the
        // model.
        const bool meant = row || !trim(window.memory.of<ComposerMemory>().model_search->text()).empty();
        window.open_menu.clear();
        if (meant)
            take_choice(window, cx, id, value);
        else
            window.app.focus_composer = true;
    } else {
        return false;
    }
    cx.notify();
    return true;
}

}  // namespace zelk::app
