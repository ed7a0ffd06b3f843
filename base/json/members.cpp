/*
 * Writes texts and lists of texts as JSON members, and reads such lists back as strings.
 */
#include "base/json/members.h"

namespace zelk::json {

void write_or_null(Writer& out, std::string_view key, std::string_view text) {
    out.key(key);
    text.empty() ? out.null() : out.value(text);
}

void write_texts(Writer& out, std::string_view key, const std::vector<std::string>& texts) {
    out.key(key).begin_array();
    for (const std::string& text : texts) out.value(text);
    out.end_array();
}

std::vector<std::string> texts_of(Value list) {
    std::vector<std::string> texts;
    // The strings are copied, so they outlive the document that the list belongs to.
    for (const Value item : list.items())
        if (const auto text = item.string()) texts.emplace_back(*text);
    return texts;
}

std::vector<std::string> read_texts(const std::string& json) {
    const auto stored = Document::parse(json);
    // A text that does not parse gives an empty list, just as [] does.
    return stored ? texts_of(stored->root()) : std::vector<std::string>();
}

}  // namespace zelk::json
