#pragma once
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "ui/look.h"
#include "ui/paint/image.h"
#include "ui/text/text.h"

namespace zelk::ui {

struct Path {
    enum Verb : uint8_t { move, line, curve, close };  // a curve takes three points
    std::vector<Verb> verbs;
    std::vector<Point> points;
    Path& move_to(Point p) { return verbs.push_back(move), points.push_back(p), *this; }
    Path& line_to(Point p) { return verbs.push_back(line), points.push_back(p), *this; }
    Path& curve_to(Point a, Point b, Point p) {
        return verbs.push_back(curve), points.insert(points.end(), {a, b, p}), *this;
    }
    Path& closed() { return verbs.push_back(close), *this; }
};

// A path as frames share it. Equal ones are known by their sum: painters keep what a path covers, and don't
// make it anew while only its place or its colour changes. A long one is best kept by whoever draws it often.
class SharedPath {
public:
    SharedPath() = default;
    SharedPath(Path path);  // implicit: Draw{Path().move_to(…), …}
    const Path& path() const { return content_->path; }
    const Box& box() const { return content_->box; }  // of its points
    uint64_t sum() const { return content_->sum; }
    explicit operator bool() const { return content_ != nullptr; }  // has points, all of them finite

private:
    struct Content {
        Path path;
        Box box;
        uint64_t sum;
    };
    std::shared_ptr<const Content> content_;
};

// What a frame paints, in order, as values: two painters read the same list (OpenGL, and Qt's raster
// painter), and equal lists need no painting at all. Places are logical pixels of the window.
class Canvas {
public:
    struct Fill {
        Box box;
        Corners radius;
        Colour colour;
    };
    struct Blend {
        Box box;
        Corners radius;
        Gradient gradient;
    };
    struct Border {
        Box box;
        Corners radius;
        Edges widths;
        Colour colour;
    };  // inside the box
    struct Cast {
        Box box;
        Corners radius;
        Shadow shadow;
    };  // outside the box alone
    struct Draw {
        SharedPath path;
        Colour colour;
        float width = 0;  // of the line; 0: filled
        Point at;         // where the path's own 0, 0 is
        float zoom = 1;   // of the path, not of the line's width
    };
    struct Write {
        ShapedText text;
        Point at;
        Colour colour;
    };  // in its own colours if invisible
    struct Show {
        Image image;
        Box box;
        Corners radius;
        Fit fit = Fit::contain;
    };
    struct Icon {
        std::string path;
        Box box;
        Colour colour;
        float turned = 0;
    };  // degrees
    struct Clip {
        Box box;
        Corners radius;
    };  // until the matching End
    struct Group {
        float opacity = 1;
    };  // painted as one, then faded, until the matching End
    struct End {};
    using Command = std::variant<Fill, Blend, Border, Cast, Draw, Write, Show, Icon, Clip, Group, End>;
    std::vector<Command> commands;

    template <typename T>
    void add(T command) {
        commands.emplace_back(std::move(command));
    }
    void fill(Box box, Colour colour, Corners radius = {}) { add(Fill{box, radius, colour}); }
    void line(Point from, Point to, Colour colour, float width = 1) {
        add(Draw{Path().move_to(from).line_to(to), colour, width});
    }
    void write(ShapedText text, Point at, Colour colour = {}) { add(Write{std::move(text), at, colour}); }
};

}  // namespace zelk::ui
