/*
 * Brings the interface into the language that is chosen or, failing that, found in the
 * environment. A stored text that matches no known code counts as no choice, and the texts are
 * loaded only when the language changes.
 */
#include "app/config/language.h"

#include "app/assets/assets.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {

std::string_view chosen_language(const background::AppStore& store) {
    const std::string chosen = store.text("language");
    // Returns the table's code and not the stored text, whose string ends with this function.
    for (const InterfaceLanguage& language : interface_languages())
        if (equal_ignoring_case(language.code, chosen)) return language.code;
    return {};
}

void use_chosen_language(const background::AppStore& store) {
    const std::string_view code = detect_interface_language(chosen_language(store));
    if (code == interface_language()) return;
    set_interface_language(code, asset(std::string("locales/").append(code) + ".json"));
}

}  // namespace zelk::app
