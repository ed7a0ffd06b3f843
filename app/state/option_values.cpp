/*
 * Finds the choice of an option that a typed or remembered wish means, and builds the JSON
 * parameters that set it on a session. Both matchers compare values as well as shown names, hand
 * back the value, and return an empty string where nothing fits.
 */
#include "app/state/option_values.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::app {

std::string match_exactly(const ConfigOption& option, std::string_view wish) {
    auto found = std::ranges::find_if(option.choices, [&](const ConfigChoice& choice) {
        return equal_ignoring_case(choice.value, wish) || equal_ignoring_case(choice.name, wish);
    });
    return found == option.choices.end() || wish.empty() ? std::string() : found->value;
}

std::string match_loosely(const ConfigOption& option, std::string_view wish) {
    std::string key = lower_letters(wish);
    if (key == "yes" || key == "true") key = "on";
    if (key == "no" || key == "false") key = "off";
    // Whole matches are tried over the full list first. With "opus-mini" before "opus", the wish
    // "opus" would otherwise end at the first.
    for (const ConfigChoice& choice : option.choices)
        if (lower_letters(choice.value) == key || lower_letters(choice.name) == key) return choice.value;
    // List order decides between partial matches.
    for (const ConfigChoice& choice : option.choices) {
        const std::string value = lower_letters(choice.value), name = lower_letters(choice.name);
        if (value.ends_with("/" + key) || (key == "on" && value == "true") ||
            (key == "off" && value == "false") || value.contains(key) || name.contains(key))
            return choice.value;
    }
    return {};
}

const ConfigOption* find_fast_option(const std::vector<ConfigOption>& options) {
    auto found = std::ranges::find_if(options, [](const ConfigOption& option) {
        return option.id.contains("fast") || lower_letters(option.name).contains("fast");
    });
    // Points into the caller's vector, so it holds only while that stays unchanged.
    return found == options.end() ? nullptr : &*found;
}

bool is_kept_by_engines(const ConfigOption& option) { return option.category == "mode"; }

std::string set_option_params(std::string_view session, std::string_view option, std::string_view value,
                              bool only_here) {
    // Doubled braces are fmt's escape for literal ones; the bool prints as true or false, which is
    // valid JSON.
    return fmt::format(R"({{"sessionId":{},"configId":{},"value":{},"_meta":{{"zelk":{{"onlyHere":{}}}}}}})",
                       json::quoted(session), json::quoted(option), json::quoted(value), only_here);
}

}  // namespace zelk::app
