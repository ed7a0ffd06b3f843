/*
 * Turns desktop actions into single JSON commands and sends them to the process that draws over
 * the desktop. One holder for the whole program keeps that child behind a mutex, and send starts
 * it when a command first needs it. Showing and marking may start the child, while hiding and
 * stopping leave an absent one absent. After a stop, the next shown action starts a new child.
 */
#include <algorithm>
#include <mutex>

#include "app/desktop_control/overlay.h"
#include "app/state/desktop_actions.h"
#include "background/engine/launch.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/process/json_lines_child.h"
#include "base/process/own_forms.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

constexpr double kStays = 12;  // seconds without another action

struct OverlayChild {
    std::mutex mutex;
    std::unique_ptr<JsonLinesChild> child;
};
OverlayChild& overlay_child() {
    static OverlayChild one;
    return one;
}

// The lock is held from the first attempt to the last, so two threads can't start two children. A
// child that fails to take the command is dropped and, if `starts` is true and DISPLAY is set,
// replaced once; the new one gets the same command.
bool send(const std::string& command, bool starts = true) {
    OverlayChild& own = overlay_child();
    const std::lock_guard lock(own.mutex);
    if (own.child && own.child->send(command)) return true;
    own.child.reset();
    // It is drawn by the X server, which a Wayland desktop has beside itself.
    if (!starts || environment_variable("DISPLAY").empty()) return false;
    auto child =
        JsonLinesChild::start({.argv = {background::engine_program(), std::string(kOverlayForm)}}, {}, {});
    if (!child) return false;
    own.child = *std::move(child);
    return own.child->send(command).has_value();
}

// Keys that are missing or hold no number are left out of the command, not sent as zero.
void copy_numbers(json::Writer& out, json::Value input, std::initializer_list<std::string_view> keys) {
    for (std::string_view key : keys)
        if (const auto number = input[key].number()) out.member(key, *number);
}

}  // namespace

bool show_on_overlay(std::string_view name, json::Value input) {
    constexpr size_t kLabel = 22;
    const DesktopAction* action = desktop_action(name);
    const std::string_view op = action && !action->cue.empty() ? action->cue : "show";
    std::string command;
    json::Writer out(command);
    out.begin_object().member("op", op);
    const std::string label = fill_desktop_words(
        translate(action && !action->label.empty() ? action->label : Phrase("Zelk")), input);
    out.member("status", first_characters(label, kLabel));
    if (op == "pill" || op == "callout" || op == "highlight" || op == "point") {
        const std::string_view text = input["text"].text();
        out.member("text", !text.empty() ? text : op == "pill" ? "Working..." : "Look here");
        copy_numbers(out, input, {"x", "y", "ttl"});
        // A size is looked for under its short key first, then under the long one, and goes out
        // under the short one: {"width": 300} is sent as "w": 300. A circle goes without either
        // size.
        if (name != "circle")
            for (auto [short_one, whole] : {std::pair("w", "width"), {"h", "height"}})
                if (const auto size =
                        input[short_one].number() ? input[short_one].number() : input[whole].number())
                    out.member(short_one, *size);
    } else {
        copy_numbers(out, input, {"x", "y", "to_x", "to_y"});
        out.member("timeout", kStays);
    }
    out.end_object();
    return send(command);
}

void mark_on_overlay(std::string_view op, double x, double y, std::string_view label) {
    constexpr size_t kLabel = 18;
    std::string command;
    json::Writer(command)
        .begin_object()
        .member("op", op)
        .member("x", x)
        .member("y", y)
        .member("status", first_characters(label, kLabel))
        .member("timeout", kStays)
        .end_object();
    send(command);
}

void hide_overlay() { send(R"({"op":"hide"})", false); }

void stop_overlay() {
    std::unique_ptr<JsonLinesChild> child;
    {
        // The child is taken out under the lock but stopped after its release, so a send from
        // another thread needn't wait for the stop.
        const std::lock_guard lock(overlay_child().mutex);
        child.swap(overlay_child().child);
    }
    if (child) child->stop(std::chrono::milliseconds(200), std::chrono::milliseconds(200));
}

}  // namespace zelk::app
