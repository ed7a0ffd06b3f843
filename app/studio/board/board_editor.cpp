/*
 * Turns presses, moves and key commands into changes of a board, and keeps its view, selection and
 * history. An edit calls remember(), puts new items into board_.items, and ends in settle(), which
 * compares them with before_ and then either drops the edit or keeps an undo step and calls
 * changed. A drag spreads this over press(), move() and release(), with drag_ telling which kind
 * is under way. Items are shared between the board, before_ and the history, so an edit replaces
 * an item and never writes to it. Positions come in as pixels and are turned into board units by
 * pan_ and zoom_.
 */
#include "app/studio/board/board_editor.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "app/studio/board/board_hits.h"
#include "app/studio/board/board_svg.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// Above 200 steps the oldest go, whatever their size. The byte limit stops at five steps, so a few
// large ones can still be undone.
constexpr size_t kHistoryBytes = 32 << 20, kFewestSteps = 5, kMostSteps = 200;
// The first limit holds while a stroke is being drawn, the second is given to simplify_stroke()
// when it ends.
constexpr size_t kMostDrawnPoints = 20'000, kMostStrokePoints = 2000;
constexpr double kMostZoom = 8, kLeastZoom = 0.1;
constexpr double kDock = 52;     // pixels below the board that tools lie over
constexpr float kMargin = 28;    // around the board when all of it shows
constexpr float kSmallest = 12;  // box, made smaller by its corner

// Items that are still the same object are equal at once; only replaced ones are compared by
// value. Order counts, and lists of different length differ.
bool same_items(const BoardItems& a, const BoardItems& b) {
    return std::ranges::equal(a, b, [](const auto& x, const auto& y) { return x == y || *x == *y; });
}

// What goes when `items` go, while the others stay.
size_t bytes_beside(const BoardItems& items, const BoardItems& others) {
    // The lists usually share their start, so the search begins at the first place where the
    // pointers differ.
    const auto [first, other_first] = std::ranges::mismatch(items, others);
    std::unordered_set<const void*> known;
    for (auto it = other_first; it != others.end(); ++it) known.insert({it->get(), (*it)->stroke.get()});
    size_t bytes = items.size() * sizeof(items[0]);
    for (auto it = first; it != items.end(); ++it) {
        if (known.contains(it->get())) continue;
        bytes += (*it)->bytes_used();
        // A moved stroke is a new item with the old points, which stay in memory with the other
        // list. For 1,000 points of 8 bytes, 8,000 are taken off again.
        if ((*it)->stroke && known.contains((*it)->stroke.get()))
            bytes -= (*it)->stroke->points.size() * sizeof(BoardPoint);
    }
    return bytes;
}

// The other corner: a square's, where that is wanted.
BoardPoint corner(BoardPoint from, BoardPoint to, bool square) {
    if (!square) return to;
    const BoardPoint way = to - from;
    // The longer side counts and each direction is kept: from (0, 0) to (30, -10) gives (30, -30).
    const float side = std::max(std::abs(way.x), std::abs(way.y));
    return from + BoardPoint{std::copysign(side, way.x), std::copysign(side, way.y)};
}

float distance(BoardPoint a, BoardPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }

}  // namespace

// Items of kind kept are never found, so they can't be edited by id. The pointer is good only
// while some list still holds the item, and an edit may replace it.
const BoardItem* BoardEditor::find(std::string_view id) const {
    if (id.empty()) return nullptr;
    const auto found = std::ranges::find_if(
        board_.items, [&](const auto& item) { return item->kind != BoardItem::kept && item->id == id; });
    return found == board_.items.end() ? nullptr : found->get();
}
const BoardItem* BoardEditor::only_selected() const {
    return selection_.size() == 1 ? find(*selection_.begin()) : nullptr;
}

