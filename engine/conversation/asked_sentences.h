#pragma once
#include "base/text/interface_language.h"

// What the engine says with a name in it when it asks a person. The window says it in their language.
namespace zelk::conversation {

inline constexpr Phrase kDailyLimit = "Daily limit reached for {model}. What should zelk do?"_t,
                        kSubagentAsks = "Subagent {name} needs permission"_t, kRunsIn = "runs in {folder}"_t,
                        kOpensFolder =
                            "Allowing it for this session allows changes to every file in {folder}"_t;
inline constexpr Phrase kAskedSentences[] = {kDailyLimit, kSubagentAsks, kRunsIn, kOpensFolder};

}  // namespace zelk::conversation
