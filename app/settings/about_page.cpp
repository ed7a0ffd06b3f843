/*
 * Builds the settings page with the program's mark and version, its updates and news, and a row on
 * the last crash. The row looks up the newest report each time the page is built, and its buttons
 * open or copy that report. Copying sets a flag in the window's memory and asks for a redraw,
 * which is how the button gets its other label.
 */
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/settings/pages.h"
#include "app/settings/updates_section.h"
#include "app/state/crash_reports.h"
#include "base/files/file.h"
#include "base/process/opener.h"
#include "base/text/interface_language.h"
#include "base/version.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Lives in the window's memory because the elements are built anew for each drawing and can't keep
// it themselves.
struct AboutMemory {
    bool report_copied = false;  // that of the last crash
};

// Without a report the row still appears, with an empty row in place of the buttons.
Element crash_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto crash = newest_crash_report();
    if (!crash)
        return settings_row(translate("No crashes"),
                            translate("Reports stay on this computer. Nothing is sent."), ui::row(), theme);
    Element buttons = ui::row().gap(8);
    // The handler runs after this function has returned, so it holds its own copy of the path.
    buttons.add(ui::text_button("crash-show", translate("Show file"), false, theme)
                    .on_click([path = crash->path](ui::PointerEvent&) { open_with_system(path); }));
    const bool copied = window.memory.of<AboutMemory>().report_copied;
    buttons.add(
        ui::text_button("crash-copy", translate(copied ? "Report copied"_t : "Copy report"_t), true, theme)
            .on_click(cx.listen([crash](MainWindow& in, Cx& now) {
                // The report is read at the click, not while the page is built, so drawing the
                // page doesn't load its text.
                ui::Application::current().copy(read_file(crash->path, 1 << 20).value_or(""));
                in.memory.of<AboutMemory>().report_copied = true;
                now.notify();
            })));
    return settings_row(translate("Last crash"), crash_age(*crash), std::move(buttons), theme);
}

}  // namespace

Element about_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> crashes;
    crashes.push_back(crash_row(window, cx));
    return ui::column()
        .child(ui::column()
                   .padding(ui::Edges{0, 24, 0, 28})
                   .gap(18)
                   .align(ui::Align::center)
                   .child(ui::icon("mark", 112, theme.text).height(58.8f))
                   .child(ui::icon("wordmark", 128.8f, theme.text).height(34))
                   .child(ui::text(translate("by {company}", {{"company", "Brantel"}}))
                              .text_size(13.5f, 19)
                              .colour(theme.text_secondary))
                   .child(ui::text(translate("Version {version}", {{"version", ZELK_WINDOW_VERSION}}))
                              .text_size(12, 18)
                              .colour(theme.text_muted)))
        .child(updates_section(window, cx))
        .child(news_section(theme))
        .child(settings_section("Crash reports"_t, std::move(crashes), theme));
}

}  // namespace zelk::app
