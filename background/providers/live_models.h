#pragma once
#include <map>
#include <string>
#include <vector>

#include "base/sync/cancel.h"

namespace zelk::background {

// What the person's own connections serve at this moment.
struct LiveModels {
    std::map<std::string, std::vector<std::string>> by_provider;  // sorted; only those that list some
    std::vector<std::string> silent;                              // on this computer, and without any
};
// Asks all of them at once, which takes up to eight seconds; on a worker.
LiveModels find_live_models(const Cancel& cancel);

}  // namespace zelk::background
