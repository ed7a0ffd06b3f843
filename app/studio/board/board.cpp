/*
 * Turns whiteboard files into items and back, and works out the geometry for drawing them.
 * read_board() parses the JSON, has each entry read by read_item() and then gives ids to items
 * that lack a unique one. An entry it can't understand is kept as raw JSON, and unknown members go
 * to `extra`, so write_board() can put both back. Finished items are shared and const.
 */
#include "app/studio/board/board.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "app/studio/read_document.h"
#include "base/contains.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

constexpr size_t kMostPoints = 100'000;
// The bound for coordinates on either side of zero; the bound itself is already refused.
constexpr float kFarthest = 10'000'000;

// Written into each file by write_board() and dropped by read_board(), so saving replaces an older
// wording.
constexpr std::string_view kAbout =
    "Zelk whiteboard. Edit items and the open board updates. kind is box, ellipse, text, note (all x, y, w, "
    "h, text), arrow (from, to, text) or pen (points). Units are pixels, y goes down, later items are on "
    "top. color is ink, red, orange, yellow, green, blue, purple or #rrggbb. Set fill to true to fill a box "
    "or ellipse.";

// The order must match BoardItem::Kind: read_known() casts the position to a kind and write_item()
// uses the kind as the index.
constexpr std::array<std::string_view, 6> kKinds = {"box", "ellipse", "text", "note", "arrow", "pen"};

// A name that stands twice keeps its first place and its last value.
std::vector<json::Member> members_once(json::Value object) {
    std::vector<json::Member> members;
    std::unordered_set<std::string_view> known;
    for (const json::Member member : object.members()) {
        // From {"a":1,"b":2,"a":3} come a with 3 and then b with 2. The search through the list
        // runs only for a repeated name.
        if (known.insert(member.key).second)
            members.push_back(member);
        else
            std::ranges::find(members, member.key, &json::Member::key)->value = member.value;
    }
    return members;
}

std::optional<float> coordinate(json::Value value) {
    const auto number = value.number();
    // Tested as a double first, because casting one beyond the range of float is undefined.
    // Written with a negation so that NaN is refused as well.
    if (!number || !(std::abs(*number) < std::numeric_limits<float>::max())) return {};
    const auto narrow = static_cast<float>(*number);
    // Tested after narrowing, since rounding can reach the bound: 9999999.9 becomes 10000000 as a
    // float and is refused.
    return std::abs(narrow) < kFarthest ? std::optional(narrow) : std::nullopt;
}

// Takes the first two entries of the array and ignores any others.
std::optional<BoardPoint> point(json::Value value) {
    if (!value.is(json::Kind::array) || value.size() < 2) return {};
    auto next = value.items().begin();
    const auto x = coordinate(*next);
    const auto y = coordinate(*++next);
    if (!x || !y) return {};
    return BoardPoint{*x, *y};
}

// One bad point refuses the whole stroke. The item is then kept as raw JSON instead of losing a
// part of its line.
std::shared_ptr<const Stroke> stroke(json::Value value) {
    if (!value.is(json::Kind::array) || value.size() == 0 || value.size() > kMostPoints) return nullptr;
    std::vector<BoardPoint> points;
    points.reserve(value.size());
    for (const json::Value one : value.items()) {
        const auto read = point(one);
        if (!read) return nullptr;
        points.push_back(*read);
    }
    return std::make_shared<const Stroke>(std::move(points));
}

