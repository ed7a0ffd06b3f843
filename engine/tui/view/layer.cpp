/*
 * Keeps the layers in a stack, the highest last, and walks it from the top for keys and for
 * drawing. draw() asks the layers for their views and notes which have rows and which were drawn;
 * key() and target() go by the first, the calls about the terminal by the second. Closing only
 * sets a flag, and sweep() frees the layers later, so a layer may close itself or others while its
 * own function runs.
 */
#include "engine/tui/view/layer.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "base/contains.h"
#include "base/sync/deadline.h"

namespace zelk::tui {
namespace {

using Place = Layer::View::Place;

constexpr int kUnderComposer = 2;  // rows that the frame puts there

}  // namespace

void Layers::open(std::unique_ptr<Layer> layer, Over over) {
    if (over == Over::menus) close_menus();
    auto at = entries_.end();
    // A new card goes right beneath the lowest open card, so older ones stay above it and get keys
    // first. With no open card it goes on top.
    if (over == Over::all_but_cards)
        at = std::ranges::find_if(entries_, [](const Entry& entry) {
            return entry.over == Over::all_but_cards && !entry.layer->closed;
        });
    entries_.insert(at, {.layer = std::move(layer), .over = over});
}

void Layers::close_menus() {
    for (Entry& entry : entries_) entry.layer->closed |= entry.over == Over::menus;
}

bool Layers::menu_open() const {
    return std::ranges::any_of(entries_, [](const Entry& entry) {
        return entry.over != Over::all_but_cards && !entry.layer->closed;
    });
}

KeyTarget Layers::target() const {
    for (const Entry& entry : entries_ | std::views::reverse) {
        const bool there = entry.there && !entry.layer->closed;
        // A layer that answers `composer` passes the question on to the next one beneath.
        if (const KeyTarget target = there ? entry.layer->target() : KeyTarget::composer;
            target != KeyTarget::composer)
            return target;
    }
    return KeyTarget::composer;
}

// Keys that come at once have an order, too.
void Layers::typed() { typed_ms_ = std::max(monotonic_ms(), typed_ms_ + 1); }

bool Layers::key(const Key& key) {
    // Their functions may open others.
    std::vector<std::pair<Layer*, bool>> there;
    // The list is made before any layer runs, as opening another one may move the entries. The
    // layers themselves stay where they are, and one opened meanwhile doesn't get this key.
    for (const Entry& entry : entries_)
        if (entry.there && !entry.layer->closed)
            there.emplace_back(entry.layer.get(), entry.over == Over::all_but_cards);
    for (auto [layer, is_card] : there | std::views::reverse) {
        if (!is_card) typed();
        // A paste ends here and counts as handled, so it reaches nothing beneath a layer that
        // takes no text.
        if (key.kind == Key::Kind::paste && !layer->takes_text()) return refused_paste_ = true;
        if (layer->key(key)) return true;
    }
    typed();
    return false;
}

bool Layers::draw(Picture& picture, Layer& composer, Size terminal, const Theme& theme) {
    std::vector<Layer::View> views;  // the highest first; the last is what the others stand around
    // One row is kept for the conversation: 24 rows with an empty bottom leave 23.
    int room = terminal.rows - static_cast<int>(picture.bottom.size()) - 1;
    auto look_at = [&](Layer& layer, int rows) {
        Layer::View view = layer.view({terminal.columns, std::max(rows, 1), terminal}, theme);
        secret_ |= view.secret;
        return view;
    };
    secret_ = false;
    bool covered = false;
    for (Entry& entry : entries_ | std::views::reverse) {
        bool drawn = false;
        if (!covered && !entry.layer->closed) {
            Layer::View view = look_at(*entry.layer, room);
            // A covered layer isn't asked and keeps its old value, so it can still get keys that
            // those above decline.
            entry.there = !view.rows.empty();
            drawn = entry.there && (view.place != Place::screen || views.empty());
            if (drawn) {
                room -= static_cast<int>(view.rows.size());
                covered = view.place == Place::instead || view.place == Place::screen;
                views.push_back(std::move(view));
            }
        }
        // Tells a layer once, in the first draw without it.
        if (std::exchange(entry.drawn, drawn) && !drawn) entry.layer->left_terminal();
    }
    if (covered && views.back().place == Place::screen) {
        picture.full_screen = std::move(views.back().rows);
        picture.cursor = views.back().cursor;
        picture.request = views.back().request;
        return false;
    }
    const bool ends = !covered && !contains(views, Place::below, &Layer::View::place);
    // Where the composer comes last, it leaves two more rows free for the frame.
    if (!covered) views.push_back(look_at(composer, ends ? room - kUnderComposer : room));

    // The views run from the highest down, so the highest one with a cursor gets it.
    const auto writes =
        std::ranges::find_if(views, [](const Layer::View& view) { return view.cursor.has_value(); });
    auto place = [&](Layer::View& view) {
        // The row counts from the top of the bottom part, so it must be set before this view's own
        // rows are added.
        if (writes != views.end() && &view == &*writes)
            picture.cursor = {view.cursor->column,
                              view.cursor->row + static_cast<int>(picture.bottom.size())};
        std::ranges::move(view.rows, std::back_inserter(picture.bottom));
    };
    // What the others stand around comes first, then those below it from the lowest to the
    // highest, so the top card is drawn last.
    place(views.back());
    for (Layer::View& view : views | std::views::reverse)
        if (view.place == Place::below) place(view);
    return ends;
}

void Layers::reached_terminal() {
    for (Entry& entry : entries_)
        if (entry.drawn) entry.layer->reached_terminal();
}

void Layers::left_terminal() {
    // The flag is cleared here, so the next draw doesn't report the same layer again.
    for (Entry& entry : entries_)
        if (std::exchange(entry.drawn, false)) entry.layer->left_terminal();
}

void Layers::sweep() {
    std::erase_if(entries_, [](const Entry& entry) { return entry.layer->closed; });
}

}  // namespace zelk::tui
