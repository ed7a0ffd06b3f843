/*
 * Reads a tool's arguments field by field and remembers the first thing wrong with them. The
 * constructor parses the JSON, and each reader then looks its field up in fields_. Readers do not
 * stop on a bad value: they record a refusal through refuse and still return something, so the
 * tool must look at refusal() before it uses what it read.
 */
#include "engine/tools/arguments.h"

#include <fmt/format.h>

namespace zelk::tools {

// A field given twice makes the JSON invalid here, so no reader has to choose between two values.
Arguments::Arguments(std::string_view tool, const std::string& json) : tool_(tool) {
    auto document = json::Document::parse(json, {.refuse_duplicates = true});
    if (!document) {
        refuse(tool_ + " arguments must be valid JSON");
    } else if (!document->root().is(json::Kind::object)) {
        refuse(tool_ + " arguments must be an object");
    } else {
        // The document moves into the member first, and fields_ is then taken from there, not from
        // the local one, which ends with the constructor.
        document_ = std::move(*document);
        fields_ = document_.root();
    }
}

std::string Arguments::text(std::string_view field) {
    json::Value value = fields_[field];
    if (!value)
        refuse(fmt::format("{} requires string field \"{}\"", tool_, field));
    else if (!value.string())
        refuse_field(field, "must be a string");
    return std::string(value.text());
}

std::optional<std::string> Arguments::optional_text(std::string_view field) {
    json::Value value = fields_[field];
    if (!value || value.is(json::Kind::null)) return std::nullopt;
    if (!value.string()) refuse_field(field, "must be a string");
    return std::string(value.text());
}

// Zero and a refused value both give the standard: 0 without a refusal, -3 with one.
uint64_t Arguments::count(std::string_view field, uint64_t standard) {
    json::Value value = fields_[field];
    if (!value) return standard;
    auto number = value.integer();
    if (!number || *number < 0) refuse_field(field, "must be a positive integer");
    return number.value_or(0) > 0 ? static_cast<uint64_t>(*number) : standard;
}

std::optional<int64_t> Arguments::optional_integer(std::string_view field) {
    json::Value value = fields_[field];
    if (!value || value.is(json::Kind::null)) return std::nullopt;
    if (!value.integer()) refuse_field(field, "must be an integer");
    return value.integer();
}

bool Arguments::flag(std::string_view field) {
    json::Value value = fields_[field];
    if (!value) return false;
    if (!value.boolean()) refuse_field(field, "must be a boolean");
    return value.boolean().value_or(false);
}

// Later refusals are dropped, so the model hears of the first cause and not of what followed from
// it.
void Arguments::refuse(std::string sentence) {
    if (!refusal_) refusal_ = std::move(sentence);
}

void Arguments::refuse_field(std::string_view field, std::string_view what) {
    refuse(fmt::format("{} field \"{}\" {}", tool_, field, what));
}

}  // namespace zelk::tools
