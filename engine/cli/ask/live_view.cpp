#include "engine/cli/ask/live_view.h"

#include <fmt/format.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <optional>
#include <utility>

#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "engine/cli/console.h"
#include "engine/config/themes/find_theme.h"
#include "engine/tui/render/code_rows.h"

namespace zelk::cli {
namespace {

// After a stop the shell has written below the view, which then begins anew. That is noted before the stop:
// when the process goes on, another thread may be the first to write.
std::atomic<bool> stopped{false};
struct sigaction before{};

// Nothing where there is no room for a view.
std::optional<tui::Size> size_now() {
    winsize size{};
    if (::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_row < 5 || size.ws_col < 20)
        return std::nullopt;
    return tui::Size{size.ws_col, size.ws_row};
}

// The terminal is somebody else's now: the person works on in their shell.
bool in_background() {
    const pid_t front = ::tcgetpgrp(STDOUT_FILENO);
    return front > 0 && front != ::getpgrp();
}

void on_stop(int signal) {
    int code = errno;
    stopped = true;
    struct sigaction stop{}, own{};
    stop.sa_handler = SIG_DFL;
    sigaction(signal, &stop, &own);
    sigset_t only{}, blocked{};
    sigemptyset(&only);
    sigaddset(&only, signal);
    raise(signal);
    pthread_sigmask(SIG_UNBLOCK, &only, &blocked);  // here it stops
    pthread_sigmask(SIG_SETMASK, &blocked, nullptr);
    sigaction(signal, &own, nullptr);
    errno = code;
}

// Nobody asks the terminal for its background here. Where nothing tells it, its own colours can be read on
// any.
tui::Theme theme_here(std::string_view setting, std::string& trouble) {
    namespace themes = config::themes;
    const std::optional<bool> light = themes::light_by_environment();
    const std::string_view word = themes::reserved_word(setting);
    if (!setting.empty() && word.empty()) {
        const themes::NamedTheme named = themes::find_theme(setting, light.value_or(false));
        if (named.colours) return tui::make_theme(*named.colours, {});
        if (!light)
            if (const auto other = themes::find_theme(setting, true); other.colours)
                return tui::make_theme(*other.colours, {});
        const bool from_environment = !trim(environment_variable("ZELK_THEME")).empty();
        trouble = themes::unusable_text(setting, from_environment, named);
    }
    const bool known = word == "light" || word == "dark" || (word == "zelk" && light);
    return tui::theme_of_setting(known ? word : "off", !light.value_or(false));
}

}  // namespace

std::unique_ptr<LiveView> LiveView::open(std::string_view theme, bool colour, const std::string& workspace,
                                         std::string about) {
    std::string_view terminal = environment_variable("TERM");
    auto size = is_terminal(STDOUT_FILENO) ? size_now() : std::nullopt;
    if (!size || terminal.empty() || terminal == "dumb") return nullptr;
    std::string trouble;
    auto view = std::make_unique<LiveView>(*size, theme_here(theme, trouble),
                                           colour ? tui::colours_of_terminal() : tui::Colours::none);
    view->transcript_.set_tools(nullptr, workspace);
    view->about_ = std::move(about);
    if (!trouble.empty())
        view->take(agent::SessionText{agent::SessionText::Kind::attention, std::move(trouble), "theme", {}});
    return view;
}

LiveView::LiveView(tui::Size size, const tui::Theme& theme, tui::Colours colours)
    : size_(size), theme_(theme), colours_(colours) {
    transcript_.set_layout(size.columns, theme);
    sigaction(SIGTSTP, nullptr, &before);
    if (before.sa_handler == SIG_IGN) return;
    struct sigaction action{};
    action.sa_handler = on_stop;
    action.sa_flags = SA_RESTART;
    sigaction(SIGTSTP, &action, nullptr);
}

LiveView::~LiveView() { sigaction(SIGTSTP, &before, nullptr); }

bool LiveView::take(const agent::SessionEvent& event) {
    transcript_.pass_time(monotonic_ms());
    if (auto* phase = std::get_if<agent::TurnPhase>(&event)) {
        activity_ = *phase == agent::TurnPhase::working     ? "• Working"
                    : *phase == agent::TurnPhase::thinking  ? "• Thinking"
                    : *phase == agent::TurnPhase::reviewing ? "• Reviewing"
                                                            : "";
        return true;
    }
    auto* text = std::get_if<agent::SessionText>(&event);
    if (!text && !std::holds_alternative<agent::ToolActivity>(event) &&
        !std::holds_alternative<agent::CommandOutput>(event) &&
        !std::holds_alternative<agent::ContextCompaction>(event))
        return false;
    // What ended the run is told once, at its end.
    if (!text || text->kind != agent::SessionText::Kind::error) transcript_.apply(event);
    return true;
}

void LiveView::end() {
    ended_ = true;
    activity_ = {};
    transcript_.apply(agent::TurnEnd{});
}

// Others may have left the cursor within a row: as many blanks as a row has end on the next one, or else on
// this one where it was empty.
std::string LiveView::start_row() {
    if (stopped.exchange(false)) {
        shown_.clear();
        row_started_ = false;
    }
    if (std::exchange(row_started_, true)) return {};
    return std::string(static_cast<size_t>(size_.columns), ' ') + "\r\x1b[K";
}

std::string LiveView::head() {
    if (about_.empty()) return {};
    std::string out = "\x1b[?7l";
    tui::RowWriter(out, size_.columns, colours_)
        .write({{.text = "zelk", .style = {.bold = true}, .link = {}},
                {.text = " " + std::exchange(about_, {}), .style = tui::quiet(theme_.dim), .link = {}}});
    return out + "\x1b[?7h\r\n\r\n";
}

// Up from the cursor, over as many rows as the terminal made of ours since they were written.
std::string LiveView::to_start() {
    int up = 0;
    const tui::Size now = size_now().value_or(size_);
    const bool breaks = now.columns < size_.columns && tui::breaks_rows_anew();
    for (const tui::Line& row : shown_) up += breaks ? tui::height_of(row, now.columns) : 1;
    shown_.clear();
    return up ? fmt::format("\r\x1b[{}A\x1b[J", up) : "";
}

bool LiveView::is_out_of_sight() const {
    if (ended_ || !in_background()) return false;
    return stopped = true;
}

std::string LiveView::paint() {
    if (is_out_of_sight()) return {};  // what it misses comes with the foreground, or at the end
    std::string out = start_row() + head();
    if (auto now = size_now(); now && *now != size_) {
        out += to_start();
        size_ = *now;
        transcript_.set_layout(size_.columns, theme_);
    }
    const size_t start = transcript_.block_start(final_blocks_), end = transcript_.size();
    final_blocks_ = std::max(final_blocks_, transcript_.final_blocks());
    const auto final_rows = static_cast<ptrdiff_t>(transcript_.block_start(final_blocks_) - start);
    std::vector<tui::Line> rows;
    for (size_t i = start; i < end; ++i) rows.push_back(transcript_.row(i));
    if (!activity_.empty()) {
        if (end > 0) rows.emplace_back();
        rows.push_back({{.text = std::string(activity_), .style = tui::quiet(theme_.dim), .link = {}}});
    }
    // What has left the screen can't be changed, so only the end of what may change is there. The cursor
    // stands on a row of its own.
    const ptrdiff_t room = size_.rows - 1;
    if (std::ssize(rows) - final_rows > room) rows.erase(rows.begin() + final_rows, rows.end() - room);

    const auto same = static_cast<size_t>(std::ranges::mismatch(shown_, rows).in1 - shown_.begin());
    if (same < shown_.size() || same < rows.size()) {
        out += "\x1b[?7l\r";
        if (same < shown_.size()) out += fmt::format("\x1b[{}A", shown_.size() - same);
        tui::RowWriter writer(out, size_.columns, colours_);
        for (size_t i = same; i < rows.size(); ++i) {
            out += "\x1b[K";
            writer.write(rows[i]);
            out += "\r\n";
        }
        out += "\x1b[J\x1b[?7h";
    }
    rows.erase(rows.begin(), rows.begin() + final_rows);
    shown_ = std::move(rows);
    return out;
}

std::string LiveView::clear() {
    if (is_out_of_sight()) return {};
    std::string out = start_row();
    return out + to_start();
}

}  // namespace zelk::cli
