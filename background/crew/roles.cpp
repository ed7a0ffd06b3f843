/*
 * Holds what is fixed about each role in one table, and answers by kind or by word. The rest of
 * the crew's code asks here for a role's brief and for whether it may change files.
 */
#include "background/crew/roles.h"

#include <algorithm>

#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

using enum RoleKind;

// Must stand in the order of RoleKind, as role_of takes the kind as position. The first word of
// each goes into relay files: if it changes, read_mate refuses older ones.
constexpr Role kAll[] = {
    {scout, "scout", "crew:scout", "Scout"_t, "Finds the code and facts"_t, 0xe8772e, false,
     "Find the files, functions and facts this goal depends on. Name exact paths and what must change. Do "
     "not solve it."},
    {maker, "maker", "crew:maker", "Maker"_t, "Makes the change"_t, 0x2f7fd8, true,
     "Make the smallest complete change that meets the goal. Start from the note, and open other files only "
     "when it falls short."},
    {critic, "critic", "crew:critic", "Critic"_t, "Reviews the diff"_t, 0x9a948c, false,
     "Review the diff for real bugs, missed parts of the goal and broken callers. Block only for a problem "
     "that must be fixed."},
    {tester, "tester", "crew:tester", "Tester"_t, "Runs the check"_t, 0x86a81e, true,
     "Run the narrowest check that proves the goal works, such as one test. Block if it fails, with the "
     "exact error. Fix nothing."},
    {writer, "writer", "crew:writer", "Writer"_t, "Updates docs and copy"_t, 0xc42e55, true,
     "Update only the docs or copy this change makes wrong or incomplete. If there are none, say so and "
     "stop."},
    {keeper, "keeper", "crew:keeper", "Keeper"_t, "Watches scope and risks"_t, 0x7060cf, false,
     "Compare the work with the goal. Report scope creep, open risks, and at most one lasting fact about "
     "this project."}};
// Checks the number of roles, not their order.
static_assert(std::size(kAll) == kRoles);

}  // namespace

const Role& role_of(RoleKind kind) { return kAll[static_cast<size_t>(kind)]; }

// Takes the exact word; an unknown one gives nothing.
std::optional<RoleKind> parse_role_word(std::string_view word) {
    const auto role = std::ranges::find(kAll, word, &Role::word);
    return role == std::end(kAll) ? std::nullopt : std::optional(role->kind);
}

// Follows the brief directly in the prompt, hence the blank at the start. The tester is asked for
// first, because it may write as well and would otherwise get no sentence.
std::string_view access_sentence(RoleKind kind) {
    if (kind == tester) return " Change files only if the check itself needs it.";
    if (role_of(kind).writes) return "";
    return " Use only the read, search and diff tools: shell commands and edits are blocked and end your "
           "turn.";
}

}  // namespace zelk::background
