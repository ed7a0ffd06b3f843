/*
 * Puts together the general settings page and holds what its controls do. enter_general has to run
 * before the page is drawn: it loads the network settings into the two inputs and counts the
 * remembered notes, and general_page then draws from that GeneralMemory. Preferences are read from
 * the store as the page is drawn. Switches that must do more than keep a value hand an apply
 * function to switch_row, while the network fields wait for their Save button.
 */
#include "app/config/language.h"
#include "app/config/local_cache.h"
#include "app/config/network.h"
#include "app/glide/glide.h"
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/open_menu.h"
#include "app/parts/outcome.h"
#include "app/settings/pages.h"
#include "app/settings/remote_section.h"
#include "app/settings/route_section.h"
#include "app/state/desktop.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "app/voice/voice.h"
#include "background/notes/memories.h"
#include "base/net/proxy.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

struct GeneralMemory {
    ui::Entity<ui::TextInput> proxy = ui::make_text_input({.placeholder = Phrase("http://127.0.0.1:8080")}),
                              exceptions =
                                  ui::make_text_input({.placeholder = Phrase("localhost, 127.0.0.1")});
    // Held here so that the running job has an owner beyond the click that started it.
    ui::Task clearing;
    // Counted on entering the page, not while drawing.
    size_t remembered = 0;  // lines of what is kept for later tasks
};

void choose_reply_font(MainWindow& window, Cx&, const std::string& font) {
    show_outcome(window, window.store->set_text("reply_font", font));
}

Element reply_fonts(MainWindow& window, Cx& cx) {
    const std::string chosen = window.store->text("reply_font");
    std::vector<SettingsChoice> fonts;
    // The first of each pair is the value that is stored, the second the label, which alone is
    // translated.
    for (auto [value, label] :
         {std::pair("didiv", Phrase("Didiv")), {"system", "System"_t}, {"mono", "Mono"_t}})
        fonts.push_back({std::string("font-") + value, value, translate(label)});
    // Nothing stored yet counts as "didiv", so one of the choices is marked from the start.
    return choice_track(cx, fonts, chosen.empty() ? "didiv" : chosen, choose_reply_font);
}

// An empty code means the system's language and is stored as "system". The new language is saved
// first, because use_chosen_language reads it from the store; if saving fails, the error shows and
// the language in use stays.
void choose_language(MainWindow& window, std::string_view code) {
    window.open_menu.clear();
    clear_outcome(window);
    if (auto saved = window.store->set_text("language", code.empty() ? "system" : code); !saved)
        return show_outcome(window, saved);
    use_chosen_language(*window.store);
    renew_new_task(window.app);  // agents answer in it
}

// Draws the pill with the current language and, when open, the menu under it. The languages are
// gone through even while it is closed, since that is how the pill finds its label.
Element language_menu(MainWindow& window, Cx& cx) {
    constexpr std::string_view kMenu = "language";
    const Theme& theme = cx.theme();
    const bool open = window.open_menu == kMenu;
    const std::string_view chosen = chosen_language(*window.store);
    const std::string otherwise = translate("System default");
    // Stays so if the chosen code matches none of the languages.
    std::string shown = otherwise;
    std::vector<Element> rows;
    auto add = [&](std::string_view code, std::string label) {
        // Copied before the label is moved into its row below.
        if (code == chosen) shown = label;
        if (!open) return;
        rows.push_back(ui::menu_row("lang-" + std::string(code.empty() ? "system" : code), std::move(label),
                                    code == chosen, theme)
                           .on_click(cx.listen([code](MainWindow& in, Cx& now) {
                               // The handler keeps a view of the code, so the codes from
                               // interface_languages must outlive the menu.
                               choose_language(in, code);
                               now.notify();
                           })));
    };
    add({}, otherwise);
    for (const InterfaceLanguage& language : interface_languages())
        add(language.code, std::string(language.native_name));
    Element chip = ui::dropdown_pill("chip-language", std::move(shown), open, theme)
                       .on_click(cx.listen([kMenu, open](MainWindow& in, Cx& now) {
                           // The value of open is that of the last drawing, so a click on the pill
                           // also closes the menu. Writing to open_menu replaces the name of
                           // another menu that was open.
                           in.open_menu = open ? "" : kMenu;
                           now.notify();
                       }));
    if (open)
        chip.add(ui::menu_popover(
            kMenu, std::move(rows), theme, window.menu_scroll, close_menu(cx),
            {.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 6}}));
    return chip;
}

