/*
 * Turns the JSON Schema of a form into a Form, and later checks a person's answers against that
 * Form. read_form() hands the schema to a FormReader, whose level decides which keywords it takes
 * and how large things may be; the first error ends the reading and no partial Form comes out.
 * Each property becomes a FormField that carries its own limits, choices and compiled pattern, so
 * the checks no longer need the schema. A field's default is read last, because it goes through
 * the same check_value() that check_content() uses for the answers.
 */
#include "engine/extensions/mcp/questions/form.h"

#include <algorithm>
#include <array>

#include "base/json/values.h"
#include "base/net/url.h"
#include "base/sync/date.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::extensions::mcp {
namespace {

// These hold at each level and count bytes. kMostNameBytes also caps the name of a format, and
// kMostValueBytes also caps minLength, maxLength and a default in its compact form.
constexpr size_t kMostSchemaBytes = 131'072, kMostNameBytes = 256, kMostValueBytes = 65'536,
                 kMostPatternBytes = 512;

// fields also caps the "required" list, choices also caps minItems and maxItems, and text_bytes is
// for titles and descriptions.
struct Limits {
    size_t fields, choices, text_bytes;
};
// An editor's own request gets the tighter set: 65 properties are too many for it, while a server
// may send up to 256.
Limits limits_of(FormLevel level) {
    return level == FormLevel::client ? Limits{64, 64, 1024} : Limits{256, 256, 65'536};
}

// "apiKey" and "API_KEY" are api and key.
std::vector<std::string> words_of(std::string_view name) {
    // The list starts with one empty word so that back() is always valid. It can also end with
    // one, as "key_" gives "key" and "", which matches nothing in the tables below.
    std::vector<std::string> words(1);
    for (size_t i = 0; i < name.size(); ++i) {
        const auto c = static_cast<unsigned char>(name[i]);
        if (!is_letter_or_digit(c)) {
            // A run of separators makes one break: in "api--key" the second dash finds the new
            // word still empty and adds none.
            if (!words.back().empty()) words.emplace_back();
            continue;
        }
        // A digit counts as lower case here, so "oauth2Token" breaks before the T. A digit itself
        // starts no word: "key2" stays whole.
        const bool after_lower = i > 0 && (is_lower(static_cast<unsigned char>(name[i - 1])) ||
                                           is_digit(static_cast<unsigned char>(name[i - 1])));
        // Finds the last capital of a run, which belongs to the next word: in "APIKey" the K
        // follows a capital and precedes a small letter, which gives "api" and "key". "APIKEY" has
        // no such place and stays one word.
        const bool before_lower = i > 0 && i + 1 < name.size() &&
                                  is_upper(static_cast<unsigned char>(name[i - 1])) &&
                                  is_lower(static_cast<unsigned char>(name[i + 1]));
        if (is_upper(c) && (after_lower || before_lower) && !words.back().empty()) words.emplace_back();
        words.back() += static_cast<char>(c);
    }
    for (std::string& word : words) word = lower_ascii(word);
    return words;
}

// Compared with whole words, so "pin" doesn't catch "shipping". The joined spellings are for names
// that words_of() can't break, such as "apikey". A new entry must be in lower case and without
// separators, or it would never match.
constexpr std::string_view kSecretWords[] = {
    "token",
    "secret",
    "credential",
    "credentials",
    "password",
    "passcode",
    "passphrase",
    "otp",
    "pin",
    "apikey",
    "apitoken",
    "accesstoken",
    "refreshtoken",
    "authtoken",
    "bearertoken",
    "privatekey",
    "secretkey",
    "signingkey",
    "sshkey",
    "clientsecret",
    "authorizationcode",
    "recoverycode",
    "backupcode",
    "seedphrase",
    "recoveryphrase",
    "creditcard",
    "cardnumber",
    "securitycode",
    "paymentcredential",
    "cvv",
    "cvc",
    "paymentcredentials",
    "bankaccount",
    "socialsecurity",
    "paymentcard",
    "paymenttoken",
};
// Two words that must stand side by side and in this order. Words such as "key", "code" and "card"
// are too common to refuse alone: "country_code" passes, "backup_code" doesn't.
constexpr std::pair<std::string_view, std::string_view> kSecretPairs[] = {
    {"api", "key"},         {"api", "token"},
    {"access", "token"},    {"refresh", "token"},
    {"auth", "token"},      {"bearer", "token"},
    {"private", "key"},     {"secret", "key"},
    {"signing", "key"},     {"ssh", "key"},
    {"client", "secret"},   {"authorization", "code"},
    {"recovery", "code"},   {"backup", "code"},
    {"seed", "phrase"},     {"recovery", "phrase"},
    {"credit", "card"},     {"card", "number"},
    {"security", "code"},   {"payment", "credential"},
    {"payment", "card"},    {"payment", "credentials"},
    {"payment", "token"},   {"bank", "account"},
    {"social", "security"},
};

// Keeps just the level and its limits, nothing of the schema, so one read has no effect on
// another.
class FormReader {
public:
    explicit FormReader(FormLevel level) : level_(level), limits_(limits_of(level)) {}

    Result<Form> read(json::Value schema) {
        if (!schema.is(json::Kind::object)) return fail("InvalidSchema");
        // Comes before contains_key(), which walks the whole tree: the size bounds that walk.
        if (schema.raw().size() > kMostSchemaBytes) return fail("LimitExceeded");
        Form form;
        if (client()) {
            // Looks at every depth and at any key, so even a property that is itself named
            // "enumNames" makes the schema unsupported.
            if (contains_key(schema, "$schema") || contains_key(schema, "enumNames"))
                return fail("UnsupportedSchema");
            TRY(text(schema["title"], form.title));
            TRY(text(schema["description"], form.description));
        } else if (schema["title"] || schema["description"]) {
            // From a server, a title or description is refused at the top of the schema, not
            // ignored. Those of single fields are read in field().
            return fail("UnsupportedSchema");
        }
        // boolean() is empty for a value of another type, and an empty optional differs from
        // false. So true and {} are both refused; just an absent keyword or false passes, which
        // agrees with check_content() refusing unknown members.
        if (json::Value more = schema["additionalProperties"]; more && more.boolean() != false)
            return fail("UnsupportedSchema");
        const json::Value properties = schema["properties"], required = schema["required"];
        if (schema["type"].text() != "object" || !properties) return fail("InvalidSchema");
        if (!properties.is(json::Kind::object) || properties.size() > limits_.fields)
            return fail("LimitExceeded");
        if (required && (!required.is(json::Kind::array) || required.size() > limits_.fields))
            return fail("InvalidSchema");
        std::vector<std::string_view> needed;
        // Each required name must be a property and may stand here once: ["a", "a"] is an
        // InvalidSchema. Without the list there are no items, and every field is optional.
        for (json::Value name : required.items()) {
            if (!name.string() || !properties[name.text()] ||
                std::ranges::find(needed, name.text()) != needed.end())
                return fail("InvalidSchema");
            needed.push_back(name.text());
        }
        for (auto [name, property] : properties.members()) {
            if (name.empty() || name.size() > kMostNameBytes) return fail("InvalidSchema");
            const bool is_needed = std::ranges::find(needed, name) != needed.end();
            form.fields.push_back(TRY(field(name, property, is_needed)));
        }
        return form;
    }

private:
    bool client() const { return level_ == FormLevel::client; }
    bool first() const { return level_ == FormLevel::first; }

    // Asks each value for both items and members; one that has neither, such as a number, ends the
    // recursion.
    static bool contains_key(json::Value value, std::string_view wanted) {
        for (json::Value item : value.items())
            if (contains_key(item, wanted)) return true;
        for (auto [key, member] : value.members())
            if (key == wanted || contains_key(member, wanted)) return true;
        return false;
    }

    // An absent value leaves the target as it was, so a choice without a description keeps an
    // empty one. A text over the limit is an InvalidSchema here, not a LimitExceeded.
    Result<void> text(json::Value value, std::string& into) const {
        if (!value) return {};
        if (!value.string() || value.text().size() > limits_.text_bytes) return fail("InvalidSchema");
        into = value.text();
        return {};
    }

    // Two whole numbers, the second not below the first.
    static Result<void> counts(json::Value least, json::Value most, size_t limit, FormField& field) {
        for (auto [value, into] : {std::pair(least, &field.least), std::pair(most, &field.most)}) {
            if (!value) continue;
            // Judged as an exact Decimal first. Once the number is known to be whole, not negative
            // and within the limit, the cast to uint64_t below can't overflow. A maxLength of
            // 70000 stops at the limit of 65,536.
            auto number = value.is(json::Kind::number) ? Decimal::read(value.raw()) : fail("InvalidSchema");
            if (!number || !number->is_integer() || number->is_negative()) return fail("InvalidSchema");
            if (*number > Decimal::read(std::to_string(limit)).value()) return fail("LimitExceeded");
            *into = static_cast<uint64_t>(value.number().value_or(0));
        }
        // Compared only if both are given. Equal ones are fine: 4 and 4 ask for exactly four
        // characters or choices.
        return field.least && field.most && *field.most < *field.least ? fail("InvalidSchema")
                                                                       : Result<void>();
    }

    static Result<void> bound(json::Value value, std::optional<Decimal>& into) {
        if (!value.is(json::Kind::number)) return {};  // of another type, it's as if it weren't there
        auto number = Decimal::read(value.raw());
        // A malformed number is the schema's mistake; any other error of Decimal is reported as a
        // limit.
        if (!number) return fail(number.error() == "InvalidNumber" ? "InvalidSchema" : "LimitExceeded");
        into = *std::move(number);
        return {};
    }

    Result<void> enumerated(json::Value list, json::Value names, FormField& field) const {
        if (!list.is(json::Kind::array) || list.size() == 0 || list.size() > limits_.choices)
            return fail("InvalidSchema");
        if (names && client()) return fail("UnsupportedSchema");
        // The names run parallel to the values: ["r", "g"] with ["Red", "Green"] shows "Red" and
        // answers "r". Lists of different length can't be paired. Without names, the value is its
        // own label.
        if (names && (!names.is(json::Kind::array) || names.size() != list.size()))
            return fail("InvalidSchema");
        size_t at = 0;
        for (json::Value item : list.items()) {
            if (!item.string()) return fail("UnsupportedSchema");
            FormOption option{.value = std::string(item.text()), .label = std::string(item.text())};
            if (names && !names[at].string()) return fail("InvalidSchema");
            if (names) TRY(text(names[at], option.label));
            ++at;
            TRY(add(std::move(option), field));
        }
        return {};
    }

    Result<void> titled(json::Value list, FormField& field) const {
        if (!list.is(json::Kind::array) || list.size() == 0 || list.size() > limits_.choices)
            return fail("InvalidSchema");
        for (json::Value item : list.items()) {
            // A missing const or title makes the choice invalid. A const that isn't a string is
            // proper JSON Schema but has no place in these forms, so it counts as unsupported, as
            // does a description from anyone but a client.
            if (!item["const"] || !item["title"].string()) return fail("InvalidSchema");
            if (!item["const"].string() || (item["description"] && !client()))
                return fail("UnsupportedSchema");
            FormOption option{.value = std::string(item["const"].text())};
            TRY(text(item["title"], option.label));
            TRY(text(item["description"], option.description));
            TRY(add(std::move(option), field));
        }
        return {};
    }

    // Values must differ because an answer names its choice by value alone, as is_option() looks
    // it up. Labels may repeat.
    static Result<void> add(FormOption option, FormField& field) {
        if (std::ranges::find(field.options, option.value, &FormOption::value) != field.options.end())
            return fail("InvalidSchema");
        field.options.push_back(std::move(option));
        return {};
    }

    Result<void> text_field(json::Value property, FormField& field) const {
        TRY(counts(property["minLength"], property["maxLength"], kMostValueBytes, field));
        if (json::Value format = property["format"]) {
            using Format = FormField::Format;
            if (!format.string() || format.text().size() > kMostNameBytes) return fail("InvalidSchema");
            const std::string_view name = format.text();
            field.format = name == "email"       ? Format::email
                           : name == "uri"       ? Format::uri
                           : name == "date"      ? Format::date
                           : name == "date-time" ? Format::date_time
                                                 : Format::none;
            // A client's unknown format is taken as none, so the text goes unchecked in that
            // respect; from a server it refuses the form.
            if (field.format == Format::none && !client()) return fail("UnsupportedSchema");
        }
        if (json::Value pattern = property["pattern"]) {
            if (first()) return fail("UnsupportedSchema");
            if (!pattern.string() || pattern.text().size() > kMostPatternBytes) return fail("LimitExceeded");
            // Compiled once and kept in the field, so a pattern that can't be compiled fails the
            // form here and not at an answer.
            field.pattern = TRY(Pattern::compile_form(pattern.text()));
        }
        // With "oneOf" present, "enum" isn't looked at.
        if (json::Value choices = property["oneOf"]) {
            if (first()) return fail("UnsupportedSchema");
            TRY(titled(choices, field));
        } else if (json::Value names = property["enum"]) {
            TRY(enumerated(names, property["enumNames"], field));
        }
        // titled() and enumerated() both refuse an empty list, so there are options exactly when
        // choices were given. From then on the answer is checked against the options alone;
        // length, format and pattern no longer count.
        if (!field.options.empty()) field.kind = FormField::Kind::one_of;
        return {};
    }

    Result<void> list_field(json::Value property, FormField& field) const {
        if (first()) return fail("UnsupportedSchema");
        field.kind = FormField::Kind::some_of;
        TRY(counts(property["minItems"], property["maxItems"], limits_.choices, field));
        const json::Value items = property["items"], type = items["type"];
        if (!items.is(json::Kind::object)) return fail("InvalidSchema");
        if (type && type.text() != "string") return fail("UnsupportedSchema");
        // Must come before the test for a missing type: titled choices may leave the type out,
        // while a plain enum needs "string".
        if (items["anyOf"]) return titled(items["anyOf"], field);
        if (!type) return fail("InvalidSchema");
        return enumerated(items["enum"], items["enumNames"], field);
    }

    Result<FormField> field(std::string_view name, json::Value property, bool required) const {
        FormField field{.name = std::string(name), .required = required};
        if (!property.is(json::Kind::object) || !property["type"]) return fail("InvalidSchema");
        TRY(text(property["title"], field.title));
        TRY(text(property["description"], field.description));
        // The title is checked too, since label() shows it to the person in place of the name: a
        // field "x1" titled "Your password" is a SecretField. This comes before the type, so a
        // secret field of an unsupported type is still reported as secret.
        if (looks_like_secret(name) || looks_like_secret(field.title)) return fail("SecretField");
        const std::string_view type = property["type"].text();
        if (type == "string") {
            TRY(text_field(property, field));
        } else if (type == "number" || type == "integer") {
            field.kind = type == "number" ? FormField::Kind::number : FormField::Kind::integer;
            TRY(bound(property["minimum"], field.minimum));
            TRY(bound(property["maximum"], field.maximum));
            TRY(bound(property["multipleOf"], field.multiple_of));
            // Equal bounds pass and leave one possible value.
            if (field.minimum && field.maximum && *field.minimum > *field.maximum)
                return fail("InvalidSchema");
            // Zero has no multiples to test an answer against, so number_fits() can count on a
            // step above zero.
            if (field.multiple_of && (field.multiple_of->is_zero() || field.multiple_of->is_negative()))
                return fail("InvalidSchema");
        } else if (type == "boolean") {
            field.kind = FormField::Kind::boolean;
        } else if (type == "array") {
            TRY(list_field(property, field));
        } else {
            return fail("UnsupportedSchema");
        }
        // Has to stay after the branches above, as check_value() needs the kind, bounds, options
        // and pattern they set. A default that doesn't fit, such as 0 with a minimum of 1, refuses
        // the whole form with the error of check_value().
        if (json::Value value = property["default"]) {
            field.default_json = json::compact(value);
            if (field.default_json.size() > kMostValueBytes) return fail("LimitExceeded");
            TRY(check_value(field, value));
        }
        return field;
    }

    FormLevel level_;
    Limits limits_;
};

// The byte must be unsigned: as a signed char, every byte of a non-ASCII character would be
// negative and count as a control character.
bool has_space_or_control(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) { return c < 0x21 || c == 0x7f; });
}

