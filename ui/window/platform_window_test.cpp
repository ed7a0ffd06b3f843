// What comes from the desktop, as the toolkit knows it.
#include "ui/window/platform_window.h"

#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QScreen>
#include <QTest>

#include "ui/application.h"
#include "ui/input/text_input.h"
#include "ui/text/boundaries.h"
#include "ui/window/input_method_qt.h"
#include "ui/window/key_names_qt.h"

namespace zelk::ui {
namespace {

// Shift stays in the name of a letter, as in shift-a, but drops out where it merely served to
// reach the sign: ctrl, shift and a key that already gives "/" make ctrl-/. The typed text is
// empty for control characters, such as the "\r" of enter, and where ctrl is held.
TEST(KeyNames, AreThoseOfKeyMaps) {
    auto application = Application::start({.headless = true});  // Qt's keyboard belongs to it
    struct Case {
        int key;
        Qt::KeyboardModifiers with;
        const char* text;
        std::string name, typed;
    };
    for (const Case& c :
         {Case{Qt::Key_P, Qt::ControlModifier | Qt::ShiftModifier, "\x10", "ctrl-shift-p", ""},
          Case{Qt::Key_A, Qt::ShiftModifier, "A", "shift-a", "A"},
          Case{Qt::Key_Slash, Qt::ControlModifier | Qt::ShiftModifier, "/", "ctrl-/", ""},  // a German one
          Case{Qt::Key_Backtab, Qt::ShiftModifier, "\t", "shift-tab", ""},
          Case{Qt::Key_Enter, Qt::KeypadModifier, "\r", "enter", ""},
          Case{Qt::Key_Adiaeresis, {}, "ä", "ä", "ä"}, Case{Qt::Key_F12, {}, "", "f12", ""},
          Case{Qt::Key_Space, {}, " ", "space", " "},
          Case{0x1f389, {}, "\U0001F389", "\U0001F389", "\U0001F389"},
          Case{Qt::Key_Space, Qt::ShiftModifier, "\u200c", "shift-space", "\u200c"}}) {  // a Persian one
        // The bytes are read as UTF-8, so that letters beyond ASCII reach Qt whole. 0x1f389 is a
        // code point and not one of Qt's named keys, so its name is the character itself.
        KeyEvent event = key_event(QKeyEvent(QEvent::KeyPress, c.key, c.with, QString::fromUtf8(c.text)));
        EXPECT_EQ(event.name(), c.name);
        EXPECT_EQ(event.text, c.typed) << c.name;
    }
}

// Qt tells of the second press twice, the second time as a double click.
TEST(PlatformWindow, ADoubleClickSelectsAWord) {
    auto application = Application::start({.headless = true});
    auto field = make_text_input({});
    const auto window = platform_window({.width = 400, .height = 100});
    window->begin([&](const Context& cx) { return column().child(text_input(field, cx).id("field")); });
    window->scene().frame();
    const Box box = window->box_of("field").value();
    QWindow* surface = QGuiApplication::topLevelWindows().value(0);
    ASSERT_TRUE(surface);
    struct Case {
        std::string_view text;
        // A byte offset into text, not a count of letters: in the Hebrew case a letter takes two
        // bytes and the space one, so the second word covers bytes 9 to 16 and 15 is its last
        // letter.
        size_t letter;
        std::string_view word;
    };
    for (const Case& c : {Case{"three words here", 6, "words"}, Case{"three words here", 10, "words"},
                          Case{"שלום עולם טוב", 15, "עולם"}}) {
        field.cell().value.set_text(std::string(c.text));
        window->scene().frame();
        // Close to the letter's end, where the next one is nearer than its start.
        const float from = field->box_of({c.letter, c.letter}).x,
                    to = field->box_of({next_letter(c.text, c.letter), c.letter}).x;
        // In the Hebrew text a letter ends to the left of its start, so to - from is negative and
        // the same sum still lands four fifths through the letter.
        const QPoint at(std::lround(from + 0.8f * (to - from)), std::lround(box.y + box.height / 2));
        QTest::mouseDClick(surface, Qt::LeftButton, {}, at);
        const TextRange range = field->selection();
        EXPECT_EQ(field->text().substr(range.begin, range.end - range.begin), c.word) << c.letter;
    }
    window->closed();
}

// The width asked for is cut to the screen's free area, while the height, which fits, stays as
// asked.
TEST(PlatformWindow, OpensNoLargerThanTheScreen) {
    auto application = Application::start({.headless = true});
    const auto window = platform_window({.width = 9000, .height = 200});
    window->begin([](const Context&) { return row(); });
    QGuiApplication::processEvents();
    const QSize room = QGuiApplication::primaryScreen()->availableGeometry().size();
    EXPECT_EQ(window->width(), static_cast<float>(room.width()));
    EXPECT_EQ(window->height(), 200);
    window->closed();
}

TEST(InputMethod, CountsInItsOwnUnits) {
    auto entity = make_text_input({});
    TextInput& input = entity.cell().value;
    input.set_text("🙂ä日本 end");
    // The caret stands at byte 12, after 4 + 2 + 3 + 3 bytes of UTF-8; Qt counts in UTF-16, where
    // the same four letters take 2 + 1 + 1 + 1 units.
    input.move_to(std::string("🙂ä日本").size());

    QInputMethodQueryEvent question(Qt::ImSurroundingText | Qt::ImCursorPosition | Qt::ImEnabled);
    answer_input_method(question, &input);
    EXPECT_EQ(question.value(Qt::ImCursorPosition).toInt(), 5);  // the first letter takes two
    EXPECT_EQ(question.value(Qt::ImSurroundingText).toString().toStdString(), "🙂ä日本 end");

    // The cursor attribute puts the caret one unit into the composed text, after its first letter:
    // three bytes further on, at byte 15.
    QInputMethodEvent composing("ごは", {{QInputMethodEvent::Cursor, 1, 1, {}}});
    follow_input_method(composing, input);
    EXPECT_EQ(input.text(), "🙂ä日本ごは end");
    EXPECT_EQ(input.text().substr(input.marked().begin, input.marked().end - input.marked().begin), "ごは");
    EXPECT_EQ(input.caret(), std::string("🙂ä日本ご").size());

    QInputMethodEvent settled;
    settled.setCommitString("ご飯");
    follow_input_method(settled, input);
    EXPECT_EQ(input.text(), "🙂ä日本ご飯 end");
    EXPECT_TRUE(input.marked().empty());

    QInputMethodEvent corrected;
    // The caret is at unit 7, so the replaced stretch runs from unit 2 to unit 5, which is bytes 4
    // to 12.
    corrected.setCommitString("X", -5, 3);  // ä and 日本, seen from the caret
    follow_input_method(corrected, input);
    EXPECT_EQ(input.text(), "🙂Xご飯 end");
}

TEST(InputMethod, SeesNoSecret) {
    auto entity = make_text_input({.masked = true});
    entity.cell().value.set_text("key");
    // Asks for everything at once, so the missing surrounding text was held back and not merely
    // unasked for.
    QInputMethodQueryEvent question(Qt::ImQueryAll);
    answer_input_method(question, &entity.cell().value);
    EXPECT_TRUE(question.value(Qt::ImHints).toInt() & Qt::ImhHiddenText);
    EXPECT_FALSE(question.value(Qt::ImSurroundingText).isValid());
}

// The field is left amid a word: the next letter there doesn't take its place.
TEST(InputMethod, WhatWasBegunStays) {
    auto entity = make_text_input({});
    TextInput& input = entity.cell().value;
    follow_input_method(QInputMethodEvent("ごは", {}), input);
    // Turns the marked letters into plain text with the caret behind them; were they still marked,
    // the next insert would replace them.
    settle_marked(input);
    EXPECT_TRUE(input.marked().empty());
    input.insert("!");
    EXPECT_EQ(input.text(), "ごは!");
}

}  // namespace
}  // namespace zelk::ui
