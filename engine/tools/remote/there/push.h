#pragma once
#include <string>

#include "engine/tools/remote/platform/sandbox.h"

namespace zelk::tools::remote {

struct PushOrder {
    std::string run_id;
    Texts include, bring_back;  // what the person adds to the project's files, and wants back in any case
};
struct Pushed {
    size_t sent = 0, deleted = 0;
    Texts missing;          // of what they add
    bool complete = true;   // else nothing was deleted there
    size_t withheld = 0;    // files that a command there wanted sent by its own rules
    size_t only_first = 0;  // the project has more files than these, and the sandbox hasn't got the others
};
// Brings the sandbox's copy of the repository to where this machine's is. Without a change there no request
// is made.
Step<Pushed> push_files(Sandbox& sandbox, const PushOrder& order);

}  // namespace zelk::tools::remote
