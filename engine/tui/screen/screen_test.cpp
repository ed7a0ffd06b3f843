/*
 * Runs a Screen against a test terminal and compares what that terminal then shows, what its
 * scrollback holds and, in places, the very bytes it was sent. A test edits the rows of a
 * conversation, paints them together with the lines of the bottom, and as a rule looks at the
 * result once a window title sent behind the frame has arrived. New sizes come through the
 * terminal and a raised SIGWINCH, and where a test clock is set up, time passes only as the test
 * moves it. Single tests go without a conversation, for the colours, for opening and for telling
 * replies from keys.
 */
#include "engine/tui/screen/screen.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <map>

#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/screen/replies.h"
#include "engine/tui/screen/row_writer.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"
#include "tests/until.h"

namespace zelk::tui {
namespace {

// A conversation that tests edit in place. `final` counts the rows that won't change any more; its
// default is cut down to size(), so all are final then. Tests raise `made` after a layout for
// another width or when a new conversation takes over, while rewording a row leaves it as it is.
struct TestRows : Rows {
    std::vector<Line> rows;
    uint64_t made = 1;
    size_t final = SIZE_MAX;
    size_t size() const override { return rows.size(); }
    size_t final_rows() const override { return std::min(final, rows.size()); }
    // A reference into the vector, so it ends when rows are added or cleared.
    const Line& row(size_t index) const override { return rows[index]; }
    uint64_t generation() const override { return made; }
    // Both ends belong to it: add(1, 2) appends "row 1" and "row 2".
    void add(int from, int to) {
        for (int i = from; i <= to; ++i) rows.push_back({{.text = "row " + std::to_string(i)}});
    }
};

std::vector<Line> lines(std::initializer_list<const char*> texts) {
    std::vector<Line> out;
    for (const char* text : texts) out.push_back({{.text = text}});
    return out;
}

TEST(Colours, AreThoseThatTheTerminalReads) {
    struct Case {
        const char *term, *tmux, *colorterm;
        Colours colours;
    };
    const test::TempEnvironment wish("NO_COLOR", nullptr), program("TERM_PROGRAM", nullptr);
    // TERM alone gives xterm exact colours and "screen" indexed ones. Either COLORTERM=truecolor
    // or a TMUX that is set turns the latter into exact.
    for (const Case& c : {Case{"xterm", nullptr, nullptr, Colours::exact},
                          Case{"screen.xterm-256color", nullptr, nullptr, Colours::indexed},
                          Case{"screen", nullptr, "truecolor", Colours::exact},
                          Case{"screen-256color", "/tmp/tmux", nullptr, Colours::exact}}) {
        const test::TempEnvironment term("TERM", c.term), tmux("TMUX", c.tmux),
            more("COLORTERM", c.colorterm);
        EXPECT_EQ(colours_of_terminal(), c.colours) << c.term;
    }
}

// A terminal that answers has the time for it.
constexpr const char *kPatience = "ZELK_TEST_TERMINAL_PATIENCE_MS", *kMinute = "60000";

// A screen on a terminal of ten rows, on which a shell has written two. Time stands still.
struct ScreenTest : testing::Test {
    // Members are built in the order they stand here, not in that of the constructor's list. The
    // environment and the clock must come before the terminal and the screen, since a Screen looks
    // at TMUX as soon as its state is made.
    test::TempEnvironment no_tmux{"TMUX", nullptr}, patience{kPatience, kMinute};
    TestClock clock{1'000'000};
    test::Terminal terminal;
    std::unique_ptr<Screen> screen = std::move(*Screen::open(terminal.fd(), terminal.fd()));
    TestRows rows;
    uint64_t revision = 0;

