/*
 * Drives windows in memory through presses, keys, wheels and passing time, and checks what
 * listeners logged, where elements stand and how often views ran. Each test opens a window with a
 * view that reads local variables; it changes these, calls `redraw` or `view_changed` where no
 * event does that for it, and lets `tree` bring the next frame. Most listeners write words into
 * one log, so a single comparison checks who was told and in which order. Two tests need no
 * window: they check the order of key bindings and the placing of overlays as plain functions.
 */
#include "ui/window/scene.h"

#include <gtest/gtest.h>

#include "ui/application.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"
#include "ui/window/keys.h"
#include "ui/window/overlays.h"

namespace zelk::ui {
namespace {

using std::chrono::milliseconds;

// Windows of 400 by 300 pixels, in memory.
class SceneTest : public testing::Test {
protected:
    Window& open(View view) {
        window_ = application_->open({.width = 400, .height = 300}, std::move(view));
        // Without a tree the scene refuses events, so a test could neither click nor look for a
        // box. A second call replaces the window of the first.
        window_->tree();  // the first frame
        return *window_;
    }
    void click(Point at) {
        window_->press(at);
        window_->release(at);
    }
    float top(std::string_view id) const {
        // A missing element gives -9999, which no expected place equals. Rounding removes the
        // fractions that layout may leave.
        return std::round(window_->box_of(id).value_or(Box{0, -9999, 0, 0}).y);
    }

