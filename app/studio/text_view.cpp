/*
 * Shows a Markdown, SVG or HTML document as source in an editor, as a page or picture made from
 * it, or as both side by side. DocumentFile loads and saves through reader() and writer(), and the
 * editor's text is what everything else is made from. The editor counts its changes: `seen` tells
 * edits from text read from disk, and `followed` tells whether the reading side is up to date.
 * Drawing the reading side is what starts its work, so nothing is made while just the source
 * shows. HTML has no reading side here and opens in the browser instead.
 */
#include "app/studio/text_view.h"

#include "app/browser/browser.h"
#include "app/browser/browser_tab.h"
#include "app/browser/film_page.h"
#include "app/parts/main_window.h"
#include "app/studio/reading_pane.h"
#include "app/studio/svg_pane.h"
#include "app/studio/text_document.h"
#include "app/studio/toolbar.h"
#include "background/engine/launch.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/input/code_editor.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;
using ui::Element;

constexpr auto kTypingPause = 120ms;  // before what is written shows as read
constexpr float kRoomForBoth = 640;
constexpr int kLeastPicture = 8;
// Far more than the editor takes, as a picture can't be drawn from the first part of its file.
constexpr size_t kMostSvg = 32 << 20;
constexpr size_t kFirstPart = 64 << 10;  // of a long document, which shows while the rest is read

enum class TextKind : uint8_t { markdown, svg, html };
enum class TextMode : uint8_t { read, write, both };

struct TextView {
    std::shared_ptr<DocumentFile> file;
    TextKind kind = TextKind::markdown;
    TextMode mode = TextMode::read;
    ui::Focus focus;  // of the view while only its reading side shows
    // The view may load before it has a window, so the wish for focus is kept until text_body()
    // can meet it.
    bool first_load = true, takes_focus = false;

    ui::Entity<ui::CodeEditor> editor;
    ui::Subscription edits;
    uint64_t seen = 0;  // changes of the editor's text that are counted as edits, or were read from disk
    // Null when the file had no carriage returns.
    std::shared_ptr<const std::string> as_read;
    bool had_bom = false, crlf = false;

    // What the text makes, followed as long as it shows.
    ReadingPane page;
    SvgPane picture;
    // Starts at a number that the count of changes doesn't reach, so the first drawing finds the
    // reading side out of date.
    uint64_t followed = ~uint64_t{0};  // the change that it shows, or will in a moment
    bool at_once = true;               // it was read from disk, not typed
    // One slot for the wait and for the work, so a newer step takes the place of the one before.
    ui::Task following;
};
using TextCx = ui::Cx<TextView>;

// Puts a document that was read from disk into the editor, at the first load and at each later
// one. The mode is chosen at the first load alone, so a reload doesn't change what the user has
// picked.
void take_document(TextView& view, TextDocument document) {
    view.as_read = std::move(document.as_read);
    view.had_bom = document.had_bom;
    view.crlf = document.crlf;
    ui::CodeEditor& editor = view.editor.cell().value;
    editor.read_only = document.read_only_reason.has_value();
    if (std::exchange(view.first_load, false)) {
        // An empty document has nothing to read, so it opens for writing, unless it can't be
        // edited.
        if (trim(document.text).empty() && !editor.read_only) view.mode = TextMode::write;
        view.takes_focus = view.mode == TextMode::write;
        editor.load(std::move(document.text));
    } else {
        editor.become(document.text);
    }
    // Has to come after the text is in: text_edited() then finds the same count and schedules no
    // save for what came from disk.
    view.seen = editor.buffer().changes();
    view.followed = ~uint64_t{0};  // also what lies beyond the text may be new
    view.at_once = true;
}

// Reads the file without touching the view, which changes when `install` is called. The view is
// held weakly, so one that was closed meanwhile is left alone.
DocumentReader reader(const ui::Weak<TextView>& weak) {
    return [weak](const std::string& path, const Cancel&) -> Result<ReadDocument> {
        auto read = std::make_shared<TextDocument>(TRY(load_text_document(path)));
        ReadDocument document;
        document.read_only_reason = read->read_only_reason;
        document.digest = read->digest;
        // The function has to be copyable, hence the shared pointer. It moves the text out, so it
        // is good for one call.
        document.install = [weak, read] {
            weak.update([&](TextView& view, TextCx&) { take_document(view, std::move(*read)); });
        };
        return document;
    };
}

DocumentWriter writer(const TextView& view) {
    // Copies the text now, so typing that goes on during a save doesn't change what is written.
    return [text = std::make_shared<const std::string>(view.editor->text()), as_read = view.as_read,
            with_bom = view.had_bom, crlf = view.crlf]() -> Result<std::string> {
        // A null `as_read` becomes an empty view, for which encode_text_for_save() writes the
        // edited text as it is.
        return encode_text_for_save(as_read ? std::string_view(*as_read) : std::string_view(), *text,
                                    with_bom, crlf);
    };
}

