/*
 * Mends the arguments of a tool call that don't fit the tool's schema, in ways that leave little
 * doubt about what was meant. The schema is read into a Schema, and fits() judges the arguments
 * before and after each step. A Repair holds the current document: first an object is taken out of
 * text or a wrapper, then up to two passes rename, convert and drop members. Each step writes new
 * text and parses it again, so values of the old document must not be used after it. Arguments
 * that still don't fit are given up as a whole.
 */
#include "engine/tools/argument_repair.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

using json::Value;
// In bytes: 1 << 20 is 1048576. Longer arguments are left alone before they are parsed.
constexpr size_t kMaxArguments = 1 << 20;
constexpr size_t kMaxDepth = 64;
constexpr size_t kMaxProperties = 32;

// `string` comes first and so is the kind of a property whose type isn't recognized. `path` is a
// string that may not hold an autolink, `string_array` an array whose items are all strings.
enum class Kind { string, integer, number, boolean, object, array, string_array, path };

struct Property {
    // Borrowed from the parsed definition, as `items` is, so that document must outlive the
    // Schema.
    std::string_view name;
    Kind kind{};
    bool required{};
    Value items;  // the schema of an array's objects
};
struct Schema {
    std::vector<Property> properties;
    bool strict{};  // no other members

    explicit Schema(Value schema) : strict(schema["additionalProperties"].boolean() == false) {
        for (json::Member member : schema["properties"].members()) {
            Property property{.name = member.key, .items = {}};
            for (Value name : schema["required"].items()) property.required |= name.text() == member.key;
            std::string_view type = member.value["type"].text();
            Value items = member.value["items"];
            if (type == "integer") property.kind = Kind::integer;
            if (type == "number") property.kind = Kind::number;
            if (type == "boolean") property.kind = Kind::boolean;
            if (type == "object") property.kind = Kind::object;
            // Arrays of strings are kept apart because a bare string can be made into one: "a"
            // becomes ["a"]. For other arrays nobody could tell what the item should be.
            if (type == "array")
                property.kind = items["type"].text() == "string" ? Kind::string_array : Kind::array;
            // The schema knows no paths, so the name decides: "path", "cwd" or anything that ends
            // in "_path".
            if (type == "string" &&
                (member.key == "path" || member.key == "cwd" || member.key.ends_with("_path")))
                property.kind = Kind::path;
            // Only items with declared properties are checked and repaired one by one; without
            // them `items` stays empty and the elements pass as they are.
            if (items["properties"]) property.items = items;
            properties.push_back(property);
        }
    }
    // Points into `properties`, so it holds as long as the list isn't changed; null for an
    // undeclared name.
    const Property* find(std::string_view name) const {
        auto found = std::ranges::find(properties, name, &Property::name);
        return found == properties.end() ? nullptr : &*found;
    }
};

// "[main.c](http://main.c)", as models trained on chats write a file's name.
struct Autolink {
    size_t begin{}, end{};
    std::string_view inner;
};
// Takes a pair of brackets for a link only if the same words follow at once as an address. A
// folder named "[id]" therefore stays what it is.
std::optional<Autolink> find_autolink(std::string_view text) {
    constexpr size_t kLongest = 16 << 10;  // no path is longer
    if (text.size() > kLongest) return std::nullopt;
    for (size_t open = text.find('['); open != text.npos; open = text.find('[', open + 1)) {
        size_t close = text.find(']', open);
        // Without a "]" from here on, no later "[" can have one either.
        if (close == text.npos) return std::nullopt;
        std::string_view inner = text.substr(open + 1, close - open - 1);
        if (inner.empty() || inner.find('[') != inner.npos) continue;
        for (std::string_view scheme : {"http://", "https://"}) {
            std::string link = fmt::format("({}{})", scheme, inner);
            if (text.substr(close + 1).starts_with(link))
                return Autolink{open, close + 1 + link.size(), inner};
        }
    }
    return std::nullopt;
}

