/*
 * Paints clothes, hats and eyewear from Qt paths, in coordinates where y grows downwards, so hats
 * lie at large negative y. Each function first checks the layer and leaves the painter untouched
 * when it has nothing to paint there. Pieces are then painted from back to front, so that later
 * ones hide the loose ends of earlier ones. Many functions shift or turn the painter and don't
 * undo it, so the caller has to save and restore it around a call. Time enters through functions
 * that repeat after 1, so it can run from 0 to 1 and start over without a jump.
 */
#include <QLinearGradient>
#include <QPainterPath>
#include <QRadialGradient>
#include <cmath>

#include "art/strokes.h"
#include "art/things.h"

// What people dress their companions in. All of it fits every fur, and goes along with each movement.
namespace zelk::art {
namespace {

// Serves both the sines over time and the points spread round a circle. It's in radians, whereas
// QPainter::rotate takes degrees.
constexpr double kRound = 2 * M_PI;

// Hats sit on the head and follow it.
void to_head(QPainter& p, const Pose& pose, double turn = 0) {
    // The hat takes only part of the face's shift: a face moved by (10, 10) moves it by (7, 4).
    p.translate(pose.face.x() * 0.7, pose.face.y() * 0.4);
    // Moving to (0, -150), turning and moving back makes that point the pivot, so the hat tilts on
    // the head. Without it the turn would go round the origin and swing the hat far sideways. With
    // turn 3 and bounce 1 the tilt is 5 degrees.
    p.translate(0, -150);
    p.rotate(turn + pose.bounce * 2);
    p.translate(0, 150);
}

}  // namespace

void scarf(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::on_body) return;
    // In degrees. At time 0.25 and bounce 0 it's 5, which turns the hanging end to -11.
    const double swing = 5 * std::sin(time * kRound) + 9 * pose.bounce;
    const auto wool = down(-60, -20, QColor(244, 96, 88), QColor(196, 44, 62));
    // The end that hangs, with its fringe.
    p.save();
    // From here the origin is the point the end hangs from, so the rotation swings it there. The
    // band is painted after the restore and doesn't swing.
    p.translate(34, -38);
    p.rotate(-6 - swing);
    // Four threads, at x -9, -3, 3 and 9. They start at y 30, just above the cloth's lower edge at
    // 31, so the cloth painted next covers their upper ends.
    for (int x = -9; x <= 9; x += 6) {
        QPainterPath thread(QPointF(x, 30));
        thread.lineTo(x, 39);
        stroke(p, thread, kEdge, 5.4);
        stroke(p, thread, QColor(255, 226, 214), 2.6);
    }
    QPainterPath end(QPointF(-12, -4));
    end.lineTo(12, -4);
    end.lineTo(13, 31);
    end.lineTo(-13, 31);
    end.closeSubpath();
    plate(p, end, wool, kEdge);
    QPainterPath stripe(QPointF(-10.5, 20));
    stripe.lineTo(10.5, 20);
    stroke(p, stripe, QColor(255, 226, 214), 5);
    p.restore();
    // Painted after the hanging end, so that it covers the top of it and the end seems to come out
    // from under the wrap.
    QPainterPath band(QPointF(-84, -62));
    band.quadTo(0, -34, 84, -62);
    band.cubicTo(92, -52, 90, -42, 82, -38);
    band.quadTo(0, -8, -82, -38);
    band.cubicTo(-90, -42, -92, -52, -84, -62);
    plate(p, band, wool, kEdge, 4.4);
    QPainterPath fold(QPointF(-70, -47));
    fold.quadTo(0, -21, 70, -47);
    stroke(p, fold, QColor(150, 26, 48, 130), 3);
    QPainterPath shine(QPointF(-66, -53));
    shine.quadTo(-40, -43, -14, -40);
    stroke(p, shine, QColor(255, 255, 255, 110), 3.4);
}

