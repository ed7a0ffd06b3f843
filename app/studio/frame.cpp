/*
 * Draws what surrounds a document, from the state its file reports: a bar with name, status and
 * tools, a banner where saving or the file on disk went wrong, and below them a loading sign, a
 * failure or the document's own body. Everything is built anew from that state on each drawing,
 * and nothing is kept here. The buttons act on the file later, so they take copies of the path or
 * a weak pointer instead of references to the view.
 */
#include "app/studio/frame.h"

#include "app/parts/main_window.h"
#include "app/state/composer.h"
#include "app/studio/toolbar.h"
#include "base/files/path.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr float kTurnSeconds = 0.9f;

// The first case that fits wins: nothing before the file is loaded, then read-only, then trouble
// with disk or saving, and only then edits on their way. A file with a failed save thus says "Not
// saved" although it has unsaved edits too.
Element status(const DocumentFileState& file, const Theme& theme) {
    const auto label = [](Phrase words, ui::Colour colour) {
        return ui::text(translate(words)).rigid().text_size(11.5f).colour(colour);
    };
    if (file.load_state != LoadState::loaded) return {};
    // A reason that is set but empty also means read-only, only without a label; name_group then
    // gives no tooltip either.
    if (file.read_only_reason)
        return file.read_only_reason->empty() ? Element() : label("Read only"_t, theme.text_muted);
    if (file.disk_state != DiskState::in_step || file.save_error) return label("Not saved"_t, theme.red);
    return file.unsaved() ? label("Saving"_t, theme.text_muted) : Element();
}

Element name_group(const DocumentFileState& file, const Theme& theme) {
    Element group =
        ui::row()
            .id("st-name")
            .fill_rest()
            .min_width(40)
            .align(ui::Align::baseline)
            .gap(7)
            .padding(ui::Edges{0, 0, 6, 0})
            .child(ui::text(document_file_name(file.path)).ellipsis().text_size(12.5f).colour(theme.text))
            .child(status(file, theme));
    return file.read_only_reason && !file.read_only_reason->empty()
               ? std::move(group).tooltip(*file.read_only_reason)
               : std::move(group);
}

Element bar(MainWindow& window, Cx& cx, const StudioView& view, float width) {
    const Theme& theme = cx.theme();
    const DocumentFileState& file = view.file->state();
    Element bar = ui::row()
                      .id("st-bar")
                      .height(34)
                      .rigid()
                      .padding(12, 0)
                      .gap(2)
                      .align(ui::Align::center)
                      .child(name_group(file, theme));
    // The tools belong to the view and are asked for only once there is content; the two buttons
    // after them need just the path and are there in each load state.
    if (file.load_state == LoadState::loaded) bar = std::move(bar).all(view.tools(window, cx, width));
    return std::move(bar)
        .child(studio_icon_button("st-attach", "attach", false, theme)
                   .tooltip(translate("Add to message"))
                   .on_click(cx.listen([path = file.path](MainWindow& in, Cx& now) {
                       attach_file(in.app, path);
                       show_task_again(in.app);
                       now.notify();
                   })))
        .child(studio_icon_button("st-out", "external", false, theme)
                   .tooltip(translate("Open in another app"))
                   .on_click([path = file.path](ui::PointerEvent&) { open_with_system(path); }));
}

// Empty: all is well.
Element banner(const StudioView& view, const Theme& theme) {
    const DocumentFileState& file = view.file->state();
    const bool changed = file.disk_state == DiskState::changed_on_disk;
    std::string words, error;
    // A failed save and a change on disk can come together. Both are then told, the change in the
    // first line and the error in the second.
    if (file.save_error) error = translate("Could not save: {error}", {{"error", *file.save_error}});
    if (changed)
        words = translate("This file changed on disk while you were editing");
    else if (file.disk_state == DiskState::missing)
        words = translate("This file was moved or deleted");
    if (!words.empty() && !error.empty()) words += "\n";
    words += error;
    // The empty element has no key, and by that document_frame knows to leave the banner out.
    if (words.empty()) return {};
    const auto button = [&](std::string id, Phrase label, bool primary) {
        return ui::text_button(std::move(id), translate(label), primary, theme).height(26).text_size(12);
    };
    // Weak, so that a button still on screen doesn't keep a closed document alive; a click then
    // does nothing.
    const std::weak_ptr<DocumentFile> weak = view.file;
    Element buttons = ui::row().rigid().gap(6);
    if (changed)
        buttons.add(button("st-theirs", "Load the new version"_t, false).on_click([weak](ui::PointerEvent&) {
            if (const auto open = weak.lock()) open->start_load();
        }));
    // A file that can't be edited has nothing of its own to save, so it gets at most the button
    // that loads.
    if (file.editable())
        buttons.add(button("st-mine", changed ? "Keep my version"_t : "Save again"_t, true)
                        .on_click([weak, forced = file.disk_state != DiskState::in_step](ui::PointerEvent&) {
                            if (const auto open = weak.lock()) open->start_save(forced);
                        }));
    return ui::row()
        .id("st-banner")
        .rigid()
        .padding(12, 7)
        .gap(6)
        .wrap()
        .align(ui::Align::center)
        .fill(theme.panel)
        .child(ui::text(std::move(words)).grow().basis(200).min_width(200).text_size(12).colour(theme.text))
        .child(std::move(buttons));
}

Element failure(const std::string& reason, const Theme& theme) {
    return ui::column()
        .id("st-failed")
        .fill_rest()
        .centred()
        .gap(4)
        .padding(28, 0)
        .child(ui::text({.text = translate("This file can't be shown"), .align = ui::Align::center})
                   .text_size(13)
                   .colour(theme.text))
        .child(ui::text({.text = reason, .align = ui::Align::center}).text_size(12).colour(theme.text_muted));
}

}  // namespace

Element loading_sign(const Theme& theme) {
    return ui::column().fill_rest().centred().child(
        ui::pulse(ui::icon("loading", 14, theme.text_muted), "st-load", 0.35f, kTurnSeconds));
}

std::string document_file_name(std::string_view path) {
    // absolute_path keeps ".." in a path, so it can turn up as the last part; it names no file and
    // gives an empty text.
    const std::string_view name = file_name(path);
    return name == ".." ? std::string() : printable(name);
}

Element document_frame(MainWindow& window, Cx& cx, const StudioView& view, float width) {
    const Theme& theme = cx.theme();
    view.file->look();
    const DocumentFileState& file = view.file->state();
    Element frame = ui::column().id("st-frame").fill_rest().child(bar(window, cx, view, width));
    // Added before the load state is looked at, so the banner also stands above a loading sign or
    // a failure.
    if (Element wrong = banner(view, theme); !wrong.key.empty()) frame.add(std::move(wrong));
    switch (file.load_state) {
        case LoadState::loading: return std::move(frame).child(loading_sign(theme));
        case LoadState::failed: return std::move(frame).child(failure(file.load_error, theme));
        // Only a loaded file gets as far as the view's body; the other two states have returned by
        // then.
        case LoadState::loaded: break;
    }
    return std::move(frame).child(view.body(window, cx, width));
}

}  // namespace zelk::app