// The clearing runs as a task that can be cancelled and isn't given the window; the second
// function gets the window and the number of bytes to report.
void clear_cache(MainWindow& window, Cx& cx) {
    window.memory.of<GeneralMemory>().clearing =
        cx.run([](const Cancel& stop) { return clear_local_cache(stop); },
               [](MainWindow& in, Cx& now, uint64_t bytes) {
                   say_on_page(in, cleared_text(bytes));
                   now.notify();
               });
}

// Saves both fields as typed, apart from the spaces around the proxy. An address that can't be
// parsed is saved too, and the user is told that Zelk connects directly.
void save_proxy(MainWindow& window) {
    const auto& memory = window.memory.of<GeneralMemory>();
    const std::string proxy(trim(memory.proxy->text()));
    const auto saved = save_network({proxy, std::string(memory.exceptions->text())});
    show_engine_outcome(window, saved, "Network settings saved"_t);
    // Comes after the notice of success, so that the warning has the last word. An empty proxy is
    // a valid choice and brings no warning.
    if (saved && !proxy.empty() && !parse_proxy(proxy))
        show_outcome(window, fail("ProxyNotUsed",
                                  "Zelk can't use this proxy, so it connects directly. Use an "
                                  "http:// one."_t));
}

Element proxy_field(Phrase label, const ui::Entity<ui::TextInput>& input, Cx& cx) {
    return ui::column()
        .gap(6)
        .child(ui::text(translate(label)).text_size(12, 16).colour(cx.theme().text_muted))
        .child(settings_field(input, cx));
}

// Typing here changes nothing yet; both fields are saved together by the button.
Element network(MainWindow& window, Cx& cx) {
    const auto& memory = window.memory.of<GeneralMemory>();
    return ui::column()
        .gap(10)
        .padding(0, 14)
        .child(proxy_field("Proxy"_t, memory.proxy, cx))
        .child(proxy_field("Skip proxy for"_t, memory.exceptions, cx))
        .child(ui::row().child(ui::text_button("proxy-save", translate("Save"), true, cx.theme())
                                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                       save_proxy(in);
                                       now.notify();
                                   }))));
}

Element remembered_row(MainWindow& window, Cx& cx) {
    const size_t count = window.memory.of<GeneralMemory>().remembered;
    // Zero has a sentence of its own, which tells how to begin; other counts go through the
    // singular and plural forms.
    std::string about = count == 0 ? translate("Nothing yet. Add notes or tell Zelk to remember something.")
                                   : translate_count(count, "1 note"_t, "{n} notes"_t);
    return settings_row(translate("What Zelk remembers about you"), std::move(about),
                        ui::text_button("memory-open", translate("Manage"), false, cx.theme())
                            .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                show_page(in.app, {Page::Kind::settings, "memory"});
                                now.notify();
                            })),
                        cx.theme());
}

// Counts the lines that hold more than blanks. An enabled note "tea", an empty line and "cats"
// gives 2; a disabled note is taken as empty text and gives 0.
size_t count_lines(const std::vector<background::MemoryRecord>& notes) {
    size_t lines = 0;
    for (const background::MemoryRecord& note : notes)
        for (std::string_view line : split(note.enabled ? note.content : "", '\n'))
            lines += !trim(line).empty();
    return lines;
}

