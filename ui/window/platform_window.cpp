/*
 * Runs a scene in a Qt window. Qt's events reach Surface, which hands them to PlatformWindow; this
 * translates them for the scene and leaves to Qt what it doesn't handle. settle() decides when a
 * frame is due, and draw() takes the canvas from the scene, compares it with the one last painted
 * and gives the changed parts to the output. If that output fails, the window is made anew with
 * the raster one. After closed() there is no surface, which is why so many methods test for it.
 */
#include "ui/window/platform_window.h"

#include <QDragMoveEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QScreen>
#include <QStyleHints>
#include <QWindow>
#include <algorithm>
#include <cmath>

#include "base/trace/trace.h"
#include "ui/paint/painter.h"
#include "ui/state/loop.h"
#include "ui/window/input_method_qt.h"
#include "ui/window/key_names_qt.h"
#include "ui/window/output_qt.h"

namespace zelk::ui {
namespace {

constexpr float kEdge = 5, kCorner = 14;  // of an own frame, where the pointer resizes the window
constexpr float kDragStart = 4;           // pixels from the press until the window follows the pointer

Point point(QPointF p) { return {static_cast<float>(p.x()), static_cast<float>(p.y())}; }

float distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

int64_t microseconds(Moment::duration time) {
    return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

PointerEvent::Button button(Qt::MouseButton button) {
    switch (button) {
        case Qt::LeftButton: return PointerEvent::left;
        case Qt::MiddleButton: return PointerEvent::middle;
        case Qt::RightButton: return PointerEvent::right;
        default: return PointerEvent::none;
    }
}

PointerEvent::Button held(Qt::MouseButtons buttons) {
    // With several buttons held the first in this order counts, so left goes before right and
    // right before middle.
    for (Qt::MouseButton one : {Qt::LeftButton, Qt::RightButton, Qt::MiddleButton})
        if (buttons & one) return button(one);
    return PointerEvent::none;
}

Qt::CursorShape shape(Cursor cursor) {
    switch (cursor) {
        case Cursor::hand: return Qt::PointingHandCursor;
        case Cursor::text: return Qt::IBeamCursor;
        case Cursor::column_resize: return Qt::SizeHorCursor;
        case Cursor::row_resize: return Qt::SizeVerCursor;
        case Cursor::crosshair: return Qt::CrossCursor;
        case Cursor::grab: return Qt::OpenHandCursor;
        case Cursor::grabbing: return Qt::ClosedHandCursor;
        case Cursor::forbidden: return Qt::ForbiddenCursor;
        default: return Qt::ArrowCursor;
    }
}

Qt::CursorShape shape(Qt::Edges edges) {
    // Two edges at once mean a corner, and opposite corners share a diagonal. Single edges are
    // left for the last line.
    if (edges == (Qt::LeftEdge | Qt::TopEdge) || edges == (Qt::RightEdge | Qt::BottomEdge))
        return Qt::SizeFDiagCursor;
    if (edges == (Qt::RightEdge | Qt::TopEdge) || edges == (Qt::LeftEdge | Qt::BottomEdge))
        return Qt::SizeBDiagCursor;
    return edges & (Qt::LeftEdge | Qt::RightEdge) ? Qt::SizeHorCursor : Qt::SizeVerCursor;
}

// The sign gives the side and 0 means neither: -1 and 1 make the left and bottom edges.
Qt::Edges edges(int right, int down) {
    Qt::Edges edges;
    if (right) edges |= right > 0 ? Qt::RightEdge : Qt::LeftEdge;
    if (down) edges |= down > 0 ? Qt::BottomEdge : Qt::TopEdge;
    return edges;
}

DropEvent dropped(const QDropEvent& event) {
    DropEvent drop{.at = point(event.position())};
    // Addresses that aren't local files are passed over; if no file is left, the text of the drop
    // is used instead.
    for (const QUrl& address : event.mimeData()->urls())
        if (address.isLocalFile()) drop.files.push_back(address.toLocalFile().toStdString());
    if (drop.files.empty()) drop.text = event.mimeData()->text().toStdString();
    return drop;
}

class PlatformWindow;

class Surface : public QWindow {
public:
    explicit Surface(PlatformWindow& owner) : owner_(owner) {}
    bool event(QEvent* event) override;

private:
    PlatformWindow& owner_;
};

class PlatformWindow : public SceneWindow {
public:
    // Flags, format and surface type must be settled before the platform window is created, so
    // nothing in here shows the surface; begin() does.
    explicit PlatformWindow(const WindowOptions& options)
        : SceneWindow(options), options_(options), surface_(std::make_unique<Surface>(*this)) {
        Qt::WindowFlags flags = options.on_top ? Qt::Tool | Qt::WindowStaysOnTopHint : Qt::Window;
        // The cast gives null if the other window is gone or of another kind, and the usual flags
        // then stay.
        if (const auto owner = std::dynamic_pointer_cast<PlatformWindow>(options.beside.lock());
            owner && on_wayland()) {
            flags = Qt::ToolTip;  // the only kind that has a place there; its owner has the keys
            surface_->setTransientParent(owner->surface_.get());
        }
        if (options.own_frame) flags |= Qt::FramelessWindowHint;
        if (!options.takes_focus) flags |= Qt::WindowDoesNotAcceptFocus;
        surface_->setFlags(flags);
        QSurfaceFormat format;
        format.setAlphaBufferSize(options.transparent ? 8 : 0);  // unsaid, it may become transparent
        surface_->setFormat(format);
        surface_->setTitle(QString::fromStdString(options.title));
        const QScreen* screen = QGuiApplication::primaryScreen();
        const QRect room = screen ? screen->availableGeometry() : QRect();
        QSize size(std::lround(width()), std::lround(height()));
        // A resizable window shrinks to the free part of the screen: 1200 by 900 becomes 1024 by
        // 768 where no more is free. A fixed one keeps its size, as its contents can't adapt.
        if (options.resizable && screen) size = size.boundedTo(room.size());
        surface_->resize(size);
        surface_->setMinimumSize(QSize(std::lround(options.min_width), std::lround(options.min_height)));
        // Equal least and greatest sizes are what stops the desktop from resizing it; they replace
        // the minimum set above.
        if (!options.resizable) {
            surface_->setMinimumSize(size);
            surface_->setMaximumSize(size);
        }
        if (options.place)
            set_place(*options.place);
        else if (screen)
            surface_->setPosition(room.x() + std::max(0, (room.width() - size.width()) / 2),
                                  room.y() + std::max(0, (room.height() - size.height()) / 2));
        // Both calls set the surface type, so they belong before the first show().
        output_ = gpu_output(*surface_);
        if (!output_) output_ = raster_output(*surface_);
    }

    void begin(View view) override {
        // The view goes in first, because showing the surface brings an Expose event, and that
        // draws.
        SceneWindow::begin(std::move(view));
        surface_->show();
    }

    void closed() override {
        // The output refers to the surface and may need it to clean up, so it goes first.
        output_.reset();
        surface_.reset();
    }

    float scale() const override { return static_cast<float>(surface_ ? surface_->devicePixelRatio() : 1); }
    bool maximised() const override { return has_state(Qt::WindowMaximized); }
    bool fullscreen() const override { return has_state(Qt::WindowFullScreen); }
    void set_title(std::string title) override {
        if (surface_) surface_->setTitle(QString::fromStdString(title));
    }
    void activate() override {
        if (!surface_) return;
        // Only the minimised bit is cleared, so a window that was maximised comes back maximised.
        if (has_state(Qt::WindowMinimized))
            surface_->setWindowStates(surface_->windowStates() & ~Qt::WindowMinimized);
        surface_->raise();
        surface_->requestActivate();
    }
    void minimise() override {
        if (surface_) surface_->setWindowStates(surface_->windowStates() | Qt::WindowMinimized);
    }
    void toggle_maximised() override {
        if (surface_) maximised() ? surface_->showNormal() : surface_->showMaximized();
    }
    void begin_move() override {
        if (surface_) surface_->startSystemMove();
    }
    void begin_resize(int right, int down) override {
        if (surface_ && (right || down)) surface_->startSystemResize(edges(right, down));
    }
    std::optional<Point> place() const override {
        // Wayland doesn't tell a window where it is, so there is no answer to give.
        if (!surface_ || on_wayland()) return {};
        return point(surface_->position());
    }
    void set_place(Point place) override {
        if (surface_) surface_->setPosition(std::lround(place.x), std::lround(place.y));
    }
    void set_shape(std::vector<Box> parts) override {
        QRegion region;
        // Parts are rounded outwards to whole units, so that none loses its edge.
        for (const Box& part : parts)
            region += QRectF(part.x, part.y, part.width, part.height).toAlignedRect();
        if (surface_ && surface_->mask() != region) surface_->setMask(region);
    }
    void on_moved(std::function<void()> f) override { moved_ = std::move(f); }
    void resize(float width, float height) override {
        if (surface_) surface_->resize(std::lround(width), std::lround(height));
    }

    std::optional<Moment> settle() override {
        // The result is the time at which this window wants to be asked again. While nothing of it
        // shows there is none: the next Expose draws.
        if (!surface_ || !surface_->isExposed()) return {};
        if (active()) update_input_method(scene_->text_client());
        // Without a new frame or a full repaint to do, only the scene's own next moment matters.
        if (!now().needs_frame() && !all_) return scene_->next_wake();
        if (on_wayland()) {
            surface_->requestUpdate();  // comes when the screen is ready for it
            return {};
        }
        // Elsewhere the frames are spaced here, counted from the start of the last one: at 60 Hz
        // the next is due 16.7 ms after it, and an earlier call only returns that time.
        const Moment next = last_frame_ + frame_time();
        if (loop::now() < next) return next;
        draw();
        // Drawing may leave the scene in need of yet another frame, as a running animation does,
        // so it is asked again.
        return scene_->needs_frame() ? std::optional(last_frame_ + frame_time()) : scene_->next_wake();
    }

    // What Qt tells. False: it may do with the event what it does by itself.
    bool handle(QEvent& event) {
        switch (event.type()) {
            case QEvent::Expose:
                // Expose also comes when the window is hidden, and then there is nothing to paint.
                if (!surface_->isExposed()) return true;
                // Mostly the whole picture is still there.
                all_ = all_ || !output_->show_again();
                draw();
                return true;
            case QEvent::UpdateRequest: draw(); return true;
            case QEvent::Resize:
                set_size(static_cast<float>(surface_->width()), static_cast<float>(surface_->height()));
                // This only marks the picture as stale; painting waits for settle() or an Expose,
                // so several resizes in a row can share one frame.
                all_ = true;
                return true;
            case QEvent::Move:
                // Posted rather than called, so that the listener doesn't run in the middle of
                // Qt's own handling of the move.
                if (moved_) post(moved_);
                return false;
            case QEvent::WindowStateChange: scene_->view_changed(); return true;
            case QEvent::FocusIn:
            case QEvent::FocusOut: set_active(event.type() == QEvent::FocusIn); return true;
            case QEvent::Close:
                // Ignoring the event keeps Qt from closing the surface by itself; close() takes
                // over from here.
                event.ignore();
                close();
                return true;
            case QEvent::MouseButtonPress: press(static_cast<QMouseEvent&>(event)); return true;
            case QEvent::MouseButtonDblClick: return true;  // comes after the press that it tells of
            case QEvent::MouseMove: move(static_cast<QMouseEvent&>(event)); return true;
            case QEvent::MouseButtonRelease: release(static_cast<QMouseEvent&>(event)); return true;
            case QEvent::Leave: now().pointer_left(); return true;
            case QEvent::Wheel: wheel(static_cast<QWheelEvent&>(event)); return true;
            case QEvent::KeyPress:
                // Whether the key was used goes into the event's accepted flag; the event counts
                // as handled in both cases.
                event.setAccepted(now().key(key_event(static_cast<QKeyEvent&>(event))));
                return true;
            case QEvent::KeyRelease: {
                const auto& key = static_cast<QKeyEvent&>(event);
                // A key that is held is told as if it were let go again and again.
                event.setAccepted(!key.isAutoRepeat() && now().key_up(key_event(key)));
                return true;
            }
            case QEvent::NativeGesture: {
                // The value is a relative change: 0.05 gives a factor of 1.05. The lower bound
                // keeps it positive, since -1.5 would otherwise make -0.5.
                const auto& gesture = static_cast<QNativeGestureEvent&>(event);
                if (gesture.gestureType() != Qt::ZoomNativeGesture) return false;
                return now().pinch({.at = point(gesture.position()),
                                    .factor = std::max(0.1f, 1 + static_cast<float>(gesture.value())),
                                    .with = modifiers(gesture.modifiers())});
            }
            case QEvent::InputMethodQuery:
                answer_input_method(static_cast<QInputMethodQueryEvent&>(event), now().text_client().get());
                return true;
            case QEvent::InputMethod:
                // Without a text client there is nobody to type to, and the event is dropped.
                if (auto client = now().text_client()) {
                    follow_input_method(static_cast<QInputMethodEvent&>(event), *client);
                    scene_->view_changed();
                }
                return true;
            case QEvent::DragEnter:
            case QEvent::DragMove: {
                auto& drag = static_cast<QDragMoveEvent&>(event);
                // The answer tells the source of the drag whether a drop here would be taken.
                now().drag_over(dropped(drag)) ? drag.acceptProposedAction() : drag.ignore();
                return true;
            }
            case QEvent::DragLeave: now().drag_left(); return true;
            case QEvent::Drop: {
                auto& drop = static_cast<QDropEvent&>(event);
                now().drop(dropped(drop)) ? drop.acceptProposedAction() : drop.ignore();
                return true;
            }
            default: return false;
        }
    }

private:
    static bool on_wayland() {
        // The platform can't change while the program runs, so it is asked only once.
        static const bool answer = QGuiApplication::platformName().startsWith("wayland");
        return answer;
    }
    bool has_state(Qt::WindowState state) const { return surface_ && surface_->windowStates() & state; }

    Moment::duration frame_time() const {
        // The clamp guards against odd rates: 144 Hz gives 6944 µs, a reported 0 counts as 30 Hz
        // and gives 33333 µs, and above 240 Hz it stays at 4166 µs.
        const double rate = surface_->screen() ? surface_->screen()->refreshRate() : 60;
        return std::chrono::microseconds(static_cast<int>(1e6 / std::clamp(rate, 30.0, 240.0)));
    }

    void draw() {
        // Reached from settle(), Expose and UpdateRequest, so it tests again whether there is a
        // visible surface.
        if (!surface_ || !surface_->isExposed()) return;
        last_frame_ = loop::now();
        // Canvases are in logical units, so comparing them wouldn't reveal a change of scale; the
        // whole window is painted instead.
        const float before = std::exchange(painted_scale_, scale());
        if (before != painted_scale_) all_ = true;
        std::vector<Box> where;
        if (now().needs_frame()) {
            const Canvas& canvas = scene_->frame();
            // The comparison needs the old canvas and must come before the assignment. With all_
            // set it would be wasted work.
            if (!all_) where = changes(canvas_, canvas);
            canvas_ = canvas;
            if (!on_edge_) set_cursor(shape(scene_->cursor()));  // other things may lie under the pointer now
        }
        const Moment seen = loop::now();
        // The mark is cleared and the whole window takes the place of any list. If it wasn't set
        // and no new frame came or nothing differs, the list is empty and nothing is painted.
        if (std::exchange(all_, false)) where = {{0, 0, width(), height()}};
        if (where.empty()) return;

        // all_ is already cleared at this point; use_raster() sets it again so that the new output
        // starts with a full picture.
        if (!output_->show(canvas_, painted_scale_, where)) return use_raster();
        trace("frame", "{} areas; view and layout {} µs, painting {} µs", where.size(),
              microseconds(seen - last_frame_), microseconds(loop::now() - seen));
    }

    // The window is made anew, which can't happen while it is told of an event.
    void use_raster() {
        // The task holds only a weak pointer, and the window may be closed before it runs, hence
        // both tests.
        post([weak = weak_from_this()] {
            auto self = std::static_pointer_cast<PlatformWindow>(weak.lock());
            if (!self || !self->surface_) return;
            // The order matters: the old output cleans up while its window still exists, then the
            // platform window goes, and the new surface type takes effect when show() creates it
            // again.
            self->output_.reset();
            self->surface_->destroy();
            self->output_ = raster_output(*self->surface_);
            self->all_ = true;
            self->surface_->show();
        });
    }

    // The edges that a press here takes hold of.
    Qt::Edges edges_at(Point at) const {
        // With a frame from the desktop, or when its size is fixed or fills the screen, the window
        // has no edges to take hold of.
        if (!options_.own_frame || !options_.resizable || maximised() || fullscreen()) return {};
        auto side = [](float place, float size, float reach) {
            return place < reach ? -1 : place >= size - reach ? 1 : 0;
        };
        // First the pointer must be within 5 of some edge; only then do corners reach out to 14.
        // In a window of 400 by 300, (3, 10) is the left edge and then the top left corner, while
        // (10, 10) is nothing.
        int x = side(at.x, width(), kEdge), y = side(at.y, height(), kEdge);
        if (x || y) x = side(at.x, width(), kCorner), y = side(at.y, height(), kCorner);
        return edges(x, y);
    }

    void press(const QMouseEvent& event) {
        const Point at = point(event.position());
        const PointerEvent::Button which = button(event.button());
        if (which == PointerEvent::none) return;
        // A press on the rim goes to the desktop, and the scene never learns of it.
        if (Qt::Edges edges = edges_at(at); edges && which == PointerEvent::left) {
            surface_->startSystemResize(edges);
            return;
        }
        const int interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
        // Time is measured from the last press, not the first: with an interval of 400 ms, presses
        // at 0, 300 and 600 ms count 1, 2 and 3. Another button, or 4 pixels of distance, starts
        // again at 1.
        const bool again = which == pressed_ && event.timestamp() - pressed_time_ < ulong(interval) &&
                           distance(at, pressed_at_) < kDragStart;
        clicks_ = again ? clicks_ + 1 : 1;
        pressed_ = which, pressed_time_ = event.timestamp(), pressed_at_ = at;
        const bool taken =
            now().press({.at = at, .button = which, .clicks = clicks_, .with = modifiers(event.modifiers())});
        // The scene has the first say; the window follows only a left press that nothing took, at
        // a place the scene names for dragging.
        drags_ = !taken && which == PointerEvent::left && scene_->drags_window(at);
        if (drags_ && clicks_ == 2 && options_.resizable) {
            // Otherwise a slight movement after the double click would drag the window that has
            // just changed its size.
            drags_ = false;
            toggle_maximised();
        }
    }

    void move(const QMouseEvent& event) {
        const Point at = point(event.position());
        // Moving from (100, 100) to (102, 103) is 3.6 pixels and still a click; (103, 103) is 4.2
        // and starts the drag.
        if (drags_ && distance(at, pressed_at_) >= kDragStart) {
            // The scene was told of the press, so it gets a release here, with 0 clicks, before
            // the desktop takes the pointer over.
            drags_ = false;
            // The release goes to the desktop.
            now().release({.at = at, .button = PointerEvent::left, .clicks = 0});
            surface_->startSystemMove();
            return;
        }
        now().move({.at = at, .button = held(event.buttons()), .with = modifiers(event.modifiers())});
        // While a button is held the rim doesn't count, so a selection dragged across it keeps its
        // cursor.
        const Qt::Edges edges = event.buttons() ? Qt::Edges() : edges_at(at);
        // draw() reads this, so that a new frame doesn't replace the resize cursor with the
        // scene's.
        on_edge_ = edges;
        set_cursor(edges ? shape(edges) : shape(scene_->cursor()));
    }

    void release(const QMouseEvent& event) {
        drags_ = false;
        const PointerEvent::Button which = button(event.button());
        if (which == PointerEvent::none) return;
        now().release({.at = point(event.position()),
                       .button = which,
                       .clicks = clicks_,
                       .with = modifiers(event.modifiers())});
        // What was held may have had its own cursor, and no move needs to follow the release, so
        // it is asked for again here.
        set_cursor(shape(scene_->cursor()));
    }

    void wheel(const QWheelEvent& event) {
        WheelEvent wheel{.at = point(event.position()), .with = modifiers(event.modifiers())};
        // Elsewhere the pixels aren't told, or made up.
        if (on_wayland() && !event.pixelDelta().isNull()) {
            wheel.pixels = point(event.pixelDelta());
        } else {
            // Qt gives 120 for one notch of a common wheel, so that is 1 line, and a finer wheel's
            // 30 is a quarter.
            wheel.lines = point(QPointF(event.angleDelta()) / 120);
        }
        now().wheel(wheel);
    }

    void set_cursor(Qt::CursorShape cursor) {
        // Qt is told only when the shape differs from the last one, as this runs at each move and
        // each frame.
        if (std::exchange(cursor_, cursor) != cursor) surface_->setCursor(cursor);
    }

    WindowOptions options_;
    std::unique_ptr<Surface> surface_;
    std::unique_ptr<Output> output_;
    // Kept for two uses: finding what changed in the next frame, and painting again when the scene
    // has nothing new.
    Canvas canvas_;  // as it is on the screen
    float painted_scale_ = 0;
    bool all_ = true;  // the window must be painted anew
    // When the last draw() began, not when it ended, so painting time doesn't stretch the gap
    // between frames.
    Moment last_frame_;

    // Starts as none, which press() turns away, so the first press can't count as a repeated one.
    PointerEvent::Button pressed_ = PointerEvent::none;
    Point pressed_at_;
    ulong pressed_time_ = 0;
    int clicks_ = 0;
    bool drags_ = false;  // the pressed pointer takes the window along once it moves
    Qt::CursorShape cursor_ = Qt::ArrowCursor;
    bool on_edge_ = false;  // the pointer: it would change the window's size
    std::function<void()> moved_;
};

bool Surface::event(QEvent* event) {
    // The result decides whether Qt's own handling in QWindow::event() follows below.
    const bool handled = owner_.handle(*event);
    // Frames come when the events that wait are handled.
    if (handled && event->type() != QEvent::UpdateRequest) loop::wake();
    return handled || QWindow::event(event);
}

}  // namespace

// It must be owned by a shared pointer, because use_raster() relies on weak_from_this().
std::shared_ptr<SceneWindow> platform_window(const WindowOptions& options) {
    return std::make_shared<PlatformWindow>(options);
}

}  // namespace zelk::ui
