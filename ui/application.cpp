/*
 * Runs this toolkit's loop inside Qt's and keeps the list of open windows. A wake goes through the
 * Pump, whose event makes one turn: posted functions, due timers, then settling the windows, after
 * which a single Qt timer is set for the next moment that a window or a timer needs. Theme,
 * motion, bindings and actions lie in `common()`, which is emptied when the application is made
 * and when it ends. Headless, neither the pump nor the Qt timer drives the loop, and questions for
 * files are answered from a queue.
 */
#include "ui/application.h"

#include <fontconfig/fontconfig.h>
#include <unistd.h>

#include <QClipboard>
#include <QDBusConnection>
#include <QGuiApplication>
#include <QMimeData>
#include <QScreen>
#include <QTimer>
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <deque>

#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "ui/application_inside.h"
#include "ui/desktop/display.h"
#include "ui/desktop/end_signals.h"
#include "ui/desktop/file_dialog.h"
#include "ui/desktop/light_or_dark.h"
#include "ui/desktop/menu_bar.h"
#include "ui/paint/image_qt.h"
#include "ui/paint/painter.h"
#include "ui/state/loop.h"
#include "ui/state/repaint.h"
#include "ui/window/headless_window.h"
#include "ui/window/platform_window.h"

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;

class QtApplication;
// Set by the constructor and cleared by the destructor. `redraw` and `repaint` do nothing while it
// is null; the other functions at the end need it set.
QtApplication* application = nullptr;

// Brings the loop of this toolkit into Qt's.
class Pump : public QObject {
public:
    explicit Pump(std::function<void()> turn) : turn_(std::move(turn)) {}
    // May be called many times before Qt gets to it: only the call that finds the flag down posts
    // an event.
    void wake() {
        if (!awake_.exchange(true)) QCoreApplication::postEvent(this, new QEvent(QEvent::User));
    }
    bool event(QEvent* event) override {
        if (event->type() != QEvent::User) return QObject::event(event);
        // Lowered before the turn, so that a wake during the turn posts another event and isn't
        // lost.
        awake_ = false;
        turn_();
        return true;
    }

private:
    std::function<void()> turn_;
    std::atomic<bool> awake_ = false;
};

class QtApplication : public Application {
public:
    QtApplication(ApplicationOptions options, const std::string& platform)
        : headless_(options.headless),
          fonts_(read_fonts()),
          words_(command_words(platform)),
          qt_(count_, words_.data()) {
        application = this;
        common() = {};
        QGuiApplication::setApplicationName(QString::fromStdString(options.name));
        QGuiApplication::setApplicationDisplayName(QString());  // titles stand as they are given
        QGuiApplication::setDesktopFileName(QString::fromStdString(options.id));
        // `forget` decides about the end instead, as it leaves companions out of the count.
        QGuiApplication::setQuitOnLastWindowClosed(false);
        if (options.asset) set_icon_files(std::move(options.asset));
        if (headless_) {
            loop::open([] {}, Moment(1h));
            return;
        }
        loop::open([this] { pump_.wake(); });
        end_signals_ = on_end_signals([this] { quit(); });
        timer_.setSingleShot(true);
        timer_.setTimerType(Qt::PreciseTimer);
        QObject::connect(&timer_, &QTimer::timeout, [this] { turn(); });
        colours_ = watch_light_or_dark([this](bool dark) {
            // Listeners hear only of a change: with dark_ false, a report of false is dropped and
            // a report of true gets through.
            if (std::exchange(dark_, dark) == dark) return;
            for (const auto& f : colour_listeners_) f();
        });
        QObject::connect(&qt_, &QGuiApplication::screenAdded, &qt_, [this](QScreen* screen) {
            watch(*screen);
            displays_changed();
        });
        QObject::connect(&qt_, &QGuiApplication::screenRemoved, &qt_, [this] { displays_changed(); });
        for (QScreen* screen : QGuiApplication::screens()) watch(*screen);
    }

    ~QtApplication() override {
        // The loop closes first; the pointer goes last, so that whatever the windows call while
        // closing still finds the application.
        loop::close();
        for (const auto& window : windows_) window->closed();  // some may be kept by others
        windows_.clear();
        common() = {};
        application = nullptr;
    }

    int run() override {
        // With no window, no work out and no quit begun there is nothing to wait for. On a
        // display, a quit before `run` still needs Qt's loop, since the closing of windows and
        // `end` are posted.
        if (!windows_.empty() || ends_ || loop::work_is_out()) QGuiApplication::exec();
        return 0;
    }