    explicit ScreenTest(bool breaks = false)
        : terminal({.columns = 20, .rows = 10, .breaks = breaks, .before = "$ ls\r\nfile\r\n$ zelk\r\n"}) {}
    // Gives each picture a revision of its own and returns once that one is shown. What the
    // terminal didn't take at once is written on in the loop, or is_shown() might never come true.
    // The cursor counts from the first row of the bottom, not of the screen.
    void paint(std::vector<Line> bottom, std::optional<Cursor> cursor = Cursor{0, 0}) {
        screen->paint(
            {.conversation = &rows, .bottom = std::move(bottom), .cursor = cursor, .revision = ++revision});
        EXPECT_TRUE(test::until([&] {
            if (screen->busy()) (void)screen->write_more();
            return screen->is_shown(revision);
        }));
    }
    // All that was written has been read. Nothing is painted before the new size has come to rest.
    void resize(int columns, int rows) {
        // read() is what takes the answers in, so it is called until none is due. Otherwise the
        // last frame would count as possibly unread, and its rows could be painted again.
        EXPECT_TRUE(test::until([&] { return screen->read() && !screen->awaits_answer(); }));
        clock.advance(1000);
        terminal.resize(columns, rows);
        // raise() returns after the handler has run in this thread, so resized() can already know
        // of it.
        raise(SIGWINCH);
        EXPECT_TRUE(screen->resized());
        // The clock stands still, so the size can't have come to rest yet; only the second step of
        // 1000 ms gets past that.
        EXPECT_FALSE(screen->wants_paint());
        clock.advance(1000);
        EXPECT_TRUE(screen->wants_paint());
    }
    // Everything that was written has been read and shown when a question that follows it is answered.
    std::string shown() {
        // The number makes each title new. One that was used before might already be set, and the
        // wait would end before the frame was read.
        std::string mark = "mark " + std::to_string(++marks);
        screen->set_title(mark);
        EXPECT_TRUE(terminal.wait_for([&] { return terminal.title() == mark; }));
        return terminal.screen();
    }
    int marks = 0;
};

// What add(from, to) looks like in the terminal's text, with a line feed after the last row too.
std::string rows_from(int from, int to) {
    std::string out;
    for (int i = from; i <= to; ++i) out += "row " + std::to_string(i) + "\n";
    return out;
}

TEST_F(ScreenTest, BeginsUnderTheShellAndFillsItsScrollback) {
    rows.add(1, 2);
    paint(lines({"> hello", "footer"}), Cursor{7, 0});
    // The terminal's ten rows are joined by nine line feeds, with none after the last: seven rows
    // in use leave three empty ones, hence the three at the end.
    EXPECT_EQ(shown(), "$ ls\nfile\n$ zelk\nrow 1\nrow 2\n> hello\nfooter\n\n\n");
    EXPECT_EQ(terminal.cursor().column, 7);
    // Three rows of the shell and two of the conversation stand above the bottom, so its row 0 is
    // row 5 of the screen.
    EXPECT_EQ(terminal.cursor().row, 5);

    // 3 + 5 + 2 rows fill the ten exactly, so nothing has to leave yet. The next three rows push
    // out just the shell's three.
    rows.add(3, 5);
    paint(lines({"> hello", "footer"}));
    EXPECT_EQ(shown(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 5) + "> hello\nfooter");
    rows.add(6, 8);
    paint(lines({"> hello", "footer"}));
    EXPECT_EQ(shown(), rows_from(1, 8) + "> hello\nfooter");
    rows.add(9, 40);
    paint(lines({"> hello", "footer"}));
    // With two rows at the bottom, eight are left for the conversation: 33 to 40 of forty. The 32
    // before them must be in the scrollback, each once and in order, even though most were never
    // on the screen.
    EXPECT_EQ(shown(), rows_from(33, 40) + "> hello\nfooter");
    EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 32));

    screen.reset();
    EXPECT_TRUE(terminal.wait_for([&] { return terminal.as_before(); }));
    // The bottom goes away with the screen and the conversation stays, with the cursor on the
    // first free row under it.
    EXPECT_EQ(terminal.screen(), rows_from(33, 40) + "\n");
    EXPECT_EQ(terminal.cursor().row, 8);  // where the shell goes on
    // This sequence empties the scrollback, which would take the shell's own lines along.
    EXPECT_FALSE(terminal.output().contains("\x1b[3J"));
}

TEST_F(ScreenTest, WhatMayChangeLeavesTheScreenOnceItIsFinal) {
    const std::string shell = "$ ls\nfile\n$ zelk\n";
    rows.add(1, 20);
    // Only rows 1 and 2 may go to the scrollback, where nothing can be corrected later. Nine rows
    // fit above the bottom, so rows 3 to 11 are for now in neither place.
    rows.final = 2;
    paint(lines({">"}));
    EXPECT_EQ(shown(), rows_from(12, 20) + ">");
    EXPECT_EQ(terminal.scrollback(), shell + rows_from(1, 2));
    rows.add(21, 21);
    paint(lines({">"}));
    EXPECT_EQ(shown(), rows_from(13, 21) + ">");
    // Row 3 changes while it is out of sight. Now that all is final, the rows held back follow in
    // one go, from "done" to row 12, and the screen itself stays the same.
    rows.rows[2] = {{.text = "done"}};
    rows.final = SIZE_MAX;
    paint(lines({">"}));
    EXPECT_EQ(shown(), rows_from(13, 21) + ">");
    EXPECT_EQ(terminal.scrollback(), shell + rows_from(1, 2) + "done\n" + rows_from(4, 12));
}

// fg after Ctrl-Z: what still changed then isn't in the scrollback yet as it ended.
TEST_F(ScreenTest, GoesOnAfterAStopWithWhatWasntFinal) {
    rows.add(1, 3);
    rows.final = 2;
    paint(lines({">"}));
    // The process never really stops: the signal alone tells the screen that it was continued.
    raise(SIGCONT);
    (void)screen->resized();
    rows.rows[2] = {{.text = "done"}};
    rows.final = SIZE_MAX;
    paint(lines({">"}));
    EXPECT_EQ(shown(), "row 1\nrow 2\ndone\n>\n\n\n\n\n\n");
    rows.add(4, 12);
    paint(lines({">"}));
    EXPECT_EQ(shown(), rows_from(4, 12) + ">");
    // Row 3 is there as it looked at the stop, and "done" follows as what became of it. Rows 1 and
    // 2 were shown a second time after the stop but must not be in the scrollback twice.
    EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 3) + "done\n");
}

