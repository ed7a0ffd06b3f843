/*
 * Keeps one process-wide atomic number that moves once, from 1 to 2, at the first noted change;
 * later calls neither move nor trace it.
 */
#include "engine/policy/shell_environment.h"

#include <atomic>

#include "base/trace/trace.h"

namespace zelk::policy {
namespace {

std::atomic<uint64_t> generation{1};

}  // namespace

uint64_t shell_environment_generation() { return generation; }

void note_shell_environment_change(std::string_view why) {
    uint64_t first = 1;
    if (generation.compare_exchange_strong(first, 2)) trace("permission", "shell environment: {}", why);
}

}  // namespace zelk::policy
