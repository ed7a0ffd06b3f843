#pragma once
#include <string>
#include <vector>

#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// What a task without messages shows: a greeting, the composer, and three ideas to begin with. Who has no
// project yet is led to one.
ui::Element home_page(MainWindow& window, Cx& cx);

struct StarterSuggestion {
    std::string title, prompt;
};
// For the project of this name; `role` as people gave it in their profile.
std::vector<StarterSuggestion> starter_suggestions(const std::string& project, std::string_view role);

struct GreetingFacts {
    unsigned turn = 0;          // changes with each new task
    std::string account, role;  // empty: not known, or not to be used
    std::string project;        // empty: none worth naming
};
std::string greeting(const GreetingFacts& facts);

}  // namespace zelk::app
