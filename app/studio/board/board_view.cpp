/*
 * Shows a board file in the studio and turns pointer, wheel and keys into calls on a BoardEditor.
 * open_board_view makes the view and gives its DocumentFile the functions that load, save and
 * settle it. body draws the canvas and lays the hint, the text field, the notice and the dock over
 * it. While an item's text is edited it lives in the field: begin_text fetches it and end_text
 * puts it back, so end_text has to run before a step that needs the typed words on the board.
 * Handlers call notify to have their changes drawn.
 */
#include "app/studio/board/board_view.h"

#include <algorithm>
#include <cmath>

#include "app/studio/board/board_editor.h"
#include "app/studio/board/board_painting.h"
#include "app/studio/board/board_svg.h"
#include "app/studio/read_document.h"
#include "app/studio/toolbar.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/files/user_file.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;
using Tool = BoardEditor::Tool;

constexpr float kLinePixels = 24;  // for a notch of the wheel

struct BoardView {
    std::shared_ptr<DocumentFile> file;
    BoardEditor board;
    BoardPainter painter;
    ui::Entity<ui::TextInput> text;  // of the item that is edited
    ui::Focus focus;                 // the canvas
    // Wheel and pinch subtract its corner to get from the window to the canvas, and the text field
    // is kept inside its size.
    ui::Box place;                   // of the canvas, as last drawn
    ui::Scroll menu_scroll;
    // One string for both menus, so that opening one closes the other.
    std::string menu;  // "bd-more", "bd-color" or none
    // space_held makes a left press pan. had_bom remembers a byte order mark at the start of the
    // file, so that saving can write it again.
    bool space_held = false, had_bom = false;
    // first_load falls with the first load, so that a later one never takes the keys; takes_focus
    // waits for the next body, which uses it up.
    bool first_load = true, takes_focus = false;
    ui::Task exporting;
};
using BoardCx = ui::Cx<BoardView>;

struct ToolRow {
    std::string_view id;
    Phrase label;
    Tool tool;
    // Must be a small letter from a to z: it is compared with the key as it is, and the tooltip
    // makes it a capital by its distance from a, v to V. No two rows may share one, as the first
    // that fits wins.
    char letter;
};
constexpr ToolRow kTools[] = {
    {"st-select", "Select"_t, Tool::select, 'v'},  {"st-pen", "Pen"_t, Tool::pen, 'p'},
    {"st-box", "Box"_t, Tool::box, 'r'},           {"st-ellipse", "Ellipse"_t, Tool::ellipse, 'o'},
    {"st-arrow", "Arrow"_t, Tool::arrow, 'a'},     {"st-text", "Text"_t, Tool::text, 't'},
    {"st-note", "Sticky note"_t, Tool::note, 's'},
};

void focus_canvas(const BoardView& view, const BoardCx& cx) {
    if (const auto window = cx.window()) window->focus(view.focus);
}

// An item's text goes from the board to the field, and back.
void begin_text(BoardView& view, BoardCx& cx) {
    // Nothing is found unless an item is edited, so this can follow a press or a release without a
    // check.
    const BoardItem* item = view.board.find(view.board.editing());
    if (!item) return;
    view.text.cell().value.set_text(item->text);
    if (const auto window = cx.window()) window->focus(view.text->focus);
}
// Does nothing where no item is edited, so handlers can call it first in any case.
void end_text(BoardView& view) {
    if (!view.board.editing().empty()) view.board.end_text(view.text->text());
}

// Loads in two parts: the returned function reads and checks the file without touching the view,
// and install puts the finished board into it. A file that fails on the way returns its error, and
// the view stays as it was.
DocumentReader reader(const ui::Weak<BoardView>& weak) {
    return [weak](const std::string& path, const Cancel&) -> Result<ReadDocument> {
        FilePrefix file = TRY(read_file_prefix(path, kMostBoardBytes));
        // At most kMostBoardBytes are asked for. What isn't whole is longer, and a part of a board
        // must not be opened, as saving would lose the rest.
        if (!file.whole) return fail("FileTooLarge", translate("This file is too large to open here"));
        ReadDocument document;
        // Has to come before the next step, which moves the bytes away. The digest is of the bytes
        // as read, before they are decoded.
        document.digest = sha256(file.bytes);
        DecodedText text = TRY(decode_document_text(std::move(file.bytes)));
        auto board = std::make_shared<Board>(TRY(read_board(std::move(text.text))));
        document.install = [weak, board, had_bom = text.had_bom] {
            weak.update([&](BoardView& view, BoardCx&) {
                view.had_bom = had_bom;
                view.board.editable = true;
                view.board.load(std::move(*board));
                // One that was just made has the keys.
                view.takes_focus = std::exchange(view.first_load, false) && view.board.items().empty();
            });
        };
        return document;
    };
}

