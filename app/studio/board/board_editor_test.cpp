/*
 * Plays a person's hand on the editor without a window: presses, moves, releases and commands go
 * in, then the items, the selection, the count of reported changes and the undo history are
 * compared. Drawer sets the board to zoom 1 with its corner at the origin, so a number in a
 * gesture is both a pixel and a place. The longer tests run as one story in which a step starts
 * from what the earlier ones left, so a line put in between can shift the counts and places
 * expected further down.
 */
#include "app/studio/board/board_editor.h"

#include <gtest/gtest.h>

#include <cmath>

#include "app/studio/board/board_hits.h"

namespace zelk::app {
namespace {

using Tool = BoardEditor::Tool;

// A board whose places are the pixels of its canvas.
struct Drawer {
    // The first resize fits the view to the items, so zoom and pan are put back after it: zoom
    // first, since zooming about the middle shifts the pan too.
    explicit Drawer(std::string items = "") {
        board.editable = true;
        // It holds the address of this Drawer, so a copy would go on counting in the first one.
        board.changed = [this] { changes++; };
        board.load(*read_board(R"({"items": [)" + items + "]}"));
        board.resize(800, 600);
        board.zoom_about_middle(1 / board.zoom());
        board.pan_by(-board.pan().x, -board.pan().y);
    }
    void drag(BoardEditor::Place from, BoardEditor::Place to, bool shift = false) {
        board.press({.at = from, .shift = shift});
        board.move({(from.x + to.x) / 2, (from.y + to.y) / 2}, shift);
        board.move(to, shift);
        board.release();
    }
    void click(BoardEditor::Place at, bool shift = false) {
        board.press({.at = at, .shift = shift});
        board.release();
    }
    const BoardItem& last() { return *board.items().back(); }
    BoardEditor board;
    int changes = 0;
};

TEST(BoardEditor, DrawsWithEachTool) {
    Drawer hand;
    hand.board.tool = Tool::box;
    hand.click({10, 20});
    EXPECT_EQ(hand.last().rect, (BoardRect{10, 20, 160, 90}));
    EXPECT_EQ(hand.board.tool, Tool::select);
    EXPECT_TRUE(hand.board.is_selected(hand.last()));
    hand.board.tool = Tool::ellipse;
    // With shift the longer way, 80 down against 50 to the left, sets both sides; the square still
    // grows leftwards, so x is 300 - 80 = 220.
    hand.drag({300, 300}, {250, 380}, true);
    EXPECT_EQ(hand.last().rect, (BoardRect{220, 300, 80, 80}));

    hand.board.tool = Tool::arrow;
    // A click gives an arrow no length, so it leaves neither an item nor a change: the two counted
    // are the box and the ellipse.
    hand.click({10, 20});
    EXPECT_EQ(hand.board.items().size(), 2u);
    EXPECT_EQ(hand.changes, 2);
    hand.drag({0, 0}, {50, 0});
    EXPECT_EQ(hand.last().to, (BoardPoint{50, 0}));

    hand.board.tool = Tool::pen;
    hand.board.press({.at = {0, 500}});
    // 4,999 moves along one straight line come down to its two ends when the stroke is finished.
    for (int x = 1; x < 5000; x++) hand.board.move({x / 10.0, 500}, false);
    hand.board.release();
    EXPECT_EQ(hand.last().stroke->points.size(), 2u);
    EXPECT_EQ(hand.board.tool, Tool::pen);

    hand.board.tool = Tool::note;
    hand.click({400, 20});
    EXPECT_EQ(hand.last().color, "yellow");
    EXPECT_EQ(hand.board.editing(), hand.last().id);
    hand.board.undo();  // not while somebody writes
    EXPECT_EQ(hand.board.items().size(), 5u);
    hand.board.end_text(std::string(200, 'a'));
    EXPECT_EQ(hand.last().rect.h, 220);
    hand.board.end_text("nobody edits it");
    // More undos than there are steps: the surplus ones find nothing and do no harm.
    for (int i = 0; i < 9; i++) hand.board.undo();
    EXPECT_TRUE(hand.board.items().empty());
}

// The fourth item is of a kind that can't be drawn and shares its id with the second. It counts
// among the items but must never be selected, moved or removed along with its namesake.
constexpr const char* kThree = R"({"id":"a","kind":"box","x":0,"y":0,"w":100,"h":100},
    {"id":"b","kind":"box","x":200,"y":0,"w":100,"h":100,"fill":true},
    {"id":"c","kind":"arrow","from":[0,200],"to":[100,200]},{"id":"b","kind":"unknown"})";

TEST(BoardEditor, SelectsMovesAndResizes) {
    Drawer hand(kThree);
    BoardEditor& board = hand.board;
    // The selection is a sorted set, so the joined ids don't depend on the order of the clicks.
    auto selected = [&] {
        std::string all;
        for (const std::string& id : board.selection()) all += id;
        return all;
    };
    hand.click({50, 50});
    EXPECT_EQ(selected(), "") << "an empty box is hit at its rim";
    hand.click({98, 50});
    EXPECT_EQ(selected(), "a");
    hand.click({250, 50}, true);
    EXPECT_EQ(selected(), "ab");
    hand.click({98, 50}, true);
    EXPECT_EQ(selected(), "b");
    // Shift keeps b and adds what the marquee meets, here the arrow at y 200; it is drawn from
    // right to left, so its corners have to be put in order.
    hand.drag({150, 190}, {-10, 210}, true);
    EXPECT_EQ(selected(), "bc");
    EXPECT_EQ(hand.changes, 0);
    hand.drag({250, 50}, {260, 70});
    EXPECT_EQ(board.find("b")->rect.y, 20);
    EXPECT_EQ(board.find("c")->from, (BoardPoint{10, 220}));
    EXPECT_EQ(hand.changes, 1);

    // A click that changes nothing leaves what was undone.
    board.undo();
    hand.click({250, 50});
    // Undo and redo do nothing in the middle of a drag, and a drag that ends where it began leaves
    // no step. So the redo after it still finds the move to y 20.
    board.press({.at = {250, 50}});
    board.move({280, 50}, false);
    board.undo();
    board.redo();
    board.move({250, 50}, false);
    board.release();
    board.redo();
    EXPECT_EQ(board.find("b")->rect.y, 20);

    hand.click({5, 0});
    EXPECT_EQ(selected(), "a");
    // Takes the lower right handle across the left edge: the box turns over to span -50 to 0, and
    // its height of 3 is raised to the least one, 12.
    hand.drag({100, 100}, {-50, 3});
    EXPECT_EQ(board.find("a")->rect, (BoardRect{-50, 0, 50, 12}));
    board.select_all();
    EXPECT_EQ(selected(), "abc");
}

TEST(BoardEditor, CommandsAreSteps) {
    Drawer hand(kThree);
    BoardEditor& board = hand.board;
    board.select_all();
    board.duplicate();
    ASSERT_EQ(board.items().size(), 7u);
    // Four items were there, so the copies become i5 to i7, each 16 further right and down.
    EXPECT_EQ(hand.last().id, "i7");
    EXPECT_EQ(hand.last().to, (BoardPoint{116, 216}));
    EXPECT_EQ(board.selection().size(), 3u);
    board.recolour("red");
    board.recolour("red");
    board.toggle_fill();
    EXPECT_TRUE(board.find("i5")->fill);
    EXPECT_FALSE(hand.last().fill);
    EXPECT_TRUE(board.nudge(0, 10));
    board.remove();
    EXPECT_EQ(board.items().size(), 4u);
    EXPECT_FALSE(board.nudge(0, 10));
    // Duplicate, the first recolour, fill, nudge and remove: the second recolour changed nothing
    // and doesn't count, nor does a nudge with nothing selected.
    EXPECT_EQ(hand.changes, 5);
    for (int i = 0; i < 5; i++) board.undo();
    EXPECT_EQ(board.items().size(), 4u);
    // One redo fewer than there were undos, so the copies are back and not yet removed.
    for (int i = 0; i < 4; i++) board.redo();
    EXPECT_EQ(hand.last().color, "red");
    // What we can't draw is never thrown away, whatever it is called.
    board.select_all();
    board.remove();
    ASSERT_EQ(board.items().size(), 1u);
    EXPECT_EQ(hand.last().kind, BoardItem::kept);
    board.undo();
    board.editable = false;
    board.undo();
    EXPECT_EQ(board.items().size(), 7u);
}

// The agent's items aren't taken away together with what the person did before.
TEST(BoardEditor, AReadFileIsAStepOfItsOwn) {
    Drawer hand(R"({"id":"a","kind":"box","x":0,"y":0})");
    hand.click({0, 5});
    hand.board.nudge(10, 0);
    const auto kept = hand.board.items()[0];
    std::string file = write_board(hand.board.board());
    hand.board.load(*read_board(file));
    // Compares pointers, not contents: reading the same file again must leave the very same item
    // object in place.
    EXPECT_EQ(hand.board.items()[0], kept);
    file.replace(file.find("\n  ]"), 0, R"(, {"id":"agent","kind":"note","x":5,"y":5})");
    hand.board.load(*read_board(file));
    EXPECT_EQ(hand.board.items().size(), 2u);
    // Only the nudge counts. Reading a file reports no change, or the board would be saved again
    // for having been read.
    EXPECT_EQ(hand.changes, 1);
    hand.board.undo();
    ASSERT_EQ(hand.board.items().size(), 1u);
    EXPECT_EQ(hand.board.items()[0]->rect.x, 10);
    hand.board.redo();
    EXPECT_EQ(hand.board.items().size(), 2u);
}

TEST(BoardEditor, HistoryHasBounds) {
    Drawer small(R"({"id":"a","kind":"box","x":0,"y":0})");
    small.click({0, 5});
    for (int i = 0; i < 210; i++) small.board.nudge(1, 0);
    for (int i = 0; i < 210; i++) small.board.undo();
    // 200 steps are kept, so 210 undos only get from 210 back to 10.
    EXPECT_EQ(small.board.items()[0]->rect.x, 10);
    // A long text counts as often as it is really there.
    Drawer large(R"({"id":"a","kind":"note","x":0,"y":0},{"id":"b","kind":"note","x":300,"y":0,"text":")" +
                 std::string(10 << 20, 'x') + "\"}");
    large.click({5, 5});
    // Only the small note changes; the steps share the other one, so its 10 MiB count once and all
    // 20 steps stay.
    for (int i = 0; i < 20; i++) large.board.nudge(1, 0);
    for (int i = 0; i < 20; i++) large.board.undo();
    EXPECT_EQ(large.board.items()[0]->rect.x, 0);
    large.board.select_all();
    // Now each nudge makes the large note anew, text included. The bytes push out old steps until
    // five are left: 20 - 5 = 15.
    for (int i = 0; i < 20; i++) large.board.nudge(1, 0);
    for (int i = 0; i < 20; i++) large.board.undo();
    EXPECT_EQ(large.board.items()[0]->rect.x, 15);
}