void BoardEditor::load(Board board) {
    // What is as it was stays the same item: what was made for it is still good.
    std::unordered_map<std::string_view, const std::shared_ptr<const BoardItem>*> known;
    // These keys and pointers lead into board_.items, so that list must stay untouched until the
    // loop below is done. Of items with the same id, the first is taken.
    for (const auto& item : board_.items) known.emplace(item->id, &item);
    for (auto& item : board.items)
        if (const auto old = known.find(item->id); old != known.end() && **old->second == *item)
            item = *old->second;
    // The first load is no step, as there is nothing to go back to. A later one that differs can
    // be undone like an edit, and it ends what could be redone.
    if (loaded_ && !same_items(board_.items, board.items)) {
        keep_step(std::move(board_.items));
        redo_.clear();
    }
    board_ = std::move(board);
    loaded_ = true;
    prune_selection();
    if (!fitted_) show_everything();
}

// pan_ is the board point at the view's top left, zoom_ the pixels to a board unit. With pan (100,
// 50) and zoom 2, pixel (40, 20) is (120, 60). pixel() is the inverse.
BoardPoint BoardEditor::board_point(Place pixel) const {
    return {static_cast<float>(pan_.x + pixel.x / zoom_), static_cast<float>(pan_.y + pixel.y / zoom_)};
}
BoardEditor::Place BoardEditor::pixel(BoardPoint place) const {
    return {(place.x - pan_.x) * zoom_, (place.y - pan_.y) * zoom_};
}

void BoardEditor::resize(double width, double height) {
    size_ = {width, height};
    if (loaded_ && !fitted_) show_everything();
}

void BoardEditor::show_everything() {
    // Without a real size fitted_ stays false, so that resize() tries again. Once it is true,
    // neither load() nor resize() touches the person's view.
    if (size_.x < 10 || size_.y < 10) return;
    fitted_ = true;
    const auto all = bounds_of(board_.items);
    if (!all) {
        zoom_ = 1, pan_ = {-size_.x / 2, -size_.y / 2};
        return;
    }
    const BoardRect wanted = all->grown(kMargin);
    const double width = size_.x, height = size_.y - kDock;
    // Never above 1, so a small board isn't blown up. In a view of 1440 by 900, a wanted area of
    // 2880 by 1696 gives 0.5 both ways, since 52 pixels go to the dock. The margin keeps both
    // divisors above zero.
    zoom_ = std::clamp(std::min(width / wanted.w, height / wanted.h), kLeastZoom, 1.0);
    pan_ = {wanted.x + wanted.w / 2.0 - width / zoom_ / 2, wanted.y + wanted.h / 2.0 - height / zoom_ / 2};
}

// Keeps the board point under `pixel` in place. From zoom 1 to 2 at x = 100, the pan grows by 100
// - 50, and the pixel again shows the old pan plus 100. Both pan lines need the old zoom_, so it
// is set last; at a limit nothing moves.
void BoardEditor::zoom_about(double factor, Place pixel) {
    const double zoom = std::clamp(zoom_ * factor, kLeastZoom, kMostZoom);
    pan_.x += pixel.x / zoom_ - pixel.x / zoom;
    pan_.y += pixel.y / zoom_ - pixel.y / zoom;
    zoom_ = zoom;
}

void BoardEditor::pan_by(double x, double y) { pan_.x += x / zoom_, pan_.y += y / zoom_; }

void BoardEditor::press(const Press& press) {
    // A press may come before the last drag was released; that drag is finished first, so its edit
    // still gets its step.
    if (drag_ != Drag::none) release();
    notice.clear();
    last_pixel_ = press.at;
    if (press.pans) {
        drag_ = Drag::pan;
        return;
    }
    begin_ = last_ = board_point(press.at);
    if (editable && tool != Tool::select) return begin_create(begin_);
    // Handles go before items, because they reach past the item's edge and may lie over another
    // one.
    if (editable && grab_handle(begin_)) return;
    const BoardItem* hit = hit_item(board_.items, begin_, 5 * per_pixel());
    if (!hit) {
        if (!press.shift) selection_.clear();
        selected_before_ = selection_;
        drag_ = Drag::marquee;
        return;
    }
    if (press.clicks == 2) return begin_text(hit->id);
    if (press.shift) {
        // Shift toggles the item. Without it, a press on a selected item leaves the selection
        // alone, so that the whole group can be dragged.
        if (selection_.erase(hit->id) == 0) selection_.insert(hit->id);
    } else if (!selection_.contains(hit->id)) {
        selection_ = {hit->id};
    }
    if (!editable) return;
    remember();
    drag_ = Drag::move;
}

