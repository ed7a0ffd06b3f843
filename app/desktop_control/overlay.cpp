/*
 * Draws the agent's pointer, messages and marks in a window over the whole screen that takes no
 * clicks. run_overlay reads JSON commands from standard input, one a line, and hands them to
 * Overlay::apply, which only sets goals and end times. A timer then drives tick, which moves the
 * state towards those goals and asks for a repaint of what changed; paintEvent draws from that
 * state. With a compositor the window is transparent and has a glowing edge. Without one it is cut
 * to the shape of what is drawn. When everything has faded, the timer stops until the next
 * command.
 */
#include "app/desktop_control/overlay.h"

#include <dlfcn.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <QBitmap>
#include <QElapsedTimer>
#include <QFontDatabase>
#include <QGuiApplication>
#include <QPaintEvent>
#include <QPainter>
#include <QPainterPath>
#include <QRasterWindow>
#include <QScreen>
#include <QSocketNotifier>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "app/assets/assets.h"
#include "base/files/file.h"
#include "base/free_with.h"

namespace zelk::app {
namespace {

const QColor kPrimary(47, 110, 245), kBright(59, 130, 246), kSky(96, 165, 250), kIce(125, 211, 252),
    kPale(186, 230, 253), kPaper(248, 252, 255), kInk(15, 23, 42);

constexpr double kRound = 2 * M_PI;
constexpr int kTickMs = 24, kShapeTickMs = 40;  // a new shape costs twice as much

// Replaces the colour's alpha, given from 0 to 255; values outside are clamped, so callers can
// multiply freely.
QColor faded(QColor colour, double alpha) {
    colour.setAlpha(std::clamp(int(alpha), 0, 255));
    return colour;
}
// Above 0 and up to 1 it is a share of the whole, otherwise a length: of 1000, 0.5 gives 500, 3
// gives 3 and 1200 gives 1000.
double sized(double value, double whole) {
    return value > 0 && value <= 1 ? value * whole : std::clamp(value, 0.0, whole);
}

// Whether windows may be see-through: else a full one would black out the desktop.
bool has_compositor() {
    // xcb_connect returns an object even when it fails, and that too has to be disconnected, so
    // the owner takes it before the check.
    const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> server(xcb_connect(nullptr, nullptr));
    if (xcb_connection_has_error(server.get())) return false;
    // By convention a compositor owns this selection for screen 0; a selection without an owner
    // means that none is running.
    constexpr std::string_view kName = "_NET_WM_CM_S0";
    const auto asked = xcb_intern_atom(server.get(), 0, kName.size(), kName.data());
    const std::unique_ptr<xcb_intern_atom_reply_t, FreeWith<std::free>> atom(
        xcb_intern_atom_reply(server.get(), asked, nullptr));
    if (!atom) return false;
    const std::unique_ptr<xcb_get_selection_owner_reply_t, FreeWith<std::free>> owner(
        xcb_get_selection_owner_reply(server.get(), xcb_get_selection_owner(server.get(), atom->atom),
                                      nullptr));
    return owner && owner->owner != XCB_NONE;
}

// Hides the desktop's own pointer while ours stands for it.
class RealPointer {
public:
    // The libraries are looked up at run time. If one of them, a function or the display is
    // missing, display_ stays null and hide() does nothing.
    RealPointer() {
        void *x = ::dlopen("libX11.so.6", RTLD_NOW), *fixes = ::dlopen("libXfixes.so.3", RTLD_NOW);
        if (!x || !fixes) return;
        const auto open = reinterpret_cast<void* (*)(const char*)>(::dlsym(x, "XOpenDisplay"));
        const auto version =
            reinterpret_cast<int (*)(void*, int*, int*)>(::dlsym(fixes, "XFixesQueryVersion"));
        root_of_ = reinterpret_cast<unsigned long (*)(void*)>(::dlsym(x, "XDefaultRootWindow"));
        flush_ = reinterpret_cast<int (*)(void*)>(::dlsym(x, "XFlush"));
        hide_ = reinterpret_cast<void (*)(void*, unsigned long)>(::dlsym(fixes, "XFixesHideCursor"));
        show_ = reinterpret_cast<void (*)(void*, unsigned long)>(::dlsym(fixes, "XFixesShowCursor"));
        int major = 4, minor = 0;
        if (open && version && root_of_ && flush_ && hide_ && show_) display_ = open(nullptr);
        // Hiding the pointer came with version 4 of XFixes. The query replaces major with what the
        // server agrees to, so it is checked afterwards.
        if (display_ && (!version(display_, &major, &minor) || major < 4)) display_ = nullptr;
    }
    // Gives the desktop its pointer back when the overlay ends normally.
    ~RealPointer() { hide(false); }
    bool hidden() const { return hidden_; }
    void hide(bool wanted) {
        // A repeated wish sends nothing, since the server counts hides and one show must undo
        // them. Without a display hidden_ stays false, and paint_pointer then draws a ring around
        // the real pointer instead of an arrow.
        if (!display_ || std::exchange(hidden_, wanted) == wanted) return;
        (wanted ? hide_ : show_)(display_, root_of_(display_));
        // Nothing else reads or writes on this connection, so without a flush the request would
        // wait in its buffer.
        flush_(display_);
    }

private:
    void* display_ = nullptr;
    unsigned long (*root_of_)(void*) = nullptr;
    int (*flush_)(void*) = nullptr;
    void (*hide_)(void*, unsigned long) = nullptr;
    void (*show_)(void*, unsigned long) = nullptr;
    bool hidden_ = false;
};

// Age is in seconds and may start below 0, which delays the ripple: paint_ripples skips it until
// then.
struct Ripple {
    QPointF at;
    double age = 0;
    bool strong = false;
    double lasts() const { return strong ? 0.52 : 0.40; }
};
// With a size, at is the top left corner of a box; without one it is the centre of a circle. Both
// times are in seconds, and since is on the overlay's own clock.
struct Callout {
    QPointF at;
    QSizeF size;
    QString label;
    double since = 0, lasts = 6;
};

class Overlay : public QRasterWindow {
public:
    Overlay() : see_through_(has_compositor()) {
        setTitle("Zelk Computer Use Overlay");
        // The window manager is bypassed so that it neither frames nor places the window; clicks
        // and focus go to what lies below.
        setFlags(Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::BypassWindowManagerHint |
                 Qt::WindowDoesNotAcceptFocus | Qt::WindowTransparentForInput);
        QSurfaceFormat format;
        format.setAlphaBufferSize(8);
        setFormat(format);
        // Set before the window is first shown, as it would otherwise cover the desktop in black
        // until the first shape is ready.
        if (!see_through_) setMask(kNowhere);
        time_.start();
        timer_.setInterval(see_through_ ? kTickMs : kShapeTickMs);
        QObject::connect(&timer_, &QTimer::timeout, [this] { tick(); });
    }