TEST_F(ScreenTest, AMenuCoversRowsAndGivesThemBack) {
    rows.add(1, 20);
    paint(lines({"> /"}));
    // Nine rows show above a bottom of one row: 12 to 20. A menu of five leaves room for 16 to 20,
    // and the four it covers must not go to the scrollback, or they would be there twice after it
    // closes.
    std::string before = shown(), scrollback = terminal.scrollback();
    paint(lines({"> /", "help", "new", "model", "exit"}));
    EXPECT_EQ(shown(), rows_from(16, 20) + "> /\nhelp\nnew\nmodel\nexit");
    paint(lines({"> /"}));
    EXPECT_EQ(shown(), before);
    EXPECT_EQ(terminal.scrollback(), scrollback);

    // What comes while it covers rows pushes them where they belong.
    paint(lines({"> /", "help", "new", "model", "exit"}));
    rows.add(21, 21);
    paint(lines({"> /", "help", "new", "model", "exit"}));
    EXPECT_EQ(shown(), rows_from(17, 21) + "> /\nhelp\nnew\nmodel\nexit");
    // Row 21 pushes out row 16, and the covered rows 12 to 15 have to go before it to keep the
    // order.
    EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 16));
}

TEST_F(ScreenTest, WritesOnlyWhatDiffersAndAllAtOnce) {
    Style red{.text = {Colour::Kind::indexed, 1}};
    rows.rows = {{{.text = "some "}, {.text = "red", .style = red}, {.text = " text"}}};
    paint(lines({"> hell"}), Cursor{6, 0});
    // Called for its wait alone: the output must be complete before its size is taken.
    shown();
    size_t before = terminal.output().size();
    rows.rows[0][1].text = "rod";
    paint(lines({"> hello"}), Cursor{7, 0});
    shown();
    std::string written = terminal.output().substr(before);
    // The title that shown() sends follows the frame, so the frame ends where the title begins. In
    // it "red" becomes "rod" by one letter: "some r" fills six columns, so the o goes to column 7
    // of row 4, in red. The colour is reset before the o of "hello" in row 5, and the cursor ends
    // behind it, in column 8. All of it lies between the marks of a synchronized update and is
    // drawn with the cursor hidden.
    EXPECT_EQ(written.substr(0, written.find("\x1b]0;")),
              "\x1b[?2026h\x1b[?25l\x1b[4;7H\x1b[31mo\x1b[5;7H\x1b[mo\x1b[5;8H\x1b[?25h\x1b[?2026l");
    before = terminal.output().size();
    paint(lines({"> hello"}), Cursor{7, 0});
    EXPECT_EQ(terminal.output().size(), before);  // nothing changed, nothing is written
}

// Rows as they are, after any change from one to another.
TEST_F(ScreenTest, ShowsEachRowAsItIs) {
    // Each of these replaces each other one, and itself, on the same row. Wide characters, joined
    // emoji and combining accents are where columns and bytes part, so a partial update could
    // leave half of an old character behind.
    std::vector<Line> looks = lines({"", "plain", "plain text that is long", "日本語 text", "日本", "x日本語",
                                     "👨‍👩‍👧 family", "🇩🇪 flag", "❤️ heart", "e\xcc\x81t\xc3\xa9",
                                     "│ box │", "    indented"});
    looks.push_back({{.text = "a", .style = {.background = {Colour::Kind::indexed, 4}}},
                     {.text = "   ", .style = {.background = {Colour::Kind::indexed, 4}}}});
    looks.push_back({{.text = "link", .link = "https://example.org/"}, {.text = " and text"}});
    looks.push_back({{.text = "forged \x1b[2J\xc2\x9b"
                              "2J\x07 end"}});
    for (const Line& from : looks) {
        for (const Line& to : looks) {
            rows.rows = {from};
            paint({});
            rows.rows = {to};
            paint({});
            shown();
            // A second, empty terminal gets the plain text directly and shows how the row looks
            // without any history. Its line wrap is turned off, so that a long text can't leave
            // the row.
            terminal::VtScreen expected({.columns = 20, .rows = 1});
            expected.feed("\x1b[?7l");
            for (const Span& span : to) {
                for (char c : span.text) {
                    if (static_cast<unsigned char>(c) >= 0x20) expected.feed({&c, 1});
                }
            }
            std::string row = terminal.screen();
            // The shell's three lines stand above the row that is compared.
            for (int i = 0; i < 3; ++i) row.erase(0, row.find('\n') + 1);
            row.resize(row.find('\n'));
            // Compared with a fixed text, because the loop above drops only bytes below 0x20 and
            // would let the two bytes of U+009B through. The escape, that character and the bell
            // must be gone, while the harmless letters behind them stay.
            if (to[0].text.starts_with("forged")) {
                EXPECT_EQ(row, "forged [2J2J end");
            } else if (to != looks[2]) {  // which is cut at the edge
                EXPECT_EQ(row, expected.row_text(0)) << from[0].text;
            }
        }
    }
    rows.rows = {looks[13]};
    paint({});
    shown();
    // "link" takes columns 0 to 3, so the link must end exactly before column 4.
    EXPECT_EQ(terminal.cell(3, 3).link != 0, true);
    EXPECT_EQ(terminal.cell(4, 3).link, 0u);
}

