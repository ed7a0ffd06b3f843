/*
 * Helpers that fill, outline and light shapes by setting the painter's pen and brush; glint alone
 * puts them back, so a caller can't count on its own after the others.
 */
#include "art/strokes.h"

#include <QLinearGradient>
#include <QPainterPath>

namespace zelk::art {

QLinearGradient down(double from, double to, QColor top, QColor bottom) {
    QLinearGradient fill(QPointF(0, from), QPointF(0, to));
    fill.setColorAt(0, top);
    fill.setColorAt(1, bottom);
    return fill;
}

void plate(QPainter& p, const QPainterPath& path, const QBrush& fill, QColor edge, double width) {
    p.setPen(line(edge, width));
    p.setBrush(fill);
    p.drawPath(path);
}

void stroke(QPainter& p, const QPainterPath& path, QColor colour, double width) {
    p.setBrush(Qt::NoBrush);
    p.setPen(line(colour, width));
    p.drawPath(path);
}

void dot(QPainter& p, QPointF at, double rx, double ry, const QBrush& fill) {
    p.setPen(Qt::NoPen);
    p.setBrush(fill);
    p.drawEllipse(at, rx, ry);
}

void glint(QPainter& p, const QPainterPath& glass, double at, double opacity) {
    p.save();
    p.setClipPath(glass, Qt::IntersectClip);
    const QRectF box = glass.boundingRect();
    // At 0 and at 1 both lines are outside the box, 20 units being more than their slant. Numbers
    // beyond that range draw nothing visible, which callers use as a pause between two passes.
    const double x = box.left() - 20 + (box.width() + 40) * at;
    p.setPen(line(QColor(255, 255, 255, int(255 * opacity)), 6));
    p.drawLine(QPointF(x + 9, box.top() - 3), QPointF(x - 9, box.bottom() + 3));
    p.setPen(line(QColor(255, 255, 255, int(200 * opacity)), 2.4));
    p.drawLine(QPointF(x + 18, box.top() - 3), QPointF(x, box.bottom() + 3));
    p.restore();
}

}  // namespace zelk::art
