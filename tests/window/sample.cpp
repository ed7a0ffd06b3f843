/*
 * Builds a window that shows the toolkit's widgets side by side, with a long list on the left and
 * a scrolling page of groups on the right. sample_view makes the elements anew from a Sample at
 * each call, so what must last between calls, such as typed text, open menus and scroll positions,
 * is kept in the Sample. Listeners change those fields and then call notify, and the next view is
 * drawn from the new values. Sample::make has to come first, as it creates the inputs and the
 * editor that the view shows.
 */
#include "tests/window/sample.h"

#include "ui/widgets/effort_slider.h"
#include "ui/widgets/widgets.h"

namespace zelk::ui {
namespace {

// Works out a whole theme from three colours, so that the dark and the light one differ only in
// those and in the shares below. Each pair of numbers is the dark share, then the light one.
Theme theme_of(bool dark, Colour bg, Colour words, Colour accent) {
    // The colour that lies furthest from the background: mixing some of it in lifts a surface off
    // a dark ground by lightening it, and off a light one by darkening it.
    Colour over = dark ? kWhite : kBlack;
    auto raised = [&](float share) { return bg.mixed(over, share); };
    // Designated names have to follow the order in which Theme declares its fields, so a new one
    // must go in at its own place. In the text colours the share is that of the background: a
    // larger one makes the words fainter.
    return {.dark = dark,
            .bg = bg,
            .panel = raised(dark ? 0.03f : 0.035f),
            .tint_faint = over.faded(dark ? 0.065f : 0.055f),
            .tint_soft = over.faded(dark ? 0.115f : 0.095f),
            .tint_strong = over.faded(dark ? 0.14f : 0.13f),
            .surface_low = raised(dark ? 0.045f : 0.035f),
            .surface = raised(dark ? 0.07f : 0.045f),
            .surface_alt = raised(dark ? 0.085f : 0.05f),
            .surface_raised = raised(dark ? 0.085f : 0.055f),
            .surface_high = raised(dark ? 0.095f : 0.065f),
            .text = words,
            .text_soft = words.mixed(bg, dark ? 0.14f : 0.18f),
            .text_secondary = words.mixed(bg, dark ? 0.10f : 0.14f),
            .text_muted = words.mixed(bg, dark ? 0.28f : 0.34f),
            .text_faint = words.mixed(bg, dark ? 0.42f : 0.48f),
            .accent_soft = accent.faded(dark ? 0.34f : 0.24f),
            .accent = accent,
            .accent_strong = accent,
            .on_accent = dark ? rgb(0x0a0a0a) : kWhite,
            .red = dark ? rgb(0xf87171) : rgb(0xdc2626)};
}

// Returns the column with only its title in it; callers chain their own children on, and these get
// the same gap.
Element group(std::string title, const Theme& theme) {
    return column().gap(10).child(
        text(std::move(title)).text_size(12).weight(Weight::semibold).colour(theme.text_muted));
}

Element buttons(Sample& sample, Cx<Sample>& cx) {
    const Theme& theme = cx.theme();
    Element line = row().gap(8).align(Align::center).wrap();
    line.add(text_button("save", "Save changes", true, theme));
    line.add(text_button("cancel", "Cancel", false, theme));
    // The switch doesn't hold its own state: it is drawn from sample.power, so the listener has to
    // flip that and notify to make a click show.
    line.add(toggle_switch("power", sample.power, theme).on_click(cx.listen([](Sample& now, Cx<Sample>& in) {
        now.power = !now.power;
        in.notify();
    })));
    // Has no listener, so it goes on showing the value that the Sample began with.
    line.add(toggle_switch("quiet", sample.quiet, theme));
    // Each name serves twice, as the button's id and as its icon.
    for (std::string_view name : {"plus", "search", "folder", "settings", "copy", "trash"})
        line.add(icon_button(name, name, 14, theme));
    line.add(dropdown_pill("choice", "Balanced", sample.menu, theme)
                 .on_click(cx.listen([](Sample& now, Cx<Sample>& in) {
                     // The same click opens and closes the menu, as the popover is there only
                     // while this is true.
                     now.menu = !now.menu;
                     in.notify();
                 }))
                 .when(sample.menu, [&] {
                     std::vector<Element> rows;
                     rows.push_back(menu_section_label("Models", theme));
                     // The place in the list makes the row's id and tells which one is chosen:
                     // with chosen at 1, "model/1" is marked, which is "Balanced", the same word
                     // that the pill shows.
                     int i = 0;
                     for (const char* name :
                          {"Fast", "Balanced", "Thorough", "One with a name that doesn't fit in a menu"}) {
                         rows.push_back(
                             menu_row("model/" + std::to_string(i), name, sample.chosen == i, theme));
                         ++i;
                     }
                     // The popover gets a listener of its own that sets menu to false instead of
                     // flipping it, so calling it twice can't open the menu again.
                     return menu_popover("models", std::move(rows), theme, sample.menu_scroll,
                                         cx.listen([](Sample& now, Cx<Sample>& in) {
                                             now.menu = false;
                                             in.notify();
                                         }));
                 }));
    return group("Buttons, switches, menus", theme).child(std::move(line));
}

Element inputs(Sample& sample, Cx<Sample>& cx) {
    const Theme& theme = cx.theme();
    // The elements are new at each call but the inputs are the Sample's own, so the text in them
    // outlives a redraw. The notes get a box made here, with more padding than a single line would
    // need.
    return group("Text", theme)
        .child(text_field_box(text_input(sample.name, cx), theme))
        .child(text_field_box(text_input(sample.key, cx), theme))
        .child(column().padding(14, 10).radius(14).fill(theme.surface).child(text_input(sample.notes, cx)));
}

Element words(const Context& cx) {
    const Theme& theme = cx.theme();
    Text rich{
        .text =
            "Some words are bold, some lean, some are code, some are a link, and some are struck out. "
            "日本語も、العربية أيضًا, and emoji 👩‍💻🎉 stand in one line with "
            "them."};
    // Styles the first place where the words occur, so they must be in the text exactly as given,
    // and not earlier in another sense. Offsets count bytes, with the end one past the last:
    // "bold" begins at 15 and ends at 19. A part that isn't found would give npos as its begin.
    auto run = [&](std::string_view part, TextRun how) {
        how.begin = rich.text.find(part), how.end = how.begin + part.size();
        rich.runs.push_back(how);
    };
    run("bold", {.style = {.weight = Weight::bold}});
    run("lean", {.style = {.slant = Slant::italic}});
    run("code", {.style = {.size = 13, .font = kMono}, .background = theme.tint_soft});
    run("a link", {.style = {.colour = theme.accent}, .underline = true, .click = true});
    run("struck out", {.strike = true});
    // The text is moved into its element below, so all runs must have been added by now.
    return group("Reading", theme)
        .child(text("A heading of this size").text_size(22, 28).weight(Weight::semibold))
        .child(text(std::move(rich)).text_size(14, 22).colour(theme.text_secondary))
        .child(text("A line that is longer than the room that it has, and so ends early, with three dots")
                   .ellipsis()
                   .colour(theme.text_muted))
        .child(column()
                   .padding(12)
                   .radius(10)
                   .fill(theme.surface_low)
                   .child(text("int main() {\n    return 0;  // 0 O l 1 I\n}").mono().text_size(12.5f, 19)));
}

Element writing(Sample& sample, const Context& cx) {
    const Theme& theme = cx.theme();
    // The height is fixed and the box clips, so longer code stays inside the rounded corners and
    // doesn't push the groups below it down.
    return group("Writing", theme)
        .child(column()
                   .height(170)
                   .rigid()
                   .radius(12)
                   .clip()
                   .fill(theme.surface_low)
                   .child(code_editor(sample.code, cx)));
}

Element work(Sample& sample, Cx<Sample>& cx) {
    const Theme& theme = cx.theme();
    // Each level is an id and a label; current and marked name a level by its id, so "high" here
    // means the third. The last level has an empty label.
    EffortSlider slider{.id = "effort",
                        .levels = {{"low", "Low"}, {"medium", "Medium"}, {"high", "High"}, {"xhigh", ""}},
                        .current = sample.effort,
                        .marked = "medium",
                        .width = 220};
    // The callback is kept by the slider, so it holds the Sample weakly and doesn't keep it alive.
    // Choosing "low" stores that id in effort, and the next view hands it back as current.
    slider.on_change = [self = cx.weak()](std::string value) {
        self.update([&](Sample& now, Cx<Sample>& in) {
            now.effort = value;
            in.notify();
        });
    };
    return group("Work", theme)
        .child(working_indicator("loading", "Loading task…", theme))
        .child(activity_dots_row("dots", "Reading files", theme))
        .child(effort_slider(std::move(slider), cx));
}

Element list(Sample& sample, const Context& cx) {
    // A copy, and the function for the rows below takes one more: that function may be called
    // after this one has returned, when a reference to the theme here would be dangling.
    Theme theme = cx.theme();
    return column()
        .width(240)
        .rigid()
        .padding(8)
        .gap(8)
        .fill(theme.panel)
        .child(menu_section_label("100,000 rows", theme))
        .child(rows(sample.rows, 100'000, 30, [theme](size_t i) {
                   // Makes one row from its index, so no 100,000 elements have to be built here.
                   // The height must be the 30 that rows() was told above, or rows would not fit
                   // their places. Indexes start at 0, so the one filled at i == 2 reads "Row 3".
                   return row()
                       .id("row", i)
                       .height(30)
                       .padding(9, 0)
                       .align(Align::center)
                       .radius(8)
                       .fill(i == 2 ? theme.tint_soft : Colour{})
                       .hover({.fill = theme.tint_faint})
                       .child(text("Row " + std::to_string(i + 1))
                                  .ellipsis()
                                  .text_size(13)
                                  .colour(theme.text_secondary));
               }).fill_rest());
}

}  // namespace