TEST_F(ScreenTest, AnswersDontGetAmongTheKeys) {
    EXPECT_TRUE(screen->dark());
    EXPECT_EQ(screen->background(), (Colour{Colour::Kind::rgb, 0x1e, 0x1e, 0x1e}));
    terminal.type("a\x1b[A\x1b[>84;0;0c\x1b[>83;40500;0c\x1b[?997;2nb");
    std::string keys;
    // The bytes may come in several reads, so keys are gathered until the b that was typed last.
    // Between the arrow key and it lie three answers, which change what the screen knows but must
    // not show up as keys.
    EXPECT_TRUE(terminal.wait_for([&] { return (keys += *screen->read()).ends_with("b"); }));
    EXPECT_EQ(keys, "a\x1b[Ab");
    EXPECT_FALSE(screen->dark());
}

TEST_F(ScreenTest, FindsItselfAgainOnATerminalThatWasCleared) {
    rows.add(1, 2);
    paint(lines({"> hello", "footer"}));
    const std::string before = shown();
    auto type = [&](std::string_view text) {
        // Typing after a long pause is what makes the screen ask where its cursor is. The keys
        // have to come out whole all the same, without the answer among them.
        clock.advance(5000);
        terminal.type(text);
        std::string keys;
        EXPECT_TRUE(terminal.wait_for([&] { return (keys += *screen->read()).size() >= text.size(); }));
        EXPECT_EQ(keys, text);
        EXPECT_FALSE(screen->awaits_answer());
    };
    type("a");
    EXPECT_FALSE(screen->wants_paint());
    // Written past the screen, as another program might do. The cursor now stands in the corner,
    // which the next answer about its position gives away.
    ASSERT_GT(write(terminal.fd(), "\x1b[2J\x1b[H", 7), 0);
    type("bc");
    EXPECT_TRUE(screen->wants_paint());
    paint(lines({"> hello", "footer"}));
    // The conversation returns to the rows it had. The three lines of the shell can't be brought
    // back, as the screen never knew their text.
    EXPECT_EQ(shown(), "\n\n\nrow 1\nrow 2\n> hello\nfooter\n\n\n");
    type("d");
    EXPECT_FALSE(screen->wants_paint());
}

TEST(Screen, LateAnswersReachNobodyElse) {
    test::Terminal terminal{{.columns = 20, .rows = 10, .answers = false}};
    auto screen = *Screen::open(terminal.fd(), terminal.fd());
    EXPECT_TRUE(screen->awaits_answer());
    terminal.type("y\x1b[1;1R\x1b[?62cls\r");
    screen.reset();
    char left[16];
    // Closing swallows everything up to the late answers, the y before them included; what was
    // typed after them is left for the shell. Of the three bytes only two are compared, because
    // the enter key may read as a carriage return or a line feed.
    ASSERT_EQ(read(terminal.fd(), left, sizeof left), 3);
    EXPECT_EQ(std::string_view(left, 2), "ls");
}

TEST_F(ScreenTest, KeepsItsPlaceWhenTheSizeChanges) {
    rows.add(1, 20);
    paint(lines({"> hello", "footer"}));
    shown();
    resize(20, 14);
    EXPECT_EQ(screen->size(), (Size{20, 14}));
    // What the scrollback has already doesn't come again.
    paint(lines({"> hello", "footer"}));
    EXPECT_EQ(shown(), rows_from(13, 20) + "> hello\nfooter\n\n\n\n");
    rows.add(21, 25);
    paint(lines({"> hello", "footer"}));
    // Twelve rows fit above the bottom now: 14 to 25. Only row 13 has left since the new size, and
    // the scrollback grows by just that one.
    EXPECT_EQ(shown(), rows_from(14, 25) + "> hello\nfooter");
    EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 13));
    // From then on the last row stays in use.
    rows.rows.resize(24);
    paint(lines({"> hello", "footer"}));
    // One row fewer would leave a gap at the lower edge. Row 13 fills it at the top, although it
    // is in the scrollback already.
    EXPECT_EQ(shown(), rows_from(13, 24) + "> hello\nfooter");
    // A new size is told once, not on every call.
    EXPECT_FALSE(screen->resized());
}