// -- the canvas

void press(BoardView& view, BoardCx& cx, ui::PointerEvent& event) {
    // Other buttons go on to whoever else listens, as the event isn't stopped.
    if (event.button != ui::PointerEvent::left && event.button != ui::PointerEvent::middle) return;
    // Comes first, as the press may pick another item and the words in the field belong to the
    // former one.
    end_text(view);
    view.board.press({.at = {event.inside.x, event.inside.y},
                      .pans = event.button == ui::PointerEvent::middle || view.space_held,
                      .shift = event.with.shift,
                      .clicks = event.clicks});
    // The canvas gets the keys first and then the field, if the press began a text. The other way
    // round the field would lose them at once, and losing them ends its text.
    focus_canvas(view, cx);
    begin_text(view, cx);
    event.stop();
    cx.notify();
}

void drag(BoardView& view, BoardCx& cx, ui::PointerEvent& event) {
    if (view.board.drag() == BoardEditor::Drag::none) return;
    view.board.move({event.inside.x, event.inside.y}, event.with.shift);
    cx.notify();
}

void drag_end(BoardView& view, BoardCx& cx, ui::PointerEvent&) {
    if (view.board.drag() == BoardEditor::Drag::none) return;
    view.board.release();
    // Letting go may leave an item in editing, and its text then goes to the field.
    begin_text(view, cx);
    cx.notify();
}

void wheel(BoardView& view, BoardCx& cx, ui::WheelEvent& event) {
    double x = event.pixels.x + event.lines.x * kLinePixels, y = event.pixels.y + event.lines.y * kLinePixels;
    if (event.with.control || event.with.command) {
        // The exponential makes turns cancel out: one line is 24 pixels and gives exp(0.096),
        // about 1.10, and one line back gives exp(-0.096), which restores the zoom. The point that
        // stays put is given relative to the canvas.
        view.board.zoom_about(std::exp(0.004 * y), {event.at.x - view.place.x, event.at.y - view.place.y});
    } else {
        // Shift turns an upright wheel sideways. Where the event already has a sideways part it is
        // left alone, or it would be turned back.
        if (event.with.shift && x == 0) std::swap(x, y);
        view.board.pan_by(-x, -y);
    }
    event.stop();
    cx.notify();
}

void pinch(BoardView& view, BoardCx& cx, ui::PinchEvent& event) {
    view.board.zoom_about(event.factor, {event.at.x - view.place.x, event.at.y - view.place.y});
    event.stop();
    cx.notify();
}

// Returns whether the key was used; key then stops the event. 1.25 and 0.8 undo each other, and 1
// / zoom leads to a zoom of 1, as 0.4 does from 2.5. Redo is asked before undo, since z with shift
// would otherwise undo.
bool command_key(BoardView& view, const ui::KeyEvent& event) {
    BoardEditor& board = view.board;
    const std::string_view key = event.key;
    if (key == "+" || key == "=")
        board.zoom_about_middle(1.25);
    else if (key == "-")
        board.zoom_about_middle(0.8);
    else if (key == "0")
        board.zoom_about_middle(1 / board.zoom());
    else if (key == "a")
        board.select_all();
    else if (key == "d")
        board.duplicate();
    else if (key == "s")
        view.file->start_save(false);
    else if (key == "y" || (key == "z" && event.with.shift))
        board.redo();
    else if (key == "z")
        board.undo();
    else
        return false;
    return true;
}

