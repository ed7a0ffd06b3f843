#pragma once
#include <memory>
#include <unordered_map>

#include "app/studio/board/board_editor.h"
#include "ui/look.h"
#include "ui/paint/canvas.h"
#include "ui/theme.h"

namespace zelk::app {

ui::Colour item_colour(std::string_view color, const ui::Theme& theme);

// Draws the board as it looks now. What was made for an item is kept as long as the item is there.
class BoardPainter {
public:
    void paint(const BoardEditor& board, ui::Canvas& canvas, const ui::Box& box, const ui::TextStyle& style,
               const ui::Theme& theme);

private:
    struct Known {
        std::shared_ptr<const void> owner;  // an item, or the stroke that several had one after the other
        ui::SharedPath path;
        uint32_t frame = 0;
    };
    ui::SharedPath path_of(const std::shared_ptr<const BoardItem>& item);
    void forget_old();

    std::unordered_map<const void*, Known> paths_;
    uint32_t frame_ = 0;
    ui::SharedPath grid_;
    std::array<float, 3> grid_size_{};
};

}  // namespace zelk::app
