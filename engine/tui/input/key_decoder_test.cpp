/*
 * Checks the decoder by writing the keys it returns as one line of words and comparing that with
 * the expected line. The first test runs a table of byte strings through it, whole and one byte at
 * a time, since the keys mustn't depend on how the bytes were cut. The second test passes made-up
 * times to read() and pause(), so nothing really waits. Its steps share one decoder, and each
 * starts from the state the last one left.
 */
#include "engine/tui/input/key_decoder.h"

#include <gtest/gtest.h>

using namespace zelk::tui;
using std::chrono::milliseconds;

// One word for each key, as in "ctrl+shift+left 'text'".
static std::string name(const Key& key) {
    // Indexed by the number of Key::Kind, so the order here must be that of the enum: a kind added
    // in the middle would shift each name after it.
    static constexpr const char* kNames[] = {
        "text",    "paste", "paste_lost", "enter",    "tab",        "backspace", "delete",    "escape", "up",
        "down",    "left",  "right",      "home",     "end",        "page_up",   "page_down", "insert", "F",
        "control", "alt",   "super",      "wheel_up", "wheel_down", "click",     "drag",      "release"};
    std::string out;
    auto held = [&](bool is, const char* modifier) { out += is ? modifier : ""; };
    held(key.shift, "shift+");
    // A key that is itself a modifier isn't named twice: alt with b is "alt:b", while alt with
    // enter is "alt+enter".
    held(key.alt && key.kind != Key::Kind::alt, "alt+");
    held(key.ctrl && key.kind != Key::Kind::control, "ctrl+");
    held(key.super && key.kind != Key::Kind::super, "super+");
    out += kNames[static_cast<int>(key.kind)];
    // A function key has its number in `character`, so 12 gives "F12". For other kinds it is a
    // character, cut to one byte here, which only does for ASCII.
    if (key.kind == Key::Kind::function)
        out += std::to_string(key.character);
    else if (key.character)
        out += std::string(":") + static_cast<char>(key.character);
    if (key.kind == Key::Kind::text || key.kind == Key::Kind::paste) out += "'" + key.text + "'";
    // Relies on the mouse kinds being the last ones of the enum; only they are written with a
    // cell.
    if (key.kind >= Key::Kind::wheel_up)
        out += "@" + std::to_string(key.column) + "," + std::to_string(key.row);
    return out;
}
static std::string names(const std::vector<Key>& keys) {
    std::string out;
    for (const Key& key : keys) out += (out.empty() ? "" : " ") + name(key);
    return out;
}

