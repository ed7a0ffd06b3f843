#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "background/store/app_store.h"
#include "base/sync/cancel.h"

// An agent at work with nobody in front of it: `zelk ask` in a process of its own, which asks nobody. For all
// that starts one: teammates, the bot, the phone, Glide.
namespace zelk::background {

struct RunOrder {
    std::string folder{}, prompt{};
    std::string model{};   // "provider/model", or a model of the usual provider; empty: the usual one
    std::string effort{};  // and this: as the settings say
    std::string permission_mode{};        // so is this
    std::optional<std::string> system{};  // in place of the engine's own instructions
    std::vector<std::string> images{};    // what isn't one is left out
    std::vector<std::string> readable{};  // files outside the folder that it was given
    std::string helps{};                  // the session whose work it is part of
    // The prompt is an agent's, and this is what the person had said to it: all that a reviewer may trust.
    std::optional<std::string> persons_words{};
    std::vector<std::string> unseen{};  // files that agents changed for the same work, and nobody saw it
    bool read_only{}, saved{};
    int most_steps{}, command_seconds{};  // 0: as many as it takes, as long as usual
};

struct ToolActivity {
    std::string call_id, name, target;  // without a name: what else goes on
    bool ended{}, completed{};
};
struct RunToolStep {
    std::string name, detail;
    bool ok{};
    bool changed_file() const;  // `detail` says which
};

struct RunEnd {
    enum class How { done, blocked, failed, stopped } how{};  // blocked: it needed somebody's leave
    std::string last{}, all{};  // what the agent said last, and in the whole run
    std::string why{};          // the blocked action, or a sentence for people
    std::vector<RunToolStep> tools{};
    std::vector<std::string> changed{};  // files, where an agent ordered it: nobody saw these changes
    uint64_t tokens_in{}, tokens_out{};
};
// Ended with all that it started, once `stop` is asked for. `on_activity` comes from another thread.
RunEnd run_unattended(const RunOrder& order, const AppStore& store, const Cancel& stop,
                      const std::function<void(const ToolActivity&)>& on_activity = {});

// What kept it from its work, for who reads that elsewhere; empty: nothing did.
std::string unfinished_words(const RunEnd& end);

}  // namespace zelk::background
