/*
 * Splits the members of a JSON object into names and raw values, and turns a value into text, a
 * number or a word's place when asked. split() first tries split_compact(), which only looks for
 * quotes, brackets and commas, and hands the text to the JSON parser when that refuses it. The
 * accessors build on each other: value() on raw(), text() and number() on value(), and the need_
 * ones on those. The views point into the caller's text after the quick way, and into parsed_
 * after the other.
 */
#include "engine/sessions/log/fields.h"

#include <cstring>

#include "base/text/number.h"

namespace zelk::sessions {
namespace {

// Where the string that opens at `at` has its closing quote, or npos.
size_t closing_quote(std::string_view text, size_t at) {
    for (size_t quote = at + 1; (quote = text.find('"', quote)) != text.npos; ++quote) {
        // A quote is escaped when an odd number of backslashes stands before it: `"a\"` is still
        // open, while `"a\\"` ends there.
        size_t slashes = 0;
        while (text[quote - 1 - slashes] == '\\') ++slashes;  // ends at the opening quote at the latest
        if (slashes % 2 == 0) return quote;
    }
    return text.npos;
}

// Where the value that begins at `at` ends: at the comma or the text's end.
size_t value_end(std::string_view text, size_t at) {
    // Counts open brackets without comparing their kinds, so `[1}` passes here and is left to
    // whoever parses the value.
    size_t depth = 0;
    for (; at < text.size(); ++at) switch (text[at]) {
            case '"':
                // Jumps over the string, so that commas and brackets in it don't count.
                at = closing_quote(text, at);
                if (at == text.npos) return at;
                break;
            case '{':
            case '[': ++depth; break;
            case '}':
            case ']':
                // A closing bracket that nothing opened means that the text is no list of members.
                if (depth-- == 0) return text.npos;
                break;
            case ',':
                if (depth == 0) return at;
                break;
        }
    return depth == 0 ? at : text.npos;
}

bool is_space(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

}  // namespace

bool Fields::split_compact(std::string_view members) {
    for (size_t at = 0; at < members.size();) {
        // For `"turn":3,"type":"user"` the closing quote is at 5 and the colon at 6. The name is
        // then the 4 characters from 1, the value ends at the comma at 8, and the next member
        // begins at 9.
        size_t colon = members[at] == '"' ? closing_quote(members, at) : members.npos;
        if (colon++ == members.npos || colon >= members.size() || members[colon] != ':') return false;
        std::string_view key = members.substr(at + 1, colon - at - 2);
        size_t end = value_end(members, colon + 1);
        // A missing value, or a name with an escape that would have to be resolved before it can
        // be compared, goes to the parser.
        if (end == members.npos || end == colon + 1 || key.find('\\') != key.npos) return false;
        std::string_view json = members.substr(colon + 1, end - colon - 1);
        if (is_space(json.front()) || is_space(json.back())) return false;
        fields_.push_back({key, json});
        at = end + 1;
        if (at == members.size()) return false;  // a comma, and nothing after it
    }
    return true;
}

Result<Fields> Fields::split(std::string_view members) {
    Fields fields;
    fields.fields_.reserve(8);
    if (fields.split_compact(members)) return fields;

    // The quick way may have collected some members before it gave up.
    fields.fields_.clear();
    auto document = json::Document::parse("{" + std::string(members) + "}", {.max_depth = 256});
    if (!document) return fail("BadBody");
    // The document is shared, so a copy of the fields keeps alive what its views point into.
    fields.parsed_ = std::make_shared<const json::Document>(std::move(*document));
    for (const auto& [key, value] : fields.parsed_->root().members())
        fields.fields_.push_back({key, value.raw()});
    return fields;
}

std::optional<std::string_view> Fields::raw(std::string_view key) const {
    for (const Field& field : fields_)
        if (field.key == key) return field.json;
    return {};
}

std::optional<std::string_view> Fields::value(std::string_view key) const {
    auto json = raw(key);
    return json == "null" ? std::nullopt : json;
}

Result<std::optional<std::string>> Fields::text(std::string_view key) const {
    auto json = value(key);
    if (!json || json->front() != '"') return std::nullopt;
    // Without a backslash the text is what stands between the quotes. Otherwise this one value is
    // parsed to resolve its escapes.
    if (json->find('\\') == json->npos) return std::string(json->substr(1, json->size() - 2));
    auto document = json::Document::parse(std::string(*json));
    if (!document) return fail("BadBody");
    return std::string(document->root().text());
}

Result<std::optional<uint64_t>> Fields::number(std::string_view key) const {
    auto json = value(key);
    if (!json) return std::nullopt;
    auto number = read_number<uint64_t>(*json);
    return number ? Result<std::optional<uint64_t>>(number) : fail("BadBody");
}

Result<std::string> Fields::need_text(std::string_view key) const {
    auto found = TRY(text(key));
    if (!found) return fail("BadBody");
    return *std::move(found);
}

Result<uint64_t> Fields::need_number(std::string_view key) const {
    auto found = TRY(number(key));
    if (!found) return fail("BadBody");
    return *found;
}

Result<size_t> Fields::place(std::string_view json, std::span<const std::string_view> words) {
    // The size is compared first, two more for the quotes, so front() isn't reached on an empty
    // text.
    for (size_t i = 0; i < words.size(); ++i)
        if (json.size() == words[i].size() + 2 && json.front() == '"' &&
            json.substr(1, words[i].size()) == words[i])
            return i;
    // What is no number becomes words.size(), and so fails like a place behind the last word.
    const size_t place = read_number<size_t>(json).value_or(words.size());
    if (place >= words.size()) return fail("BadBody");
    return place;
}

}  // namespace zelk::sessions