Theme dark_sample_theme() { return theme_of(true, rgb(0x0a0a0a), rgb(0xf2f2f2), rgb(0x58a6ff)); }
Theme light_sample_theme() { return theme_of(false, rgb(0xffffff), rgb(0x111111), rgb(0x2563eb)); }

Entity<Sample> Sample::make() {
    auto sample = Entity<Sample>::make();
    // A reference into the entity, not a copy: what is set through it is in the sample that gets
    // returned.
    Sample& now = sample.cell().value;
    now.name = make_text_input({.placeholder = Phrase("Your name")});
    now.key = make_text_input({.placeholder = Phrase("Key"), .masked = true});
    now.notes = make_text_input({.placeholder = Phrase("Notes"), .many_lines = true});
    now.code = make_code_editor("python");
    // The editor and the notes get their text after they are made, through the value in their
    // cells.
    now.code.cell().value.load(
        "def greet(name: str) -> str:\n    # Everybody has one\n    return f\"Hello, {name}\"\n\nfor who in "
        "[\"you\", \"me\"]:\n    print(greet(who), 42)\n");
    now.notes.cell().value.set_text(
        "Several lines,\nwrapped where they are longer than the field that they stand in.");
    return sample;
}

Element sample_view(Sample& sample, Cx<Sample>& cx) {
    const Theme& theme = cx.theme();
    // The list stands beside the scrolling column, not in it, so it stays in place while the page
    // moves; each of the two has its own scroll position in the Sample.
    return row()
        .full()
        .fill(theme.bg)
        .text({.colour = theme.text, .size = 14, .font = kSans, .weight = Weight::normal})
        .child(list(sample, cx))
        .child(column()
                   .id("page")
                   .fill_rest()
                   .padding(28, 24)
                   .gap(26)
                   .scroll_y(sample.page)
                   .child(buttons(sample, cx))
                   .child(inputs(sample, cx))
                   .child(words(cx))
                   .child(writing(sample, cx))
                   .child(work(sample, cx)));
}

}  // namespace zelk::ui
