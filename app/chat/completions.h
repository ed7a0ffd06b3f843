#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/parts/main_window.h"
#include "ui/state/task.h"

namespace zelk::app {

// What the composer offers for the word that is being typed: a command after "/", a file or an MCP server
// after "@", a skill or a server after "$".
struct Completion {
    std::string name, description{};
    enum Kind : uint8_t { built_in, of_engine, file, server, skill } kind = built_in;
    bool beta = false;
};

// What "$" lists.
enum class SkillPart : uint8_t { all, skills, servers };

// Read once for each folder, behind the scenes.
struct FolderNames {
    std::string folder = "\n";  // of none
    std::vector<std::string> files, servers;
    std::vector<Completion> skills;
    ui::Task reading;
};

std::vector<Completion> completions(MainWindow& window, Cx& cx);
void complete(MainWindow& window, Cx& cx, const Completion& chosen);

}  // namespace zelk::app
