#include "app/chat/popups.h"

#include <algorithm>

#include "app/chat/composer_view.h"
#include "app/chat/mention_files.h"
#include "app/chat/option_menus.h"
#include "app/config/letters.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/state/submit.h"
#include "app/state/threads.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

struct Entry {
    std::string name, description;
    bool from_engine = false;
};
struct BuiltIn {
    std::string_view name, description;
};
constexpr BuiltIn kCommands[] = {{"plan", "Plan the work, then work the plan"},
                                 {"goal", "Keep working until the goal is met"},
                                 {"new", "Start a new task"},
                                 {"settings", "Open settings"},
                                 {"providers", "Connect a provider"}};

std::vector<Entry> commands(const MainWindow& window) {
    const std::string& query = window.app.composer.list_query;
    auto fits = [&](std::string_view name, std::string_view description) {
        return lower_case(name).contains(query) || lower_case(description).contains(query);
    };
    std::vector<Entry> found;
    for (const BuiltIn& command : kCommands)
        if (fits(command.name, command.description))
            found.push_back({std::string(command.name), translate(command.description)});
    if (const ThreadState* thread = current_thread(window.app))
        for (const AvailableCommand& command : thread->available_commands)
            if (fits(command.name, command.description) && !contains(kCommands, command.name, &BuiltIn::name))
                found.push_back({command.name, command.description, true});
    return found;
}

// Gathered once for a folder, behind the scenes; the list fills when they are there.
std::vector<Entry> files(MainWindow& window, Cx& cx) {
    MentionFiles& known = window.memory.of<ComposerMemory>().files;
    const std::string& folder = current_folder(window.app);
    if (known.folder != folder) {
        known = {.folder = folder};
        known.reading = cx.run([folder](const Cancel& stop) { return list_mention_files(folder, stop); },
                               [](MainWindow& in, Cx& now, std::vector<std::string> paths) {
                                   in.memory.of<ComposerMemory>().files.paths = std::move(paths);
                                   now.notify();
                               });
    }
    std::vector<Entry> found;
    for (std::string& path : best_mentions(known.paths, window.app.composer.list_query))
        found.push_back({std::move(path)});
    return found;
}

std::vector<Entry> entries(MainWindow& window, Cx& cx) {
    switch (window.app.composer.list) {
        case Composer::List::commands: return commands(window);
        case Composer::List::files: return files(window, cx);
        case Composer::List::none: break;
    }
    return {};
}

void choose(MainWindow& window, Cx& cx, const Entry& entry) {
    App& app = window.app;
    window.memory.of<ComposerMemory>().chosen = 0;
    app.focus_composer = true;
    if (app.composer.list == Composer::List::files) {
        insert_file_mention(app, entry.name);
    } else if (entry.from_engine) {
        if (entry.name == "rename")
            set_composer_text(app, "/rename ");
        else
            submit_composer_message(app, "/" + entry.name);
    } else {
        set_composer_text(app, "");
        if (entry.name == "new")
            open_new_task(app);
        else if (entry.name == "settings" || entry.name == "providers")
            show_page(app, {Page::Kind::settings, std::string(kProvidersPage)});
        else
            add_chip(app, "/" + entry.name);
    }
    cx.notify();
}

std::string row_name(const Entry& entry, bool is_file) {
    return (is_file ? "mention/" : entry.from_engine ? "slash-engine/" : "slash/") + entry.name;
}

