#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/text/flags.h"
#include "engine/config/launch_options.h"

namespace zelk::cli {

// Older words for a tool's placement that the flags still took.
struct OlderWords {
    bool on_demand = false, always = false;
    std::string text() const;     // "toolbox is now on_demand; …", or empty
    std::string warning() const;  // a line, or empty
};

// One flag before a command word or around the first prompt: a new one is a row, which the reader, the help,
// the completion and the complaints share.
struct LaunchFlag {
    // Whom it concerns. The flags of an agent's run stand behind a command's word, where it has some; a
    // complaint names them in this order.
    enum class For : uint8_t { everything, folders, run_mode, run_model, run_order, session };

    FlagSpec spec;  // without a description it shares the one above in the help
    For concerns{};
    bool forwarded = true;  // to the sessions that this one starts
    Result<void> (*take)(config::LaunchFlags&, OlderWords&,
                         std::string_view value) = nullptr;  // none: a run's
};
std::span<const LaunchFlag> launch_flags();
std::span<const FlagSpec> launch_flag_specs();

// Takes a flag that the reader found. The text of an error is the sentence for the user.
Result<void> take_launch_flag(config::LaunchFlags& flags, OlderWords& older, const FlagReader::Item& item);

// "usage: zelk [--context-limit <spec>] …"
std::string launch_usage_line();

}  // namespace zelk::cli