// Strict about types: "5" is no integer here. Whatever this refuses goes to repair_member, which
// may convert it.
bool fits(Kind kind, Value value) {
    switch (kind) {
        case Kind::string: return value.is(json::Kind::string);
        case Kind::path: return value.is(json::Kind::string) && !find_autolink(value.text());
        case Kind::integer:
            // Judged by spelling, not by value: 12.0 and 1e3 are refused, and integral_part later
            // makes 12 of the first.
            return value.is(json::Kind::number) && value.raw().find_first_of(".eE") == std::string_view::npos;
        case Kind::number: return value.is(json::Kind::number);
        case Kind::boolean: return value.is(json::Kind::boolean);
        case Kind::object: return value.is(json::Kind::object);
        case Kind::array: return value.is(json::Kind::array);
        case Kind::string_array:
            if (!value.is(json::Kind::array)) return false;
            for (Value item : value.items())
                if (!item.is(json::Kind::string)) return false;
            return true;
    }
    return false;
}

// Models also write null as a word; " None " counts like null.
bool is_null_like(Value value) {
    if (value.is(json::Kind::null)) return true;
    std::string word = lower_ascii(trim(value.text(), " \t\n\v\f\r"));
    return word == "null" || word == "none";
}

// `other_target` counts only if the schema doesn't declare `target`: "limit" means line_count
// where there is one, else head_limit.
struct Alias {
    std::string_view name, target, other_target = {};
};
constexpr Alias kAliases[] = {
    {"file_path", "path"},
    {"filepath", "path"},
    {"filePath", "path"},
    {"filename", "path"},
    {"file_name", "path"},
    {"fileName", "path"},
    {"file", "path"},
    {"target_file", "path"},
    {"targetFile", "path"},
    {"absolute_path", "path"},
    {"relative_path", "path"},
    {"directory", "path"},
    {"dir", "path"},
    {"dir_path", "path"},
    {"directory_path", "path"},
    {"folder", "path"},
    {"search_path", "path"},
    {"contents", "content"},
    {"file_content", "content"},
    {"file_contents", "content"},
    {"file_text", "content"},
    {"fileContent", "content"},
    {"text", "content", "pattern"},
    {"old_str", "old_string"},
    {"old_text", "old_string"},
    {"oldString", "old_string"},
    {"oldText", "old_string"},
    {"original_text", "old_string"},
    {"new_str", "new_string"},
    {"new_text", "new_string"},
    {"newString", "new_string"},
    {"newText", "new_string"},
    {"replacement", "new_string"},
    {"replacement_text", "new_string"},
    {"replaceAll", "replace_all"},
    {"offset", "start_line"},
    {"line_start", "start_line"},
    {"startLine", "start_line"},
    {"start", "start_line"},
    {"limit", "line_count", "head_limit"},
    {"lineCount", "line_count"},
    {"num_lines", "line_count"},
    {"max_lines", "line_count"},
    {"max_results", "head_limit"},
    {"max_count", "head_limit"},
    {"query", "pattern"},
    {"search", "pattern"},
    {"search_pattern", "pattern"},
    {"search_term", "pattern", "query"},
    {"glob_pattern", "pattern"},
    {"glob", "include", "pattern"},
    {"file_pattern", "include", "pattern"},
    {"include_pattern", "include"},
    {"ignore_case", "case_insensitive"},
    {"ignoreCase", "case_insensitive"},
    {"caseInsensitive", "case_insensitive"},
    {"-i", "case_insensitive"},
    {"context", "context_lines"},
    {"-C", "context_lines"},
    {"q", "query"},
    {"search_query", "query"},
    {"uri", "url"},
    {"link", "url"},
    {"href", "url"},
    {"cmd", "command"},
};

// Another name under which the arguments hold a declared one that they lack; empty: none, or several, and
// nobody knows which was meant. `value_of` finds an argument by its name.
std::string_view alias_of(const Schema& schema, const Property& property, const auto& value_of) {
    // A null counts as missing, so {"path": null, "file": "a.c"} still lets "file" stand for
    // "path".
    const auto has = [&](std::string_view name) {
        const Value value = value_of(name);
        return value && !is_null_like(value);
    };
    if (has(property.name)) return {};
    std::string_view alias;
    for (const Alias& row : kAliases) {
        if (row.target != property.name && row.other_target != property.name) continue;
        const bool meant = row.target == property.name || !schema.find(row.target);
        // A name that the schema declares itself is never taken for another.
        if (!meant || schema.find(row.name) || !has(row.name)) continue;
        // A second candidate, such as "file" beside "filename", makes it a guess, even if both
        // hold the same.
        if (!alias.empty()) return {};
        alias = row.name;
    }
    return alias;
}

