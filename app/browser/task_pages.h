#pragma once
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "app/browser/browser.h"

namespace zelk::app {

class StageDoor;

// What an agent opens without a question could carry off what the agent knows. So it reaches this machine
// alone, until the person lets the task's pages reach the web, and it gets the files that the agent may read.
enum class Opener : uint8_t { person, agent };

// The page beside each task, for the person and for its agent, who see the same one. Each task has its own:
// the agent of another takes none away. From any thread.
class TaskPages {
public:
    static TaskPages& of_window();
    void connect(std::shared_ptr<StageDoor> door);  // by it the engines are asked about files

    struct Known {
        std::string address;                // what it was last asked to show; empty: nothing yet
        std::shared_ptr<BrowserPage> page;  // null: it was closed, as others were used since
        Opener by = Opener::person;
        std::vector<std::string> kept_from;  // hosts that this page or the agent's unseen one didn't reach
    };
    Known of(const std::string& task);
    // A rule keeps the file from it that the person opened there. Waits for the engine.
    bool hides_from_agent(const std::string& task, const Cancel& cancel);
    // What somebody typed, or an address. The page that shows it already loads it anew. Null: it is no
    // address.
    std::shared_ptr<BrowserPage> open(const std::string& task, std::string_view typed, Opener by);
    std::shared_ptr<BrowserPage> open_unseen(const std::string& task, const std::string& address, Opener by);
    void bring_back(const std::string& task);  // that was closed, as it was
    void reload(const std::string& task);      // it reaches no further than before
    void let_reach_web(const std::string& task);
    void note_unseen(const std::string& task, std::vector<std::string> kept_from);  // the last one of these
    void close(const std::string& task);                                            // it is gone
    void close_all();

private:
    struct Entry {
        std::string task;
        Known known;
        Reach reach = Reach::everywhere;  // of the page
        bool reaches_web = false;         // whoever opens it: the person has said so
    };
    Entry& place_of(const std::string& task);
    // Whose page it is, and who wants to see it now.
    void show(Entry& entry, const std::string& address, Opener by, Opener asked_by);

    std::mutex mutex_;
    std::deque<Entry> entries_;  // the one used last at the end
    std::shared_ptr<StageDoor> door_;
};

// Where a picture of the page goes: the file is there when this answers. The deadline is the page's; then the
// last one that was drawn stands for it.
Result<std::string> save_page_picture(BrowserPage& page, Deadline deadline, const Cancel& cancel);

}  // namespace zelk::app
