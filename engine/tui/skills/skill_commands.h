#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace zelk::tui {

struct Face;

// /skills
void run_skills(Face& face, std::string_view argument);

// What is typed behind it.
struct SkillsCommand {
    enum class Kind { list, show, install, create, remove, path, usage } kind{};
    std::string text{};                  // a name, or the source of an install
    std::optional<std::string> skill{};  // the one of several there
    bool operator==(const SkillsCommand&) const = default;
};
SkillsCommand parse_skills_command(std::string_view argument);

}  // namespace zelk::tui
