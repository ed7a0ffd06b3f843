#include "engine/config/shortcuts.h"

#include <algorithm>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

constexpr unsigned char kEnter = 0, kLeft = 4;  // from left on, a key may stand without ctrl, alt or super

constexpr ReservedChord kReserved[]{
    {{.key = 'c', .ctrl = true}, "interrupts a running turn and exits"},
    {{.key = 'd', .ctrl = true}, "exits zelk"},
    {{.key = 'g', .ctrl = true}, "restarts for an update, or cancels the waiting restart"},
    {{.key = 'o', .ctrl = true}, "opens the full transcript"},
    {{.key = 'p', .ctrl = true}, "opens the model catalog"},
    {{.key = 't', .ctrl = true}, "cycles the reasoning effort"},
    {{.key = 'x', .ctrl = true}, "opens the agent list"},
    {{.named = true, .key = kEnter, .ctrl = true}, "submits the prompt"},
    {{.named = true, .key = kEnter, .alt = true}, "inserts a newline"},
};

bool parse_key(std::string_view text, KeyChord& chord) {
    if (text.size() == 1 && text[0] > ' ' && text[0] <= '~') {
        chord.key = (unsigned char)lower_ascii(text)[0];
        return true;
    }
    for (size_t i = 0; i < std::size(key_names); ++i)
        if (equal_ignoring_case(text, key_names[i])) {
            chord.named = true;
            chord.key = (unsigned char)i;
            return true;
        }
    return false;
}

}  // namespace

Result<KeyChord> parse_chord(std::string_view text) {
    KeyChord chord;
    bool plus_key = text.ends_with("++");
    size_t before_key = plus_key ? text.size() - 2 : text.rfind('+');
    std::string_view key = plus_key ? "+" : text.substr(before_key == text.npos ? 0 : before_key + 1);
    if (!parse_key(key, chord)) return fail("Malformed");
    if (before_key != text.npos) {
        for (std::string_view word : split(text.substr(0, before_key), '+')) {
            bool* held = equal_ignoring_case(word, "ctrl")    ? &chord.ctrl
                         : equal_ignoring_case(word, "alt")   ? &chord.alt
                         : equal_ignoring_case(word, "shift") ? &chord.shift
                         : equal_ignoring_case(word, "super") ? &chord.super
                                                              : nullptr;
            if (!held || *held) return fail("Malformed");
            *held = true;
        }
    }
    if (!chord.ctrl && !chord.alt && !chord.super && !(chord.named && chord.key >= kLeft))
        return fail("Malformed");
    return chord;
}

Result<KeyChord> parse_shortcut(std::string_view text) {
    KeyChord chord = TRY(parse_chord(text));
    if (!reserved_chord_use(chord).empty()) return fail("Reserved");
    return chord;
}

std::string chord_text(const KeyChord& chord) {
    std::string text;
    if (chord.ctrl) text += "ctrl+";
    if (chord.alt) text += "alt+";
    if (chord.shift) text += "shift+";
    if (chord.super) text += "super+";
    if (chord.named)
        text += key_names[chord.key];
    else
        text += char(chord.key);
    return text;
}

std::span<const ReservedChord> reserved_chords() { return kReserved; }

std::string_view reserved_chord_use(const KeyChord& chord) {
    auto found = std::ranges::find(kReserved, chord, &ReservedChord::chord);
    return found == std::end(kReserved) ? std::string_view() : found->use;
}

std::string reserved_chord_text(const KeyChord& chord) {
    std::string_view use = reserved_chord_use(chord);
    return use.empty() ? "" : chord_text(chord) + " is reserved for zelk: " + std::string(use);
}

std::optional<std::string> shortcut_action_problem(const json::Value& action) {
    if (const auto line = action.string()) {
        const std::string_view word = line->substr(0, line->find(' '));
        const bool good = line->size() >= 2 && line->size() <= 1024 && line->starts_with('/') &&
                          !line->ends_with(' ') && printable(*line) == *line && word.size() > 1 &&
                          is_lower(word[1]) && std::ranges::all_of(word.substr(1), [](char c) {
                              return is_lower(c) || is_digit(c) || c == '-';
                          });
        return good ? std::nullopt : std::optional<std::string>("");
    }
    if (!action.is(json::Kind::object)) return "";
    for (auto [name, value] : action.members())
        if (!is_one_of(name, {"model", "effort", "provider", "fast_mode"})) return std::string(name);
    if (!parse_provider(action["provider"].text())) return "provider";
    if (!is_model_id(action["model"].text())) return "model";
    if (!action["effort"].string() || !parse_effort(action["effort"].text())) return "effort";
    if (!action["fast_mode"].boolean()) return "fast_mode";
    return std::nullopt;
}

bool same_shortcut(std::string_view a, std::string_view b) {
    if (a == b) return true;
    auto one = parse_chord(a), other = parse_chord(b);
    return one && other && *one == *other;
}

}  // namespace zelk::config
