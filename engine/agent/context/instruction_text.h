#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "engine/agent/context/instruction_file.h"
#include "engine/conversation/choices.h"

namespace zelk::agent {

// What was left out: the model reads a record of each, but of the first 32 only a count of the rest.
class OmittedInstructions {
public:
    void add(std::string_view path, Omission why, Texts& notices);
    void write(std::string& text, std::string_view workspace_root, Texts& notices);  // once

private:
    struct Record {
        std::string path;
        Omission why{};
        auto operator<=>(const Record&) const = default;
    };
    std::vector<Record> records_;
    uint64_t more_{};
    std::array<uint64_t, kOmissions> reasons_{};  // of those
    Sha256 digest_;
};

struct FoundInstructions {
    std::string workspace_root;
    bool at_start{};                               // of the session: with guidance on how to read them
    std::vector<InstructionFile> global, project;  // the user's own; those of the workspace's root
    std::vector<InstructionFile> above, below;     // of the folders around the root, outermost first
    OmittedInstructions omitted;
};
// The rules as the model reads them, within the limit for all of them together. Where something had to go, a
// record in the text says so, and a notice tells the user.
std::string frame_instructions(FoundInstructions found, const config::ContextLimits& limits, Texts& notices);

// How a path is named there: relative to the workspace where it lies in it.
std::string shown_path(std::string_view workspace_root, std::string_view path);

}  // namespace zelk::agent
