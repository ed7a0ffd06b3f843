/*
 * Describes desktop actions in words, both for showing them and for asking about them. A table
 * gives each action its kind and its phrases, whose names in braces are filled from the call's
 * input. desktop_call_words puts this together: it looks up the action, translates its words and
 * fills them in, and goes through a batch step by step. What has no words of its own appears as
 * compact JSON, so the person still sees what is asked.
 */
#include "app/state/desktop_actions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using enum DesktopAction::Kind;

// Names are matched exactly, so one action may stand here under several, such as "state" and
// "desktop_state". A row without words for the question makes desktop_call_words fall back on
// JSON.
constexpr DesktopAction kActions[] = {
    {"batch", shows},  // its steps speak for themselves
    {"inspect_state", looks, "read", "Inspecting"_t, "Look at the open windows"_t, "Inspect desktop"_t},
    {"state", looks, "read", "Inspecting"_t, "Look at the open windows"_t},
    {"desktop_state", looks, "read", "Inspecting"_t, "Look at the open windows"_t},
    {"list_windows", looks, "read", "Scanning apps"_t, "List the windows"_t},
    {"list_apps", looks, "read", "Scanning apps"_t, "List the programs"_t},
    {"focus_window", acts, "focus", "Focus {app}"_t, "Bring {app} to the front"_t},
    {"window_action", acts, "focus", "Focus {app}"_t, "{window_op} the window {app}"_t},
    {"read_ui", looks, "read", "Reading UI"_t, "Read what {app} shows"_t, "Read on-screen controls"_t, "app"},
    {"read_screen", looks, "read", "Reading UI"_t, "Read what {app} shows"_t, "Read on-screen controls"_t,
     "app"},
    {"click_text", acts, "read", "Click {text}"_t, "Click on {text}"_t},
    {"screenshot", looks, "screenshot", "Looking"_t, "Take a picture of the screen"_t,
     "Capture screenshot"_t},
    {"open_app", acts, "open_app", "Open {app}"_t, "Open {app}"_t, "Open app"_t, "app"},
    {"open_url", acts, "browser", "Opening URL"_t, "Open {url}"_t},
    {"browser", acts, "browser", "{browser} {browser_action}"_t,
     "{browser_action} in the browser: {url}{text}"_t},
    {"click", acts, "click", "Clicking"_t, "Click at {place}"_t},
    {"double_click", acts, "double_click", "Double-click"_t, "Double-click at {place}"_t},
    {"right_click", acts, "right_click", "Right-click"_t, "Right-click at {place}"_t},
    {"middle_click", acts, "middle_click", "Middle-click"_t, "Middle-click at {place}"_t},
    {"move", acts, "move", "Moving"_t, "Move the pointer to {place}"_t},
    {"drag", acts, "drag", "Dragging"_t, "Drag from {place} to {target}"_t},
    {"type", acts, "type", "Typing"_t, "Type: {text}"_t},
    {"key", acts, "key", "Key {combo}"_t, "Press {combo}"_t, "Press shortcut"_t, "combo"},
    {"scroll", acts, "scroll", "Scrolling"_t, "Scroll"_t},
    {"clipboard_get", acts, "show", "Clipboard"_t, "Read the clipboard"_t},
    {"clipboard_set", acts, "show", "Clipboard"_t, "Put on the clipboard: {text}"_t},
    {"pill", shows, "pill", Phrase("Zelk")},
    {"callout", shows, "callout", "Showing"_t},
    {"highlight", shows, "highlight", "Showing"_t},
    {"point", shows, "point", "Showing"_t},
    {"circle", shows, "point", "Showing"_t},
    {"wait", shows, "show", "Waiting"_t, {}, "Wait for desktop"_t},
    {"hide_overlay", shows, "hide"},
    {"applescript", acts, "show", Phrase("Zelk"), "Run a script: {script}"_t}};

