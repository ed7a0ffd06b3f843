#pragma once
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
        Path path;
        Colour colour;
        float width = 0;
    };  // width 0: filled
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
