#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/error.h"

// A whiteboard and its file: JSON that people draw and agents write, an item on each line.
namespace zelk::app {

constexpr size_t kMostBoardItems = 5000;
constexpr size_t kMostBoardBytes = 16 << 20;

struct BoardPoint {
    float x = 0, y = 0;
    bool operator==(const BoardPoint&) const = default;
    BoardPoint operator+(BoardPoint o) const { return {x + o.x, y + o.y}; }
    BoardPoint operator-(BoardPoint o) const { return {x - o.x, y - o.y}; }
    BoardPoint operator*(float by) const { return {x * by, y * by}; }
};

struct BoardRect {
    float x = 0, y = 0, w = 0, h = 0;
    bool operator==(const BoardRect&) const = default;
    BoardRect grown(float by) const { return {x - by, y - by, w + 2 * by, h + 2 * by}; }
    bool contains(BoardPoint p) const { return p.x >= x && p.x <= x + w && p.y >= y && p.y <= y + h; }
    bool meets(const BoardRect& o) const {
        return x <= o.x + o.w && o.x <= x + w && y <= o.y + o.h && o.y <= y + h;
    }
};
BoardRect rect_between(BoardPoint a, BoardPoint b);

// The points of a stroke, shared by all places to which it was moved.
struct Stroke {
    explicit Stroke(std::vector<BoardPoint> points);
    std::vector<BoardPoint> points;
    BoardRect bounds;
};

// What others wrote and we don't know, as compact JSON, in its order.
using UnknownMembers = std::vector<std::pair<std::string, std::string>>;

struct BoardItem {
    enum Kind : uint8_t { box, ellipse, text_item, note, arrow, pen, kept };
    std::string id;
    Kind kind = box;
    BoardRect rect;                        // of boxes, ellipses, texts and notes
    BoardPoint from, to;                   // of arrows
    std::shared_ptr<const Stroke> stroke;  // of pens; it stands `moved` from its own points
    BoardPoint moved;
    std::string text;
    std::string color = "ink";
    bool fill = false;
    UnknownMembers extra;
    std::string
        raw;  // an item that can't be read, as it stood in the file: it is never drawn, and never lost

    bool is_shape() const { return kind <= note; }
    std::optional<BoardRect> bounds() const;
    void move(BoardPoint by);
    size_t bytes_used() const;
    bool operator==(const BoardItem& other) const;
};

// Later items lie on top. They are never changed: who edits one puts a new one in its place.
using BoardItems = std::vector<std::shared_ptr<const BoardItem>>;

struct Board {
    BoardItems items;
    UnknownMembers extra;
};

// The error's text is a sentence for the person. An empty file is an empty board.
Result<Board> read_board(std::string text);
std::string write_board(const Board& board);

BoardRect default_rect(BoardItem::Kind kind, BoardPoint at);
std::optional<BoardRect> bounds_of(const BoardItems& items);

// Ids for new items: "i" and a number that no other has.
class BoardIds {
public:
    explicit BoardIds(const BoardItems& items);
    std::string next(size_t items);  // how many there are

private:
    std::unordered_set<std::string> taken_;
    size_t last_ = 0;
};

struct BoardColour {
    std::string_view name;
    uint32_t light, dark;
};
constexpr std::array<BoardColour, 7> kBoardColours = {{{"ink", 0x1c1c1e, 0xededed},
                                                       {"red", 0xd43d3d, 0xf2716b},
                                                       {"orange", 0xc8641b, 0xf09a4f},
                                                       {"yellow", 0xb38600, 0xe8c04a},
                                                       {"green", 0x23834b, 0x56bd7f},
                                                       {"blue", 0x2a6fd6, 0x6aa5f5},
                                                       {"purple", 0x7c4fd0, 0xa98bf0}}};
// A name, or "#rrggbb"; anything else is ink.
uint32_t board_colour(std::string_view color, bool dark);

// Where an arrow's parts lie: its head is open, its label stands over it or beside it.
struct ArrowShape {
    BoardPoint left, right;  // the ends of the head's wings
    BoardRect label;
    bool label_centred;
};
ArrowShape arrow_shape(BoardPoint from, BoardPoint to);

// The part of the item where its text stands, and whether it stands in the middle. None for strokes.
struct LabelPlace {
    BoardRect rect;
    bool centred;
};
std::optional<LabelPlace> label_place(const BoardItem& item);

}  // namespace zelk::app
