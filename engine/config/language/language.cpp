/*
 * Picks the language of the texts a process shows and looks up English texts in the tables
 * compiled in from translations/. choose_language goes through the sources of a wish in order and
 * gives each to parse_language, which turns a tag or a locale name into a Language or nothing. It
 * only returns its answer: set_language has to store it before translated gives anything but
 * English. The store is a plain variable without a lock, so it must be written before other
 * threads read it.
 */
#include "engine/config/language/language.h"

#include <cstdlib>
#include <string>

#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/config/early_settings.h"

namespace zelk::config {
namespace {

constinit Language chosen = Language::en;

struct Tag {
    std::string_view tag;
    Language language;
};
// Chinese isn't here because parse_language settles it by script and region. "iw" and "in" are the
// older ISO 639 codes of Hebrew and Indonesian.
constexpr Tag kTags[] = {{"en", Language::en},    {"ja", Language::ja}, {"ko", Language::ko},
                         {"ar", Language::ar},    {"he", Language::he}, {"iw", Language::he},
                         {"fr", Language::fr},    {"es", Language::es}, {"de", Language::de},
                         {"pt", Language::pt_br}, {"ru", Language::ru}, {"it", Language::it},
                         {"tr", Language::tr},    {"hi", Language::hi}, {"fa", Language::fa},
                         {"nl", Language::nl},    {"pl", Language::pl}, {"uk", Language::uk},
                         {"id", Language::id},    {"in", Language::id}, {"vi", Language::vi}};

// A line of English, and below it, behind two blanks, what it is in that language.
constexpr auto kTranslations = enum_table<Language, std::string_view>({
    {Language::en, ""},
    {
        Language::zh,
#include "engine/config/language/translations/zh.inc"
    },
    {
        Language::zh_tw,
#include "engine/config/language/translations/zh-TW.inc"
    },
    {
        Language::ja,
#include "engine/config/language/translations/ja.inc"
    },
    {
        Language::ko,
#include "engine/config/language/translations/ko.inc"
    },
    {
        Language::ar,
#include "engine/config/language/translations/ar.inc"
    },
    {
        Language::he,
#include "engine/config/language/translations/he.inc"
    },
    {
        Language::fr,
#include "engine/config/language/translations/fr.inc"
    },
    {
        Language::es,
#include "engine/config/language/translations/es.inc"
    },
    {
        Language::de,
#include "engine/config/language/translations/de.inc"
    },
    {
        Language::pt_br,
#include "engine/config/language/translations/pt-BR.inc"
    },
    {
        Language::ru,
#include "engine/config/language/translations/ru.inc"
    },
    {
        Language::it,
#include "engine/config/language/translations/it.inc"
    },
    {
        Language::tr,
#include "engine/config/language/translations/tr.inc"
    },
    {
        Language::hi,
#include "engine/config/language/translations/hi.inc"
    },
    {
        Language::fa,
#include "engine/config/language/translations/fa.inc"
    },
    {
        Language::nl,
#include "engine/config/language/translations/nl.inc"
    },
    {
        Language::pl,
#include "engine/config/language/translations/pl.inc"
    },
    {
        Language::uk,
#include "engine/config/language/translations/uk.inc"
    },
    {
        Language::id,
#include "engine/config/language/translations/id.inc"
    },
    {
        Language::vi,
#include "engine/config/language/translations/vi.inc"
    },
});

}  // namespace

std::optional<Language> parse_language(std::string_view tag) {
    tag = trim(tag, " \t");
    // Charset and modifier go first: "pt_BR.UTF-8" becomes "pt_BR", then "pt-br" below, and its
    // main part "pt" finds the row. A tag that is nothing but a charset is empty now and counts as
    // unknown.
    tag = tag.substr(0, tag.find_first_of(".@"));
    if (tag.empty() || tag.size() > 32) return std::nullopt;
    std::string name = lower_ascii(tag);
    for (char& c : name) {
        if (c == '_') c = '-';
    }
    if (name == "c" || name == "posix") return Language::en;
    std::string_view main = std::string_view(name).substr(0, name.find('-'));
    if (main == "zh") {
        // Searched for in the whole name, so in "zh-Hant-CN" the script decides although the
        // region is CN.
        for (std::string_view traditional : {"tw", "hk", "mo", "hant"}) {
            if (name.contains(traditional)) return Language::zh_tw;
        }
        return Language::zh;
    }
    for (const Tag& known : kTags) {
        if (known.tag == main) return known.language;
    }
    return std::nullopt;
}

// A wish that parse_language doesn't know, or an empty one, counts as none: with "sv" asked for
// and ZELK_LANG=ja the answer is Japanese.
Language choose_language(std::optional<std::string_view> request) {
    if (request) {
        if (auto language = parse_language(*request)) return *language;
    }
    if (const char* wish = std::getenv("ZELK_LANG")) {
        if (auto language = parse_language(wish)) return *language;
    }
    if (auto language = parse_language(saved_language())) return *language;
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        // The first that is set decides, known or not.
        if (const char* locale = std::getenv(name); locale && *locale)
            return parse_language(locale).value_or(Language::en);
    }
    return Language::en;
}

std::string_view translations(Language language) { return kTranslations[language]; }

// Returns a view into the compiled tables, or the argument itself when nothing is found, so the
// result may live no longer than the caller's text.
std::string_view translated(std::string_view english) {
    const std::string_view all = translations(chosen);
    // A hit counts only if it fills a whole line and a line with two blanks follows. "Usage" is
    // found inside "Usage:", but the rest starts with ":", so the search moves on by one byte. For
    // English the table is empty and the loop ends at once.
    for (size_t at = 0; !english.empty() && (at = all.find(english, at)) != all.npos; ++at) {
        const std::string_view rest = all.substr(at + english.size());
        if (all[at - 1] == '\n' && rest.starts_with("\n  ")) return rest.substr(3, rest.find('\n', 3) - 3);
    }
    return english;
}
void set_language(Language language) { chosen = language; }

}  // namespace zelk::config
