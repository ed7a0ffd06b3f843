/*
 * Paints what is worn or held, in the figure's own units with the feet at 0, 0. A function is
 * called with a layer and paints only its part for that layer, so a tool can have one piece under
 * the paws and another over them. What sits on the head is shifted by a share of pose.face;
 * pencil, lens and pen are placed by pose.hands[1]. The functions move, turn or scale the painter
 * and leave it so, which means that the caller has to save and restore it around a call.
 */
#include "art/things.h"

#include <QLinearGradient>
#include <QPainterPath>
#include <QRadialGradient>
#include <algorithm>
#include <cmath>

#include "art/strokes.h"

namespace zelk::art {
namespace {

constexpr double kRound = 2 * M_PI;

}  // namespace

void goggles(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    // On the forehead it follows the turn of the head less than the eyes do, hence shares below 1.
    p.translate(pose.face.x() * 0.8, pose.face.y() * 0.6);
    QPainterPath strap(QPointF(-73, -121));
    strap.quadTo(0, -146, 73, -121);
    // The same path twice, wide and dark, then narrow and coloured, gives a strap with an edge of
    // (15 - 8.5) / 2 = 3.25 on both sides. The other bands, rods and rings are made the same way.
    stroke(p, strap, kEdge, 15);
    stroke(p, strap, QColor(126, 82, 52), 8.5);
    for (int side : {-1, 1}) {
        QPainterPath rim, glass;
        rim.addEllipse(QPointF(side * 25, -134), 24, 20.5);
        glass.addEllipse(QPointF(side * 25, -134), 16, 13);
        plate(p, rim, down(-156, -112, QColor(244, 196, 92), QColor(186, 116, 40)), kEdge);
        plate(p, glass, down(-148, -120, QColor(146, 226, 255), QColor(38, 110, 190)), kEdge, 3.2);
        // The light runs from -0.4 to 1.8 but is on the glass only between 0 and 1, so it passes
        // in under half of the loop and then pauses. The added 0.15 lets the left glass light up
        // first.
        glint(p, glass, std::fmod(time * 1.0 + (side < 0 ? 0.15 : 0.0), 1.0) * 2.2 - 0.4);
        dot(p, QPointF(side * 25 - 6, -139), 4, 2.6, QColor(255, 255, 255, 190));
    }
    QPainterPath bridge(QPointF(-3, -135));
    bridge.lineTo(3, -135);
    stroke(p, bridge, kEdge, 8);
}

void headphones(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.5, pose.face.y() * 0.3);
    QPainterPath band(QPointF(-84, -100));
    band.cubicTo(-92, -206, 92, -206, 84, -100);
    stroke(p, band, kEdge, 15);
    stroke(p, band, QColor(70, 76, 108), 7.5);
    QPainterPath light(QPointF(-58, -160));
    light.quadTo(-36, -179, -8, -180);
    stroke(p, light, QColor(255, 255, 255, 110), 2.6);
    for (int side : {-1, 1}) {
        QPainterPath cup, pad;
        cup.addRoundedRect(QRectF(side * 91 - 14, -124, 28, 52), 13, 13);
        pad.addRoundedRect(QRectF(side * 79 - 8, -118, 16, 40), 8, 8);
        // The pad comes before the cup, which covers its outer part: pads span 71 to 87 from the
        // middle, cups 77 to 105, so 6 units stay in sight.
        plate(p, pad, QBrush(QColor(52, 56, 84)), kEdge, 3.6);
        plate(p, cup, down(-124, -72, QColor(255, 140, 118), QColor(222, 74, 78)), kEdge);
        dot(p, QPointF(side * 91 - 3, -111), 3.4, 6, QColor(255, 255, 255, 120));
    }
}

