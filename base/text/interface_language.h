#pragma once
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"

// The language of the interface. Every text stands in the code in English, which is the
// key to its translation.
namespace zelk {

struct InterfaceLanguage {
    std::string_view code, native_name;
};
std::span<const InterfaceLanguage> interface_languages();

// A text for people in English, as it stands in the code: "Close"_t. By that mark dev.d/texts.pl finds it.
// Phrase("Zelk") has none: a name that all languages share.
struct Phrase {
    constexpr Phrase() = default;
    constexpr explicit Phrase(std::string_view text) : english(text) {}
    constexpr bool empty() const { return english.empty(); }

    std::string_view english;
};
consteval Phrase operator""_t(const char* text, size_t size) { return Phrase(std::string_view(text, size)); }

// What translate() takes: in translate("Close") no mark is needed.
struct PhraseOrLiteral : Phrase {
    constexpr PhraseOrLiteral(Phrase phrase) : Phrase(phrase) {}
    template <size_t N>
    consteval PhraseOrLiteral(const char (&text)[N]) : Phrase(std::string_view(text, N - 1)) {}
};

using PhraseArguments = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// The text in the person's language, or as it is where there is no translation. For each text of each frame:
// keep none, the language may change. Arguments take the place of {name}.
std::string translate(PhraseOrLiteral text, PhraseArguments arguments = {});
// "1 file"_t or "{n} files"_t.
std::string translate_count(uint64_t n, Phrase one, Phrase many);
// The same for what comes as data: an error's sentence, the engine's name for an option.
std::string translate_if_known(std::string_view text, PhraseArguments arguments = {});
// English in every language, on purpose.
inline std::string as_written(std::string_view text) { return std::string(text); }

inline std::unexpected<Error> fail(std::string_view name, Phrase text) {
    return fail(name, std::string(text.english));
}

std::string_view interface_language();  // its code

// From the preference (empty or "system": none), then what the environment says; "en" at last.
std::string_view detect_interface_language(std::string_view preferred);
std::string_view normalize_locale_tag(std::string_view tag);  // "de_DE.UTF-8" is "de"; empty: not one of ours

// `table`: an object of English texts and their translations. What can't be read leaves
// the interface English.
void set_interface_language(std::string_view code, std::string_view table);

}  // namespace zelk
