#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/window/animations.h"

namespace zelk::ui {

// An element where it stands in the last frame: the painter, the pointer and the keyboard go by these.
struct Spot {
    Element* element;
    uint64_t id;  // the same from frame to frame: by its name, else by its place
    int parent;   // that of an overlay is what it hangs at; -1: nothing
    int end;      // the spot after the last one inside it
    Box box;      // with the shifts of all looks around it
    Box seen;     // what isn't cut off of it
    Look look;    // with its animations
    TextStyle text;
    int unseen;             // the outermost element around it that hides it, -1: none
    bool overlay = false;   // pointer events end here on their way out
    bool solid = false;     // it stops the pointer
    bool passable = false;  // an overlay that only stops what listens
    bool hovered = false;
    bool drawn = false;  // it or something in it may leave a trace on the window
};

// All elements of a frame in the order in which they are painted.
class Spots {
public:
    struct Moving {
        Animations& animations;
        Moment now;
        bool motion;
    };
    struct Hanging {  // an overlay that waits for its turn
        Element* element;
        int parent;
        uint64_t id;
    };
    void clear() { list_.clear(), groups_.clear(), hovered_.clear(); }
    // The element and all in it but the overlays: those are added to `hanging`.
    void add(const Hanging& root, const TextStyle& text, Box window, const Moving& moving,
             std::vector<Hanging>& hanging);

    size_t size() const { return list_.size(); }
    const Spot& operator[](int i) const { return list_[static_cast<size_t>(i)]; }
    Spot& operator[](int i) { return list_[static_cast<size_t>(i)]; }

    // The topmost element at this point that takes pointer events, among those before `below`; -1: none.
    int hit(Point at, int below = -1) const;
    // The pointer's path, and whether that may change a look. While it is in a group, what shows with that
    // belongs to it wherever it stands, and is hit before the rest of its layer: the next row may reach below
    // it.
    bool hover(std::vector<int> path);
    const std::vector<int>& hovered() const { return hovered_; }
    int find(uint64_t id) const;
    int find(std::string_view key) const;
    // The element around it that has this group's name, -1: none.
    int group_of(int spot) const;
    // What is around the spot in the tree, itself first. For the pointer, only inside its overlay.
    std::vector<int> path(int spot, bool through_overlays) const;
    bool inside(int spot, int outer) const;

private:
    bool add(Element& element, Spot spot, Point shift, const Moving& moving, std::vector<Hanging>& hanging);
    bool shows(const Spot& spot, Point at) const;
    bool takes(int spot, Point at) const {
        const Spot& here = (*this)[spot];
        return here.solid && here.seen.contains(at) && (here.unseen < 0 || shows(here, at));
    }
    int layer_of(int spot) const;
    std::vector<Spot> list_;
    std::vector<int> hovered_;
    std::vector<uint64_t> hovered_groups_;  // from frame to frame
    std::vector<int> groups_;               // where those stand in this one, the innermost last
};

uint64_t id_of(std::string_view key);

Box intersect(const Box& a, const Box& b);
inline bool empty(const Box& box) { return box.width <= 0 || box.height <= 0; }

}  // namespace zelk::ui