// Menus show no cursor, and any of their rows may have changed last.
TEST_F(ScreenTest, KeepsItsPlaceWithoutACursor) {
    rows.add(1, 2);
    auto paint_menu = [&](const char* turns) {
        screen->paint({.conversation = &rows, .bottom = lines({"menu", "one", turns, "keys"})});
        return shown();
    };
    paint_menu("3 turns");
    const std::string before = paint_menu("4 turns");
    resize(20, 9);
    // The nine rows in use fit the lower screen exactly. Only the empty tenth is gone, which the
    // added line feed makes up for.
    EXPECT_EQ(paint_menu("4 turns") + "\n", before);
}

// A terminal may get its next size before it has read the last frame. When it gets lower, it drops what is
// below the cursor, and then the first rows leave.
TEST_F(ScreenTest, AFrameThatComesLateIsAtItsPlaceAllTheSame) {
    auto stream = [&](int from, int to, bool goes_on) {
        rows.add(from, to);
        screen->paint({.conversation = &rows,
                       .bottom = lines({"working", "> hello", "footer"}),
                       .cursor = Cursor{0, 1},
                       .streams = goes_on});
        shown();
    };
    stream(1, 12, true);
    const std::string before = terminal.output();
    stream(13, 14, false);
    // Just the bytes of the second frame, made for ten rows and fed below to a terminal that has
    // seven by then.
    const std::string frame = terminal.output().substr(before.size());
    terminal::VtScreen late({.columns = 20, .rows = 10, .scrollback = 100, .line_feed_returns = false});
    // The first line feeds stand for the shell's three lines. The two in the tenth row scroll by
    // two, and the cursor then goes to the seventh row, which becomes the last one when the height
    // drops to seven.
    late.feed("\r\n\r\n\r\n" + before + "\x1b[10;1H\n\n\x1b[7;1H");
    late.resize(20, 7);
    late.feed(frame);
    std::string all;
    for (const std::string& row : late.scrollback()) all += row + "\n";
    EXPECT_EQ(all + late.text(), "\n\n\n" + rows_from(1, 14) + "working\n> hello\nfooter");
}

// Over a slow line, frames may arrive long after they were sent, and with the next size.
TEST_F(ScreenTest, WhatNobodySaysToHaveReadComesAgain) {
    auto comes_again = [&](int from, bool was_read) {
        rows.add(from, from + 29);
        paint(lines({">"}));
        const auto is_said = [&] { return screen->read() && !screen->awaits_answer(); };
        // The one difference between the two runs: in the second the size changes without waiting
        // for the answer that the frame was read.
        EXPECT_TRUE(!was_read || test::until(is_said));
        clock.advance(300);
        terminal.resize(screen->size().columns - 1, 10);
        raise(SIGWINCH);
        EXPECT_TRUE(screen->resized());
        clock.advance(1000);
        ++rows.made;
        paint(lines({">"}));
        EXPECT_TRUE(test::until(is_said)) << "a terminal that owes an answer counts as silent";
        const std::string all = shown() + terminal.scrollback(),
                          row = "row " + std::to_string(from + 15) + "\n";
        // Row from + 15 lies in the middle of the thirty, so it had left the screen before the new
        // size. If the first and the last find differ, it was written twice. That is the price
        // where reading is in doubt, since a lost row would be worse.
        return all.find(row) != all.rfind(row);
    };
    EXPECT_FALSE(comes_again(1, true));
    EXPECT_TRUE(comes_again(31, false));
}

// Three blocks of which the middle one has as many rows as it likes.
struct BlockRows : TestRows {
    // Number of rows in the middle block. After lay_out(20), rows 0 to 4 are block 0, rows 5 to 24
    // block 1 and the rest block 2.
    size_t middle{};
    void lay_out(size_t height) {
        middle = height;
        rows.clear();
        add(1, 5);
        for (size_t i = 1; i <= height; ++i) rows.push_back({{.text = "output " + std::to_string(i)}});
        add(6, 8);
    }
    size_t block_of(size_t row) const override { return row < 5 ? 0 : row < 5 + middle ? 1 : 2; }
    // For a block behind the last one it gives the end of all rows, so the start of the next block
    // also serves as the end of this one.
    size_t block_start(size_t block) const override {
        return block == 0 ? 0 : block == 1 ? 5 : block == 2 ? 5 + middle : rows.size();
    }
};

struct BlocksOnScreen : ScreenTest {
    BlocksOnScreen() : ScreenTest(true) {}
    BlockRows blocks;

    std::string show(size_t height) {
        blocks.lay_out(height);
        screen->paint({.conversation = &blocks, .bottom = lines({">"}), .cursor = Cursor{}});
        return shown();
    }
};