// Nothing where a member has the wrong type or its place can't be drawn.
std::optional<BoardItem> read_known(const std::vector<json::Member>& members) {
    // A missing member gives an empty Value, which tests as false. The checks below use that to
    // tell "not there", which is fine, from "wrong type", which is not.
    auto member = [&](std::string_view key) {
        const auto found = std::ranges::find(members, key, &json::Member::key);
        return found == members.end() ? json::Value() : found->value;
    };
    const auto kind = std::ranges::find(kKinds, member("kind").string().value_or(""));
    if (kind == kKinds.end()) return {};
    BoardItem item;
    item.kind = static_cast<BoardItem::Kind>(kind - kKinds.begin());
    // Each kind adds its own names to these. Whatever is not in the list goes to `extra`, so
    // "points" on a box is kept and written back, though it has no effect.
    std::vector<std::string_view> known = {"id", "kind", "text", "color", "fill"};
    if (item.is_shape()) {
        known.insert(known.end(), {"x", "y", "w", "h"});
        const auto x = coordinate(member("x")), y = coordinate(member("y"));
        if (!x || !y) return {};
        // The default size comes first and is replaced only by a valid one: a box with w -5 or
        // without w is 160 wide.
        item.rect = default_rect(item.kind, {*x, *y});
        if (const auto w = coordinate(member("w")); w && *w > 0) item.rect.w = *w;
        if (const auto h = coordinate(member("h")); h && *h > 0) item.rect.h = *h;
    } else if (item.kind == BoardItem::arrow) {
        known.insert(known.end(), {"from", "to"});
        const auto from = point(member("from")), to = point(member("to"));
        if (!from || !to) return {};
        item.from = *from, item.to = *to;
    } else {
        known.emplace_back("points");
        item.stroke = stroke(member("points"));
        // From here on a pen read from a file has a stroke, which bounds() and write_item() use
        // without a test for null.
        if (!item.stroke) return {};
    }
    // Returns false only for a member that is there but is no string; a missing one leaves the
    // item's default. A "color" of 5 thus makes the whole item a kept one.
    auto read_text = [&](std::string_view key, std::string& to) {
        const json::Value value = member(key);
        if (value.is(json::Kind::string)) to = value.text();
        return !value || value.is(json::Kind::string);
    };
    const json::Value fill = member("fill");
    if (!read_text("text", item.text) || !read_text("color", item.color) || !read_text("id", item.id) ||
        (fill && !fill.is(json::Kind::boolean)))
        return {};
    item.fill = fill.boolean().value_or(false);
    // Stored as finished JSON text, which write_item() puts out without quoting it again.
    for (const json::Member& each : members)
        if (!contains(known, each.key)) item.extra.emplace_back(each.key, json::compact(each.value));
    return item;
}

// Whatever read_known() refuses becomes a `kept` item, whose `raw` goes back into the file on
// saving.
BoardItem read_item(json::Value value) {
    const auto members = members_once(value);
    if (value.is(json::Kind::object))
        if (auto known = read_known(members)) return *std::move(known);
    BoardItem item;
    item.kind = BoardItem::kept;
    item.color.clear();
    if (value.is(json::Kind::object)) {
        // Built from the cleaned members and not from the source, so a repeated name stands only
        // once in `raw` too.
        json::Writer writer(item.raw);
        writer.begin_object();
        for (const json::Member& each : members) {
            writer.key(each.key).raw(json::compact(each.value));
            // Remembered so that BoardIds counts it as taken and doesn't give it to another item.
            if (each.key == "id") item.id = each.value.text();
        }
        writer.end_object();
    } else {
        item.raw = json::compact(value);
    }
    return item;
}

// The first item with an id keeps it, and later ones with the same id or none get a new one. With
// a fresh counter, the three ids "a", "a" and "" become "a", "i4" and "i5". Kept items are passed
// over, since their id is fixed inside `raw`.
void give_ids(std::vector<BoardItem>& items, BoardIds ids) {
    std::unordered_set<std::string> seen;
    for (BoardItem& item : items) {
        if (item.kind == BoardItem::kept) continue;
        if (item.id.empty() || seen.contains(item.id)) item.id = ids.next(items.size());
        seen.insert(item.id);
    }
}