bool BoardEditor::grab_handle(BoardPoint at) {
    const BoardItem* item = only_selected();
    if (!item) return false;
    const float reach = 8 * per_pixel();
    if (item->kind == BoardItem::arrow) {
        drags_from_ = distance(at, item->from) <= reach;
        if (!drags_from_ && distance(at, item->to) > reach) return false;
        remember();
        drag_ = Drag::arrow_end;
        return true;
    }
    if (!item->is_shape()) return false;
    const BoardRect& r = item->rect;
    for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
        const BoardPoint own{r.x + r.w * static_cast<float>(x), r.y + r.h * static_cast<float>(y)};
        if (std::abs(at.x - own.x) >= reach || std::abs(at.y - own.y) >= reach) continue;
        // The opposite corner becomes the fixed one from which move() spans the new rect. For a
        // rect at (10, 10) of 40 by 20, grabbing (50, 30) sets begin_ to (10, 10).
        begin_ = {r.x + r.w * static_cast<float>(1 - x), r.y + r.h * static_cast<float>(1 - y)};
        remember();
        drag_ = Drag::resize;
        return true;
    }
    return false;
}

void BoardEditor::begin_create(BoardPoint at) {
    if (board_.items.size() >= kMostBoardItems) {
        notice = translate("A board can hold {n} items", {{"n", std::to_string(kMostBoardItems)}});
        return;
    }
    remember();
    BoardItem item;
    item.id = BoardIds(board_.items).next(board_.items.size());
    item.color = tool == Tool::note && color == "ink" ? "yellow" : color;
    switch (tool) {
        case Tool::ellipse: item.kind = BoardItem::ellipse; break;
        case Tool::text: item.kind = BoardItem::text_item; break;
        case Tool::note: item.kind = BoardItem::note; break;
        case Tool::arrow: item.kind = BoardItem::arrow; break;
        case Tool::pen: item.kind = BoardItem::pen; break;
        default: break;
    }
    item.rect = item.is_shape() ? BoardRect{at.x, at.y, 0, 0} : BoardRect();
    if (item.kind == BoardItem::arrow) item.from = item.to = at;
    if (item.kind == BoardItem::pen) item.stroke = std::make_shared<const Stroke>(stroke_ = {at});
    selection_.clear();
    // The new item must stay last during the drag, since move() and finish_create() reach it
    // through back().
    board_.items.push_back(std::make_shared<const BoardItem>(std::move(item)));
    drag_ = Drag::create;
}

void BoardEditor::move(Place pixel, bool shift) {
    const BoardPoint at = board_point(pixel);
    switch (drag_) {
        case Drag::none: return;
        case Drag::pan: pan_by(last_pixel_.x - pixel.x, last_pixel_.y - pixel.y); break;
        // Moves by the whole way since the press, applied to the items in before_, so rounding
        // doesn't add up over many moves.
        case Drag::move: change_selected([&](BoardItem& item) { item.move(at - begin_); }); break;
        case Drag::marquee: {
            const BoardRect area = rect_between(begin_, at);
            // Starts afresh from the selection at the press, so items that the area leaves again
            // drop out, while those kept by shift stay.
            selection_ = selected_before_;
            for (const auto& item : board_.items)
                if (const auto own = item->bounds(); own && own->meets(area)) selection_.insert(item->id);
            break;
        }
        case Drag::create: {
            BoardItem item = *board_.items.back();
            if (item.is_shape()) item.rect = rect_between(begin_, corner(begin_, at, shift));
            if (item.kind == BoardItem::arrow) item.to = at;
            if (item.kind == BoardItem::pen) {
                // Points closer than per_pixel() to the last one are skipped, which also bounds
                // the work: each new point copies the whole stroke into a new item.
                if (distance(at, stroke_.back()) < per_pixel() || stroke_.size() >= kMostDrawnPoints) break;
                stroke_.push_back(at);
                item.stroke = std::make_shared<const Stroke>(stroke_);
            }
            board_.items.back() = std::make_shared<const BoardItem>(std::move(item));
            break;
        }
        case Drag::resize:
            change_selected([&](BoardItem& item) {
                if (!item.is_shape()) return;
                item.rect = rect_between(begin_, corner(begin_, at, shift));
                item.rect.w = std::max(item.rect.w, kSmallest),
                item.rect.h = std::max(item.rect.h, kSmallest);
            });
            break;
        case Drag::arrow_end:
            change_selected([&](BoardItem& item) { (drags_from_ ? item.from : item.to) = at; });
            break;
    }
    last_ = at, last_pixel_ = pixel;
}