TEST(BoardEditor, LooksWhereItIsTold) {
    Drawer hand(R"({"id":"a","kind":"box","x":10,"y":10})");
    BoardEditor& board = hand.board;
    board.show_everything();
    // The box would fit the canvas much larger, but showing everything doesn't enlarge beyond 1.
    EXPECT_EQ(board.zoom(), 1);
    EXPECT_NEAR(board.pixel({90, 55}).x, 400, 0.01);
    EXPECT_NEAR(board.pixel({90, 55}).y, 274, 0.01);
    const BoardPoint under = board.board_point({100, 500});
    // 1.25 to the 30th is about 800, so this runs into the upper bound of 8, and the place under
    // the pixel must hold even there.
    for (int i = 0; i < 30; i++) board.zoom_about(1.25, {100, 500});
    EXPECT_EQ(board.zoom(), 8);
    EXPECT_NEAR(board.board_point({100, 500}).x, under.x, 0.01);
    EXPECT_NEAR(board.board_point({100, 500}).y, under.y, 0.01);
    for (int i = 0; i < 30; i++) board.zoom_about(0.8, {100, 500});
    EXPECT_EQ(board.zoom(), 0.1);
}

TEST(BoardEditor, LongStrokesAreSimplifiedNotCut) {
    std::vector<BoardPoint> curl;
    for (int i = 0; i < 20'000; i++) {
        const float t = static_cast<float>(i) * 0.05f;
        curl.push_back({t * std::cos(t), t * std::sin(t)});
    }
    // The allowed distance grows until 2,000 points suffice; the lower bound catches a curl that
    // was simplified far more than needed.
    const auto few = simplify_stroke(curl, 0.001f, 2000);
    EXPECT_LE(few.size(), 2000u);
    EXPECT_GT(few.size(), 500u);
    EXPECT_EQ(few.back(), curl.back());
}

}  // namespace
}  // namespace zelk::app