    void quit() override {
        if (std::exchange(ends_, true)) return;
        if (headless_) return end();
        // Not in the middle of a window's event. They leave the screen before anything is waited for.
        post([this] {
            for (const auto& window : windows_) window->closed();
            last_ = after(10ms, [this] { end(); });
        });
    }
    void on_quit(std::function<void()> f) override { end_listeners_.push_back(std::move(f)); }

    void set_theme(const Theme& theme) override {
        common().theme = theme;
        redraw();
    }
    void set_motion(bool wanted) override {
        common().motion = wanted;
        redraw();
    }
    bool desktop_is_dark() const override { return dark_; }
    void on_desktop_colours(std::function<void()> f) override { colour_listeners_.push_back(std::move(f)); }

    std::shared_ptr<Window> open(WindowOptions options, View view) override {
        fonts_.join();
        auto window = headless_ ? headless_window(options) : platform_window(options);
        // Listed before `begin`, so that a redraw or settle from in there reaches it too.
        windows_.push_back(window);
        window->begin(std::move(view));
        return window;
    }
    std::vector<std::shared_ptr<Window>> windows() const override {
        return {windows_.begin(), windows_.end()};
    }
    std::vector<Box> displays() const override {
        std::vector<Box> boxes;
        for (const QScreen* screen : QGuiApplication::screens()) {
            const QRectF place = screen->geometry();
            boxes.push_back({static_cast<float>(place.x()), static_cast<float>(place.y()),
                             static_cast<float>(place.width()), static_cast<float>(place.height())});
        }
        return boxes;
    }

    void on_displays_changed(std::function<void()> f) override { display_listeners_.push_back(std::move(f)); }

    void bind(std::span<const Binding> bindings) override {
        // Appended, since of equal bindings the last one bound wins. A Binding holds only views:
        // its strings must outlive the list.
        common().bindings.insert(common().bindings.end(), bindings.begin(), bindings.end());
    }
    void on_action(std::string name, ActionListener f) override {
        common().actions.emplace_back(std::move(name), std::move(f));
    }
    void set_menus(std::vector<Menu> menus) override {
        if (headless_) return;
        menus_ = offer_menus(std::move(menus), [this](const std::string& action) {
            // Who clicks in the desktop's bar may have left the window for it.
            for (const auto& window : windows_)
                if (!window->is_companion()) return window->do_action(action);
        });
    }

    std::string clipboard_text() const override { return QGuiApplication::clipboard()->text().toStdString(); }
    Image clipboard_image() const override {
        const QMimeData* content = QGuiApplication::clipboard()->mimeData();
        if (!content || !content->hasImage()) return {};
        QImage image = qvariant_cast<QImage>(content->imageData());
        return image.isNull() ? Image() : image_of(std::move(image));
    }
    void copy(std::string text) override {
        QGuiApplication::clipboard()->setText(QString::fromStdString(text));
    }

    void ask_for_files(FileQuestion question, std::function<void(std::vector<std::string>)> answer) override {
        if (!headless_) return file_dialog(std::move(question), std::move(answer));
        std::vector<std::string> files;
        if (!answers_.empty()) {
            files = std::move(answers_.front());
            answers_.pop_front();
        }
        // Posted, so that the answer never comes inside the asking call. An empty queue gives no
        // files, the same as cancelling.
        post([answer = std::move(answer), files = std::move(files)] { answer(files); });
    }
    void answer_next_question(std::vector<std::string> files) override {
        answers_.push_back(std::move(files));
    }

    void settle() {
        std::optional<Moment> next;
        auto earlier = [&](std::optional<Moment> time) {
            if (time && (!next || *time < *next)) next = time;
        };
        // Goes over a copy: settling may close a window and so change the list, and the copy keeps
        // each one alive meanwhile.
        for (const auto& window : std::vector(windows_)) earlier(window->settle());
        if (headless_) return;
        earlier(loop::next_timer());
        if (!next) return timer_.stop();
        // Rounded up, for a timer that fires early would find nothing due: 2.3 ms become 3. A
        // moment already past gives 0.
        timer_.start(std::max(std::chrono::ceil<std::chrono::milliseconds>(*next - loop::now()), 0ms));
    }

    void forget(const Window& window) {
        std::erase_if(windows_, [&](const auto& each) { return each.get() == &window; });
        // `all_of` is true for an empty list as well, so the application ends with its last
        // window, or when only companions are left. Headless it goes on.
        if (std::ranges::all_of(windows_, &SceneWindow::is_companion) && !headless_) quit();
    }

private:
    // An option rather than the environment, which children would get too.
    static std::vector<char*> command_words(const std::string& platform) {
        // Static, because QGuiApplication keeps the argument pointers for its whole life. `copy`
        // writes no terminator, so it is added by hand; at most 15 characters fit, and
        // "wayland;xcb" has 11.
        static char program[] = "zelk", option[] = "-platform", name[16];
        if (platform.empty()) return {program, nullptr};
        name[platform.copy(name, sizeof name - 1)] = 0;
        return {program, option, name, nullptr};
    }

