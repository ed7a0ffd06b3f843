/*
 * Keeps the person's shortcuts in step with the settings file. The constructor reads them from the
 * settings already loaded; after watch(), a change of the file wakes look(), whose job reloads the
 * setting and hands any problem to take(). There the new set replaces the old one as a whole or,
 * if something is wrong with it, leaves the old one in place and warns.
 */
#include "engine/tui/app/shortcut_keys.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/files/home.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {
namespace {

using config::SettingsProblem;

std::string refusal(const Shortcut& shortcut) {
    return fmt::format("shortcuts.{}: {} is not available from shortcuts", config::chord_text(shortcut.chord),
                       printable(shortcut.command));
}

// The key in "shortcuts.alt+m.effort" and "shortcuts.ctrl+c: …".
std::string_view chord_in(std::string_view problem) {
    // A text shorter than the prefix becomes empty instead of being cut past its end, and take()
    // then words its warning without a chord.
    problem.remove_prefix(std::min(problem.size(), std::string_view("shortcuts.").size()));
    problem = problem.substr(0, problem.find(": "));
    // "alt+m.effort" gives "alt+m", while "ctrl+c" has no dot and stays whole. A dot at the very
    // end belongs to the chord, so "ctrl+." stays whole too.
    const size_t dot = problem.rfind('.');
    return dot == problem.npos || dot + 1 == problem.size() ? problem : problem.substr(0, dot);
}

}  // namespace

ShortcutKeys::ShortcutKeys(Face& face)
    : face_(face),
      seen_(face.settings->now()->settings.shortcuts),
      events_(face.loop,
              [this] {
                  // file_ is set before its descriptor is watched, so it can be used here.
                  if (!file_->changed().empty()) look();
              }),
      jobs_(face.loop) {
    shortcuts_ = read_shortcuts(seen_);
    const Shortcut* refused = refused_shortcut(shortcuts_);
    if (!refused) return;
    const SettingsProblem problem{SettingsProblem::Code::shortcuts_problem, false, refusal(*refused)};
    face.loop.post([&face, text = config::problem_text(problem)] {  // there is no agent yet
        say(face.agents.shown(), Notice::Tone::warning, "config", text);
    });
    // Only now, as refused points into this vector and the text above was made from it.
    shortcuts_.clear();
}

void ShortcutKeys::watch() {
    const std::string path = state_path("settings.json");
    if (path.empty()) return;
    auto file = FileWatch::open();
    if (!file) return trace("input", "the settings aren't watched: {}", file.error().name);
    file_ = *std::move(file);
    file_->add(path);
    events_.watch(file_->fd());
}

void ShortcutKeys::look() {
    (void)jobs_.start("shortcuts", [this, settings = face_.settings](const Cancel&) -> Jobs::Done {
        if (auto read = settings->reload({"shortcuts"}); !read) {
            trace("input", "the shortcuts aren't followed: {}", read.error().name);
            return [] {};  // somebody is still writing
        }
        std::string problem;
        // Of several shortcut problems the last one is kept.
        const auto now = settings->now();
        for (const SettingsProblem& each : now->problems)
            if (each.code == SettingsProblem::Code::shortcuts_problem) problem = each.text;
        return [this, problem] { take(problem); };
    });
}

void ShortcutKeys::take(std::string problem) {
    const std::string now = problem.empty() ? face_.settings->now()->settings.shortcuts : problem;
    // seen_ holds the setting or, if that couldn't be read, the problem's text. The same fault
    // found again on the next change of the file is therefore not told twice.
    if (std::exchange(seen_, now) == now) return;
    if (problem.empty()) {
        std::vector<Shortcut> shortcuts = read_shortcuts(now);
        const Shortcut* refused = refused_shortcut(shortcuts);
        if (!refused) return void(shortcuts_ = std::move(shortcuts));
        problem = refusal(*refused);
    }
    const std::string_view chord = chord_in(problem);
    say(face_.agents.shown(), Notice::Tone::warning, {},
        fmt::format("{}; {}",
                    chord.empty() ? "profile shortcuts could not be read"
                                  : fmt::format("profile shortcut \"{}\" is invalid", chord),
                    shortcuts_.empty() ? "no shortcuts are active" : "your previous shortcuts stay active"),
        chord.empty() ? "" : problem);
}

// No feature is needed, since the ShortcutKeys that the face keeps is woken by its own events.
std::unique_ptr<Feature> watch_shortcuts(Face& face) {
    face.kept<ShortcutKeys>().watch();
    return nullptr;
}

}  // namespace zelk::tui