    // Declared before the window, so it is destroyed after it.
    std::unique_ptr<Application> application_ = *Application::start({.headless = true});
    std::shared_ptr<Window> window_;
    std::string log_;
    std::function<void(PointerEvent&)> says(std::string word) {
        return [this, word](PointerEvent&) { log_ += word + " "; };
    }
};

TEST_F(SceneTest, ClicksReachWhatLiesOnTop) {
    open([&](const Context&) {
        return column()
            .on_click(says("page"))
            .child(row()
                       .id("card")
                       .size(100, 50)
                       .on_click(says("card"))
                       .child(row().size(20, 20).on_click([this](PointerEvent& event) {
                           log_ += "button ";
                           event.stop();
                       })))
            .child(row().absolute(0, 0).size(100, 50))  // nothing to see, nothing to hit
            .child(row().id("lid").absolute(60, 0).size(40, 50).fill(kWhite));
    });
    // The button stops its event. At 40 the card has the click and passes it on to the page. At 70
    // the lid covers the card, and as it isn't inside the card, the click goes from the lid
    // straight to the page. At y 200 there is only the page.
    for (Point at : {Point{10, 10}, {40, 10}, {70, 10}, {10, 200}}) click(at);
    EXPECT_EQ(log_, "button card page page page ");
    log_.clear();
    window_->press({10, 10});
    // Pressed on the button, released beside it but still in the card: the button gets no click,
    // while the card and the page, which contain both places, do.
    window_->release({40, 10});  // a click begins and ends on the same element
    EXPECT_EQ(log_, "card page ");
    EXPECT_TRUE(window_->click("card"));
}

TEST_F(SceneTest, LinksInTextsTakeClicks) {
    open([&](const Context&) {
        Text words{.text = "Read the notes first"};
        // Bytes 9 to 13 are "notes"; the end isn't included.
        words.runs = {{.begin = 9, .end = 14, .underline = true, .click = true}};
        words.on_click = [this](size_t run, PointerEvent& event) {
            log_ += "link " + std::to_string(run) + " ";
            event.stop();
        };
        return column().on_click(says("page")).child(row().child(text(std::move(words)).id("text")));
    });
    const Box box = *window_->box_of("text");
    // Three pixels in is the word "Read", which belongs to no run, so the click passes through the
    // text to the page. At 0.6 of the width lies about the twelfth of 20 letters, in the link.
    click({box.x + 3, box.y + 10});
    click({box.x + box.width * 0.6f, box.y + 10});
    EXPECT_EQ(log_, "page link 0 ");
}

TEST_F(SceneTest, AFieldInAMenuLeavesItTheArrowKeys) {
    const Entity<TextInput> field = make_text_input({.placeholder = Phrase("Say something")});
    Window& window = open([&](const Context& cx) {
        return column().child(column()
                                  .on_press_outside(says("outside"))
                                  .overlay({})
                                  .child(menu_row("one", "One", false, common().theme).on_click(says("one")))
                                  .child(text_input(field, cx)));
    });
    // The focused field is inside the overlay, unlike in the next test, where it lies behind it.
    window.focus(field->focus);
    // These letters would also lead to the row "One". The field gets them, and since no arrow key
    // has come to a row yet, enter chooses none.
    window.type("one");
    window.key("enter");
    EXPECT_EQ(field->text(), "one");
    EXPECT_EQ(log_, "");
    window.key("down");
    window.key("enter");
    // Escape reaches the menu as a press outside it, which is how a menu is told to close.
    window.key("escape");
    EXPECT_EQ(log_, "one outside ");
}

// The keyboard stays where it was: in the field behind the menu.
TEST_F(SceneTest, AnOpenMenuTakesTheKeys) {
    // A plain variable that the view reads, so whoever changes it from outside a listener has to
    // ask for the view.
    bool open_now = true;
    const Entity<TextInput> field = make_text_input({.placeholder = Phrase("Say something")});
    const Scroll scroll;
    const auto close = [&](PointerEvent&) { open_now = false; };
    Window& window = open([&](const Context& cx) {
        // Too low for all four rows, so the last one can only be shown by scrolling.
        Element list = column().height(60).scroll_y(scroll);
        for (std::string_view word : {"Ask", "Auto", "Full access", "Undo"})
            list.add(menu_row(std::string(word), std::string(word), false, common().theme)
                         .on_click([&, word](PointerEvent& event) { log_ += word, close(event); }));
        return column().child(text_input(field, cx)).when(open_now, [&] {
            return column().on_press_outside(close).overlay({}).child(std::move(list));
        });
    });
    window.focus(field->focus);
    struct Case {
        std::vector<std::string_view> keys;
        std::string_view chosen, written;
    };
    // "a" fits Ask and Auto, and "au" leaves Auto. "f" fits Full access but "fi" fits nothing, so
    // the menu gives way and the field gets both letters and the rest. A space counts as a letter
    // of a row only where the name goes on with one, as in "full ". Enter alone has no row to
    // choose and just closes the menu.
    for (const Case& c : {Case{{"down", "down", "enter"}, "Auto", ""},
                          Case{{"up", "enter"}, "Undo", ""},  // which has to be scrolled to
                          Case{{"a", "u", "enter"}, "Auto", ""},
                          Case{{"f", "i", "x"}, "", "fix"},  // meant for the field, from the first letter
                          Case{{"a", " ", "b"}, "", "a b"}, Case{{" ", "b"}, "", " b"},
                          Case{{"f", "u", "l", "l", " ", "enter"}, "Full access", ""},
                          Case{{"home", "escape"}, "", ""}, Case{{"enter"}, "", ""}}) {
        // Each case starts from an open menu and an empty field. The menu has to be drawn before
        // the keys come, or they would go straight to the field.
        open_now = true;
        log_.clear();
        field.cell().value.clear();
        window.scene().view_changed();
        window.tree();
        // Names of keys are longer than one letter; a space is typed as text.
        for (std::string_view key : c.keys) key.size() > 1 ? window.key(key) : window.type(key);
        EXPECT_EQ(log_, c.chosen) << c.keys[0];
        EXPECT_EQ(field->text(), c.written) << c.keys[0];
        // Where nothing was chosen, only `on_press_outside` can have closed it.
        EXPECT_FALSE(open_now) << c.keys[0];
    }
    open_now = true;
    field.cell().value.clear();
    window.scene().view_changed();
    window.tree();
    // The letter is held by the menu, so backspace shortens what was typed there. The result below
    // has no "a" before "now".
    window.type("a");
    window.key("backspace");  // takes that letter back, and none of the field's
    // Sent to the scene itself, without a frame between them. The "n" fits no row and leaves the
    // menu, which is still in the tree when "a", "s", "k" follow. These would fit "Ask", but they
    // must go to the field too.
    for (const char* letter : {"n", "o", "w", " ", "a", "s", "k"})  // faster than the next frame
        window.scene().key({.key = letter, .text = letter});
    EXPECT_EQ(field->text(), "now ask");
}

TEST_F(SceneTest, APopoverClosesByItsButtonAndByPressesOutside) {
    bool open_now = false;
    open([&](const Context&) {
        return column().child(row()
                                  .id("chip")
                                  .size(80, 20)
                                  .on_click([&](PointerEvent&) { open_now = !open_now, redraw(); })
                                  .when(open_now, [&] {
                                      return column()
                                          .id("menu")
                                          .overlay({})
                                          .size(150, 100)
                                          .on_press_outside(
                                              [&](PointerEvent&) { open_now = false, redraw(); })
                                          .child(row().id("choice").height(20).on_click(says("chosen")));
                                  }));
    });
    window_->click("chip");
    ASSERT_TRUE(window_->box_of("menu"));
    // Below the chip, which ends at 20. Its left edge would be at 0 and is moved to 8, the margin
    // at the window's edge.
    EXPECT_EQ(*window_->box_of("menu"), (Box{8, 20, 150, 100}));
    // The menu is a child of the chip in the tree. If the click rose to the chip, its listener
    // would turn `open_now` off.
    window_->click("choice");
    EXPECT_EQ(log_, "chosen ");
    EXPECT_TRUE(open_now) << "a click in the menu reached the button below it";
    // The chip lies outside the menu's box. If this press counted as one outside, it would close
    // the menu and the click after it would open it again.
    window_->click("chip");
    EXPECT_FALSE(open_now);
    window_->click("chip");
    // Right of the menu and below it, which spans 8 to 158 and 20 to 120.
    click({300, 200});
    EXPECT_FALSE(open_now);
}

// Buttons that come with the pointer hang below their row, where the next one begins.
TEST_F(SceneTest, WhatShowsWithAHoveredGroupCanBeSeenAndReached) {
    const Colour copy = rgb(0x0000ff), over = rgb(0xff0000);
    bool menu = false;
    open([&](const Context&) {
        Element list = column().gap(10);
        // The rows stand at 0 to 40 and 50 to 90. The button of the first hangs from 40 to 68:
        // over the gap, and over the upper part of the second row.
        for (size_t i = 0; i < 2; ++i)
            list.add(row()
                         .id("row", i)
                         .height(40)
                         .fill(kWhite)
                         .group("row")
                         .on_click(says("row" + std::to_string(i)))
                         .child(row()
                                    .id("copy", i)
                                    .size(30, 28)
                                    .fill(copy)
                                    .absolute(0, {}, {}, -28)
                                    .animate({.change = [](Look& look, float) { look.visible = false; }})
                                    .group_hover("row", {.visible = true})
                                    .on_click([&, i](PointerEvent& event) {
                                        log_ += "copied" + std::to_string(i) + " ";
                                        event.stop();
                                    })));
        return std::move(list).when(menu, [&] {
            return row()
                .size(100, 30)
                .fill(over)
                .overlay({.of = Overlay::top_left, .shift = {0, 50}})
                .on_click(says("menu"));
        });
    });
    struct Case {
        std::string_view why;
        float from, to;
        bool menu;
        std::string_view log;
        Colour seen;
    };
    // At 45 and 65 the pointer came down through the first row, whose button keeps it hovered.
    // Coming up from 85 it is in the second row, so at 65 the first row's button is hidden and
    // can't be hit. The menu begins at 50 and lies over both.
    for (const Case& c : {Case{"between the rows", 20, 45, false, "copied0 ", copy},
                          Case{"over the next row", 20, 65, false, "copied0 ", copy},
                          Case{"the pointer came from the next row", 85, 65, false, "row1 ", kWhite},
                          Case{"a menu lies above", 20, 65, true, "menu ", over}}) {
        menu = c.menu;
        redraw();
        log_.clear();
        // Away from the rows, so that no hover is left over from the case before.
        window_->move({200, 200});
        // Steps of one whole pixel, which floats hold exactly, so the comparison with the end does
        // come true. The pointer has to pass each place on its way, since what is hovered depends
        // on where it came from.
        for (float y = c.from; y != c.to; y += c.from < c.to ? 1 : -1) {
            window_->move({10, y});
            redraw();  // the tree is another one with every move
        }
        window_->tree();
        Colour seen;
        // Commands are painted in order, so the last fill that contains the point is the one to be
        // seen.
        for (const Canvas::Command& command : window_->scene().frame().commands)
            if (const auto* fill = std::get_if<Canvas::Fill>(&command);
                fill && fill->box.contains({10, c.to}))
                seen = fill->colour;
        EXPECT_EQ(seen, c.seen) << c.why;
        click({10, c.to});
        EXPECT_EQ(log_, c.log) << c.why;
    }
}

TEST_F(SceneTest, AListenerNeedsNotAskForTheNextFrame) {
    const Focus field;
    std::string shown;
    open([&](const Context&) {
        // Copies the log whenever the view runs. It can equal the log after an event only if the
        // view ran again after the listener had written, and no listener here calls `redraw`.
        shown = log_;
        Text words{.text = "notes"};
        words.runs = {{.begin = 0, .end = 5, .click = true}};
        words.on_click = [this](size_t, PointerEvent&) { log_ += "link "; };
        return column()
            .id("all")
            .full()
            .child(row().id("button").size(50, 50).on_click(says("click")).on_press(says("press")))
            .child(row().child(text(std::move(words)).id("link")))
            .child(row()
                       .id("field")
                       .size(50, 50)
                       .focus(field)
                       .on_press_outside(says("outside"))
                       .on_key([this](KeyEvent& event) {
                           log_ += event.key + " ";
                           event.stop();
                       })
                       .on_action("field::Act", [this](ActionEvent&) { log_ += "action "; })
                       .on_drop([this](DropEvent&) { log_ += "drop "; }));
    });
    window_->focus(field);
    window_->tree();
    const Box place = *window_->box_of("field");
    // Run in this order: the second case releases what the first one pressed. A press on the
    // button or the link is also one outside the field, which is told first.
    const std::pair<std::string_view, std::function<void()>> cases[] = {
        {"outside press ", [&] { window_->press({10, 10}); }},
        {"click ", [&] { window_->release({10, 10}); }},
        {"outside link ", [&] { window_->click("link"); }},
        {"x ", [&] { window_->scene().key({.key = "x"}); }},
        {"action ", [&] { window_->do_action("field::Act"); }},
        {"drop ", [&] { window_->drop({place.x + 5, place.y + 5}, {"/tmp/a"}); }},
    };
    // If an event brought no run of the view, `shown` would still hold the words of the case
    // before.
    for (const auto& [log, act] : cases) {
        log_.clear();
        act();
        // Draws only if something asked for a frame, so this alone doesn't make the view run.
        window_->tree();
        EXPECT_EQ(log_, log);
        EXPECT_EQ(shown, log);
    }
}

// The second click of a double click is for what the first one saw.
TEST_F(SceneTest, ADoubleClickDoesNothingToWhatComesAfter) {
    int first = 0;  // the rows before it are gone
    open([&](const Context&) {
        Element list = column();
        for (int i = first; i < 3; ++i)
            list.add(row().id("row", i).size(100, 30).on_click([&](PointerEvent&) { ++first; }));
        return std::move(list)
            .child(row().id("count").size(100, 30).absolute(0, 200).on_click(says("count")))
            .child(row().id("undo").size(100, 30).absolute(0, 250).once().on_click(says("undo")));
    });
    auto double_click = [&](Point at) {
        // The number of the click goes with the press, as a display server would count it.
        for (int clicks : {1, 2}) window_->press(at, clicks), window_->release(at);
    };
    // The first click removes row 0, and row 1 moves under the pointer. The second click has the
    // number 2 and belongs to what the first one hit, so row 1 stays and `first` is 1.
    double_click({10, 10});
    EXPECT_EQ(first, 1);
    // A single click is a new one, and the row that is there now takes it.
    click({10, 10});
    EXPECT_EQ(first, 2);
    // This row stays where it is, so it gets both clicks. The other asked for `once` and gets only
    // the first.
    double_click({10, 210});
    double_click({10, 260});
    EXPECT_EQ(log_, "count count undo ");
}

TEST_F(SceneTest, PointersHoverRestAndDrag) {
    int views = 0;
    open([&](const Context&) {
        ++views;
        Element list = column();
        for (size_t i = 0; i < 2; ++i)
            list.add(
                row()
                    .id("row", i)
                    .height(40)
                    .group("row")
                    .on_hover([this, i](bool inside) { log_ += (inside ? "+" : "-") + std::to_string(i); })
                    .tooltip([] { return text("More about it").id("tip"); })
                    .child(icon("close", 20)
                               .id("close", i)
                               .fill(kWhite)
                               .animate({.change = [](Look& look, float) { look.visible = false; }})
                               .group_hover("row", {.visible = true})
                               .on_click(says("closed"))));
        return std::move(list).child(row()
                                         .size(20, 20)
                                         .cursor(Cursor::column_resize)
                                         .on_drag(
                                             [this](PointerEvent& event) {
                                                 log_ +=
                                                     std::to_string(static_cast<int>(event.inside.x)) + " ";
                                                 redraw();  // the tree is another one with every move
                                             },
                                             says("end")));
    });
    const int before = views;
    // The rows are 40 high: 10 is in the first and 50 in the second. The one that is left hears of
    // it before the one that is entered.
    window_->move({200, 10});
    window_->move({200, 50});
    EXPECT_EQ(log_, "+0-0+1");
    EXPECT_FALSE(window_->find("tip"));
    // More than the 500 ms that the pointer must rest before a tooltip shows.
    window_->pass_time(milliseconds(600));
    EXPECT_TRUE(window_->find("tip"));
    EXPECT_EQ(views, before) << "hover needs no view";
    log_.clear();
    // The icon is invisible until its row is hovered, and what is invisible can't be hit. The
    // press also takes the tooltip away.
    click({10, 50});  // shows only while the pointer is in its row
    EXPECT_FALSE(window_->find("tip"));
    EXPECT_EQ(log_, "closed ");

    window_->move({10, 90});
    log_.clear();
    window_->press({10, 90});
    // Far outside the element of 20 by 20, which still gets the drag because the press was on it.
    // It stands at x 0, so `inside.x` is 350. Each move redraws, so the drag must find its element
    // again in a new tree.
    window_->move({350, 200});
    window_->release({350, 200});
    EXPECT_EQ(log_, "350 end ");
}

TEST_F(SceneTest, KeysFollowTheFocus) {
    Focus outer, inner, other;
    bool inner_drawn = true;
    // Both fit enter in the inner field. The one that names the path from the picker goes first,
    // although its listener sits further out.
    const Binding bindings[] = {{"enter", "input::Submit", "Input"},
                                {"enter", "picker::Pick", "Picker > Input"},
                                {"ctrl-k", "page::Search", ""}};
    application_->bind(bindings);
    application_->on_action("page::Search", [this](ActionEvent&) { log_ += "search "; });
    auto acts = [this](std::string word, bool passes = false) {
        return [this, word, passes](ActionEvent& event) {
            log_ += word + " ";
            if (passes) event.pass_on();
        };
    };
    open([&](const Context&) {
        return column()
            .key_context("Picker")
            .on_action("picker::Pick", acts("pick", true))
            .on_key_first([this](KeyEvent& event) { log_ += "first:" + event.name() + " "; })
            .on_key([this](KeyEvent& event) { log_ += "last:" + event.name() + " "; })
            .child(row().size(50, 50).focus(outer, 1))
            .child(row().size(50, 50).focus(other, 0))
            .when(inner_drawn, [&] {
                return row()
                    .size(50, 50)
                    .focus(inner, 0)
                    .key_context("Input")
                    .on_focus([this](bool inside) { log_ += inside ? "in " : "out "; })
                    .on_action("input::Submit", acts("submit"));
            });
    });
    // Nothing has the focus yet. The binding has an empty context and no element takes the action,
    // so it reaches the application's listener.
    window_->key("ctrl-k");
    // The three boxes of 50 stand below one another, so 110 is in the last one.
    click({10, 110});
    EXPECT_EQ(window_->focused(), inner);
    window_->key("enter");  // the picker's turn comes first, and it passes on
    window_->key("shift-a");
    // The keys with a binding leave no "first:", so actions come before `on_key_first`. Nothing is
    // bound to shift-a, and it goes to both key listeners.
    EXPECT_EQ(log_, "search in pick submit first:shift-a last:shift-a ");

    // Order 0 comes before order 1 and equals go by the tree: other, inner, outer. From inner the
    // next is outer, and then it begins again.
    for (Focus next : {outer, other, inner, outer}) {
        window_->key("tab");
        EXPECT_EQ(window_->focused(), next);
    }
    window_->key("shift-tab");
    EXPECT_EQ(window_->focused(), inner);
    // The focused element is gone from the next tree, so `forget_undrawn` clears the focus.
    inner_drawn = false;
    redraw();
    window_->tree();
    EXPECT_EQ(window_->focused(), Focus::none());
}

TEST_F(SceneTest, TabBringsWhatItLeadsToIntoView) {
    Focus fields[3];
    Scroll page;
    Rows rows(3);
    // The same walk through a column that scrolls and through a list of rows, which scrolls by
    // code of its own.
    for (const bool is_list : {false, true}) {
        open([&](const Context&) {
            auto row = [&](size_t i) {
                return ui::row().id("field", i).height(200).rigid().focus(fields[i], 0);
            };
            if (is_list) return ui::rows(rows, row).id("page");
            return column().id("page").scroll_y(page).child(row(0)).child(row(1)).child(row(2));
        });
        // The last step goes round to the first field, so scrolling back up is tried as well.
        for (size_t i : {0, 1, 2, 0}) {
            window_->key("tab");
            window_->tree();
            EXPECT_EQ(window_->focused(), fields[i]);
            // A field is 200 high and the window 300, so a top between 0 and 100 means that all of
            // it shows.
            EXPECT_GE(top("field/" + std::to_string(i)), 0) << is_list;
            EXPECT_LE(top("field/" + std::to_string(i)), 100) << is_list;
        }
    }
}

// Fast hands type on before the field is drawn.
TEST_F(SceneTest, KeysWaitForTheFieldThatTheyOpen) {
    Focus outer, field;
    bool is_open = false;
    Window& window = open([&](const Context& cx) {
        // The context is copied, as the listener runs after the view has returned.
        Element all = row().size(50, 50).focus(outer).on_key([&, cx](KeyEvent& event) {
            if (is_open) return;
            is_open = true;
            cx.window()->focus(field);
            event.stop();
        });
        if (is_open)
            all.add(row().size(9, 9).focus(field).on_key([&](KeyEvent& event) { log_ += event.key; }));
        return all;
    });
    window.focus(outer);
    window.tree();
    // No frame is asked for between the keys. "a" opens the field and gives it the focus; at "b"
    // it isn't in the tree yet, so `Scene::key` draws a frame first and the field gets the key.
    // "a" itself was stopped and isn't logged.
    for (const char* key : {"a", "b", "c"}) window.scene().key({.key = key});
    EXPECT_EQ(log_, "bc");
}

TEST(Keys, BindingsHaveTheirTurnByDepthAndAge) {
    const Binding bindings[] = {{"up", "text::Home", "Text"},
                                {"up", "picker::Up", "Picker > Text"},
                                {"shift-ctrl-left", "text::Word", "Text"},
                                {"up", "page::Up", ""},
                                {"ctrl--", "page::Smaller", ""}};
    struct Case {
        std::string_view key;
        std::vector<std::string_view> contexts, actions;
    };
    // Contexts are listed from the outermost. "Picker > Text" allows for the pane between them,
    // but not for the picker inside the text. Of two bindings for the same text the one bound
    // later goes first, and the one without a context goes last. The order of ctrl and shift
    // doesn't matter, and in "ctrl--" the last sign is the key.
    for (const Case& c : {Case{"up", {"Text"}, {"text::Home", "page::Up"}},
                          Case{"up", {"Picker", "Pane", "Text"}, {"picker::Up", "text::Home", "page::Up"}},
                          Case{"up", {"Text", "Picker"}, {"text::Home", "page::Up"}},
                          Case{"ctrl-shift-left", {"Text"}, {"text::Word"}},
                          Case{"ctrl--", {}, {"page::Smaller"}}, Case{"ctrl-up", {"Text"}, {}}})
        EXPECT_EQ(actions_for(key_named(c.key), c.contexts, bindings), c.actions) << c.key;
}

TEST_F(SceneTest, PageKeysTurnWhatOneReads) {
    Scroll page, list, larger;
    const Focus field, entry;
    // The list is 300 high and the page 250, as the field below takes 50. The column on the right
    // is larger than the page, and is there to show that size doesn't decide.
    open([&](const Context&) {
        return row()
            .full()
            .child(column().width(60).rigid().scroll_y(list).child(row().focus(entry).height(900).rigid()))
            .child(column()
                       .fill_rest()
                       .child(column().fill_rest().scroll_y(page).child(row().height(900).rigid()))
                       .child(row().focus(field).height(50).rigid()))
            .child(column().width(200).rigid().scroll_y(larger).child(row().height(900).rigid()));
    });
    const auto press = [&](Focus focus, const char* key) {
        window_->focus(focus);
        window_->key(key);
        // Time for the gliding to end, so that the offsets are final.
        window_->pass_time(milliseconds(400));
        return std::pair(page.offset().y, list.offset().y);
    };
    // A page is the height to be seen less 40: 250 gives 210 here, and the list's 300 gives 260 in
    // the next case. The field isn't in a scroll area, so the one beside it turns.
    EXPECT_EQ(press(field, "pagedown"), std::pair(210.f, 0.f)) << "it stands beside it";
    EXPECT_EQ(press(entry, "pagedown"), std::pair(210.f, 260.f)) << "it stands in it";
    // 210 less 210 is the start again, and the list keeps what it had.
    EXPECT_EQ(press(field, "pageup"), std::pair(0.f, 260.f));
    EXPECT_EQ(larger.offset().y, 0);
}

TEST_F(SceneTest, WhatFitsDoesntScrollWhereverItStands) {
    Scroll scrolls[40];
    open([&](const Context&) {
        Element page = column();
        // Each column is 56.5 high, made of 9.1, 38.3 and 9.1, which floats can't hold exactly. At
        // 40 different heights in the window the rounding differs, and no remainder below half a
        // pixel may count as something to scroll.
        for (Scroll& scroll : scrolls)
            page.add(column().rigid().padding(12, 9.1f).scroll_y(scroll).child(row().height(38.3f).rigid()));
        return page;
    });
    for (const Scroll& scroll : scrolls) EXPECT_EQ(scroll.largest().y, 0);
}

TEST_F(SceneTest, TheWheelGlidesAndStopsAtTheEnds) {
    Scroll outer, inner;
    float grown = 0;
    open([&](const Context&) {
        Element page = column().id("page").scroll_y(outer).child(
            column().height(100).rigid().scroll_y(inner).child(row().id("inside").height(130)));
        for (size_t i = 0; i < 10; ++i) page.add(row().id("row", i).height(50 + (i == 9 ? grown : 0)));
        // Asking `at_end` makes the view depend on the place, so it has to run again when that
        // changes.
        return std::move(page).when(!outer.at_end(), [] { return row().id("more below").absolute(0, 0); });
    });
    // 100 and ten rows of 50 are 600, and the window shows 300.
    EXPECT_EQ(outer.largest().y, 300);
    // One notch goes 42 pixels in the end; after a single frame only a part of that is done.
    window_->wheel({10, 250}, {0, -1});
    window_->pass_time(milliseconds(16));
    EXPECT_GT(outer.offset().y, 5);
    EXPECT_LT(outer.offset().y, 30);
    window_->wheel({10, 250}, {0, -2});  // adds to the way that is left
    window_->pass_time(milliseconds(400));
    // The first notch and the two that were added while it was under way: 3 times 42.
    EXPECT_EQ(outer.offset().y, 126);
    EXPECT_EQ(top("row/1"), 100 + 50 - 126);
    window_->wheel({10, 250}, {}, {0, 500});  // a touchpad's way is its own
    EXPECT_EQ(outer.offset().y, 0);

    // What can't scroll further leaves the wheel to what is around it.
    for (int i = 0; i < 2; ++i) {
        // The inner area has 130 in a height of 100. The first notch takes it to its end at 30,
        // and the second finds no room there and moves the page by 42.
        window_->wheel({10, 50}, {0, -1});
        window_->pass_time(milliseconds(400));
    }
    EXPECT_EQ(inner.offset().y, 30);
    EXPECT_EQ(outer.offset().y, 42);

    outer.to_element("row/9");
    window_->tree();
    // The row begins at 550 and ends at 600, so an offset of 300 is the smallest that shows all of
    // it, and its top is at 250.
    EXPECT_EQ(top("row/9"), 250);
    outer.to_end();
    grown = 100;
    redraw();
    window_->tree();
    // The content grew to 700, and the end moved from 300 to 400. Following the end is a state
    // that lasts beyond the frame in which it was asked for.
    EXPECT_EQ(outer.offset().y, 400) << "it stays at the end while that moves away";
    EXPECT_FALSE(window_->find("more below"));
    window_->wheel({10, 250}, {}, {0, 10});
    EXPECT_TRUE(window_->find("more below")) << "a view that asks for the place is told of each change";
    grown = 200;
    redraw();
    window_->tree();
    // Scrolling up by 10 has ended the following, so the offset stays although the end is now at
    // 500.
    EXPECT_EQ(outer.offset().y, 390) << "somebody scrolled away";
}

TEST_F(SceneTest, LongListsBuildOnlyWhatShows) {
    Scroll scroll;
    size_t built = 0;
    open([&](const Context&) {
        return rows(scroll, 100'000, 30,
                    [&](size_t i) {
                        ++built;
                        return row().id("row", i);
                    })
            .full();
    });
    // Ten rows of 30 fill the window; some more may be built around them, but not a part of the
    // 100,000.
    EXPECT_LT(built, 40u);
    EXPECT_EQ(scroll.largest().y, 100'000 * 30 - 300);
    scroll.to({0, 1'500'000});
    window_->tree();
    // 1,500,000 is 50,000 rows of 30, so row 50,000 is at the top and the next one 30 below it.
    EXPECT_EQ(*window_->box_of("row/50001"), (Box{0, 30, 400, 30}));
    EXPECT_FALSE(window_->find("row/0"));
    window_->wheel({10, 10}, {}, {0, -600});
    // 600 pixels are 20 rows further on.
    EXPECT_EQ(top("row/50021"), 30);
    // The list is near its middle, so the grip of the bar is there too. Dragging it to the upper
    // edge takes the list to its start.
    window_->press({396, 150});  // its bar, halfway down
    window_->move({396, 0});
    window_->release({396, 0});
    EXPECT_EQ(scroll.offset().y, 0);
}

TEST_F(SceneTest, MeasuredRowsKeepTheirPlace) {
    std::vector<float> heights(1000, 70);
    Rows list(heights.size(), 20);
    open([&](const Context&) {
        return rows(list, [&](size_t i) { return row().id("row", i).child(row().height(heights[i])); })
            .full();
    });
    // The row's real height counts here and not the 20 that the list was given.
    EXPECT_EQ(top("row/1"), 70);
    list.show_at(500, 230);
    window_->tree();
    EXPECT_EQ(top("row/500"), 230);
    // One row of 70 above 230, so 160.
    const float before = top("row/499");

    // Five rows come in above, so old row 499 is now 504. Row 500 is old 495, which stood at -120
    // to -50, just out of sight. Both changes alter the height above the window, and what one
    // reads mustn't move for that.
    heights.insert(heights.begin() + 10, 5, 40.f);  // far above
    // An empty range replaced by five: rows are only inserted. The list has to be told of each
    // change in the order in which it was made, since the indices follow from it.
    list.replace(10, 10, 5);
    heights[500] = 200;  // just above
    list.replace(500, 501, 1);
    redraw();
    window_->tree();
    EXPECT_EQ(top("row/504"), before);

    window_->wheel({10, 10}, {}, {0, 100'000});
    EXPECT_EQ(top("row/0"), 0);
    list.scroll().to_end();
    window_->tree();
    // The last of 1005 rows is 70 high and ends at 300.
    EXPECT_EQ(top("row/1004"), 230);
    heights.push_back(100);
    list.replace(1005, 1005, 1);
    redraw();
    window_->tree();
    // The new last row is 100 high, so it begins at 200.
    EXPECT_EQ(top("row/1005"), 200) << "new rows at the end show while it is followed";
}

TEST(Overlays, StayInTheWindow) {
    struct Case {
        std::string_view why;
        Overlay overlay;
        Box anchor;
        Point size, at;
    };
    const Overlay below{.shift = {0, 4}}, right{.of = Overlay::top_right, .own = Overlay::top_left};
    // The window is 400 by 300, with 8 kept free at its edges. Below the second anchor the overlay
    // would end at 334, so it goes above: 250 less 4 less 60. With no room on either side it ends
    // at the margin: 300 less 8 less 200 is 92. One as large as the window gets no margin at all.
    for (const Case& c :
         {Case{"below", below, {50, 50, 80, 20}, {100, 60}, {50, 74}},
          {"above where there is no room below", below, {50, 250, 80, 20}, {100, 60}, {50, 186}},
          {"its right edge on the anchor's", below, {300, 50, 80, 20}, {100, 60}, {280, 74}},
          {"on the left", right, {300, 50, 80, 20}, {100, 60}, {200, 50}},
          {"8 pixels from the edge", below, {0, 50, 20, 20}, {100, 60}, {8, 74}},
          {"no side has the room", below, {50, 120, 80, 20}, {100, 200}, {50, 92}},
          {"the whole window", {.own = Overlay::centre}, {0, 0, 400, 300}, {400, 300}, {0, 0}}}) {
        const Point at = place_of(c.overlay, c.anchor, c.size, {400, 300});
        EXPECT_EQ(at.x, c.at.x) << c.why;
        EXPECT_EQ(at.y, c.at.y) << c.why;
    }
}

TEST_F(SceneTest, StateLivesAsLongAsItsElement) {
    struct Counted {
        std::shared_ptr<int> alive = std::make_shared<int>(0);
    };
    std::weak_ptr<int> seen;
    bool drawn = true;
    int views = 0;
    open([&](const Context& cx) {
        ++views;
        if (!drawn) return row();
        Counted& counted = cx.state<Counted>("thing");
        ++*counted.alive;
        seen = counted.alive;
        // Called while the view is running, so it is noted and gives one second run, in which the
        // same call has no effect.
        redraw();  // a view that always writes gets one more frame, not an endless row of them
        return row().id("thing");
    });
    window_->tree();
    EXPECT_EQ(views, 2);
    // The second run found the object of the first, so the state isn't made anew with each tree.
    EXPECT_EQ(*seen.lock(), 2);
    // The view no longer asks for the state and no element has its name, so the next frame lets it
    // go.
    drawn = false;
    redraw();
    window_->tree();
    EXPECT_TRUE(seen.expired());
}

TEST_F(SceneTest, AnimationsNeedNoView) {
    int views = 0;
    float progress = -1;
    open([&](const Context&) {
        ++views;
        return row()
            .id("box")
            .size(50, 50)
            .on_click(says("hit"))
            .animate({.name = "slide", .seconds = 0.2f, .change = [&](Look& look, float p) {
                          progress = p;
                          look.shift_x = 100 * p;
                      }});
    });
    // Time that passes must not raise this; only the one `redraw` below does.
    const int before = views;
    EXPECT_EQ(progress, 0);
    window_->pass_time(milliseconds(100));
    // 100 of 200 ms.
    EXPECT_FLOAT_EQ(progress, 0.5f);
    redraw();
    window_->tree();
    EXPECT_FLOAT_EQ(progress, 0.5f) << "it goes on while the element is built anew";
    window_->pass_time(milliseconds(150));
    // 250 ms have passed, and the progress stops at 1.
    EXPECT_EQ(progress, 1);
    EXPECT_EQ(views, before + 1);
    // The box was laid out at 0 to 50 and is drawn at 100 to 150, and clicks go by where it is
    // drawn.
    click({120, 20});
    EXPECT_EQ(log_, "hit ");

    application_->set_motion(false);
    open([&](const Context&) {
        // One is added so that a 1 left over from the first window can't pass for a result.
        return row().animate({.repeats = true, .change = [&](Look&, float p) { progress = p + 1; }});
    });
    // Without motion an animation stands at its end, even one that repeats.
    EXPECT_EQ(progress, 2);
}

TEST_F(SceneTest, ViewsKnowWhereScrollingHasBroughtAnElement) {
    const Scroll page;
    float told = 0;
    open([&](const Context& cx) {
        const auto box = cx.window()->box_of("far");
        // In the first run there is no frame before it to look in, so a second one is asked for.
        if (!box) cx.next_frame();
        told = box ? box->y : -1;
        return column()
            .full()
            .scroll_y(page)
            .child(row().height(2000).rigid())
            .child(row().id("far").height(900).rigid());
    });
    EXPECT_EQ(told, 2000);
    window_->wheel({10, 10}, {}, {0, -1900});  // all at once
    // The run that the wheel brings still reads the box from the tree before, at 2000. `box_of`
    // notices that and asks for one more run, which finds 2000 less 1900.
    EXPECT_EQ(told, 100);
}

TEST_F(SceneTest, AStripTurnsWithAPlainWheel) {
    const Scroll strip, page;
    bool in_page = false;
    open([&](const Context&) {
        Element tabs = row().id("tabs").height(30).rigid().scroll_x(strip);
        for (int i = 0; i < 10; ++i) tabs.add(row().size(100, 30).rigid());
        Element all = column().full().child(std::move(tabs)).child(row().height(900).rigid());
        return in_page ? std::move(all).scroll_y(page) : std::move(all);
    });
    // Nothing here scrolls up or down, so the strip takes the vertical way as its horizontal one.
    window_->wheel({10, 10}, {}, {0, -60});
    EXPECT_EQ(strip.offset().x, 60);
    in_page = true;
    redraw();
    // The page around the strip can scroll down now, so it goes first and the strip stays at 60.
    window_->wheel({10, 10}, {}, {0, -60});  // then that is the page's
    EXPECT_EQ(strip.offset().x, 60);
    EXPECT_EQ(page.offset().y, 60);
}

}  // namespace
}  // namespace zelk::ui
