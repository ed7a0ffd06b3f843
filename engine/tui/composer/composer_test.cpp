/*
 * Feeds terminal bytes through a KeyDecoder into a Composer and compares what comes out: the shown
 * text with its cursor, the prompt that take() hands over, or the drawn rows. The helpers flatten
 * these results into plain strings, so that a table case can pair a run of keys with one expected
 * string. Tests that need files or history create their temporary folder before the composer, so
 * it is destroyed after it. The last test expects no fixed output: it compares an edited composer
 * with a freshly filled one.
 */
#include "engine/tui/composer/composer.h"

#include <gtest/gtest.h>

#include "engine/tui/composer/prompt_images.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/render/theme.h"
#include "tests/temp_folder.h"

using namespace zelk::tui;

// The decoder lives for one call only, so an escape sequence must be complete within bytes; a half
// at the end of one call isn't joined to the next. What key() returns is dropped.
static void type(Composer& composer, std::string_view bytes) {
    KeyDecoder decoder;
    for (const Key& key : decoder.read(bytes)) composer.key(key);
}

// The text with | where the cursor is.
static std::string state(const Composer& composer) {
    // cursor() is an offset in bytes, as std::string::insert expects, so it works behind multibyte
    // characters too. An offset past the end would throw.
    return std::string(composer.shown()).insert(composer.cursor(), "|");
}

// Rows end in a line break each, inverse spans stand in < and >, and the cursor follows as
// column,row, both counted from 0. For "ab" with "c" selected this gives "┃ ab<c>", then "4,0".
static std::string drawn(const Composer& composer, int columns, int rows) {
    static const Theme theme{};
    std::string out;
    Composer::View view = composer.view(columns, rows, theme);
    for (const Line& line : view.rows) {
        for (const Span& span : line) out += span.style.inverse ? "<" + span.text + ">" : span.text;
        out += '\n';
    }
    // No line break follows the cursor, so the last one in the string parts the rows from it.
    // LaysOutAgainOnlyWhatChanged cuts there.
    return out + std::to_string(view.cursor.column) + "," + std::to_string(view.cursor.row);
}

TEST(Composer, EditsByKeys) {
    struct Case {
        std::string_view keys, state;
    };
    // Some letters are written as \x66 or \x62 because a hex escape takes all hex digits that
    // follow: "\x1bf" would be one escape, not escape and f.
    for (const Case& c : {
             Case{"ab\x02X", "aX|b"},
             Case{"one two\x01\x1b\x66X", "oneX| two"},        // alt+f
             Case{"it's done\x1b\x62\x1b\x62", "|it's done"},  // the apostrophe belongs to the word
             Case{"e\u0301e\u0301\x7f", "e\u0301|"},           // a letter and its mark
             Case{"a👨‍👩‍👧\x02", "a|👨‍👩‍👧"},
             Case{"a👨‍👩‍👧\x7f", "a|"},
             Case{"a\nb\x01\x15", "a|b"},                             // ctrl+u takes the line break
             Case{"one two three\x17\x17\x19\x19", "one two two |"},  // each kill takes the place of the last
             Case{"cp a/b-c.txt\x17", "cp |"},
             Case{"one\n\x17\x17two", "one\ntwo|"},  // no further than the line
             Case{"ab\x01\x0b\x19\x19", "abab|"},
             Case{"日本、語 x\x1b\x62\x1b\x62!", "日本、!|語 x"},  // any script's punctuation parts words
             Case{"ab\x1f\x1f", "|"},
             Case{"abc\x1b[1;2D\x1b[1;2DX", "aX|"},       // typing replaces a selection
             Case{"abc\x1b[122;9u\x1b[122;10u", "abc|"},  // undone and done again
             Case{"abc def\x1b\x7f", "abc |"},
             Case{"one\ntwo\x1b[A\x1b[F!", "one!|\ntwo"},
             Case{"long line\nx\nlong line\x1b[A\x1b[A!", "long line!|\nx\nlong line"},  // keeps its column
             Case{"a\n\nb\nc\x1b[1;3A\x1b[1;3A", "|a\n\nb\nc"},
             Case{"\x1b[200~short\x1b[201~!", "short!|"},
         }) {
        std::string keys;
        // A line break in a case is typed as escape and carriage return, which is alt+enter. The
        // composer leaves plain enter to others, so it would add no line.
        for (char key : c.keys) keys += key == '\n' ? "\x1b\r" : std::string(1, key);
        Composer composer;
        type(composer, keys);
        // PrintToString escapes the control bytes, which would otherwise reach the terminal when a
        // case fails.
        EXPECT_EQ(state(composer), c.state) << testing::PrintToString(c.keys);
    }
}

