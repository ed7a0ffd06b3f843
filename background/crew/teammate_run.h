#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/crew/relay.h"
#include "background/store/app_store.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"

// A teammate at work: an engine of its own, which asks nobody and keeps nothing. For legs of a relay, answers
// in the chat and tasks that an agent gives.
namespace zelk::background {

struct TeammateOrder {
    std::string folder, prompt;
    std::optional<std::string> model{};   // "provider/model", or a model of the usual provider
    std::vector<std::string> images{};    // what isn't one is left out
    std::vector<std::string> readable{};  // files outside the folder that they were given
    std::optional<std::string> system{};  // in place of the engine's own instructions
    bool read_only{};
    // Of the task that gives the order: a teammate may do no more. Empty: as the settings say.
    std::string permission_mode{};
    int most_steps{};     // 0: as many as it takes
    std::string helps{};  // the session whose work it is part of
};

struct ToolActivity {
    std::string call_id, name, target;
    bool ended{}, completed{};
};

struct TeammateRun {
    std::string text;  // what they said last
    std::vector<RunToolStep> tools;
    std::string error;  // a sentence; empty: they finished
    uint64_t tokens_in{}, tokens_out{};
    bool stopped{};
};
// Ended with all that it started, once `stop` is asked for. `on_activity` comes from another thread.
TeammateRun run_teammate(const TeammateOrder& order, const AppStore& store, const Cancel& stop,
                         const std::function<void(const ToolActivity&)>& on_activity = {});

Command teammate_command(const TeammateOrder& order, const AppStore& store);
std::string describe_run_failure(std::string_view failure, std::string_view error_output, bool read_only);

// Who changes files in a folder keeps others from that folder, and from those in it and around it.
class FolderClaims {
public:
    class Claim {
    public:
        Claim(Claim&& other) noexcept
            : claims_(std::exchange(other.claims_, nullptr)), path_(std::move(other.path_)) {}
        ~Claim();

    private:
        friend class FolderClaims;
        Claim(FolderClaims& claims, std::string path) : claims_(&claims), path_(std::move(path)) {}
        FolderClaims* claims_;
        std::string path_;
    };
    static FolderClaims& of_process();

    // Waits for its turn; `waits` is called once, where there is somebody to wait for. Cancelled.
    Result<Claim> take(const std::string& folder, const Cancel& stop,
                       const std::function<void()>& waits = {});

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> held_;
};

}  // namespace zelk::background
