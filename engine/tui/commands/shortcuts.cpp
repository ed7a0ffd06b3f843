/*
 * Turns the stored shortcut setting into key chords with an action, and finds the action for a key
 * that was pressed. read_shortcuts parses the setting once into a list; find_shortcut converts
 * each key with chord_of and compares it with that list. shortcut_use decides separately whether a
 * bound command runs, is only typed or is refused, and refused_shortcut applies that to a whole
 * list.
 */
#include "engine/tui/commands/shortcuts.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/tui/commands/command_table.h"

namespace zelk::tui {

// A chord holds the four modifiers and either a character or, with `named` set, an index into
// config::key_names. Plain text has no chord, so a letter without a modifier can't be bound.
std::optional<config::KeyChord> chord_of(const Key& key) {
    using Kind = Key::Kind;
    config::KeyChord chord{.ctrl = key.ctrl, .alt = key.alt, .shift = key.shift, .super = key.super};
    auto named = [&](std::string_view name) {
        chord.named = true;
        // The index is the distance from the start of key_names, so it only means something
        // together with that same table.
        chord.key =
            static_cast<unsigned char>(std::ranges::find(config::key_names, name) - config::key_names);
        return chord;
    };
    switch (key.kind) {
        case Kind::enter: return named("enter");
        case Kind::tab: return named("tab");
        case Kind::backspace: return named("backspace");
        case Kind::delete_: return named("delete");
        case Kind::up: return named("up");
        case Kind::down: return named("down");
        case Kind::left: return named("left");
        case Kind::right: return named("right");
        case Kind::home: return named("home");
        case Kind::end: return named("end");
        case Kind::page_up: return named("page_up");
        case Kind::page_down: return named("page_down");
        case Kind::function: return named("f" + std::to_string(static_cast<unsigned>(key.character)));
        case Kind::control:
        case Kind::alt:
        case Kind::super:
            if (key.character == ' ') return named("space");
            // Only characters up to '~' are taken, since the chord keeps its key in one byte.
            if (key.character > '~') return std::nullopt;
            chord.key = static_cast<unsigned char>(key.character);
            return chord;
        default: return std::nullopt;
    }
}

namespace {

// A missing effort counts as "auto" and a missing fast_mode as false. Provider and model have no
// such default: without valid ones there is no preset.
std::optional<ModelChoice> read_preset(json::Value value) {
    auto provider = config::parse_provider(value["provider"].text());
    auto effort = config::parse_effort(value["effort"] ? value["effort"].text() : "auto");
    ModelChoice choice{.model = std::string(value["model"].text()),
                       .fast_mode = value["fast_mode"].boolean().value_or(false)};
    if (!provider || !effort || !config::is_model_id(choice.model)) return std::nullopt;
    choice.provider = *provider;
    choice.effort = *effort;
    return choice;
}

}  // namespace

std::vector<Shortcut> read_shortcuts(std::string_view json) {
    std::vector<Shortcut> shortcuts;
    if (json.empty()) return shortcuts;
    auto document = json::Document::parse(std::string(json));
    if (!document) return shortcuts;
    for (auto [text, action] : document->root().members()) {
        auto chord = config::parse_shortcut(text);
        Shortcut shortcut;
        if (action.is(json::Kind::object)) shortcut.preset = read_preset(action);
        if (action.is(json::Kind::string)) shortcut.command = trim(action.text());
        // An entry needs a chord and one usable action. A broken preset, a blank command or a
        // value that is neither object nor string leaves both actions empty, so only that entry is
        // dropped and the loop goes on.
        if (!chord || (!shortcut.preset && shortcut.command.empty())) {
            trace("input", "the shortcut {} is left out", text);
            continue;
        }
        shortcut.chord = *chord;
        shortcuts.push_back(std::move(shortcut));
    }
    return shortcuts;
}

// The pointer leads into the caller's vector and holds only as long as that isn't changed. Presets
// have no command and are passed over.
const Shortcut* refused_shortcut(const std::vector<Shortcut>& shortcuts) {
    auto found = std::ranges::find_if(shortcuts, [](const Shortcut& shortcut) {
        return !shortcut.preset && shortcut_use(shortcut.command) == ShortcutUse::none;
    });
    return found == shortcuts.end() ? nullptr : &*found;
}

const Shortcut* find_shortcut(const std::vector<Shortcut>& shortcuts, const Key& key) {
    if (shortcuts.empty()) return nullptr;
    auto chord = chord_of(key);
    // If two entries have the same chord, the first one in the list wins.
    auto found = chord ? std::ranges::find(shortcuts, *chord, &Shortcut::chord) : shortcuts.end();
    return found == shortcuts.end() ? nullptr : &*found;
}

// A command that isn't named here gives none, so a new one can't be used by a shortcut until it is
// added. For some the argument decides: "/model" runs and "/model gpt" is typed, while "/effort"
// is typed and "/effort high" runs.
ShortcutUse shortcut_use(std::string_view command_line) {
    auto line = parse_command(command_line);
    if (!line) return ShortcutUse::none;
    const std::string_view name = line->command->name;
    auto is = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::find(names, name) != names.end();
    };
    if (is({"/help", "/status", "/stats", "/usage", "/fast", "/version"})) return ShortcutUse::run;
    if (name == "/model") return line->argument.empty() ? ShortcutUse::run : ShortcutUse::type;
    if (name == "/effort") return line->argument.empty() ? ShortcutUse::type : ShortcutUse::run;
    if (name == "/ultrafast") {
        // These words match in any case, and the empty one stands for the bare command. Any other
        // argument is only typed.
        for (std::string_view word : {"", "on", "off", "status"})
            if (equal_ignoring_case(line->argument, word)) return ShortcutUse::run;
        return ShortcutUse::type;
    }
    return is({"/credits", "/statusline", "/sound"}) ? ShortcutUse::type : ShortcutUse::none;
}

}  // namespace zelk::tui
