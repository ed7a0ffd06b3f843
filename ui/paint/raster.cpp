#include <QPainter>
#include <QPainterPath>
#include <QSvgRenderer>
#include <algorithm>
#include <cmath>

#include "ui/paint/image_qt.h"
#include "ui/paint/painter.h"
#include "ui/paint/raster_qt.h"
#include "ui/text/shaped_qt.h"

namespace zelk::ui {
namespace {

std::function<std::string_view(std::string_view)> icon_file;

QColor colour_of(Colour c) { return QColor(c.r, c.g, c.b, c.a); }
QRectF rect_of(Box b) { return {b.x, b.y, b.width, b.height}; }

QPainterPath rounded(Box box, Corners radius) {
    QPainterPath path;
    float most = std::min(box.width, box.height) / 2;
    float r = std::min(
        most, std::max({radius.top_left, radius.top_right, radius.bottom_left, radius.bottom_right}));
    path.addRoundedRect(rect_of(box), r, r);
    return path;
}

class Raster {
public:
    explicit Raster(QPainter& painter) : painter_(painter) {}

    void operator()(const Canvas::Fill& c) {
        painter_.fillPath(rounded(c.box, c.radius), colour_of(c.colour));
    }
    void operator()(const Canvas::Blend& c) {
        float angle = c.gradient.angle * static_cast<float>(M_PI) / 180;
        float dx = std::sin(angle), dy = -std::cos(angle);
        float half = (std::abs(dx) * c.box.width + std::abs(dy) * c.box.height) / 2;
        QPointF middle = rect_of(c.box).center(), way(dx * half, dy * half);
        QLinearGradient gradient(middle - way, middle + way);
        gradient.setColorAt(c.gradient.from_at, colour_of(c.gradient.from));
        gradient.setColorAt(c.gradient.to_at, colour_of(c.gradient.to));
        painter_.fillPath(rounded(c.box, c.radius), gradient);
    }
    void operator()(const Canvas::Border& c) {
        Box inner{c.box.x + c.widths.left, c.box.y + c.widths.top,
                  c.box.width - c.widths.left - c.widths.right,
                  c.box.height - c.widths.top - c.widths.bottom};
        float thickest = std::max({c.widths.left, c.widths.top, c.widths.right, c.widths.bottom});
        QPainterPath path = rounded(c.box, c.radius);
        path.addPath(rounded(inner, std::max(0.0f, c.radius.top_left - thickest)));
        painter_.fillPath(path, colour_of(c.colour));
    }
    void operator()(const Canvas::Cast&) {}
    void operator()(const Canvas::Draw& c) {
        QPainterPath path;
        size_t next = 0;
        auto take = [&] {
            Point p = c.path.points[next++];
            return QPointF(p.x, p.y);
        };
        for (Path::Verb verb : c.path.verbs) switch (verb) {
                case Path::move: path.moveTo(take()); break;
                case Path::line: path.lineTo(take()); break;
                case Path::curve: {
                    QPointF a = take(), b = take(), p = take();
                    path.cubicTo(a, b, p);
                    break;
                }
                case Path::close: path.closeSubpath(); break;
            }
        if (c.width > 0)
            painter_.strokePath(
                path, QPen(colour_of(c.colour), c.width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        else
            painter_.fillPath(path, colour_of(c.colour));
    }
    void operator()(const Canvas::Write& c) {
        const auto& text = static_cast<const QtText&>(*c.text);
        painter_.setPen(colour_of(c.colour.visible() ? c.colour : text.colour));
        text.layout.draw(&painter_, {std::round(c.at.x), std::round(c.at.y)});
    }
    void operator()(const Canvas::Show& c) {
        if (!c.image) return;
        const QImage& image = c.image.pixels()->image;
        QSizeF size = image.size();
        if (c.fit == Fit::stretch)
            size = {c.box.width, c.box.height};
        else
            size.scale(c.box.width, c.box.height,
                       c.fit == Fit::cover ? Qt::KeepAspectRatioByExpanding : Qt::KeepAspectRatio);
        QRectF place(QPointF(), size);
        place.moveCenter(rect_of(c.box).center());
        painter_.save();
        painter_.setClipPath(rounded(c.box, c.radius), Qt::IntersectClip);
        painter_.drawImage(place, image);
        painter_.restore();
    }
    void operator()(const Canvas::Icon& c) {
        std::string_view file = icon_file ? icon_file(c.path) : std::string_view();
        if (file.empty()) return;
        QSvgRenderer svg(QByteArray(file.data(), static_cast<qsizetype>(file.size())));
        QImage image(QSizeF(c.box.width, c.box.height).toSize() * 2, QImage::Format_ARGB32_Premultiplied);
        image.fill(0);
        QPainter inner(&image);
        svg.render(&inner);
        inner.setCompositionMode(QPainter::CompositionMode_SourceIn);
        inner.fillRect(image.rect(), colour_of(c.colour));
        inner.end();
        painter_.drawImage(rect_of(c.box), image);
    }
    void operator()(const Canvas::Clip& c) {
        painter_.save();
        painter_.setClipPath(rounded(c.box, c.radius), Qt::IntersectClip);
    }
    void operator()(const Canvas::Group& c) {
        painter_.save();
        painter_.setOpacity(painter_.opacity() * c.opacity);
    }
    void operator()(const Canvas::End&) { painter_.restore(); }

private:
    QPainter& painter_;
};

}  // namespace

void set_icon_files(std::function<std::string_view(std::string_view path)> content) {
    icon_file = std::move(content);
}

void paint(const Canvas& canvas, QImage& target, float scale, const std::vector<Box>& where) {
    QImage whole(target.bits(), target.width(), target.height(), target.bytesPerLine(), target.format());
    QPainter painter(&whole);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.scale(scale, scale);
    QPainterPath clip;
    for (const Box& box : where) clip.addRect(rect_of(box));
    painter.setClipPath(clip);
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    painter.fillPath(clip, Qt::transparent);
    painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    Raster raster(painter);
    for (const Canvas::Command& command : canvas.commands) std::visit(raster, command);
}

Image picture_of(const Canvas& canvas, float width, float height, float scale) {
    QImage image(static_cast<int>(std::ceil(width * scale)), static_cast<int>(std::ceil(height * scale)),
                 QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    paint(canvas, image, scale, {{0, 0, width, height}});
    return image_of(std::move(image));
}

std::vector<Box> changes(const Canvas&, const Canvas&) { return {{0, 0, 100000, 100000}}; }

}  // namespace zelk::ui
