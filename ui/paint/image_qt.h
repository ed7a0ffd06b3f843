#pragma once
#include <QImage>

#include "ui/paint/image.h"

namespace zelk::ui {

struct Image::Pixels {
    QImage image;  // always premultiplied, 32 bits for a pixel
};

Image image_of(QImage image);

}  // namespace zelk::ui
