#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/tools/tool.h"

namespace zelk::tools {

// The skills of a folder, as the toolbox lists, finds and opens them. Any thread.
class ToolboxSkills {
public:
    virtual ~ToolboxSkills() = default;

    struct Skill {
        std::string name, description;
        std::string location;  // "skill:…", by which it is told from others of its name
        bool operator==(const Skill&) const = default;
    };
    // In order, none twice. `notices`: for the person, about those that can't be read.
    virtual Result<std::vector<Skill>> list(Texts& notices, const Cancel& cancel) = 0;

    struct Wanted {
        std::string name, location;      // one of them
        std::string resource;            // a file of the skill; empty: its instructions
        std::optional<uint64_t> offset;  // where to go on in it
    };
    // What the model reads of it; nothing when there is no such skill.
    virtual Result<std::optional<ToolOutput>> open(const Wanted& wanted, const ToolContext& context) = 0;
};

}  // namespace zelk::tools
