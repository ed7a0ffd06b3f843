#pragma once
#include <array>
#include <cstddef>
#include <functional>
#include <optional>
#include <string_view>
#include <type_traits>

namespace zelk {

template <typename E>
struct EnumWord {
    E value;
    std::string_view word;  // empty: the value has none, and no text finds it
};

// Whether the value has a name in its enumeration. Compilers write one that has none as "(State)4".
template <auto kValue>
consteval bool is_enumerator() {
    const std::string_view text = __PRETTY_FUNCTION__;
    const char after = text[text.rfind(')') + 1];
    return after < '0' || after > '9';
}

// Whether each value of the enumeration stands there once, in its order, and no two have the same word.
template <typename E, size_t kSize>
constexpr bool is_whole(const EnumWord<E> (&rows)[kSize]) {
    for (size_t i = 0; i < kSize; ++i) {
        if (rows[i].value != static_cast<E>(i)) return false;
        for (size_t other = 0; other < i; ++other)
            if (rows[other].word == rows[i].word) return false;
    }
    if constexpr (std::is_same_v<E, bool>)
        return kSize == 2;
    else
        return !is_enumerator<static_cast<E>(kSize)>();
}

template <typename E, size_t kSize>
class EnumWords {
public:
    consteval explicit EnumWords(const EnumWord<E> (&rows)[kSize]) {
        if (!is_whole(rows)) throw "a value is missing or out of order, or two have the same word";
        for (size_t i = 0; i < kSize; ++i) words_[i] = rows[i].word;
    }

    constexpr std::string_view operator[](E value) const { return words_[static_cast<size_t>(value)]; }

    template <typename Same = std::equal_to<std::string_view>>
    constexpr std::optional<E> find(std::string_view word, Same same = {}) const {
        for (size_t i = 0; i < kSize; ++i)
            if (!words_[i].empty() && same(words_[i], word)) return static_cast<E>(i);
        return std::nullopt;
    }

    constexpr const std::array<std::string_view, kSize>& words() const { return words_; }

private:
    std::array<std::string_view, kSize> words_;
};

// The words of an enumeration (or of a bool), one table for both directions:
//
//     constexpr auto kStates = enum_words<State>({{State::running, "running"}, {State::lost, "lost"}});
//     kStates[State::lost];     // "lost"
//     kStates.find("running");  // State::running; nothing for another word
//
// A table that isn't whole doesn't compile.
template <typename E, size_t kSize>
consteval EnumWords<E, kSize> enum_words(const EnumWord<E> (&rows)[kSize]) {
    return EnumWords<E, kSize>(rows);
}

}  // namespace zelk
