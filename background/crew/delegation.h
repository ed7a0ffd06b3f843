#pragma once
#include <string>
#include <vector>

#include "background/store/app_store.h"
#include "base/error.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

// Work that the agent of a task hands to teammates: several at once, each an engine of its own.
namespace zelk::background {

struct DelegatingTask {
    std::string folder, permission_mode;  // the mode's word: its teammates may do no more
    std::string session{};                // its own: what they do is part of it
    std::string persons_words{};          // what its person has said: what the agent writes isn't that
    std::vector<std::string> unseen{};    // files that other teammates changed in the same turn
};
struct CrewAnswer {
    std::string text;                    // JSON
    std::vector<std::string> changed{};  // files, without anybody having seen it
};
// The answer to a call of the tool `crew_delegate`. Errors carry a sentence for the agent. Ends with `stop`,
// and all teammates with it.
Result<CrewAnswer> delegate_to_crew(json::Value input, const DelegatingTask& task, const AppStore& store,
                                    const Cancel& stop);

}  // namespace zelk::background