// In tenths: finer than anybody draws, and short to read.
std::string number_json(float value) {
    // JSON has no way to write infinity or NaN.
    if (!std::isfinite(value)) return "null";
    // 12.34 becomes 12.3, and 12.04 becomes 12, which is written below as a whole number without a
    // decimal point.
    const double tenths = std::round(static_cast<double>(value) * 10) / 10;
    std::string out;
    json::Writer writer(out);
    // Just under the largest int64_t, about 9.22e18; casting anything beyond that would be
    // undefined.
    constexpr double kMost = 9.2e18;
    if (tenths == std::trunc(tenths))
        writer.value(static_cast<int64_t>(std::clamp(tenths, -kMost, kMost)));
    else
        writer.value(tenths);
    return out;
}
std::string point_json(BoardPoint p) { return "[" + number_json(p.x) + "," + number_json(p.y) + "]"; }

void write_item(std::string& out, const BoardItem& item) {
    if (item.kind == BoardItem::kept) {
        out += item.raw;
        return;
    }
    auto member = [&out](std::string_view key, std::string_view value) {
        // Text that still ends with the opening brace means that this is the first member, which
        // takes no comma before it.
        out.append(out.ends_with("{ ") ? "" : ", ").append(json::quoted(key)).append(": ").append(value);
    };
    out += "{ ";
    member("id", json::quoted(item.id));
    member("kind", json::quoted(kKinds[item.kind]));
    if (item.is_shape()) {
        member("x", number_json(item.rect.x));
        member("y", number_json(item.rect.y));
        member("w", number_json(item.rect.w));
        member("h", number_json(item.rect.h));
    } else if (item.kind == BoardItem::arrow) {
        member("from", point_json(item.from));
        member("to", point_json(item.to));
    } else {
        std::string points;
        // The points in memory don't change when a pen line moves. Only here is the offset added
        // in, so after reading the file again the points are in their new place and the offset is
        // gone.
        for (const BoardPoint p : item.stroke->points)
            points.append(points.empty() ? "[" : ",").append(point_json(p + item.moved));
        member("points", points + "]");
    }
    // Empty text and a false fill are left out; read_known() accepts an item without them.
    if (!item.text.empty()) member("text", json::quoted(item.text));
    member("color", json::quoted(item.color));
    if (item.fill) member("fill", "true");
    for (const auto& [key, value] : item.extra) member(key, value);
    out += " }";
}

}  // namespace

// The corners may come in any order: (5,1) and (2,4) give x 2, y 1, w 3 and h 3.
BoardRect rect_between(BoardPoint a, BoardPoint b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::abs(a.x - b.x), std::abs(a.y - b.y)};
}

// The bounds are worked out once, so bounds() needn't go through the points each time. They stay
// right only as long as the points don't change, which sharing strokes as const ensures.
Stroke::Stroke(std::vector<BoardPoint> all) : points(std::move(all)) {
    if (points.empty()) return;
    BoardPoint low = points[0], high = low;
    for (const BoardPoint p : points) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
    bounds = rect_between(low, high);
}

// Kept items and pens without points have no bounds. A pen's are those of its stroke, shifted by
// `moved`.
std::optional<BoardRect> BoardItem::bounds() const {
    if (is_shape()) return rect;
    if (kind == arrow) return rect_between(from, to);
    if (kind != pen || stroke->points.empty()) return {};
    return BoardRect{stroke->bounds.x + moved.x, stroke->bounds.y + moved.y, stroke->bounds.w,
                     stroke->bounds.h};
}

// A pen changes only its offset, so the stroke can stay shared among copies of the item and no
// points are copied.
void BoardItem::move(BoardPoint by) {
    if (is_shape()) rect.x += by.x, rect.y += by.y;
    if (kind == arrow) from = from + by, to = to + by;
    if (kind == pen) moved = moved + by;
}

