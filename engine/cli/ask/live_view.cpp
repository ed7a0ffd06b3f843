#include "engine/cli/ask/live_view.h"

#include <fmt/format.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "engine/cli/console.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"

namespace zelk::cli {
namespace {

// After a stop the shell has written below the view, which then begins anew. That is noted before the stop:
// when the process goes on, another thread may be the first to write.
std::atomic<bool> stopped{false};
struct sigaction before{};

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

}  // namespace

std::unique_ptr<LiveView> LiveView::open(std::string_view theme, bool colour) {
    winsize size{};
    std::string_view terminal = std::getenv("TERM") ?: "";
    if (!is_terminal(STDOUT_FILENO) || terminal.empty() || terminal == "dumb" ||
        ::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_row < 5 || size.ws_col < 20)
        return nullptr;
    // Without a wish, the terminal's own colours: they can be read on any background.
    return std::make_unique<LiveView>(tui::Size{size.ws_col, size.ws_row},
                                      tui::find_theme(theme.empty() ? "off" : theme, true),
                                      colour ? tui::colours_of_terminal() : tui::Colours::none);
}

LiveView::LiveView(tui::Size size, const tui::Theme& theme, tui::Colours colours)
    : size_(size), colours_(colours), activity_style_(tui::quiet(theme.dim)) {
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
    if (auto* phase = std::get_if<agent::TurnPhase>(&event)) {
        activity_ = *phase == agent::TurnPhase::working    ? "• Working"
                    : *phase == agent::TurnPhase::thinking ? "• Thinking"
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

std::string LiveView::paint() {
    std::string out = start_row();
    const size_t start = transcript_.block_start(final_blocks_), end = transcript_.size();
    final_blocks_ = std::max(final_blocks_, transcript_.final_blocks());
    const auto final_rows = static_cast<ptrdiff_t>(transcript_.block_start(final_blocks_) - start);
    std::vector<tui::Line> rows;
    for (size_t i = start; i < end; ++i) rows.push_back(transcript_.row(i));
    if (!activity_.empty()) {
        if (end > 0) rows.emplace_back();
        rows.push_back({{.text = std::string(activity_), .style = activity_style_, .link = {}}});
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
    std::string out = start_row();
    if (!shown_.empty()) out += fmt::format("\r\x1b[{}A\x1b[J", std::exchange(shown_, {}).size());
    return out;
}

}  // namespace zelk::cli
