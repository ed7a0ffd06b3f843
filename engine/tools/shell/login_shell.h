#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/files/file_stamp.h"
#include "base/sync/thread.h"
#include "engine/tools/shell/command_session.h"

namespace zelk::tools::shell {

// What the user's start-up files make of a shell, so that not every command has to run them.
struct ShellSnapshot {
    std::string shell_path;
    std::vector<std::string> environment;   // "NAME=value"
    std::unordered_set<std::string> names;  // of aliases and functions
    std::string replay;                     // a script that brings back aliases, functions and options
    std::string zdotdir;                    // where zsh's files turned out to be

    // Whether a word of the command may stand for one of the user's own commands.
    bool may_name(std::string_view command) const;
};

// Takes the snapshot on a thread of its own, once, and again when a start-up file has changed.
class LoginShell {
public:
    // `folder`: where its start-up files run, as some set up what a project asks for. Empty: the home folder.
    explicit LoginShell(std::string folder = {}) : folder_(std::move(folder)) {}
    ~LoginShell();

    // Begins to take it, when nobody has, and returns at once.
    void prepare(const std::string& shell_path);

    // Waits until it is there. None when it can't be taken: then each command runs the start-up files.
    // Cancelled, Timeout.
    Result<std::shared_ptr<const ShellSnapshot>> get(const std::string& shell_path, Deadline deadline,
                                                     const Cancel& cancel);
    // What is there now, for those who don't wait.
    std::shared_ptr<const ShellSnapshot> peek() const;
    struct Look {                                // for a report
        std::string_view state = "not_started";  // "capturing", "ready", "failed"
        std::string failure{};
        bool outdated{};  // the next command gets a new one
        std::shared_ptr<const ShellSnapshot> snapshot{};
    };
    Look look() const;

    void reload();                                                      // the next command gets a new one
    void reject(const std::shared_ptr<const ShellSnapshot>& snapshot);  // it can't be restored

    // Rises when start-up files have changed or are to be read anew: an approval is for what a command meant
    // when it was given.
    uint64_t generation(const std::string& shell_path);

    // Why there is none, to each once.
    std::string take_notice();   // the model
    std::string take_warning();  // the person

private:
    enum class State { idle, capturing, ready, failed };
    using StartupFiles = std::vector<StampedFile>;

    static StartupFiles look_at_files(const std::string& shell_path, const std::string& zdotdir);
    void notice_changes(const std::string& shell_path);
    void begin(const std::string& shell_path);
    void capture(const std::string& shell_path);
    void publish(std::shared_ptr<ShellSnapshot> snapshot);
    void give_up(std::string_view reason);

    const std::string folder_;
    Cancel closing_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    State state_ = State::idle;
    bool outdated_ = false;
    uint64_t generation_ = 1;
    std::string shell_path_;  // of the snapshot, or of the failure
    StartupFiles files_;      // as they were then
    std::shared_ptr<const ShellSnapshot> snapshot_;
    std::string failure_, notice_, warning_;
    Thread thread_;
};

}  // namespace zelk::tools::shell