void BoardEditor::release() {
    // Cleared before the work below, so that settle() and the changed callback no longer see a
    // drag.
    const Drag ended = std::exchange(drag_, Drag::none);
    if (ended == Drag::create)
        finish_create();
    else if (ended == Drag::move || ended == Drag::resize || ended == Drag::arrow_end)
        settle();
}

void BoardEditor::finish_create() {
    BoardItem item = *board_.items.back();
    // Taken off until it is clear that it stays: an arrow that is too short returns below with the
    // list as it was, and no step is kept.
    board_.items.pop_back();
    const float smallest = 8 * per_pixel();
    if (item.is_shape() && (item.rect.w < smallest || item.rect.h < smallest))
        item.rect = default_rect(item.kind, begin_);
    if (item.kind == BoardItem::arrow && distance(item.from, item.to) < 6 * per_pixel()) return;
    if (item.kind == BoardItem::pen) {
        item.stroke =
            std::make_shared<const Stroke>(simplify_stroke(stroke_, 0.6f * per_pixel(), kMostStrokePoints));
        stroke_.clear();
    } else {
        selection_ = {item.id};
        // After a shape or an arrow the tool goes back to select. The pen stays, so that one can
        // draw stroke after stroke.
        tool = Tool::select;
    }
    const std::string id = item.id;
    const bool written = item.kind == BoardItem::text_item || item.kind == BoardItem::note;
    board_.items.push_back(std::make_shared<const BoardItem>(std::move(item)));
    settle();
    // Comes after settle(), so that placing the item and writing its text are two separate undo
    // steps.
    if (written) begin_text(id);
}

std::optional<BoardRect> BoardEditor::marquee() const {
    if (drag_ != Drag::marquee) return {};
    return rect_between(begin_, last_);
}

void BoardEditor::change_selected(const std::function<void(BoardItem&)>& change) {
    // Places in before_ and board_.items must match here, so nothing may be added, removed or
    // reordered between remember() and this call.
    for (size_t i = 0; i < before_.size(); i++) {
        if (!is_selected(*before_[i])) continue;
        BoardItem item = *before_[i];
        change(item);
        board_.items[i] = std::make_shared<const BoardItem>(std::move(item));
    }
}

void BoardEditor::settle() {
    // A drag back to its start or a recolour to the same colour ends here: the old objects return,
    // redo survives and changed isn't called. before_ is moved from either way, so each edit needs
    // its own remember().
    if (same_items(before_, board_.items)) {
        board_.items = std::move(before_);
        return;
    }
    keep_step(std::move(before_));
    redo_.clear();
    if (changed) changed();
}

void BoardEditor::keep_step(BoardItems items) {
    // A step's size is what would be freed without its successor, so it is known only when that
    // arrives; the newest counts as 0. With six steps, five of them 10 MiB, the oldest goes and
    // the other five stay, though they hold 40 MiB.
    if (!undo_.empty()) undo_.back().bytes = bytes_beside(undo_.back().items, items);
    undo_.push_back({std::move(items), 0});
    size_t bytes = 0;
    for (const Step& step : undo_) bytes += step.bytes;
    while (undo_.size() > kMostSteps || (undo_.size() > kFewestSteps && bytes > kHistoryBytes)) {
        bytes -= undo_.front().bytes;
        undo_.pop_front();
    }
}

