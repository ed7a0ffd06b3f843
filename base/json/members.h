#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/json/writer.h"

// Members as most records have them.
namespace zelk::json {

void write_or_null(Writer& out, std::string_view key, std::string_view text);  // null where it is empty
template <typename T>
void write_or_null(Writer& out, std::string_view key, const std::optional<T>& item) {
    out.key(key);
    item ? out.value(*item) : out.null();
}

void write_texts(Writer& out, std::string_view key, const std::vector<std::string>& texts);
std::vector<std::string> texts_of(Value list);                 // without what is no text
std::vector<std::string> read_texts(const std::string& json);  // of a whole text, which need not be JSON

}  // namespace zelk::json