    // Takes one command. Apart from quit and hide, each wakes the overlay, resets its idle time
    // and may move the pointer, even if its op is unknown.
    void apply(json::Value command) {
        const std::string_view op = command["op"].text();
        if (op == "quit") return QGuiApplication::quit();
        if (op == "hide") {
            // Only the goal becomes 0: the timer runs on, and tick fades the picture out and hides
            // the window.
            active_ = false, wanted_ = 0;
            pointer_.hide(false);
            pill_.clear(), callout_.reset(), drag_until_ = 0;
            return;
        }
        const double now = seconds();
        // had_place keeps the state from before this command. A position counts only with both x
        // and y.
        const bool had_place = has_place_, placed = command["x"].number() && command["y"].number();
        active_ = true, wanted_ = 1, last_ = now;
        // Set before lasting() is called below, which may raise it for a message that stays
        // longer.
        idle_ = command["timeout"].number().value_or(12);
        if (!command["status"].text().empty()) label_ = text(command["status"], 32);
        // Must come before point() and sized(), which calculate with the window's width and
        // height.
        fit_screen();
        if (placed) {
            target_ = point(command, "x", "y");
            // The first position is taken at once; later ones are reached by gliding there from
            // place_.
            if (!had_place) place_ = target_, speed_ = {};
            has_place_ = true;
        } else if (!had_place) {
            // Until a position is known the pointer waits at the upper right: at (840, 112) in a
            // window of 1000 by 800.
            place_ = target_ = QPointF(0.84 * width(), 0.14 * height());
        }
        const bool clicks = op.ends_with("click");
        // Each such command renews the 1.5 seconds; tick shows the real pointer again when they
        // are over.
        if (placed && (clicks || op == "move" || op == "drag")) hide_until_ = now + 1.5, pointer_.hide(true);
        if (clicks) {
            ripples_.push_back({target_, 0, op == "double_click"});
            // The second ring starts 0.09 seconds after the first, as its age has to climb to 0.
            if (op == "double_click") ripples_.push_back({target_, -0.09, false});
            bounce_ = 1;
        }
        // The maximum keeps a weaker command from cutting short the stronger pulse before it.
        pulse_ = std::max(pulse_, clicks || op == "callout" || op == "highlight" || op == "point" ? 1 : 0.72);
        if (op == "drag") {
            // The first point is where the drag begins. Without to_x both ends are the same, and
            // paint_drag still draws a small box.
            drag_ = {target_, command["to_x"].number() ? point(command, "to_x", "to_y") : target_};
            drag_until_ = now + 1.4;
            // From here on the pointer heads for the end of the drag, while drag_ keeps both ends
            // for the box.
            target_ = drag_.second;
        }
        if (op == "pill") {
            pill_ = text(command["text"], 96);
            pill_until_ = now + lasting(command, 5.5);
        }
        if (op == "callout" || op == "highlight" || op == "point") {
            // A missing width or height becomes 0, which makes the callout a circle.
            const QSizeF size(sized(command["w"].number().value_or(0), width()),
                              sized(command["h"].number().value_or(0), height()));
            const QPointF at = placed ? target_ : QPointF(0.5 * width(), 0.5 * height());
            callout_ = {at, size, text(command["text"], 72), now, lasting(command, 6)};
            // The pointer goes to the middle of the box: at x 100 with a width of 200 it heads for
            // 200.
            target_ = at + QPointF(size.width() / 2, size.height() / 2);
            has_place_ = true;
            ripples_.push_back({target_, 0, true});
        }
        still_ = -1;  // what is new is painted at once
        if (!isVisible()) show(), raise();
        // After a rest before_ is old; without a new value the first tick would take its longest
        // step.
        if (!timer_.isActive()) before_ = seconds(), timer_.start();
    }

protected:
    // Each new shape uncovers a part of this window, and Qt would paint the whole screen for it. The next
    // tick paints what is seen.
    bool event(QEvent* event) override {
        // Returning true marks the paint event as handled. update() arrives as another kind of
        // event, so the repaints that tick asks for still reach paintEvent.
        return (!see_through_ && event->type() == QEvent::Paint) || QRasterWindow::event(event);
    }
    void paintEvent(QPaintEvent*) override {  // what is to be painted is transparent by now
        if (alpha_ <= 0.004) return;
        QPainter p(this);
        if (see_through_) paint_aura(p);
        paint_things(p);
    }

private:
    // A window without any shape would be a whole one.
    static inline const QRegion kNowhere{-2, -2, 1, 1};

