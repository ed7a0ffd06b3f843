/*
 * Offers two ways to make a tide: a form with prompt, folder, schedule and access, and a sentence
 * with two menus whose choice can be created at once. Both live on TidesMemory: the elements are
 * built from it, and a click changes it and calls notify so that they are built again. The
 * sentence passes over to the form through open_tide_form, which fills the fields. What the form
 * holds is checked before create_tide is called; the sentence sends rows of the catalogue as they
 * stand.
 */
#include <fmt/format.h>

#include <algorithm>

#include "app/parts/open_menu.h"
#include "app/tides/tide_words.h"
#include "app/tides/tides_page.h"
#include "background/store/project_folder.h"
#include "background/tides/schedule.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kNameCharacters = 50;

Element block(Phrase caption, Element content, const Theme& theme) {
    return ui::column()
        .gap(6)
        .child(ui::text(translate(caption)).text_size(12, 16).colour(theme.text_faint))
        .child(std::move(content));
}

// Of several, one is chosen.
Element choice(std::string id, Phrase label, bool chosen, const Theme& theme) {
    return tide_chip(std::move(id), translate(label), chosen ? theme.text : theme.text_muted, theme.text)
        .fill(chosen ? theme.tint_strong : ui::Colour{})
        .padding(9, 4)
        .rigid();
}

// The card that it lies on has the colour of a usual one.
Element field(const ui::Entity<ui::TextInput>& input, Cx& cx) {
    return ui::text_field_box(ui::text_input(input, cx), cx.theme()).fill(cx.theme().bg);
}
// Rigid, so that the chips beside it in the row cannot squeeze it.
Element small_field(const ui::Entity<ui::TextInput>& input, Cx& cx) {
    return field(input, cx).width(84).rigid();
}

// Makes a click handler that writes one value into one member and has the window drawn again. Both
// are captured by copy, since the click comes long after the row was built. T is deduced from both
// arguments, so the value must have exactly the member's type: size_t for unit and access.
template <typename T>
auto setter(Cx& cx, T TidesMemory::* member, T value) {
    return cx.listen([member, value](MainWindow& in, Cx& now) {
        in.memory.of<TidesMemory>().*member = value;
        now.notify();
    });
}

Element folder_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string& folder = window.memory.of<TidesMemory>().folder;
    // Where the path yields no name, the whole path is shown below, so the row is not left blank.
    const std::string_view name = background::folder_name(folder);
    return ui::row()
        .gap(8)
        .align(ui::Align::center)
        .child(ui::text(printable(name.empty() ? std::string_view(folder) : name))
                   .text_size(13, 19)
                   .colour(theme.text)
                   .ellipsis())
        .child(choice("tide-folder", "Change"_t, false, theme).on_click(cx.listen([](MainWindow&, Cx& now) {
            // The answer comes later, when the window may be gone, so the callback holds it
            // weakly.
            ui::Application::current().ask_for_files(
                {.kind = ui::FileQuestion::open_folder, .button = translate("Open")},
                [self = now.weak()](std::vector<std::string> chosen) {
                    // Nothing was chosen, and the folder stays as it was.
                    if (chosen.empty()) return;
                    self.update([&](MainWindow& in, Cx& then) {
                        in.memory.of<TidesMemory>().folder = chosen[0];
                        then.notify();
                    });
                });
        })));
}

// Shows the three kinds of schedule and then only the inputs that belong to the chosen one. Amount
// and time are separate inputs, so switching between the kinds loses nothing that was typed.
Element when_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<TidesMemory>();
    struct Kind {
        std::string_view id;
        Phrase label;
        TideTimes times;
    };
    Element line = ui::row().gap(6).align(ui::Align::center).wrap();
    for (const Kind& kind :
         {Kind{"tide-every", "Every"_t, TideTimes::every}, Kind{"tide-daily", "Daily at"_t, TideTimes::daily},
          Kind{"tide-weekdays", "Weekdays at"_t, TideTimes::weekdays}})
        line.add(choice(std::string(kind.id), kind.label, memory.times == kind.times, theme)
                     .on_click(setter(cx, &TidesMemory::times, kind.times)));
    if (memory.times != TideTimes::every) {
        line.add(small_field(memory.time, cx));
        return line;
    }
    line.add(small_field(memory.amount, cx));
    // In the order of kTideUnits, because one index serves both: 1 is "hours" here and h there,
    // and is what gets stored as the unit.
    constexpr Phrase kLabels[] = {"minutes"_t, "hours"_t, "days"_t};
    for (size_t i = 0; i < std::size(kLabels); ++i)
        line.add(choice(std::string("tide-u-") + kTideUnits[i], kLabels[i], memory.unit == i, theme)
                     .on_click(setter(cx, &TidesMemory::unit, i)));
    return line;
}

