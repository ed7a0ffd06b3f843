#pragma once
#include "engine/cli/slack/installation.h"

namespace zelk::cli::slack {

// Where bots are installed and Slack answers.
struct Site {
    std::string relay, api, return_page;
    // A test may put a server of this machine in their place. InvalidSlackTestOrigin, SlackRelayMissing.
    static Result<Site> find();
};

// Both keep what they did in the file. Their errors have words in command.cpp.
Result<void> install(const Site& site, InstallationFile& file, const Cancel& cancel);  // with a browser
Result<void> refresh(const Site& site, InstallationFile& file, const Cancel& cancel);

}  // namespace zelk::cli::slack
