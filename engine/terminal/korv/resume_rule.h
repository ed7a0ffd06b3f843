#pragma once
#include <string>

#include "engine/terminal/korv/korv.h"

namespace zelk::terminal::korv {

// Korv brings sessions back when a rule of its configuration allows the command. Zelk keeps that rule in a
// file of its own, zelk.lua, which one line of the user's init.lua takes in; or takes both away.
struct RuleJob {
    Pane pane{};
    std::string config_folder{};  // Korv's
    std::string workspace{};
    std::string state_folder{};  // Zelk's own for this: backups, and where it has given up
    std::string scope{};         // below which sessions may be resumed
    std::string executable{};    // of Zelk; empty: not known
    pid_t pid{};                 // that Korv knows us by
    bool wanted = true;          // the setting korv_resume_rule
    int64_t pause_ms = 200;      // between two questions
};
enum class RuleOutcome { none, added, verified, removed, skipped, rolled_back };
std::string_view word(RuleOutcome outcome);

struct RuleResult {
    RuleOutcome outcome{};
    std::string reason{};
};
// Once for each session. May take seconds.
RuleResult keep_resume_rule(const RuleJob& job, const Cancel& cancel);

}  // namespace zelk::terminal::korv
