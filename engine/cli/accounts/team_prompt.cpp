#include "engine/cli/accounts/team_prompt.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/accounts/row_menu.h"
#include "engine/cli/console.h"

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
        if (!state.empty())
            labels.back() += fmt::format(" ({})", state);
        else if (current == i)
            labels.back() += " (current)";
    }
    auto chosen = choose_row(kQuestion, std::move(labels), offered, cancel);
    return chosen || chosen.error() != "NothingChosen" ? chosen : fail("InvalidTeamSelection");
}

// Digits, which may be grouped with "_", from 1 to the count.
std::optional<size_t> read_number(std::string_view text, size_t count) {
    if (text.empty() || text.front() == '_' || text.back() == '_') return std::nullopt;
    std::string digits;
    std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return c != '_'; });
    size_t number = 0;
    const auto [rest, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const bool good = error == std::errc() && rest == digits.data() + digits.size();
    return good && number >= 1 && number <= count ? std::optional(number - 1) : std::nullopt;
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
        TRY(write_out(fmt::format("Team [{}]: ", offered + 1)));
        const auto line = read_line(cancel);
        if (!line && (line.error() == "TerminalHungUp" || line.error() == "Cancelled"))
            return std::unexpected(line.error());
        if (!line || trim(*line).empty()) return offered;
        if (auto number = read_number(trim(*line), teams.size())) return *number;
        TRY(write_out("Enter a team number from the list.\n"));
    }
}

// The one to offer: the current team where it can be had, else the first that can.
size_t offered_team(std::span<const Team> teams, std::optional<size_t> current) {
    if (current && teams[*current].selectable()) return *current;
    auto first = std::ranges::find_if(teams, &Team::selectable);
    if (first == teams.end()) {
        const auto needs = [](const Team& team) { return team.access == Team::Access::needs_sign_in; };
        if (current && needs(teams[*current])) return *current;
        first = std::ranges::find_if(teams, needs);
    }
    if (first == teams.end()) return current.value_or(0);
    return static_cast<size_t>(first - teams.begin());
}

}  // namespace

Result<size_t> ask_for_team(std::span<const Team> teams, std::optional<size_t> current,
                            const Cancel& cancel) {
    if (teams.empty()) return fail("NoTeams");
    if (teams.size() == 1) return 0;
    if (has_hung_up(STDIN_FILENO) || has_hung_up(STDOUT_FILENO)) return fail("TerminalHungUp");
    const size_t offered = offered_team(teams, current);
    if (is_terminal(STDIN_FILENO) && is_terminal(STDOUT_FILENO)) {
        auto chosen = ask_by_menu(teams, current, offered, cancel);
        if (chosen || chosen.error() != "NotATerminal") return chosen;
    }
    return ask_by_line(teams, offered, cancel);
}

}  // namespace zelk::cli