bool plain_key(BoardView& view, BoardCx& cx, const ui::KeyEvent& event) {
    BoardEditor& board = view.board;
    const std::string_view key = event.key;
    const float step = event.with.shift ? 10 : 1;
    // The length is checked because names of keys begin with letters too: right would pick the box
    // and space the sticky note.
    for (const ToolRow& row : kTools)
        if (key.size() == 1 && key[0] == row.letter) return board.tool = row.tool, true;
    // nudge decides whether the key counts as used; if it returns false, the event goes on.
    if (key == "up") return board.nudge(0, -step);
    if (key == "down") return board.nudge(0, step);
    if (key == "left") return board.nudge(-step, 0);
    if (key == "right") return board.nudge(step, 0);
    if (key == "space") return view.space_held = true;
    if (key == "delete" || key == "backspace") return board.remove(), true;
    if (key == "escape") {
        board.tool = Tool::select;
        board.select_nothing();
        return true;
    }
    // Enter opens the text of a single selected item; with several or none it is used up without
    // effect. The editor gets a copy of the id, which doesn't depend on the item staying as it is.
    if (key != "enter") return false;
    if (const BoardItem* item = board.only_selected()) board.begin_text(std::string(item->id));
    begin_text(view, cx);
    return true;
}

void key(BoardView& view, BoardCx& cx, ui::KeyEvent& event) {
    // While a text is edited the keys belong to the field, else letters would change the tool and
    // backspace would remove items.
    if (event.with.alt || !view.board.editing().empty()) return;
    if (event.with.control || event.with.command ? !command_key(view, event) : !plain_key(view, cx, event))
        return;
    event.stop();
    cx.notify();
}

void key_up(BoardView& view, BoardCx& cx, const ui::KeyEvent& event) {
    if (event.key != "space" || !std::exchange(view.space_held, false)) return;
    cx.notify();
}

Element canvas(BoardView& view, BoardCx& cx) {
    const bool pans = view.board.drag() == BoardEditor::Drag::pan || view.space_held;
    // Holds the view weakly and the theme by value, because the drawing may run after this call
    // and must not keep a closed view alive.
    auto paint = [weak = cx.weak(), theme = cx.theme()](ui::Canvas& on, ui::Box box,
                                                        const ui::TextStyle& style) {
        const auto self = weak.lock();
        if (!self) return;
        BoardView& now = self.cell().value;
        // The size is known only here, after body has placed what lies over the canvas. The editor
        // hears of a new size before the painter runs; for a new position, place is enough.
        const bool other_size = now.place.width != box.width || now.place.height != box.height;
        now.place = box;
        if (other_size) {
            now.board.resize(box.width, box.height);
            ui::redraw();  // what lies over the canvas keeps inside it
        }
        now.painter.paint(now.board, on, box, style, theme);
    };
    return ui::drawing({.measure = {}, .paint = std::move(paint)})
        .id("board")
        .absolute(0, 0, 0, 0)
        .focus(view.focus, 0)
        .cursor(pans                              ? ui::Cursor::grab
                : view.board.tool != Tool::select ? ui::Cursor::crosshair
                                                  : ui::Cursor::arrow)
        .on_press(cx.listen(press))
        .on_drag(cx.listen(drag), cx.listen(drag_end))
        .on_wheel(cx.listen(wheel))
        .on_pinch(cx.listen(pinch))
        .on_key(cx.listen(key))
        .on_key_up(cx.listen(key_up))
        .on_focus(cx.listen([](BoardView& in, BoardCx&, bool inside) {
            if (!inside) in.space_held = false;  // its release goes elsewhere
        }));
}

// -- what lies over the canvas

Element empty_hint(const Theme& theme) {
    return ui::column()
        .id("bd-hint")
        .absolute(0, 0, 0, 0)
        .padding(ui::Edges{28, 0, 28, 52})
        .centred()
        .gap(4)
        .child(ui::text(translate("An empty board")).text_size(13).colour(theme.text_soft))
        .child(ui::text({.text = translate("Draw here, or ask Zelk to sketch something in this file"),
                         .align = ui::Align::center})
                   .text_size(12)
                   .colour(theme.text_muted));
}

Element notice(const std::string& words, const Theme& theme) {
    return ui::row()
        .absolute(0, 8, 0, {})
        .justify(ui::Justify::center)
        .child(ui::row()
                   .id("bd-notice")
                   .padding(10, 5)
                   .radius(9)
                   .text_size(12)
                   .colour(theme.text)
                   .fill(theme.surface_high)
                   .border(1, theme.tint_soft)
                   .child(ui::text(words)));
}