Element row_of(const Entry& entry, bool is_file, bool chosen, const Theme& theme) {
    Element row = ui::row()
                      .height(32)
                      .rigid()
                      .padding(10, 0)
                      .gap(9)
                      .align(ui::Align::center)
                      .radius(8)
                      .cursor(ui::Cursor::hand)
                      .fill(chosen ? theme.tint_soft : ui::Colour{})
                      .hover({.fill = chosen ? theme.tint_soft : theme.tint_faint});
    if (!is_file)
        return std::move(row)
            .id(row_name(entry, is_file))
            .child(ui::text("/" + entry.name).text_size(12.5f).weight(ui::Weight::medium).rigid())
            .child(ui::text(entry.description).ellipsis().text_size(12).colour(theme.text_muted));
    std::string_view path = entry.name;
    const bool folder = path.ends_with('/');
    while (path.ends_with('/')) path.remove_suffix(1);
    const size_t name = path.rfind('/') + 1;
    return std::move(row)
        .id(row_name(entry, is_file))
        .child(ui::icon(folder ? "folder" : "file", 13, theme.text_muted))
        .child(ui::text(std::string(path.substr(name))).text_size(12.5f).rigid())
        .child(ui::text(std::string(path.substr(0, name))).ellipsis().text_size(12).colour(theme.text_faint));
}

}  // namespace

std::optional<Element> composer_popup(MainWindow& window, Cx& cx) {
    std::vector<Entry> found = entries(window, cx);
    if (found.empty()) return std::nullopt;
    const Theme& theme = cx.theme();
    const bool is_file = window.app.composer.list == Composer::List::files;
    const size_t chosen = std::min(window.memory.of<ComposerMemory>().chosen, found.size() - 1);
    const Room room = room_at(cx, "composer");
    Element list = ui::column()
                       .id(is_file ? "mention-list" : "slash-list")
                       .max_height(std::min(280.f, room.height - 50))
                       .scroll_y(window.memory.of<ComposerMemory>().list_scroll);
    for (size_t i = 0; i < found.size(); ++i)
        list.add(row_of(found[i], is_file, i == chosen, theme)
                     .on_click(
                         cx.listen([entry = found[i]](MainWindow& in, Cx& now) { choose(in, now, entry); })));
    Element popup = ui::popover_surface(theme)
                        .id(is_file ? "mention" : "slash")
                        .width(is_file ? 440 : 460)
                        .child(std::move(list))
                        .child(ui::row()
                                   .margin(ui::Edges{0, 4, 0, 0})
                                   .padding(ui::Edges{10, 6, 10, 2})
                                   .text_size(11)
                                   .colour(theme.text_faint)
                                   .child(ui::text("↑↓ Select   Enter / Tab Add   Esc Close")))
                        .overlay(room.place);
    return ui::fade_in(std::move(popup), is_file ? "mention-in" : "slash-in", 8);
}

Room room_at(const Cx& cx, std::string_view id) {
    constexpr float kGap = 8;
    const auto on = cx.window();
    const ui::Box box = on ? on->box_of(id).value_or(ui::Box{}) : ui::Box{};
    const float above = box.y - 2 * kGap, below = on ? on->height() - box.y - box.height - 2 * kGap : 0;
    if (below > above) return {{.shift = {0, kGap}}, below};
    return {{.of = ui::Overlay::top_left, .own = ui::Overlay::bottom_left, .shift = {0, -kGap}}, above};
}

bool popup_key(MainWindow& window, Cx& cx, std::string_view key) {
    if (window.open_menu == "model") return model_key(window, cx, key);
    const std::vector<Entry> found = entries(window, cx);
    if (found.empty()) return false;
    size_t& chosen = window.memory.of<ComposerMemory>().chosen;
    if (key == "up") {
        chosen = (chosen ? std::min(chosen, found.size()) : found.size()) - 1;
    } else if (key == "down") {
        chosen = (chosen + 1) % found.size();
    } else if (key == "enter" || key == "tab") {
        choose(window, cx, found[std::min(chosen, found.size() - 1)]);
    } else if (key == "escape") {
        const char mark = window.app.composer.list == Composer::List::files ? '@' : '/';
        set_composer_text(window.app,
                          window.app.composer.text.substr(0, window.app.composer.text.rfind(mark)));
        chosen = 0;
    } else {
        return false;
    }
    if (key == "up" || key == "down")
        window.memory.of<ComposerMemory>().list_scroll.to_element(
            row_name(found[chosen], window.app.composer.list == Composer::List::files));
    cx.notify();
    return true;
}

}  // namespace zelk::app