    // Later things cover earlier ones. The callout must also come before the pointer, which reads
    // told_ to see whether its label would lie on the callout's words.
    void paint_things(QPainter& p) {
        p.setRenderHint(QPainter::Antialiasing);
        paint_drag(p);
        paint_callout(p);
        paint_pill(p);
        paint_ripples(p);
        paint_pointer(p);
    }
    // Where something can be seen well: of the rest nothing may be there on a desktop that shows it black.
    QRegion solid_parts(const QRegion& where) {
        // Paints each part into a picture of its own and turns the alpha into a mask. The painter
        // is shifted for it: with a part at (280, 40), something at (300, 50) lands at (20, 10),
        // and the mask is moved back afterwards.
        QRegion solid;
        for (const QRect& part : where) {
            QImage picture(part.size(), QImage::Format_ARGB32_Premultiplied);
            picture.fill(Qt::transparent);
            QPainter p(&picture);
            p.translate(-part.topLeft());
            paint_things(p);
            // The painter has to let go of the picture before its pixels are read.
            p.end();
            solid += QRegion(QBitmap::fromImage(picture.createAlphaMask())).translated(part.topLeft());
        }
        return solid.isEmpty() ? kNowhere : solid;
    }

    double seconds() const { return double(time_.nsecsElapsed()) / 1e9; }

