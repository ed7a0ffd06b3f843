/*
 * Turns the JSON by which a server describes a tool into a ToolEntry, and refuses it at the first
 * part that breaks a rule or a limit. read_tool_entry() checks the nesting of the raw text before
 * it parses, then the fields, schemas, icons and annotations, and builds the entry only after
 * that. Structured parts are kept as compact JSON text, so the entry doesn't depend on the parsed
 * document. check_arguments() holds the arguments of a call to the same budget of nodes and levels
 * as a schema. Nothing is remembered between calls.
 */
#include "engine/extensions/mcp/catalog/tool_entry.h"

#include <algorithm>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostNameBytes = 256, kMostTextBytes = 4096, kMostDescriptionBytes = 65'536,
                 kMostSchemaBytes = 262'144, kMostMetadataBytes = 131'072, kMostIconBytes = 1 << 20,
                 kMostIcons = 16, kMostLevels = 128, kMostSchemaLevels = 64, kMostSchemaNodes = 4096,
                 kMostTitleBytes = 200, kMostArgumentBytes = 1 << 20;

bool is_text(json::Value value, size_t bytes) { return value.string() && value.text().size() <= bytes; }
bool is_text_or_absent(json::Value value, size_t bytes) { return !value || is_text(value, bytes); }

// Counts containers and plain values alike against one budget, which the whole recursion shares by
// reference. {"a":[1,2]} takes four nodes: the object, the array and two numbers. The root is
// level 0, so a value at level 64 still passes and one at level 65 doesn't.
bool fits(json::Value value, size_t level, size_t& nodes_left) {
    if (level > kMostSchemaLevels || nodes_left == 0) return false;
    --nodes_left;
    for (json::Value item : value.items())
        if (!fits(item, level + 1, nodes_left)) return false;
    for (auto member : value.members())
        if (!fits(member.value, level + 1, nodes_left)) return false;
    return true;
}

Result<void> check_schema(json::Value schema, bool is_input) {
    if (!schema.is(json::Kind::object)) return fail("InvalidSchema");
    // Only an input schema must have "object" as its type, since arguments are always an object; a
    // missing type is refused too. An output schema may describe something else.
    if (is_input && schema["type"].text() != "object") return fail("InvalidSchema");
    if (json::Value dialect = schema["$schema"]) {
        if (!dialect.string()) return fail("InvalidSchema");
        // A "#" at the end is an empty fragment, so the draft-07 name passes with or without it. A
        // schema that names no dialect is accepted as well.
        std::string_view name = dialect.text();
        while (name.ends_with('#')) name.remove_suffix(1);
        if (!is_one_of(name, {"https://json-schema.org/draft/2020-12/schema",
                              "http://json-schema.org/draft-07/schema"}))
            return fail("UnsupportedDialect");
    }
    size_t nodes = kMostSchemaNodes;
    return fits(schema, 0, nodes) ? Result<void>() : fail("SchemaLimitExceeded");
}

Result<void> check_annotations(json::Value annotations) {
    if (!annotations.is(json::Kind::object) || !is_text_or_absent(annotations["title"], kMostTextBytes))
        return fail("InvalidTool");
    // This asks whether a hint is a boolean, not whether it is true: false passes, the string
    // "true" doesn't.
    for (const char* hint : {"readOnlyHint", "destructiveHint", "idempotentHint", "openWorldHint"})
        if (annotations[hint] && !annotations[hint].boolean()) return fail("InvalidTool");
    return {};
}

// An absent part becomes empty text, which is how an entry says that it has none. The size is
// measured in compact form, so the server's own spacing doesn't count. A schema with too many
// bytes fails here with MetadataLimitExceeded; SchemaLimitExceeded is for its nodes and levels.
Result<std::string> compact(json::Value value, size_t bytes) {
    if (!value) return std::string();
    std::string text = json::compact(value);
    if (text.size() > bytes) return fail("MetadataLimitExceeded");
    return text;
}

}  // namespace

