#pragma once
#include <optional>
#include <span>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/providers/auth/teams.h"

namespace zelk::cli {

// Which of the teams, by its place: a menu on a terminal, else numbered lines and a line of input. One team
// alone is taken without a word. NoTeams, InvalidTeamSelection (nobody wanted one), TerminalHungUp,
// Cancelled.
Result<size_t> ask_for_team(std::span<const providers::Team> teams, std::optional<size_t> current,
                            const Cancel& cancel);

}  // namespace zelk::cli