TEST(KeyDecoder, KnowsWhatTerminalsSend) {
    struct Case {
        std::string_view bytes, keys;
    };
    using namespace std::literals;
    // The modifier number in a sequence is one more than the sum of its bits: 5 is ctrl (4), 2 is
    // shift (1), 9 is super (8), and 133 is 128 for the number lock plus 4 for ctrl. Mouse cells
    // are sent counted from 1 and kept from 0, so 10;5 becomes 9,4, and a column of 0 gives no
    // key. In the old mouse form each byte has 32 added: 0x60 is 64, the wheel, and 0x21 is 1, the
    // first cell. No case may end inside a sequence, as pause() isn't called here.
    for (const Case& c : {
             Case{"ab é日", "text'ab é日'"},
             Case{"a\r\t\x7f\b\x01\x1f", "text'a' enter tab backspace backspace control:a control:_"},
             Case{"\x1b[A\x1bOB\x1b[1;5C\x1b[1;2D\x1b\x1b[A", "up down ctrl+right shift+left alt+up"},
             Case{"\x1b[H\x1b[4~\x1b[3;5~\x1b[5~\x1b[Z", "home end ctrl+delete page_up shift+tab"},
             Case{"\x1bOP\x1b[24~\x1b[[B", "F1 F12 F2"},
             Case{"\x1b\x62\x1b\x7f\x1b\r\x1bX", "alt:b alt+backspace alt+enter shift+alt:x"},
             Case{"\x1b\x03", "escape control:c"},
             // The extended protocols: ESC [ code ; modifiers : event u, and ESC [ 27 ; modifiers ; code ~
             Case{"\x1b[97;5u\x1b[27u\x1b[13;2u\x1b[122;9u", "control:a escape shift+enter super:z"},
             Case{"\x1b[99;5:3u\x1b[99;5:2u\x1b[1089::99;5u",
                  "control:c control:A"},  // let go, held, cyrillic
             Case{"\x1b[27;5;106~\x1b[27;2;32~\x1b[57400u", "control:j text' ' text'1'"},
             Case{"\x1b[105;5u\x1b[109;5u", "tab enter"},
             Case{"\x1b[97;133u", "control:a"},       // with the number lock on
             Case{"\x1b[55580u\x1b[97u", "text'a'"},  // half of a pair is no character
             Case{"\x1b[<64;10;5M\x1b[<0;10;5m\x1b[<0;0;5M", "wheel_up@9,4 release@9,4"},
             Case{"\x1b[M\x60\x21\x21x", "wheel_up@0,0 text'x'"},
             Case{"\x1b[200~a\r\nb\rc\x1b[31m\x1b[201~d", "paste'a\nb\nc[31m' text'd'"},
             Case{"\x1b[200~a\U000e0049\x1b[201~", "paste'a\\u{e0049}'"},  // nobody would see it
             Case{"a\U000e0049", "text'a\\u{e0049}'"},              // a paste of terminals that don't mark it
             Case{"\x1b[0200~x", "text'x'"},                        // no paste
             Case{"\x1b[?1;2cx\x1b[12;40Ry", "text'x' text'y'"},    // answers that nobody waits for
             Case{"\x1b[1;\x1b[A\x1bO\x1b[Bx", "up down text'x'"},  // broken off
             Case{"a\xff\xc0\x80z\xe6\x97"sv
                  "b",
                  "text'azb'"},  // no characters
         }) {
        KeyDecoder whole, pieces;
        EXPECT_EQ(names(whole.read(c.bytes)), c.keys) << testing::PrintToString(c.bytes);
        // However the bytes come, the keys are the same; only text comes in smaller pieces.
        std::vector<Key> keys;
        for (char byte : c.bytes) {
            for (Key& key : pieces.read({&byte, 1})) {
                // Read bytewise, "ab" comes as two text keys, so neighbours are joined before
                // comparing.
                if (key.kind == Key::Kind::text && !keys.empty() && keys.back().kind == key.kind) {
                    keys.back().text += key.text;
                } else {
                    keys.push_back(std::move(key));
                }
            }
        }
        // The whole read needs the same joining: an answer swallowed between x and y leaves two
        // text keys in a row, which would otherwise differ from the joined pieces.
        KeyDecoder again;
        std::vector<Key> joined;
        for (Key& key : again.read(c.bytes)) {
            if (key.kind == Key::Kind::text && !joined.empty() && joined.back().kind == key.kind) {
                joined.back().text += key.text;
            } else {
                joined.push_back(std::move(key));
            }
        }
        EXPECT_EQ(names(keys), names(joined)) << testing::PrintToString(c.bytes);
    }
}

TEST(KeyDecoder, TimeSettlesWhatIsUnfinished) {
    KeyDecoder::Time start{};
    auto after = [&](int ms) { return start + milliseconds(ms); };
    KeyDecoder keys;
    EXPECT_TRUE(keys.due().never());
    EXPECT_EQ(names(keys.read("\x1b", start)), "");
    // A lone escape byte is held for 30 ms; one millisecond earlier pause() must still give
    // nothing.
    EXPECT_EQ(keys.due().at(), after(30));
    EXPECT_EQ(names(keys.pause(after(29))), "");
    EXPECT_EQ(names(keys.pause(after(30))), "escape");
    // The escape was already given out as a key, so what follows can't become an arrow any more
    // and is plain text.
    EXPECT_EQ(names(keys.read("[A", after(31))), "text'[A'");

    keys.read("\x1b[1;", after(100));  // never ends: dropped
    EXPECT_EQ(names(keys.pause(after(130))), "");
    EXPECT_EQ(names(keys.read("x", after(131))), "text'x'");

    // The rest of a mouse report that comes after all isn't text.
    keys.read("\x1b[<0;1", after(200));
    EXPECT_EQ(names(keys.pause(after(300))), "");
    keys.pause(after(450));
    // By itself "2;3M" would be text. The decoder has given up the report but still swallows up to
    // its final letter, and only x is left.
    EXPECT_EQ(names(keys.read("2;3Mx", after(460))), "text'x'");

    // An open paste gets a full second of silence, not 30 ms. After that it is reported as lost
    // and the decoder is out of the paste, so the next x is typed text again.
    keys.read("\x1b[200~half a pa", after(1000));
    EXPECT_EQ(names(keys.pause(after(1999))), "");
    EXPECT_EQ(names(keys.pause(after(2000))), "paste_lost");
    EXPECT_EQ(names(keys.read("x", after(2001))), "text'x'");
}