void glasses(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    // A little more than the face itself, as the glasses stand in front of it.
    p.translate(pose.face.x() * 1.05, pose.face.y());
    for (int side : {-1, 1}) {
        QPainterPath glass;
        glass.addEllipse(QPointF(side * 32, -93), 25.5, 26.5);
        p.setPen(Qt::NoPen);
        p.setBrush(QColor(190, 226, 255, 40));
        p.drawPath(glass);
        // From -1 to 2, so the light crosses in the middle third of its cycle. The rim is stroked
        // afterwards and covers the cut ends of the light.
        glint(p, glass, std::fmod(time + 0.35 + side * 0.04, 1.0) * 3 - 1, 0.5);
        stroke(p, glass, QColor(46, 40, 66), 5.4);
        QPainterPath shine(QPointF(side * 32 - 18, -103));
        shine.quadTo(side * 32 - 13, -113, side * 32 - 3, -116);
        stroke(p, shine, QColor(255, 255, 255, 170), 2.2);
        QPainterPath arm(QPointF(side * 57.5, -97));
        arm.lineTo(side * 82, -104);
        stroke(p, arm, QColor(46, 40, 66), 5);
    }
    QPainterPath bridge(QPointF(-7, -95));
    bridge.quadTo(0, -102, 7, -95);
    stroke(p, bridge, QColor(46, 40, 66), 5.4);
}

void antenna(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.5, 0);
    QPainterPath band(QPointF(-74, -128));
    band.cubicTo(-56, -180, 56, -180, 74, -128);
    stroke(p, band, kEdge, 12);
    stroke(p, band, QColor(120, 130, 168), 5.4);
    const double lit = 0.5 + 0.5 * std::sin(time * kRound * 3);
    for (int side : {-1, 1}) {
        // The bases are 12 units outwards, and bounce pushes both tips the same way, the right one
        // by 0.8 as much so that they don't move as one piece. At 0.75 the left tip goes from -42
        // to -35.25.
        const double away = side * 12 + pose.bounce * 9 * (side < 0 ? 1 : 0.8);
        const QPointF foot(side * 26, -163), tip(side * 30 + away, -199);
        QPainterPath rod(foot);
        // The control point is straight above the foot, so the rod leaves the band upright and
        // bends only towards its tip.
        rod.quadTo(side * 26, -184, tip.x(), tip.y());
        stroke(p, rod, kEdge, 7.4);
        stroke(p, rod, QColor(166, 176, 208), 3);
        // The lamps take turns: one is brightest when the other is out, three times in a loop.
        const double on = side < 0 ? lit : 1 - lit;
        QRadialGradient halo(tip, 21);
        halo.setColorAt(0, QColor(255, 206, 80, int(150 * on)));
        // Fades to nothing at the radius of the dot below, or the halo would show a hard rim.
        halo.setColorAt(1, QColor(255, 206, 80, 0));
        dot(p, tip, 21, 21, halo);
        QPainterPath bulb;
        bulb.addEllipse(tip, 9, 9);
        plate(p, bulb, mixed(QColor(206, 92, 60), QColor(255, 222, 108), on), kEdge, 3.8);
        dot(p, tip + QPointF(-3, -3.4), 2.6, 2.2, QColor(255, 255, 255, 210));
    }
}

void beret(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.7, pose.face.y() * 0.4);
    // The origin goes to the seat of the beret before the turn; otherwise it would swing about the
    // feet and slide off the head.
    p.translate(8, -150);
    p.rotate(8 + pose.bounce * 2);
    QPainterPath cloth(QPointF(-62, 10));
    cloth.cubicTo(-84, -22, -34, -47, 12, -44);
    cloth.cubicTo(66, -42, 88, -10, 64, 12);
    cloth.cubicTo(30, -2, -28, -4, -62, 10);
    QRadialGradient fill(QPointF(-18, -34), 100);
    fill.setColorAt(0, QColor(92, 104, 168));
    fill.setColorAt(0.55, QColor(52, 60, 112));
    fill.setColorAt(1, QColor(32, 36, 76));
    QPainterPath stalk(QPointF(6, -43));
    stalk.quadTo(6, -54, 15, -57);
    // Before the cloth, which then covers the root of the stalk.
    stroke(p, stalk, kEdge, 9);
    stroke(p, stalk, QColor(72, 82, 140), 3.4);
    plate(p, cloth, fill, kEdge, 4.4);
    QPainterPath hem(QPointF(-56, 6));
    hem.cubicTo(-26, -7, 30, -5, 60, 7);
    stroke(p, hem, QColor(26, 28, 60, 190), 4.4);
    QPainterPath fold(QPointF(-52, -12));
    fold.quadTo(-34, -31, -4, -34);
    stroke(p, fold, QColor(255, 255, 255, 88), 5);
}

