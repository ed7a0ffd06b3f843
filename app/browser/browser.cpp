/*
 * Runs Chromium as a child process for the pages of a window and passes messages between them. Of
 * the two States one may reach everywhere and the other is closed off; each has its own thread,
 * child and profile folder. The thread sleeps until a page wishes for something, starts Chromium,
 * attaches the pages and serves messages, pictures and health checks until the child ends or has
 * been without pages for a while. Callers share pages, child and replies with the thread under the
 * State's mutex and wake it through an eventfd.
 */
#include "app/browser/browser.h"

#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "app/browser/browser_inside.h"
#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/net/url.h"
#include "base/process/tree.h"
#include "base/text/base64.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::app {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds kBetweenPictures(30), kBetweenChecks(2000), kMostSilence(20'000),
    kPatience(2500), kKeptWithoutPages(20'000);

constexpr Phrase kNoBrowser = "Install Chromium to see pages here."_t,
                 kCannotStart = "Chromium didn't start."_t,
                 kEnded = "The browser has ended. Reload the page to start it again."_t;

// A page that takes more ends alone: before the whole machine does.
uint64_t most_memory() {
    const uint64_t all =
        static_cast<uint64_t>(::sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(::sysconf(_SC_PAGESIZE));
    // A quarter of the physical memory, held between 1 and 4 GiB: a machine with 2 GiB gives 1,
    // one with 8 gives 2 and one with 64 gives 4.
    return std::clamp<uint64_t>(all / 4, 1ULL << 30, 4ULL << 30);
}

uint64_t memory_of(pid_t process) {
    const auto told = read_file(fmt::format("/proc/{}/statm", process), 256);
    // A process that ended in the meantime counts as 0 and so stays below the limit.
    if (!told) return 0;
    // The second number in statm is the resident size in pages: "5000 300 ..." with pages of 4096
    // bytes gives 1,228,800 bytes.
    const size_t blank = told->find(' ');
    if (blank == std::string::npos) return 0;
    const std::string_view resident = std::string_view(*told).substr(blank + 1);
    return read_number<uint64_t>(resident.substr(0, resident.find(' '))).value_or(0) *
           static_cast<uint64_t>(::sysconf(_SC_PAGESIZE));
}

constexpr std::string_view kProfile = "browser-";

// A private folder, named for this process: those of processes that were killed are cleared away.
std::string make_profile() {
    const std::string place = state_path("cache");
    auto folder = Folder::open(place, Folder::Mode::any, true);
    if (!folder) return {};
    if (const auto names = folder->names())
        for (const std::string& name : *names) {
            if (!name.starts_with(kProfile)) continue;
            // Cuts out the process id between the prefix and the next dash: in
            // "browser-1234-aB3xYz" the dash is at 12, and 12 - 8 leaves the four digits. Without
            // a second dash the length is huge and substr stops at the end of the name.
            const auto owner = read_number<int>(std::string_view(name).substr(
                kProfile.size(), name.find('-', kProfile.size()) - kProfile.size()));
            // Signal 0 just asks whether the process exists. ESRCH alone proves that it doesn't;
            // another error, such as EPERM for a process of another user, must not cost that
            // process its folder.
            if (owner && ::kill(*owner, 0) != 0 && errno == ESRCH) (void)folder->remove_tree(name);
        }
    std::string path = fmt::format("{}/{}{}-XXXXXX", place, kProfile, ::getpid());
    // mkdtemp writes the final name over the X's in path itself. An empty result tells work that
    // there is no folder to start with.
    return ::mkdtemp(path.data()) ? path : "";
}

}  // namespace

void Browser::State::ask(const Session& session, std::string_view method, const Parameters& parameters,
                         Reply reply) {
    // Called with the mutex held, as it touches child, last_id and replies. Without a child the
    // request is dropped and its reply isn't kept.
    if (!child) return;
    std::string text;
    json::Writer out(text);
    out.begin_object().member("id", ++last_id).member("method", method);
    if (!session.empty()) out.member("sessionId", session);
    out.key("params").begin_object();
    if (parameters) parameters(out);
    out.end_object().end_object();
    // Messages on Chromium's debugging pipe end in a zero byte.
    text += '\0';
    if (reply) replies.emplace(last_id, std::move(reply));
    // Once a send has failed, deaf stays set and nothing more is sent until end_child clears it.
    // The wake-up below makes serve notice this, or poll again with the writable end included.
    deaf = deaf || !child->send(text);
    if (deaf || child->has_more_to_write()) tell();
}

// The eventfd holds a count, so a call made before the thread waits isn't lost, and several calls
// become one wake-up.
void Browser::State::tell() const { ::eventfd_write(wake.get(), 1); }

bool Browser::State::is_wanted() const {
    return std::ranges::any_of(pages, [](const auto& page) {
        // A page with a problem doesn't count. This keeps work from starting Chromium over and
        // over after a failure, so fail_with has to leave a problem on the page.
        return page->wish.kind != BrowserPage::Inside::Wish::nothing && page->state.problem.empty();
    });
}

void Browser::State::work() {
    for (;;) {
        {
            std::unique_lock lock(mutex);
            if (stops) return;
            if (is_wanted()) {
                // Copied because the mutex is released while the folder is made and Chromium
                // starts, so that callers needn't wait for either.
                const std::string chosen = program;
                lock.unlock();
                const std::string folder = make_profile();
                Result<std::unique_ptr<Chromium>> started = fail("FileNotFound");
                if (!folder.empty()) started = Chromium::start(chosen, folder, scale, closed_off);
                lock.lock();
                // Stored even if the start failed, since end_child removes the folder named here.
                profile = folder;
                if (!started) {
                    trace("browser", "{} didn't start: {}", chosen, started.error().name);
                    end_child(lock, kCannotStart);
                    continue;
                }
                child = std::move(*started);
                heard = false;
                ask({}, "Target.setDiscoverTargets", [](json::Writer& to) { to.member("discover", true); });
                // Attaches the pages opened before there was a child. Those opened later are
                // attached by Browser::open.
                for (const auto& page : pages)
                    if (page->state.problem.empty()) page->attach();
                lock.unlock();
                serve();
                lock.lock();
                // A child that ended without sending one message counts as not having started.
                end_child(lock, heard ? kEnded : kCannotStart);
                continue;
            }
        }
        pollfd waits{wake.get(), POLLIN, 0};
        ::poll(&waits, 1, -1);
        // Sets the count back to zero; otherwise the next poll would return at once.
        eventfd_t ignored;
        ::eventfd_read(wake.get(), &ignored);
    }
}

// Until it ends, or nobody has wanted it for a while.
void Browser::State::serve() {
    Chromium& served = *child;  // only this thread replaces it
    // The default value means that there are pages. Otherwise it holds the time since when there
    // have been none.
    Moment unused;
    checked_ = pinged_ = Deadline::Clock::now();
    ping_is_out_ = false;
    for (;;) {
        Moment next;
        {
            std::unique_lock lock(mutex);
            if (stops || deaf) return;
            decode_pictures(lock);
            const Moment now = Deadline::Clock::now();
            if (!pages.empty())
                unused = {};
            else if (unused == Moment())
                unused = now;
            else if (now - unused >= kKeptWithoutPages)
                return;
            if (!check_health(now)) return;
            // The earliest of the next picture, health check and stuck page limits the wait, so
            // poll lasts at most about two seconds even when nothing arrives.
            next = std::min({next_picture(), checked_ + kBetweenChecks, leave_stuck_pages(now)});
        }
        // poll skips an entry whose descriptor is -1. Writability is asked for just while
        // something waits to be written, or poll would return without pause.
        std::array<pollfd, 4> waits{{{served.readable_fd(), POLLIN, 0},
                                     {served.has_more_to_write() ? served.writable_fd() : -1, POLLOUT, 0},
                                     {wake.get(), POLLIN, 0},
                                     {served.words_fd(), POLLIN, 0}}};
        if (::poll(waits.data(), waits.size(), Deadline(next).poll_ms()) < 0) continue;
        if (waits[2].revents) {
            eventfd_t ignored;
            ::eventfd_read(wake.get(), &ignored);
        }
        if (waits[1].revents) served.write();
        // Comes before the messages, whose end leaves this method: end_child may still ask for the
        // last words.
        if (waits[3].revents) served.read_words();
        if (waits[0].revents && !served.read([this](const json::Document& message) { take(message); }))
            return;
    }
}

Browser::State::Moment Browser::State::next_picture() const {
    Moment next = Moment::max();
    // A picture that came too soon waits here: decoded at 100 ms and followed by another at 110,
    // the page is due at 130. Moment::max() means that no picture waits.
    for (const auto& page : pages)
        if (!page->picture.empty()) next = std::min(next, page->decoded + kBetweenPictures);
    return next;
}

Browser::State::Moment Browser::State::leave_stuck_pages(Moment now) {
    Moment next = Moment::max();
    for (const auto& page : pages) {
        if (page->answers) continue;
        if (now >= page->probed + kPatience)
            page->give_up_place();
        else
            next = std::min(next, page->probed + kPatience);
    }
    return next;
}

// The mutex isn't held while a picture is read.
void Browser::State::decode_pictures(std::unique_lock<std::mutex>& lock) {
    // Goes by index and holds its own pointer to the page, because open can add to pages and move
    // their storage while the lock is released.
    for (size_t i = 0; i < pages.size(); ++i) {
        const auto page = pages[i];
        const Moment now = Deadline::Clock::now();
        if (page->picture.empty() || now < page->decoded + kBetweenPictures) continue;
        const std::string encoded = std::exchange(page->picture, {});
        const int64_t number = page->picture_id;
        const float width = page->picture_width, height = page->picture_height;
        page->decoded = now;
        lock.unlock();
        const auto bytes = from_base64(encoded);
        auto image = bytes ? ui::Image::decode(*bytes) : fail("NotAnImage");
        lock.lock();
        // The number is acknowledged even if the picture can't be read or the page has closed.
        page->acknowledge(number);
        if (!image || page->closed) continue;
        const bool first = !page->state.picture;
        page->state.picture = std::move(*image);
        page->state.width = width, page->state.height = height;
        ++page->state.pictures;
        page->published.reset();
        changed.notify_all();
        first ? page->change() : repaint_soon();
    }
}

bool Browser::State::check_health(Moment now) {
    // Returning false ends serve and with it the child. A ping is judged at these checks alone, so
    // silence is noticed at the first one more than 20 s after it was sent.
    if (now - checked_ < kBetweenChecks) return true;
    checked_ = now;
    if (ping_is_out_ && now - pinged_ > kMostSilence) {
        trace("browser", "no answer for {} s", kMostSilence / 1s);
        return false;
    }
    if (!ping_is_out_) {
        ping_is_out_ = true;
        pinged_ = now;
        ask({}, "Browser.getVersion", {}, [this](json::Value) { ping_is_out_ = false; });
    }
    static const uint64_t most = most_memory();
    ProcessTree tree(child->pid());
    // If the processes can't be listed, just this memory check is skipped; the child goes on.
    if (!tree.look()) return true;
    for (const pid_t process : tree.descendants())
        if (memory_of(process) > most) {
            trace("browser", "process {} of a page takes more than {} MiB", process, most >> 20);
            ProcessTree page(process);
            (void)page.look();
            page.signal(SIGKILL);
        }
    return true;
}

void Browser::State::take(const json::Document& message) {
    std::unique_lock lock(mutex);
    heard = true;
    if (const auto id = message["id"].unsigned_()) {
        const auto waiting = replies.find(*id);
        if (waiting == replies.end()) return;
        // Moved out and erased before the call, since a reply may call ask, which adds to replies.
        // It runs with the mutex held and must not lock it again.
        const Reply reply = std::move(waiting->second);
        replies.erase(waiting);
        return reply(message["result"]);
    }
    const std::string_view method = message["method"].text(), session = message["sessionId"].text();
    if (method == "Target.targetCreated") {
        // A window that a page opened: nobody would see it. The page itself goes there (Page.windowOpen).
        const json::Value target = message["params"]["targetInfo"];
        if (!target["openerId"].text().empty())
            ask({}, "Target.closeTarget",
                [&](json::Writer& to) { to.member("targetId", target["targetId"].text()); });
        return;
    }
    // Goes over a copy, so a page may change the list while it takes the event. The test for an
    // empty session keeps events without one from matching a page that has none yet.
    for (const auto& page : std::vector(pages))
        if (!session.empty() && page->session == session) {
            page->take(method, message["params"]);
            break;
        }
    const auto asked = std::exchange(questions, {});
    // The questions run without the mutex, so they may call methods that lock it.
    lock.unlock();
    for (const auto& question : asked) question();
}

void Browser::State::stop() {
    Thread ending;
    {
        std::lock_guard lock(mutex);
        stops = true;
        if (thread.running()) tell();
        ending = std::move(thread);
    }
    // Joined outside the lock, because the thread needs the mutex to see stops and to finish
    // end_child.
    ending.join();
}

void Browser::State::end_child(std::unique_lock<std::mutex>& lock, Phrase why) {
    // Expects the lock held and returns with it held. Moving child out first means that ask does
    // nothing and open doesn't attach while the lock is released below.
    auto gone = std::move(child);
    const std::string folder = std::exchange(profile, {});
    replies.clear();
    deaf = false;
    const std::string last_words = gone && !heard ? gone->last_words() : "";
    for (const auto& page : pages) page->fail_with(why, last_words);
    lock.unlock();
    // The child goes before its folder, so that it isn't still using the files being removed.
    gone.reset();
    if (!folder.empty()) remove_path_tree(folder);
    lock.lock();
}

Browser& Browser::of_window() {
    static Browser browser(find_chromium());
    return browser;
}

bool Browser::shows_pdf() { return has_pdf_viewer(of_window().program()); }

// Members are initialised in the order of their declaration, so open_ must be declared before
// closed_off_: it copies the program that the other then moves away.
Browser::Browser(std::string program)
    : open_(std::make_shared<State>(program, false)),
      closed_off_(std::make_shared<State>(std::move(program), true)) {}

std::shared_ptr<BrowserPage> Browser::open(Reach reach, MayLoad may_load,
                                           std::shared_ptr<BrowserPage> before) {
    // Without the sandbox the reach is lowered to this machine at most. This relies on everywhere
    // being the largest value of Reach.
    if (runs_without_sandbox()) reach = std::min(reach, Reach::this_machine);
    const auto& state = reach == Reach::everywhere ? open_ : closed_off_;
    auto inside = std::make_shared<BrowserPage::Inside>(state, reach, std::move(may_load));
    std::lock_guard lock(state->mutex);
    // A page is returned even when nothing can run; the caller finds the reason in its problem.
    if (state->program.empty()) {
        inside->state.problem = kNoBrowser;
    } else if (!state->thread.running()) {
        state->stops = false;
        // Made before the thread starts, since work waits on it. After a stop the next open comes
        // through here again and clears stops.
        state->wake = Fd(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
        auto thread = Thread::start("browser", [own = state.get()] { own->work(); });
        if (thread)
            state->thread = std::move(*thread);
        else
            inside->state.problem = kCannotStart;
    }
    state->pages.push_back(inside);
    auto page = std::make_shared<BrowserPage>(inside);
    if (before) page->go_on_from(before);  // whose end needs the mutex: it is let go behind the lock
    // Without a child yet, work attaches the page once Chromium has started.
    if (state->child) inside->attach();
    return page;
}

bool Browser::reaches(std::string_view address) const {
    if (program().empty()) return false;
    // With the sandbox, or for an address without a web scheme, nothing is held back here.
    // Otherwise the address must parse and name a loopback host, in line with the lowered reach in
    // open.
    if (!runs_without_sandbox() || web_scheme(address).empty()) return true;
    const auto url = Url::parse(address);
    return url && is_loopback_host(url->host);
}

// work reads the scale when it starts Chromium, and setting it wakes nothing.
void Browser::set_scale(float scale) { open_->scale = closed_off_->scale = scale; }

void Browser::stop() {
    for (const auto& state : {open_, closed_off_}) state->stop();
}

std::string Browser::program() const {
    // Both States hold the same program, so asking one is enough. The copy stays valid after the
    // lock is released.
    std::lock_guard lock(open_->mutex);
    return open_->program;
}

void Browser::use(std::string program) {
    // Both threads are ended first, so neither starts the old program again. The new one takes
    // effect with the next open, which starts a thread.
    stop();
    for (const auto& state : {open_, closed_off_}) {
        std::lock_guard lock(state->mutex);
        state->program = program;
    }
}

}  // namespace zelk::app
