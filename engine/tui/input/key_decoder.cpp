/*
 * Turns the terminal's bytes into keys, pastes and mouse events, however they are split between
 * reads. read() puts what was left over in front of the new bytes and lets next(), or take_paste()
 * inside a paste, take one thing at a time until a 0 says that more bytes are needed; the rest
 * waits in pending_. A lone ESC may be a key or the start of a sequence, so time has to decide:
 * the caller asks due() for the deadline and calls pause() once it has passed.
 */
#include "engine/tui/input/key_decoder.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/text/tag_letters.h"
#include "base/text/utf8.h"

namespace zelk::tui {
namespace {

using Kind = Key::Kind;
using std::chrono::milliseconds;

// Counted from the last bytes that came. The first is also the delay before a lone ESC counts as
// the escape key.
constexpr milliseconds kKeyPause{30}, kMousePause{250}, kPastePause{1000};
constexpr std::string_view kPasteStart = "\x1b[200~", kPasteEnd = "\x1b[201~";
// Counted after ESC [ and without the final letter. take_sequence() gives up beyond them, so a
// sequence that never ends can't hold back the input for good.
constexpr size_t kLongestSequence = 34, kLongestMouseReport = 17;

// Sequences send the sum of these plus one: 5 is 4 + 1, so ctrl, and 4 is 1 + 2 + 1, so shift and
// alt. Higher bits aren't tested here and change nothing.
enum : uint32_t { kShift = 1, kAlt = 2, kCtrl = 4, kSuper = 8, kOtherModifiers = 16 | 32 };

Key with(Key key, uint32_t modifiers) {
    key.shift |= (modifiers & kShift) != 0;
    key.alt |= (modifiers & kAlt) != 0;
    key.ctrl |= (modifiers & kCtrl) != 0;
    key.super |= (modifiers & kSuper) != 0;
    return key;
}

Key text_key(std::string text) {
    Key key{Kind::text};
    key.text = std::move(text);
    return key;
}

// A character's key together with ctrl, alt or super.
Key chord(Kind kind, char32_t character, uint32_t modifiers) {
    // With alt a capital is the sign that shift was held: ESC A becomes alt with 'a' and shift.
    // For ctrl and super, shift is set only if the modifiers say so.
    if (character >= 'A' && character <= 'Z') {
        character += 'a' - 'A';
        if (kind == Kind::alt) modifiers |= kShift;
    }
    Key key = with({kind}, modifiers);
    key.character = character;
    return key;
}

Key control_key(unsigned char byte) {
    switch (byte) {
        case '\t': return {Kind::tab};
        case '\r': return {Kind::enter};
        case '\b':
        case 0x7f: return {Kind::backspace};
    }
    // Byte 3 gives 3 + 97 - 1 = 99, 'c'; byte 28 gives 28 + 64 = 92, a backslash. A line feed, 10,
    // becomes ctrl+j, not enter.
    return chord(Kind::control, byte == 0 ? ' ' : byte < 27 ? byte + 'a' - 1 : byte + '@', kCtrl);
}

// The keys whose sequences end with a letter of their own.
Kind letter_key(char letter) {
    switch (letter) {
        case 'A': return Kind::up;
        case 'B': return Kind::down;
        case 'C': return Kind::right;
        case 'D': return Kind::left;
        case 'F': return Kind::end;
        case 'H': return Kind::home;
    }
    return Kind::text;
}

Key function_key(char32_t number) {
    Key key{Kind::function};
    key.character = number;
    return key;
}

// ESC [ number ~
Key numbered_key(uint32_t number) {
    switch (number) {
        case 1:
        case 7: return {Kind::home};
        case 2: return {Kind::insert};
        case 3: return {Kind::delete_};
        case 4:
        case 8: return {Kind::end};
        case 5: return {Kind::page_up};
        case 6: return {Kind::page_down};
    }
    if (number >= 11 && number <= 15) return function_key(number - 10);
    if (number >= 17 && number <= 21) return function_key(number - 11);
    if (number == 23 || number == 24) return function_key(number - 12);
    return {Kind::text};
}

// The number pad and other keys to which the extended protocol gives numbers in Unicode's private area.
Key private_key(uint32_t code) {
    if (code >= 57399 && code <= 57408) return text_key({static_cast<char>('0' + code - 57399)});
    switch (code) {
        case 57352:
        case 57419: return {Kind::up};
        case 57353:
        case 57420: return {Kind::down};
        case 57409: return text_key(".");
        case 57410: return text_key("/");
        case 57411: return text_key("*");
        case 57412: return text_key("-");
        case 57413: return text_key("+");
        case 57414: return {Kind::enter};
        case 57415: return text_key("=");
        case 57417: return {Kind::left};
        case 57418: return {Kind::right};
        case 57421: return {Kind::page_up};
        case 57422: return {Kind::page_down};
        case 57423: return {Kind::home};
        case 57424: return {Kind::end};
        case 57426: return {Kind::delete_};
    }
    return {Kind::text};
}

// A key that the extended protocols tell by its character.
Key coded_key(uint32_t code, uint32_t modifiers) {
    uint32_t held = modifiers & (kShift | kAlt | kCtrl | kSuper);
    switch (code) {
        case 27: return held ? Key{} : Key{Kind::escape};
        case '\t': return with({Kind::tab}, held);
        case '\r': return with({Kind::enter}, held);
        case 0x7f: return with({Kind::backspace}, held);
    }
    if (code >= 57344) {
        Key key = private_key(code);
        // A pad key that types something is dropped with alt, ctrl or super, or it would insert
        // its character. Keys such as the arrows keep their modifiers.
        return key.kind == Kind::text && (held & ~kShift) ? Key{} : with(std::move(key), held);
    }
    const bool surrogate = code >= 0xd800 && code < 0xe000;
    if (code < ' ' || surrogate || code >= 0x110000 || (modifiers & kOtherModifiers)) return {};
    // The order settles the kind when several are held: ctrl+alt+a is a control key with alt set,
    // and with super added it is a super key.
    if (held & kSuper) return chord(Kind::super, code, held);
    // ctrl+i, ctrl+m and ctrl+h stay what they are to a plain terminal: tab, enter and backspace.
    if ((held & kCtrl) && (code == 'i' || code == 'm' || code == 'h')) return control_key(code & 0x1f);
    if (held & kCtrl) return chord(Kind::control, code, held);
    if (held & kAlt) return chord(Kind::alt, code, held);
    Key key{Kind::text};
    append_utf8(key.text, held && code >= 'a' && code <= 'z' ? code - 'a' + 'A' : code);
    return key;
}

// Everything that ended in no key is a `text` without text.
void add(std::vector<Key>& keys, Key key) {
    if (key.kind != Kind::text || !key.text.empty()) keys.push_back(std::move(key));
}

struct Parameters {
    std::array<uint32_t, 3> values{};
    size_t count{};
    uint32_t event = 1;  // of the key: pressed, repeated, released
    bool plain = true;   // only numbers, with : and ; between
};

// `97:65;5:2` gives the values 97 and 5, count 2 and event 2; the 65 is skipped as another
// character of the same key.
Parameters read_parameters(std::string_view text) {
    Parameters out;
    bool in_event = false, in_rest = false;
    out.count = text.empty() ? 0 : 1;
    for (char c : text) {
        if (c == ';') {
            out.count++;
            in_event = in_rest = false;
        } else if (c == ':') {
            // Other layouts' characters follow the first number, the event the second.
            in_rest = in_event || out.count != 2;
            in_event = out.count == 2;
            if (in_event) out.event = 0;
        } else if (c < '0' || c > '9') {
            out.plain = false;
        } else if (!in_rest && out.count <= out.values.size()) {
            uint32_t& value = in_event ? out.event : out.values[out.count - 1];
            // The cap keeps the next step, at most 10,000,009, within 32 bits however many digits
            // come.
            value = std::min(value * 10 + (c - '0'), 1'000'000u);
        }
    }
    return out;
}

// In `button`, 64 is the wheel, 32 movement, and 4, 8 and 16 are modifiers; the low two bits tell
// which button or direction. So 65 scrolls down, 32 drags with the first button, and 35 is
// dropped.
Key mouse_key(uint32_t button, uint32_t column, uint32_t row, bool released) {
    if (column == 0 || row == 0) return {};
    Key key;
    if (button & 64) {
        if (released || (button & 3) > 1) return {};
        key.kind = button & 1 ? Kind::wheel_down : Kind::wheel_up;
    } else {
        if (button & 3) return {};
        key.kind = released ? Kind::release : button & 32 ? Kind::drag : Kind::click;
        key.shift = button & 4;
        key.alt = button & 8;
        key.ctrl = button & 16;
    }
    key.column = static_cast<int>(column) - 1;
    key.row = static_cast<int>(row) - 1;
    return key;
}

// ESC [ parameters final
Key sequence_key(std::string_view parameters, char final) {
    bool mouse = parameters.starts_with('<');
    Parameters p = read_parameters(parameters.substr(mouse));
    if (!p.plain) return {};
    if (mouse) {
        if (final != 'M' && final != 'm') return {};
        return mouse_key(p.values[0], p.values[1], p.values[2], final == 'm');
    }
    // A repeat counts as one more press; a release gives no key.
    if (p.event != 1 && p.event != 2) return {};
    // `1;5A` has 5 - 1 = 4, so ctrl with up. A missing or zero parameter means no modifiers, and
    // testing for it keeps the subtraction from wrapping.
    uint32_t modifiers = p.count > 1 && p.values[1] ? p.values[1] - 1 : 0;
    if (final == 'u') return coded_key(p.values[0], modifiers);
    // In this form the character comes last: `27;5;13~` is code 13 with modifiers 4, ctrl+enter.
    if (final == '~' && p.count == 3) return coded_key(p.values[2], modifiers);
    if (final == 'Z') return with({Kind::tab}, modifiers | kShift);
    if (modifiers & kOtherModifiers) return {};
    if (final == '~') return with(numbered_key(p.values[0]), modifiers);
    // R is left out because ESC [ row ; column R is how a terminal reports the cursor's position.
    if (final == 'P' || final == 'Q' || final == 'S') return with(function_key(final - 'P' + 1), modifiers);
    return with({letter_key(final)}, modifiers);
}

// ESC O letter: the cursor and number pads in their application modes.
Key application_key(char letter) {
    constexpr std::string_view kPad = "*+,-./0123456789";
    if (letter >= 'P' && letter <= 'S') return function_key(letter - 'P' + 1);
    if (letter == 'M') return {Kind::enter};
    if (letter == 'X') return text_key("=");
    if (letter >= 'j' && letter <= 'y') return text_key({kPad[letter - 'j']});
    return {letter_key(letter)};
}

// Whether more bytes could make a character of these.
bool is_character_start(std::string_view bytes) {
    // Needs at least one byte. Leads that valid UTF-8 never has, such as 0xc0 or 0xf5, get size 1
    // and aren't waited for.
    unsigned char lead = bytes[0];
    size_t size = lead >= 0xc2 && lead < 0xe0   ? 2
                  : lead >= 0xe0 && lead < 0xf0 ? 3
                  : lead >= 0xf0 && lead < 0xf5 ? 4
                                                : 1;
    return bytes.size() < size &&
           std::ranges::all_of(bytes.substr(1), [](char c) { return (c & 0xc0) == 0x80; });
}

// Each of the following takes one thing from the start of the bytes and returns how many it had, 0 when more
// must come first.

size_t take_text(std::string_view bytes, std::vector<Key>& keys) {
    // Takes everything up to the next control byte as one key. A character cut off at the end
    // stays behind for the next read: with `a` and two bytes of a three-byte character, 1 is
    // returned. Other invalid bytes are skipped.
    Key key{Kind::text};
    size_t end = 0;
    while (end < bytes.size() && static_cast<unsigned char>(bytes[end]) >= ' ' && bytes[end] != 0x7f) {
        Utf8Step step = utf8_step(bytes, end);
        if (!step.valid && is_character_start(bytes.substr(end))) break;
        if (step.valid) key.text.append(bytes, end, step.size);
        end += step.size;
    }
    key.text = show_tag_letters(std::move(key.text));
    add(keys, std::move(key));
    return end;
}

// ESC and what the key itself sends: the alt key was held, or escape pressed just before.
size_t take_alt(std::string_view bytes, std::vector<Key>& keys) {
    unsigned char byte = bytes[1];
    if (byte == '\r' || byte == '\n') {
        keys.push_back(with({Kind::enter}, kAlt));
        return 2;
    }
    if (byte == '\b' || byte == 0x7f) {
        keys.push_back(with({Kind::backspace}, kAlt));
        return 2;
    }
    if (byte < ' ') {  // nobody holds alt and ctrl
        keys.push_back({Kind::escape});
        return 1;
    }
    Utf8Step step = utf8_step(bytes, 1);
    if (!step.valid && is_character_start(bytes.substr(1))) return 0;
    if (step.valid) keys.push_back(chord(Kind::alt, step.character, kAlt));
    return 1 + step.size;
}

// The oldest mouse reports, three bytes after ESC [ M. Nobody asks for them, and only the wheel counts.
Key old_mouse_key(std::string_view report) {
    // Each byte is its value plus 32, so 97 gives 65, the wheel down. Raising smaller bytes to 32
    // first keeps the unsigned subtraction from wrapping.
    auto value = [&](size_t i) { return std::max<uint32_t>(static_cast<unsigned char>(report[i]), 32) - 32; };
    if (!(value(0) & 64)) return {};
    return mouse_key(value(0), std::max(value(1), 1u), std::max(value(2), 1u), false);
}

// What follows ESC [
size_t take_sequence(std::string_view bytes, Key& key) {
    size_t end = 0;
    while (end < bytes.size() && bytes[end] >= ' ' && bytes[end] < '@') end++;
    size_t longest = bytes.starts_with('<') ? kLongestMouseReport : kLongestSequence;
    if (end > longest) return longest;
    if (end == bytes.size()) return 0;
    // Leaves the ESC to begin the next sequence. next() has caught an ESC at the very front, so
    // end isn't 0 here and isn't taken for a wait.
    if (bytes[end] == 0x1b) return end;  // broken off too
    // The three bytes of the report can have any value, even that of ESC, so they are counted, not
    // parsed.
    if (bytes[0] == 'M') {
        if (bytes.size() < 4) return 0;
        key = old_mouse_key(bytes.substr(1));
        return 4;
    }
    if (bytes[0] == '[') {  // the Linux console's F1 to F5
        if (bytes.size() < 2) return 0;
        key = function_key(bytes[1] - 'A' + 1);
        return 2;
    }
    key = sequence_key(bytes.substr(0, end), bytes[end]);
    return end + 1;
}

}  // namespace

// Terminals send the line ends of a paste as carriage returns.
std::string clean_paste(std::string_view paste) {
    std::string text;
    text.reserve(paste.size());
    for (size_t i = 0; i < paste.size(); i++) {
        unsigned char c = paste[i];
        if (c == '\r') {
            text += '\n';
            if (i + 1 < paste.size() && paste[i + 1] == '\n') i++;
        } else if (c == '\n' || c == '\t' || (c >= ' ' && c != 0x7f)) {
            // ESC and other control bytes don't get here, so an escape sequence inside a paste is
            // left as plain characters.
            text += static_cast<char>(c);
        }
    }
    return show_tag_letters(is_utf8(text) ? std::move(text) : to_valid_utf8(text));
}

size_t KeyDecoder::next(std::string_view bytes, std::vector<Key>& keys) {
    unsigned char first = bytes[0];
    if (first != 0x1b && first >= ' ' && first != 0x7f) return take_text(bytes, keys);
    if (first != 0x1b) {
        keys.push_back(control_key(first));
        return 1;
    }
    // Has to come before the general sequences, which would take this for an unknown numbered key.
    // A marker split between reads has no final byte yet and waits as they do.
    if (bytes.starts_with(kPasteStart)) {
        pasting_ = true;
        paste_.clear();
        return kPasteStart.size();
    }
    // With alt held, some terminals send one more ESC before a sequence.
    bool alt = bytes.size() > 2 && bytes[1] == 0x1b && (bytes[2] == '[' || bytes[2] == 'O');
    size_t start = alt ? 3 : 2;
    // Two ESC alone may be escape pressed twice or the start of a sequence with alt, so they wait
    // too.
    if (bytes.size() < start || bytes == "\x1b\x1b") return 0;
    char kind = bytes[start - 1];
    if (kind != '[' && kind != 'O') return take_alt(bytes, keys);
    if (bytes.size() == start) return 0;
    if (bytes[start] == 0x1b) return start;  // broken off by the next one
    Key key;
    size_t size = 1;
    if (kind == 'O')
        key = application_key(bytes[start]);
    else
        size = take_sequence(bytes.substr(start), key);
    if (size == 0) return 0;
    if (alt) key.alt = true;
    // With alt, a pad key would still type its character, so text is dropped.
    if (!alt || key.kind != Kind::text) add(keys, std::move(key));
    return start + size;
}

size_t KeyDecoder::take_paste(std::string_view bytes, std::vector<Key>& keys) {
    size_t before = paste_.size();
    paste_ += bytes;
    // Starts up to 5 bytes before the new ones, as the 6-byte end marker may be split between
    // reads; older text isn't searched again.
    size_t end = paste_.find(kPasteEnd, before - std::min(before, kPasteEnd.size() - 1));
    if (end == std::string::npos) return bytes.size();
    Key key{Kind::paste};
    key.text = clean_paste(std::string_view(paste_).substr(0, end));
    keys.push_back(std::move(key));
    pasting_ = false;
    paste_ = {};
    // Counts only the new bytes used. With 10 bytes before, the last 3 of them the marker's start,
    // end is 7 and 7 + 6 - 10 = 3. A marker complete earlier would have been found then, so this
    // is never 0.
    return end + kPasteEnd.size() - before;
}

std::vector<Key> KeyDecoder::read(std::string_view bytes, Time now) {
    std::vector<Key> keys;
    if (bytes.empty()) return keys;
    last_ = now;
    // Swallows the tail of a mouse report that pause() gave up on, which would otherwise be typed
    // as text. An ESC ends this early, and an unfinished count carries over to the next read.
    while (skip_ && !bytes.empty() && bytes[0] != 0x1b) {
        skip_--;
        if (skip_to_letter_ && (bytes[0] == 'M' || bytes[0] == 'm')) skip_ = 0;
        bytes.remove_prefix(1);
    }
    if (!bytes.empty()) skip_ = 0;

    // Declared outside the branch because `bytes` points into it until the rest is copied to
    // pending_.
    std::string joined;
    if (!pending_.empty()) {
        joined = std::move(pending_);
        joined += bytes;
        bytes = joined;
    }
    while (!bytes.empty()) {
        size_t size = pasting_ ? take_paste(bytes, keys) : next(bytes, keys);
        if (size == 0) break;
        bytes.remove_prefix(size);
    }
    pending_ = std::string(bytes);
    return keys;
}

Deadline KeyDecoder::due() const {
    if (pasting_) return Deadline(last_ + kPastePause);
    // Half a character has no deadline: it waits for the next bytes, which complete it or show it
    // to be broken.
    if (!pending_.starts_with('\x1b')) return {};
    bool mouse = pending_.starts_with("\x1b[<") || pending_.starts_with("\x1b[M");
    return Deadline(last_ + (mouse ? kMousePause : kKeyPause));
}

std::vector<Key> KeyDecoder::pause(Time now) {
    std::vector<Key> keys;
    if (now < due().at()) return keys;
    if (pasting_) {
        pasting_ = false;
        paste_ = {};
        keys.push_back({Kind::paste_lost});
        return keys;
    }
    std::string rest = std::move(pending_);
    pending_.clear();
    if (rest == "\x1b" || rest == "\x1b\x1b") {
        keys.assign(rest.size(), {Kind::escape});
    } else if (rest.starts_with("\x1b[<")) {
        skip_to_letter_ = true;
        // The whole report is taken to be 21 bytes at most: with 10 here, up to 11 more are
        // skipped, fewer if M or m comes first. The min keeps a longer rest from wrapping the
        // count.
        skip_ = kLongestMouseReport + 4 - std::min(rest.size(), kLongestMouseReport + 4);
    } else if (rest.starts_with("\x1b[M")) {
        // This report always has 6 bytes, and next() has taken complete ones, so 1 to 3 are still
        // to come. A letter can't mark the end: 'M' is also the coordinate 77 - 32 = 45.
        skip_to_letter_ = false;
        skip_ = 6 - rest.size();
    }
    return keys;
}

}  // namespace zelk::tui