    // Line breaks and runs of spaces become single spaces before the text is cut, so a label stays
    // on one line.
    static QString text(json::Value value, int most) {
        return QString::fromUtf8(value.text()).simplified().left(most);
    }
    // How long it stays, and the whole overlay with it.
    double lasting(json::Value command, double usual) {
        // At least 1 and at most 20 seconds. The overlay outlasts the message by 1.5 seconds: a
        // ttl of 20 raises idle_ to 21.5.
        const double time = std::clamp(command["ttl"].number().value_or(usual), 1.0, 20.0);
        idle_ = std::max(idle_, time + 1.5);
        return time;
    }
    // Both values from 0 to 1 are shares of the window; if either is outside, both are screen
    // pixels. In a window 1000 wide with a pixel ratio of 2, 0.5 gives 500 and 960 gives 480. So
    // (1, 1) is the far corner, not a pixel.
    QPointF point(json::Value command, const char* x, const char* y) const {
        const double across = command[x].number().value_or(0.5), down = command[y].number().value_or(0.5);
        // Infinity and NaN would spoil the position for good, since each tick calculates from the
        // last one, so the goal stays where it was.
        if (!std::isfinite(across) || !std::isfinite(down)) return target_;
        if (across >= 0 && across <= 1 && down >= 0 && down <= 1) return {across * width(), down * height()};
        // The screen's own pixels, whatever size things have there.
        return {std::clamp(across / devicePixelRatio(), 0.0, width() - 1.0),
                std::clamp(down / devicePixelRatio(), 0.0, height() - 1.0)};
    }
    void fit_screen() {
        if (const QScreen* screen = QGuiApplication::primaryScreen();
            screen && geometry() != screen->geometry())
            setGeometry(screen->geometry());
    }

    void tick() {
        // A step counts as 50 ms at most. After a stall the true time would throw the pointer far
        // past its goal.
        const double now = seconds(), dt = std::clamp(now - std::exchange(before_, now), 0.001, 0.05);
        if (now > hide_until_) pointer_.hide(false);
        if (now > pill_until_) pill_.clear();
        if (callout_ && now > callout_->since + callout_->lasts) callout_.reset();
        if (active_ && now - last_ > idle_) active_ = false, wanted_ = 0;
        // Goes a part of the remaining way each time, faster in than out: in 24 ms about 14 % of
        // it when appearing and 8 % when fading.
        alpha_ += (wanted_ - alpha_) * std::min(1.0, dt * (wanted_ > alpha_ ? 6 : 3.4));
        // Such steps never quite arrive. Without this jump moves() would go on seeing a change.
        if (std::abs(wanted_ - alpha_) < 0.005) alpha_ = wanted_;
        // A damped spring: the first term pulls to the goal, the second brakes. From rest, 100
        // pixels away, a step of 24 ms gives a speed of 720 and moves the pointer by about 17
        // pixels.
        speed_ += ((target_ - place_) * 300 - speed_ * 27) * dt;
        place_ += speed_ * dt;
        // Above 32 pixels a second the trail gains a point each tick; below, it loses its oldest,
        // so it shrinks away after a stop. It holds nine at most.
        if (std::hypot(speed_.x(), speed_.y()) > 32)
            trail_.push_back(place_);
        else if (!trail_.empty())
            trail_.erase(trail_.begin());
        if (trail_.size() > 9) trail_.erase(trail_.begin());
        bounce_ = std::max(0.0, bounce_ - dt * 4.5);
        pulse_ = std::max(0.0, pulse_ - dt * 2);
        for (Ripple& ripple : ripples_) ripple.age += dt;
        std::erase_if(ripples_, [](const Ripple& ripple) { return ripple.age >= ripple.lasts(); });
        // Comes before the check below, so that the last state is still passed on for painting.
        repaint_changed();
        if (alpha_ > 0.004 || wanted_ > 0 || !ripples_.empty()) return;
        timer_.stop();
        // Hidden, not closed: the next command shows the same window and starts the timer again.
        hide();
    }

