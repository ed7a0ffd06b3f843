#pragma once
#include "engine/policy/action.h"
#include "engine/policy/places.h"

namespace zelk::policy {

// Whether the action would give a model more than any rule or earlier yes can have meant: it prints saved
// keys, or reads or changes the files by which Zelk itself works. A person says yes to this one call, or has
// a rule that names the very file.
bool reaches_own_files(const Action& action, const Permissions& permissions, const Places& places);

// Whether it reads keys or writes what something else will run: files that no right to read or to edit
// covers, unless a person, a review or a rule says yes to these.
bool is_guarded(const Action& action, const Permissions& permissions);

// Whether a yes holds for this call only: for those, and for places that something else trusts.
bool needs_each_yes(const Action& action);

}  // namespace zelk::policy