void bowtie(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::on_body) return;
    // The tie follows a fifth of the face's sideways shift. Moving the origin to its middle first
    // lets it tilt round the knot.
    p.translate(pose.face.x() * 0.2, -45);
    p.rotate(pose.bounce * 4);
    // One wing is described and side mirrors it, by changing the sign of x. The y values stay as
    // they are, so light and shade match on both wings.
    for (int side : {-1, 1}) {
        QPainterPath wing(QPointF(side * 4, 0));
        wing.cubicTo(side * 16, -20, side * 36, -20, side * 38, -13);
        wing.cubicTo(side * 41, -4, side * 41, 4, side * 38, 13);
        wing.cubicTo(side * 36, 20, side * 16, 20, side * 4, 0);
        plate(p, wing, down(-18, 18, QColor(255, 104, 112), QColor(198, 38, 70)), kEdge, 4.2);
        QPainterPath fold(QPointF(side * 12, -1));
        fold.quadTo(side * 21, -3, side * 29, -8);
        stroke(p, fold, QColor(122, 16, 46, 150), 2.8);
        dot(p, QPointF(side * 27, -12), 5, 2.4, QColor(255, 255, 255, 120));
    }
    // Last, because it spans x -9 to 9 and so hides the inner tips of the wings at -4 and 4.
    QPainterPath knot;
    knot.addRoundedRect(QRectF(-9, -10, 18, 20), 7, 7);
    plate(p, knot, down(-10, 10, QColor(255, 128, 130), QColor(206, 44, 74)), kEdge, 4);
}

void medal(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::on_body) return;
    QPainterPath ribbon(QPointF(-46, -66));
    ribbon.lineTo(-31, -68);
    ribbon.lineTo(0, -41);
    ribbon.lineTo(31, -68);
    ribbon.lineTo(46, -66);
    ribbon.lineTo(8, -28);
    ribbon.lineTo(-8, -28);
    ribbon.closeSubpath();
    plate(p, ribbon, down(-68, -28, QColor(84, 142, 244), QColor(44, 82, 196)), kEdge, 4);
    // The ribbon is already painted and stays still. The disc and what lies on it now turn round
    // the disc's own centre.
    p.translate(0, -23);
    p.rotate(7 * pose.bounce + 3 * std::sin(time * kRound));
    QPainterPath disc, inner;
    disc.addEllipse(QPointF(0, 0), 17, 17);
    inner.addEllipse(QPointF(0, 0), 11.4, 11.4);
    plate(p, disc, down(-17, 17, QColor(255, 226, 118), QColor(226, 146, 32)), kEdge, 4.2);
    plate(p, inner, QColor(250, 190, 62), QColor(170, 96, 16), 2);
    QPainterPath star;
    // Ten corners, 36 degrees apart, alternate between radius 7.8 and 3.4 and give five points.
    // Starting at minus a quarter turn puts the first at (0, -7.8), straight up. It must be a
    // moveTo, or a line would run in from the origin. Filling closes the path by itself, which is
    // enough without a pen.
    for (int i = 0; i < 10; ++i) {
        const double far = i % 2 ? 3.4 : 7.8, angle = i * kRound / 10 - M_PI / 2;
        const QPointF at(far * std::cos(angle), far * std::sin(angle));
        i ? star.lineTo(at) : star.moveTo(at);
    }
    p.setPen(Qt::NoPen);
    p.setBrush(QColor(255, 250, 226));
    p.drawPath(star);
    // The third argument climbs from -1 to just under 2 and then starts again. At time 0 it's 0.3
    // * 3 - 1 = -0.1, and the restart falls at time 0.7.
    glint(p, disc, std::fmod(time + 0.3, 1.0) * 3 - 1, 0.6);
}