void BoardEditor::step_back(std::deque<Step>& from, std::deque<Step>& to) {
    if (!editable || busy() || from.empty()) return;
    // The current items go to the other stack and the last step takes their place, so undo and
    // redo mirror each other.
    to.push_back({std::exchange(board_.items, std::move(from.back().items)), 0});
    from.pop_back();
    prune_selection();
    if (changed) changed();
}
void BoardEditor::undo() { step_back(undo_, redo_); }
void BoardEditor::redo() { step_back(redo_, undo_); }

void BoardEditor::prune_selection() {
    std::set<std::string> there;
    for (const auto& item : board_.items)
        if (is_selected(*item)) there.insert(item->id);
    selection_ = std::move(there);
}

void BoardEditor::select_all() {
    selection_.clear();
    for (const auto& item : board_.items)
        if (item->kind != BoardItem::kept) selection_.insert(item->id);
}

void BoardEditor::duplicate() {
    if (!editable || busy() || selection_.empty() ||
        selection_.size() + board_.items.size() > kMostBoardItems)
        return;
    remember();
    BoardIds ids(board_.items);
    std::set<std::string> copies;
    // Walks before_, because adding to board_.items could invalidate iterators into it.
    for (const auto& original : before_) {
        if (!is_selected(*original)) continue;
        BoardItem copy = *original;
        copy.id = ids.next(board_.items.size());
        copy.move({16, 16});
        copies.insert(copy.id);
        board_.items.push_back(std::make_shared<const BoardItem>(std::move(copy)));
    }
    selection_ = std::move(copies);
    settle();
}

void BoardEditor::remove() {
    if (!editable || busy() || selection_.empty()) return;
    remember();
    // The selection decides what goes, so it may be cleared only afterwards.
    std::erase_if(board_.items, [this](const auto& item) { return is_selected(*item); });
    selection_.clear();
    settle();
}

void BoardEditor::recolour(std::string_view name) {
    // Set even when nothing is selected, since begin_create() gives it to the next item.
    color = name;
    if (!editable || busy() || selection_.empty()) return;
    remember();
    change_selected([&](BoardItem& item) { item.color = name; });
    settle();
}

void BoardEditor::toggle_fill() {
    if (!editable || busy() || selection_.empty()) return;
    const BoardItem* only = only_selected();
    // One selected item is toggled; several are all filled, so that a mixed group ends up alike.
    const bool fill = !only || !only->fill;
    remember();
    change_selected([&](BoardItem& item) {
        if (item.kind == BoardItem::box || item.kind == BoardItem::ellipse) item.fill = fill;
    });
    settle();
}

bool BoardEditor::nudge(float x, float y) {
    if (!editable || busy() || selection_.empty()) return false;
    remember();
    change_selected([&](BoardItem& item) { item.move({x, y}); });
    settle();
    return true;
}

void BoardEditor::begin_text(std::string_view id) {
    const BoardItem* item = find(id);
    if (!editable || !item || item->kind == BoardItem::pen || item->kind == BoardItem::kept) return;
    drag_ = Drag::none;
    editing_ = id;
    selection_ = {editing_};
}

void BoardEditor::end_text(std::string_view text) {
    // Editing ends whatever follows. If no text was being edited, or the item has gone since,
    // find() gives null and nothing changes.
    const std::string id = std::exchange(editing_, {});
    const BoardItem* old = find(id);
    if (!old) return;
    remember();
    const auto at = std::ranges::find(board_.items, old, [](const auto& item) { return item.get(); });
    if (text.empty() && old->kind == BoardItem::text_item) {
        board_.items.erase(at);
        prune_selection();
    } else if (text != old->text) {
        BoardItem item = *old;
        item.text = text;
        if (item.kind == BoardItem::text_item || item.kind == BoardItem::note) {
            const float width = std::max(item.rect.w, 20.0f);
            float lines = 0;
            for (const std::string_view line : split(text, '\n'))
                lines += std::max(std::ceil(label_width(line) / width), 1.0f);
            item.rect.h = std::max(item.rect.h, 20 * lines + (item.rect.h > 60 ? 20.0f : 6.0f));
        }
        *at = std::make_shared<const BoardItem>(std::move(item));
    }
    settle();
}

}  // namespace zelk::app