void cap(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer != Layer::over_face) return;
    p.translate(pose.face.x() * 0.7, pose.face.y() * 0.4);
    QPainterPath dome(QPointF(-60, -134));
    dome.cubicTo(-56, -192, 56, -192, 60, -134);
    dome.quadTo(0, -152, -60, -134);
    plate(p, dome, down(-184, -132, QColor(255, 214, 102), QColor(236, 158, 44)), kEdge, 4.4);
    for (int side : {-1, 1}) {
        QPainterPath seam(QPointF(side * 3, -178));
        seam.quadTo(side * 29, -172, side * 31, -143);
        stroke(p, seam, QColor(170, 96, 20, 150), 2.6);
    }
    QPainterPath shine(QPointF(-44, -150));
    shine.quadTo(-40, -166, -26, -173);
    stroke(p, shine, QColor(255, 255, 255, 160), 4.6);
    QPainterPath button;
    button.addEllipse(QPointF(0, -178), 7, 4.6);
    plate(p, button, QColor(250, 190, 70), kEdge, 3.6);
    QPainterPath peak(QPointF(-62, -135));
    peak.quadTo(0, -157, 62, -135);
    peak.cubicTo(72, -122, 60, -114, 46, -118);
    peak.quadTo(0, -131, -46, -118);
    peak.cubicTo(-60, -114, -72, -122, -62, -135);
    // After the dome, so that the peak covers the dome's lower edge and the ends of the seams.
    plate(p, peak, down(-148, -114, QColor(250, 188, 66), QColor(206, 122, 28)), kEdge, 4.4);
    QPainterPath badge;  // a check mark
    badge.moveTo(-9, -160);
    badge.lineTo(-2, -153);
    badge.lineTo(11, -167);
    stroke(p, badge, QColor(120, 62, 16), 5);
}

// Its back is to us, its light on the chin.
void laptop(QPainter& p, Layer layer, const Pose&, double time) {
    if (layer == Layer::on_body) {
        QRadialGradient light(QPointF(0, -58), 70);
        // The opacity goes between 54 and 90 three times in a loop. Whole swings are needed here
        // too, or the light would jump at the end.
        const int flicker = 72 + int(18 * std::sin(time * kRound * 3));
        light.setColorAt(0, QColor(150, 214, 255, flicker));
        light.setColorAt(1, QColor(150, 214, 255, 0));
        dot(p, QPointF(0, -62), 70, 40, light);
    }
    if (layer != Layer::over_all) return;
    p.translate(0, 1);
    p.scale(0.95, 0.9);
    QPainterPath base, lid;
    base.addRoundedRect(QRectF(-64, -6, 128, 10), 5, 5);
    plate(p, base, down(-6, 4, QColor(178, 186, 208), QColor(116, 124, 152)), kEdge);
    lid.moveTo(-57, -4);
    lid.lineTo(-52, -53);
    lid.quadTo(-51, -59, -45, -59);
    lid.lineTo(45, -59);
    lid.quadTo(51, -59, 52, -53);
    lid.lineTo(57, -4);
    lid.closeSubpath();
    QLinearGradient metal(QPointF(-50, -60), QPointF(50, 0));
    metal.setColorAt(0, QColor(236, 240, 250));
    metal.setColorAt(0.5, QColor(202, 209, 228));
    metal.setColorAt(1, QColor(150, 158, 186));
    plate(p, lid, metal, kEdge);
    QPainterPath mark(QPointF(-9, -41));
    mark.lineTo(9, -41);
    mark.lineTo(-9, -22);
    mark.lineTo(9, -22);
    stroke(p, mark, QColor(84, 92, 128), 5);
    QPainterPath shine(QPointF(-45, -51));
    shine.lineTo(-18, -51);
    stroke(p, shine, QColor(255, 255, 255, 220), 2.6);
}

