/*
 * Shows desktop notifications by running notify-send, with title and body cut to 120 characters
 * each. The usual way hands the command to a detached thread and returns at once; the other runs
 * it on the caller's thread and waits for it, so that a process about to end doesn't take the
 * notification with it.
 */
#include "background/desktop/notification.h"

#include "base/process/child.h"
#include "base/sync/thread.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

constexpr int64_t kLongestMs = 30'000, kLongestWaitMs = 3'000;
constexpr size_t kMostCharacters = 120;

std::string shortened(std::string_view text) {
    return to_valid_utf8(first_characters(text, kMostCharacters));
}

// Bodies are markup, and a title may begin like an option.
std::vector<std::string> notification(std::string_view title, std::string_view body) {
    std::string markup;
    // Shortened before it is escaped, so that the cut can't split something like "&lt;". Empty
    // lines at the beginning vanish, as no line feed is added while the markup is empty.
    const std::string text = shortened(body);
    for (const std::string_view line :
         split(text, '\n'))  // desktops show the reference of a line feed as it is
        markup.append(markup.empty() ? "" : "\n").append(escape_markup(line));
    return {"notify-send", "-a", "Zelk", "--", shortened(title), std::move(markup)};
}

}  // namespace

void run_helper(std::vector<std::vector<std::string>> choices) {
    // The thread owns the choices, because the caller has moved on by the time they are tried.
    auto thread = Thread::start("helper", [choices = std::move(choices)] {
        for (const auto& words : choices)
            if (run({.argv = words}, {.deadline = Deadline::in_ms(kLongestMs)})) return;
    });
    if (thread) thread->detach();
}

void show_notification(std::string_view title, std::string_view body) {
    run_helper({notification(title, body)});
}

void show_last_notification(std::string_view title, std::string_view body) {
    (void)run({.argv = notification(title, body)}, {.deadline = Deadline::in_ms(kLongestWaitMs)});
}

}  // namespace zelk::background
