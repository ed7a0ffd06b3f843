#pragma once
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "app/browser/browser.h"

namespace zelk::app {

// The page beside each task, for the person and for its agent, who see the same one. Each task has its own:
// the agent of another takes none away. From any thread.
class TaskPages {
public:
    static TaskPages& of_window();

    struct Known {
        std::string address;                // what it was last asked to show; empty: nothing yet
        std::shared_ptr<BrowserPage> page;  // null: it was closed, as others were used since
    };
    Known of(const std::string& task);
    // What somebody typed, or an address. The page that shows it already loads it anew. Null: it is no
    // address.
    std::shared_ptr<BrowserPage> open(const std::string& task, std::string_view typed);
    void close(const std::string& task);  // it is gone
    void close_all();

private:
    struct Entry {
        std::string task;
        Known known;
    };
    Known& place_of(const std::string& task);

    std::mutex mutex_;
    std::deque<Entry> entries_;  // the one used last at the end
};

Reach reach_of(const std::string& address);  // nothing for what an agent wrote as a page

// Where a picture of the page goes: the file is there when this answers. The deadline is the page's; then the
// last one that was drawn stands for it.
Result<std::string> save_page_picture(BrowserPage& page, Deadline deadline, const Cancel& cancel);

}  // namespace zelk::app
