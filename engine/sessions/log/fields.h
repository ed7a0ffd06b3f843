#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "base/text/enum_words.h"

namespace zelk::sessions {

// The members of one line of a log or of the index, each with its value's raw text. Lines are written without
// spaces, so they are taken apart without parsing what a value holds: whoever needs that parses it once.
// The first member of a name counts; null counts as not there, but for raw().
class Fields {
public:
    // `"turn":3,"type":"user"`: an object's text without its braces, good for as long as the fields are used.
    static Result<Fields> split(std::string_view members);  // BadBody

    std::optional<std::string_view> raw(std::string_view key) const;
    std::optional<std::string_view> value(std::string_view key) const;  // raw, but not null

    // A value of another kind is not there for text(), and BadBody for the others.
    Result<std::optional<std::string>> text(std::string_view key) const;
    Result<std::optional<uint64_t>> number(std::string_view key) const;

    Result<std::string> need_text(std::string_view key) const;
    Result<uint64_t> need_number(std::string_view key) const;

    // One of the words, or its place among them.
    template <typename Enum, size_t kSize>
    Result<Enum> need_word(std::string_view key, const EnumWords<Enum, kSize>& words) const {
        size_t found = TRY(place(value(key).value_or(""), words.words()));
        return static_cast<Enum>(found);
    }

private:
    struct Field {
        std::string_view key, json;
    };
    bool split_compact(std::string_view members);
    static Result<size_t> place(std::string_view json, std::span<const std::string_view> words);

    std::vector<Field> fields_;
    std::shared_ptr<const json::Document> parsed_;  // owns the fields of a text with spaces or escaped names
};

}  // namespace zelk::sessions