// The measure for the whole repair. Undeclared members are a fault only in a strict schema, and
// the objects in arrays are checked by their own schema in the same way.
bool fits(const Schema& schema, Value object) {
    for (json::Member member : object.members()) {
        const Property* property = schema.find(member.key);
        if (!property && schema.strict) return false;
        if (!property) continue;
        if (!fits(property->kind, member.value)) return false;
        if (!property->items) continue;
        Schema inner(property->items);
        for (Value item : member.value.items())
            if (!item.is(json::Kind::object) || !fits(inner, item)) return false;
    }
    // An alias still in use counts as not fitting even for an optional member. A schema that isn't
    // strict would otherwise let {"file": "a.c"} through, and the tool would never find its
    // "path".
    return std::ranges::all_of(schema.properties, [&](const Property& p) {
        return (!p.required || object[p.name]) &&
               alias_of(schema, p, [&](std::string_view name) { return object[name]; }).empty();
    });
}

// Names under which a model may put all arguments one level too deep.
constexpr std::string_view kWrappers[] = {"arguments", "args", "input", "parameters", "params", "tool_input"};
// Remarks to the reader rather than arguments. They are dropped only where a strict schema doesn't
// declare them and they hold text.
constexpr std::string_view kCommentary[] = {"description", "explanation", "reason",   "rationale",
                                            "purpose",     "thought",     "thoughts", "summary",
                                            "prompt",      "comment",     "intent"};

// The value, or the object that its text holds.
std::optional<std::string> object_in(Value value) {
    if (value.is(json::Kind::object)) return std::string(value.raw());
    if (!value.is(json::Kind::string)) return std::nullopt;
    auto inner = json::Document::parse(std::string(value.text()), {.max_depth = kMaxDepth});
    if (!inner || !inner->root().is(json::Kind::object)) return std::nullopt;
    return std::string(inner->text());
}

// The JSON text of a value of this kind that the words stand for. They are parsed and taken only
// if the result fits: "5" gives 5 for an integer. For an array of strings, words that are no such
// array become its single item, so "12" gives ["12"].
std::optional<std::string> from_text(Kind kind, std::string_view text) {
    if (kind == Kind::boolean) {
        // Just these two spellings, blanks around them aside; "True" or "yes" is not converted.
        std::string_view word = trim(text, " \t\n\v\f\r");
        return word == "true" || word == "false" ? std::optional(std::string(word)) : std::nullopt;
    }
    auto inner = json::Document::parse(std::string(text), {.max_depth = kMaxDepth});
    if (inner && fits(kind, inner->root())) return std::string(inner->root().raw());
    if (kind == Kind::string_array) return "[" + json::quoted(text) + "]";
    return std::nullopt;
}

// "12.0" is 12.
std::optional<std::string> integral_part(std::string_view number) {
    size_t point = number.find('.');
    // Anything but zeros behind the point refuses: 12.5 would lose its half, and in 1.0e3 the "e"
    // stops it. A number without a point gives nothing too, as there is nothing to cut.
    if (point == number.npos || number.find_first_not_of('0', point + 1) != number.npos) return std::nullopt;
    return std::string(number.substr(0, point));
}

// The arguments on their way to fitting, with a record of what was done to them. Each change goes
// through read(), which replaces the document, so root() must be asked for again afterwards.
class Repair {
public:
    explicit Repair(json::Document document) : document_(std::move(document)) {}

    const std::string& made() const { return made_; }
    Value root() const { return document_.root(); }

    void replace_all(std::string_view object, std::string_view repair) {
        // An empty field, since this repair concerns the whole: the record reads
        // ":wrapped_arguments".
        note("", repair);
        read(std::string(object));
    }
    // The new text is finished before read() replaces the document that its values come from.
    void repair_all(const Schema& schema) { read(repaired(schema, root())); }

private:
    // A member on its way into the new text; an empty text is that of its value.
    struct Part {
        std::string name;
        Value value;
        std::string text = {};
    };
    using Parts = std::vector<Part>;

