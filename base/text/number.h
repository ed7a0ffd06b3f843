#pragma once
#include <charconv>
#include <optional>
#include <string_view>

namespace zelk {

// The number at the start of the text, which loses it; nothing, and the text stays, where there is none or it
// is too large. A "-" counts for signed numbers only, a "+" never.
template <typename Number, typename... Base>
std::optional<Number> take_number(std::string_view& text, Base... base) {
    Number number{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base...);
    if (error != std::errc()) return std::nullopt;
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return number;
}

// The whole text as a number, of another base where one is given.
template <typename Number, typename... Base>
std::optional<Number> read_number(std::string_view text, Base... base) {
    auto number = take_number<Number>(text, base...);
    return text.empty() ? number : std::nullopt;
}

}  // namespace zelk