// Reads exactly count digits at a fixed place, with no sign or space. A text that is too short
// gives nullopt, so callers may ask before they have checked the length. They ask for at most four
// digits, which an int holds easily.
std::optional<int> digits(std::string_view text, size_t at, size_t count) {
    int number = 0;
    if (at + count > text.size()) return std::nullopt;
    for (char c : text.substr(at, count)) {
        if (!is_digit(static_cast<unsigned char>(c))) return std::nullopt;
        number = number * 10 + (c - '0');
    }
    return number;
}

// The length is tested first in the condition, which makes text[4] and text[7] valid. Year 0000 is
// refused, and is_date() decides whether the three numbers go together.
bool is_full_date(std::string_view text) {
    const auto year = digits(text, 0, 4), month = digits(text, 5, 2), day = digits(text, 8, 2);
    return text.size() == 10 && text[4] == '-' && text[7] == '-' && year && month && day && *year > 0 &&
           is_date(*year, *month, *day);
}

bool is_date_time(std::string_view text) {
    // Date, T and time take 19 characters, and a zone takes at least one more. This is why zone[0]
    // below exists.
    if (text.size() < 20 || !is_full_date(text.substr(0, 10)) || (text[10] != 'T' && text[10] != 't'))
        return false;
    const auto hour = digits(text, 11, 2), minute = digits(text, 14, 2), second = digits(text, 17, 2);
    if (!hour || !minute || !second || text[13] != ':' || text[16] != ':') return false;
    // Second 60 is allowed for leap seconds, at any hour and minute.
    if (*hour > 23 || *minute > 59 || *second > 60) return false;
    std::string_view zone = text.substr(19);
    if (zone[0] == '.') {
        const size_t end = zone.find_first_not_of("0123456789", 1);
        // At least one digit must follow the dot, and a zone must follow the digits. In ".25Z" the
        // search ends at 3, which leaves "Z"; ".Z" ends at 1 and ".25" at npos, and both fail.
        if (end == 1 || end == std::string_view::npos) return false;
        zone.remove_prefix(end);
    }
    if (zone == "Z" || zone == "z") return true;
    // An offset such as "+05:30", up to 23:59 either way. For a shorter zone digits() gives
    // nullopt, and the length is tested before zone[3] is read.
    const auto hours = digits(zone, 1, 2), minutes = digits(zone, 4, 2);
    return zone.size() == 6 && (zone[0] == '+' || zone[0] == '-') && zone[3] == ':' && hours && minutes &&
           *hours < 24 && *minutes < 60;
}