void cape(QPainter& p, Layer layer, const Pose& pose, double time) {
    const QColor red(212, 44, 68), dark(138, 20, 52);
    // The cape needs two calls: one for the cloth at the back and one, on the body's layer, for
    // the collar and clasp.
    if (layer == Layer::behind) {
        // Subtracted from x on both sides, so the whole cloth blows one way instead of widening.
        // At time 0.25 and bounce 0.5 it's 10: the lower corners go from -108 and 108 to -118 and
        // 98. The shoulder points have no wind in them and stay fixed, as does the middle of the
        // hem.
        const double wind = 5 * std::sin(time * kRound) + 10 * pose.bounce;
        QPainterPath cloth(QPointF(-62, -78));
        cloth.cubicTo(-98, -60, -116 - wind, -24, -108 - wind, 2);
        cloth.quadTo(-84, -7, -62 - wind * 0.4, 4);
        cloth.quadTo(-32, -6, 0, 4);
        cloth.quadTo(32, -6, 62 - wind * 0.4, 4);
        cloth.quadTo(84, -7, 108 - wind, 2);
        cloth.cubicTo(116 - wind, -24, 98, -60, 62, -78);
        cloth.closeSubpath();
        plate(p, cloth, down(-78, 4, red, dark), kEdge, 4.6);
        // The folds start at a fixed point and take 0.6 of the wind halfway down and all of it at
        // the foot, so they bend along with the cloth.
        for (int side : {-1, 1}) {
            QPainterPath fold(QPointF(side * 84, -52));
            fold.quadTo(side * 97 - wind * 0.6, -26, side * 93 - wind, -4);
            stroke(p, fold, QColor(90, 8, 36, 140), 3.4);
        }
        return;
    }
    if (layer != Layer::on_body) return;
    QPainterPath collar(QPointF(-82, -66));
    collar.quadTo(0, -38, 82, -66);
    collar.lineTo(84, -53);
    collar.quadTo(0, -23, -84, -53);
    collar.closeSubpath();
    plate(p, collar, down(-66, -30, QColor(236, 74, 90), red), kEdge, 4.2);
    QPainterPath clasp;
    clasp.addEllipse(QPointF(0, -38), 11, 11);
    plate(p, clasp, down(-49, -27, QColor(255, 226, 118), QColor(226, 146, 32)), kEdge, 4);
    dot(p, QPointF(-3, -42), 3.2, 2.2, QColor(255, 255, 255, 190));
}

void shoes(QPainter& p, Layer layer, const Pose&, double) {
    if (layer != Layer::on_body) return;
    // Both shoes share one drawing with the toe towards positive x. Scaling x by side flips it for
    // the left one, so the toes point outwards: x 31 lands at 65 on the right and at -65 on the
    // left. Save and restore keep the first shoe's shift and flip out of the second.
    for (int side : {-1, 1}) {
        p.save();
        p.translate(side * 34, -6);
        p.scale(side, 1);
        QPainterPath shoe(QPointF(-26, 9));
        shoe.cubicTo(-31, -8, -18, -19, 0, -18);
        shoe.cubicTo(18, -18, 34, -10, 31, 9);
        shoe.closeSubpath();
        plate(p, shoe, down(-18, 8, QColor(255, 122, 92), QColor(222, 62, 66)), kEdge, 4.4);
        QPainterPath toe(QPointF(9, 7));
        toe.quadTo(9, -8, 24, -10);
        toe.quadTo(33, -4, 30, 7);
        toe.closeSubpath();
        plate(p, toe, QColor(255, 250, 242), kEdge, 2.8);
        for (int at : {-8, 0}) {
            QPainterPath lace(QPointF(at - 4, -11));
            lace.lineTo(at + 5, -6);
            stroke(p, lace, QColor(255, 255, 255), 3.2);
        }
        // Reaches from y 4 to 13 and so covers the lower edges of shoe and toe cap, at 9 and 7.
        QPainterPath sole;
        sole.addRoundedRect(QRectF(-29, 4, 62, 9), 4.5, 4.5);
        plate(p, sole, down(4, 13, QColor(255, 255, 255), QColor(206, 212, 228)), kEdge, 3.8);
        p.restore();
    }
}

void boots(QPainter& p, Layer layer, const Pose&, double) {
    if (layer != Layer::on_body) return;
    // Mirrored in the same way as the shoes. Pose and time play no part, so the boots stay planted
    // while other things sway.
    for (int side : {-1, 1}) {
        p.save();
        p.translate(side * 34, -5);
        p.scale(side, 1);
        QPainterPath boot(QPointF(-22, 10));
        boot.cubicTo(-25, -8, -23, -22, -21, -31);
        boot.quadTo(0, -38, 19, -31);
        boot.cubicTo(19, -22, 20, -17, 23, -14);
        boot.cubicTo(35, -10, 36, 0, 33, 10);
        boot.closeSubpath();
        plate(p, boot, down(-34, 10, QColor(255, 216, 74), QColor(238, 158, 26)), kEdge, 4.4);
        QPainterPath cuff(QPointF(-21.5, -25));
        cuff.quadTo(0, -31, 19.5, -25);
        stroke(p, cuff, QColor(186, 106, 8, 170), 3.2);
        QPainterPath shine(QPointF(-13, -17));
        shine.quadTo(-15, -6, -12, 2);
        stroke(p, shine, QColor(255, 255, 255, 190), 4.4);
        // Starts at y 5, above the boot's lower edge at 10, and hides that edge.
        QPainterPath sole;
        sole.addRoundedRect(QRectF(-25, 5, 60, 8), 4, 4);
        plate(p, sole, QColor(196, 110, 16), kEdge, 3.6);
        p.restore();
    }
}

