/*
 * Brings a canvas onto a window in one of two ways. The raster way paints the given parts into a
 * backing store and flushes just those, while the OpenGL way paints the whole canvas and swaps
 * buffers. Each factory sets the surface type on the window, so it has to be called before the
 * platform window is created. gpu_output returns null where it doesn't apply, and a GPU output can
 * still fail at show(), so a caller needs the raster output to fall back on.
 */
#include <unistd.h>

#include <QBackingStore>
#include <QOpenGLContext>
#include <QPainter>
#include <QScreen>
#include <cmath>

#include "ui/paint/gpu_qt.h"
#include "ui/paint/raster_qt.h"
#include "ui/window/output_qt.h"

namespace zelk::ui {
namespace {

class RasterOutput : public Output {
public:
    explicit RasterOutput(QWindow& window) : window_(window), store_(&window) {}

    bool show(const Canvas& canvas, float scale, std::vector<Box> where) override {
        const QSize size = window_.size();
        const Box whole{0, 0, static_cast<float>(size.width()), static_cast<float>(size.height())};
        // A resized store doesn't hold a usable old picture, and at another scale the old pixels
        // don't fit, so the parts asked for give way to the whole window.
        if (store_.size() != size || scale_ != scale) {
            store_.resize(size);
            scale_ = scale;
            where = {whole};
        }
        // At scale 1.25 an edge at x = 3 falls on pixel 3.75, inside a pixel that both sides
        // share. One unit more on each side repaints such pixels completely.
        const float rim = std::floor(scale) == scale ? 0 : 1;  // pixels shared by two of ours
        QRegion region;
        for (Box& box : where) {  // all of it is painted: a window that is seen through is emptied there
            box = {box.x - rim, box.y - rim, box.width + 2 * rim, box.height + 2 * rim};
            region += QRectF(box.x, box.y, box.width, box.height).toAlignedRect();
        }
        store_.beginPaint(region);
        // With 32 bits a pixel the painter writes straight into the store; otherwise it paints
        // into an image of our own, which QPainter converts.
        auto* image = dynamic_cast<QImage*>(store_.paintDevice());
        if (image && image->depth() == 32) {
            paint(canvas, *image, scale, where);
        } else {  // a screen of few colours
            const QSize pixels = size * scale;
            if (own_pixels_.size() != pixels) {
                own_pixels_ = QImage(pixels, QImage::Format_ARGB32_Premultiplied);
                where = {whole};
            }
            paint(canvas, own_pixels_, scale, where);
            QPainter(store_.paintDevice()).drawImage(QRect(QPoint(), size), own_pixels_);
        }
        store_.endPaint();
        store_.flush(region);
        return true;
    }

    bool show_again() override {
        // After a resize the store no longer matches the window, so the caller must paint anew.
        if (store_.size() != window_.size()) return false;
        store_.flush(QRect(QPoint(), window_.size()));
        return true;
    }

private:
    QWindow& window_;
    QBackingStore store_;
    QImage own_pixels_;
    float scale_ = 0;
};

class GpuOutput : public Output {
public:
    explicit GpuOutput(QWindow& window) : window_(window) { window.setSurfaceType(QSurface::OpenGLSurface); }
    // The painter must go while its context is current, hence the explicit reset before the
    // members are destroyed.
    ~GpuOutput() override {
        if (!painter_ || !context_.makeCurrent(&window_)) return;
        painter_.reset();
        context_.doneCurrent();
    }

    // The parts are ignored: after a swap the back buffer's contents can't be relied on, so each
    // frame is complete.
    bool show(const Canvas& canvas, float scale, std::vector<Box>) override {
        // The context is set up at the first show(); a null painter_ marks that this is still to
        // be done.
        if (!painter_) {
            QSurfaceFormat format = window_.requestedFormat();
            format.setVersion(3, 3);
            format.setProfile(QSurfaceFormat::CoreProfile);
            context_.setFormat(format);
            if (!context_.create()) return false;
        }
        if (!context_.makeCurrent(&window_)) return false;
        if (!painter_ && !(painter_ = GpuPainter::make())) return false;
        const QSize pixels = window_.size() * scale;
        painter_->paint(canvas, pixels.width(), pixels.height(), scale);
        context_.swapBuffers(&window_);
        return true;
    }

private:
    QWindow& window_;
    QOpenGLContext context_;
    std::unique_ptr<GpuPainter> painter_;
};

}  // namespace

std::unique_ptr<Output> raster_output(QWindow& window) {
    window.setSurfaceType(QSurface::RasterSurface);
    return std::make_unique<RasterOutput>(window);
}

std::unique_ptr<Output> gpu_output(QWindow& window) {
    constexpr double kManyPixels = 4.2e6;  // more than 2560 by 1600: there a full frame takes too long
    const QScreen* screen = window.screen();
    if (!screen || ::access("/dev/dri/renderD128", R_OK | W_OK) != 0) return nullptr;
    // Screen sizes are in logical units: 1920 by 1080 at ratio 2 makes 8.3 million pixels and
    // passes, 2560 by 1600 at ratio 1 makes 4.1 million and doesn't.
    const QSizeF pixels = QSizeF(screen->size()) * screen->devicePixelRatio();
    if (pixels.width() * pixels.height() < kManyPixels) return nullptr;
    return std::make_unique<GpuOutput>(window);
}

}  // namespace zelk::ui
