/*
 * Keeps one browser page for each task and decides how far it reaches and which files it may load.
 * `place_of` moves a task's entry to the end of `entries_`, and `show` loads the address there and
 * drops the pages of entries further back, whose addresses stay for `bring_back`. Questions about
 * files go through `door_` to the task's engine and are answered later by callback. `mutex_`
 * guards the entries and the door, and the private methods count on their caller to hold it.
 */
#include "app/browser/task_pages.h"

#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>

#include "app/browser/film_page.h"
#include "app/state/backstage.h"
#include "app/state/links.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/net/url.h"

namespace zelk::app {
namespace {

// Pages are dropped beyond the first number, whole entries beyond the second.
constexpr size_t kMostPages = 4, kMostKnown = 64;

// How far a page may reach that shows this. What an agent wrote as a page could carry anything that it knows
// to anyone. Other machines' pages were asked about.
Reach reach_of(std::string_view address, Opener by) {
    // This comes before the question of who opens it, so neither the person nor `let_reach_web`
    // widens the reach of these files.
    if (address.starts_with(file_address(state_path("cache/folio-preview/")))) return Reach::nothing;
    const auto url = Url::parse(address);
    const bool is_elsewhere = url && !is_loopback_host(url->host) && url->host != "0.0.0.0";
    return by == Opener::person || is_elsewhere ? Reach::everywhere : Reach::this_machine;
}

// Asks the task's engine what its rules say of reading the file. What the person opened brings along what
// belongs to it, but for what a rule keeps from the agent, who sees it too.
MayLoad right_to_read(std::shared_ptr<StageDoor> door, const std::string& task,
                      std::optional<Opener> opener) {
    if (!door) return {};
    return [door = std::move(door), task, opener](const std::string& path, std::function<void(bool)> answer) {
        door->push([task, opener, path, answer = std::move(answer)](App& app) {
            // Without a fixed opener it is looked up at each question, since a page may stay while
            // somebody else opens the next address in it. `of` takes the mutex, so this must not
            // run inside a call that holds it.
            const Opener by = opener ? *opener : TaskPages::of_window().of(task).by;
            const auto thread = app.threads.find(task);
            // With no engine to ask, the person's page gets the file and the agent's doesn't.
            if (thread == app.threads.end() || !thread->second.connection)
                return answer(by == Opener::person);
            std::string params;
            json::Writer(params).begin_object().member("sessionId", task).member("path", path).end_object();
            thread->second.connection->request(
                "_zelk/read_permission", params,
                [by, answer](const background::EngineConnection::Reply& reply) {
                    // A failed request counts as "ask": yes for what the person opened, no for the
                    // agent. "allow" is yes for both, and any other word is no for both.
                    const std::string_view said = reply ? (*reply)["result"]["decision"].text() : "ask";
                    answer(said == "allow" || (said == "ask" && by == Opener::person));
                });
        });
    };
}

}  // namespace

TaskPages& TaskPages::of_window() {
    static TaskPages pages;
    return pages;
}

void TaskPages::connect(std::shared_ptr<StageDoor> door) {
    std::lock_guard lock(mutex_);
    door_ = std::move(door);
}

// Finds or makes the task's entry and puts it last, as the one used most recently. The reference
// holds only until the entries change, so use it under the same lock.
TaskPages::Entry& TaskPages::place_of(const std::string& task) {
    const auto found = std::ranges::find(entries_, task, &Entry::task);
    Entry entry{.task = task, .known = {}};
    if (found != entries_.end()) {
        if (found + 1 == entries_.end()) return *found;
        entry = std::move(*found);
        entries_.erase(found);
    }
    entries_.push_back(std::move(entry));
    // The entry that goes takes its address and its leave to reach the web with it.
    if (entries_.size() > kMostKnown) entries_.pop_front();
    return entries_.back();
}

// Gives a copy, with the hosts noted for the unseen page and those of the page itself put
// together, each once. Looking doesn't count as use: the order of the entries stays.
TaskPages::Known TaskPages::of(const std::string& task) {
    std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(entries_, task, &Entry::task);
    if (found == entries_.end()) return {};
    Known known = found->known;
    if (!known.page || found->reach == Reach::nothing) return known;
    const auto state = known.page->now();
    for (const std::string& host : state->kept_from)
        if (!contains(known.kept_from, host)) known.kept_from.push_back(host);
    return known;
}

bool TaskPages::hides_from_agent(const std::string& task, const Cancel& cancel) {
    const Known known = of(task);
    if (!known.page || known.by == Opener::agent) return false;  // it was asked about
    // A page that has no address of its own yet is judged by the one it was asked to show.
    const std::string url = known.page->now()->url, file = file_of(url.empty() ? known.address : url);
    if (file.empty()) return false;
    MayLoad may_see;
    {
        // The lock covers only the reading of `door_`. Held through the wait below, it would stop
        // every other call for up to three seconds.
        std::lock_guard lock(mutex_);
        may_see = right_to_read(door_, task, Opener::person);
    }
    if (!may_see) return false;
    struct Said {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<bool> allowed;
    };
    // Shared with the callback, which may come after the wait has given up and this method has
    // returned.
    const auto said = std::make_shared<Said>();
    may_see(real_path(file).value_or(file), [said](bool allowed) {
        std::lock_guard lock(said->mutex);
        said->allowed = allowed;
        said->changed.notify_all();
    });
    std::unique_lock lock(said->mutex);
    (void)wait_until(lock, said->changed, Deadline::in_ms(3000), cancel,
                     [&] { return said->allowed.has_value(); });
    // No answer in time, or a cancelled wait, hides the file as a refusal does.
    return !said->allowed.value_or(false);
}

void TaskPages::show(Entry& entry, const std::string& address, Opener by, Opener asked_by) {
    Known& known = entry.known;
    const Reach reach = reach_of(address, entry.reaches_web ? Opener::person : asked_by);
    // Worked out before the page and address are replaced. Only the same address in the same page
    // at the same reach is a reload.
    const bool again = known.page && known.address == address && entry.reach == reach;
    // A page's reach is set when it is opened, so another reach takes another page.
    if (!known.page || entry.reach != reach)
        known.page =
            Browser::of_window().open(reach, right_to_read(door_, entry.task, {}), std::move(known.page));
    entry.reach = reach;
    known.address = address;
    known.by = by;
    again ? known.page->reload() : known.page->open(address);
    // The last four entries keep their pages: of six, those at 0 and 1 lose theirs. The entry
    // shown must therefore be the last one, as `place_of` leaves it.
    for (size_t i = 0; i + kMostPages < entries_.size(); ++i) entries_[i].known.page.reset();
}

std::shared_ptr<BrowserPage> TaskPages::open(const std::string& task, std::string_view typed, Opener by) {
    const std::string address = full_address(typed);
    if (address.empty()) return nullptr;
    std::lock_guard lock(mutex_);
    Entry& entry = place_of(task);
    show(entry, address, by, by);
    return entry.known.page;
}

// The page isn't put into the entry, so the one that the person sees stays as it is. Its opener is
// fixed, whoever opened the task's own page.
std::shared_ptr<BrowserPage> TaskPages::open_unseen(const std::string& task, const std::string& address,
                                                    Opener by) {
    std::lock_guard lock(mutex_);
    const Reach reach = reach_of(address, place_of(task).reaches_web ? Opener::person : by);
    return Browser::of_window().open(reach, right_to_read(door_, task, by));
}

void TaskPages::bring_back(const std::string& task) {
    std::lock_guard lock(mutex_);
    Entry& entry = place_of(task);
    const Known& known = entry.known;
    if (!known.page && !known.address.empty()) show(entry, std::string(known.address), known.by, known.by);
}

void TaskPages::reload(const std::string& task) {
    std::lock_guard lock(mutex_);
    if (const auto& page = place_of(task).known.page) page->reload();
}

// It goes on where it is by now; but not where it only tried to go. It still gets no files that the agent may
// not read.
void TaskPages::let_reach_web(const std::string& task) {
    std::lock_guard lock(mutex_);
    Entry& entry = place_of(task);
    entry.reaches_web = true;
    // These hosts were missed under the old limit, which no longer holds.
    entry.known.kept_from.clear();
    if (!entry.known.page) return;
    std::string address = entry.known.page->now()->url;
    const auto url = Url::parse(address);
    if (!url || !is_loopback_host(url->host)) address = entry.known.address;
    show(entry, address, entry.known.by, Opener::person);
}

void TaskPages::note_unseen(const std::string& task, std::vector<std::string> kept_from) {
    std::lock_guard lock(mutex_);
    place_of(task).known.kept_from = std::move(kept_from);
}

// The leave to reach the web goes too: a task opened again under this name starts without it.
void TaskPages::close(const std::string& task) {
    std::lock_guard lock(mutex_);
    std::erase_if(entries_, [&](const Entry& entry) { return entry.task == task; });
}

void TaskPages::close_all() {
    std::lock_guard lock(mutex_);
    entries_.clear();
}

Result<std::string> save_page_picture(BrowserPage& page, Deadline deadline, const Cancel& cancel) {
    const std::string path = state_path(fmt::format("cache/preview/shot-{}.png", wall_ms()));
    Result<std::string> png = page.png(deadline, cancel);
    if (!png) {
        const auto now = page.now();
        // When the page gives no picture in time, the last one drawn is saved. Its error is passed
        // on only if nothing was drawn yet.
        if (!now->picture) return std::unexpected(png.error());
        png = now->picture.png();
    }
    make_folders_above(path, 0700);
    TRY(replace_user_file(path, *png));
    return path;
}

}  // namespace zelk::app