// An estimate: a stroke shared by several items counts in full for each of them.
size_t BoardItem::bytes_used() const {
    size_t bytes = sizeof(BoardItem) + id.size() + text.size() + color.size() + raw.size();
    for (const auto& [key, value] : extra) bytes += 2 * sizeof(std::string) + key.size() + value.size();
    return bytes + (stroke ? stroke->points.size() * sizeof(BoardPoint) : 0);
}

// The strokes come last because comparing points is the costly part, and the same pointer settles
// it at once. A line moved by its offset is not equal to one with the same places in its points.
bool BoardItem::operator==(const BoardItem& other) const {
    auto same_stroke = [&] {
        if (stroke == other.stroke) return true;
        return stroke && other.stroke && stroke->points == other.stroke->points;
    };
    return id == other.id && kind == other.kind && rect == other.rect && from == other.from &&
           to == other.to && moved == other.moved && text == other.text && color == other.color &&
           fill == other.fill && extra == other.extra && raw == other.raw && same_stroke();
}

Result<Board> read_board(std::string text) {
    // A file with nothing but white space is an empty board; a whiteboard fresh from the menu is
    // such a file.
    if (text.find_first_not_of(" \t\r\n\f\v") == text.npos) return Board();
    const json::Document document = TRY(read_json_document(std::move(text)));
    const json::Value root = document.root();
    if (!root.is(json::Kind::object)) return fail("InvalidBoard", "The board must be a JSON object");
    Board board;
    // "type" and "about" are dropped below because write_board() writes its own. Other unknown
    // names are kept for saving.
    json::Value list, version;
    for (const json::Member& member : members_once(root)) {
        if (member.key == "items")
            list = member.value;
        else if (member.key == "version")
            version = member.value;
        else if (member.key != "type" && member.key != "about")
            board.extra.emplace_back(member.key, json::compact(member.value));
    }
    if (list && !list.is(json::Kind::array)) return fail("InvalidBoard", "items must be a list");
    // Tested before any item is read, so an oversized list costs no further work.
    if (list.size() > kMostBoardItems)
        return fail("InvalidBoard",
                    translate("A board can hold {n} items", {{"n", std::to_string(kMostBoardItems)}}));
    std::vector<BoardItem> items;
    items.reserve(list.size());
    for (const json::Value item : list.items()) items.push_back(read_item(item));
    // A missing version counts as 0 and passes. Newer files are refused, since saving would mark
    // them as version 1.
    if (version.unsigned_().value_or(0) > 1)
        return fail("InvalidBoard", "This board was made by a newer version of Zelk");
    // These pointers own nothing and point into `items`, just to fit what BoardIds takes. `items`
    // must not grow while they are in use.
    BoardItems shared;
    for (const BoardItem& item : items) shared.emplace_back(std::shared_ptr<const BoardItem>(), &item);
    give_ids(items, BoardIds(shared));
    // Only now, with the ids settled, do the items become const.
    for (BoardItem& item : items) board.items.push_back(std::make_shared<const BoardItem>(std::move(item)));
    return board;
}

std::string write_board(const Board& board) {
    std::string out =
        "{\n  \"type\": \"zelkboard\",\n  \"version\": 1,\n  \"about\": " + json::quoted(kAbout) + ",\n";
    for (const auto& [key, value] : board.extra) out += "  " + json::quoted(key) + ": " + value + ",\n";
    out += "  \"items\": [";
    for (const auto& item : board.items) {
        out += item == board.items.front() ? "\n    " : ",\n    ";
        write_item(out, *item);
    }
    return out + (board.items.empty() ? "]\n}\n" : "\n  ]\n}\n");
}

// read_known() also uses these sizes for items without a valid w or h, so changing them changes
// how such files look.
BoardRect default_rect(BoardItem::Kind kind, BoardPoint at) {
    if (kind == BoardItem::text_item) return {at.x, at.y, 200, 28};
    return {at.x, at.y, 160, kind == BoardItem::note ? 120.0f : 90.0f};
}

