#pragma once
#include <string>
#include <string_view>

#include "engine/tools/shell/command_session.h"
#include "engine/tools/shell/login_shell.h"

namespace zelk::tools::shell {

// A command in a fresh shell that is made to look as the start-up files would have left it. Its environment
// is the caller's to set, from the snapshot's.
struct SnapshotCommand {
    std::vector<std::string> argv;
    std::string script;
    // On standard error, with the status 125: restoring failed, the command didn't run.
    std::string failure_mark;
};
SnapshotCommand snapshot_command(const ShellSnapshot& snapshot, std::string_view command);
// The same in a terminal, where the command has the terminal as its input. When restoring fails, the shell
// runs the start-up files after all.
SnapshotCommand snapshot_for_terminal(const ShellSnapshot& snapshot, std::string_view command);

// Takes a mark out of a stream, however it is cut into pieces.
class MarkFilter {
public:
    explicit MarkFilter(std::string mark) : mark_(std::move(mark)) {}
    std::string pass(std::string_view bytes);  // what may be shown by now
    std::string rest();                        // at the end
    bool found() const { return found_; }

private:
    std::string mark_, held_;
    bool found_ = false;
};

}  // namespace zelk::tools::shell
