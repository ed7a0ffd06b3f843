#pragma once
#include <sys/types.h>

#include <string_view>

namespace zelk {

// For children that would be left over if this process were killed outright: a small process of ours then
// ends their groups. It starts with the first of them.
void guard_from_orphaning(pid_t group_leader);
void unguard(pid_t group_leader);  // it has ended

constexpr std::string_view kOrphanGuardForm = "--zelk-internal-orphan-guard";  // the program starts itself so
[[noreturn]] void run_orphan_guard();

}  // namespace zelk