// The field over the item that is edited.
Element text_field(BoardView& view, BoardCx& cx, const BoardItem& item) {
    BoardPoint at{item.rect.x, item.rect.y};
    float width = item.rect.w;
    // The field of an arrow is 160 wide and centred on the middle of the line, with 28 taken as
    // its height. For an arrow from 0,0 to 100,0 it begins at -30,-14.
    if (item.kind == BoardItem::arrow) at = (item.from + item.to) * 0.5f - BoardPoint{80, 14}, width = 160;
    const float room_x = view.place.width, room_y = view.place.height;
    // At least 140 wide even when zoomed far out, where 160 at zoom 0.5 would be 80. The inner max
    // keeps the upper end at 140 or more, as std::clamp needs its ends in order.
    width = std::clamp(width * static_cast<float>(view.board.zoom()), 140.0f, std::max(room_x, 160.0f) - 20);
    const BoardEditor::Place place = view.board.pixel(at);
    // Stays 6 from the edges: on a canvas 400 wide, a field of 160 begins at 234 at most. Where it
    // doesn't fit at all it begins at 6 and runs out on the right.
    const float left = std::clamp(static_cast<float>(place.x), 6.0f, std::max(room_x - width - 6, 6.0f));
    const float top = std::clamp(static_cast<float>(place.y), 6.0f, std::max(room_y - 60, 6.0f));

    auto finish = cx.listen([](BoardView& in, BoardCx& now) {
        // The text goes back before the focus moves, as the focus handler below passes over a text
        // that has already ended.
        end_text(in);
        focus_canvas(in, now);
        now.notify();
    });
    Element field = ui::text_input(view.text, cx)
                        .on_action("text_input::Submit",  // also where it is empty
                                   [finish](ui::ActionEvent&) mutable { finish(); });
    const Theme& theme = cx.theme();
    return ui::row()
        .id("bd-text")
        .absolute(left, top)
        .width(width)
        .padding(8)
        .radius(8)
        .fill(theme.surface_high)
        .border(1, theme.accent)
        .on_focus(cx.listen([](BoardView& in, BoardCx& now, bool inside) {
            if (inside || in.board.editing().empty()) return;
            end_text(in);
            now.notify();
        }))
        .on_key([finish](ui::KeyEvent& event) mutable {
            // Escape keeps what was typed, just as losing the focus does; it doesn't take the text
            // back.
            if (event.key != "escape") return;
            event.stop();
            finish();
        })
        .child(std::move(field));
}

Element tool_button(const ToolRow& row, bool active, BoardCx& cx) {
    return studio_icon_button(std::string(row.id), row.id, active, cx.theme())
        .tooltip(translate(row.label) + "  " + static_cast<char>(row.letter - 'a' + 'A'))
        .on_click(cx.listen([tool = row.tool](BoardView& view, BoardCx& now) {
            // A text under way ends with the change of tool, and the canvas gets the keys, so that
            // the letters of the tools work at once.
            end_text(view);
            view.menu.clear();
            view.board.tool = tool;
            focus_canvas(view, now);
            now.notify();
        }));
}

Element colour_dot(std::string id, std::string_view color, bool active, const Theme& theme) {
    Element button = ui::row()
                         .id(std::move(id))
                         .size(26, 26)
                         .rigid()
                         .centred()
                         .radius(8)
                         .cursor(ui::Cursor::hand)
                         .child(ui::row().size(13, 13).radius(ui::kRound).fill(item_colour(color, theme)));
    return active ? std::move(button).fill(theme.tint_soft)
                  : std::move(button).hover({.fill = theme.tint_faint});
}

Element surface(const Theme& theme) {
    Element box = ui::popover_surface(theme).padding(4).radius(12);
    box.style.direction = ui::Direction::row;
    return box;
}

// Closes the named menu alone: if the other one was opened meanwhile, the names differ and it
// stays. The name isn't copied, so it has to outlive the handler, as the literals passed here do.
auto close_menu(BoardCx& cx, std::string_view menu) {
    return cx.listen([menu](BoardView& view, BoardCx& now) {
        if (view.menu != menu) return;
        view.menu.clear();
        now.notify();
    });
}

