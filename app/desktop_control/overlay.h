#pragma once
#include <string>
#include <string_view>

#include "base/json/json.h"

// What is drawn over the whole desktop while the agent uses it: a pointer of its own, with words, rings where
// it clicks, boxes and messages. It takes no click, and is a process of its own.
namespace zelk::app {

int run_overlay();  // that process: commands come as JSON lines

// Shows what the action is about to do. False: this desktop can show nothing.
bool show_on_overlay(std::string_view action, json::Value input);
void mark_on_overlay(std::string_view op, double x, double y, std::string_view label);  // where it ended
void hide_overlay();  // nothing happens where it doesn't run
void stop_overlay();

}  // namespace zelk::app
