/*
 * Checks references by name and by number against the text they stand for, or against nothing
 * where they are unknown or refused.
 */
#include "base/text/named_character.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(CharacterReference, StandsForWhatHtmlSays) {
    struct Case {
        std::string_view name, text;
    };
    // The name that ends in "Integral" has 31 letters, the most that an entry holds. "#x110000" is
    // just short enough and fails by its value, while "#000000065" would be an "A" but has ten
    // characters.
    for (const Case& c : {
             Case{"AElig", "Æ"},      // the first
             Case{"zwnj", "\u200c"},  // and the last
             Case{"amp", "&"},
             Case{"eacute", "é"},
             Case{"Eacute", "É"},
             Case{"nbsp", "\u00a0"},
             Case{"NotEqualTilde", "\u2242\u0338"},  // two characters
             Case{"CounterClockwiseContourIntegral", "∳"},
             Case{"Amp", ""},
             Case{"", ""},
             Case{"NewLine", ""},  // no line ends amid a word
             Case{"#8212", "—"},
             Case{"#X2014", "—"},
             Case{"#0", "\uFFFD"},
             Case{"#xD800", "\uFFFD"},
             Case{"#27", ""},
             Case{"#x110000", ""},
             Case{"#000000065", ""},
             Case{"#", ""},
             Case{"#x", ""},
         })
        EXPECT_EQ(character_reference(c.name), c.text) << c.name;
}

}  // namespace
}  // namespace zelk
