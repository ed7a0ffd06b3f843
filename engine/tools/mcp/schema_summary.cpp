/*
 * Writes a JSON schema as a short type in the manner of TypeScript, such as {name: string, age?:
 * integer}. summary() picks the form: a literal, a union by way of alternatives(), or a named type
 * by way of of_type(), which calls summary() again for properties and items one level deeper.
 * Limits on entries, literals and the depth of objects and arrays hold the text down, and what
 * can't be told from the schema becomes "any".
 */
#include "engine/tools/mcp/schema_summary.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"

namespace zelk::tools {
namespace {

// The outermost schema has depth 0. At depth 3 an object is just "object" and an array "any[]".
constexpr int kDeepest = 3;
constexpr size_t kMostEntries = 12, kMostItemBytes = 512, kMostLiteralBytes = 40, kMostNameBytes = 128;

std::string summary(json::Value schema, int depth);

// Of 13 values the first 12 are written, then "…" for the rest.
template <typename Write>
std::string alternatives(json::Value values, const Write& write) {
    std::string text;
    for (size_t i = 0; i < values.size(); ++i) {
        if (i == kMostEntries) return text + " | …";
        if (i) text += " | ";
        text += write(values[i]);
    }
    return text;
}

std::string of_type(json::Value schema, std::string_view type, int depth) {
    if (is_one_of(type, {"string", "number", "integer", "boolean", "null"})) return std::string(type);
    if (type == "array") {
        const json::Value items = schema["items"];
        std::string item = items && depth < kDeepest ? summary(items, depth + 1) : "any";
        // An item that is too long is replaced, not cut, as half a type couldn't be read. A union
        // gets brackets, as in (string | null)[], or the [] would seem to belong to its last part
        // alone.
        if (item.size() > kMostItemBytes) item = "any";
        return (item.contains(" | ") ? "(" + item + ")" : item) + "[]";
    }
    if (type != "object") return "any";
    const json::Value properties = schema["properties"];
    if (properties.size() == 0 || depth >= kDeepest) return "object";
    std::string text = "{";
    size_t count = 0;
    for (const json::Member& member : properties.members()) {
        if (count) text += ", ";
        // Exactly 12 properties are all written; a thirteenth becomes "…".
        if (count++ == kMostEntries) {
            text += "…";
            break;
        }
        text += property_name(member.key) + (is_required(schema, member.key) ? ": " : "?: ") +
                summary(member.value, depth + 1);
    }
    return text + "}";
}

std::string summary(json::Value schema, int depth) {
    // The raw JSON keeps a string's quotes, so the value "string" differs from the type string.
    auto literal = [](json::Value value) { return short_line(value.raw(), kMostLiteralBytes); };
    if (!schema.is(json::Kind::object)) return "any";
    // The narrowest statement goes first: a string type with an enum of red and green reads "red"
    // | "green". Only without any `type` do properties or items decide.
    if (const json::Value value = schema["const"]) return literal(value);
    if (schema["enum"].size() > 0) return alternatives(schema["enum"], literal);
    for (std::string_view word : {"anyOf", "oneOf"})
        if (schema[word].size() > 0)
            return alternatives(schema[word], [&](json::Value each) { return summary(each, depth + 1); });
    const json::Value type = schema["type"];
    if (type.string()) return of_type(schema, type.text(), depth);
    if (type.size() > 0)
        return alternatives(type, [&](json::Value each) { return of_type(schema, each.text(), depth); });
    return schema["properties"] ? of_type(schema, "object", depth)
           : schema["items"]    ? of_type(schema, "array", depth)
                                : "any";
}

}  // namespace

bool is_required(json::Value schema, std::string_view name) {
    for (json::Value each : schema["required"].items())
        if (each.text() == name) return true;
    return false;
}

std::string schema_summary(json::Value schema) { return summary(schema, 0); }

// A name with other characters, or an empty one, is written as a JSON string, so that a colon or
// space in it can't be taken for part of the type. Only such names are shortened.
std::string property_name(std::string_view name) {
    const bool plain = !name.empty() && std::ranges::all_of(name, [](char c) {
        return is_letter_or_digit(static_cast<unsigned char>(c)) || c == '$' || c == '_' || c == '-';
    });
    if (plain) return std::string(name);
    std::string text;
    json::Writer(text).value(short_line(name, kMostNameBytes));
    return text;
}

}  // namespace zelk::tools
