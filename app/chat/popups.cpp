/*
 * Draws the list of completions that hangs at the composer and handles the keys that move through
 * it. Drawing and keys each ask completions() for the entries anew and share ComposerMemory: the
 * chosen index, the part of the skills that is shown and the scroll position. Because the entries
 * can change between two calls, the chosen index is brought into range wherever it is used. A
 * click and Enter both end in complete(), and room_at decides whether the popup opens over or
 * under its element.
 */
#include "app/chat/popups.h"

#include <algorithm>

#include "app/chat/composer_view.h"
#include "app/chat/option_menus.h"
#include "app/state/composer.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The id of an entry's row. popup_key scrolls to the chosen row by this name, so what row_of draws
// and what is looked for there must both come from here.
std::string row_name(const Completion& entry) {
    switch (entry.kind) {
        case Completion::file:
        case Completion::server: return "mention/" + entry.name;
        case Completion::skill: return "dollar/" + entry.name;
        case Completion::of_engine: return "slash-engine/" + entry.name;
        case Completion::built_in: break;
    }
    return "slash/" + entry.name;
}

Element badge(std::string words, const Theme& theme) {
    return ui::row()
        .padding(6, 1)
        .rigid()
        .radius(5)
        .fill(theme.tint_faint)
        .child(ui::text(std::move(words)).text_size(10.5f, 14).colour(theme.text_faint));
}

Element row_of(const Completion& entry, Composer::List list, bool chosen, const Theme& theme) {
    Element row = ui::row()
                      .id(row_name(entry))
                      .height(32)
                      .rigid()
                      .padding(10, 0)
                      .gap(9)
                      .align(ui::Align::center)
                      .radius(8)
                      .cursor(ui::Cursor::hand)
                      .fill(chosen ? theme.tint_soft : ui::Colour{})
                      .hover({.fill = chosen ? theme.tint_soft : theme.tint_faint});
    auto name = [](std::string words) { return ui::text(std::move(words)).text_size(12.5f).rigid(); };
    auto about = [&](std::string words) {
        return ui::text(std::move(words)).ellipsis().fill_rest().text_size(12).colour(theme.text_muted);
    };
    const bool is_server = entry.kind == Completion::server;
    if (list == Composer::List::commands)
        return std::move(row)
            .child(name("/" + entry.name).weight(ui::Weight::medium))
            .when(entry.beta, [&] { return badge("Beta", theme); })
            .child(about(entry.description));
    if (list == Composer::List::skills)
        return std::move(row)
            .child(ui::icon(is_server ? "plug" : "skill", 13.5f, chosen ? theme.accent : theme.text_muted))
            .child(ui::text("$" + entry.name).ellipsis().text_size(12.5f).rigid().max_width(155))
            .child(about(entry.description))
            .child(badge(is_server ? "MCP" : "Skill", theme));
    std::string_view path = entry.name;
    const bool folder = path.ends_with('/');
    while (path.ends_with('/')) path.remove_suffix(1);
    // Splits a path into its last part and the folder before it: "src/app/" loses its slash, last
    // is 4, and the row shows "app" with "src/" beside it. Without a slash rfind gives npos, which
    // plus one is 0, so the whole name shows. A server's name is not split.
    const size_t last = is_server ? 0 : path.rfind('/') + 1;
    return std::move(row)
        .child(ui::icon(is_server ? "plug"
                        : folder  ? "folder"
                                  : "file",
                        13, theme.text_muted))
        .child(ui::text(printable(path.substr(last))).ellipsis().text_size(12.5f))
        .child(about(printable(path.substr(0, last))).shrink(4));
}

// popup_key uses the value of the current SkillPart as an index into this table, so the order here
// must follow that of the enum.
constexpr std::pair<Phrase, SkillPart> kParts[] = {
    {"All"_t, SkillPart::all}, {"Skills"_t, SkillPart::skills}, {Phrase("MCP"), SkillPart::servers}};

// The choice goes back to the first row, as the old index belonged to another list.
void show_part(MainWindow& window, Cx& cx, SkillPart part) {
    window.memory.of<ComposerMemory>().skill_part = part;
    window.memory.of<ComposerMemory>().chosen = 0;
    cx.notify();
}

Element part_tabs(const MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element tabs = ui::row().gap(2).padding(ui::Edges{4, 2, 4, 6});
    for (const auto& [label, part] : kParts) {
        const bool now = window.memory.of<ComposerMemory>().skill_part == part;
        tabs.add(ui::row()
                     .id("dollar-cat", static_cast<size_t>(part))
                     .height(24)
                     .padding(9, 0)
                     .align(ui::Align::center)
                     .radius(7)
                     .text_size(12)
                     .cursor(ui::Cursor::hand)
                     .weight(now ? ui::Weight::medium : ui::Weight::normal)
                     .colour(now ? theme.text : theme.text_muted)
                     .fill(now ? theme.tint_soft : ui::Colour{})
                     .hover({.fill = now ? theme.tint_soft : theme.tint_faint, .text = theme.text})
                     .on_click(cx.listen(
                         [shown = part](MainWindow& in, Cx& cx_now) { show_part(in, cx_now, shown); }))
                     .child(ui::text(translate(label))));
    }
    return tabs;
}

}  // namespace

