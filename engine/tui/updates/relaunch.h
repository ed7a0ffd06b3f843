#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "engine/config/settings.h"
#include "engine/conversation/choices.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

// The program in place of this process, as it lies on the disk now. Only the descriptor `keep` (-1: none)
// stays open besides the standard streams. Returns only when it failed.
Error exec_program(const std::vector<std::string>& words, const Secret& korv_token, int keep);

// An agent of the process before this one, which started again as a newer version.
struct LeftAgent {
    std::string session;  // empty: it had nothing to go on with
    std::string profile;
    PermissionMode mode{};
    std::string draft{};                   // typed at the last moment
    std::optional<Screen::Shown> shown{};  // it is the one that shows
};
void leave_agents(const std::vector<LeftAgent>& agents);  // for exec_program
std::vector<LeftAgent> take_left_agents();                // once, before there are other threads

}  // namespace zelk::tui
