#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace zelk {

// The writing that a text is in.
enum class Script : uint8_t {
    latin,
    cyrillic,
    arabic,
    hebrew,
    devanagari,
    thai,
    greek,
    korean,
    japanese,
    han
};

struct ScriptShare {
    Script script{};
    uint64_t letters{}, all{};  // in that writing, and in any
    bool clear{};               // no other has as many
};
// The one with the most letters; a text with kana is Japanese, else one with Hangul Korean.
ScriptShare main_script(std::string_view text);

// The same for what somebody says, as far as it can be told: without quotes, brackets and code, and where
// foreign names don't count for a language.
std::optional<Script> spoken_script(std::string_view text);

// Whether words follow the letter without a blank, as in Chinese, Japanese and Thai, or Korean endings.
bool runs_on(char32_t letter);

std::string_view script_name(Script script);   // "latin"
std::string_view language_tag(Script script);  // "und-Latn", "ja"

}  // namespace zelk