    // Tells whether the next picture would differ. A callout without a size pulses all the time,
    // so it is never steady; a box is, except for 0.4 seconds at either end. A pointer without a
    // place bobs and counts as moving.
    bool moves() const {
        const double now = seconds(), fades = 0.4;
        const bool steady_callout =
            !callout_ || (!callout_->size.isEmpty() && now > callout_->since + fades &&
                          now < callout_->since + callout_->lasts - fades);
        return alpha_ != wanted_ || !has_place_ || std::hypot(speed_.x(), speed_.y()) > 1 ||
               !trail_.empty() || !ripples_.empty() || bounce_ > 0 || now < drag_until_ || !steady_callout ||
               (!pill_.isEmpty() && now > pill_until_ - fades);
    }

    // Only what moves, and what moved a moment ago: a whole screen each time would cost a core.
    void repaint_changed() {
        constexpr int kSeldom = 8;
        // At rest a full round comes every eighth tick, about every 192 ms with a compositor.
        // still_ counts only at rest, and the -1 from apply() becomes 0 here, which lets the new
        // picture through at once.
        if (!moves() && ++still_ % kSeldom) return repaint_aura({});
        QRegion now;
        const auto around = [&](QPointF at, int reach) {
            // The reach must cover what the paint methods draw there, or edges would be cut off or
            // left behind. A strong ripple grows to 45 plus its line, so 52 is enough; widen these
            // when a drawing grows.
            now += QRect(int(at.x()) - reach, int(at.y()) - reach, 2 * reach, 2 * reach);
        };
        now += QRect(int(place_.x()) - 260, int(place_.y()) - 60, 520, 120);
        for (QPointF at : trail_) around(at, 24);
        for (const Ripple& ripple : ripples_) around(ripple.at, 52);
        if (!pill_.isEmpty()) now += QRect(width() / 2 - 450, 0, 900, 80);
        if (callout_) {
            now += QRectF(callout_->at, callout_->size).toAlignedRect().adjusted(-30, -60, 30, 30);
            now += QRect(int(callout_->at.x() + callout_->size.width() / 2) - 660, int(callout_->at.y()) - 66,
                         1320, int(callout_->size.height()) + 132);
        }
        if (seconds() < drag_until_)
            now += QRectF(drag_.first, drag_.second).normalized().toAlignedRect().adjusted(-9, -9, 9, 9);
        now &= QRect(0, 0, width(), height());
        // The shape is changed before the repaint is asked for, and only if it differs, as each
        // change costs the server work.
        if (!see_through_)
            if (const QRegion solid = solid_parts(now); solid != mask()) setMask(solid);
        // Adds the region of the last round, so that things are also wiped from where they were,
        // and keeps this round's region for the next.
        now += std::exchange(painted_, now);
        repaint_aura(now);
    }

    void repaint_aura(QRegion now) {
        // Every fourth tick, about every 96 ms, the frame along the edges is added. At its deepest
        // the glow has 21 + 12 + 8 = 41 lines, so 42 covers it; the two places must change
        // together.
        if (see_through_ && ++ticks_ % 4 == 0) {  // it changes slowly
            constexpr int kDeepest = 42;
            now += QRegion(0, 0, width(), height()) -
                   QRegion(kDeepest, kDeepest, width() - 2 * kDeepest, height() - 2 * kDeepest);
        }
        if (!now.isEmpty()) update(now);
    }

    // Made line by line and then laid there as it is: a gradient, or a picture that is stretched, takes
    // several times as long, and Qt wakes other threads for it.
    void paint_aura(QPainter& p) {
        const double t = seconds();
        for (int edge = 0; edge < 4; ++edge) {  // top, right, bottom, left
            // Each edge lags a quarter turn behind the one before, so the glow seems to travel
            // around the screen.
            const double wave = 0.5 + 0.5 * std::sin(2 * t - edge * M_PI / 2);
            const int depth = int(21 + 12 * wave + 8 * pulse_);
            std::vector<QRgb> lines(size_t(depth), 0);  // from the edge on
            for (int line = 0; line < depth; ++line) {
                const double way = double(line) / depth;
                // Two straight slopes that meet: from 1 at the edge down to 0.32 at 28 % of the
                // depth, then on to 0 at the inner end.
                const double left = way < 0.28 ? 1 - 0.68 * way / 0.28 : 0.32 * (1 - way) / 0.72;
                const QColor colour =
                    faded(way < 0.14 ? kBright : kSky, (55 + 36 * wave + 16 * pulse_) * alpha_ * left);
                // The strip's format expects colours already multiplied by their alpha.
                lines[size_t(line)] = qPremultiply(colour.rgba());
            }
            // lines starts at the screen's edge, but right and bottom strips are filled from the
            // inside out, so their order is turned.
            if (edge == 1 || edge == 2) std::ranges::reverse(lines);
            const bool upright = edge % 2;
            QImage strip(upright ? depth : width(), upright ? height() : depth,
                         QImage::Format_ARGB32_Premultiplied);
            for (int y = 0; y < strip.height(); ++y) {
                auto* row = reinterpret_cast<QRgb*>(strip.scanLine(y));
                // An upright strip has the same row at every height; a flat one has a single
                // colour in each row.
                if (upright)
                    std::ranges::copy(lines, row);
                else
                    std::fill_n(row, strip.width(), lines[size_t(y)]);
            }
            p.drawImage(edge == 1 ? width() - depth : 0, edge == 2 ? height() - depth : 0, strip);
        }
    }