    void watch(const QScreen& screen) {
        QObject::connect(&screen, &QScreen::geometryChanged, &qt_, [this] { displays_changed(); });
    }
    // Told once for all that changes at a time, when it is over.
    void displays_changed() {
        if (display_listeners_.empty()) return;
        // A new change replaces the waiting task: changes at 0, 40 and 80 ms lead to one call at
        // 180 ms.
        displays_ = after(100ms, [this] {
            for (const auto& f : display_listeners_) f();
        });
    }

    void end() {
        // Taken out of the member first, so each runs once and one that adds another doesn't
        // disturb the loop.
        for (const auto& f : std::exchange(end_listeners_, {})) f();
        QGuiApplication::quit();
    }

    // Settling comes last: the windows then show what posted functions and timers changed, and the
    // next wake-up counts the timers they started.
    void turn() {
        loop::run_posted();
        loop::run_timers();
        settle();
    }

    // The list of installed fonts takes as long to read as it takes to reach the display: at the same time.
    static Thread read_fonts() {
        return Thread::start("fonts", [] { FcInit(); }).value_or(Thread());
    }

    bool headless_, ends_ = false, dark_ = false;
    std::shared_ptr<void> end_signals_;
    // The order of declaration matters: the font thread starts before Qt does, and `words_` and
    // `count_` must be ready before `qt_`, which keeps referring to them. The pump and the Qt
    // timer come after `qt_` and so are destroyed before it.
    Thread fonts_;
    std::vector<char*> words_;
    int count_ = static_cast<int>(words_.size()) - 1;
    QGuiApplication qt_;
    Task last_, displays_;
    std::shared_ptr<void> colours_, menus_;
    Pump pump_{[this] { turn(); }};
    QTimer timer_;
    std::vector<std::shared_ptr<SceneWindow>> windows_;
    std::vector<std::function<void()>> end_listeners_, colour_listeners_, display_listeners_;
    std::deque<std::vector<std::string>> answers_;
};

void trace_qt(QtMsgType kind, const QMessageLogContext&, const QString& text) {
    trace("window", "{}", text.toStdString());
    // Qt ends the process after this one, as when its part for this display isn't installed.
    if (kind == QtFatalMsg) std::fprintf(stderr, "zelk: %s\n", qUtf8Printable(text.trimmed()));
}

// Without a message bus Qt would have one started, and wait for it before the first window. Whether there is
// none.
bool expect_no_bus_where_none_is() {
    // A set variable or a `bus` in the runtime folder counts as a bus. True means that the
    // variable was set here and has to be removed again.
    if (qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS")) return false;
    if (QByteArray folder = qgetenv("XDG_RUNTIME_DIR");
        !folder.isEmpty() && access(folder + "/bus", F_OK) == 0)
        return false;
    return qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
}

}  // namespace

// The message handler, the bus variable and the settings switch must be in place before
// QtApplication constructs Qt. A display that can't be reached returns as an error before that.
// `display` lives until the return, so an X connection in it stays open while Qt makes its own.
Result<std::unique_ptr<Application>> Application::start(ApplicationOptions options) {
    qInstallMessageHandler(trace_qt);
    const bool no_bus = expect_no_bus_where_none_is();
    // Its theme could bring a whole other toolkit with it, and nothing here looks like the desktop's widgets.
    QGuiApplication::setDesktopSettingsAware(false);
    Display display{"offscreen", {}};
    if (!options.headless) display = TRY(choose_display());
    auto started = std::make_unique<QtApplication>(std::move(options), display.platform);
    if (no_bus) {
        (void)QDBusConnection::sessionBus();    // settles the question for this process…
        qunsetenv("DBUS_SESSION_BUS_ADDRESS");  // …and children find out for themselves
    }
    return started;
}

Application& Application::current() { return *application; }

// Nothing is drawn here: each scene is marked, and the woken loop brings it up to date in
// `settle`.
void redraw() {
    if (!application) return;
    for (const auto& window : application->windows()) window->scene().view_changed();
    loop::wake();
}

void repaint() {
    if (!application) return;
    for (const auto& window : application->windows()) window->scene().paint_again();
    loop::wake();
}

void settle_windows() { application->settle(); }
void forget_window(const Window& window) { application->forget(window); }

}  // namespace zelk::ui
