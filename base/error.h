#pragma once
#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace zelk {

// A failure as a value. Its name (`LockBusy`) is stable: it is compared, stored, traced and shown; the text,
// where there is one, is a sentence that says more. base/error_words.h turns names into words for people.
struct Error {
    std::string_view name;  // a literal, or from error_named
    std::string text;

    bool operator==(std::string_view other) const { return name == other; }
};

template <typename T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string_view name, std::string text = {}) {
    return std::unexpected(Error{name, std::move(text)});
}

// The error with that name, for names that were read from a file or a message: the name is kept for good.
Error error_named(std::string_view name);

// The error of a failed system call: AccessDenied, FileNotFound, NoSpaceLeft… by errno.
Error error_from_errno(int code);
inline std::unexpected<Error> fail_errno(int code) { return std::unexpected(error_from_errno(code)); }

// The value, or the way out of the function with the error. Stands alone or after `=`, never inside a longer
// expression: GCC 12 forgets that expression's temporaries on the way out.
#define TRY(...)                                                                  \
    __extension__({                                                               \
        auto&& try_result_ = (__VA_ARGS__);                                       \
        if (!try_result_) return std::unexpected(std::move(try_result_).error()); \
        *std::move(try_result_);                                                  \
    })

}  // namespace zelk