void shades(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    // A little more than the face's own sideways shift, 21 for 20, which makes the glasses seem to
    // stand in front of it.
    p.translate(pose.face.x() * 1.05, pose.face.y());
    QPainterPath bar(QPointF(-82, -106));
    bar.quadTo(0, -113, 82, -106);
    stroke(p, bar, kEdge, 7);
    for (int side : {-1, 1}) {
        QPainterPath glass(QPointF(side * 4, -110));
        glass.lineTo(side * 62, -110);
        glass.cubicTo(side * 64, -88, side * 52, -72, side * 34, -72);
        glass.cubicTo(side * 14, -72, side * 5, -88, side * 4, -110);
        plate(p, glass, down(-110, -72, QColor(52, 56, 82), QColor(16, 16, 30)), kEdge, 5);
        // The right glass runs 0.1 ahead of the left, with offsets 0.25 and 0.15, so the two don't
        // gleam at the same moment. The value goes from -0.8 to just under 1.8.
        glint(p, glass, std::fmod(time + 0.2 + side * 0.05, 1.0) * 2.6 - 0.8, 0.55);
        // Offset from each glass's middle without mirroring, -51 to -35 and 15 to 31, so the light
        // comes from the same side on both.
        QPainterPath shine(QPointF(side * 33 - 18, -101));
        shine.lineTo(side * 33 - 2, -101);
        stroke(p, shine, QColor(255, 255, 255, 150), 3.4);
    }
}

void monocle(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 1.05, pose.face.y());
    QPainterPath chain(QPointF(55, -82));
    // Bounce moves just the first control point. Both ends stay in place while the chain sags, and
    // the rim painted later covers its upper end.
    chain.cubicTo(72, -62 + 4 * pose.bounce, 78, -52, 68, -36);
    stroke(p, chain, kEdge, 5);
    stroke(p, chain, QColor(250, 206, 96), 2.4);
    QPainterPath glass;
    glass.addEllipse(QPointF(32, -94), 25, 26);
    p.setPen(Qt::NoPen);
    // Alpha 46 of 255 leaves the eye visible through the glass.
    p.setBrush(QColor(190, 226, 255, 46));
    p.drawPath(glass);
    glint(p, glass, std::fmod(time + 0.5, 1.0) * 3 - 1, 0.5);
    // Two strokes along one path: the gold one, 5 wide, leaves 2.5 of the edge colour showing on
    // either side. They follow the glint so that the rim lies over it.
    stroke(p, glass, kEdge, 10);
    stroke(p, glass, QColor(250, 200, 84), 5);
    QPainterPath shine(QPointF(14, -104));
    shine.quadTo(19, -114, 29, -117);
    stroke(p, shine, QColor(255, 255, 255, 220), 2.6);
}

