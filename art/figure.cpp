/*
 * Paints a furry figure with QPainter, out of paths and gradients whose origin is on the ground
 * between the feet. draw_figure paints the whole figure with its things; draw_worn paints only
 * what is worn and cuts away what the body or held things cover, leaving a layer to lay over a
 * figure in the same pose. Both move the painter by move_to and then pass through in_layers, which
 * alone fixes the order from back to front. The fur being drawn is kept per thread, so that a
 * thing can ask for it through current_fur.
 */
#include "art/figure.h"

#include <QImage>
#include <QPainterPath>
#include <QRadialGradient>
#include <algorithm>
#include <cmath>

namespace zelk::art {
namespace {

const QColor kNight(12, 14, 34), kRose(255, 122, 147), kInk(27, 22, 38);

struct Shades {
    QColor base, light, deep, line, belly, inside;
};
Shades shades_of(const Fur& fur) {
    // The same bound of 70 is written out again for the tail, face, eye and trunk. Change them
    // together, or one figure will mix the two treatments.
    const bool dark = fur.colour.lightness() < 70;
    const QColor c = fur.colour;
    // Shade leans to violet and light to cream, as in the open air.
    Shades s;
    s.base = dark ? mixed(c, QColor(150, 170, 220), 0.16) : c;
    s.light = mixed(c, QColor(255, 250, 235), dark ? 0.40 : 0.46);
    // Black fur cannot get darker, so its shade is a bluer tone instead: base becomes (24, 27, 35)
    // and deep (24, 27, 44). Lighter fur is really darkened.
    s.deep = dark ? mixed(c, QColor(74, 84, 138), 0.32) : mixed(c, QColor(28, 18, 66), 0.36);
    s.line = mixed(c, QColor(16, 12, 40), dark ? 0.72 : 0.64);
    s.belly = mixed(c, QColor(255, 252, 246), dark ? 0.84 : 0.80);
    s.inside = mixed(mixed(c, QColor(255, 240, 235), 0.55), QColor(240, 120, 145), 0.5);
    return s;
}

// One for each thread, since several pictures may be drawn at once. It borrows the Fur and does
// not own it.
thread_local const Fur* drawn = nullptr;

// From the top of the head at -168 down to the ground and back up, the left half mirroring the
// right. Fill, clip and outline all use this one path, so they meet exactly.
QPainterPath body_path() {
    QPainterPath path(QPointF(0, -168));
    path.cubicTo(50, -168, 80, -134, 87, -88);
    path.cubicTo(94, -34, 60, 0, 0, 0);
    path.cubicTo(-60, 0, -94, -34, -87, -88);
    path.cubicTo(-80, -134, -50, -168, 0, -168);
    return path;
}

// Paints a soft ellipse: a round gradient of radius 1 is stretched to rx and ry. Up to the share
// `hold` of the radius the colour keeps its full strength, then it fades.
void glow(QPainter& p, QPointF middle, double rx, double ry, QColor colour, double hold = 0) {
    p.save();
    p.translate(middle);
    p.scale(rx, ry);
    QRadialGradient fade(QPointF(0, 0), 1);
    QColor none = colour;
    // The rim has the same colour without opacity, so the glow fades without changing its hue.
    none.setAlpha(0);
    fade.setColorAt(0, colour);
    if (hold > 0) fade.setColorAt(hold, colour);
    fade.setColorAt(1, none);
    p.setPen(Qt::NoPen);
    p.setBrush(fade);
    p.drawEllipse(QPointF(0, 0), 1, 1);
    p.restore();
}

void draw_tail(QPainter& p, const Shades& s, const Fur& fur, const Pose& pose) {
    p.save();
    // The origin moves to the root of the tail, so that the tail swings about it and stays
    // attached.
    p.translate(62, -22);
    p.rotate(pose.tail);
    QPainterPath tail(QPointF(-14, 12));
    tail.cubicTo(30, 20, 62, 2, 62, -34);
    tail.cubicTo(62, -62, 44, -78, 30, -72);
    tail.cubicTo(18, -66, 30, -54, 28, -40);
    tail.cubicTo(26, -24, 6, -20, -14, -20);
    tail.closeSubpath();
    QLinearGradient fill(QPointF(10, 10), QPointF(50, -76));
    fill.setColorAt(0, s.deep);
    fill.setColorAt(1, s.base);
    p.setPen(line(s.line, 4.4));
    p.setBrush(fill);
    p.drawPath(tail);
    // The tip below is a rough shape far larger than the tail; this clip trims it. Only its zigzag
    // lower edge is meant to be seen.
    p.setClipPath(tail);
    const QColor tip = fur.socks ? s.belly : mixed(s.base, s.light, 0.65);
    QPainterPath end(QPointF(10, -46));  // three points of fur
    end.lineTo(24, -50);
    end.lineTo(33, -41);
    end.lineTo(43, -50);
    end.lineTo(53, -40);
    end.lineTo(80, -50);
    end.lineTo(70, -100);
    end.lineTo(0, -100);
    end.closeSubpath();
    p.setPen(Qt::NoPen);
    p.setBrush(tip);
    p.drawPath(end);
    p.setBrush(Qt::NoBrush);
    p.setPen(line(QColor(196, 212, 255, fur.colour.lightness() < 70 ? 92 : 40), 8));
    p.drawPath(tail);
    // The tip and the light have covered the inner half of the outline. It is drawn again without
    // the clip, which would cut off the outer half.
    p.setClipping(false);
    p.setPen(line(s.line, 4.4));
    p.drawPath(tail);
    p.restore();
}

void draw_ear(QPainter& p, const Shades& s, const Pose& pose, int side) {
    p.save();
    // Ears follow the face by about a third of its shift, less than the face itself, which makes
    // the head seem to turn.
    p.translate(side * 49 + pose.face.x() * 0.35, -138);
    // Mirroring before the rotation lets one path serve both sides, and a positive angle turns
    // either ear outwards.
    p.scale(side, 1);
    p.rotate(pose.ears[side < 0 ? 0 : 1]);
    QPainterPath ear(QPointF(-30, 22));
    ear.cubicTo(-24, -14, -6, -48, 14, -52);
    ear.cubicTo(31, -54, 38, -10, 30, 32);
    ear.closeSubpath();
    QLinearGradient fill(QPointF(-20, -40), QPointF(30, 20));
    fill.setColorAt(0, mixed(s.base, s.light, 0.5));
    fill.setColorAt(1, mixed(s.base, s.deep, 0.5));
    p.setPen(line(s.line, 4.4));
    p.setBrush(fill);
    p.drawPath(ear);
    QPainterPath inner(QPointF(-14, 18));
    inner.cubicTo(-9, -8, 2, -33, 13, -36);
    inner.cubicTo(23, -37, 26, -6, 21, 22);
    inner.closeSubpath();
    QLinearGradient rose(QPointF(0, -36), QPointF(6, 20));
    rose.setColorAt(0, s.inside);
    rose.setColorAt(1, mixed(s.inside, s.deep, 0.42));
    p.setPen(Qt::NoPen);
    p.setBrush(rose);
    p.drawPath(inner);
    p.restore();
}

void draw_arm(QPainter& p, const Shades& s, const Fur& fur, const Hand& hand, int side) {
    const QPointF shoulder(side * (hand.behind ? 70 : 72), hand.behind ? -78 : -74);
    const QPointF way = hand.at - shoulder;
    const double length = std::hypot(way.x(), way.y());
    // A unit vector at right angles to the arm. The lower limit of 1 avoids dividing by zero when
    // the hand lies on the shoulder.
    const QPointF across = QPointF(-way.y(), way.x()) / std::max(length, 1.0);
    // The elbow hangs outwards.
    const double bend = side * (hand.behind ? -0.12 : -0.22) * length;
    QPainterPath bone(shoulder);
    // For a right hand 100 units straight below its shoulder, `across` is (-1, 0) and `bend` -22,
    // so the control point lies 22 to the right and the arm itself bulges by 11.
    bone.quadTo((shoulder + hand.at) / 2 + across * bend, hand.at);
    QPainterPathStroker stroker;
    stroker.setWidth(27);
    stroker.setCapStyle(Qt::RoundCap);
    // The bent line becomes a shape 27 wide with round ends, which can be filled and outlined.
    // Simplifying removes edges that would run through its inside.
    const QPainterPath arm = stroker.createStroke(bone).simplified();
    QLinearGradient fill(shoulder, hand.at);
    fill.setColorAt(0, hand.behind ? s.deep : s.base);
    fill.setColorAt(1, mixed(s.base, s.light, 0.28));
    p.setPen(line(s.line, 4.2));
    p.setBrush(fill);
    p.drawPath(arm);
    p.save();
    p.setClipPath(arm);
    // The clip keeps this patch within the arm, where it hides the inner half of the outline at
    // the shoulder. An arm behind the body needs none, as the trunk is painted over it.
    if (!hand.behind) glow(p, shoulder, 20, 22, s.base, 0.5);  // it grows out of the body
    if (fur.socks) {
        p.setPen(Qt::NoPen);
        p.setBrush(s.belly);
        p.drawEllipse(hand.at, 17, 17);
    }
    p.restore();
    // Fingers.
    p.save();
    p.translate(hand.at);
    // Turns the y axis along the arm: a hand hanging straight down has an angle of 90, less 90 is
    // 0, and the finger lines point down. The hand's own turn is added to that.
    p.rotate(std::atan2(way.y(), way.x()) * 180 / M_PI - 90 + hand.turn);
    p.setPen(line(mixed(s.line, s.base, 0.15), 2.6));
    for (int at : {-4, 4}) p.drawLine(QPointF(at, 7), QPointF(at, 12));
    p.restore();
}

void draw_foot(QPainter& p, const Shades& s, const Fur& fur, int side) {
    p.save();
    // The centre is 5 above the ground and the foot reaches 12.5 down, so its front edge lies 7.5
    // below y = 0.
    p.translate(side * 33, -5);
    QLinearGradient fill(QPointF(0, -12), QPointF(0, 12));
    const QColor top = fur.socks ? s.belly : mixed(s.base, s.light, 0.2);
    fill.setColorAt(0, top);
    fill.setColorAt(1, mixed(top, s.deep, 0.45));
    p.setPen(line(s.line, 4.2));
    p.setBrush(fill);
    p.drawEllipse(QPointF(0, 0), 25, 12.5);
    p.setPen(line(mixed(s.line, s.base, 0.15), 2.6));
    for (int at : {-7, 7}) p.drawLine(QPointF(at, 4), QPointF(at, 9));
    p.restore();
}

void draw_face(QPainter& p, const Shades& s, const Fur& fur, const Pose& pose) {
    const bool dark = fur.colour.lightness() < 70;
    p.save();
    p.translate(pose.face);
    for (int side : {-1, 1}) {
        QColor blush = kRose;
        blush.setAlphaF(dark ? 0.5 : 0.62);
        glow(p, QPointF(side * 50, -70), 15, 10, blush, 0.2);
        const QPointF eye(side * 32, -94);
        // A joyful eye is a single arc in place of the whole eye, so look and lids have no effect
        // then.
        if (pose.joy > 0.5) {
            QPainterPath arc(eye + QPointF(-14, 6));
            arc.quadTo(eye + QPointF(0, -17), eye + QPointF(14, 6));
            p.setBrush(Qt::NoBrush);
            p.setPen(line(dark ? QColor(244, 246, 255) : kInk, 6.4));
            p.drawPath(arc);
        } else {
            draw_eye(p, eye, fur, pose, 1);
        }
        if (std::abs(pose.brow) > 0.05) {
            // At most one of the two is above zero. Raising lifts the whole brow; frowning mostly
            // lowers its inner end: at -1 that end is at -23 and the outer one at -27.2, measured
            // from the eye.
            const double up = pose.brow > 0 ? 7 * pose.brow : 0, frown = pose.brow < 0 ? -4 * pose.brow : 0;
            QPainterPath brow(eye + QPointF(side * 10, -26 - up - frown * 0.3));
            brow.quadTo(eye + QPointF(0, -31 - up + frown * 0.4), eye + QPointF(side * -9, -27 - up + frown));
            p.setBrush(Qt::NoBrush);
            p.setPen(line(dark ? mixed(s.light, Qt::white, 0.2) : s.line, 4));
            p.drawPath(brow);
        }
    }
    // Muzzle, nose, mouth.
    QColor muzzle = s.belly;
    muzzle.setAlphaF(0.85);
    glow(p, QPointF(0, -69), 25, 17, muzzle, 0.45);
    QPainterPath nose(QPointF(-7.5, -79));
    nose.quadTo(0, -83.5, 7.5, -79);
    nose.quadTo(5.5, -70.5, 0, -70.5);
    nose.quadTo(-5.5, -70.5, -7.5, -79);
    p.setPen(Qt::NoPen);
    p.setBrush(QColor(58, 30, 50));
    p.drawPath(nose);
    p.setBrush(QColor(255, 255, 255, 150));
    p.drawEllipse(QPointF(-2, -79), 2.3, 1.3);
    if (pose.mouth > 0.08) {
        const double open = pose.mouth;
        // Opening widens the mouth as well as deepening it: at 0.5 the corners are at 11.2 to each
        // side and the lowest point is at -51.5, at 1 they are at 14 and -39.
        QPainterPath mouth(QPointF(-14 * (0.6 + 0.4 * open), -65.5));
        mouth.quadTo(0, -62, 14 * (0.6 + 0.4 * open), -65.5);
        mouth.quadTo(11, -65 + 25 * open, 0, -64 + 25 * open);
        mouth.quadTo(-11, -65 + 25 * open, -14 * (0.6 + 0.4 * open), -65.5);
        p.setPen(line(QColor(58, 24, 42), 3.2));
        p.setBrush(QColor(120, 32, 54));
        p.drawPath(mouth);
        p.save();
        // The tongue is an ellipse that may reach past the lips; the clip keeps it inside the
        // mouth.
        p.setClipPath(mouth);
        p.setPen(Qt::NoPen);
        p.setBrush(QColor(246, 116, 132));
        p.drawEllipse(QPointF(0, -60 + 23 * open), 9, 8 * open);
        p.restore();
    } else {
        QPainterPath mouth(QPointF(-12, -66));
        mouth.quadTo(-6.5, -58, 0, -65);
        mouth.quadTo(6.5, -58, 12, -66);
        p.setBrush(Qt::NoBrush);
        p.setPen(line(QColor(58, 30, 50), 3.5));
        p.drawPath(mouth);
    }
    p.restore();
}

}  // namespace

QColor mixed(QColor from, QColor to, double share) {
    // A share of 0 gives `from` and 1 gives `to`, alpha included. Shares outside that range could
    // push a component out of 0 to 255.
    auto mix = [&](int a, int b) { return int(std::lround(a + (b - a) * share)); };
    return {mix(from.red(), to.red()), mix(from.green(), to.green()), mix(from.blue(), to.blue()),
            mix(from.alpha(), to.alpha())};
}

QPen line(QColor colour, double width) { return {colour, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin}; }

// To be called only while draw_figure or draw_worn is running on the same thread. Before the first
// of them the pointer is null, and afterwards the Fur may no longer exist.
const Fur& current_fur() { return *drawn; }

void draw_eye(QPainter& p, QPointF middle, const Fur& fur, const Pose& pose, double size) {
    const Shades s = shades_of(fur);
    p.save();
    p.translate(middle);
    p.scale(size, size);
    QPainterPath white;
    white.addEllipse(QPointF(0, 0), 16.5, 20);
    // Lids at 0 are open and at 1 shut; values beyond either end count as that end.
    const double open = std::clamp(1 - pose.lids, 0.0, 1.0);
    // An eye nearly shut would leave only a sliver between the lines, so one curve stands for it.
    // This way out needs its own restore to match the save above.
    if (open < 0.12) {
        QPainterPath closed(QPointF(-15, 2));
        closed.quadTo(0, 11, 15, 2);
        p.setBrush(Qt::NoBrush);
        p.setPen(line(fur.colour.lightness() < 70 ? mixed(s.light, Qt::white, 0.35) : s.line, 4.6));
        p.drawPath(closed);
        p.restore();
        return;
    }
    p.setPen(Qt::NoPen);
    p.setBrush(QColor(255, 255, 255));
    p.drawPath(white);
    p.save();
    p.setClipPath(white);
    // Looking fully aside moves the iris 5.5 units, and at rest it sits 1.5 below the middle. The
    // clip to the white lets it slide under the rim.
    const QPointF to(pose.look.x() * 5.5, pose.look.y() * 5 + 1.5);
    QRadialGradient iris(to + QPointF(0, 7), 17);
    iris.setColorAt(0, mixed(fur.iris, Qt::white, 0.35));
    iris.setColorAt(0.5, fur.iris);
    iris.setColorAt(1, mixed(fur.iris, kNight, 0.78));
    p.setBrush(iris);
    p.drawEllipse(to, 12.6, 15.4);
    p.setBrush(kNight);
    p.drawEllipse(to + QPointF(0, -0.5), 7.6, 10);
    p.setBrush(QColor(255, 255, 255, 245));
    p.drawEllipse(to + QPointF(-4.4, -6.4), 4.6, 5);
    p.setBrush(QColor(255, 255, 255, 190));
    p.drawEllipse(to + QPointF(4.6, 6.8), 2.2, 2.2);
    // The lid throws a shadow, and comes down over all.
    QLinearGradient shadow(QPointF(0, -20), QPointF(0, -7));
    shadow.setColorAt(0, QColor(40, 36, 80, 110));
    shadow.setColorAt(1, QColor(40, 36, 80, 0));
    p.setBrush(shadow);
    p.drawRect(QRectF(-20, -21, 40, 16));
    p.restore();
    // Fully open, the lid is at -21, just above the white, whose top is at -20. Half open it is at
    // -2, and just before the closed curve takes over at about 12.
    const double edge = -21 + 38 * (1 - open);  // of the lid
    // `lid` is only the curved edge, for its line; `below` is everything under that same curve,
    // down past the eye. Their points must stay equal, or the line leaves the skin's edge.
    QPainterPath below(QPointF(-30, 30)), lid(QPointF(-30, edge - 4));
    lid.quadTo(0, edge + 7, 30, edge - 4);
    below.lineTo(-30, edge - 4);
    below.quadTo(0, edge + 7, 30, edge - 4);
    below.lineTo(30, 30);
    below.closeSubpath();
    p.save();
    // With the lid partly down, the outline of the white is kept only beneath it, so that it does
    // not show through the skin.
    if (open < 1) p.setClipPath(below, Qt::IntersectClip);
    p.setBrush(Qt::NoBrush);
    p.setPen(line(s.line, 2.6));
    p.drawPath(white);
    p.restore();
    const QColor dark = mixed(s.line, kNight, 0.4);
    if (open < 1) {
        QPainterPath over;
        over.addRect(QRectF(-30, -32, 60, 64));
        p.save();
        p.setClipPath(white, Qt::IntersectClip);
        p.setPen(Qt::NoPen);
        p.setBrush(mixed(s.base, s.light, 0.3));
        // What remains of the rectangle lies above the lid, and the clip to the white trims it to
        // the eye. It is painted in fur colours, as skin over the iris.
        p.drawPath(over.subtracted(below));
        p.setBrush(Qt::NoBrush);
        p.setPen(line(dark, 5));
        p.drawPath(lid);
        p.restore();
    } else {
        QPainterPath lash(QPointF(-16, -6));
        lash.cubicTo(-13, -24, 13, -24, 16, -6);
        p.setBrush(Qt::NoBrush);
        p.setPen(line(dark, 4.2));
        p.drawPath(lash);
    }
    p.restore();
}

namespace {

void draw_trunk(QPainter& p, const Shades& s, const Fur& fur, const Pose& pose) {
    const QPainterPath body = body_path();
    // The focus lies up and to the left of the middle, so the light seems to fall from there and
    // the lower right sinks into shade.
    QRadialGradient round(QPointF(-28, -128), 168, QPointF(-34, -138));
    round.setColorAt(0, s.light);
    round.setColorAt(0.34, mixed(s.light, s.base, 0.72));
    round.setColorAt(0.62, s.base);
    round.setColorAt(1, s.deep);
    p.setPen(Qt::NoPen);
    p.setBrush(round);
    p.drawPath(body);
    p.save();
    p.setClipPath(body);
    // Light from the ground, along the lower right edge.
    for (int i = 0; i < 7; ++i) {
        QColor rim = mixed(s.light, QColor(160, 190, 255), 0.4);
        rim.setAlpha(15);
        p.setBrush(Qt::NoBrush);
        p.setPen(line(rim, 6 + 4 * i));
        QPainterPath edge(QPointF(90, -92));
        edge.cubicTo(94, -36, 62, -1, 8, 0);
        p.drawPath(edge);
    }
    QRadialGradient belly(QPointF(-6, -48), 62);
    belly.setColorAt(0, mixed(s.belly, Qt::white, 0.5));
    belly.setColorAt(0.7, s.belly);
    belly.setColorAt(1, mixed(s.belly, s.base, 0.25));
    p.setPen(Qt::NoPen);
    p.setBrush(belly);
    QPainterPath patch(QPointF(-46, -26));  // with tufts at its top
    patch.cubicTo(-50, -46, -36, -57, -22, -57);
    patch.lineTo(-15, -52);
    patch.lineTo(-8, -59);
    patch.lineTo(0, -53);
    patch.lineTo(8, -59);
    patch.lineTo(15, -52);
    patch.lineTo(22, -57);
    patch.cubicTo(36, -57, 50, -46, 46, -26);
    patch.cubicTo(42, -2, 20, 6, 0, 6);
    patch.cubicTo(-20, 6, -42, -2, -46, -26);
    p.drawPath(patch);
    glow(p, QPointF(0, 2), 84, 18, QColor(20, 12, 50, 80));
    p.restore();
    // A thin light inside the outline, so that dark fur stands out from the dark.
    const bool dark = fur.colour.lightness() < 70;
    p.save();
    p.setClipPath(body);
    p.setBrush(Qt::NoBrush);
    // The clip leaves the inner 4.3 units of this line. The outline then covers 2.4 of them, so a
    // light band of about 1.9 remains.
    p.setPen(line(QColor(196, 212, 255, dark ? 92 : 46), 8.6));
    p.drawPath(body);
    p.restore();
    p.setBrush(Qt::NoBrush);
    p.setPen(line(s.line, 4.8));
    p.drawPath(body);

    // Tuft.
    p.save();
    p.translate(pose.face.x() * 0.5, -164);
    p.rotate(pose.bounce * 8);
    // The path is left open at the bottom: the fill closes by itself, but no line is drawn there,
    // and the tuft grows out of the head.
    QPainterPath tuft(QPointF(-13, 5));
    tuft.cubicTo(-19, -12, -8, -17, -3, -6);
    tuft.cubicTo(-1, -25, 15, -21, 8, -5);
    tuft.cubicTo(17, -11, 20, -3, 14, 5);
    QLinearGradient strands(QPointF(0, -18), QPointF(0, 8));
    strands.setColorAt(0, mixed(s.base, s.light, 0.5));
    strands.setColorAt(1, mixed(s.light, s.base, 0.62));
    p.setPen(line(s.line, 4.4));
    p.setBrush(strands);
    p.drawPath(tuft);
    p.restore();

    // A wet shine.
    QPainterPath shine(QPointF(-65, -112));
    shine.cubicTo(-59, -132, -46, -146, -29, -151);
    p.setBrush(Qt::NoBrush);
    p.setPen(line(QColor(255, 255, 255, 105), 7));
    p.drawPath(shine);
    // With the round cap of this pen a point becomes a dot 7 units wide, which ends the shine.
    p.drawPoint(QPointF(-70, -97));
}

// Called once with `behind` true and once with false, so each hand is painted exactly once, either
// under the trunk or over the face. Index 0 belongs to side -1.
void draw_arms(QPainter& p, const Shades& s, const Fur& fur, const Pose& pose, bool behind) {
    for (int side : {-1, 1})
        if (const Hand& hand = pose.hands[side < 0 ? 0 : 1]; hand.behind == behind)
            draw_arm(p, s, fur, hand, side);
}

// A point is scaled first, then leaned, then lifted. Scaling and leaning act about the origin, so
// the feet stay on the ground.
void move_to(QPainter& p, const Pose& pose) {
    p.translate(0, -pose.rise);
    p.rotate(pose.lean);
    // Squashing widens as it flattens, so the body seems to keep its bulk: 0.1 gives 0.9 of the
    // height and 1.075 of the width.
    const double tall = 1 + 0.016 * pose.breath - pose.squash,
                 wide = 1 - 0.010 * pose.breath + pose.squash * 0.75;
    p.scale(wide, tall);
}

// From the back to the front: `body` gets what draws a part of the figure, `things` the place between two of
// them.
template <typename Body, typename Things>
void in_layers(const Fur& fur, const Pose& pose, Body body, Things things) {
    const Shades s = shades_of(fur);
    body([&](QPainter& p) { draw_tail(p, s, fur, pose); });
    things(Layer::behind);
    // Ears come before the trunk, which hides their lower ends. Arms behind come first of all, so
    // that only what sticks out past the body is seen.
    body([&](QPainter& p) {
        draw_arms(p, s, fur, pose, true);
        for (int side : {-1, 1}) draw_ear(p, s, pose, side);
        draw_trunk(p, s, fur, pose);
        for (int side : {-1, 1}) draw_foot(p, s, fur, side);
    });
    things(Layer::on_body);
    body([&](QPainter& p) { draw_face(p, s, fur, pose); });
    // No body part lies between these two, yet they stay apart: everything at the first is painted
    // before anything at the second, whatever the order of the things.
    things(Layer::over_face);
    things(Layer::before_hands);
    body([&](QPainter& p) { draw_arms(p, s, fur, pose, false); });
    things(Layer::over_all);
}

// Each thing is called for every layer and has to check which one it is given. Saving around the
// call keeps its pens, clips and turns from reaching the next.
void put_on(QPainter& p, Thing thing, Layer layer, const Pose& pose, double time) {
    p.save();
    thing(p, layer, pose, time);
    p.restore();
}

}  // namespace

void draw_figure(QPainter& p, const Fur& fur, const Pose& pose, std::span<const Thing> things, double time) {
    drawn = &fur;
    // The higher it is, the smaller and fainter its shadow.
    const double near = 1 / (1 + pose.rise / 45);
    // Painted before move_to, so the shadow stays on the ground while the figure rises. At a rise
    // of 45 `near` is 0.5: the shadow has 0.85 of its width and half its opacity.
    glow(p, QPointF(0, 1), 96 * (0.7 + 0.3 * near) * (1 + pose.squash * 0.4), 13,
         QColor(10, 12, 32, int(96 * near)), 0.35);
    p.save();
    move_to(p, pose);
    in_layers(
        fur, pose, [&](auto draw) { draw(p); },
        [&](Layer layer) {
            for (Thing thing : things) put_on(p, thing, layer, pose, time);
        });
    p.restore();
}

void draw_worn(QPainter& p, const Pose& pose, std::span<const Thing> held, Thing worn, double time) {
    // The colours of this fur never show, since the body only rubs out and just its opacity
    // counts. Worn things that ask current_fur get this grey.
    static const Fur any{QColor(128, 128, 128), QColor(0, 0, 0)};
    drawn = &any;
    p.save();
    move_to(p, pose);
    // Holds the caller's scale as well as the pose, so the covers painted below match the picture
    // pixel for pixel.
    const QTransform place = p.transform();
    // Paints something on an empty picture of the same size, then uses its opacity as an eraser:
    // full opacity clears what is there, half leaves half. Painting aside first lets overlapping
    // strokes act as one finished shape.
    auto rub_out = [&](auto draw) {
        QImage cover(p.device()->width(), p.device()->height(), QImage::Format_ARGB32_Premultiplied);
        cover.fill(Qt::transparent);
        QPainter on_cover(&cover);
        on_cover.setRenderHints(p.renderHints());
        on_cover.setTransform(place);
        draw(on_cover);
        on_cover.end();
        p.save();
        // The cover is already in device pixels; with the transform left on, it would be moved and
        // scaled twice.
        p.resetTransform();
        p.setCompositionMode(QPainter::CompositionMode_DestinationOut);
        p.drawImage(0, 0, cover);
        p.restore();
    };
    // Body parts painted after a worn layer cut into it, while those before it find nothing to
    // cut. Something at Layer::on_body thus loses what the face and the front arms cover, but not
    // what lies over the trunk.
    in_layers(any, pose, rub_out, [&](Layer layer) {
        put_on(p, worn, layer, pose, time);
        // Held things rub out after the worn one on the same layer, so they count as lying in
        // front of it.
        for (Thing thing : held) rub_out([&](QPainter& q) { put_on(q, thing, layer, pose, time); });
    });
    p.restore();
}

}  // namespace zelk::art
