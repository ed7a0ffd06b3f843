#pragma once
#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/skills/skill_header.h"

namespace zelk::extensions {

// Where a skill comes from: a workspace's folders, zelk's own, those of other agents, a mod.
enum class SkillSource : uint8_t {
    workspace_zelk,
    workspace_shared,
    workspace_opencode,
    workspace_codex,
    workspace_claude,
    workspace_agents,
    workspace_claw,
    global_zelk,
    global_opencode,
    global_codex,
    global_claude,
    global_agents,
    global_claw,
    mod
};
struct SkillSourceWords {
    std::string_view id;     // in traces
    std::string_view label;  // searched where skills are listed
    std::string_view shown;  // there
    std::string_view group;  // its tab there
    std::string_view place;  // in sentences
    uint8_t order;           // of skills that fit equally well
};
const SkillSourceWords& words_of(SkillSource source);

struct SkillRoot {     // a folder whose folders are skills
    std::string path;  // nothing when it can't be read
    SkillSource source{};
    std::string reach{};            // its links may lead anywhere in there; empty: it has none
    std::optional<uid_t> around{};  // above a folder of this user: what counts_for it doesn't is passed over
    std::string label{};            // in place of the source's words
    std::string known_as{};         // a path that stays when `path` moves; empty: the same
    std::shared_ptr<const void> held{};  // keeps the folder as it is for as long as its skills are known
};

struct Skill {
    std::string name, description;
    std::string location;  // "skill:KEY:ROOT/NAME": how a model knows it from others of its name
    std::string folder;    // its path
    uint32_t root{};       // its place among the roots
    SkillSource source{};
    std::string label{};  // in place of the source's words
    bool operator==(const Skill&) const = default;
};

struct SkillProblem {  // a skill, or a whole root, that can't be read
    enum class Kind : uint8_t { invalid_metadata, linked_candidate_unavailable, unreadable, oversized };
    std::string path;
    SkillSource source{};
    bool whole_root{};
    Kind kind = Kind::unreadable;
    HeaderFault fault{};  // of invalid metadata
    bool operator==(const SkillProblem&) const = default;
};

// Those of a folder, as they were at one look at the disk.
struct Skills {
    std::vector<SkillRoot> roots;
    std::string key;         // of these roots, in the skills' locations
    std::vector<Skill> all;  // in the roots' order
    std::vector<SkillProblem> problems;
    std::vector<uint32_t> told;  // places of those that models hear of: no copies, no odd paths
    size_t untold{};             // with odd paths
};

// The roots for a workspace, the nearest folder first. Missing ones are among them.
std::vector<SkillRoot> skill_roots(const std::string& workspace);
std::string own_skill_folder();  // where skills are installed; empty: no home folder is known

// Into which folders the links of a root may lead, besides its own reach: those of the settings, and those
// of the environment.
class SkillReach {
public:
    explicit SkillReach(std::vector<std::string> allowed);
    bool allows(std::string_view reach, std::string_view real_path) const;
    bool operator==(const SkillReach&) const = default;

private:
    std::vector<std::string> allowed_;
};

}  // namespace zelk::extensions
