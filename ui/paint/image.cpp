/*
 * Turns files and raw rows of pixels into pictures of one format, 32 bits and premultiplied, and
 * writes them back as PNG. Whatever the source, the pixels pass through image_of, which settles
 * the format before they are shared and can no longer change. Decoding tries libwebp first and
 * falls back to Qt's reader for whatever that refuses.
 */
#include "ui/paint/image.h"

#include <webp/decode.h>

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

#include "ui/paint/image_qt.h"

namespace zelk::ui {

Image image_of(QImage image) {
    if (image.isNull()) return {};
    // A ratio other than 1 would make QPainter draw the picture smaller than its pixels.
    image.setDevicePixelRatio(1);
    return Image(std::make_shared<Image::Pixels>(
        std::move(image).convertToFormat(QImage::Format_ARGB32_Premultiplied)));
}

namespace {

// Qt reads it by a plugin that may be missing. None for what moves, and for what is no WebP.
QImage read_webp(std::string_view file, int longest) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(file.data());
    WebPDecoderConfig config;
    if (!WebPInitDecoderConfig(&config) ||
        WebPGetFeatures(bytes, file.size(), &config.input) != VP8_STATUS_OK || config.input.has_animation)
        return {};
    QSize size(config.input.width, config.input.height);
    if (std::max(size.width(), size.height()) > longest) {
        // A very thin picture could lose its short side: 20000 by 1 shrinks to 8192 by 0, and
        // expandedTo makes that 8192 by 1.
        size = size.scaled(longest, longest, Qt::KeepAspectRatio).expandedTo({1, 1});
        config.options.use_scaling = 1;
        config.options.scaled_width = size.width();
        config.options.scaled_height = size.height();
    }
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    if (image.isNull()) return {};
    // Premultiplied blue, green, red, alpha in memory is what Qt's format holds on a little-endian
    // processor. The decoder writes straight into the image, so there is no buffer of its own to
    // free.
    config.output.colorspace = MODE_bgrA;
    config.output.is_external_memory = 1;
    config.output.u.RGBA = {image.bits(), static_cast<int>(image.bytesPerLine()),
                            static_cast<size_t>(image.sizeInBytes())};
    return WebPDecode(bytes, file.size(), &config) == VP8_STATUS_OK ? image : QImage();
}

}  // namespace

Result<Image> Image::decode(std::string_view file_content, int longest) {
    if (QImage image = read_webp(file_content, longest); !image.isNull()) return image_of(std::move(image));
    // Nothing is copied here: the file's content has to stay in place until the reader is done.
    QByteArray bytes =
        QByteArray::fromRawData(file_content.data(), static_cast<qsizetype>(file_content.size()));
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    // The size is invalid, -1 by -1, when the format can't tell it in advance. Then nothing is
    // scaled while reading, and the check after read() keeps to the limit.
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
    // Dividing instead of multiplying can't overflow. For 2 by 2 pixels, 16 bytes give 16 / 4 / 2
    // = 2 rows, which is enough; 15 bytes give 1 and an empty image.
    if (width <= 0 || height <= 0 ||
        pixels.size() / 4 / static_cast<size_t>(width) < static_cast<size_t>(height))
        return {};
    // The inner QImage only borrows the caller's memory; copy() gives the result its own.
    return image_of(QImage(reinterpret_cast<const uchar*>(pixels.data()), width, height, width * 4,
                           QImage::Format_ARGB32_Premultiplied)
                        .copy());
}

Image Image::layered(const std::vector<Image>& layers, int size) {
    if (layers.empty() || size <= 0) return {};
    // The first layer sets the size to work in; the others are stretched to it, and empty ones are
    // left out.
    QImage all(layers[0].width(), layers[0].height(), QImage::Format_ARGB32_Premultiplied);
    all.fill(Qt::transparent);
    QPainter painter(&all);
    for (const Image& layer : layers)
        if (layer) painter.drawImage(all.rect(), layer.pixels()->image);
    painter.end();
    return image_of(all.scaled(size, size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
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
