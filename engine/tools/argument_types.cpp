/*
 * Turns top-level arguments that were sent as text into the JSON type that the schema names for
 * them. typed_arguments parses both documents, looks up the type of each argument and lets read_as
 * decide whether the text is exactly such a value. The object is written anew in the same order,
 * and is returned only if at least one value changed. with_typed_arguments puts that result into a
 * call, or hands the call back as it came.
 */
#include "engine/tools/argument_types.h"

#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/decimal.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

// kMostBytes bounds the arguments both as they come and as they are written.
constexpr size_t kMostBytes = 1 << 20, kMostSchemaBytes = 256 << 10;
// A text may nest less deeply than the arguments around it: 64 levels put inside the outer object
// stay well below 128.
constexpr size_t kMostLevels = 128, kMostLevelsInText = 64;

// The text as JSON of that type.
std::optional<std::string> read_as(std::string_view type, std::string_view text) {
    if (type == "boolean" && text != "true" && text != "false") return std::nullopt;
    if (type == "number" || type == "integer") {
        // An integer is judged by its value and not by its spelling: "2.0" passes, "2.5" does not.
        const auto number = Decimal::read(text);
        if (!number || (type == "integer" && !number->is_integer())) return std::nullopt;
    }
    if (type == "array" || type == "object") {
        const auto document = json::Document::parse(std::string(text), {.max_depth = kMostLevelsInText});
        if (!document || !document->root().is(type == "array" ? json::Kind::array : json::Kind::object))
            return std::nullopt;
        return json::compact(document->root());
    }
    // A number or boolean keeps its own characters, so "-2.50" becomes -2.50 and no digit is lost.
    return std::string(text);
}

}  // namespace

std::optional<std::string> typed_arguments(const std::string& schema_json,
                                           const std::string& arguments_json) {
    if (schema_json.size() > kMostSchemaBytes || arguments_json.size() > kMostBytes) return std::nullopt;
    const auto schema = json::Document::parse(schema_json, {.max_depth = kMostLevels}),
               arguments = json::Document::parse(arguments_json, {.max_depth = kMostLevels});
    if (!schema || !arguments || !arguments->root().is(json::Kind::object)) return std::nullopt;
    std::string typed;
    json::Writer out(typed);
    out.begin_object();
    bool changed = false;
    for (auto [name, value] : arguments->root().members()) {
        // A type given as a list, such as ["integer"], matches none of the names below, so its
        // argument stays as it is.
        const std::string_view type = schema->root()["properties"][name]["type"].text();
        // "string" is left out on purpose: a "5" meant as text must stay text.
        const bool is_one =
            type == "number" || type == "integer" || type == "boolean" || type == "array" || type == "object";
        const auto meant = is_one && value.string() ? read_as(type, value.text()) : std::nullopt;
        out.key(name).raw(meant ? *meant : json::compact(value));
        if (!meant) continue;
        changed = true;
        trace("tool", "the argument {} is {}, not text", name, type);
    }
    out.end_object();
    // Without a change there is no result, though the copy may differ in spacing; the caller then
    // keeps the original.
    if (!changed || typed.size() > kMostBytes) return std::nullopt;
    return typed;
}

ToolCall with_typed_arguments(ToolCall call, const std::string& schema_json) {
    if (auto typed = typed_arguments(schema_json, call.arguments_json))
        call.arguments_json = *std::move(typed);
    return call;
}

}  // namespace zelk::tools