void text_edited(TextView& view, TextCx&) {
    // After an undo without history nothing has changed.
    const uint64_t changes = view.editor->buffer().changes();
    // Stores the new count and compares the old one: from 7 to 8 schedules a save, 7 again does
    // not.
    if (std::exchange(view.seen, changes) != changes) view.file->schedule_autosave();
}

// The reading side.

void read_page(TextView& view, TextCx& cx, size_t most) {
    const std::string_view all = view.editor->text();
    const bool whole = all.size() <= most;
    // Cuts at the last blank line within the limit, so that no paragraph is torn. If there is
    // none, rfind() gives npos and the part is the whole text.
    const std::string_view part = whole ? all : all.substr(0, all.rfind("\n\n", most));
    // The work gets its own copy of the text, as the editor may change while it runs. The earlier
    // blocks go along so that read_changed() can compare with them.
    view.following = cx.run([before = view.page.blocks,
                             text = std::string(part)](const Cancel&) { return read_changed(before, text); },
                            [whole](TextView& in, TextCx& now, ChangedBlocks changed) {
                                take_changed(in.page, std::move(changed));
                                if (!whole) read_page(in, now, std::string::npos);
                                now.notify();
                            });
}

void draw_picture(TextView& view, TextCx& cx, const background::AppStore& store) {
    // Of a large file the editor has only the first part.
    const std::string whole = view.file->state().read_only_reason ? view.file->path() : std::string();
    view.following = cx.run(
        [program = background::engine_command(store, {}), svg = std::string(view.editor->text()), whole,
         width = view.picture.width, height = view.picture.height](const Cancel& stop) {
            if (whole.empty()) return draw_document(program, svg, width, height, stop);
            const auto file = read_file_prefix(whole, kMostSvg);
            if (!file) return DrawnSvg{{}, translated_notice(file.error())};
            return draw_document(program, file->bytes, width, height, stop);
        },
        [](TextView& in, TextCx& now, DrawnSvg drawn) {
            // If drawing fails, the last picture stays and the error is set beside it. A
            // half-typed tag therefore doesn't empty the pane.
            if (drawn.picture) in.picture.picture = std::move(drawn.picture);
            in.picture.error = std::move(drawn.error);
            now.notify();
        });
}

// Runs `make` now, or once nobody has typed for a moment.
template <typename Make>
void follow(TextView& view, TextCx& cx, Make make) {
    // Noted before the work is done, so that frames drawn in the meantime don't start it again.
    view.followed = view.editor->buffer().changes();
    // Text from disk is made at once. After typing, each new change replaces the wait: with
    // letters at 0 and 80 ms, work begins at about 200 ms.
    if (std::exchange(view.at_once, false))
        make(view, cx);
    else
        view.following = cx.after(kTypingPause, make);
}

void follow_picture(TextView& view, TextCx& cx, const background::AppStore& store, int width, int height) {
    // Skips a pane that has no real size yet; its next size brings another call.
    if (width < kLeastPicture || height < kLeastPicture) return;
    // The pane reports its size again and again; without this check the same picture would be
    // drawn each time.
    if (view.followed == view.editor->buffer().changes() && view.picture.width == width &&
        view.picture.height == height)
        return;
    view.picture.width = width, view.picture.height = height;
    // The store is held by reference through the wait, so it has to outlive the view's task.
    follow(view, cx, [&store](TextView& in, TextCx& now) { draw_picture(in, now, store); });
}

Element produced(TextView& view, TextCx& cx, MainWindow& window, Cx& in_window) {
    if (view.kind == TextKind::markdown) {
        if (view.followed != view.editor->buffer().changes())
            follow(view, cx, [](TextView& in, TextCx& now) {
                // With no blocks yet, a first part shows quickly. Later changes are read whole,
                // since the old page stays up until the new one is ready.
                read_page(in, now, in.page.blocks->empty() ? kFirstPart : std::string::npos);
            });
        return reading_pane(window, in_window, view.page, view.file->path());
    }
    // An SVG is drawn for a given size, which is known only when the pane is laid out, so the work
    // starts from this callback.
    return svg_pane(view.picture, cx, [weak = cx.weak(), &store = *window.store](int width, int height) {
        weak.update([&](TextView& in, TextCx& now) { follow_picture(in, now, store, width, height); });
    });
}

// The bar and the panes.

TextMode shown_mode(const TextView& view, float width) {
    if (view.kind == TextKind::html) return TextMode::write;
    // In a narrow panel "both" shows as the source, but the choice is kept: at 600 wide the editor
    // shows alone, and at 640 both are back.
    return view.mode == TextMode::both && width < kRoomForBoth ? TextMode::write : view.mode;
}

void choose_mode(TextView& view, TextCx& cx, TextMode mode) {
    view.mode = mode;
    // Focus follows what is on screen, or keys would go to a pane that no longer shows.
    if (const auto window = cx.window())
        window->focus(mode == TextMode::read ? view.focus : view.editor->focus);
    cx.notify();
}

