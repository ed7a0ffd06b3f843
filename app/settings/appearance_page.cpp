/*
 * Builds the settings page for theme, colours, background picture and window layout. What is shown
 * is read from the window's store each time the page is built. A choice goes the other way: it is
 * written to the store, its outcome is shown, and a redraw makes the page read it back. Theme,
 * blur and reset also call apply_theme, after the store has changed. A picture is taken over in a
 * background job, since that works on files.
 */
#include "app/config/background_picture.h"
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/settings/colour_row.h"
#include "app/settings/pages.h"
#include "base/files/path.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

struct PictureMemory {
    ui::Task copying;
};

// The store is written first because apply_theme gets no name and has only the window to go by.
void choose_theme(MainWindow& window, Cx&, const std::string& name) {
    show_outcome(window, window.store->set_text("theme", name));
    apply_theme(window);
}

// The track knows three values while the store may hold the name of any preset. A preset other
// than "light" selects "dark" here, and only the cards below tell which one it is.
Element colour_mode(Cx& cx, std::string_view chosen) {
    const bool other = chosen != "system" && chosen != "light";  // they count as dark ones
    return choice_track(cx,
                        {{"mode-system", "system", translate("System")},
                         {"mode-light", "light", translate("Light")},
                         {"mode-dark", "dark", translate("Dark")}},
                        other ? "dark" : chosen, choose_theme);
}

// Half the height as radius gives round ends, so a bar of 9 by 9 is a dot.
Element bar(float width, float height, ui::Colour colour) {
    return ui::row().size(width, height).rigid().radius(height / 2).fill(colour);
}

// A window in small, in the theme's own colours.
Element theme_preview(const ThemePreset& preset) {
    // The palette comes from the preset and not from the current theme, so every card keeps its
    // own colours whichever is chosen.
    const Theme its = build_palette(preset.is_dark, preset.colours, false);
    Element page = ui::column()
                       .fill_rest()
                       .padding(ui::Edges{8, 9, 8, 7})
                       .gap(4)
                       .child(bar(46, 4, its.text))
                       .child(bar(34, 3, its.text_faint))
                       .child(ui::row().fill_rest())
                       .child(ui::row()
                                  .height(15)
                                  .padding(5, 0)
                                  .rigid()
                                  .radius(6)
                                  .justify(ui::Justify::between)
                                  .align(ui::Align::center)
                                  .fill(its.surface_high)
                                  .child(bar(20, 3, its.text_faint))
                                  .child(bar(9, 9, its.accent)));
    return ui::row()
        .height(70)
        .rigid()
        .radius(9)
        .clip()
        .fill(its.bg)
        .border(1, its.tint_soft)
        .child(ui::column()
                   .width(30)
                   .rigid()
                   .padding(6, 9)
                   .gap(4)
                   .radius(ui::Corners(9, 0, 0, 9))
                   .fill(its.panel)
                   .child(bar(14, 3, its.text_muted))
                   .child(bar(18, 3, its.text_faint))
                   .child(bar(12, 3, its.text_faint)))
        .child(std::move(page));
}

Element theme_card(Cx& cx, const ThemePreset& preset, bool chosen) {
    const Theme& theme = cx.theme();
    return ui::column()
        .id("tc-" + std::string(preset.name))
        .fill_rest()
        .padding(6)
        .gap(8)
        .radius(14)
        .fill(chosen ? theme.tint_soft : ui::Colour())
        .hover({.fill = theme.tint_soft})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([name = std::string(preset.name)](MainWindow& in, Cx& now) {
            choose_theme(in, now, name);
            now.notify();
        }))
        .child(theme_preview(preset))
        .child(ui::text(translate(preset.label))
                   .ellipsis()
                   .text_size(12.5f, 17)
                   .colour(chosen ? theme.text : theme.text_secondary)
                   .padding(ui::Edges{3, 0, 3, 2}));
}

Element theme_cards(Cx& cx, std::string_view chosen) {
    constexpr size_t kColumns = 4;
    const auto presets = theme_presets();
    // The negative margin takes back the cards' own padding of 6, so the previews line up with the
    // rows around them.
    Element all = ui::column().gap(6).padding(0, 10).margin(ui::Edges{-6, 0, -6, 0});
    for (size_t first = 0; first < presets.size(); first += kColumns) {
        Element line = ui::row().gap(6);
        // The last line is filled up with empty elements, or its cards would stretch. With 6
        // presets the second line has cards 4 and 5 and two empty places.
        for (size_t i = first; i < first + kColumns; ++i)
            line.add(i < presets.size() ? theme_card(cx, presets[i], presets[i].name == chosen)
                                        : ui::row().fill_rest());
        all.add(std::move(line));
    }
    return all;
}

// The dialog answers later, when the window may be gone, so the answer holds it weakly. An empty
// list changes nothing, and of several files the first is taken.
void ask_for_picture(MainWindow&, Cx& cx) {
    auto take = [self = cx.weak()](std::vector<std::string> chosen) {
        if (chosen.empty()) return;
        self.update([&](MainWindow& window, Cx& now) {
            // The job gets its own handle to the store and a copy of the path, so it needs nothing
            // from the window while it runs. Errors are shown once it is back.
            window.memory.of<PictureMemory>().copying =
                now.run([store = window.store,
                         file = chosen[0]](const Cancel&) { return use_background_picture(*store, file); },
                        [](MainWindow& in, Cx& then, Result<void> done) {
                            show_outcome(in, done);
                            then.notify();
                        });
        });
    };
    ui::Application::current().ask_for_files({.title = translate("Choose"), .button = translate("Choose")},
                                             take);
}