void beanie(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    to_head(p, pose);
    QPainterPath dome(QPointF(-63, -140));
    dome.cubicTo(-62, -198, 62, -198, 63, -140);
    dome.closeSubpath();
    plate(p, dome, down(-186, -138, QColor(96, 198, 186), QColor(34, 134, 140)), kEdge, 4.4);
    // The clip keeps the ribs inside the dome. It has to be undone before the brim, which reaches
    // beyond the dome and would be cut off.
    p.save();
    p.setClipPath(dome);
    for (int x = -48; x <= 48; x += 16) {
        // Scaling x differently at each height fans the ribs out: the one for -48 starts at -16.8
        // near the top and ends at -52.8.
        QPainterPath rib(QPointF(x * 0.35, -190));
        rib.quadTo(x * 0.95, -170, x * 1.1, -138);
        stroke(p, rib, QColor(14, 84, 94, 110), 3);
    }
    p.restore();
    QPainterPath brim;
    brim.addRoundedRect(QRectF(-70, -150, 140, 24), 12, 12);
    plate(p, brim, down(-150, -126, QColor(126, 220, 206), QColor(52, 160, 160)), kEdge, 4.4);
    for (int x = -54; x <= 54; x += 12) {
        QPainterPath rib(QPointF(x, -144));
        rib.lineTo(x, -132);
        stroke(p, rib, QColor(14, 84, 94, 90), 2.6);
    }
    // Added to the head's own tilt, so at bounce 1 the ball leans 12 degrees in total. The ball's
    // middle lies 4 above this new origin, so it rocks on its foot.
    p.translate(0, -188);
    p.rotate(pose.bounce * 10);
    QPainterPath ball;
    // Runs to 20 inclusive, so that the last point meets the first and the outline has no gap. The
    // radius alternates between 16.5 and 13 for a woolly edge.
    for (int i = 0; i <= 20; ++i) {
        const double angle = i * kRound / 20, far = i % 2 ? 13 : 16.5;
        const QPointF at(far * std::cos(angle), far * std::sin(angle) - 4);
        i ? ball.lineTo(at) : ball.moveTo(at);
    }
    plate(p, ball, down(-20, 12, QColor(255, 255, 255), QColor(214, 226, 234)), kEdge, 4);
}

void crown(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    to_head(p, pose);
    QPainterPath gold(QPointF(-46, -146));
    gold.lineTo(-55, -192);
    gold.lineTo(-27, -172);
    gold.lineTo(0, -203);
    gold.lineTo(27, -172);
    gold.lineTo(55, -192);
    gold.lineTo(46, -146);
    gold.quadTo(0, -158, -46, -146);
    plate(p, gold, down(-200, -146, QColor(255, 236, 132), QColor(238, 164, 36)), kEdge, 4.6);
    // Comes before the hem and jewels, so that the gleam crosses the gold and not the stones.
    glint(p, gold, std::fmod(time + 0.6, 1.0) * 3 - 1, 0.55);
    QPainterPath hem(QPointF(-45, -154));
    hem.quadTo(0, -166, 45, -154);
    stroke(p, hem, QColor(170, 96, 12, 170), 3.4);
    // The first entry names std::pair because the compiler takes the list's element type from it;
    // the braced entries are then converted to that type.
    for (auto [at, colour] : {std::pair(QPointF(0, -176), QColor(232, 58, 84)),
                              {QPointF(-31, -166), QColor(64, 150, 244)},
                              {QPointF(31, -166), QColor(64, 150, 244)}}) {
        QPainterPath jewel;
        jewel.addEllipse(at, 6.4, 6.8);
        plate(p, jewel, colour, kEdge, 3);
        dot(p, at + QPointF(-2, -2.4), 2, 1.8, QColor(255, 255, 255, 220));
    }
    // The pearls sit 1 above the three points of the crown and cover the sharp corners there.
    for (QPointF tip : {QPointF(-55, -193), QPointF(0, -204), QPointF(55, -193)}) {
        QPainterPath pearl;
        pearl.addEllipse(tip, 6, 6);
        plate(p, pearl, QColor(255, 244, 190), kEdge, 3.4);
    }
}

