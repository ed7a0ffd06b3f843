#include "app/chat/composer_view.h"

#include "app/config/language.h"
#include "app/state/composer.h"
#include "app/state/submit.h"
#include "app/state/turn.h"
#include "app/window/main_window.h"
#include "base/text/cut.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

Element attachment(Cx& cx, const std::string& path) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("chip", path)
        .height(26)
        .padding(ui::Edges{9, 0, 5, 0})
        .gap(6)
        .align(ui::Align::center)
        .radius(9)
        .fill(theme.tint_faint)
        .text_size(12)
        .colour(theme.text_soft)
        .child(ui::icon("file", 12, theme.text_muted))
        .child(ui::text(path.substr(path.rfind('/') + 1)).ellipsis())
        .child(ui::row()
                   .size(16, 16)
                   .centred()
                   .radius(5)
                   .cursor(ui::Cursor::hand)
                   .hover({.fill = theme.tint_soft})
                   .on_click(cx.listen([path](MainWindow& window, Cx& now) {
                       remove_attachment(window.app, path);
                       now.notify();
                   }))
                   .child(ui::icon("x", 10, theme.text_muted)));
}

Element send_or_stop(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const bool stops = thread && thread->running && trim(window.app.composer.text).empty();
    const bool ready = stops || !trim(window.app.composer.text).empty();
    return ui::row()
        .id(stops ? "stop" : "send")
        .size(30, 30)
        .rigid()
        .centred()
        .radius(ui::kRound)
        .fill(ready ? theme.accent : theme.tint_soft)
        .cursor(ui::Cursor::hand)
        .hover({.opacity = 0.88f})
        .on_click(cx.listen([stops](MainWindow& in, Cx& now) {
            if (stops)
                stop_current_task(in.app);
            else
                submit_composer_message(in.app, in.app.composer.text);
            now.notify();
        }))
        .child(ui::icon(stops ? "stop" : "arrow-up", 15, ready ? theme.on_accent : theme.text_faint));
}

}  // namespace

void connect_composer(MainWindow& window, Cx& cx) {
    const auto& input = window.composer.input;
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(input, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            composer_edited(in.app, std::string(in.composer.input->text()));
            now.notify();
        }));
    window.subscriptions.push_back(
        cx.subscribe<ui::Submitted>(input, [](MainWindow& in, Cx& now, const ui::Submitted& said) {
            submit_composer_message(in.app, said.text);
            now.notify();
        }));
    window.subscriptions.push_back(
        cx.subscribe<ui::ImagePasted>(input, [](MainWindow& in, Cx& now, const ui::ImagePasted& image) {
            attach_file(in.app, image.path);
            now.notify();
        }));
}

Element composer_view(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    ComposerMemory& memory = window.composer;
    if (std::exchange(memory.taken_over, window.app.composer.replaced) != window.app.composer.replaced)
        memory.input.cell().value.set_text(window.app.composer.text);
    if (std::exchange(window.app.focus_composer, false))
        if (auto in = cx.window()) in->focus(memory.input->focus);

    Element card = ui::column()
                       .id("composer")
                       .width(ui::percent(100))
                       .max_width(760)
                       .padding(ui::Edges{16, 12, 10, 10})
                       .gap(8)
                       .radius(22)
                       .fill(theme.surface)
                       .border(1, theme.tint_faint);
    if (!window.app.composer.attached_paths.empty()) {
        Element files = ui::row().gap(6).wrap();
        for (const std::string& path : window.app.composer.attached_paths) files.add(attachment(cx, path));
        card.add(std::move(files));
    }
    card.add(ui::text_input(memory.input, cx));
    card.add(
        ui::row().align(ui::Align::center).justify(ui::Justify::end).gap(6).child(send_or_stop(window, cx)));
    return ui::column()
        .rigid()
        .align(ui::Align::center)
        .padding(ui::Edges{24, 0, 24, 18})
        .child(std::move(card));
}

}  // namespace zelk::app
