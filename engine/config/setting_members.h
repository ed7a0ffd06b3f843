/*
 * Builds the rows of the key table from pointers to members. The path to a value, such as
 * &Settings::sound followed by &Settings::Sound::max, is a template argument, so the functions
 * made for a row know their place without carrying state. place walks that path, and take, same,
 * show and read all reach the record through it. A read writes to the record as its last step, so
 * a value that is refused leaves the earlier one standing.
 */
#pragma once
#include <concepts>
#include <string>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/config/key_table.h"
#include "engine/config/settings.h"

// What the rows of the key table say of a value: its place in the record, and how that is read and shown.
namespace zelk::config {

// Takes one step of the path per call: with two pointers, the first call hands settings.*kFirst to
// the second, which returns the reference. auto& binds to a const record as well and then gives a
// const place, which same and show need.
template <auto kFirst, auto... kRest>
constexpr auto& place(auto& settings) {
    if constexpr (sizeof...(kRest) > 0)
        return place<kRest...>(settings.*kFirst);
    else
        return settings.*kFirst;
}
template <auto... kPath>
void take(Settings& to, const Settings& from) {
    place<kPath...>(to) = place<kPath...>(from);
}
template <auto... kPath>
bool same(const Settings& a, const Settings& b) {
    return place<kPath...>(a) == place<kPath...>(b);
}

// With a reader of its own.
template <auto... kPath>
constexpr Member filed() {
    // Sets take alone. The other functions stay as Member has them, so a caller tests show before
    // calling it, as setting_value does.
    return {.take = take<kPath...>};
}

template <auto... kPath>
constexpr Member on_or_off(std::string_view wrong_type) {
    return {.take = take<kPath...>,
            .same = same<kPath...>,
            .show = [](const Settings& settings) -> std::string {
                return place<kPath...>(settings) ? "true" : "false";
            },
            .read =
                [](Settings& settings, const json::Value& value) {
                    // Asks whether there is a boolean at all, not whether it is true: a false
                    // passes and is stored.
                    if (!value.boolean()) return Reading::wrong_type;
                    place<kPath...>(settings) = *value.boolean();
                    return Reading::taken;
                },
            .wrong_type = wrong_type};
}

template <int64_t kLeast, int64_t kMost, auto... kPath>
constexpr Member number(std::string_view wrong_type, std::string_view wrong_value) {
    return {.take = take<kPath...>,
            .same = same<kPath...>,
            .show = [](const Settings& settings) { return std::to_string(place<kPath...>(settings)); },
            .read =
                [](Settings& settings, const json::Value& value) {
                    auto read = value.integer();
                    if (!read) return Reading::wrong_type;
                    // Both ends belong to the range: with 1 and 100 as bounds, 1 and 100 are
                    // taken, 0 and 101 are refused.
                    if (*read < kLeast || *read > kMost) return Reading::wrong_value;
                    auto& out = place<kPath...>(settings);
                    // Fields differ in type: max_agent_steps is a uint64_t, auto_compact_percent
                    // an int. The cast follows the field, so a row's bounds must fit its type; a
                    // negative kLeast on an unsigned field would let values wrap.
                    out = static_cast<std::remove_reference_t<decltype(out)>>(*read);
                    return Reading::taken;
                },
            .wrong_type = wrong_type,
            .wrong_value = wrong_value,
            .least = kLeast,
            .most = kMost};
}

// A text that kParse turns into what the record holds, and kWord back; an empty one isn't set.
template <auto kParse, auto kWord, auto... kPath>
constexpr Member word(std::string_view wrong_type, std::string_view wrong_value) {
    return {.take = take<kPath...>,
            .same = same<kPath...>,
            .show = [](const Settings& settings) -> std::string {
                const std::string text(kWord(place<kPath...>(settings)));
                return text.empty() ? text : json::quoted(text);
            },
            .read =
                [](Settings& settings, const json::Value& value) {
                    auto text = value.string();
                    if (!text) return Reading::wrong_type;
                    auto parsed = kParse(*text);
                    if (!parsed) return Reading::wrong_value;
                    place<kPath...>(settings) = *std::move(parsed);
                    return Reading::taken;
                },
            .wrong_type = wrong_type,
            .wrong_value = wrong_value};
}

}  // namespace zelk::config
