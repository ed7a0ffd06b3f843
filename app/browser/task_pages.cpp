#include "app/browser/task_pages.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/browser/film_page.h"
#include "app/state/links.h"
#include "base/files/file.h"
#include "base/files/home.h"

namespace zelk::app {
namespace {

constexpr size_t kMostPages = 4, kMostKnown = 64;

}  // namespace

// It could carry anything that the agent knows to anyone.
Reach reach_of(const std::string& address) {
    return address.starts_with(file_address(state_path("cache/folio-preview/"))) ? Reach::nothing
                                                                                 : Reach::everywhere;
}

TaskPages& TaskPages::of_window() {
    static TaskPages pages;
    return pages;
}

TaskPages::Known& TaskPages::place_of(const std::string& task) {
    const auto found = std::ranges::find(entries_, task, &Entry::task);
    Entry entry{task, {}};
    if (found != entries_.end()) {
        if (found + 1 == entries_.end()) return found->known;
        entry = std::move(*found);
        entries_.erase(found);
    }
    entries_.push_back(std::move(entry));
    if (entries_.size() > kMostKnown) entries_.pop_front();
    return entries_.back().known;
}

TaskPages::Known TaskPages::of(const std::string& task) {
    std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(entries_, task, &Entry::task);
    return found == entries_.end() ? Known() : found->known;
}

std::shared_ptr<BrowserPage> TaskPages::open(const std::string& task, std::string_view typed) {
    const std::string address = full_address(typed);
    if (address.empty()) return nullptr;
    std::lock_guard lock(mutex_);
    Known& known = place_of(task);
    const bool again = known.page && known.address == address;
    if (known.page && reach_of(known.address) != reach_of(address)) known.page.reset();
    if (!known.page) known.page = Browser::of_window().open(reach_of(address));
    known.address = address;
    again ? known.page->reload() : known.page->open(address);
    for (size_t i = 0; i + kMostPages < entries_.size(); ++i) entries_[i].known.page.reset();
    return known.page;
}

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
        if (!now->picture) return std::unexpected(png.error());
        png = now->picture.png();
    }
    make_folders_above(path, 0700);
    TRY(replace_user_file(path, *png));
    return path;
}

}  // namespace zelk::app
