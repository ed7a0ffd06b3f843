#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>

#include "app/browser/browser.h"
#include "app/browser/chromium.h"
#include "base/json/writer.h"
#include "base/sync/thread.h"
#include "base/text/interface_language.h"

namespace zelk::app {

using Session = std::string;  // names a page to the browser; empty: the browser itself

void repaint_soon();  // the pictures of pages in all windows

// What the browser answered; absent where it refused.
using Reply = std::function<void(json::Value)>;
using Parameters = std::function<void(json::Writer&)>;

// All of a browser and its pages, behind one mutex. Its thread reads what the child says; anybody sends.
struct Browser::State {
    using Moment = Deadline::Clock::time_point;

    State(std::string program_, bool closed_off_) : closed_off(closed_off_), program(std::move(program_)) {}

    const bool closed_off;
    std::atomic<float> scale = 1;

    std::mutex mutex;
    std::condition_variable changed;  // something that a page tells
    std::string program;
    std::vector<std::shared_ptr<BrowserPage::Inside>> pages;
    std::unique_ptr<Chromium> child;  // replaced by the thread alone
    std::string profile;              // its folder
    std::map<uint64_t, Reply> replies;
    std::vector<std::function<void()>> questions;  // of pages: others answer them, without the mutex
    uint64_t last_id = 0;
    bool stops = false, deaf = false;  // it has stopped reading
    bool heard = false;                // the child has said something
    Fd wake;
    Thread thread;  // started with the first page

    // With the mutex held, as all that replies do.
    void ask(const Session& session, std::string_view method, const Parameters& parameters = {},
             Reply reply = {});
    void tell() const;  // wakes the thread
    void take(const json::Document& message);
    void stop();

    void work();
    bool is_wanted() const;
    void serve();
    void decode_pictures(std::unique_lock<std::mutex>& lock);
    void end_child(std::unique_lock<std::mutex>& lock, Phrase why);

private:
    Moment next_picture() const;
    Moment leave_stuck_pages(Moment now);  // when to look again
    bool check_health(Moment now);         // false: it doesn't answer
    Moment checked_, pinged_;
    bool ping_is_out_ = false;
};

struct BrowserPage::Inside : std::enable_shared_from_this<Inside> {
    Inside(std::shared_ptr<Browser::State> browser_, Reach reach_, MayLoad may_load_)
        : browser(std::move(browser_)), reach(reach_), may_load(std::move(may_load_)) {}

    const std::shared_ptr<Browser::State> browser;
    const Reach reach;
    const MayLoad may_load;

    struct Wish {
        enum Kind : uint8_t { nothing, address, html, film } kind = nothing;
        std::string text;
    } wish;                                 // what it is to show
    uint64_t visits = 0;                    // how often that was said…
    bool started = false, arrived = false;  // …and what has come of the last time
    std::vector<std::string> asked_for;     // the files that somebody else than the page itself wanted
    std::string context, target,
        frame;        // the browser's names for its surroundings, its place and what it shows
    Session session;  // once it can be spoken with
    bool attaching = false, closed = false;
    bool moving = false;          // what an earlier page had is on its way:
    std::string cookies, stored;  // JSON, until they are there
    std::string storing;          // names the script that stores it to the browser
    bool answers = true;          // false: it was asked to, then
    Browser::State::Moment probed;
    float width = 640, height = 560;
    bool visible = false;

    PageState state;
    std::shared_ptr<const PageState> published;  // a copy of it, as long as it holds
    std::string picked;
    int64_t back = 0, forward = 0;  // entries of its history; 0: none

    std::string picture;  // the newest, encoded, and its number
    int64_t picture_id = 0;
    float picture_width = 0, picture_height = 0;
    Browser::State::Moment decoded;
    bool scrolls = false;  // the browser hasn't done with the last one yet
    double scroll_x = 0, scroll_y = 0, scroll_right = 0, scroll_down = 0;

    void ask(std::string_view method, const Parameters& parameters = {}, Reply reply = {}) {
        if (!session.empty()) browser->ask(session, method, parameters, std::move(reply));
    }
    void change();  // its state did
    void begin(Wish::Kind kind, std::string text);
    void attach();
    void attach_target();
    void attach_with_cookies();
    void begin_session(Session its_name);
    bool is_answered(json::Value answer);  // else it has failed, or was closed
    void expect_answer();
    void give_up_place();
    void go();
    void fit();   // tells its size
    void draw();  // asks for pictures
    void acknowledge(int64_t picture);
    void take(std::string_view method, json::Value event);
    void take_file_request(json::Value event);
    void note_kept_from(std::string_view address);
    void take_history();
    void go_to_entry(int64_t entry);
    void log(std::string line);
    void fail_with(Phrase problem, const std::string& last_words = {});
    void scroll_on();
    // The value of a script that runs beside the page's own, which can't meddle with it; empty where it
    // fails.
    void evaluate(std::string script, std::function<void(std::string)> done);
    Result<std::string> wait_for(const std::function<void(std::function<void(std::string)>)>& begin_asking,
                                 Deadline deadline, const Cancel& cancel);
};

}  // namespace zelk::app
