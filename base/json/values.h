#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace zelk::json {

// The value again without white space, its strings decoded and encoded anew: two texts that mean the same
// string look the same afterwards.
std::string compact(Value value);

// The text with one member of each name: the first, which is the one that is read here. Nothing when it has
// no other, or is no JSON. Most programs read the last one.
std::optional<std::string> without_repeats(const std::string& text);

// The same for people: an indentation of two blanks, no line feed at the end.
std::string pretty(Value value);

// Members in any order; numbers by value.
bool same_value(Value a, Value b);
// Equal bytes, or the same value. A text that is no JSON equals only itself.
bool same_json(std::string_view a, std::string_view b);

// Where a text that is no JSON stops being so; its size when it only ends too early.
size_t fault_at(std::string_view text);

// Whether the text opens more than `levels` arrays and objects inside each other. It need not be JSON.
bool deeper_than(std::string_view text, size_t levels);

}  // namespace zelk::json