// Items without bounds are passed over, and if none has any the result is nothing.
std::optional<BoardRect> bounds_of(const BoardItems& items) {
    std::optional<BoardRect> all;
    for (const auto& item : items)
        if (const auto own = item->bounds()) {
            if (!all) {
                all = own;
                continue;
            }
            // The new left and top edges are needed before `all` is replaced, as the sizes are
            // measured from them. A 10 by 10 square at (0,0) and another at (20,5) give x 0, y 0,
            // w 30 and h 15.
            const float x = std::min(all->x, own->x), y = std::min(all->y, own->y);
            all = {x, y, std::max(all->x + all->w, own->x + own->w) - x,
                   std::max(all->y + all->h, own->y + own->h) - y};
        }
    return all;
}

BoardIds::BoardIds(const BoardItems& items) {
    for (const auto& item : items) taken_.insert(item->id);
}

// Starts above both the number of items and the last number given out, then goes up until an id is
// free. With three items and "i4" taken it gives "i5". The insert both tests the id and claims it.
std::string BoardIds::next(size_t items) {
    for (last_ = std::max(last_, items) + 1;; last_++)
        if (std::string id = "i" + std::to_string(last_); taken_.insert(id).second) return id;
}

// A "#rrggbb" colour is the same in light and dark. An unknown name, or one with a bad hex number,
// falls back to the first colour in the table.
uint32_t board_colour(std::string_view color, bool dark) {
    if (color.size() == 7 && color[0] == '#')
        if (const auto value = read_number<uint32_t>(color.substr(1), 16)) return *value;
    const auto named = std::ranges::find(kBoardColours, color, &BoardColour::name);
    const BoardColour& colour = named == kBoardColours.end() ? kBoardColours[0] : *named;
    return dark ? colour.dark : colour.light;
}

ArrowShape arrow_shape(BoardPoint from, BoardPoint to) {
    const BoardPoint way = to - from;
    // The lower bound avoids a division by zero when both ends are in the same place.
    const float length = std::max(std::hypot(way.x, way.y), 0.001f);
    // Points along the arrow and is 12 long, or half the arrow's length if that is shorter, so a
    // short arrow isn't all head.
    const BoardPoint head = way * (1 / length) * std::min(length * 0.5f, 12.0f);
    // 0.866 and 0.5 are the cosine and sine of 30 degrees, the angle of each side of the head to
    // the line. From (0,0) to (100,0) the sides end near (89.6,-6) and (89.6,6).
    const BoardPoint back = to + head * -0.866f, middle = (from + to) * 0.5f;
    // On a flat arrow the label sits centred above the middle, for the one above at x -40 and y
    // -26. On a steep one it starts 10 to the right of the middle, clear of the line.
    const bool centred = std::abs(way.y) <= std::abs(way.x);
    return {{back.x + 0.5f * head.y, back.y - 0.5f * head.x},
            {back.x - 0.5f * head.y, back.y + 0.5f * head.x},
            centred ? BoardRect{middle.x - 90, middle.y - 26, 180, 20}
                    : BoardRect{middle.x + 10, middle.y - 10, 180, 20},
            centred};
}

// The flag tells whether the text is centred. Boxes and ellipses leave 8 on either side, so one
// 160 wide has 144 for text; a pen or a kept item has no label.
std::optional<LabelPlace> label_place(const BoardItem& item) {
    const BoardRect& r = item.rect;
    switch (item.kind) {
        case BoardItem::box:
        case BoardItem::ellipse: return LabelPlace{{r.x + 8, r.y, r.w - 16, r.h}, true};
        case BoardItem::text_item: return LabelPlace{r, false};
        case BoardItem::note: return LabelPlace{{r.x + 10, r.y + 8, r.w - 20, r.h - 16}, false};
        case BoardItem::arrow: {
            const ArrowShape shape = arrow_shape(item.from, item.to);
            return LabelPlace{shape.label, shape.label_centred};
        }
        default: return {};
    }
}

}  // namespace zelk::app
