/*
 * Holds the one language code and translation table of the process and answers lookups from it.
 * set_interface_language fills a new Translations and then publishes it whole, while readers take
 * what current() holds at that moment. translate and translate_count both end in
 * translate_if_known, which looks the English text up and then fills in the arguments. To choose a
 * language, detect_interface_language tries the preference by its exact code and then the
 * environment's locale tags through normalize_locale_tag.
 */
#include "base/text/interface_language.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "base/json/json.h"
#include "base/process/environment.h"
#include "base/sync/published.h"
#include "base/text/cut.h"
#include "base/text/replace_all.h"

namespace zelk {
namespace {

// The size has to follow the rows: one row too many doesn't compile, and a spare place would be
// offered as a language without a name.
constexpr std::array<InterfaceLanguage, 22> kInterfaceLanguages{{
    {"en", "English"},
    {"zh", "简体中文"},
    {"zh-TW", "繁體中文"},
    {"ja", "日本語"},
    {"ko", "한국어"},
    {"ar", "العربية"},
    {"fr", "Français"},
    {"es", "Español"},
    {"de", "Deutsch"},
    {"pt-BR", "Português (Brasil)"},
    {"ru", "Русский"},
    {"it", "Italiano"},
    {"tr", "Türkçe"},
    {"hi", "हिन्दी"},
    {"fa", "فارسی"},
    {"nl", "Nederlands"},
    {"pl", "Polski"},
    {"uk", "Українська"},
    {"id", "Bahasa Indonesia"},
    {"vi", "Tiếng Việt"},
    {"sv", "Svenska"},
    {"ro", "Română"},
}};

struct Translations {
    // A view of a literal, either this one or a code in kInterfaceLanguages, so it stays valid
    // when the Translations it came from is gone.
    std::string_view code = "en";
    std::unordered_map<std::string, std::string> texts;
};

// Each thread and each view asks for texts: like the locale of a program, there is one.
Published<Translations>& current() {
    static Published<Translations> translations;
    return translations;
}

// Returns the table's own spelling and not the caller's, so "ZH-tw" gives "zh-TW" and the result
// doesn't depend on the lifetime of `text`. Empty when there is no such code.
std::string_view find_code(std::string_view text) {
    for (const InterfaceLanguage& language : kInterfaceLanguages)
        if (equal_ignoring_case(language.code, text)) return language.code;
    return {};
}

std::string translation(std::string_view text) {
    auto now = current().get();
    if (now->texts.empty()) return std::string(text);
    std::string key(text);
    auto found = now->texts.find(key);
    if (found == now->texts.end()) return key;
    // A translation that lost the product's name is a mistake.
    return key.contains("Zelk") && !found->second.contains("Zelk") ? key : found->second;
}

}  // namespace

std::span<const InterfaceLanguage> interface_languages() { return kInterfaceLanguages; }

std::string translate(PhraseOrLiteral text, PhraseArguments arguments) {
    return translate_if_known(text.english, arguments);
}

// Only 1 takes the singular; 0 takes `many`, like all other numbers.
std::string translate_count(uint64_t n, Phrase one, Phrase many) {
    return translate(n == 1 ? one : many, {{"n", std::to_string(n)}});
}

std::string translate_if_known(std::string_view text, PhraseArguments arguments) {
    std::string result = translation(text);
    for (const auto& argument : arguments) {
        const std::string place = "{" + std::string(argument.first) + "}";
        // A translation that lost a place would hide its value. If "{n} files" were translated
        // without {n}, the English text is used and the reader still sees "3 files".
        if (text.contains(place) && !result.contains(place)) result = text;  // what it is about comes first
    }
    // Filled in only after all places are checked: a value put in earlier might itself contain
    // "{n}" and make a lost place look present.
    for (const auto& [name, value] : arguments) replace_all(result, "{" + std::string(name) + "}", value);
    return result;
}

std::string_view interface_language() { return current().get()->code; }

// "zh_Hant_HK.UTF-8" is cut at the dot and becomes "zh-hant-hk"; the subtag "hant" then gives
// "zh-TW". Other than for Chinese, only the language part counts, so "pt_PT" gives "pt-BR".
std::string_view normalize_locale_tag(std::string_view tag) {
    tag = trim(tag);
    std::string text = lower_ascii(tag.substr(0, tag.find_first_of("@.")));
    std::ranges::replace(text, '_', '-');
    std::vector<std::string_view> parts = split(text, '-');
    std::string_view language = parts.front();
    auto has = [&](std::string_view subtag) {
        return std::find(parts.begin() + 1, parts.end(), subtag) != parts.end();
    };
    if (language == "zh") return has("hant") || has("tw") || has("hk") || has("mo") ? "zh-TW" : "zh";
    if (language == "pt") return "pt-BR";
    if (language == "in") return "id";  // its older code
    // `language` points into the local `text`, but find_code returns a view of the table, which
    // outlives this call.
    return find_code(language);
}

std::string_view detect_interface_language(std::string_view preferred) {
    if (!preferred.empty() && preferred != "system")
        if (std::string_view code = find_code(preferred); !code.empty()) return code;
    // LANGUAGE may be a list such as "sv:de", of which only the first entry is tried. A tag that
    // names none of our languages passes the choice on: LC_ALL=C doesn't keep LANG=de_DE.UTF-8
    // from giving "de".
    std::string_view list = environment_variable("LANGUAGE");
    for (std::string_view tag :
         {environment_variable("ZELK_LANG"), list.substr(0, list.find(':')), environment_variable("LC_ALL"),
          environment_variable("LC_MESSAGES"), environment_variable("LANG")})
        if (std::string_view code = normalize_locale_tag(tag); !code.empty()) return code;
    return "en";
}

void set_interface_language(std::string_view code, std::string_view table) {
    Translations next{.code = find_code(code)};
    if (next.code.empty()) next.code = "en";
    auto document = json::Document::parse(std::string(table));
    if (document && next.code != "en") {
        for (const json::Member& text : document->root().members()) {
            // A single value that isn't a string discards the whole table, so the interface is
            // never half translated. The chosen code stays.
            if (!text.value.string()) {
                next.texts.clear();
                break;
            }
            next.texts.insert_or_assign(std::string(text.key), std::string(text.value.text()));
        }
    }
    current().set(std::move(next));
}

}  // namespace zelk