void wizard(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    to_head(p, pose, 3);
    const auto cloth = down(-214, -140, QColor(116, 104, 226), QColor(58, 50, 152));
    // Moves just the bent end of the hat: at bounce 0 it stops at x 28, at bounce 1 at x 36. The
    // next curve starts from wherever that is, so the outline stays joined.
    const double tip = 22 + 8 * pose.bounce;
    QPainterPath cone(QPointF(-47, -144));
    cone.cubicTo(-36, -168, -24, -192, -2, -207);
    cone.cubicTo(8, -214, tip, -214, tip + 6, -205);
    cone.cubicTo(12, -203, 14, -196, 22, -186);
    cone.cubicTo(34, -172, 42, -158, 47, -144);
    cone.closeSubpath();
    plate(p, cone, cloth, kEdge, 4.4);
    QPainterPath band(QPointF(-42, -153));
    band.quadTo(0, -164, 42, -153);
    stroke(p, band, kEdge, 11);
    stroke(p, band, QColor(255, 206, 92), 6);
    // The first entry fixes the types, hence 6.0 and 0.0. With a plain 0 there, the phases would
    // be ints and 0.4 would become 0. The different phases keep the stars from twinkling in step.
    for (auto [at, size, phase] : {std::tuple(QPointF(-14, -176), 6.0, 0.0),
                                   {QPointF(13, -171), 4.4, 0.4},
                                   {QPointF(2, -194), 3.8, 0.7}}) {
        QPainterPath star;
        // The size swings by 16 percent either way, so the largest star goes between 5.04 and
        // 6.96.
        const double lit = size * (1 + 0.16 * std::sin((time + phase) * kRound));
        for (int i = 0; i < 10; ++i) {
            const double far = i % 2 ? lit * 0.45 : lit, angle = i * kRound / 10 - M_PI / 2;
            const QPointF to = at + QPointF(far * std::cos(angle), far * std::sin(angle));
            i ? star.lineTo(to) : star.moveTo(to);
        }
        p.setPen(Qt::NoPen);
        p.setBrush(QColor(255, 232, 140));
        p.drawPath(star);
    }
    // Painted last, so that it covers the straight foot of the cone.
    QPainterPath brim(QPointF(-84, -140));
    brim.quadTo(0, -166, 84, -140);
    brim.cubicTo(94, -132, 74, -126, 56, -130);
    brim.quadTo(0, -144, -56, -130);
    brim.cubicTo(-74, -126, -94, -132, -84, -140);
    plate(p, brim, down(-156, -126, QColor(126, 114, 236), QColor(66, 58, 166)), kEdge, 4.4);
}

void tophat(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    to_head(p, pose, -5);
    QPainterPath pipe(QPointF(-42, -144));
    pipe.quadTo(-41, -180, -48, -209);
    pipe.quadTo(0, -220, 48, -209);
    pipe.quadTo(41, -180, 42, -144);
    pipe.closeSubpath();
    plate(p, pipe, down(-214, -144, QColor(72, 80, 128), QColor(30, 32, 62)), kEdge, 4.6);
    QPainterPath band(QPointF(-42, -160));
    band.quadTo(0, -169, 42, -160);
    // The band is 17 wide and its ends would stick out past the sides of the hat, so it's clipped
    // to the pipe.
    p.save();
    p.setClipPath(pipe);
    stroke(p, band, QColor(226, 66, 92), 17);
    p.restore();
    // The band has painted over the inner half of the outline, so the outline is drawn once more,
    // now without the clip.
    stroke(p, pipe, kEdge, 4.6);
    QPainterPath shine(QPointF(-34, -202));
    shine.quadTo(-31, -190, -30, -178);
    stroke(p, shine, QColor(255, 255, 255, 130), 5);
    QPainterPath brim(QPointF(-74, -146));
    brim.quadTo(0, -164, 74, -146);
    brim.cubicTo(86, -136, 66, -129, 50, -133);
    brim.quadTo(0, -145, -50, -133);
    brim.cubicTo(-66, -129, -86, -136, -74, -146);
    plate(p, brim, down(-158, -130, QColor(82, 90, 140), QColor(34, 36, 68)), kEdge, 4.6);
}