std::string place_words(json::Value input, std::string_view x, std::string_view y) {
    // A missing coordinate counts as the middle, 0.5.
    const auto read = [&](std::string_view key) { return input[key].number().value_or(0.5); };
    const double across = read(x), down = read(y);
    // Both must lie from 0 to 1 to be shares: 0.25 and 0.5 give "25 %, 50 %", while 640 and 360
    // give "640, 360".
    const bool share = across >= 0 && across <= 1 && down >= 0 && down <= 1;
    return share ? fmt::format("{:.0f} %, {:.0f} %", across * 100, down * 100)
                 : fmt::format("{:.0f}, {:.0f}", across, down);
}

}  // namespace

std::span<const DesktopAction> desktop_actions() { return kActions; }

// Null for an unknown name. Otherwise it points into the constant table, so it stays valid.
const DesktopAction* desktop_action(std::string_view name) {
    const auto found = std::ranges::find(kActions, name, &DesktopAction::name);
    return found == std::end(kActions) ? nullptr : &*found;
}

std::string fill_desktop_words(std::string_view words, json::Value input) {
    std::string filled;
    while (!words.empty()) {
        // Without another brace `open` is the end, no `close` is found, and the rest is added as
        // it is. After a brace that is never closed, the words from it on are dropped.
        const size_t open = std::min(words.find('{'), words.size()), close = words.find('}', open);
        filled.append(words.substr(0, open));
        if (close == words.npos) return filled;
        const std::string_view key = words.substr(open + 1, close - open - 1);
        words.remove_prefix(close + 1);
        // Places are made of two numbers, so they can't be read as a text under their key.
        if (key == "place" || key == "target") {
            filled += key == "place" ? place_words(input, "x", "y") : place_words(input, "to_x", "to_y");
            continue;
        }
        // Text to type or to click keeps its outer spaces, which are part of what will happen;
        // other values are trimmed.
        std::string_view value = key == "text" ? input[key].text() : trim(input[key].text());
        // A window may be named by its title or by a text instead of its program, and the title
        // goes first.
        if (value.empty() && key == "app")
            value = input["title"].text().empty() ? input["text"].text() : input["title"].text();
        if (value.empty() && key == "combo") value = input["text"].text();
        if (value.empty() && key == "browser") value = "Browser";
        // These may also stand there under a shorter name.
        const bool asks = key == "window_op" || key == "browser_action";
        // Where "op" equals "action" it only repeats the action's name and says nothing of the
        // operation, so the default below is used.
        if (value.empty() && asks && input["action"].text() != input["op"].text())
            value = trim(input["op"].text());
        if (value.empty() && asks) value = key == "window_op" ? "Focus" : "open_url";
        // Values are added to `filled` and not searched again, so braces within them stay plain
        // text.
        filled.append(value);
    }
    return filled;
}

std::string desktop_call_words(json::Value input) {
    // {"action":"focus_window","app":"Editor"} reads "Bring Editor to the front" in English. A
    // batch gives one line for each step that it describes.
    if (input["action"].text() != "batch") {
        const DesktopAction* action = desktop_action(input["action"].text());
        return action && !action->words.empty() ? fill_desktop_words(translate(action->words), input)
                                                : json::compact(input);
    }
    std::string all;
    size_t count = 0;
    for (json::Value step : input["actions"].items()) {
        // Steps that are skipped below count towards the limit too.
        if (count++ == kMostDesktopSteps) break;
        const DesktopAction* action = desktop_action(step["action"].text());
        // An unknown action isn't skipped: it has no row, so its JSON is shown.
        if (action && action->kind == shows && action->name != "batch") continue;  // these ask nobody
        if (!all.empty()) all += '\n';
        // A batch within a batch is shown as JSON and not opened, so the recursion goes one level
        // deep at most.
        all += step["action"].text() == "batch" ? json::compact(step) : desktop_call_words(step);
    }
    return all;
}

}  // namespace zelk::app
