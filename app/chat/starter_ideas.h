#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/git/git_status.h"
#include "app/state/project_ideas.h"

namespace zelk::app {

struct IdeaFacts {
    std::string project;                     // its name
    std::vector<ChangedFile> changed;        // of its folder, as git lists them
    std::vector<StarterIdea> for_kind;       // of project, as its files show it
    bool known = false;                      // it has a place in the sidebar
    std::vector<std::string> recent_titles;  // of its last tasks, the newest first
    std::string role;                        // "founder", "designer", "researcher" or anything else
};

// What seems closest at hand first. Never fewer than nine.
std::vector<StarterIdea> starter_ideas(const IdeaFacts& facts);

}  // namespace zelk::app