void notebook(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer == Layer::over_all) {  // the pencil, in our right hand's paw
        const QPointF hand = pose.hands[1].at;
        p.translate(hand);
        // The painter's steps act on a point in reverse: scaled, turned, then moved. At 34 degrees
        // the tip at 0, 27 lands some 20 to the left of the paw's middle and 17 below it, so with
        // the paw of writer_work going from 14 to 38 the pencil writes from about -6 to 18.
        p.translate(-7, -2);
        p.rotate(34 + 7 * std::sin(time * kRound * 6));
        p.scale(0.86, 0.86);
        QPainterPath wood(QPointF(-4.6, -27)), tip(QPointF(-4.6, 15));
        wood.lineTo(4.6, -27);
        wood.lineTo(4.6, 15);
        wood.lineTo(-4.6, 15);
        wood.closeSubpath();
        tip.lineTo(0, 27);
        tip.lineTo(4.6, 15);
        tip.closeSubpath();
        plate(p, wood, QColor(255, 196, 66), kEdge, 3.4);
        plate(p, tip, QColor(250, 226, 190), kEdge, 3.4);
        QPainterPath rubber;
        rubber.addRoundedRect(QRectF(-4.6, -35, 9.2, 9), 3, 3);
        plate(p, rubber, QColor(246, 122, 140), kEdge, 3.4);
        return;
    }
    if (layer != Layer::before_hands) return;
    p.translate(-9, -26);
    p.rotate(-6);
    p.scale(0.92, 0.86);
    QPainterPath pages, cover;
    pages.addRoundedRect(QRectF(-41, -33, 82, 64), 5, 5);
    cover.addRoundedRect(QRectF(-43, -27, 86, 62), 7, 7);
    // Pages before cover: they reach 6 units higher, and only that strip stays in sight.
    plate(p, pages, QColor(255, 252, 242), kEdge, 3.6);
    plate(p, cover, down(-28, 36, QColor(92, 208, 196), QColor(34, 146, 146)), kEdge);
    for (int x = -32; x <= 32; x += 16) {
        QPainterPath ring(QPointF(x, -21));
        ring.cubicTo(x - 7, -34, x + 7, -42, x + 3, -24);
        stroke(p, ring, kEdge, 4.6);
        stroke(p, ring, QColor(214, 220, 236), 2);
    }
    QPainterPath heart(QPointF(0, 22));
    heart.cubicTo(-26, 4, -14, -14, 0, -1);
    heart.cubicTo(14, -14, 26, 4, 0, 22);
    p.setPen(Qt::NoPen);
    p.setBrush(QColor(255, 244, 214));
    p.drawPath(heart);
}

// Behind the glass the eye is large.
void magnifier(QPainter& p, Layer layer, const Pose& pose, double) {
    if (layer == Layer::before_hands) {  // the book under study
        p.translate(-26, -26);
        p.rotate(-5);
        for (int side : {-1, 1}) {
            QPainterPath half(QPointF(0, 24));
            half.quadTo(side * 22, 14, side * 45, 20);
            half.lineTo(side * 45, -26);
            half.quadTo(side * 22, -33, 0, -22);
            half.closeSubpath();
            plate(p, half, down(-30, 24, QColor(232, 104, 92), QColor(176, 52, 66)), kEdge);
            QPainterPath title(QPointF(side * 13, -8));
            title.quadTo(side * 24, -12, side * 34, -10);
            if (side > 0) stroke(p, title, QColor(255, 226, 150), 4);
            if (side > 0) stroke(p, title.translated(0, 10), QColor(255, 226, 150, 170), 3);
        }
        QPainterPath spine(QPointF(0, -23));
        spine.lineTo(0, 24);
        stroke(p, spine, kEdge, 5);
        return;
    }
    if (layer != Layer::over_face) return;
    // The lens is 25 to the left of the paw and 42 above it. The handle starts 30 units from its
    // middle, just outside the radius of 29, and the rim painted later covers the joint.
    const QPointF hand = pose.hands[1].at, glass = hand + QPointF(-25, -42);
    QPainterPath lens, handle(glass + QPointF(17, 25));
    lens.addEllipse(glass, 29, 29);
    handle.lineTo(hand + QPointF(3, 8));
    stroke(p, handle, kEdge, 15);
    stroke(p, handle, QColor(150, 92, 54), 7.6);
    p.save();
    p.setClipPath(lens);
    p.setPen(Qt::NoPen);
    // Fills the lens first, so that the eye of ordinary size doesn't show beside the large one.
    p.setBrush(mixed(current_fur().colour, QColor(214, 240, 255), 0.55));
    p.drawPath(lens);
    const QPointF eye(32 + pose.face.x(), -94 + pose.face.y());
    // Enlarges the eye's distance from the middle of the lens as well as the eye. With the lens at
    // 37, -94 and the eye at 32, -94 the offset of -5 becomes -7.25, so the eye is painted at
    // 29.75; as the lens moves one way, the eye in it slides the other.
    draw_eye(p, glass + (eye - glass) * 1.45, current_fur(), pose, 1.42);
    p.restore();
    stroke(p, lens, kEdge, 10.5);
    stroke(p, lens, QColor(246, 200, 96), 4.6);
    QPainterPath shine(glass + QPointF(-19, -6));
    shine.quadTo(glass + QPointF(-16, -18), glass + QPointF(-4, -21));
    stroke(p, shine, QColor(255, 255, 255, 215), 4);
}