// A test of shape, not of the full grammar: one @ with something on both sides, and a dot
// somewhere after it.
bool is_email(std::string_view text) {
    const size_t at = text.find('@');
    return !has_space_or_control(text) && at != std::string_view::npos && at > 0 && at + 1 < text.size() &&
           text.find('@', at + 1) == std::string_view::npos && text.find('.', at) != std::string_view::npos;
}

bool is_uri(std::string_view text) {
    const size_t colon = text.find(':');
    // A scheme is needed, so a relative path fails, and so does "urn:" with nothing behind it. A
    // colon found past position 0 means that the text isn't empty, so text[0] may be read.
    if (has_space_or_control(text) || colon == std::string_view::npos || colon == 0 || !is_letter(text[0]) ||
        colon + 1 == text.size())
        return false;
    return std::ranges::all_of(
               text.substr(0, colon),
               [](unsigned char c) { return is_letter_or_digit(c) || c == '+' || c == '-' || c == '.'; }) &&
           !has_malformed_authority(text);
}

bool has_format(std::string_view text, FormField::Format format) {
    switch (format) {
        case FormField::Format::none: return true;
        case FormField::Format::email: return is_email(text);
        case FormField::Format::uri: return is_uri(text);
        case FormField::Format::date: return is_full_date(text);
        case FormField::Format::date_time: return is_date_time(text);
    }
    return false;
}

