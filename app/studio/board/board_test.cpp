/*
 * Checks that boards are read from JSON, written again and turned into pictures. Item cases go
 * through in_board, which puts them into a minimal file, and written, which reads that file,
 * writes it and cuts the items out. The expected strings are exact, so a change in spacing,
 * rounding or the order of keys shows up here.
 */
#include "app/studio/board/board.h"

#include <gtest/gtest.h>

#include "app/studio/board/board_svg.h"

namespace zelk::app {
namespace {

std::string in_board(std::string_view items) { return R"({"items": [)" + std::string(items) + "]}"; }

// An item as it is written after it was read.
std::string written(std::string_view item) {
    const auto board = read_board(in_board(item));
    if (!board) return board.error().text;
    std::string text = write_board(*board);
    // The 6 are the bracket, the line break and the four spaces before the first item; the cut
    // ends at the line that closes the list.
    text = text.substr(text.find("[\n    ") + 6);
    return text.substr(0, text.find("\n  ]"));
}

TEST(Board, ItemsComeBackAsTheyWere) {
    struct Case {
        std::string_view read, written;
    };
    // Numbers keep one decimal, and -0.04 becomes 0 without a sign. Missing, zero or negative
    // sizes get those of the kind, 160 by 90 for a box. Of a key that comes twice the last counts,
    // and an unknown one such as layer goes to the end. A coordinate of 9999999 is still taken;
    // with 10000000 the item is kept as it came, apart from spacing, so even 5.50 and 1e400 keep
    // their digits.
    const Case cases[] = {
        {R"({"id":"a","kind":"box","x":12.34,"y":-0.04,"layer":2,"text":"a","fill":true})",
         R"({ "id": "a", "kind": "box", "x": 12.3, "y": 0, "w": 160, "h": 90, "text": "a", "color": "ink", "fill": true, "layer": 2 })"},
        {R"({"kind":"note","x":40.25,"y":40.05,"w":-5,"h":0,"color":""})",
         R"({ "id": "i2", "kind": "note", "x": 40.3, "y": 40, "w": 160, "h": 120, "color": "" })"},
        {R"({"id":"x","kind":"arrow","from":[5,6,7],"to":[1e3,2]})",
         R"({ "id": "x", "kind": "arrow", "from": [5,6], "to": [1000,2], "color": "ink" })"},
        {R"({"id":"p","kind":"pen","points":[[9999999,1]]})",
         R"({ "id": "p", "kind": "pen", "points": [[9999999,1]], "color": "ink" })"},
        {R"({"x":1,"id":"b","kind":"text","y":1,"x":2})",
         R"({ "id": "b", "kind": "text", "x": 2, "y": 1, "w": 200, "h": 28, "color": "ink" })"},
        // What can't be drawn stays as it is.
        {R"({"kind": "circle", "r": 5.50})", R"({"kind":"circle","r":5.50})"},
        {R"({"kind":"Box","x":1,"y":2})", R"({"kind":"Box","x":1,"y":2})"},
        {R"({"kind":"box","x":10000000,"y":2})", R"({"kind":"box","x":10000000,"y":2})"},
        {R"({"kind":"box","x":1e38,"y":1e400})", R"({"kind":"box","x":1e38,"y":1e400})"},
        {R"({"kind":"box","x":1,"y":2,"fill":"yes"})", R"({"kind":"box","x":1,"y":2,"fill":"yes"})"},
        {R"({"kind":"box","x":1,"y":2,"text":null})", R"({"kind":"box","x":1,"y":2,"text":null})"},
        {R"({"kind":"pen","points":[]})", R"({"kind":"pen","points":[]})"},
        {R"({"kind":"arrow","from":[5],"to":[1,2]})", R"({"kind":"arrow","from":[5],"to":[1,2]})"},
        {"42", "42"},
        {R"([1, "two"])", R"([1,"two"])"},
    };
    for (const Case& c : cases) EXPECT_EQ(written(c.read), c.written) << c.read;
}

TEST(Board, FilesAreWrittenByteForByte) {
    // about is replaced on writing, while theme and by, which the board doesn't use, come back in
    // their order before the items.
    const auto board =
        read_board("\n {\"theme\": {\"a\": 1}, \"about\": \"old\", \"items\": [7], \"by\": \"me\"}");
    ASSERT_TRUE(board);
    const std::string text = write_board(*board);
    EXPECT_TRUE(text.starts_with(
        "{\n  \"type\": \"zelkboard\",\n  \"version\": 1,\n  \"about\": \"Zelk whiteboard. "));
    EXPECT_TRUE(text.ends_with(
        "ellipse.\",\n  \"theme\": {\"a\":1},\n  \"by\": \"me\",\n  \"items\": [\n    7\n  ]\n}\n"));
    // Text of nothing but white space reads as an empty board, and writing that a second time
    // changes nothing.
    const std::string empty = write_board(*read_board(" \n"));
    EXPECT_TRUE(empty.ends_with("ellipse.\",\n  \"items\": []\n}\n"));
    EXPECT_EQ(write_board(*read_board(empty)), empty);
}

TEST(Board, RefusesWhatIsNoBoard) {
    std::string many = "1";
    for (int i = 1; i < 5000; i++) many += ",1";
    EXPECT_TRUE(read_board(in_board(many)));
    // The list is judged before the version, so version 7 with bad items complains about the
    // items. The last text has 14 characters on its second line, and column 15 is just past them.
    const std::pair<std::string, std::string_view> cases[] = {
        {in_board(many + ",1"), "A board can hold 5000 items"},
        {"[1, 2]", "The board must be a JSON object"},
        {R"({"version": 7, "items": 5})", "items must be a list"},
        {R"({"items": null})", "items must be a list"},
        {R"({"version": 2})", "This board was made by a newer version of Zelk"},
        {"{\"items\": [\n  {\"kind\": \"bo", "the text ends too early at line 2 column 15"},
    };
    for (const auto& [text, message] : cases) {
        const auto board = read_board(text);
        ASSERT_FALSE(board) << message;
        EXPECT_EQ(board.error().text, message);
    }
    // A version that is no whole number, such as 2.5 or a text, doesn't count as a newer one.
    for (const char* version : {"0", "1", "-3", "2.5", R"("9")"})
        EXPECT_TRUE(read_board(R"({"version": )" + std::string(version) + "}")) << version;
}

TEST(Board, IdsAreUnique) {
    // The first a keeps its id and the second gets a new one. New ids avoid i5, although it comes
    // later in the list.
    const auto board = read_board(in_board(
        R"({"id":"a","kind":"box","x":1,"y":1},{"id":"a","kind":"box","x":1,"y":1},{"kind":"box","x":1,"y":1},
           {"id":"i5","kind":"unknown"})"));
    ASSERT_TRUE(board);
    std::string ids;
    for (const auto& item : board->items) ids += item->id + " ";
    EXPECT_EQ(ids, "a i6 i7 i5 ");
}

TEST(Board, BecomesAPicture) {
    const auto svg = [](std::string_view items) { return board_svg(read_board(in_board(items))->items); };
    EXPECT_NE(svg("").find(R"(viewBox="-24 -24 448 348" width="448" height="348")"), std::string::npos);
    // The box has 160 - 16 = 144 for a line. Its first three words are 16 letters with the control
    // character, 124.8 wide, and four would make that 163.8, so there are two lines and the first
    // has y = 40. In the note, wide and the nine letters of 15 would need 31.2 + 7.8 + 135 = 174,
    // so wide stands alone.
    const std::string all = svg(
        R"({"kind":"box","x":0,"y":0,"text":"one\u0001 <two> three four five","color":"RED"},
           {"kind":"pen","points":[[5,5]],"color":"#FF8800"},{"kind":"arrow","from":[0,0],"to":[100,0]},
           {"kind":"note","x":1,"y":2,"text":"wide \u65e5\u672c\u8a9e\u65e5\u672c\u8a9e\u65e5\u672c\u8a9e"})");
    for (const char* part :
         {R"(<rect x="0" y="0" width="160" height="90" rx="8" fill="none" stroke="#1c1c1e")",
          R"(<text x="80" y="40" text-anchor="middle" fill="#1c1c1e">one &lt;two&gt; three</text>)",
          R"(<path d="M5 5h0.01" fill="none" stroke="#ff8800")", "M0 0L100 0M89.608 -6L100 0L89.608 6",
          R"(<rect x="1" y="2" width="160" height="120" rx="6" fill="#1c1c1e" fill-opacity="0.18"/>)",
          R"(<text x="11" y="25" text-anchor="start" fill="#1c1c1e">wide</text>)"})
        EXPECT_NE(all.find(part), std::string::npos) << part << "\n" << all;
    for (const auto& [path, name] : {std::pair{"/a/plan.zelkboard.json", "plan.svg"},
                                     {"a.json.json", "a.svg"},
                                     {"a.json.zelkboard", "a.json.svg"}})
        EXPECT_EQ(board_svg_name(path), name);
}

}  // namespace
}  // namespace zelk::app