    void paint_drag(QPainter& p) {
        if (seconds() >= drag_until_) return;
        QRectF box = QRectF(drag_.first, drag_.second).normalized();
        // A drag straight across has no height; at least 8 pixels keep its box visible.
        box.setSize(box.size().expandedTo({8, 8}));
        p.setPen(QPen(faded(kPrimary, 215 * alpha_), 2));
        p.setBrush(faded(kIce, 44 * alpha_));
        p.drawRoundedRect(box, 8, 8);
    }

    // Where it lies then.
    QRectF paint_message(QPainter& p, QPointF at, const QString& words, double alpha) {
        p.setFont(font(10, QFont::Medium));
        // The 36 leave 25 before the words for the dot, 9 after them and 2 to spare.
        const QSizeF size(p.fontMetrics().horizontalAdvance(words) + 36, p.fontMetrics().height() + 14);
        // Keeps 16 pixels to both sides. If the words are wider than the window, the inner maximum
        // keeps the upper limit from falling below the lower one, which std::clamp doesn't allow.
        const double left =
            std::clamp(at.x() - size.width() / 2, 16.0, std::max(16.0, width() - size.width() - 16));
        const QRectF box(QPointF(left, std::max(16.0, at.y() - size.height() / 2)), size);
        p.setPen(Qt::NoPen);
        p.setBrush(faded(kSky, 45 * alpha));
        p.drawRoundedRect(box.adjusted(-3, -2, 3, 4), size.height() / 2 + 3, size.height() / 2 + 3);
        p.setPen(QPen(faded(kSky, 210 * alpha), 1.25));
        p.setBrush(faded(kPaper, 244 * alpha));
        p.drawRoundedRect(box, size.height() / 2, size.height() / 2);
        p.setPen(Qt::NoPen);
        p.setBrush(faded(kPrimary, 255 * alpha));
        p.drawEllipse(QPointF(box.left() + 15, box.center().y()), 4, 4);
        p.setPen(faded(kInk, 245 * alpha));
        p.drawText(box.adjusted(25, 0, -9, 0), Qt::AlignLeft | Qt::AlignVCenter, words);
        return box;
    }

    void paint_callout(QPainter& p) {
        // Cleared before the early returns, so that a callout that is gone can't go on hiding the
        // pointer's label.
        told_ = {};
        if (!callout_) return;
        const double age = seconds() - callout_->since;
        // Appears within a sixth of a second and goes in the last third: 0.2 seconds before the
        // end it has 60 % of its strength.
        const double alpha =
            alpha_ * std::min(1.0, age * 6) * std::clamp((callout_->lasts - age) * 3, 0.0, 1.0);
        if (alpha <= 0.02) return;
        p.setPen(QPen(faded(kPrimary, 235 * alpha), 2.4));
        p.setBrush(faded(kIce, 38 * alpha));
        const QPointF at = callout_->at;
        const double top = 44;  // of what is higher the words would hide it: they stand below
        if (callout_->size.width() > 4 && callout_->size.height() > 4) {
            const QRectF box(at, callout_->size);
            p.drawRoundedRect(box, 10, 10);
            // With its top at 64 a box has its words above, at 44; with its top at 50 they would
            // be at 30, so they go below. The minimum then keeps them off the bottom edge.
            const double y = box.top() - 20 >= top ? box.top() - 20 : box.bottom() + 20;
            told_ = paint_message(p, {box.center().x(), std::min(y, height() - top)}, callout_->label, alpha);
            return;
        }
        const double reach = 18 + 4 * std::sin(5 * seconds());
        p.drawEllipse(at, reach, reach);
        told_ = paint_message(p, {at.x(), at.y() - 42 >= top ? at.y() - 42 : at.y() + 42}, callout_->label,
                              alpha);
    }