// Nothing is shown without entries, except for skills: there the tabs must stay within reach when
// the part that is open has no match.
std::optional<Element> composer_popup(MainWindow& window, Cx& cx) {
    const Composer::List what = window.app.composer.list;
    const std::vector<Completion> found = completions(window, cx);
    const bool has_parts = what == Composer::List::skills, is_mention = what == Composer::List::files;
    if (found.empty() && !has_parts) return std::nullopt;
    const Theme& theme = cx.theme();
    const std::string name = has_parts ? "dollar" : is_mention ? "mention" : "slash";
    // The remembered index may lie past the end of a list that has become shorter; then the last
    // row is marked.
    const size_t chosen =
        found.empty() ? 0 : std::min(window.memory.of<ComposerMemory>().chosen, found.size() - 1);
    const Room room = room_at(cx, "composer");
    // The list gets less than its usual height where the window leaves little room, and the skills
    // give up more because of their tabs: with 200 of room they get at most 116, the other lists
    // 150.
    Element list = ui::column()
                       .id(name + "-list")
                       .max_height(std::min(has_parts ? 260.f : 280.f, room.height - (has_parts ? 84 : 50)))
                       .scroll_y(window.memory.of<ComposerMemory>().list_scroll);
    // Each listener holds its own copy of the entry, since found is gone when this call returns.
    for (size_t i = 0; i < found.size(); ++i)
        list.add(row_of(found[i], what, i == chosen, theme)
                     .on_click(cx.listen(
                         [entry = found[i]](MainWindow& in, Cx& now) { complete(in, now, entry); })));
    if (found.empty())
        list.add(ui::text(translate("No matching skills or MCP servers"))
                     .text_size(12.5f, 18)
                     .colour(theme.text_muted)
                     .padding(10, 8));
    Element popup = ui::popover_surface(theme).id(name).width(is_mention ? 440 : 460);
    if (has_parts) popup.add(part_tabs(window, cx));
    popup.add(std::move(list));
    std::string keys = "↑↓ " + translate("Select");
    if (has_parts) keys += "   ←→ " + translate("Categories");
    keys += "   Enter / Tab " + translate("Add") + "   Esc " + translate("Close");
    popup.add(ui::row()
                  .margin(ui::Edges{0, 4, 0, 0})
                  .padding(ui::Edges{10, 6, 10, 2})
                  .text_size(11)
                  .colour(theme.text_faint)
                  .child(ui::text(std::move(keys))));
    return ui::fade_in(std::move(popup).overlay(room.place), name + "-in", 8);
}

Room room_at(const Cx& cx, std::string_view id) {
    constexpr float kGap = 8;
    const auto on = cx.window();
    const ui::Box box = on ? on->box_of(id).value_or(ui::Box{}) : ui::Box{};
    // The gap counts twice, once between element and popup and once towards the edge of the
    // window. In a window 800 high, an element at 600 that is 100 high has 584 above it and 84
    // below, so the popup opens above.
    const float above = box.y - 2 * kGap, below = on ? on->height() - box.y - box.height - 2 * kGap : 0;
    // Equal room goes to the place above.
    if (below > above) return {{.shift = {0, kGap}}, below};
    return {{.of = ui::Overlay::top_left, .own = ui::Overlay::bottom_left, .shift = {0, -kGap}}, above};
}

// An open menu of models comes first and gets every key; the list of the composer is asked only
// without it.
bool popup_key(MainWindow& window, Cx& cx, std::string_view key) {
    if (window.open_menu == "model") return model_key(window, cx, key);
    ComposerMemory& memory = window.memory.of<ComposerMemory>();
    const bool has_parts = window.app.composer.list == Composer::List::skills;
    const std::vector<Completion> found = completions(window, cx);
    if (has_parts && (key == "left" || key == "right")) {
        const size_t parts = std::size(kParts), now = static_cast<size_t>(memory.skill_part);
        // Goes round at both ends. With three parts, left from 0 gives (0 + 2) % 3 = 2, and right
        // from 2 gives 0.
        show_part(window, cx, kParts[(now + (key == "left" ? parts - 1 : 1)) % parts].second);
        return true;
    }
    // Without entries the key is left to the caller, except that escape still closes the skills.
    // Past this line found is empty only for escape, so the other branches may index it and divide
    // by its size.
    if (found.empty() && !(has_parts && key == "escape")) return false;
    size_t& chosen = memory.chosen;
    if (key == "up") {
        // From the first row it goes to the last: 0 of 3 becomes 2. The min keeps an index from a
        // longer list inside this one.
        chosen = (chosen ? std::min(chosen, found.size()) : found.size()) - 1;
    } else if (key == "down") {
        chosen = (chosen + 1) % found.size();
    } else if (key == "enter" || key == "tab") {
        // Brought into range just as composer_popup does it, so that the marked row is the one
        // that is taken.
        complete(window, cx, found[std::min(chosen, found.size() - 1)]);
    } else if (key == "escape") {
        // Escape takes away what was typed from the last mark on: "look at @src" becomes "look at
        // ". If the mark isn't there, rfind gives npos and the text stays whole.
        const char mark = has_parts ? '$' : window.app.composer.list == Composer::List::files ? '@' : '/';
        set_composer_text(window.app,
                          window.app.composer.text.substr(0, window.app.composer.text.rfind(mark)));
        chosen = 0;
    } else {
        return false;
    }
    // Up and down have just put chosen into range, so it can be used as an index here.
    if (key == "up" || key == "down") memory.list_scroll.to_element(row_name(found[chosen]));
    cx.notify();
    return true;
}

}  // namespace zelk::app