Element access_rows(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    // An index into kLevels below, so the order of the levels there is what the stored number
    // means.
    const size_t chosen = window.memory.of<TidesMemory>().access;
    Element line = ui::row().gap(6).wrap();
    constexpr std::string_view kLevels[] = {"read", "edit", "full"};
    for (size_t i = 0; i < std::size(kLevels); ++i) {
        const std::string_view level = kLevels[i];
        const Phrase label = level == "full"   ? "Full access"_t
                             : level == "edit" ? "Can edit files"_t
                                               : "Read only"_t;
        line.add(choice("tide-a-" + std::string(level), label, chosen == i, theme)
                     .on_click(setter(cx, &TidesMemory::access, i)));
    }
    // 2 is "full", the only level that gets a line of warning under the chips.
    if (chosen != 2) return line;
    return ui::column()
        .gap(4)
        .child(std::move(line))
        .child(
            ui::text(translate("Runs commands without asking")).text_size(12, 18).colour(theme.text_muted));
}

// As it is stored, or the sentence that says what is wrong with it.
Result<std::string> schedule_of(const TidesMemory& memory) {
    // An amount of " 2 " with unit 1 becomes "2h". Zero is refused along with whatever is not a
    // number, as it would give no interval.
    if (memory.times == TideTimes::every) {
        const auto number = read_number<uint32_t>(trim(memory.amount->text()));
        if (!number || *number == 0) return fail("InvalidAmount", translate("Enter a number"));
        return fmt::format("{}{}", *number, kTideUnits[memory.unit]);
    }
    // A time of "08:00" becomes "daily 08:00" or "weekdays 08:00", the form that the parser is
    // asked about next.
    const std::string schedule = fmt::format("{} {}", memory.times == TideTimes::daily ? "daily" : "weekdays",
                                             trim(memory.time->text()));
    // The colon is asked for besides the parser, so a bare "8" is refused here whatever the parser
    // would make of it.
    if (!memory.time->text().contains(':') || !background::parse_tide_schedule(schedule))
        return fail("InvalidTime", translate("Use a time like 08:00"));
    return schedule;
}

// Checks the prompt first and then the schedule, and shows the first mistake only. While a tide is
// being created, further clicks do nothing, so a double click does not make two.
void create_from_form(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<TidesMemory>();
    if (memory.creating) return;
    // Asked for before the checks, so that each way out below is drawn, the ones with an error
    // too.
    cx.notify();
    // Trimmed first, so a prompt of nothing but spaces counts as empty.
    const std::string prompt(trim(memory.prompt->text()));
    if (prompt.empty()) {
        memory.error = translate("Say what the Tide should do");
        return;
    }
    auto schedule = schedule_of(memory);
    if (!schedule) {
        memory.error = schedule.error().text;
        return;
    }
    // The form has no field for a name, so the beginning of the prompt serves as one. Folder and
    // access are not among these values; they stay in TidesMemory, which belongs to the window
    // passed along.
    create_tide(window, cx,
                {.op = {},
                 .name = std::string(first_characters(prompt, kNameCharacters)),
                 .prompt = prompt,
                 .schedule = *std::move(schedule)});
}

// The button that a menu of the sentence hangs from. Active gives it at rest the fill that others
// get only under the pointer.
Element pill(std::string id, std::string_view icon, std::string label, bool active, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .height(28)
        .padding(10, 0)
        .gap(6)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(active ? theme.tint_strong : theme.tint_soft)
        .hover({.fill = theme.tint_strong})
        .cursor(ui::Cursor::hand)
        .colour(theme.text)
        .child(ui::icon(icon, 12))
        .child(ui::text(std::move(label)).text_size(13, 18))
        .child(ui::icon("chevron-down", 10, theme.text_muted));
}

// An index past the end gives the last row and not a read outside the table. This relies on the
// table having rows, since with none the subtraction would wrap around.
const IntervalOption& chosen_interval(const TidesMemory& memory) {
    return interval_options()[std::min(memory.interval, interval_options().size() - 1)];
}

// Compared with the window's one open_menu string, so opening either of them closes the other.
constexpr std::string_view kIntervalMenu = "tide-interval", kWorkMenu = "tide-work";