// What lies below stays at the bottom, and no row goes to the scrollback twice.
TEST_F(BlocksOnScreen, FillsItselfWhenABlockFoldsThatHasPartlyLeft) {
    show(20);
    const std::string scrollback = terminal.scrollback();
    // Of 28 rows the last nine were showing. Folded, the conversation has 5 + 1 + 3 = 9, so all of
    // it fits above the bottom and rows come back that the scrollback already has.
    EXPECT_EQ(show(1), rows_from(1, 5) + "output 1\n" + rows_from(6, 8) + ">");
    EXPECT_EQ(terminal.scrollback(), scrollback);
    blocks.add(9, 14);
    screen->paint({.conversation = &blocks, .bottom = lines({">"}), .cursor = Cursor{}});
    EXPECT_EQ(shown(), rows_from(6, 14) + ">");
    // Rows 1 to 5 and "output 1" were pushed off by the six new ones, but they had been in the
    // scrollback before and must not be added again.
    EXPECT_EQ(terminal.scrollback(), scrollback);
    // At the end, nothing that is in the scrollback stands on the screen as well.
    blocks.rows.pop_back();
    screen->paint({.conversation = &blocks});
    // Without a bottom there is room for two more rows, yet they stay empty: filling them would
    // repeat what the scrollback has.
    EXPECT_EQ(shown(), rows_from(6, 13) + "\n");
}

TEST_F(BlocksOnScreen, LosesNoRowWhenTheWidthChangesWhileABlockGrows) {
    show(20);
    resize(30, 10);
    ++blocks.made;
    show(40);
    const std::string all = terminal.scrollback() + terminal.screen();
    // Rows may come twice here but none may be missing. The line feed keeps "output 1" from being
    // found in "output 10".
    for (int i = 1; i <= 40; ++i) EXPECT_TRUE(all.contains("output " + std::to_string(i) + "\n")) << i;
}

// It was half written when a lower window pushed it out.
TEST_F(BlocksOnScreen, LosesNothingOfARowThatGrowsAboveTheScreen) {
    auto show = [&](const char* last) {
        blocks.rows = lines({"row 1", last, "────"});
        screen->paint(
            {.conversation = &blocks, .bottom = lines({"", "", "", "", ">"}), .cursor = Cursor{0, 4}});
        return shown();
    };
    // Only "row 1" is final, so the row under it may still grow after it was pushed out.
    blocks.final = 1;
    show("half");
    // The bottom alone has five rows and takes the whole screen, which drives the unfinished row
    // out.
    resize(20, 5);
    show("half of it");
    resize(20, 12);
    EXPECT_EQ(show("half of it, whole"), "half of it, whole\n────\n\n\n\n\n>\n\n\n\n\n");
    // The scrollback keeps "half" as it was. Since it can't be changed there, the whole row has to
    // be shown again once there is room.
    EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\nrow 1\nhalf\n────\n");
}

// A text whose words all differ.
struct TextRows : TestRows {
    // Breaks the same 900 words for another width, with an empty line after every thirtieth. All
    // rows are new then, hence the new generation.
    void lay_out(int columns) {
        rows.clear();
        std::string text;
        for (int i = 1; i <= 900; ++i) text += "w" + std::to_string(i) + (i % 30 ? " " : "\n\n");
        wrap({{.text = text}}, {.columns = columns}, rows);
        ++made;
    }
    // All of it is one block, so block numbers alone can't tell where a row went after a new
    // layout; the place within the text has to.
    size_t block_of(size_t) const override { return 0; }
    size_t block_start(size_t block) const override { return block == 0 ? 0 : rows.size(); }
};

