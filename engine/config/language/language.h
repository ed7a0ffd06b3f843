#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace zelk::config {

// The languages of the command line's texts, and of what the terminal shows somebody new.
enum class Language : uint8_t {
    en,
    zh,
    zh_tw,
    ja,
    ko,
    ar,
    he,
    fr,
    es,
    de,
    pt_br,
    ru,
    it,
    tr,
    hi,
    fa,
    nl,
    pl,
    uk,
    id,
    vi
};

// From a tag or the name of a locale: "zh-Hant", "pt_BR.UTF-8".
std::optional<Language> parse_language(std::string_view tag);

// The first that is known of: what `--lang` asked for, ZELK_LANG, the user's settings, the locale.
Language choose_language(std::optional<std::string_view> request);

// The language of this process: English until it is set, once, before there are threads.
void set_language(Language language);

// The text in that language. Each stands in the code in English, and with its translations in translations/:
// what has none stays English.
std::string_view translated(std::string_view english);
std::string_view translations(Language language);  // all of them, as in the file; none for English

}  // namespace zelk::config
