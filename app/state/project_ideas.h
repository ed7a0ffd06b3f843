#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"
#include "base/text/interface_language.h"

namespace zelk::app {

// A task that could be begun: the words on its card, and what the card puts into the composer.
struct StarterIdea {
    Phrase title;  // about what stands for {about}
    std::string prompt;
    std::string about{};
    std::string shown_title() const;  // in the person's language
};
bool has_idea(const std::vector<StarterIdea>& ideas, const StarterIdea& idea);  // by its title

// What suits the kind of project that lies in the folder, at most six. Looks at the names of its files, and
// asks git for its last commit; on a worker.
std::vector<StarterIdea> ideas_for_project(const std::string& folder, const Cancel& cancel);

}  // namespace zelk::app