bool text_fits(const FormField& field, std::string_view text) {
    // Has to come before the count, which is right only for valid UTF-8.
    if (text.size() > kMostValueBytes || !is_utf8(text)) return false;
    // Counts the bytes that start a character, leaving out the continuation bytes 10xxxxxx: "é" as
    // one code point has two bytes and counts once. A letter with a separate combining accent
    // counts as two.
    const auto characters = static_cast<uint64_t>(
        std::ranges::count_if(text, [](char c) { return (static_cast<unsigned char>(c) & 0xc0) != 0x80; }));
    // An empty text passes unless minLength, the pattern or the format rules it out, even in a
    // required field.
    return characters >= field.least.value_or(0) && characters <= field.most.value_or(UINT64_MAX) &&
           (!field.pattern || field.pattern->found_in(text)) && has_format(text, field.format);
}

bool number_fits(const FormField& field, json::Value value) {
    if (!value.is(json::Kind::number)) return false;
    // Read from the digits as written, not as a double, in which 0.3 is no exact multiple of 0.1.
    // Both bounds are inclusive.
    auto number = Decimal::read(value.raw());
    return number && (field.kind == FormField::Kind::number || number->is_integer()) &&
           (!field.minimum || *number >= *field.minimum) && (!field.maximum || *number <= *field.maximum) &&
           (!field.multiple_of || number->is_multiple_of(*field.multiple_of));
}

