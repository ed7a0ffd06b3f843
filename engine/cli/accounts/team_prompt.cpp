#include "engine/cli/accounts/team_prompt.h"

#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/cli/accounts/raw_input.h"
#include "engine/cli/console.h"
#include "engine/tui/input/key_decoder.h"

namespace zelk::cli {
namespace {

using providers::Team;
using tui::Key;

constexpr std::string_view kQuestion =
    "\nSelect a Brantel team for Sorvane:\nModel requests will use the selected team; Sorvane access may "
    "still "
    "require billing or API setup.\n\n";

std::string named(const Team& team) { return printable(fmt::format("{} ({})", team.name, team.slug)); }

winsize terminal_size() {
    winsize size{};
    (void)::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size);
    if (size.ws_col == 0) size.ws_col = 80;
    if (size.ws_row == 0) size.ws_row = 24;
    return size;
}

// The rows that the text takes in a terminal of that width, which moves a wide character as a whole.
int rows_of(std::string_view text, int columns) {
    int rows = 1, used = 0;
    for (size_t at = 0; at < text.size();) {
        const WidthStep step = width_step(text, at);
        if (step.size == 0) break;
        if (used > 0 && used + step.columns > columns) {
            ++rows;
            used = 0;
        }
        used += step.columns;
        at += step.size;
    }
    return rows;
}

// Rows to move through with the arrows, which are drawn again in their place.
class TeamMenu {
public:
    TeamMenu(std::vector<std::string> labels, size_t highlighted)
        : labels_(std::move(labels)), highlighted_(highlighted) {}

    Result<void> draw() {
        const winsize size = terminal_size();
        const int columns = size.ws_col;
        std::string out;
        if (!drawn_.empty()) {
            int rows = 0;
            for (const std::string& row : drawn_) rows += rows_of(row, columns);
            out = fmt::format("\x1b[{}A\r\x1b[J", rows);
        }
        drawn_.clear();
        // What has left the screen at its top can't be drawn again.
        const size_t shown = std::min(labels_.size(), static_cast<size_t>(std::max(size.ws_row - 1, 1)));
        const size_t first =
            std::min(highlighted_ - std::min(highlighted_, shown / 2), labels_.size() - shown);
        for (size_t i = first; i < first + shown; ++i) {
            const std::string row =
                fmt::format("{}{}. {}", i == highlighted_ ? "  › " : "    ", i + 1, labels_[i]);
            drawn_.push_back(one_line(row, std::max(columns - 1, 1)));
            out += "\x1b[2K" + drawn_.back() + "\n";
        }
        return write_out(out);
    }

    // The chosen row, once there is one.
    Result<std::optional<size_t>> take(const Key& key) {
        const size_t last = labels_.size() - 1;
        if (key.kind == Key::Kind::enter) return highlighted_;
        if (key.kind == Key::Kind::escape || key.is(Key::Kind::control, 'c') ||
            key.is(Key::Kind::control, 'd'))
            return fail("InvalidTeamSelection");
        if (key.kind == Key::Kind::text && key.text.size() == 1 && key.text[0] >= '1' && key.text[0] <= '9') {
            const size_t row = static_cast<size_t>(key.text[0] - '1');
            return row <= last ? std::optional(row) : std::nullopt;
        }
        if (key.kind != Key::Kind::up && key.kind != Key::Kind::down) return std::nullopt;
        if (key.kind == Key::Kind::up)
            highlighted_ = highlighted_ == 0 ? last : highlighted_ - 1;
        else
            highlighted_ = highlighted_ == last ? 0 : highlighted_ + 1;
        TRY(draw());
        return std::nullopt;
    }

private:
    std::vector<std::string> labels_, drawn_;
    size_t highlighted_;
};

Result<size_t> ask_by_menu(std::span<const Team> teams, std::optional<size_t> current, size_t offered,
                           const Cancel& cancel) {
    const RawInput raw(RawInput::Earlier::drop);
    if (!raw) return fail(has_hung_up(STDIN_FILENO) ? "TerminalHungUp" : "NotATerminal");
    std::vector<std::string> labels;
    for (size_t i = 0; i < teams.size(); ++i) {
        const std::string_view state = providers::team_label(teams[i]);
        labels.push_back(named(teams[i]));
        if (!state.empty())
            labels.back() += fmt::format(" ({})", state);
        else if (current == i)
            labels.back() += " (current)";
    }
    TRY(write_out(kQuestion));
    TeamMenu menu(std::move(labels), offered);
    TRY(menu.draw());
    tui::KeyDecoder decoder;
    for (;;) {
        std::vector<Key> keys;
        auto ready = wait_for_fd(STDIN_FILENO, POLLIN, decoder.due(), cancel);
        if (!ready && ready.error() != "Timeout") return std::unexpected(ready.error());
        if (!ready) {
            keys = decoder.pause();
        } else {
            char bytes[512];
            const ssize_t got = ::read(STDIN_FILENO, bytes, sizeof bytes);
            if (got < 0 && errno == EINTR) continue;
            if (got <= 0) return fail("TerminalHungUp");
            keys = decoder.read({bytes, static_cast<size_t>(got)});
        }
        for (const Key& key : keys)
            if (auto chosen = TRY(menu.take(key))) return *chosen;
    }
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

}  // namespace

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
