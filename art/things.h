#pragma once
#include "art/figure.h"

// What the crew wears and works with.
namespace zelk::art {

void goggles(QPainter&, Layer, const Pose&, double time);
void headphones(QPainter&, Layer, const Pose&, double time);
void glasses(QPainter&, Layer, const Pose&, double time);
void antenna(QPainter&, Layer, const Pose&, double time);
void beret(QPainter&, Layer, const Pose&, double time);
void cap(QPainter&, Layer, const Pose&, double time);

void laptop(QPainter&, Layer, const Pose&, double time);
void notebook(QPainter&, Layer, const Pose&, double time);
void magnifier(QPainter&, Layer, const Pose&, double time);
void checklist(QPainter&, Layer, const Pose&, double time);

}  // namespace zelk::art