TEST(Composer, LongPastesStandBehindLabels) {
    // 300 lines of 5 bytes, 1500 in all. The label says 300 lines: the break at the end opens no
    // further one.
    std::string long_text;
    for (int i = 0; i < 300; i++) long_text += "line\n";
    std::string paste = "\x1b[200~" + long_text + "\x1b[201~";
    const std::string label = "[Pasted text #1, 300 lines]";
    Composer composer;
    type(composer, "a " + paste + " b");
    EXPECT_EQ(state(composer), "a " + label + " b|");
    EXPECT_EQ(composer.text(), "a " + long_text + " b");
    // Three times ctrl+b: over the b, over the blank, then over the whole label.
    type(composer, "\x02\x02\x02");
    EXPECT_EQ(state(composer), "a |" + label + " b") << "one step over the label";
    type(composer, "x");
    EXPECT_EQ(composer.text(), "a x" + long_text + " b") << "it moves with the text";
    // Delete takes the label whole, as one character, and its paste goes with it.
    type(composer, "\x1b[3~");
    EXPECT_EQ(state(composer), "a x| b");

    // What was killed comes back in full, and a label that is brought back never stands for nothing.
    composer.set_text("");
    // Killing the label and yanking it puts the pasted lines themselves into the text, so shown()
    // has no label here.
    type(composer, paste + "\x17\x19");
    EXPECT_EQ(composer.shown(), long_text);
    composer.set_text("");
    // Undo removes the paste, and redo then leaves the text empty instead of showing a label with
    // nothing behind it.
    type(composer, paste + "\x1f\x1b[122;10u");
    EXPECT_EQ(composer.shown(), "");
}

// A picture of no size, whose bytes tell its type.
static std::string png(char mark) { return std::string("\x89PNG\r\n\x1a\n") + mark; }

// Appends number:mark for each image, the mark being the last byte, where png() puts it. This
// shows which file an image came from: "1:b 2:a" means the first label stands for my shot.PNG.
static std::string sent_images(const zelk::UserContent& content) {
    std::string out = content.text;
    for (const zelk::ImageAttachment& image : content.images)
        out += " " + std::to_string(image.id) + ":" + image.bytes->back();
    return out;
}

TEST(Composer, ImagesStandBehindLabels) {
    zelk::test::TempFolder folder;
    folder.write("a.png", png('a'));
    folder.write("my shot.PNG", png('b'));
    folder.write("fake.png", "text");
    struct Case {
        std::string_view keys, state, sent;
    };
    // In keys, < and > stand for the start and end of a bracketed paste. A pasted path becomes a
    // label only if the file exists and its content is an image: fake.png has the right name but
    // holds text, so its path stays as written.
    for (const Case& c : {
             Case{"see <a.png>it", "see [Image #1] it|", "see [Image #1] it 1:a"},
             Case{"<@a.png>", "[Image #1] |", "[Image #1] 1:a"},
             Case{"<a.png> x", "[Image #1] x|", "[Image #1] x 1:a"},  // its own blank is the one typed
             Case{"<a.png>  x", "[Image #1]  x|", "[Image #1]  x 1:a"},
             Case{"<a.png>\x7fx", "x|", "x"},  // gone with its blank
             Case{"<a.png>\x02\x02y", "y|[Image #1] ", "y[Image #1] 1:a"},
             Case{"<'my shot.PNG'><my\\ shot.PNG>", "[Image #1] [Image #2] |",
                  "[Image #1] [Image #2] 1:b 2:b"},
             Case{"<fake.png><none.png>", "fake.pngnone.png|", "fake.pngnone.png"},
             Case{"<a.png>\x15\x19\x19", "[Image #1] [Image #2] |", "[Image #1] [Image #2] 1:a 2:a"},
             Case{"<a.png>\x15", "|", ""},
             // Sent by their names, when they lead somewhere.
             Case{"is 'my shot.PNG' like a.png, or none.png?", "is 'my shot.PNG' like a.png, or none.png?|",
                  "is [Image #1] like [Image #2], or none.png? 1:b 2:a"},
             // A number that stands for something else is never an image's.
             Case{"<a.png>not [Image #1]", "[Image #1] not [Image #1]|", "[Image #2] not [Image #1] 2:a"},
         }) {
        std::string keys;
        for (char key : c.keys)
            keys += key == '<' ? "\x1b[200~" : key == '>' ? "\x1b[201~" : std::string(1, key);
        // The folder is the workspace, against which the bare file names of the cases are looked
        // up.
        Composer composer(folder.path());
        type(composer, keys);
        EXPECT_EQ(state(composer), c.state) << c.keys;
        // Must come after the check of the state, since take() empties the composer.
        EXPECT_EQ(sent_images(*composer.take()), c.sent) << c.keys;
    }
}