Element interval_anchor(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<TidesMemory>();
    const bool open = window.open_menu == kIntervalMenu;
    Element anchor =
        pill("tide-inline-interval", "clock", translate(chosen_interval(memory).label), open, theme)
            .on_click(toggle_menu(cx, kIntervalMenu));
    // The rows are built only while the menu is open; the popover then becomes a child of the
    // pill.
    if (!open) return anchor;
    std::vector<Element> rows;
    for (size_t i = 0; i < interval_options().size(); ++i)
        rows.push_back(ui::menu_row("tide-int-opt/" + std::to_string(i),
                                    translate(interval_options()[i].label), i == memory.interval, theme)
                           .on_click(cx.listen([i](MainWindow& in, Cx& now) {
                               in.memory.of<TidesMemory>().interval = i;
                               in.open_menu.clear();
                               now.notify();
                           })));
    anchor.add(ui::menu_popover(kIntervalMenu, std::move(rows), theme, window.menu_scroll, close_menu(cx)));
    return anchor;
}

// Work with a prompt is only remembered, and chosen_work then shows it under the sentence. Work
// without one leads to the form, empty but for the interval chosen so far. Drawing again is left
// to the caller.
void choose_work(MainWindow& window, size_t i) {
    auto& memory = window.memory.of<TidesMemory>();
    window.open_menu.clear();
    if (!work_options()[i].prompt.empty()) {
        memory.work = i;
        return;
    }
    // Cleared, so that the sentence does not go on showing an earlier choice after the person has
    // turned to the form.
    memory.work.reset();
    memory.tab = TidesMemory::all;
    open_tide_form(window, "", chosen_interval(memory).when);
}

Element work_anchor(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<TidesMemory>();
    const bool open = window.open_menu == kWorkMenu;
    Element anchor =
        pill("tide-inline-work", "tool",
             translate(memory.work ? work_options()[*memory.work].title : "select specific work"_t),
             open || memory.work, theme)
            .on_click(toggle_menu(cx, kWorkMenu));
    if (!open) return anchor;
    std::vector<Element> rows;
    for (size_t i = 0; i < work_options().size(); ++i) {
        const WorkOption& option = work_options()[i];
        Element words = ui::column().fill_rest().child(ui::text(translate(option.title))
                                                           .text_size(12.5f, 18)
                                                           .weight(ui::Weight::medium)
                                                           .colour(theme.text));
        if (!option.prompt.empty())
            words.add(ui::text(translate(option.prompt)).text_size(11.5f, 16).colour(theme.text_muted));
        // An empty memory.work equals no index, so without a choice no row is tinted.
        rows.push_back(ui::row()
                           .id("tide-work-opt", i)
                           .width(316)
                           .padding(10, 7)
                           .gap(10)
                           .align(ui::Align::center)
                           .radius(8)
                           .fill(memory.work == i ? theme.tint_soft : ui::Colour{})
                           .hover({.fill = theme.tint_soft})
                           .cursor(ui::Cursor::hand)
                           .on_click(cx.listen([i](MainWindow& in, Cx& now) {
                               choose_work(in, i);
                               now.notify();
                           }))
                           .child(std::move(words))
                           .child(ui::icon(option.prompt.empty() ? "edit" : "plus", 12, theme.text_muted)));
    }
    anchor.add(ui::menu_popover(kWorkMenu, std::move(rows), theme, window.menu_scroll, close_menu(cx)));
    return anchor;
}

// What was chosen, and what can be done with it.
Element chosen_work(MainWindow& window, Cx& cx) {
    // Reads memory.work without a check, so it may be called only when something is chosen;
    // tide_sentence sees to that.
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<TidesMemory>();
    return ui::row()
        .gap(8)
        .align(ui::Align::center)
        .child(ui::text(translate(work_options()[*memory.work].prompt))
                   .fill_rest()
                   .text_size(12.5f, 18)
                   .colour(theme.text_muted)
                   .ellipsis())
        .child(ui::text_button("tide-inline-customize", translate("Customize"), false, theme)
                   .rigid()
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       auto& here = in.memory.of<TidesMemory>();
                       // A second click can arrive before the row is drawn away, when the first
                       // has already taken the choice.
                       if (!here.work) return;
                       // Takes the index and clears the choice in one step. The reference goes to
                       // the static table, so it outlives the cleared value.
                       const WorkOption& option = work_options()[*std::exchange(here.work, std::nullopt)];
                       here.tab = TidesMemory::all;
                       open_tide_form(in, translate(option.prompt), chosen_interval(here).when);
                       now.notify();
                   })))
        .child(ui::text_button("tide-inline-create", translate("Create"), true, theme)
                   .rigid()
                   .opacity(memory.creating ? 0.5f : 1)
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       auto& here = in.memory.of<TidesMemory>();
                       // Besides the missing choice, a creation under way stops it here; the half
                       // opacity above only shows that and blocks no click.
                       if (here.creating || !here.work) return;
                       const WorkOption& option = work_options()[*std::exchange(here.work, std::nullopt)];
                       in.open_menu.clear();
                       // The schedule is the catalogue's own text, such as "30d" for a month, and
                       // does not pass through schedule_of. Title and prompt are stored in the
                       // language of the interface.
                       create_tide(in, now,
                                   {.op = {},
                                    .name = translate(option.title),
                                    .prompt = translate(option.prompt),
                                    .schedule = std::string(chosen_interval(here).schedule)});
                       now.notify();
                   })));
}

}  // namespace