    void paint_pill(QPainter& p) {
        if (pill_.isEmpty()) return;
        // Goes in the last third of a second, so tick clears the text when nothing of it is
        // visible.
        const double alpha = alpha_ * std::clamp((pill_until_ - seconds()) * 3, 0.0, 1.0);
        if (alpha > 0.02) paint_message(p, {width() / 2.0, 36}, pill_, alpha);
    }

    void paint_ripples(QPainter& p) {
        for (const Ripple& ripple : ripples_) {
            if (ripple.age < 0) continue;
            const double k = std::min(1.0, ripple.age / ripple.lasts()), alpha = (1 - k) * 215 * alpha_;
            // Grows fast and then slows: halfway through its life a strong ring has gone 87.5 % of
            // its way, from 5 to 40 of a final 45.
            const double reach = 5 + (1 - std::pow(1 - k, 3)) * (ripple.strong ? 40 : 30);
            p.setPen(QPen(faded(kSky, alpha), 2.5 * (1 - k / 2)));
            p.setBrush(faded(kIce, 0.22 * alpha));
            p.drawEllipse(ripple.at, reach, reach);
        }
    }

    // Built once and kept. The tip lies near (0, 0), so the place the painter is moved to is the
    // spot pointed at.
    static const QPainterPath& arrow() {
        static const QPainterPath path = [] {
            QPainterPath p(QPointF(2.4, 0.7));
            p.quadTo(0.2, 0.2, 0.5, 2.5);
            p.lineTo(1.7, 20.6);
            p.quadTo(2.0, 23.8, 5.2, 22.0);
            p.cubicTo(8.3, 18.6, 10.2, 17.6, 15.6, 17.5);
            p.quadTo(20.6, 17.4, 18.6, 13.0);
            p.lineTo(4.4, 1.4);
            p.quadTo(3.4, 0.8, 2.4, 0.7);
            p.closeSubpath();
            return p;
        }();
        return path;
    }