Element web_button(const TextView& view, Cx& in_window) {
    const std::string address = file_address(view.file->path());
    // Decides the label alone; the click does the same in both cases.
    const bool beside = Browser::of_window().reaches(address);
    return studio_text_button("tx-web", translate(beside ? "Preview"_t : "Open in browser"_t), false,
                              in_window.theme())
        .tooltip(translate("The preview follows every save"))
        .on_click(in_window.listen(
            [address](MainWindow& window, Cx& cx) { open_in_browser(window, cx, address); }));
}

std::vector<Element> text_tools(TextView& view, TextCx& cx, MainWindow&, Cx& in_window, float width) {
    const ui::Theme& theme = cx.theme();
    std::vector<Element> tools;
    if (view.kind == TextKind::html) {
        tools.push_back(web_button(view, in_window));
        return tools;
    }
    const bool is_picture = view.kind == TextKind::svg;
    // The button of what really shows is lit, so a narrow view set to "both" lights the source.
    const TextMode shown = shown_mode(view, width);
    const auto add = [&](std::string id, Phrase label, TextMode mode) {
        tools.push_back(
            studio_text_button(std::move(id), translate(label, {{"mode", ""}}), shown == mode, theme)
                .on_click(cx.listen([mode](TextView& in, TextCx& now) { choose_mode(in, now, mode); })));
    };
    // A tool's "Read" says what was done: in other languages that is another word.
    add("tx-read", is_picture ? "Picture"_t : "{mode}Read"_t, TextMode::read);
    add("tx-write", is_picture ? "Source"_t : "Write"_t, TextMode::write);
    if (width >= kRoomForBoth) add("tx-both", "Both"_t, TextMode::both);
    // Undo belongs to the editor, so it is offered where the editor shows and may be changed.
    if (shown != TextMode::read && !view.file->state().read_only_reason)
        tools.push_back(
            studio_icon_button("tx-undo", "st-undo", false, theme)
                .tooltip(translate("Undo"))
                .on_click(cx.listen([](TextView& in, TextCx&) { in.editor.cell().value.undo(); })));
    return tools;
}

Element text_body(TextView& view, TextCx& cx, MainWindow& window, Cx& in_window, float width) {
    const TextMode mode = shown_mode(view, width);
    // The window is checked first: without one the wish for focus stays. With one it is cleared,
    // so later frames don't pull the focus back.
    if (const auto screen = cx.window(); screen && std::exchange(view.takes_focus, false))
        screen->focus(view.editor->focus);
    // Takes Ctrl+S before the editor sees it, in each mode. With Shift the key is passed on.
    Element body = ui::row().id("tx-body").fill_rest().on_key_first(
        cx.listen([](TextView& in, TextCx&, ui::KeyEvent& event) {
            if (event.key != "s" || !event.with.control || event.with.shift) return;
            in.file->start_save(false);
            event.stop();
        }));
    // The editor has a focus of its own; when it doesn't show, the body needs one to receive keys.
    if (mode == TextMode::read) body = std::move(body).focus(view.focus);
    if (mode != TextMode::read)
        body.add(ui::row().id("tx-source").fill_rest().child(ui::code_editor(view.editor, cx)));
    if (mode != TextMode::write) {
        // Besides building the pane, produced() starts the work for it when the text has changed.
        Element side = ui::row().id("tx-made").fill_rest().child(produced(view, cx, window, in_window));
        const ui::Colour tint = cx.theme().tint_faint;  // a little apart; tables in it still stand out
        if (mode == TextMode::both)
            side = std::move(side).fill(tint.faded(0.3f)).border(ui::Edges{1, 0, 0, 0}, tint);
        body.add(std::move(side));
    }
    return body;
}

TextKind kind_of(const std::string& path) {
    if (document_kind(path) == DocumentKind::doc) return TextKind::markdown;
    // Whatever is neither a Markdown document nor an SVG is treated as HTML, source alone.
    return equal_ignoring_case(file_ending(path), "svg") ? TextKind::svg : TextKind::html;
}

}  // namespace

StudioView open_text_view(const std::string& path) {
    auto view = ui::Entity<TextView>::make();
    view.update([&](TextView& in, TextCx& cx) {
        in.kind = kind_of(path);
        // Set before loading, so that the first load also gives the editor the focus.
        if (in.kind == TextKind::html) in.mode = TextMode::write;
        in.editor = ui::make_code_editor(in.kind == TextKind::markdown ? "markdown" : "html");
        in.edits = cx.subscribe<ui::EditorChanged>(in.editor, text_edited);
        // The view owns the file, so the file's functions hold the view weakly; strong references
        // would keep both alive for good.
        in.file = DocumentFile::make(
            path, {.load = [weak = cx.weak()] { return reader(weak); },
                   .save = [weak = cx.weak()] { return writer(*weak.lock()); },
                   .hand =
                       [weak = cx.weak()] {
                           return weak.lock()->editor->marked().empty() ? Hand::free : Hand::moves;
                       }});
    });
    return studio_view(view, text_tools, text_body);
}

}  // namespace zelk::app