TEST(Screen, AWindowThatIsDraggedAboutRepeatsOneScreenAtMost) {
    test::TempEnvironment no_tmux("TMUX", nullptr), no_xterm("XTERM_VERSION", nullptr), term("TERM", "xterm"),
        patience(kPatience, kMinute);
    TestClock clock(1'000'000);
    test::Terminal terminal{{.columns = 80, .rows = 24, .breaks = true}};
    auto screen = std::move(*Screen::open(terminal.fd(), terminal.fd()));
    TextRows text;
    uint64_t revision = 0;
    int marks = 0;
    auto paint = [&] {
        screen->paint({.conversation = &text,
                       .bottom = lines({"> hello", "footer"}),
                       .cursor = Cursor{},
                       .revision = ++revision});
    };
    auto arrive = [&] {
        const std::string mark = "mark " + std::to_string(++marks);
        screen->set_title(mark);  // all before it has arrived, too
        ASSERT_TRUE(terminal.wait_for([&] { return terminal.title() == mark; }));
    };
    // `pause` is the time between the last frame and the new size. Without `rests` the next size
    // follows before this one has settled, as when a window is dragged in one go; with it, the
    // picture is painted once more after the size has come to rest.
    auto drag = [&](int columns, bool rests, int pause = 1000) {
        arrive();
        EXPECT_TRUE(test::until([&] { return screen->read() && !screen->awaits_answer(); }));
        clock.advance(pause);
        terminal.resize(columns, 24);
        raise(SIGWINCH);
        EXPECT_TRUE(screen->resized());
        text.lay_out(columns);
        paint();
        if (!rests) return;
        arrive();
        clock.advance(1000);
        EXPECT_TRUE(screen->wants_paint());
        paint();
        EXPECT_TRUE(screen->is_shown(revision));
    };
    // Counts the extra copies of words on the screen and in the scrollback together, and fails
    // where one is missing. Words are counted, not rows, since rows are broken differently at each
    // width.
    auto repeated = [&] {
        arrive();
        EXPECT_TRUE(terminal.shows("footer"));
        std::string all = terminal.scrollback() + terminal.screen();
        std::erase_if(all, [](char c) { return c == ' ' || c == '\n'; });  // rows end within words too
        std::map<std::string, int> words;
        // Each piece between two w is a number. The last one has the bottom behind it, as in
        // "900>hellofooter", and is cut at the ">".
        for (std::string_view word : split(all, 'w')) ++words[std::string(word.substr(0, word.find('>')))];
        int more = 0;
        for (int i = 1; i <= 900; ++i) {
            const int count = words[std::to_string(i)];
            EXPECT_GE(count, 1) << i;
            more += std::max(count - 1, 0);
        }
        return more;
    };
    text.lay_out(80);
    paint();
    for (int columns = 82; columns <= 120; columns += 2) drag(columns, false);
    for (int columns = 118; columns >= 62; columns -= 2) drag(columns, false);
    drag(80, true);
    for (int columns : {120, 60, 120, 60, 120, 60, 120, 60, 80}) drag(columns, true);
    for (int columns = 78; columns >= 60; columns -= 2) drag(columns, true, 20);  // slowly
    // The last width is 60. There thirty words of five columns each take three rows and an empty
    // one, so the 22 rows above the bottom hold about 165 words, and 200 leaves a little to spare.
    EXPECT_LE(repeated(), 200);
}

TEST_F(ScreenTest, ShowsAFullScreenAndComesBack) {
    rows.add(1, 3);
    paint(lines({"> hello"}));
    std::string before = shown();
    screen->paint({.conversation = &rows, .full_screen = lines({"all", "of it"}), .mouse = true});
    EXPECT_EQ(shown(), "all\nof it\n\n\n\n\n\n\n\n");
    paint(lines({"> hello"}));
    EXPECT_EQ(shown(), before);
}

// Neither has another screen to come back from, and GNU screen keeps an escape to itself while clicks are
// told.
TEST_F(ScreenTest, BringsItsRowsBackInGnuScreenAndMosh) {
    rows.add(1, 3);
    for (const char* answer : {"\x1b[>83;40900;0cx", "\x1b[?62cx"}) {
        test::Terminal plain{{.columns = 20, .rows = 10, .before = "$ zelk\r\n"}};
        // The old screen has to go before open() makes the next, because its end stops the hearing
        // of signals, which would then hit the new one.
        screen.reset();
        screen = std::move(*Screen::open(plain.fd(), plain.fd()));
        plain.type(answer);
        // The x is an ordinary key behind the answer: once it is read, the answer has been taken
        // in.
        ASSERT_TRUE(test::until([&] { return screen->read() == "x"; }));
        auto wait = [&](const char* title) {
            screen->set_title(title);
            ASSERT_TRUE(plain.wait_for([&] { return plain.title() == title; }));
        };
        screen->paint({.conversation = &rows, .bottom = lines({">"})});
        screen->paint({.conversation = &rows, .full_screen = lines({"all"}), .mouse = true});
        wait("full");
        // The fourth character tells the two answers apart: it is 6 in the second, and only there
        // are clicks asked for.
        EXPECT_EQ(plain.output().contains("\x1b[?1000h"), answer[3] == '6');
        const size_t before = plain.output().size();
        screen->paint({.conversation = &rows, .bottom = lines({">"})});
        wait("back");
        EXPECT_EQ(plain.screen(), rows_from(1, 3) + ">\n\n\n\n\n\n");
        // The rows were written anew, not uncovered by leaving an alternate screen.
        EXPECT_TRUE(plain.output().substr(before).contains("row 2"));
        EXPECT_EQ(plain.scrollback(), "$ zelk\n");
        // It must end before `plain`, whose descriptor it uses.
        screen.reset();
    }
}

TEST_F(ScreenTest, ANewConversationBeginsBelow) {
    rows.add(1, 4);
    paint(lines({"> hello"}));
    screen->start_below();
    rows.rows = lines({"new"});
    ++rows.made;
    paint(lines({">"}));
    // The old bottom is gone, the old conversation stays, and one empty row parts it from the new
    // one.
    EXPECT_EQ(shown(), "$ ls\nfile\n$ zelk\n" + rows_from(1, 4) + "\nnew\n>");
}

