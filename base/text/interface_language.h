#pragma once
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

// The language of the interface. Every text stands in the code in English, which is the
// key to its translation.
namespace zelk {

struct InterfaceLanguage {
    std::string_view code, native_name;
};
std::span<const InterfaceLanguage> interface_languages();

// The text in the person's language, or as it is where there is no translation. For each text of each frame:
// keep none, the language may change. Arguments take the place of {name}.
std::string translate(std::string_view text);
std::string translate(std::string_view text,
                      std::initializer_list<std::pair<std::string_view, std::string_view>> arguments);

std::string_view interface_language();  // its code

// From the preference (empty or "system": none), then what the environment says; "en" at last.
std::string_view detect_interface_language(std::string_view preferred);
std::string_view normalize_locale_tag(std::string_view tag);  // "de_DE.UTF-8" is "de"; empty: not one of ours

// `table`: an object of English texts and their translations. What can't be read leaves
// the interface English.
void set_interface_language(std::string_view code, std::string_view table);

}  // namespace zelk