void party(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    to_head(p, pose, 8);
    QPainterPath cone(QPointF(-33, -148));
    cone.lineTo(0, -211);
    cone.lineTo(33, -148);
    cone.quadTo(0, -159, -33, -148);
    plate(p, cone, down(-211, -148, QColor(255, 132, 178), QColor(232, 66, 128)), kEdge, 4.4);
    p.save();
    p.setClipPath(cone);
    for (int i = 0; i < 4; ++i) {
        // Each stripe rises by 20 from left to right and lies 18 above the one before. They run
        // past the cone on both sides and rely on the clip to end at its edge.
        QPainterPath stripe(QPointF(-40, -152 - i * 18.0));
        stripe.lineTo(40, -172 - i * 18.0);
        stroke(p, stripe, i % 2 ? QColor(255, 226, 110) : QColor(126, 222, 255), 5);
    }
    p.restore();
    stroke(p, cone, kEdge, 4.4);
    // The origin goes to the tip of the cone, so that the tuft shakes round the point where it's
    // attached.
    p.translate(0, -211);
    p.rotate(14 * pose.bounce + 5 * std::sin(time * kRound));
    // The wide edge strokes all come first and the colours follow in a loop of their own. In a
    // single loop, each thread's edge would cover the colour of its neighbours near the middle.
    // Both loops must compute the same end points.
    for (int i = 0; i < 9; ++i) {
        const double angle = i * kRound / 9;
        QPainterPath thread(QPointF(0, 0));
        thread.lineTo(13 * std::cos(angle), 12 * std::sin(angle) - 2);
        stroke(p, thread, kEdge, 6.6);
    }
    for (int i = 0; i < 9; ++i) {
        const double angle = i * kRound / 9;
        QPainterPath thread(QPointF(0, 0));
        thread.lineTo(13 * std::cos(angle), 12 * std::sin(angle) - 2);
        stroke(p, thread, i % 2 ? QColor(255, 226, 110) : QColor(255, 255, 255), 3.4);
    }
}

void bow(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.6, pose.face.y() * 0.4);
    // Sets the origin at the knot, to one side of the head, so that the bow tilts round its own
    // middle: 20 degrees at rest, 27 at bounce 1.
    p.translate(44, -156);
    p.rotate(20 + pose.bounce * 7);
    // Both ends get their own loop ahead of the loops of the bow. Otherwise the second end would
    // lie on top of the first loop.
    for (int side : {-1, 1}) {
        QPainterPath end(QPointF(side * 2, 4));
        end.lineTo(side * 20, 25);
        end.lineTo(side * 9, 27);
        end.closeSubpath();
        plate(p, end, QColor(232, 76, 132), kEdge, 3.8);
    }
    for (int side : {-1, 1}) {
        QPainterPath loop(QPointF(0, 0));
        loop.cubicTo(side * 10, -24, side * 38, -26, side * 38, -4);
        loop.cubicTo(side * 38, 18, side * 12, 16, 0, 0);
        plate(p, loop, down(-22, 14, QColor(255, 146, 186), QColor(236, 78, 136)), kEdge, 4.2);
        QPainterPath fold(QPointF(side * 10, -3));
        fold.quadTo(side * 19, -7, side * 27, -6);
        stroke(p, fold, QColor(160, 26, 84, 140), 2.8);
    }
    QPainterPath knot;
    knot.addEllipse(QPointF(0, 0), 9, 10);
    plate(p, knot, down(-10, 10, QColor(255, 166, 200), QColor(240, 90, 146)), kEdge, 4);
    dot(p, QPointF(-2.6, -4), 2.8, 2, QColor(255, 255, 255, 190));
}

void flower(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.6, pose.face.y() * 0.4);
    p.translate(-46, -152);
    // Painted before the rotation, so the leaves keep still while the blossom sways above them.
    for (int side : {-1, 1}) {
        QPainterPath leaf(QPointF(0, 4));
        leaf.cubicTo(side * 14, 2, side * 30, 10, side * 32, 20);
        leaf.cubicTo(side * 18, 24, side * 4, 18, 0, 4);
        plate(p, leaf, down(0, 22, QColor(136, 216, 110), QColor(58, 150, 84)), kEdge, 3.6);
    }
    p.rotate(5 * std::sin(time * kRound) + 8 * pose.bounce);
    for (int i = 0; i < 5; ++i) {
        // Restoring after each petal makes i * 72 count from the same start. Without it the angles
        // would add up, 0, 72, 216 and so on, and petals would land on each other.
        p.save();
        p.rotate(i * 72);
        QPainterPath petal;
        petal.addEllipse(QPointF(0, -14), 11, 12.5);
        plate(p, petal, down(-26, -2, QColor(255, 255, 255), QColor(255, 208, 226)), kEdge, 3.8);
        p.restore();
    }
    // Covers the inner ends of the petals, which reach to 1.5 from the middle.
    QPainterPath heart;
    heart.addEllipse(QPointF(0, 0), 9, 9);
    plate(p, heart, down(-9, 9, QColor(255, 224, 102), QColor(240, 162, 40)), kEdge, 3.6);
}

}  // namespace zelk::art