// Prepares the memory for a form with the given prompt and schedule. The folder goes back to the
// working folder, while the access level stays as last chosen. Callers have to notify, as nothing
// here asks for a drawing.
void open_tide_form(MainWindow& window, std::string prompt, const TideWhen& when) {
    auto& memory = window.memory.of<TidesMemory>();
    memory.form_open = true;
    memory.error.clear();
    memory.times = when.times;
    memory.folder = window.app.working_folder;
    memory.prompt.cell().value.set_text(std::move(prompt));
    // Only the input that fits the kind is filled: {every, "7", 2} puts 7 into the amount and sets
    // days, {daily, "08:00"} touches the time alone and leaves amount and unit as they were.
    const bool every = when.times == TideTimes::every;
    (every ? memory.amount : memory.time).cell().value.set_text(std::string(when.value));
    if (every) memory.unit = when.unit;
}

// Stacks the four blocks over the buttons. The create button is dimmed during a creation but still
// takes clicks, which create_from_form then ignores.
Element tide_form(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<TidesMemory>();
    Element form = ui::column().id("tide-form").gap(14).padding(16).radius(14).fill(theme.tint_faint);
    form.add(block("What should it do?"_t, field(memory.prompt, cx), theme));
    form.add(block("Folder"_t, folder_row(window, cx), theme));
    form.add(block("When"_t, when_row(window, cx), theme));
    form.add(block("Allowed to"_t, access_rows(window, cx), theme));
    form.add(ui::row()
                 .gap(8)
                 .align(ui::Align::center)
                 .child(ui::text_button("tide-create", translate("Create Tide"), true, theme)
                            .opacity(memory.creating ? 0.5f : 1)
                            .on_click(cx.listen(create_from_form)))
                 .child(ui::text_button("tide-cancel", translate("Cancel"), false, theme)
                            .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                // Only closes the form and drops the error. The inputs keep their
                                // text until open_tide_form sets them anew.
                                in.memory.of<TidesMemory>().form_open = false;
                                in.memory.of<TidesMemory>().error.clear();
                                now.notify();
                            })))
                 .when(!memory.error.empty(), [&] {  // beside the buttons, which stay under the pointer
                     return ui::text(memory.error)
                         .id("tide-error")
                         .fill_rest()
                         .text_size(12.5f, 18)
                         .colour(theme.red);
                 }));
    return form;
}

Element tide_sentence(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto words = [&](Phrase text) {
        return ui::text(translate(text)).text_size(14, 20).colour(theme.text_soft).rigid();
    };
    Element sentence = ui::row().gap(8).wrap().align(ui::Align::center);
    sentence.add(words("I want to create a"_t));
    // Looks like the pills beside it but has no arrow and no handler, for there is nothing to
    // choose.
    sentence.add(ui::row()
                     .height(28)
                     .padding(10, 0)
                     .gap(6)
                     .align(ui::Align::center)
                     .radius(ui::kRound)
                     .fill(theme.tint_faint)
                     .colour(theme.text_soft)
                     .child(ui::icon("laptop", 12))
                     .child(ui::text(translate("local")).text_size(13, 18)));
    sentence.add(words("automation that runs every"_t));
    sentence.add(interval_anchor(window, cx));
    sentence.add(words("to"_t));
    sentence.add(work_anchor(window, cx));
    Element whole =
        ui::column().gap(12).padding(16).radius(14).fill(theme.tint_faint).child(std::move(sentence));
    // The row with the prompt and its two buttons exists only while work is chosen, so it goes
    // once either button has taken the choice.
    if (window.memory.of<TidesMemory>().work) whole.add(chosen_work(window, cx));
    return whole;
}

}  // namespace zelk::app
