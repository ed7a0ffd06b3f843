#include "base/text/script.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Scripts, AreKnownByTheirLetters) {
    struct Case {
        std::string_view text, tag;
        bool clear;
    };
    for (const Case& c : {Case{"Please fix it", "und-Latn", true}, Case{"漢字とかな", "ja", true},
                          Case{"你好", "und-Hani", true}, Case{"안녕 你好你好", "ko", true},
                          Case{"Привет, мир", "und-Cyrl", true}, Case{"", "und-Hani", false},
                          Case{"abc где", "und-Latn", false}}) {  // three of each
        const ScriptShare main = main_script(c.text);
        EXPECT_EQ(language_tag(main.script), c.tag) << c.text;
        EXPECT_EQ(main.clear, c.clear) << c.text;
    }
}

TEST(Scripts, CountWhatIsSaidAndNotWhatIsQuoted) {
    struct Case {
        std::string_view text;
        std::optional<Script> spoken;
    };
    for (const Case& c : {Case{"What does \"Привет, как твои дела сегодня\" mean?", Script::latin},
                          Case{"Исправь ошибку в parser_test.cpp и main.rs", Script::cyrillic},  // names
                          Case{"Translate the following: Привет всем", Script::latin},
                          Case{"Почини `while (true) { run(); }` пожалуйста", Script::cyrillic},
                          Case{"ok", std::nullopt}, Case{"\xff\xfe broken text", std::nullopt}})
        EXPECT_EQ(c.spoken, spoken_script(c.text)) << c.text;
}

}  // namespace
}  // namespace zelk
