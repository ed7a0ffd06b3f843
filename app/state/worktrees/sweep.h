#pragma once
#include <string>
#include <vector>

#include "app/state/worktrees/record.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct UnsentMessage {
    std::string folder, text;
};

// Brings to an end what windows that are gone had begun with worktrees, and waits for their git where it
// still runs. What stands in nobody's way stays where it is. Answers what tasks were to begin with that never
// did.
std::vector<UnsentMessage> finish_begun_works(background::AppStore& store, const Cancel& cancel);

}  // namespace zelk::app
