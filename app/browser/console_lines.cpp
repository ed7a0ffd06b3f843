/*
 * Turns events of the browser's protocol into single lines of text, and condenses lists of such
 * lines for their readers. read_console_line chooses by the event's method, and each kind it
 * accepts ends in console_line, which sets the form and the greatest length. The other functions
 * work on lines made that way and hold no state: they merge repeats, drop duplicates and keep the
 * newest.
 */
#include "app/browser/console_lines.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/contains.h"
#include "base/text/characters.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr size_t kLongestLine = 500, kLongestShown = 1200, kConsidered = 200;
// Must match how console_line writes the level "error", since is_error_line goes by this prefix
// alone.
constexpr std::string_view kError = "[error]";

// What was logged, as browsers write it: texts as they are, objects by their first members.
std::string written(json::Value argument) {
    if (auto text = argument["value"].string()) return std::string(*text);
    // Numbers and booleans appear as their JSON text.
    if (argument["value"]) return std::string(argument["value"].raw());
    const json::Value preview = argument["preview"];
    const bool list = preview["subtype"].text() == "array";
    // Whatever has no members to show is told by its description, or else by its type: undefined
    // becomes "undefined". Errors come here too, for their description says more than their
    // members.
    if (argument["type"].text() != "object" || !preview || argument["subtype"].text() == "error")
        return std::string(argument["description"].string().value_or(argument["type"].text()));
    std::string members;
    for (json::Value member : preview["properties"].items()) {
        if (!members.empty()) members += ", ";
        // Members of an array are named by their index, so only values are written: [1, 2], but
        // {a: 1, b: 2}.
        if (!list) members.append(member["name"].text()).append(": ");
        members += member["value"].text();
    }
    if (preview["overflow"].boolean().value_or(false)) members += ", …";
    return (list ? "[" : "{") + members + (list ? "]" : "}");
}

std::string from_console(json::Value event) {
    const std::string_view type = event["type"].text();
    std::string message;
    for (json::Value argument : event["args"].items()) {
        // Counted in bytes and before adding, so one long argument still goes in whole;
        // console_line cuts it.
        if (message.size() > kLongestLine) break;
        if (!message.empty()) message += ' ';
        message += written(argument);
    }
    const json::Value place = event["stackTrace"]["callFrames"][0];
    // The protocol counts lines from 0, so 2 becomes 3. A missing number becomes -1 + 1 = 0, which
    // console_line takes for no line.
    return console_line(type == "error" || type == "assert" ? "error"
                        : type == "warning"                 ? "warn"
                                                            : "log",
                        message, place["url"].text(), place["lineNumber"].integer().value_or(-1) + 1);
}

std::string from_exception(json::Value details) {
    const json::Value thrown = details["exception"];
    std::string_view what = thrown["description"].text();
    if (what.empty()) what = thrown["value"].string().value_or(thrown["value"].raw());
    std::string message(details["text"].text());
    // Only the first line, as a stack trace follows it in the description: "Uncaught" and
    // "TypeError: x" give "Uncaught TypeError: x".
    if (!what.empty()) message.append(" ").append(what.substr(0, what.find('\n')));
    return console_line("error", message, details["url"].text(),
                        details["lineNumber"].integer().value_or(-1) + 1);
}

}  // namespace

std::string console_line(std::string_view level, std::string_view message, std::string_view source,
                         int64_t line) {
    std::string text = fmt::format("[{}] {}", level, message);
    // Leaves the bare file name in the end: "/js/app.js?v=2" becomes "app.js". The query goes
    // first, since it may hold slashes itself.
    source = source.substr(0, source.find_first_of("?#"));
    if (const std::string_view name = source.substr(source.rfind('/') + 1);
        !name.empty() && !source.starts_with("data:")) {
        // " (app.js:3)" has 11 characters, so the text before it keeps 489 of the 500. A place of
        // 250 bytes or more is left out.
        const std::string place = line > 0 ? fmt::format(" ({}:{})", name, line) : fmt::format(" ({})", name);
        // A message that fills the line leaves room for where it is from.
        if (place.size() < kLongestLine / 2)
            return std::string(first_characters(text, kLongestLine - count_characters(place))) + place;
    }
    return std::string(first_characters(text, kLongestLine));
}

std::optional<std::string> read_console_line(std::string_view method, json::Value event) {
    if (method == "Runtime.consoleAPICalled") {
        if (event["type"].text() == "clear") return std::nullopt;
        return from_console(event);
    }
    if (method == "Runtime.exceptionThrown") return from_exception(event["exceptionDetails"]);
    if (method != "Log.entryAdded") return std::nullopt;
    const json::Value entry = event["entry"];
    const std::string_view level = entry["level"].text();
    // Nobody but the browser asks for that one, and most pages have none.
    if (level == "verbose" || entry["url"].text().ends_with("/favicon.ico")) return std::nullopt;
    return console_line(level == "error"     ? "error"
                        : level == "warning" ? "warn"
                                             : "log",
                        entry["text"].text(), entry["url"].text(),
                        entry["lineNumber"].integer().value_or(-1) + 1);
}

bool is_error_line(std::string_view line) { return line.starts_with(kError); }

std::vector<std::string> collapse_console_lines(const std::vector<std::string>& lines) {
    std::vector<std::string> rows;
    // With 250 lines it begins at 50, with 30 at 0; the min keeps the subtraction from wrapping
    // around.
    for (size_t at = lines.size() - std::min(lines.size(), kConsidered); at < lines.size();) {
        const std::string& line = lines[at];
        // Only neighbours are merged: a, a, b, a gives "a  ×2", "b", "a".
        size_t next = at + 1;
        while (next < lines.size() && lines[next] == line) ++next;
        const std::string_view shown = first_characters(line, kLongestShown);
        std::string row(shown);
        if (shown.size() < line.size()) row += "…";
        if (next - at > 1) row += fmt::format("  ×{}", next - at);
        rows.push_back(std::move(row));
        at = next;
    }
    return rows;
}

std::vector<std::string> console_lines_for_inspect(const std::vector<std::string>& lines) {
    constexpr size_t kMost = 24;
    size_t room = 4096;
    std::vector<std::string> rows = collapse_console_lines(lines), seen, taken;
    // Goes from the newest back, so that the oldest rows are the ones left out when the count or
    // the room runs out.
    for (std::string& row : rows | std::views::reverse) {
        if (taken.size() == kMost || room == 0) break;
        // Compared uncut and with its count, so "a" and "a  ×2" are different rows.
        if (contains(seen, row)) continue;
        const std::string_view part = first_characters(row, room);
        room -= count_characters(part);
        // Copied before the row is moved away below, because part only points into it.
        taken.emplace_back(part);
        seen.push_back(std::move(row));
    }
    std::ranges::reverse(taken);
    return taken;
}

std::string last_errors(const std::vector<std::string>& lines) {
    constexpr size_t kMost = 8;
    std::vector<std::string> taken;
    for (const std::string& line : lines | std::views::reverse) {
        if (taken.size() == kMost) break;
        std::string cut(first_characters(line, kLongestLine));
        // Compared after the cut: errors that differ only past character 500 count as one.
        if (is_error_line(line) && !contains(taken, cut)) taken.push_back(std::move(cut));
    }
    std::ranges::reverse(taken);
    return join(taken, "\n");
}

}  // namespace zelk::app
