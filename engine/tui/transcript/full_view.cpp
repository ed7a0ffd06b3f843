#include "engine/tui/transcript/full_view.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "base/text/display.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostParts = 256;

}  // namespace

const std::vector<Line>& FullView::part(size_t index) {
    const uint64_t revision = transcript_.revision(index);
    auto found = laid_out_.find(index);
    if (found != laid_out_.end() && found->second.revision == revision) return found->second.rows;
    if (laid_out_.size() >= kMostParts) laid_out_.clear();
    return (laid_out_[index] = {transcript_.part(index), revision}).rows;
}

bool FullView::up() {
    while (row_ == 0) {
        if (part_ == 0) return false;
        row_ = part(--part_).size();
    }
    --row_;
    return true;
}

bool FullView::down() {
    if (part_ >= transcript_.parts()) return false;
    for (++row_; part_ < transcript_.parts() && row_ >= part(part_).size(); row_ = 0) ++part_;
    return true;
}

void FullView::move(int rows) {
    for (; rows < 0 && up(); ++rows) continue;
    for (; rows > 0 && down(); --rows) continue;
}

bool FullView::key(const Key& key) {
    using Kind = Key::Kind;
    switch (key.kind) {
        case Kind::up: move(-1); break;
        case Kind::down: move(1); break;
        case Kind::wheel_up: move(-3); break;
        case Kind::wheel_down: move(3); break;
        case Kind::page_up: move(-page_); break;
        case Kind::page_down: move(page_); break;
        case Kind::home: to_start(); break;
        case Kind::end: to_end(); break;
        case Kind::escape: closed = true; break;
        default: closed = key.is(Kind::control, 'o') || key.is(Kind::control, 'c'); break;
    }
    return true;
}

Layer::View FullView::view(const Room& room, const Theme& theme) {
    const Size size = room.terminal;
    page_ = std::max(1, size.rows - 2);
    std::vector<Line> lines = rows(page_);
    lines.resize(static_cast<size_t>(page_) + 1);
    if (size.columns > 2)
        lines.push_back({{"  " + one_line("esc close · pgup/pgdn scroll", size.columns - 2), theme.dim, {}}});
    return {.rows = std::move(lines), .place = View::Place::screen};
}

std::vector<Line> FullView::rows(int height) {
    const size_t count = transcript_.parts();
    if (std::exchange(generation_, transcript_.generation()) != transcript_.generation()) laid_out_.clear();
    part_ = std::min(part_, count);
    if (part_ < count) row_ = std::min(row_, part(part_).size());

    // The end of the conversation stays at the bottom of the screen.
    const std::pair top(part_, row_);
    int below = 0;
    while (below < height && down()) ++below;
    std::tie(part_, row_) = top;
    for (; below < height && up(); ++below) continue;

    std::vector<Line> shown;
    size_t row = row_;
    for (size_t index = part_; index < count && shown.size() < static_cast<size_t>(height);
         ++index, row = 0) {
        const std::vector<Line>& lines = part(index);
        for (; row < lines.size() && shown.size() < static_cast<size_t>(height); ++row)
            shown.push_back(lines[row]);
    }
    return shown;
}

}  // namespace zelk::tui