Element dock(BoardView& view, BoardCx& cx) {
    const Theme& theme = cx.theme();
    const BoardEditor& board = view.board;
    Element tools = surface(theme).id("bd-dock").gap(1);
    for (const ToolRow& row : kTools) tools.add(tool_button(row, board.tool == row.tool, cx));
    tools.add(colour_dot("bd-dot", board.color, view.menu == "bd-color", theme)
                  .tooltip(translate("Color"))
                  .on_click(cx.listen([](BoardView& in, BoardCx& now) {
                      in.menu = in.menu == "bd-color" ? "" : "bd-color";
                      now.notify();
                  })));
    if (view.menu == "bd-color") {
        Element colours =
            surface(theme)
                .id("bd-colors")
                .on_press_outside(close_menu(cx, "bd-color"))
                .overlay({.of = ui::Overlay::centre, .own = ui::Overlay::centre, .shift = {0, -42}});
        for (const BoardColour& colour : kBoardColours)
            colours.add(colour_dot(std::string(colour.name), colour.name, board.color == colour.name, theme)
                            .on_click(cx.listen([name = colour.name](BoardView& in, BoardCx& now) {
                                in.menu.clear();
                                in.board.recolour(name);
                                now.notify();
                            })));
        tools.add(std::move(colours));
    }
    return ui::row().absolute(0, {}, 0, 12).justify(ui::Justify::center).child(std::move(tools));
}

Element body(BoardView& view, BoardCx& cx, MainWindow&, Cx&, float) {
    if (std::exchange(view.takes_focus, false)) focus_canvas(view, cx);
    const Theme& theme = cx.theme();
    const BoardEditor& board = view.board;
    // The canvas comes first, so that what is added after it lies on top.
    Element all = ui::column().fill_rest().clip().fill(theme.bg).child(canvas(view, cx));
    if (board.items().empty() && board.tool == Tool::select) all.add(empty_hint(theme));
    if (const BoardItem* item = board.find(board.editing())) all.add(text_field(view, cx, *item));
    if (!board.notice.empty()) all.add(notice(board.notice, theme));
    if (view.file->state().editable()) all.add(dock(view, cx));
    return all;
}

// -- the bar

void export_svg(BoardView& view, BoardCx& cx) {
    // Words still in the field belong in the picture too.
    end_text(view);
    const std::string& path = view.file->path();
    // The picture is made now and kept with the handler, so changes made while the question is
    // open don't get into the file.
    ui::Application::current().ask_for_files(
        {.kind = ui::FileQuestion::save,
         .title = translate("Export as SVG"),
         .folder = std::string(parent_path(path)),
         .name = board_svg_name(path)},
        cx.listen([svg = board_svg(view.board.items())](BoardView& in, BoardCx& now,
                                                        const std::vector<std::string>& files) {
            if (files.empty()) return;
            // The first function gets copies of the picture and the path and leaves the view
            // alone. The second has the view again and puts the outcome into the notice, a failure
            // as well as a success.
            in.exporting = now.run(
                [svg, to = files[0]](const Cancel&) {
                    return replace_user_file(to, svg, {.follow_links = true});
                },
                [name = std::string(file_name(files[0]))](BoardView& then, BoardCx& at,
                                                          const Result<void>& written) {
                    then.board.notice = written ? translate("Saved {file}", {{"file", name}})
                                                : translate("Could not save: {error}",
                                                            {{"error", translated_notice(written.error())}});
                    at.notify();
                });
        }));
}

