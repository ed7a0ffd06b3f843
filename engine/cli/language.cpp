/*
 * Turns language tags and locale names into a Language and picks the one to use. choose_language
 * tries its sources in turn through parse_language and only returns the result; set_language has
 * to store it before language() gives anything but English.
 */
#include "engine/cli/language.h"

#include <cstdlib>
#include <string>

#include "base/text/cut.h"
#include "engine/config/early_settings.h"

namespace zelk::cli {
namespace {

constinit Language chosen = Language::en;

struct Tag {
    std::string_view tag;
    Language language;
};
constexpr Tag kTags[] = {{"en", Language::en},    {"ja", Language::ja}, {"ko", Language::ko},
                         {"ar", Language::ar},    {"he", Language::he}, {"iw", Language::he},
                         {"fr", Language::fr},    {"es", Language::es}, {"de", Language::de},
                         {"pt", Language::pt_br}, {"ru", Language::ru}, {"it", Language::it},
                         {"tr", Language::tr},    {"hi", Language::hi}, {"fa", Language::fa},
                         {"nl", Language::nl},    {"pl", Language::pl}, {"uk", Language::uk},
                         {"id", Language::id},    {"in", Language::id}, {"vi", Language::vi}};

}  // namespace

std::optional<Language> parse_language(std::string_view tag) {
    tag = trim(tag, " \t");
    // Cuts a locale's encoding or modifier: zh_TW.UTF-8 becomes zh_TW here and zh-tw below.
    tag = tag.substr(0, tag.find_first_of(".@"));
    if (tag.empty() || tag.size() > 32) return std::nullopt;
    std::string name = lower_ascii(tag);
    for (char& c : name) {
        if (c == '_') c = '-';
    }
    if (name == "c" || name == "posix") return Language::en;
    // Only the part before the first dash is looked up, so pt_PT gives pt_br, and -en has an empty
    // part that matches nothing.
    std::string_view main = std::string_view(name).substr(0, name.find('-'));
    if (main == "zh") {
        // Searched for in the whole name: zh-hant-cn counts as traditional although its region is
        // cn.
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

// A request, ZELK_LANG or saved setting that can't be read passes the choice on to the next
// source. Among the locale variables an empty one counts as not set.
Language choose_language(std::optional<std::string_view> request) {
    if (request) {
        if (auto language = parse_language(*request)) return *language;
    }
    if (const char* wish = std::getenv("ZELK_LANG")) {
        if (auto language = parse_language(wish)) return *language;
    }
    if (auto language = parse_language(config::saved_language())) return *language;
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        // The first that is set decides, known or not.
        if (const char* locale = std::getenv(name); locale && *locale)
            return parse_language(locale).value_or(Language::en);
    }
    return Language::en;
}

Language language() { return chosen; }
void set_language(Language language) { chosen = language; }

}  // namespace zelk::cli
