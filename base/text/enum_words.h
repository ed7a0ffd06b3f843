#pragma once
#include <array>
#include <cstddef>
#include <functional>
#include <optional>
#include <string_view>
#include <type_traits>

namespace zelk {

template <typename E, typename T>
struct EnumRow {
    E value;
    T what;
};

// Whether the value has a name in its enumeration. Compilers write one that has none as "(State)4".
template <auto kValue>
consteval bool is_enumerator() {
    const std::string_view text = __PRETTY_FUNCTION__;
    const char after = text[text.rfind(')') + 1];
    return after < '0' || after > '9';
}

// Whether each value of the enumeration stands there once and in its order.
template <typename E, typename T, size_t kSize>
constexpr bool is_whole(const EnumRow<E, T> (&rows)[kSize]) {
    for (size_t i = 0; i < kSize; ++i)
        if (rows[i].value != static_cast<E>(i)) return false;
    if constexpr (std::is_same_v<E, bool>)
        return kSize == 2;
    else
        return !is_enumerator<static_cast<E>(kSize)>();
}

template <typename E, size_t kSize>
constexpr bool has_doubles(const EnumRow<E, std::string_view> (&rows)[kSize]) {
    for (size_t i = 0; i < kSize; ++i)
        for (size_t other = 0; other < i; ++other)
            if (rows[other].what == rows[i].what) return true;
    return false;
}

template <typename E, typename T, size_t kSize>
class EnumTable {
public:
    consteval explicit EnumTable(const EnumRow<E, T> (&rows)[kSize]) {
        if (!is_whole(rows)) throw "a value is missing or out of order";
        for (size_t i = 0; i < kSize; ++i) rows_[i] = rows[i].what;
    }
    constexpr const T& operator[](E value) const { return rows_[static_cast<size_t>(value)]; }

protected:
    std::array<T, kSize> rows_{};
};

template <typename E, size_t kSize>
class EnumWords : public EnumTable<E, std::string_view, kSize> {
public:
    consteval explicit EnumWords(const EnumRow<E, std::string_view> (&rows)[kSize])
        : EnumTable<E, std::string_view, kSize>(rows) {
        if (has_doubles(rows)) throw "two values have the same word";
    }

    template <typename Same = std::equal_to<std::string_view>>
    constexpr std::optional<E> find(std::string_view word, Same same = {}) const {
        for (size_t i = 0; i < kSize; ++i)
            if (!words()[i].empty() && same(words()[i], word)) return static_cast<E>(i);
        return std::nullopt;
    }
    constexpr const std::array<std::string_view, kSize>& words() const { return this->rows_; }
};

// The words of an enumeration (or of a bool), one table for both directions:
//
//     constexpr auto kStates = enum_words<State>({{State::running, "running"}, {State::lost, "lost"}});
//     kStates[State::lost];     // "lost"
//     kStates.find("running");  // State::running; nothing for another word
//
// It doesn't compile unless each value stands in it, in order, with a word of its own. One value may have
// none (""): no text finds it.
template <typename E, size_t kSize>
consteval EnumWords<E, kSize> enum_words(const EnumRow<E, std::string_view> (&rows)[kSize]) {
    return EnumWords<E, kSize>(rows);
}

// The same for anything else that each value has: labels, which may be alike, or several things at once.
template <typename E, typename T, size_t kSize>
consteval EnumTable<E, T, kSize> enum_table(const EnumRow<E, T> (&rows)[kSize]) {
    return EnumTable<E, T, kSize>(rows);
}

}  // namespace zelk