Element more_menu(BoardView& view, BoardCx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    // act is copied into the handler, as the row outlives this call. The menu closes and the
    // canvas gets the keys before act runs, so what act does to either comes last.
    auto add = [&](std::string id, Phrase label, auto act, bool checked = false) {
        Element row = ui::menu_row(std::move(id), translate(label), false, theme);
        if (checked) row.add(ui::icon("check", 13, theme.text));
        rows.push_back(std::move(row).on_click(cx.listen([act](BoardView& in, BoardCx& now) {
            in.menu.clear();
            focus_canvas(in, now);
            act(in, now);
            now.notify();
        })));
    };
    add("b-fit", "Show everything"_t, [](BoardView& in, BoardCx&) { in.board.show_everything(); });
    add("b-one", "Actual size"_t,
        [](BoardView& in, BoardCx&) { in.board.zoom_about_middle(1 / in.board.zoom()); });
    // These rows need a selection. The tick at Fill shows for a single filled item; with several
    // there is none, as they may differ.
    if (!view.board.selection().empty()) {
        const BoardItem* only = view.board.only_selected();
        add("b-dup", "Duplicate"_t, [](BoardView& in, BoardCx&) { in.board.duplicate(); });
        add("b-fill", "Fill"_t, [](BoardView& in, BoardCx&) { in.board.toggle_fill(); }, only && only->fill);
        add("b-del", "Delete"_t, [](BoardView& in, BoardCx&) { in.board.remove(); });
    }
    add("b-redo", "Redo"_t, [](BoardView& in, BoardCx&) { in.board.redo(); });
    add("b-svg", "Export as SVG"_t, export_svg);
    return ui::menu_popover("bd-menu", std::move(rows), theme, view.menu_scroll, close_menu(cx, "bd-more"),
                            {.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 2}})
        .min_width(220)
        .max_width(220)
        .max_height(420);
}

std::vector<Element> tools(BoardView& view, BoardCx& cx, MainWindow&, Cx&, float) {
    const Theme& theme = cx.theme();
    std::vector<Element> buttons;
    buttons.push_back(studio_icon_button("bd-undo", "st-undo", false, theme)
                          .tooltip(translate("Undo"))
                          .on_click(cx.listen([](BoardView& in, BoardCx& now) {
                              in.board.undo();
                              now.notify();
                          })));
    Element more = studio_icon_button("bd-more", "more", view.menu == "bd-more", theme)
                       .on_click(cx.listen([](BoardView& in, BoardCx& now) {
                           // Ends the text before the menu opens, so that its rows work with the
                           // words just typed.
                           end_text(in);
                           in.menu = in.menu == "bd-more" ? "" : "bd-more";
                           now.notify();
                       }));
    if (view.menu == "bd-more") more.add(more_menu(view, cx));
    buttons.push_back(std::move(more));
    return buttons;
}

}  // namespace

StudioView open_board_view(const std::string& path) {
    auto view = ui::Entity<BoardView>::make();
    view.update([&](BoardView& in, BoardCx& cx) {
        // The view owns the file, so the file's functions hold the view weakly; strong holds would
        // form a ring that is never freed.
        const ui::Weak<BoardView> weak = cx.weak();
        in.text = ui::make_text_input({.placeholder = "Type here"_t, .many_lines = true});
        in.file = DocumentFile::make(
            path, {.load = [weak] { return reader(weak); },
                   .save = [weak]() -> DocumentWriter {
                       const auto self = weak.lock();
                       // The writer takes a copy of the board and of had_bom, so later changes
                       // don't reach into a save that is under way.
                       return [board = self->board.board(), bom = self->had_bom]() -> Result<std::string> {
                           return encode_document_text(write_board(board), bom);
                       };
                   },
                   .hand =
                       [weak] {
                           const auto self = weak.lock();
                           // Panning, the marquee and an open text count as holds; the other drags
                           // count as moves. An open text is looked at only when there is no drag.
                           switch (self->board.drag()) {
                               case BoardEditor::Drag::none:
                                   return self->board.editing().empty() ? Hand::free : Hand::holds;
                               case BoardEditor::Drag::pan:
                               case BoardEditor::Drag::marquee: return Hand::holds;
                               default: return Hand::moves;
                           }
                       },
                   .settle =
                       [weak] {
                           weak.update([](BoardView& now, BoardCx&) {
                               if (now.board.drag() != BoardEditor::Drag::none) now.board.release();
                               end_text(now);
                           });
                       }});
        // A change on the board asks for an autosave. The weak pointer doesn't keep the file
        // alive, and once it is gone a change asks for nothing.
        in.board.changed = [file = std::weak_ptr(in.file)] {
            if (const auto open = file.lock()) open->schedule_autosave();
        };
    });
    return studio_view(view, tools, body);
}

}  // namespace zelk::app