// Quotes, a leading @ and a blank after the closing quote fall away, and a backslash keeps the
// next character. One at the very end has nothing to keep, so it stays.
TEST(Composer, ReadsAPathAsAShellWould) {
    for (auto [written, path] :
         {std::pair{"\"my shot.png\" ", "my shot.png"}, std::pair{"my\\ shot.png", "my shot.png"},
          std::pair{"@a.png", "a.png"}, std::pair{"'a b'", "a b"}, std::pair{"a\\", "a\\"}})
        EXPECT_EQ(written_path(written), path);
}

TEST(Composer, RecalledImagesGetNumbersOfTheirOwn) {
    zelk::test::TempFolder folder;
    zelk::test::TempEnvironment environment("ZELK_HOME", folder.path().c_str());
    folder.write("a.png", png('a'));
    Composer composer(folder.path());
    composer.use_history();
    composer.number_images_from(5);
    const std::string paste = "\x1b[200~a.png\x1b[201~";
    type(composer, paste + "and" + paste);
    EXPECT_EQ(sent_images(*composer.take()), "[Image #5] and[Image #6] 5:a 6:a");
    // The new paste gets 7, after the sent 5 and 6. Ctrl+a puts the cursor at the start, so that
    // up recalls at once. The recalled images are counted from 7 again, as the draft that holds
    // the other 7 isn't shown meanwhile.
    type(composer, paste + "\x01\x1b[A");
    EXPECT_EQ(state(composer), "[Image #7] and[Image #8] |");
    type(composer, "\x1b[B");
    EXPECT_EQ(state(composer), "[Image #7] |") << "the draft";
}

TEST(Composer, RefusesWhatIsTooMuchForAPrompt) {
    Composer composer;
    // The limit is 8 << 20 = 8388608 bytes. Starting two below it, "ab" fills it exactly and is
    // accepted; "c" would be one too many.
    composer.set_text(std::string((8 << 20) - 2, 'x'));
    type(composer, "ab");
    EXPECT_EQ(composer.take_remark().text, "");
    type(composer, "c");
    EXPECT_EQ(composer.take_remark().text,
              "That edit exceeds the local prompt safety limit and was not applied.");
    type(composer, "d");
    EXPECT_EQ(composer.take_remark().text, "") << "said once";
    EXPECT_EQ(composer.shown().size(), 8u << 20);
}

TEST(Composer, RecallsPrompts) {
    zelk::test::TempFolder home;
    zelk::test::TempEnvironment environment("ZELK_HOME", home.path().c_str());
    Composer composer("/w");
    composer.use_history();
    for (const char* prompt : {"first", "second\nprompt", "second\nprompt", "third"}) {
        composer.set_text(prompt);
        EXPECT_EQ(composer.take()->text, prompt);
    }
    type(composer, "draft\x1b[A");
    EXPECT_EQ(state(composer), "|draft") << "first to the start";
    type(composer, "\x1b[A");
    EXPECT_EQ(state(composer), "third|");
    type(composer, "\x1b[A");
    EXPECT_EQ(state(composer), "second\nprompt|");
    type(composer, "\x1b[A\x1b[A");
    EXPECT_EQ(state(composer), "first|");
    // Up at the oldest prompt goes no further. Three steps forward then pass the second and third
    // prompts and reach the draft, which shows that the prompt sent twice in a row is kept once.
    type(composer, "\x1b[A\x0e\x0e\x1b[B");
    EXPECT_EQ(state(composer), "draft|");

    // Ctrl+a first, or up would only move the cursor to the start of the draft. After ctrl+u, up
    // gives the newest prompt again, not the one before it.
    type(composer, "\x01\x1b[A\x15\x1b[A");
    EXPECT_EQ(state(composer), "third|") << "a cleared prompt begins anew";

    composer = Composer();  // what it had to save is saved
    Composer later("/w");
    later.use_history();
    type(later, "\x1b[A\x1b[A");
    EXPECT_EQ(state(later), "second\nprompt|");
}