// Compares with the value, not the label, and exactly, so "Red" doesn't match "red".
bool is_option(const FormField& field, json::Value value) {
    return value.string() &&
           std::ranges::find(field.options, value.text(), &FormOption::value) != field.options.end();
}

bool options_fit(const FormField& field, json::Value value) {
    if (!value.is(json::Kind::array) || value.size() < field.least.value_or(0) ||
        value.size() > field.most.value_or(UINT64_MAX))
        return false;
    std::vector<std::string_view> seen;
    for (json::Value item : value.items()) {
        // A choice may be picked once, so ["a", "a"] doesn't satisfy a minItems of 2. This also
        // keeps the walk short: with n options it ends at item n + 1 at the latest.
        if (!is_option(field, item) || std::ranges::find(seen, item.text()) != seen.end()) return false;
        seen.push_back(item.text());
    }
    return true;
}

}  // namespace

// Any version that doesn't begin with "2025-" counts as newest, an empty or older one too.
// FormLevel::client never comes from here; the caller has to choose it.
FormLevel form_level(std::string_view version) {
    if (version == "2025-06-18" || version == "2025-03-26") return FormLevel::first;
    return version.starts_with("2025-") ? FormLevel::second : FormLevel::newest;
}

bool looks_like_secret(std::string_view name) {
    const std::vector<std::string> words = words_of(name);
    // "userApiKey" becomes user, api and key; no word is on the list, but the pair from the second
    // word on is. "api_version_key" passes, as its two words aren't neighbours.
    for (size_t i = 0; i < words.size(); ++i) {
        if (std::ranges::find(kSecretWords, words[i]) != std::end(kSecretWords)) return true;
        // The last word has no neighbour, and words[i + 1] would be out of range.
        if (i + 1 == words.size()) break;
        for (auto [one, two] : kSecretPairs)
            if (words[i] == one && words[i + 1] == two) return true;
    }
    return false;
}

