#pragma once
#include <string>
#include <vector>

#include "base/files/file_stamp.h"
#include "base/files/folder.h"
#include "base/sync/cancel.h"
#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

// Looks for a workspace's skills, again and again: what is as it was isn't read anew. What can't be read
// costs only itself, and a problem of its own.
class SkillScan {
public:
    explicit SkillScan(std::string workspace) : workspace_(std::move(workspace)) {}

    Result<Skills> look(const SkillReach& reach, const Cancel& cancel);  // Cancelled

private:
    struct Candidate {  // a folder of a root, with a SKILL.md or a problem
        std::string name;
        FileIdentity folder;
        std::optional<FileStamp> file;
        bool sure{};  // the stamp is old enough to tell the next change
        std::optional<SkillHeader> header;
        std::optional<SkillProblem> problem;
    };
    struct Seen {  // a root
        std::string path;
        std::vector<Candidate> candidates;  // by name
        std::optional<SkillProblem> problem;
    };
    class Look;

    const std::string workspace_;
    std::vector<Seen> before_;
    SkillReach reach_{{}};
};

}  // namespace zelk::extensions
