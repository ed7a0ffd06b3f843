/*
 * Checks the buffer on its own, without keys or a window. A Typist hands replace() a time that it
 * moves on itself, so whether edits join depends on pauses that the tests choose and not on how
 * fast they run. The other tests load or insert a text, act on it and compare the text, offsets or
 * counts that result.
 */
#include "ui/input/edit_buffer.h"

#include <gtest/gtest.h>

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;

struct Typist {
    EditBuffer buffer;
    EditBuffer::Clock::time_point now{};

    // Each byte is an edit of its own, so the text has to be ASCII. The usual 100 ms keep a run
    // going; 1 s ends it.
    void type(std::string_view text, std::chrono::milliseconds pause = 100ms) {
        for (char c : text) buffer.replace(buffer.selection(), {&c, 1}, now += pause);
    }
    void backspace() { buffer.replace({buffer.previous_letter(buffer.head), buffer.head}, {}, now += 100ms); }
};

TEST(EditBuffer, TakesBackWhatWasTypedInOneGo) {
    Typist t;
    t.type("hello");
    t.type("!", 1s);
    t.buffer.undo();
    EXPECT_EQ(t.buffer.text(), "hello");
    // The undo has ended the run, so the first of these opens a new edit. The other four join it,
    // and one undo brings all five letters back.
    for (int i = 0; i < 5; ++i) t.backspace();
    EXPECT_EQ(t.buffer.text(), "");
    t.buffer.undo();
    EXPECT_EQ(t.buffer.text(), "hello");
    t.buffer.undo();
    EXPECT_EQ(t.buffer.text(), "");
    t.buffer.redo();
    EXPECT_EQ(t.buffer.text(), "hello");
    t.type("\nx");  // a line end stands alone, and what follows it too
    t.buffer.undo();
    EXPECT_EQ(t.buffer.text(), "hello\n");
    // One edit, the "x", can be redone; the second call finds nothing left.
    EXPECT_FALSE(t.buffer.redo() && t.buffer.redo());
}

TEST(EditBuffer, TakesBackAComposedWordAsOne) {
    Typist t;
    t.type("a b");
    t.buffer.anchor = 2, t.buffer.head = 3;
    t.buffer.replace({2, 3}, "に", t.now += 2s);
    // Offsets are bytes: "に" fills 2 to 5, and the three letters in its place fill 2 to 11. Both
    // calls write into the edit that removed the "b", so one undo restores it.
    t.buffer.amend({2, 5}, "にほん");
    t.buffer.amend({2, 11}, "日本");
    EXPECT_EQ(t.buffer.text(), "a 日本");
    t.buffer.undo();
    EXPECT_EQ(t.buffer.text(), "a b");
    t.buffer.redo();
    EXPECT_EQ(t.buffer.text(), "a 日本");
}

// A page that was made smaller is one line: all of it can be seen and reached.
TEST(EditBuffer, AVeryLongLineHasParts) {
    std::string line;
    for (int i = 0; i < 10'000; ++i) line += "aö";
    EditBuffer buffer;
    buffer.load("one\n" + line + "\nend");
    EXPECT_EQ(buffer.lines(), 3U);
    // The 30,000 bytes in the middle make four parts, the short lines one each.
    ASSERT_EQ(buffer.parts(), 6U);
    std::string all;
    for (size_t i = 0; i < buffer.parts(); ++i) {
        EXPECT_EQ(buffer.part_of(buffer.part_start(i)), i);
        EXPECT_EQ(buffer.part_of(buffer.last_place(i)), i);
        all += buffer.part(i);
    }
    EXPECT_EQ(all, "one" + line + "end");
    // Six bytes of the long line remain, so the parts are the three lines again.
    buffer.replace({10, buffer.text().size() - 4}, "");
    EXPECT_EQ(buffer.parts(), 3U);
}

TEST(EditBuffer, KeepsTheNewestHistory) {
    EditBuffer buffer;
    std::string large(3 * 1024 * 1024, 'x');
    // Each is too large to join the one before, and the history has room for two of them but not
    // for three.
    for (int i = 0; i < 4; ++i) buffer.replace(buffer.selection(), large);
    int undone = 0;
    while (buffer.undo()) ++undone;
    EXPECT_EQ(undone, 2);
    buffer.replace({0, buffer.text().size()}, std::string(10 * 1024 * 1024, 'y'));
    EXPECT_TRUE(buffer.undo());  // a single one stays however large it is
}

TEST(EditBuffer, GoesOnWithLists) {
    struct Case {
        std::string_view before, after;  // '|' is the caret
    };
    for (const Case& c : {Case{"  - item|", "  - item\n  - |"}, Case{"  - |", "  |"},
                          Case{"- [x] done|", "- [x] done\n- [ ] |"}, Case{"9. nine|", "9. nine\n10. |"},
                          Case{"10. |", "|"}, Case{"a. b|", "a. b\n|"}, Case{"    code|", "    code\n    |"},
                          Case{"  |  code", "  \n  |  code"}}) {
        EditBuffer buffer;
        std::string text(c.before);
        size_t caret = text.find('|');
        buffer.load(text.erase(caret, 1));
        buffer.anchor = buffer.head = caret;
        buffer.break_line();
        EXPECT_EQ(std::string(buffer.text()).insert(buffer.head, "|"), c.after) << c.before;
    }
}

TEST(EditBuffer, IndentsLinesAndStepsByWords) {
    EditBuffer buffer;
    buffer.load("\ta\n b\n   c\nd");
    buffer.anchor = 0, buffer.head = buffer.text().size();
    buffer.indent(true);
    EXPECT_EQ(buffer.text(), "a\nb\n c\nd");
    EXPECT_EQ(buffer.selected(), buffer.text());
    buffer.load("don't stop\n--\ne\u0301x");
    EXPECT_EQ(buffer.next_word_end(0), 5u);
    EXPECT_EQ(buffer.next_word_end(10), 11u);  // to the next line
    EXPECT_EQ(buffer.next_word_end(11), 13u);  // no word there
    EXPECT_EQ(buffer.previous_word_start(11), 10u);
    EXPECT_EQ(buffer.next_letter(14), 17u);  // with its accent
}

}  // namespace
}  // namespace zelk::ui
