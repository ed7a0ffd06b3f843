#pragma once
#include <string>
#include <string_view>

#include "engine/tools/remote/platform/api.h"

namespace zelk::tools::remote {

// A small command of the runner's own in the sandbox, whose output it needs.
struct HelperCommand {
    std::string_view step;
    Texts words;
    bool sudo = false;
};
struct HelperEnd {
    int64_t exit_code = 0;
    std::string output;  // standard output, at most 4096 bytes: more is a refusal
};
Step<HelperEnd> run_helper(SandboxApi& api, const std::string& session, const HelperCommand& command);

}  // namespace zelk::tools::remote