    void paint_pointer(QPainter& p) {
        p.setPen(Qt::NoPen);
        for (size_t i = 0; i < trail_.size(); ++i) {
            // The newest point is the largest and strongest: of nine, the oldest has a radius of
            // about 2.6 and the last 6.2.
            const double share = double(i + 1) / double(trail_.size()), reach = 2.2 + 4 * share;
            p.setBrush(faded(kIce, share * 95 * alpha_));
            p.drawEllipse(trail_[i] + QPointF(6, 8), reach, reach);
        }
        p.save();
        p.translate(place_ + QPointF(0, has_place_ ? 0 : 3 * std::sin(3 * seconds())));
        // As bounce_ falls from 1 to 0 the size goes from full to 85 % and back, without a jump at
        // either end, in about 0.22 seconds.
        const double scale = 1 - 0.15 * std::sin(bounce_ * M_PI);
        // A second save, so that the shrinking ends before the label is drawn, while the shift to
        // the pointer remains.
        p.save();
        p.scale(scale, scale);
        // The arrow stands in for a hidden pointer or waits for a first place; otherwise a ring
        // marks the real one, so that there are never two arrows.
        if (pointer_.hidden() || !has_place_) {
            QLinearGradient fill(0, 0, 19, 23);
            fill.setColorAt(0, faded(kPrimary, 255 * alpha_));
            fill.setColorAt(1, faded(kBright, 255 * alpha_));
            p.setPen(QPen(faded(Qt::white, 248 * alpha_), 1.9, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
            p.setBrush(fill);
            p.drawPath(arrow());
        } else {
            p.setPen(QPen(faded(kPrimary, 235 * alpha_), 2));
            p.setBrush(Qt::NoBrush);
            p.drawEllipse(QPointF(0, 0), 10, 10);
        }
        p.restore();
        p.setFont(font(9, QFont::DemiBold));
        const QSizeF size(p.fontMetrics().horizontalAdvance(label_) + 18, p.fontMetrics().height() + 7);
        QPointF at(18, 17);
        // Near the right or bottom edge the label moves to the pointer's other side.
        if (place_.x() + at.x() + size.width() > width() - 12) at.setX(-(size.width() + 8));
        if (place_.y() + at.y() + size.height() > height() - 12) at.setY(-(size.height() + 8));
        const QRectF badge(at, size);
        // The label is measured from the pointer and told_ from the window, so one is moved before
        // they are compared. The restore matches the outer save.
        if (badge.translated(place_).intersects(told_)) return p.restore();  // which says more
        QLinearGradient fill(badge.topLeft(), badge.topRight());
        fill.setColorAt(0, faded(kPrimary, 238 * alpha_));
        fill.setColorAt(1, faded(kSky, 238 * alpha_));
        p.setPen(QPen(faded(kPale, 220 * alpha_), 1));
        p.setBrush(fill);
        p.drawRoundedRect(badge, size.height() / 2, size.height() / 2);
        p.setPen(faded(Qt::white, 252 * alpha_));
        p.drawText(badge, Qt::AlignCenter, label_);
        p.restore();
    }

    static QFont font(int size, QFont::Weight weight) {
        QFont font("Inter", size);
        font.setWeight(weight);
        return font;
    }

    const bool see_through_;
    QElapsedTimer time_;
    QTimer timer_;
    RealPointer pointer_;
    bool active_ = false, has_place_ = false;
    // alpha_ follows wanted_, which is 0 or 1. The others are seconds on the clock of time_, with
    // idle_ as a length of time.
    double alpha_ = 0, wanted_ = 0, last_ = 0, idle_ = 10, before_ = 0, hide_until_ = 0;
    QPointF place_, target_, speed_;
    std::vector<QPointF> trail_;
    double bounce_ = 0, pulse_ = 0;
    QString label_ = "Zelk", pill_;
    double pill_until_ = 0, drag_until_ = 0;
    std::pair<QPointF, QPointF> drag_;
    std::optional<Callout> callout_;
    QRectF told_;  // its words
    std::vector<Ripple> ripples_;
    QRegion painted_;
    int ticks_ = 0, still_ = 0;
};

}  // namespace

int run_overlay() {
    // Only the X server lets a window lie over all others and take no click.
    static char program[] = "zelk", option[] = "-platform", name[] = "xcb";
    // Qt keeps references to the count and the words, so both have to live as long as the
    // application.
    int count = 3;
    char* words[] = {program, option, name, nullptr};
    QGuiApplication application(count, words);
    // The window comes and goes, but the process should end only by a quit command or the end of
    // its input.
    QGuiApplication::setQuitOnLastWindowClosed(false);
    for (const char* file : {"fonts/Inter-Medium.otf", "fonts/Inter-SemiBold.otf"}) {
        const std::string_view bytes = asset(file);
        // fromRawData makes no copy, so the asset's bytes must stay in place while Qt uses them.
        // The two files supply the weights that font() is asked for.
        QFontDatabase::addApplicationFontFromData(
            QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size())));
    }
    // Needs the application to exist already, and is destroyed before it.
    Overlay overlay;
    // Holds the start of a line whose rest hasn't come yet.
    std::string unread;
    QSocketNotifier input(0, QSocketNotifier::Read);
    QObject::connect(&input, &QSocketNotifier::activated, [&] {
        char room[4096];
        const ssize_t got = ::read(0, room, sizeof room);
        // At the end of the input, or on an error, the overlay quits, so it doesn't outlive the
        // program that writes to it.
        if (got <= 0) return QGuiApplication::quit();
        unread.append(room, size_t(got));
        // One read may bring several lines or half of one. Each whole line is applied and removed,
        // lines that aren't JSON are skipped, and the rest waits for the next read.
        for (size_t end; (end = unread.find('\n')) != unread.npos; unread.erase(0, end + 1))
            if (const auto command = json::Document::parse(unread.substr(0, end)))
                overlay.apply(command->root());
    });
    return QGuiApplication::exec();
}

}  // namespace zelk::app
