/*
 * Declares one drawing function per garment, hat or object, with the same signature throughout, so
 * that a caller can keep them in one table of function pointers. A call passes the painter, the
 * layer being painted at that moment, the pose and a time. Those defined in wardrobe.cpp return at
 * once on a layer where they have nothing to paint, so they can be called for each layer in turn.
 * Several leave the painter moved or turned, so save it before a call and restore it after.
 */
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

void cape(QPainter&, Layer, const Pose&, double time);
void medal(QPainter&, Layer, const Pose&, double time);
void bowtie(QPainter&, Layer, const Pose&, double time);
void scarf(QPainter&, Layer, const Pose&, double time);
void shoes(QPainter&, Layer, const Pose&, double time);
void boots(QPainter&, Layer, const Pose&, double time);
void shades(QPainter&, Layer, const Pose&, double time);
void monocle(QPainter&, Layer, const Pose&, double time);
void beanie(QPainter&, Layer, const Pose&, double time);
void crown(QPainter&, Layer, const Pose&, double time);
void wizard(QPainter&, Layer, const Pose&, double time);
void tophat(QPainter&, Layer, const Pose&, double time);
void party(QPainter&, Layer, const Pose&, double time);
void bow(QPainter&, Layer, const Pose&, double time);
void flower(QPainter&, Layer, const Pose&, double time);

void laptop(QPainter&, Layer, const Pose&, double time);
void notebook(QPainter&, Layer, const Pose&, double time);
void magnifier(QPainter&, Layer, const Pose&, double time);
void checklist(QPainter&, Layer, const Pose&, double time);

}  // namespace zelk::art