    // A text that doesn't parse or is nested too deeply leaves the old document in place; the next
    // fits() decides what that is worth.
    void read(std::string text) {
        if (auto document = json::Document::parse(std::move(text), {.max_depth = kMaxDepth}))
            document_ = *std::move(document);
    }
    void note(std::string_view field, std::string_view repair) {
        constexpr size_t kEnough = 1000;
        // Nothing more is recorded once 1000 bytes are reached, though the repairs go on. The
        // entry that crosses the limit is kept whole.
        if (made_.size() < kEnough) made_ += fmt::format("{}{}:{}", made_.empty() ? "" : ",", field, repair);
    }

    // One pass over the object's members. Its text is written anew: a model may send thousands of them.
    std::string repaired(const Schema& schema, Value object) {
        Parts parts;
        for (json::Member member : object.members()) parts.push_back({std::string(member.key), member.value});
        for (const Property& property : schema.properties) take_alias(schema, property, parts);
        std::string text;
        json::Writer out(text);
        out.begin_object();
        for (Part& part : parts) {
            const Property* property = schema.find(part.name);
            if (!repair_member(property, schema.strict, part)) continue;
            out.key(part.name);
            const bool has_items = property && property->items;
            // No text means that repair_member left the value alone; its items may still need
            // repair.
            if (part.text.empty())
                out.raw(has_items ? repaired_items(*property, part.value) : std::string(part.value.raw()));
            else if (auto list = json::Document::parse(part.text); list && has_items)
                out.raw(repaired_items(*property, list->root()));
            else
                out.raw(part.text);
        }
        out.end_object();
        return text;
    }
    std::string repaired_items(const Property& property, Value list) {
        // What couldn't be made an array is copied as it is and fails the check after the pass.
        if (!list.is(json::Kind::array)) return std::string(list.raw());
        const Schema inner(property.items);
        std::string text;
        json::Writer out(text);
        out.begin_array();
        // Items that aren't objects are kept, not dropped, so fits() refuses the list instead of
        // the tool getting a shorter one.
        for (Value item : list.items())
            out.raw(item.is(json::Kind::object) ? repaired(inner, item) : std::string(item.raw()));
        out.end_array();
        return text;
    }

    static Value find(const Parts& parts, std::string_view name) {
        auto found = std::ranges::find(parts, name, &Part::name);
        return found == parts.end() ? Value() : found->value;
    }
    void take_alias(const Schema& schema, const Property& property, Parts& parts) {
        const std::string_view alias =
            alias_of(schema, property, [&](std::string_view name) { return find(parts, name); });
        if (alias.empty()) return;
        // Fetched before the erasing below, which removes the part that holds it. `alias` itself
        // points into kAliases and isn't affected.
        const Value meant = find(parts, alias);
        // The declared name goes too: it may be there with a null, and the new text would then
        // hold the key twice.
        std::erase_if(parts,
                      [&](const Part& part) { return part.name == alias || part.name == property.name; });
        parts.push_back({std::string(property.name), meant});
        note(alias, "field_alias");
    }

    // False: it goes.
    bool repair_member(const Property* property, bool strict, Part& part) {
        const Value value = part.value;
        // What fits stays untouched, and so does an undeclared member if the schema isn't strict.
        // This comes before the test for null: the word "none" is kept for a string, but dropped
        // for an optional integer.
        if (property ? fits(property->kind, value) : !strict) return true;
        // A required member stays even when null, so that the check fails rather than the member
        // vanishing.
        if ((!property || !property->required) && is_null_like(value)) {
            note(part.name, "null_for_optional");
            return false;
        }
        if (!property) {
            // Other undeclared members stay and make the strict check fail, for dropping them
            // could lose something that was meant.
            if (!value.is(json::Kind::string) || !contains(kCommentary, part.name)) return true;
            note(part.name, "commentary_field");
            return false;
        }
        auto set = [&](std::string text, std::string_view repair) {
            part.text = std::move(text);
            note(part.name, repair);
        };
        bool list = property->kind == Kind::array || property->kind == Kind::string_array;
        if (property->kind == Kind::path && value.is(json::Kind::string)) {
            std::string path(value.text());
            while (auto link = find_autolink(path))
                path.replace(link->begin, link->end - link->begin, std::string(link->inner));
            set(json::quoted(path), "markdown_autolink_path");
        } else if (value.is(json::Kind::string)) {
            std::string text(value.text());
            // "12.0" becomes "12" before it is parsed; as 12.0 it would not fit an integer.
            if (property->kind == Kind::integer) text = integral_part(trim(text)).value_or(text);
            if (auto meant = from_text(property->kind, text)) {
                // Only for the record: tells a string that was put into brackets from one that
                // already held an array.
                const bool bare =
                    property->kind == Kind::string_array && *meant == "[" + json::quoted(text) + "]";
                set(*std::move(meant), bare ? "bare_string_for_array" : "text_as_type");
            }
        } else if (property->kind == Kind::integer && value.is(json::Kind::number)) {
            // 12.0 becomes 12, while 12.5 is left as it is and fails the check.
            if (auto whole = integral_part(value.raw()))
                set(*std::move(whole), "integral_number_for_integer");
        } else if (list && value.is(json::Kind::object) && value.size() == 0) {
            set("[]", "empty_object_for_array");
        }
        // Also reached when nothing helped; the value then goes on unchanged, and fits() refuses
        // it after the pass.
        return true;
    }