// One after the other is done; then comes the next page.
void checklist(QPainter& p, Layer layer, const Pose& pose, double time) {
    if (layer == Layer::over_all) {
        p.translate(pose.hands[1].at + QPointF(-5, -5));
        p.rotate(38);
        QPainterPath pen;
        pen.addRoundedRect(QRectF(-3.8, -22, 7.6, 40), 3.6, 3.6);
        plate(p, pen, QColor(98, 196, 255), kEdge, 3.4);
        return;
    }
    if (layer != Layer::before_hands) return;
    p.translate(-9, -27);
    p.rotate(-4);
    p.scale(0.80, 0.74);
    QPainterPath board, paper, clip;
    board.addRoundedRect(QRectF(-42, -42, 84, 84), 9, 9);
    paper.addRoundedRect(QRectF(-34, -33, 68, 68), 4, 4);
    plate(p, board, down(-42, 42, QColor(196, 138, 84), QColor(146, 92, 52)), kEdge);
    p.setPen(Qt::NoPen);
    p.setBrush(QColor(255, 253, 246));
    p.drawPath(paper);
    p.save();
    p.setClipPath(paper);
    // The square makes the page start slowly: at 0.93 it has gone 18.5 of 74 units. At the end the
    // second page, 74 lower and without ticks, is exactly where the first one began, so the loop
    // closes. The clip hides rows beyond the paper.
    const double turn = std::clamp((time - 0.86) / 0.14, 0.0, 1.0), up = -74 * turn * turn;
    for (int page = 0; page < 2; ++page)
        for (int row = 0; row < 3; ++row) {
            const double y = -16 + row * 18 + up + page * 74;
            QPainterPath box, words(QPointF(-8, y)), check(QPointF(-25, y));
            box.addRoundedRect(QRectF(-28, y - 6, 12, 12), 3, 3);
            words.lineTo(row == 1 ? 14 : 24, y);
            stroke(p, words, QColor(150, 156, 184), 4);
            // The ticks take 0.07 of the loop and begin at 0.14, 0.38 and 0.62. The step of 0.24
            // is that of keeper_work, whose paw carries the pen from line to line.
            const double done = page ? 0 : std::clamp((time - 0.14 - row * 0.24) / 0.07, 0.0, 1.0);
            plate(p, box, done > 0 ? QColor(72, 190, 120) : QColor(255, 255, 255), QColor(120, 126, 158),
                  2.4);
            // The first half of done draws the short stroke, 3 right and 3 down; the second adds
            // the long one, 5 right and 7 up. At 0.75 the long one is halfway.
            check.lineTo(-25 + 3 * std::min(done * 2, 1.0), y + 3 * std::min(done * 2, 1.0));
            if (done > 0.5) check.lineTo(-22 + 5 * (done * 2 - 1), y + 3 - 7 * (done * 2 - 1));
            if (done > 0) stroke(p, check, Qt::white, 2.8);
        }
    p.restore();
    // Painted after the restore, since the clip sits above the paper's edge and would be cut away.
    clip.addRoundedRect(QRectF(-16, -49, 32, 13), 5, 5);
    plate(p, clip, down(-49, -36, QColor(226, 231, 244), QColor(150, 158, 186)), kEdge, 3.6);
}

}  // namespace zelk::art
