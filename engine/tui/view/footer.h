#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/conversation/choices.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// The last row of the screen: how the agent works and where, or what a second press of a key does.
struct Footer {
    enum class Armed { nothing, exit, clear, interrupt } armed{};
    std::string signed_out;  // the command that helps; empty: a turn can begin
    PermissionMode mode{};
    std::string model;  // empty: not known yet
    Effort effort;
    bool fast{}, ultrafast{};
    uint64_t context_tokens{}, context_window{};  // 0: not shown
    std::string folder, branch;                   // empty: not shown
    std::string agent;                            // that shows, where there are several
    std::string session_title;
    std::string news;          // of other agents, in its place
    std::string errand;        // what the person waits for, before those; the rest gives way
    std::string_view alert{};  // in place of all
};
Line footer_row(const Footer& footer, int columns, const Theme& theme);

// "opus 4-1" for "anthropic/claude-opus-4-1"
std::string short_model_name(std::string_view model);

}  // namespace zelk::tui