    json::Document document_;
    std::string made_;  // for the trace: FIELD:REPAIR, with commas between
};

// {"request": {"action": …}} for a tool that takes the inner object.
bool is_request(const Value schema, json::Member member) {
    // "request" is no sure sign of a wrapper, so its action must also be one that the schema
    // lists. A tool that lists no actions never matches.
    if (member.key != "request") return false;
    std::string_view action = member.value["action"].text();
    for (Value known : schema["properties"]["action"]["enum"].items())
        if (known.text() == action) return true;
    return false;
}

// From the least change to the greatest, with a check after each step, so that arguments which fit
// early aren't touched further. False means that they don't fit even after the last pass; the
// document may have been changed by then.
bool repair(Repair& repair, const Schema& schema, Value schema_json) {
    if (!repair.root().is(json::Kind::object)) {
        auto object = object_in(repair.root());
        if (!object) return false;
        repair.replace_all(*object, "object_as_text");
    }
    if (fits(schema, repair.root())) return true;
    if (repair.root().size() == 1) {
        json::Member only = *repair.root().members().begin();
        bool wrapper = contains(kWrappers, only.key) || is_request(schema_json, only);
        // {"args": {"path": "a"}} becomes {"path": "a"}, also if the inner object came as text. A
        // tool that declares "args" itself keeps it. `object` is a copy, so it outlasts the
        // document that is replaced next.
        if (auto object = object_in(only.value); wrapper && object && !schema.find(only.key)) {
            repair.replace_all(*object, "wrapped_arguments");
            if (fits(schema, repair.root())) return true;
        }
    }
    for (int pass = 0; pass < 2; ++pass) {
        repair.repair_all(schema);
        if (fits(schema, repair.root())) return true;
    }
    return false;
}

}  // namespace

// Gives new text only if the arguments needed repair and fit afterwards. Nothing is returned both
// for arguments that were right and for those that can't be repaired, so the result doesn't tell
// these apart.
std::optional<std::string> repair_arguments(const Tool& tool, const std::string& arguments_json,
                                            std::string_view model) {
    // The schemas of others say too little about what their tools accept.
    if (tool.group == Tool::Group::host || tool.definition.name.starts_with("mcp_")) return std::nullopt;
    if (arguments_json.size() > kMaxArguments) return std::nullopt;
    // Must live to the end of the function: the schema and its nested items point into it.
    auto definition = json::Document::parse(tool.definition.parameters);
    if (!definition) return std::nullopt;
    Schema schema(definition->root());
    // Without declared properties there is nothing to measure the arguments by.
    if (schema.properties.empty() || schema.properties.size() > kMaxProperties) return std::nullopt;
    auto arguments = json::Document::parse(arguments_json, {.max_depth = kMaxDepth});
    // Text that isn't JSON at all is not repaired. Arguments that fit leave here too, without a
    // trace.
    if (!arguments || fits(schema, arguments->root())) return std::nullopt;

    Repair work(*std::move(arguments));
    if (!repair(work, schema, definition->root())) {
        trace("tool", "tool_input_invalid model={} tool={}", model, tool.definition.name);
        return std::nullopt;
    }
    trace("tool", "tool_input_repaired model={} tool={} repairs={}", model, tool.definition.name,
          work.made());
    return json::compact(work.root());
}

}  // namespace zelk::tools