Result<void> check_icons(json::Value icons) {
    if (!icons.is(json::Kind::array) || icons.size() > kMostIcons) return fail("InvalidTool");
    for (json::Value icon : icons.items()) {
        const json::Value sizes = icon["sizes"], theme = icon["theme"];
        bool good = is_text(icon["src"], kMostIconBytes) &&
                    is_text_or_absent(icon["mimeType"], kMostTextBytes) &&
                    (!theme || is_one_of(theme.text(), {"light", "dark"})) &&
                    (!sizes || (sizes.is(json::Kind::array) && sizes.size() <= kMostIcons));
        for (json::Value size : sizes.items()) good = good && is_text(size, kMostTextBytes);
        if (!good) return fail("InvalidTool");
    }
    return {};
}

Result<void> check_arguments(const std::string& json) {
    // Both limits are applied to the raw text, before the parser has to work on it. They are wider
    // than those of fits(): text nested 100 levels deep gets through here and is refused below,
    // with the same error.
    if (json.size() > kMostArgumentBytes || json::deeper_than(json, kMostLevels))
        return fail("InstanceLimitExceeded");
    const auto arguments = json::Document::parse(json);
    if (!arguments || !arguments->root().is(json::Kind::object)) return fail("InvalidJson");
    size_t nodes = kMostSchemaNodes;
    return fits(arguments->root(), 0, nodes) ? Result<void>() : fail("InstanceLimitExceeded");
}

std::string clean_title(std::string_view title) {
    // Trimming comes first, so a line break at the end doesn't cost the title. One inside it does:
    // the whole title is dropped, not only that character, and so is one that isn't UTF-8.
    title = trim(title, " \t\r\n\v\f");
    const bool shown =
        is_utf8(title) && std::ranges::none_of(title, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
    return shown ? std::string(utf8_prefix(title, kMostTitleBytes)) : std::string();
}

bool ToolEntry::read_only() const {
    // Empty text isn't JSON, so missing annotations are read as "{}". Whatever can't be read or
    // doesn't say true counts as not read-only.
    auto hints = json::Document::parse(annotations.empty() ? "{}" : annotations);
    return hints && (*hints)["readOnlyHint"].boolean().value_or(false);
}

Result<ToolEntry> read_tool_entry(const std::string& json) {
    if (json::deeper_than(json, kMostLevels)) return fail("NestingTooDeep");
    json::Document document = TRY(json::Document::parse(json));
    const json::Value tool = document.root();
    const json::Value description = tool["description"];
    // A missing input schema is an InvalidTool; one that is there but wrong is an InvalidSchema
    // from check_schema().
    if (!is_text(tool["name"], kMostNameBytes) || tool["name"].text().empty() ||
        !is_text_or_absent(description, kMostDescriptionBytes) ||
        !is_text_or_absent(tool["title"], kMostTextBytes) || !tool["inputSchema"])
        return fail("InvalidTool");
    TRY(check_schema(tool["inputSchema"], true));
    if (tool["outputSchema"]) TRY(check_schema(tool["outputSchema"], false));
    if (tool["icons"]) TRY(check_icons(tool["icons"]));
    if (tool["annotations"]) TRY(check_annotations(tool["annotations"]));
    if (tool["_meta"] && !tool["_meta"].is(json::Kind::object)) return fail("InvalidTool");
    ToolEntry entry{.name = std::string(tool["name"].text()), .description = std::string(description.text())};
    entry.title = clean_title(tool["title"].text());
    // The tool's own title goes first. One that is absent or cleaned away to nothing, such as "
    // ", gives way to the title in the annotations.
    if (entry.title.empty()) entry.title = clean_title(tool["annotations"]["title"].text());
    entry.input_schema = TRY(compact(tool["inputSchema"], kMostSchemaBytes));
    entry.output_schema = TRY(compact(tool["outputSchema"], kMostSchemaBytes));
    entry.icons = TRY(compact(tool["icons"], kMostMetadataBytes));
    entry.annotations = TRY(compact(tool["annotations"], kMostMetadataBytes));
    entry.meta = TRY(compact(tool["_meta"], kMostMetadataBytes));
    return entry;
}

}  // namespace zelk::extensions::mcp
