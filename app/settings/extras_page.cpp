/*
 * Builds the page with the switches for optional extras and, while saved prompts are switched on,
 * a list in which they can be deleted. An action's name leads to its command, and the command's
 * extra to the preference behind the switch. The prompts are read from the store at each drawing,
 * so a deleted one is gone after the redraw that follows.
 */
#include "app/chat/find_bar.h"
#include "app/parts/blocks.h"
#include "app/parts/commands.h"
#include "app/parts/outcome.h"
#include "app/settings/pages.h"
#include "app/state/saved_prompts.h"
#include "background/store/preferences.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// A convenience that can be switched off, with the keys that open it.
Element extra_row(MainWindow& window, Cx& cx, std::string_view action) {
    const Theme& theme = cx.theme();
    const Command& command = command_of(action);
    // An extra named "find" has the preference "extra_find". The lookup below is used unchecked,
    // so an action listed in extras_page needs a command and a preference to match.
    const std::string key = "extra_" + std::string(command.extra);
    // Taken from the preference itself, since a view of the local key would dangle once this
    // returns.
    const std::string_view known = background::preference(key)->key;
    // Only the find extra has something to undo: its bar is closed on a switch either way.
    Element control = preference_switch(
        window, cx, known, "extra-" + std::string(command.extra),
        command.extra != "find" ? nullptr
                                : +[](MainWindow& in, bool) { in.memory.of<FindMemory>().open = false; });
    Element controls = ui::row().gap(12).align(ui::Align::center);
    if (!command.keys.empty())
        controls.add(ui::text(shown_keys(command)).text_size(12.5f).colour(theme.text_muted));
    return preference_row(window, cx, {known}, std::move(controls).child(std::move(control)));
}

// The place just tells the buttons' ids apart; what is deleted is found by the full text, which
// the handler holds as a copy.
Element prompt_row(Cx& cx, const std::string& prompt, size_t place) {
    const Theme& theme = cx.theme();
    return settings_row(
        prompt_preview(prompt), {},
        ui::text_button("prompt-del-" + std::to_string(place), translate("Delete"), false, theme)
            .on_click(cx.listen([prompt](MainWindow& in, Cx& now) {
                remove_prompt(in.app, prompt);
                now.notify();
            })),
        theme);
}

}  // namespace

Element extras_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> extras, prompts;
    for (std::string_view action :
         {"zelk_extras::CommandPalette", "zelk_extras::FindInTask", "zelk_extras::SavedPrompts",
          "zelk_extras::RetryWithModel", "zelk_extras::ExportTask"})
        extras.push_back(extra_row(window, cx, action));
    if (window.store->flag("extra_prompts"))
        for (const std::string& prompt : saved_prompts(*window.store))
            prompts.push_back(prompt_row(cx, prompt, prompts.size()));
    Element page = ui::column()
                       .child(settings_header("Extras"_t, "Turn off what you don't use."_t, theme))
                       .child(settings_section("Extras"_t, std::move(extras), theme));
    // Without prompts the whole section is left out, title and all.
    if (!prompts.empty()) page.add(settings_section("Saved prompts"_t, std::move(prompts), theme));
    return page;
}

}  // namespace zelk::app
