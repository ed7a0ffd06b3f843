#include "app/files/viewer.h"

#include "app/browser/browser.h"
#include "app/browser/browser_tab.h"
#include "app/files/files_tab.h"
#include "app/office/office_view.h"
#include "app/panel/panel.h"
#include "app/parts/main_window.h"
#include "app/parts/pictures.h"
#include "app/state/composer.h"
#include "app/studio/document_watch.h"
#include "app/studio/documents.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/opener.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kMostLines = 2000;
constexpr int kLongestPicture = 2048;

bool is_picture(std::string_view path) {
    return is_one_of(lower_ascii(file_ending(path)), {"png", "jpg", "jpeg", "gif", "webp"});
}

struct ReadFile {
    std::string message;  // in place of lines
    std::vector<CodeLine> lines;
    std::shared_ptr<const OfficeDocument> document;
};

ReadFile read_office_file(const std::string& path, const Cancel& cancel) {
    auto document = load_office_document(path, {}, cancel);
    if (!document) return {document.error().text, {}, nullptr};
    return {{}, {}, std::make_shared<const OfficeDocument>(std::move(*document))};
}

ReadFile read_lines(const std::string& path) {
    const auto preview = read_text_preview(path);
    if (!preview) return {translate("Binary file"), {}, nullptr};
    std::vector<std::string_view> lines = split_lines(preview->text);
    const bool cut = preview->truncated || lines.size() > kMostLines;
    lines.resize(std::min(lines.size(), kMostLines));
    ReadFile file{{}, code_lines(lines, path), nullptr};
    if (cut) file.lines.push_back({translate("Preview truncated"), {}});
    return file;
}

Element header(const FilesMemory& memory, const std::string& root, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string path = printable(relative_to(root, memory.open));
    const size_t name = path.rfind('/') + 1;
    Element words = ui::column().fill_rest().child(ui::text(path.substr(name))
                                                       .ellipsis()
                                                       .text_size(13, 18)
                                                       .weight(ui::Weight::medium)
                                                       .colour(theme.text));
    if (name > 1)
        words.add(
            ui::text(path.substr(0, name - 1)).ellipsis().text_size(11.5f, 16).colour(theme.text_muted));
    return ui::row()
        .rigid()
        .padding(ui::Edges{10, 0, 12, 8})
        .gap(6)
        .align(ui::Align::center)
        .child(ui::icon_button("fv-back", "arrow-left", 14, theme)
                   .tooltip(translate("Back"))
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       auto& files = in.memory.of<FilesMemory>();
                       files.reading = {};
                       files.open.clear();
                       files.watched = {};
                       files.lines.clear();
                       files.document.reset();
                       now.notify();
                   })))
        .child(std::move(words))
        .child(ui::icon_button("fv-ext", "external", 14, theme)
                   .tooltip(translate("Open in another program"))
                   .on_click([file = memory.open](ui::PointerEvent&) { open_with_system(file); }));
}

Element line_row(const FilesMemory& memory, size_t i, const Theme& theme) {
    return ui::row()
        .height(18)
        .padding(16, 0)
        .gap(12)
        .child(ui::text({.text = std::to_string(i + 1), .align = ui::Align::end})
                   .width(32)
                   .rigid()
                   .colour(theme.text_faint))
        .child(code_line(memory.lines[i], theme).rigid());
}

}  // namespace

void read_open_file(MainWindow& window, Cx& cx, std::string path, bool shows) {
    // Until it has been read, what showed stays.
    window.memory.of<FilesMemory>().reading = cx.run(
        [path](const Cancel& cancel) {
            if (is_picture(path)) return ReadFile();
            return is_office_document_path(path) ? read_office_file(path, cancel) : read_lines(path);
        },
        [path, shows](MainWindow& in, Cx& now, ReadFile file) {
            auto& files = in.memory.of<FilesMemory>();
            if (std::exchange(files.open, path) != path) {
                files.text.to({0, 0});
                files.watched = watch_file(in, path, now.listen([path](MainWindow& window, Cx& then) {
                    read_open_file(window, then, path, false);
                }));
            }
            files.lines = std::move(file.lines);
            files.message = std::move(file.message);
            files.document = std::move(file.document);
            if (shows) show_panel_tab(in, now, {"files", {}});
            now.notify();
        });
}

ui::Subscription watch_file(MainWindow& window, const std::string& path, std::function<void()> changed) {
    struct Watch {
        DocumentWatch of_files;
    };
    return window.memory.of<Watch>().of_files.watch(path, std::move(changed));
}

void open_in_panel(MainWindow& window, Cx& cx, const std::string& path) {
    if (!open_studio_document(window, cx, path)) read_open_file(window, cx, path, true);
}

Element office_body(Cx& cx, std::shared_ptr<const OfficeDocument> document, std::string id) {
    OfficeDocView view{std::move(document), std::move(id), {}};
    if (std::holds_alternative<PdfDocument>(view.document->holds) && Browser::shows_pdf())
        view.on_open = cx.listen([](MainWindow& in, Cx& now, const std::string& address) {
            open_in_browser(in, now, address + "#navpanes=0");  // the pages alone: there is little room
        });
    return office_view(view, cx);
}

Element file_viewer(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<FilesMemory>();
    Element all =
        ui::column().id("file-viewer").fill_rest().child(header(memory, current_folder(window.app), cx));
    if (is_picture(memory.open)) {
        const ui::Image shown = picture_of(window, cx, memory.open, kLongestPicture);
        if (is_no_picture(window, memory.open, kLongestPicture))
            return std::move(all).child(
                empty_tab("fv-none", "image", translate("This file can't be shown"), theme));
        return std::move(all).child(
            ui::column().fill_rest().padding(ui::Edges{16, 0, 16, 16}).child(ui::picture(shown).fill_rest()));
    }
    if (memory.document) return std::move(all).child(office_body(cx, memory.document, "file-office"));
    if (!memory.message.empty())
        return std::move(all).child(empty_tab("fv-none", "file", memory.message, theme));
    return std::move(all).child(
        ui::fade_in(ui::rows(memory.text, memory.lines.size(), 18,
                             [&memory, theme](size_t i) { return line_row(memory, i, theme); })
                        .id("fv-list")
                        .fill_rest()
                        .mono()
                        .text_size(12, 18)
                        .colour(theme.text_soft),
                    "fv-body", 4));
}

}  // namespace zelk::app
