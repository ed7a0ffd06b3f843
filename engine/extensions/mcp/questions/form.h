#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "base/text/decimal.h"
#include "base/text/pattern.h"

// The forms that a server may ask a person to fill in: a small part of JSON Schema. One reader and one check,
// for every face.
namespace zelk::extensions::mcp {

// Who asks: each version of the protocol knows other keywords.
enum class FormLevel : uint8_t {
    newest,  // 2026 and later
    first,   // until June 2025
    second,  // November 2025
    client,  // an editor's own requests
};
FormLevel form_level(std::string_view protocol_version);

struct FormOption {
    std::string value, label, description;
};

struct FormField {
    enum class Kind : uint8_t { text, number, integer, boolean, one_of, some_of } kind{};
    enum class Format : uint8_t { none, email, uri, date, date_time } format{};
    std::string name, title, description;
    std::string default_json;  // empty: none
    bool required{};
    std::optional<uint64_t> least, most;  // characters of a text, choices
    std::optional<Decimal> minimum, maximum, multiple_of;
    std::optional<Pattern> pattern;
    std::vector<FormOption> options;

    const std::string& label() const { return title.empty() ? name : title; }
};
struct Form {
    std::string title, description;
    std::vector<FormField> fields;
};

// InvalidSchema, UnsupportedSchema, LimitExceeded; SecretField: what it asks for never belongs into a form.
Result<Form> read_form(json::Value schema, FormLevel level);

// InvalidResponse where the value doesn't fit; LimitExceeded when its pattern takes too long.
Result<void> check_value(const FormField& field, json::Value value);
Result<void> check_content(const Form& form, json::Value content);

// Whether a field of that name asks for a password, a key, a card's number…
bool looks_like_secret(std::string_view name);

}  // namespace zelk::extensions::mcp
