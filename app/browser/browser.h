#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "base/text/interface_language.h"
#include "ui/paint/image.h"

// Web pages, drawn behind the scenes by Chromium where that is installed, for whoever shows them: the panel,
// documents, films in answers, the agent's tools.
namespace zelk::app {

// What a page may get from elsewhere, be it a picture, a script or where a link leads.
enum class Reach : uint8_t {
    nothing,       // for what a model or a stranger wrote: it can carry nothing away
    this_machine,  // servers at work here; for root, whose Chromium has no sandbox, never more
    everywhere,
};

// Asked about each file that a page wants of this machine, from the browser's thread. The answer comes once,
// from any thread.
using MayLoad = std::function<void(const std::string& path, std::function<void(bool)> answer)>;

struct PageState {
    std::string url;  // where it is now, which follows links
    bool loading = false, can_back = false, can_forward = false;
    bool inspecting = false;           // the next click picks an element
    std::vector<std::string> console;  // "[error] message (file.js:3)", the last 80; levels log, warn, error
    uint64_t errors = 0;               // since it was opened or the console was cleared
    ui::Image picture;                 // none: nothing has been drawn yet
    float width = 0, height = 0;       // of the picture, as the page counts
    uint64_t pictures = 0;             // how many there were
    std::vector<std::string> kept_from;  // hosts that it wanted and may not reach, since it was opened
    Phrase problem;                      // why nothing shows; `open` and `reload` try anew
    std::string last_words;              // of a browser that didn't start, on one line
};

// One page, from any thread: all that isn't said to wait returns at once, and what it does shows in `now`.
// Windows are drawn anew when that changes. It closes when its last holder lets go.
class BrowserPage {
public:
    struct Inside;
    explicit BrowserPage(std::shared_ptr<Inside> inside) : inside_(std::move(inside)) {}
    ~BrowserPage();
    BrowserPage(const BrowserPage&) = delete;
    BrowserPage& operator=(const BrowserPage&) = delete;

    std::shared_ptr<const PageState> now() const;

    // http, https, file, "data:text/html…" and "about:blank"; others are ignored. A PDF shows where
    // Browser::shows_pdf().
    void open(std::string address);
    // A page that is text. It sees no files: one that is to has to be a file itself.
    void show(std::string html);
    void film(std::string address);  // plays it, and shows nothing else

    void reload();
    void back();
    void forward();
    void clear_console();
    void inspect(bool wanted);
    // {"selector":…,"text":…} of the element that was picked, once; empty: none was.
    std::string take_picked();

    // It is drawn in that size, and not at all while it is hidden, as it is at first. app/browser/page_view.h
    // does this, and passes on clicks and the wheel.
    void resize(float width, float height);
    void hide();
    void click(float x, float y);
    void scroll(float x, float y, float right, float down);

    // These wait, for a page that doesn't answer until the deadline: Timeout, Cancelled, EndOfStream.
    Result<void> loaded(Deadline deadline, const Cancel& cancel);
    Result<std::string> png(Deadline deadline, const Cancel& cancel);
    // {"title":…,"url":…,"headings":[…],"text":…}
    Result<std::string> summary(Deadline deadline, const Cancel& cancel);
    // How well it fits its size: {"horizontalOverflow":…,"scrollHeight":…,"brokenImages":[…],"fonts":[…],…}
    Result<std::string> measure(Deadline deadline, const Cancel& cancel);

private:
    friend class Browser;
    void go_on_from(std::shared_ptr<BrowserPage> before);

    const std::shared_ptr<Inside> inside_;
    const Cancel leaves_;
    Thread mover_;  // brings along what the page before had
};

// The child process behind all pages, and a second one for those that don't reach everywhere: it knows no
// other machine's name, as a page could tell something by asking for one. Each starts with its first page and
// goes soon after the last, and its profile with it.
class Browser {
public:
    static Browser& of_window();
    static bool is_installed() { return !of_window().program().empty(); }
    static bool shows_pdf();

    explicit Browser(std::string program);  // empty: there is none, and every page has a problem
    ~Browser() { stop(); }
    Browser(const Browser&) = delete;
    Browser& operator=(const Browser&) = delete;

    // Without `may_load` a file's page gets whatever it names, but for other pages. Whoever was signed in on
    // the page `before` still is: its cookies and what its site has stored come along.
    std::shared_ptr<BrowserPage> open(Reach reach, MayLoad may_load = {},
                                      std::shared_ptr<BrowserPage> before = {});
    bool reaches(std::string_view address) const;  // a page of this user's could show it

    // Pixels of the screen for one of a page: counts when the child starts.
    void set_scale(float scale);
    void stop();  // at once; whoever still has a page sees nothing more

    std::string program() const;
    void use(std::string program);  // another one from now on, for tests

    struct State;

private:
    const std::shared_ptr<State> open_, closed_off_;
};

}  // namespace zelk::app
