#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "app/studio/board/board.h"

namespace zelk::app {

// A board under somebody's hand: what is selected, what a press, a drag and a command do to it, and what was
// there before. It knows no window: places are those of the board, or pixels of the canvas, from its corner.
class BoardEditor {
public:
    enum class Tool : uint8_t { select, pen, box, ellipse, arrow, text, note };
    enum class Drag : uint8_t { none, pan, move, marquee, create, resize, arrow_end };
    struct Place {  // of the board, or of a pixel of the canvas
        double x = 0, y = 0;
    };
    struct Press {
        Place at;  // a pixel of the canvas
        bool pans = false, shift = false;
        int clicks = 1;
    };

    std::function<void()> changed;  // the items did, and want to be saved

    const BoardItems& items() const { return board_.items; }
    const Board& board() const { return board_; }
    const std::set<std::string>& selection() const { return selection_; }
    // Never what can't be drawn, though it may have the id of what can.
    bool is_selected(const BoardItem& item) const {
        return item.kind != BoardItem::kept && selection_.contains(item.id);
    }
    const BoardItem* only_selected() const;  // null: none, or several
    const BoardItem* find(std::string_view id) const;

    bool editable = false;
    Tool tool = Tool::select;
    std::string color = "ink";
    std::string notice;  // a short text for the person

    // A file was read. What the board was becomes a step of its own that can be undone.
    void load(Board board);

    // Where the canvas looks.
    double zoom() const { return zoom_; }
    Place pan() const { return pan_; }  // the place in the canvas's corner
    BoardPoint board_point(Place pixel) const;
    Place pixel(BoardPoint place) const;
    void resize(double width, double height);  // of the canvas; shows everything for the first time
    void show_everything();
    void zoom_about(double factor, Place pixel);  // what lies there stays there
    void zoom_about_middle(double factor) { zoom_about(factor, {size_.x / 2, size_.y / 2}); }
    void pan_by(double x, double y);  // pixels

    // Gestures. A press may begin to edit an item's text: `editing`.
    void press(const Press& press);
    void move(Place pixel, bool shift);
    void release();
    Drag drag() const { return drag_; }
    std::optional<BoardRect> marquee() const;

    // Commands; each does nothing where it can't.
    void undo();
    void redo();
    void select_all();
    void select_nothing() { selection_.clear(); }
    void duplicate();
    void remove();
    void recolour(std::string_view color);
    void toggle_fill();
    bool nudge(float x, float y);  // false: there is nothing to move

    // The text of an item, which somebody is writing elsewhere.
    void begin_text(std::string_view id);
    void end_text(std::string_view text);
    const std::string& editing() const { return editing_; }  // the item's id; empty: none

private:
    struct Step {
        BoardItems items;
        size_t bytes = 0;  // that would be freed with it
    };
    bool busy() const { return drag_ != Drag::none || !editing_.empty(); }
    void remember() { before_ = board_.items; }  // before each change
    void settle();  // after it: what changed nothing leaves no step, and what was undone stays
    void keep_step(BoardItems items);
    void step_back(std::deque<Step>& from, std::deque<Step>& to);
    void prune_selection();
    void change_selected(const std::function<void(BoardItem&)>& change);  // from how they were remembered
    void begin_create(BoardPoint at);
    void finish_create();
    bool grab_handle(BoardPoint at);
    float per_pixel() const { return static_cast<float>(1 / zoom_); }

    Board board_;
    bool loaded_ = false, fitted_ = false;
    std::set<std::string> selection_, selected_before_;
    std::deque<Step> undo_, redo_;
    BoardItems before_;
    std::string editing_;

    double zoom_ = 1;
    Place pan_, size_;

    Drag drag_ = Drag::none;
    Place last_pixel_;
    BoardPoint begin_, last_;         // of the gesture, on the board
    bool drags_from_ = false;         // the arrow's first end
    std::vector<BoardPoint> stroke_;  // as it is drawn
};

}  // namespace zelk::app