// Moves the rows into a vector in the order given. A braced list would copy them, since its
// elements are const. What is passed in is left moved from, even a named variable, so hand over
// temporaries.
template <typename... Rows>
std::vector<Element> rows_of(Rows&&... rows) {
    std::vector<Element> all;
    (all.push_back(std::move(rows)), ...);
    return all;
}

// The empty outcome stands for success, so just the message shows.
void apply_notifications(MainWindow& window, bool on) {
    show_outcome(window, {}, on ? "Notifications on"_t : "Notifications off"_t);
}
void apply_crew(MainWindow& window, bool) { renew_new_task(window.app); }  // its tool comes and goes
// Switching on starts nothing here; switching off stops both glide and voice.
void apply_glide(MainWindow& window, bool on) {
    if (on) return;
    stop_glide(window);
    stop_voice();  // its models take much memory
}
// Played on switching on, so that the user hears what was chosen.
void apply_sound(MainWindow&, bool on) {
    if (on) play_completion_sound();
}
void apply_keep_awake(MainWindow& window, bool) { update_keep_awake(window.app); }
// Turned round: the preference says that motion is reduced, set_motion wants to know whether there
// is any.
void apply_motion(MainWindow&, bool reduced) { ui::Application::current().set_motion(!reduced); }

}  // namespace

// Loads what the page shows. It writes over both network inputs, so text that wasn't saved is lost
// on entering again.
void enter_general(MainWindow& window) {
    read_remote_settings(window);
    const Network network = load_network();
    auto& memory = window.memory.of<GeneralMemory>();
    const auto notes = window.store->in_database(background::load_memories);
    // Notes that can't be read count as none, and the page opens all the same.
    memory.remembered = notes ? count_lines(*notes) : 0;
    memory.proxy.cell().value.set_text(network.proxy);
    memory.exceptions.cell().value.set_text(network.exceptions);
}

// The sections appear in the order of the calls. A switch without an apply function, such as that
// of the compact composer, has no further step here.
Element general_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::column()
        .child(settings_header("General"_t, "Choose how you write, work and get notified."_t, theme))
        .child(settings_section(
            "Writing"_t,
            rows_of(switch_row(window, cx, {"compact_composer", "compose", "Beta"}, "beta-composer")), theme))
        .child(settings_section("App"_t,
                                rows_of(preference_row(window, cx, {"reply_font"}, reply_fonts(window, cx)),
                                        preference_row(window, cx, {"language"}, language_menu(window, cx))),
                                theme))
        .child(settings_section(
            "Features"_t,
            rows_of(switch_row(window, cx, {"beta_crew", "crew"}, "beta-crew", apply_crew),
                    switch_row(window, cx, {"beta_glide", "glide", "Beta"}, "beta-glide", apply_glide)),
            theme))
        .child(route_section(window, cx))
        .child(settings_section(
            "Notifications"_t,
            rows_of(switch_row(window, cx, {"notifications"}, "notif", apply_notifications),
                    switch_row(window, cx, {"sound"}, "sound", apply_sound),
                    switch_row(window, cx, {"keep_awake"}, "awake", apply_keep_awake),
                    switch_row(window, cx, {"reduced_motion"}, "reduced-motion", apply_motion)),
            theme))
        .child(settings_section(
            "Memory & Storage"_t,
            rows_of(remembered_row(window, cx),
                    settings_row(translate("Local cache"),
                                 translate("Remove temporary screenshots, greetings, and simulator frames"),
                                 ui::text_button("cache-clear", translate("Clear cache"), false, theme)
                                     .on_click(cx.listen(clear_cache)),
                                 theme)),
            theme))
        .when(window.app.backstage != nullptr,  // there is none where only a picture is wanted
              [&] { return remote_section(window, cx); })
        .child(instances_section(window, cx))
        .child(settings_section("Network"_t, rows_of(network(window, cx)), theme));
}

}  // namespace zelk::app
