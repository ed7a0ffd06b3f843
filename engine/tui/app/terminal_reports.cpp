/*
 * Turns the state of the agent and its subagents into escape sequences for the terminal: a
 * progress display, where the terminal is known to have one, and a fuller state report. Nothing is
 * written here; the take() functions return the text, which is empty when there is nothing new.
 * For that they remember what was told last, so the text they return has to reach the terminal.
 * The caller passes the time, and progress is repeated only if take() goes on being called while
 * the state stays the same.
 */
#include "engine/tui/app/terminal_reports.h"

#include <array>
#include <string_view>
#include <tuple>
#include <utility>

#include "base/process/environment.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/text/plain_name.h"

namespace zelk::tui {
namespace {

constexpr int64_t kStillAliveMs = 5000;
constexpr size_t kLongestMessage = 2048, kLongestName = 192, kMostChildren = 63;

// "1.2" or "1.2.3", and whatever follows.
bool is_at_least(std::string_view version, std::array<int, 3> wanted) {
    std::array<int, 3> found{};
    for (size_t i = 0; i < found.size(); ++i) {
        if (i > 0) {
            // Two numbers are enough, and the third then counts as 0: "0.38" passes for {0, 38,
            // 0}, and so does "0.38-dev". A lone "1" or an empty version fails.
            if (!version.starts_with('.')) return i == 2 && found >= wanted;
            version.remove_prefix(1);
        }
        auto part = take_number<int>(version);
        if (!part) return i == 2 && found >= wanted;
        found[i] = *part;
    }
    return found >= wanted;
}

bool is_dated_from(std::string_view version, int wanted) {
    const size_t size = version.size();
    auto date = take_number<int>(version);
    // take_number() removes what it reads, so the difference in size is the number of digits.
    // "20240203-110809" has the eight of a date but is older than 20250210 and fails.
    return date && size - version.size() == 8 && *date >= wanted;
}

// A working subagent "a1" without a name gives "state=working:id=subagent/a1:app=zelk" between the
// opening and closing bytes. Title and message are free text and go in as base64, so that a colon
// or control character in them can't end a field or the sequence; the id goes in as it is and must
// be checked before.
std::string state_sequence(const AgentState& state, std::string_view child = {}, std::string_view name = {}) {
    using Kind = AgentState::Kind;
    using Outcome = AgentState::Outcome;
    static constexpr auto kOutcomes =
        enum_words<Outcome>({{Outcome::idle, "idle"}, {Outcome::done, "done"}, {Outcome::error, "error"}});
    std::string text = "\x1b]7501;state=";
    switch (state.kind) {
        case Kind::finished: text += kOutcomes[state.outcome]; break;
        case Kind::working: text += "working"; break;
        case Kind::permission: text += "blocked:kind=permission"; break;
        case Kind::question: text += "blocked:kind=question"; break;
    }
    if (!child.empty()) text.append(":id=subagent/").append(child);
    text += ":app=zelk";
    if (const std::string title = cut_end(collapse_white_space(name), kLongestName); !title.empty())
        text += ":title=" + base64(title);
    // Only a state that waits for the person carries its message. The comparison counts on Kind
    // having permission and question after finished and working.
    if (const std::string message = cut_end(collapse_white_space(state.message), kLongestMessage);
        !message.empty() && state.kind >= Kind::permission)
        text += ":msg=" + base64(message);
    return text + "\x1b\\";
}

// What can stand in a sequence as it is.
bool is_plain_id(std::string_view id) { return is_plain_name(id, 32, "+-."); }

// Whether the terminal is known to show how far a program is.
bool terminal_shows_progress() {
    const std::string_view term = environment_variable("TERM"),
                           version = environment_variable("TERM_PROGRAM_VERSION");
    const std::string program = lower_ascii(environment_variable("TERM_PROGRAM"));
    // Multiplexers are ruled out first, because the variables of the terminal around them can
    // still be set inside.
    if (term == "dumb" || term.starts_with("tmux") || term.starts_with("screen")) return false;
    for (const char* inside : {"TMUX", "STY", "ZELLIJ"})
        if (!environment_variable(inside).empty()) return false;
    // The other variables count only while TERM_PROGRAM is empty. Without a version the answer is
    // no, as is_at_least() finds no number.
    if (program == "kitty" || (program.empty() && (!environment_variable("KITTY_WINDOW_ID").empty() ||
                                                   equal_ignoring_case(term, "xterm-kitty"))))
        return is_at_least(version, {0, 38, 0});
    if (program == "wezterm" || (program.empty() && !environment_variable("WEZTERM_EXECUTABLE").empty()))
        return is_dated_from(version, 20250210);
    // Unlike the others, a version that is missing or doesn't start with a digit is taken as new
    // enough.
    if (program == "ghostty")
        return version.empty() || version[0] < '0' || version[0] > '9' || is_at_least(version, {1, 2, 0});
    if (program == "iterm.app")
        return is_at_least(version.empty() ? environment_variable("LC_TERMINAL_VERSION") : version,
                           {3, 6, 6});
    // A program that gives its name settles the matter here; the guesses below are for those that
    // give none.
    if (!program.empty()) return program == "vscode";
    if (environment_variable("LC_TERMINAL") == "iTerm2")
        return is_at_least(environment_variable("LC_TERMINAL_VERSION"), {3, 6, 6});
    if (environment_variable("ConEmuANSI") == "on") return true;
    for (const char* its : {"WT_SESSION", "ConEmuPID", "ConEmuTask"})
        if (!environment_variable(its).empty()) return true;
    std::string_view vte = environment_variable("VTE_VERSION");
    // Without a number in VTE_VERSION the optional is empty, which compares as less than 7900.
    return term == "xterm-ghostty" || take_number<int>(vte) >= 7900;
}

}  // namespace

TerminalReports::TerminalReports() : shows_progress_(terminal_shows_progress()) {}

// Busy and waiting are told again now and then: the terminal forgets programs that went silent.
std::string TerminalReports::progress(const AgentState& state, int64_t now_ms) {
    // Indexed by the enumeration below, so both must keep the same order.
    constexpr std::string_view kStates[] = {"0;0", "3;0", "4;100", "2;100"};
    enum { none, working, blocked, failed };
    const int now = state.kind >= AgentState::Kind::permission    ? blocked
                    : state.kind == AgentState::Kind::working     ? working
                    : state.outcome == AgentState::Outcome::error ? failed
                                                                  : none;
    // Told at 1000 ms, a working state is told again from 6000 ms on, but not at 5999. The other
    // two states are told once.
    const bool again = (now == working || now == blocked) && now_ms - progress_at_ >= kStillAliveMs;
    // progress_ takes the new state even when nothing is sent, while progress_at_ moves only with
    // a sequence that is.
    if (!shows_progress_ || (std::exchange(progress_, now) == now && !again)) return {};
    progress_at_ = now_ms;
    return "\x1b]9;4;" + std::string(kStates[now]) + "\x1b\\";
}

std::string TerminalReports::take(const AgentState& state, int64_t now_ms) {
    std::string text = progress(state, now_ms);
    if (told_ != state) text += state_sequence(state);
    told_ = state;
    return text;
}

std::string TerminalReports::take(std::span<const ChildState> children) {
    std::string text;
    std::map<std::string, std::string> told;
    for (const ChildState& child : children) {
        // Finished subagents and those whose id can't stand in a sequence stay out of told, so one
        // that was reported before is cleared below.
        if (child.state.kind == AgentState::Kind::finished || !is_plain_id(child.id)) continue;
        if (told.size() == kMostChildren) break;
        // The whole sequence is remembered, so a new name, state or message shows as a difference
        // and is sent again.
        const std::string& now = told[child.id] = state_sequence(child.state, child.id, child.name);
        const auto before = told_children_.find(child.id);
        if (before == told_children_.end() || before->second != now) text += now;
    }
    // If a and b were told before and only a is still there, b gets a clear sequence. The same
    // happens to one pushed out by the limit of 63.
    for (const auto& [id, before] : told_children_)
        if (!told.contains(id)) text += "\x1b]7501;state=clear:id=subagent/" + id + "\x1b\\";
    told_children_ = std::move(told);
    return text;
}

}  // namespace zelk::tui
