#include "ui/paint/image.h"

#include <QBuffer>
#include <QImageReader>

#include "ui/paint/image_qt.h"

namespace zelk::ui {

Image image_of(QImage image) {
    if (image.isNull()) return {};
    image.setDevicePixelRatio(1);
    return Image(std::make_shared<Image::Pixels>(
        std::move(image).convertToFormat(QImage::Format_ARGB32_Premultiplied)));
}

Result<Image> Image::decode(std::string_view file_content, int longest) {
    QByteArray bytes =
        QByteArray::fromRawData(file_content.data(), static_cast<qsizetype>(file_content.size()));
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    QSize size = reader.size();
    if (std::max(size.width(), size.height()) > longest)
        reader.setScaledSize(size.scaled(longest, longest, Qt::KeepAspectRatio));
    QImage image = reader.read();
    if (image.isNull()) return fail("NotAnImage", reader.errorString().toStdString());
    if (std::max(image.width(), image.height()) > longest)
        image = image.scaled(longest, longest, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    return image_of(std::move(image));
}

Image Image::from_bgra(int width, int height, std::string_view pixels) {
    if (width <= 0 || height <= 0 ||
        pixels.size() / 4 / static_cast<size_t>(width) < static_cast<size_t>(height))
        return {};
    return image_of(QImage(reinterpret_cast<const uchar*>(pixels.data()), width, height, width * 4,
                           QImage::Format_ARGB32_Premultiplied)
                        .copy());
}

std::string Image::png() const {
    if (!pixels_) return {};
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::WriteOnly);
    pixels_->image.save(&buffer, "PNG");
    return bytes.toStdString();
}

int Image::width() const { return pixels_ ? pixels_->image.width() : 0; }
int Image::height() const { return pixels_ ? pixels_->image.height() : 0; }

}  // namespace zelk::ui