Result<Form> read_form(json::Value schema, FormLevel level) { return FormReader(level).read(schema); }

Result<void> check_value(const FormField& field, json::Value value) {
    // Nothing is converted: the number 5 doesn't fit a text, nor does the string "true" fit a
    // boolean. Whether an answer may be left out isn't decided here but in check_content().
    bool fits = false;
    switch (field.kind) {
        case FormField::Kind::text: fits = value.string() && text_fits(field, value.text()); break;
        case FormField::Kind::number:
        case FormField::Kind::integer: fits = number_fits(field, value); break;
        case FormField::Kind::boolean: fits = value.boolean().has_value(); break;
        case FormField::Kind::one_of: fits = is_option(field, value); break;
        case FormField::Kind::some_of: fits = options_fit(field, value); break;
    }
    return fits ? Result<void>() : fail("InvalidResponse");
}

Result<void> check_content(const Form& form, json::Value content) {
    if (!content.is(json::Kind::object)) return fail("InvalidResponse");
    // Counts the members that belong to a field. If content has more, some are unknown: with
    // fields a and b, both optional, {"a": …, "c": …} gives 1 of 2 and is refused. A form without
    // fields accepts only an empty object.
    size_t known = 0;
    for (const FormField& field : form.fields) {
        const json::Value value = content[field.name];
        if (!value && field.required) return fail("InvalidResponse");
        if (!value) continue;
        ++known;
        TRY(check_value(field, value));
    }
    return known == content.size() ? Result<void>() : fail("InvalidResponse");
}

}  // namespace zelk::extensions::mcp
