#pragma once
#include <QColor>
#include <QPainter>
#include <array>
#include <span>
#include <string_view>

// The creature that all characters are: one body, in any fur, with things to wear and to hold. It stands on
// the point 0, 0, looks at us, and is some 190 units tall and 176 wide; y grows downwards.
namespace zelk::art {

struct Hand {
    QPointF at;           // its middle
    bool behind = false;  // the arm comes from behind the body, as when it is raised
    double turn = 0;      // degrees, of the paw
};

// Where everything is at one moment. 0 is at rest.
struct Pose {
    double breath = 0;             // -1 to 1
    double squash = 0;             // above 0 flat and wide, below tall and thin
    double rise = 0;               // of the feet over the ground
    double lean = 0;               // degrees
    QPointF look;                  // each -1 to 1: where the eyes go
    QPointF face;                  // the whole face, in units: the head turns
    double lids = 0;               // 1: closed
    double joy = 0;                // above a half the eyes are arcs
    double brow = 0;               // 1: raised, -1: at work
    double mouth = 0;              // 1: wide open
    std::array<double, 2> ears{};  // degrees, outwards
    double tail = 0;               // degrees
    double bounce = 0;             // of what is loose: tuft, antenna, tassel
    std::array<Hand, 2> hands{Hand{{-60, -50}}, Hand{{60, -50}}};  // ours left first
};

struct Fur {
    QColor colour, iris;
    bool socks = false;  // light paws and tip of the tail
};

// What is worn or held says where it belongs, and draws itself there.
enum class Layer { behind, on_body, over_face, before_hands, over_all };
using Thing = void (*)(QPainter&, Layer, const Pose&, double time);

void draw_figure(QPainter& painter, const Fur& fur, const Pose& pose, std::span<const Thing> things,
                 double time);
// What it wears alone, without what the figure and the things that it holds cover: laid over any fur in the
// same pose, it is as if it were worn. The painter must draw into a picture.
void draw_worn(QPainter& painter, const Pose& pose, std::span<const Thing> held, Thing worn, double time);

// Shared by the figure and its things.
QColor mixed(QColor from, QColor to, double share);
QPen line(QColor colour, double width);
void draw_eye(QPainter& painter, QPointF middle, const Fur& fur, const Pose& pose, double size);
const Fur& current_fur();  // while a thing draws

}  // namespace zelk::art
