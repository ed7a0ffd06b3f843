#pragma once
#include <QLinearGradient>
#include <QPainterPath>

#include "art/figure.h"

// How things are drawn: plates with a dark edge, strokes with round ends, and light on them.
namespace zelk::art {

inline const QColor kEdge(20, 21, 38);

QLinearGradient down(double from, double to, QColor top, QColor bottom);
void plate(QPainter& p, const QPainterPath& path, const QBrush& fill, QColor edge, double width = 4.2);
void stroke(QPainter& p, const QPainterPath& path, QColor colour, double width);
void dot(QPainter& p, QPointF at, double rx, double ry, const QBrush& fill);
// A light that passes over glass or metal.
void glint(QPainter& p, const QPainterPath& glass, double at, double opacity = 0.55);

}  // namespace zelk::art
