#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/sync/published.h"
#include "engine/terminal/session/disk.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/session/record.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {

// Keeps a terminal's output, its screen and what there is to know of it, so that all of it outlives this
// process. For the thread that serves the terminal; all others read the published record.
class Keeper {
public:
    struct Begin {
        std::string id, owner, shell, cwd, command;
        std::optional<uint64_t> timeout_ms{};
        Dimensions dimensions{};
    };
    // InvalidTerminalRecord, and what this process's identity can't be told for.
    static Result<std::unique_ptr<Keeper>> begin(std::shared_ptr<Disk> disk, Begin begin);

    std::shared_ptr<const TerminalRecord> record() const { return published_.get(); }
    const Folder& state() const { return disk_->state(); }

    void runs(pid_t pid);
    void printed(std::string_view bytes, const VtScreen& screen);  // the screen shows them already
    void resized(const VtScreen& screen);
    void ended(std::optional<Termination> how, bool timed_out, const VtScreen& screen);
    // Any other change of the record; an error of the function changes nothing.
    Result<void> change(const std::function<Result<void>(TerminalRecord&)>& apply);
    void settle() { disk_->settle(); }

private:
    Keeper(std::shared_ptr<Disk> disk, TerminalRecord record);
    void save(std::string checkpoint = {}, bool soon = false);
    void move_to(Lifecycle lifecycle);
    std::string checkpoint(const VtScreen& screen);
    void make_room();
    void give_way();

    const std::shared_ptr<Disk> disk_;
    TerminalRecord record_;
    Journal journal_;
    std::vector<TerminalEvent> events_;  // that go with the next record
    Published<TerminalRecord> published_;
};

}  // namespace zelk::terminal