TEST_F(ScreenTest, TakesWhatIsAskedBetweenANewSizeAndItsPicture) {
    rows.add(1, 2);
    paint(lines({">"}));
    resize(20, 20);
    screen->repaint_all();
    paint(lines({">"}));
    const std::string shell = "$ ls\nfile\n$ zelk\n";
    EXPECT_EQ(shown(), shell + "row 1\nrow 2\n>" + std::string(14, '\n'));

    resize(20, 40);
    screen->start_below();
    rows.rows = lines({"new"});
    ++rows.made;
    paint(lines({">"}));
    // The new conversation takes the place of rows 1 and 2, directly under the shell's lines: 3 +
    // 2 rows and 35 empty ones make 40.
    EXPECT_EQ(shown(), shell + "new\n>" + std::string(35, '\n'));
}

TEST(Screen, WaitsForNoAnswerThatDoesntCome) {
    bool waits = true;
    // Real time is measured here, so one quick try is enough and ends the loop; it fails only if
    // all twenty are slow.
    for (int tries = 0; tries < 20 && waits; ++tries) {  // a busy machine may take that long once
        test::Terminal terminal{
            {.columns = 20, .rows = 10, .answers = false, .before = "$ ls\r\nfile\r\n$ zelk\r\n"}};
        auto screen = Screen::open(terminal.fd(), terminal.fd());
        ASSERT_TRUE(screen);
        // Typed before the picture, these keys may arrive while an answer is still waited for, and
        // must be kept for read().
        terminal.type("hi");
        const int64_t start = monotonic_ms();
        TestRows rows;
        rows.add(1, 1);
        (*screen)->paint({.conversation = &rows, .bottom = lines({"> "}), .cursor = Cursor{}});
        waits = monotonic_ms() - start >= 150;
        EXPECT_EQ(*(*screen)->read(), "hi");
        EXPECT_TRUE(terminal.shows("row 1\n>"));
        // Without an answer nobody knows which rows are the shell's, so they are scrolled out
        // before anything is painted.
        EXPECT_EQ(terminal.scrollback(), "$ ls\nfile\n$ zelk\n");  // nothing of the shell's was painted over
    }
    EXPECT_FALSE(waits);
}

TEST(Screen, NeedsATerminalThatItCanUse) {
    test::Terminal small{{.columns = 20, .rows = 4}};
    EXPECT_EQ(Screen::open(small.fd(), small.fd()).error(), "TerminalTooSmall");
    // A terminal that is refused must be left as it was found.
    EXPECT_TRUE(small.as_before());
    Fd null(::open("/dev/null", 2));
    EXPECT_EQ(Screen::open(null.get(), null.get()).error(), "NotATerminal");
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    ::close(ends[1]);
    EXPECT_EQ(Screen::open(ends[0], null.get()).error(), "NotATerminal")
        << "a pipe that nobody feeds any more";
    ::close(ends[0]);
}

TEST(Replies, AreToldFromKeys) {
    // One object takes all cases in turn, so what one leaves unfinished goes on in the next: the
    // colour cut off after "ffff/" and the "\x1b[?1;2" whose c comes later. A lone escape is given
    // out at once, since it may be the key itself.
    Replies replies;
    struct Case {
        std::string_view bytes, keys;
    };
    for (const Case& c :
         {Case{"\x1b", "\x1b"}, Case{"\x1b[", "\x1b["}, Case{"\x1b[1;5A\x1b[1;2R", "\x1b[1;5A\x1b[1;2R"},
          Case{"x\x1b]11;rgb:ffff/", "x"}, Case{"ffff/ffff\x07y", "y"}, Case{"\x1b[?1;2", ""},
          Case{"cz", "z"}, Case{"\x1b[?62;cz", "z"}, Case{"\x1b]12;x\x07", "\x1b]12;x\x07"}}) {
        EXPECT_EQ(replies.take(c.bytes), c.keys) << testing::PrintToString(std::string(c.bytes));
    }
    // Follows from the white background put together from two of the cases.
    EXPECT_EQ(replies.dark, false);
    EXPECT_TRUE(replies.attributes);
    // Before this, "\x1b[1;2R" passed as a key. Now exactly one such report is taken as the
    // position, and the next is a key again.
    replies.expect_position();
    EXPECT_EQ(replies.take("\x1b[5;1Ra\x1b[1;2R"), "a\x1b[1;2R");
    // Reports count rows from one, the screen from zero.
    EXPECT_EQ(replies.position->row, 4);
    // Each part is scaled by its own number of digits: a single f is full strength, 255 and not
    // 15, and 8000 of ffff is 128.
    EXPECT_EQ(read_reported_colour("rgb:f/00/8000"), (Colour{Colour::Kind::rgb, 255, 0, 128}));
    EXPECT_FALSE(read_reported_colour("rgb:0/0/0/0"));
}

}  // namespace
}  // namespace zelk::tui