TEST(Composer, IsDrawnWithTheCursorInItsCell) {
    struct Case {
        std::string_view keys;
        int columns, rows;
        std::string_view drawn;
    };
    // The bar and its blank take two columns: "wonderful" fills 2 to 10, so the cursor is at 11.
    // The tab reaches to column 8 with the bar counted in, which puts b there and the cursor at 9.
    // In the scrolled case the mark ↑3 takes a row of its own, leaving one for the text.
    for (const Case& c : {
             Case{"", 12, 3, "┃ \n2,0"},
             Case{"hello wonderful", 12, 3, "┃ hello \n┃ wonderful\n11,1"},
             Case{"日本語e\u0301", 12, 3, "┃ 日本語e\u0301\n9,0"},
             Case{"日本語", 7, 3, "┃ 日本\n┃ 語\n4,1"},  // half a character fits nowhere
             Case{"\x1b[200~a\tb\x1b[201~", 20, 3, "┃ a     b\n9,0"},
             Case{"1\n2\n3\n4", 12, 2, "┃↑3\n┃ 4\n3,1"},  // the window follows the cursor
             Case{"1\n2\n3\n4\x1b[A\x1b[A\x1b[A", 12, 2, "┃ 1\n┃ 2\n3,0"},
             Case{"abc\x1b[1;2D", 12, 2, "┃ ab<c>\n4,0"},
             Case{"abc", 1, 2, "┃\n0,0"},
         }) {
        std::string keys;
        for (char key : c.keys) keys += key == '\n' ? "\x1b\r" : std::string(1, key);
        Composer composer;
        type(composer, keys);
        EXPECT_EQ(drawn(composer, c.columns, c.rows), c.drawn) << testing::PrintToString(c.keys);
    }
}

// Whatever is edited where, the rows are those of the same text laid out at once.
TEST(Composer, LaysOutAgainOnlyWhatChanged) {
    Composer composer;
    // A fixed seed makes a failure come back at the same step. The multiplication wraps, as
    // unsigned numbers may, and the shift drops the low bits, which vary least in such a
    // generator.
    uint64_t random = 7;
    auto next = [&](uint64_t below) {
        random = random * 6364136223846793005 + 1442695040888963407;
        return (random >> 33) % below;
    };
    static constexpr const char* kPieces[] = {
        "word ", "a",    " ",    "\x1b\r", "unbreakablyverylongword",  "日本",
        "\t",    "\x7f", "\x17", "\x0b",   "\x1b[200~x\ny z\x1b[201~", "\x1f"};
    for (int step = 0; step < 300; step++) {
        // Up to 19 moves, about two in three to the left and the others up, so that edits fall in
        // the middle of the text.
        for (uint64_t moves = next(20); moves > 0; moves--) type(composer, next(3) ? "\x1b[D" : "\x1b[A");
        type(composer, kPieces[next(std::size(kPieces))]);
        if (next(20) == 0) type(composer, "\x1b[1;5F");
        // 1000 rows are far more than 300 short pieces fill, so no row is scrolled away. Drawing
        // at each step also gives the composer an earlier layout to build on.
        std::string rows = drawn(composer, 20, 1000);
        Composer fresh;
        fresh.set_text(composer.shown());
        std::string expected = drawn(fresh, 20, 1000);
        // The cursor is cut off, since set_text() doesn't put it where the edits left it. ASSERT
        // stops at the first difference, as later steps go on from the same text.
        ASSERT_EQ(rows.substr(0, rows.rfind('\n')), expected.substr(0, expected.rfind('\n'))) << step;
    }
}
