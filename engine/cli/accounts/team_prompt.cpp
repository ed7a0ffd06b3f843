/*
 * Asks which team to use and answers its index in the given list. ask_for_team settles an empty
 * list and a single team by itself, then works out a default and shows the arrow menu if input and
 * output are both terminals, or numbered lines otherwise. The lines also take over when the menu
 * finds that it has no terminal. Both ways accept any team in the list, even one that can't be
 * used now, so the caller has to look at its access.
 */
#include "engine/cli/accounts/team_prompt.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/accounts/row_menu.h"
#include "engine/cli/console.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

using providers::Team;

constexpr std::string_view kQuestion =
    "\nSelect a Brantel team for Sorvane:\nModel requests will use the selected team; Sorvane access may "
    "still require billing or API setup.\n\n";

std::string named(const Team& team) { return printable(fmt::format("{} ({})", team.name, team.slug)); }

Result<size_t> ask_by_menu(std::span<const Team> teams, std::optional<size_t> current, size_t offered,
                           const Cancel& cancel) {
    std::vector<std::string> labels;
    for (size_t i = 0; i < teams.size(); ++i) {
        const std::string_view state = providers::team_label(teams[i]);
        labels.push_back(named(teams[i]));
        // A state takes the place of the mark for the current team, so a current team with a state
        // shows only the state.
        if (!state.empty())
            labels.back() += fmt::format(" ({})", state);
        else if (current == i)
            labels.back() += " (current)";
    }
    auto chosen = choose_row(kQuestion, std::move(labels), offered, cancel);
    // Leaving the menu becomes the error that callers know as no selection; a choice and the other
    // errors, NotATerminal among them, pass unchanged.
    return chosen || chosen.error() != "NothingChosen" ? chosen : fail("InvalidTeamSelection");
}

Result<size_t> ask_by_line(std::span<const Team> teams, size_t offered, const Cancel& cancel) {
    std::string text(kQuestion);
    for (size_t i = 0; i < teams.size(); ++i) {
        const std::string_view state = providers::team_label(teams[i]);
        text += fmt::format("  {}. {}{}{}\n", i + 1, named(teams[i]),
                            state.empty() ? std::string() : fmt::format(" ({})", state),
                            i == offered ? " (default)" : "");
    }
    TRY(write_out(text));
    for (;;) {
        // People count from 1: an `offered` of 0 is shown as "Team [1]: ".
        TRY(write_out(fmt::format("Team [{}]: ", offered + 1)));
        const auto line = read_line(cancel);
        if (!line && (line.error() == "TerminalHungUp" || line.error() == "Cancelled"))
            return std::unexpected(line.error());
        // Input that has ended counts like a blank line and takes the default. Only a hang-up or a
        // cancel, handled above, ends the question without a team.
        if (!line || trim(*line).empty()) return offered;
        // With three teams, "3" answers 2, while "0", "4" and words ask again. The lower bound is
        // tested before the subtraction, so it can't go below zero.
        if (const auto number = config::parse_count(trim(*line));
            number && *number >= 1 && *number <= teams.size())
            return *number - 1;
        TRY(write_out("Enter a team number from the list.\n"));
    }
}

// The one to offer: the current team where it can be had, else the first that can.
size_t offered_team(std::span<const Team> teams, std::optional<size_t> current) {
    // `current`, where given, must be an index into `teams`; it isn't checked.
    if (current && teams[*current].selectable()) return *current;
    auto first = std::ranges::find_if(teams, &Team::selectable);
    // No team is selectable, so one that only lacks its sign-in is next best, the current one
    // first. For a refused team followed by one that needs sign-in, with no current, this gives 1.
    if (first == teams.end()) {
        const auto needs = [](const Team& team) { return team.access == Team::Access::needs_sign_in; };
        if (current && needs(teams[*current])) return *current;
        first = std::ranges::find_if(teams, needs);
    }
    // Nothing can be had at all: the current team or the first is offered, so that there is still
    // a valid index to show.
    if (first == teams.end()) return current.value_or(0);
    return static_cast<size_t>(first - teams.begin());
}

}  // namespace

Result<size_t> ask_for_team(std::span<const Team> teams, std::optional<size_t> current,
                            const Cancel& cancel) {
    if (teams.empty()) return fail("NoTeams");
    // The only team is taken whatever its access.
    if (teams.size() == 1) return 0;
    if (has_hung_up(STDIN_FILENO) || has_hung_up(STDOUT_FILENO)) return fail("TerminalHungUp");
    const size_t offered = offered_team(teams, current);
    if (is_terminal(STDIN_FILENO) && is_terminal(STDOUT_FILENO)) {
        auto chosen = ask_by_menu(teams, current, offered, cancel);
        // Only the lack of a terminal falls through to the numbered lines; any other error is
        // final.
        if (chosen || chosen.error() != "NotATerminal") return chosen;
    }
    return ask_by_line(teams, offered, cancel);
}

}  // namespace zelk::cli