// An empty path means no picture: the row then says "None", offers "Choose image" and has no
// "Remove".
Element picture_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string picture = background_image(*window.store);
    Element buttons = ui::row().gap(8).child(
        ui::text_button("bgimg-pick", translate(picture.empty() ? "Choose image"_t : "Change"_t), false,
                        theme)
            .on_click(cx.listen(ask_for_picture)));
    if (!picture.empty())
        buttons.add(ui::text_button("bgimg-remove", translate("Remove"), false, theme)
                        .on_click(cx.listen([](MainWindow& in, Cx& now) {
                            show_outcome(in, in.store->set_pref("bg_image", "null"));
                            now.notify();
                        })));
    // A file name may hold any bytes, but the text shown has to be valid UTF-8.
    std::string name = picture.empty() ? translate("None") : to_valid_utf8(file_name(picture));
    return preference_row(window, cx, {.key = "bg_image", .about = std::move(name)}, std::move(buttons));
}

// Puts the listed settings back in one change of the store, then applies the theme once. The list
// is kept by hand: a new setting on this page is reset only if it is added here, and crew_pets and
// companion_glasses keep their values.
void reset(MainWindow& window) {
    close_colour_picker(window);
    const auto done = window.store->change([](background::StoreEdit& edit) {
        for (const char* key : {"accent", "custom_theme", "bg_image", "blur", "companion_alpha", "idle_pixel",
                                "use_account_name", "dither_backdrop", "show_task_title", "rounded_canvas"})
            edit.set_pref(key, "null");
        // Preferences are written as JSON, hence the quotes within the string and the bare null
        // above. The theme gets a name instead of null.
        edit.set_pref("theme", R"("dark")");
    });
    show_outcome(window, done);
    apply_theme(window);
}

}  // namespace

Element appearance_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string chosen = theme_name(*window.store);
    Element page =
        ui::column().child(settings_header("Appearance"_t, "Themes, colors, and window layout."_t, theme));
    // Holds page by reference, so it may only be used until page is moved from at the end.
    auto add = [&](Phrase title, std::vector<Element> rows) {
        page.add(settings_section(title, std::move(rows), theme));
    };
    std::vector<Element> themes, colours, picture, crew, frame;
    themes.push_back(settings_row(translate("Color mode"),
                                  translate("Choose light, dark, or match your system"),
                                  colour_mode(cx, chosen), theme)
                         .id("pref", "theme"));
    themes.push_back(theme_cards(cx, chosen));
    add("Theme"_t, std::move(themes));

    crew.push_back(switch_row(window, cx, {"crew_pets", "paw-print"}, "crew-pets"));
    // The glasses have a row only while the pets are on, so switching the pets changes the number
    // of rows.
    if (window.store->flag("crew_pets"))
        crew.push_back(switch_row(window, cx, {"companion_glasses", "round-glasses"}, "glasses"));
    add("Crew"_t, std::move(crew));

    // The desktop's setting is passed along because the theme "system" has no fixed colours of its
    // own.
    const ThemeColours now = theme_colours(*window.store, ui::Application::current().desktop_is_dark());
    colours.push_back(colour_row(window, cx, ThemePart::accent, "Main color"_t, now.accent));
    colours.push_back(colour_row(window, cx, ThemePart::bg, "Background"_t, now.bg));
    colours.push_back(colour_row(window, cx, ThemePart::text, "Text"_t, now.text));
    add("Colors"_t, std::move(colours));

    picture.push_back(picture_row(window, cx));
    add("Background image"_t, std::move(picture));

    frame.push_back(switch_row(window, cx, {"show_task_title"}, "task-title"));
    frame.push_back(switch_row(window, cx, {"use_account_name"}, "greeting-name"));
    frame.push_back(switch_row(window, cx, {"rounded_canvas"}, "rounded-canvas"));
    frame.push_back(switch_row(window, cx, {"dither_backdrop"}, "dither-bg"));
    frame.push_back(switch_row(window, cx, {"idle_pixel"}, "idle-pixel"));
    // The only switch here with a step of its own: blur is part of what apply_theme sets up, so a
    // redraw of the page wouldn't be enough.
    frame.push_back(switch_row(window, cx, {"blur"}, "blur", [](MainWindow& in, bool) { apply_theme(in); }));
    add("Window"_t, std::move(frame));

    return std::move(page).child(
        ui::row()
            .padding(0, 4)
            .gap(10)
            .align(ui::Align::center)
            .child(ui::text_button("appearance-reset", translate("Reset appearance"), false, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           reset(in);
                           now.notify();
                       })))
            .child(ui::text(translate("Restore default colors and sidebar"))
                       .text_size(12.5f, 18)
                       .colour(theme.text_muted)
                       .shrink(1)
                       .min_width(0)));
}

}  // namespace zelk::app
