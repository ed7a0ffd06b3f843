#pragma once
#include "base/text/interface_language.h"

// What the engine says with a name in it when it asks a person. The window says it in their language.
namespace zelk::conversation {

inline constexpr Phrase kDailyLimit = "Daily limit reached for {model}. What should zelk do?"_t,
                        kSubagentAsks = "Subagent {name} needs permission"_t, kRunsIn = "runs in {folder}"_t,
                        kOpensFolder =
                            "Allowing it for this session allows changes to every file in {folder}"_t;
inline constexpr Phrase kAskedSentences[] = {kDailyLimit, kSubagentAsks, kRunsIn, kOpensFolder};

// Beside a command or a change that would be allowed.
inline constexpr Phrase kYourShell = "# runs in your shell ({shell})"_t,
                        kCleanShell = "# runs in a clean shell ({shell})"_t,
                        kYourTerminal = "# runs in your shell ({shell}), in a terminal"_t,
                        kCleanTerminal = "# runs in a clean shell ({shell}), in a terminal"_t,
                        kDecidedBy = "What it runs is decided by {file}, which was changed unasked:"_t,
                        kEmptyLines = "… {n} empty lines"_t, kBlanks = "… {n} blanks"_t,
                        kWrites = "Write {file}"_t, kEdits = "Edit {file}"_t, kChecks = "Check {file}"_t;
inline constexpr Phrase kAskedRemarks[] = {kYourShell, kCleanShell, kYourTerminal, kCleanTerminal,
                                           kDecidedBy, kEmptyLines, kBlanks,       kWrites,
                                           kEdits,     kChecks};

}  // namespace zelk::conversation
