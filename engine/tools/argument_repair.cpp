#include "engine/tools/argument_repair.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

using json::Value;
constexpr size_t kMaxArguments = 1 << 20;
constexpr size_t kMaxDepth = 64;
constexpr size_t kMaxProperties = 32;

enum class Kind { string, integer, number, boolean, object, array, string_array, path };

struct Property {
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
            if (type == "array")
                property.kind = items["type"].text() == "string" ? Kind::string_array : Kind::array;
            if (type == "string" &&
                (member.key == "path" || member.key == "cwd" || member.key.ends_with("_path")))
                property.kind = Kind::path;
            if (items["properties"]) property.items = items;
            properties.push_back(property);
        }
    }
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
std::optional<Autolink> find_autolink(std::string_view text, size_t from = 0) {
    for (size_t open = text.find('[', from); open != text.npos; open = text.find('[', open + 1)) {
        size_t close = text.find(']', open);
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

bool fits(Kind kind, Value value) {
    switch (kind) {
        case Kind::string: return value.is(json::Kind::string);
        case Kind::path: return value.is(json::Kind::string) && !find_autolink(value.text());
        case Kind::integer:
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
    return std::ranges::all_of(schema.properties,
                               [&](const Property& p) { return !p.required || object[p.name]; });
}

bool is_null_like(Value value) {
    if (value.is(json::Kind::null)) return true;
    std::string word = lower_ascii(trim(value.text(), " \t\n\v\f\r"));
    return word == "null" || word == "none";
}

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

constexpr std::string_view kWrappers[] = {"arguments", "args", "input", "parameters", "params", "tool_input"};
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

std::optional<std::string> from_text(Kind kind, std::string_view text) {
    if (kind == Kind::boolean) {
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
    if (point == number.npos || number.find_first_not_of('0', point + 1) != number.npos) return std::nullopt;
    return std::string(number.substr(0, point));
}

class Repair {
public:
    explicit Repair(json::Editor editor) : editor_(std::move(editor)) {}

    const std::string& made() const { return made_; }
    Value root() const { return editor_.root(); }

    void replace_all(std::string_view object, std::string_view repair) {
        editor_ = *json::Editor::open(std::string(object));
        note("", repair);
    }

    // One pass over the members of the object at that place.
    void repair_object(const Schema& schema, const std::vector<json::Step>& place) {
        for (const Property& property : schema.properties) take_alias(schema, property, place);
        std::vector<std::string> names;
        for (json::Member member : at(place).members()) names.emplace_back(member.key);
        for (const std::string& name : names) repair_member(schema.find(name), schema.strict, name, place);
        for (const Property& property : schema.properties) {
            if (!property.items) continue;
            Schema inner(property.items);
            auto list = below(place, property.name);
            size_t count = at(list).is(json::Kind::array) ? at(list).size() : 0;
            for (size_t i = 0; i < count; ++i)
                if (auto item = below(list, i); at(item).is(json::Kind::object)) repair_object(inner, item);
        }
    }

private:
    static std::vector<json::Step> below(std::vector<json::Step> place, json::Step step) {
        place.push_back(step);
        return place;
    }
    Value at(const std::vector<json::Step>& place) const {
        Value value = editor_.root();
        for (const json::Step& step : place)
            value = step.index == SIZE_MAX ? value[step.key] : value[step.index];
        return value;
    }
    void note(std::string_view field, std::string_view repair) {
        made_ += fmt::format("{}{}:{}", made_.empty() ? "" : ",", field, repair);
    }
    void set(const std::vector<json::Step>& place, std::string_view name, const std::string& value,
             std::string_view repair) {
        if (editor_.set(below(place, name), value)) note(name, repair);
    }

    void take_alias(const Schema& schema, const Property& property, const std::vector<json::Step>& place) {
        Value object = at(place);
        if (object[property.name] && !is_null_like(object[property.name])) return;
        std::string_view alias;
        for (const Alias& row : kAliases) {
            Value value = object[row.name];
            if (!value || is_null_like(value) || schema.find(row.name)) continue;
            std::string_view target = schema.find(row.target) ? row.target : row.other_target;
            if (target != property.name) continue;
            if (!alias.empty()) return;  // which one was meant?
            alias = row.name;
        }
        if (alias.empty()) return;
        std::string value(object[alias].raw());
        editor_.remove(below(place, alias));
        editor_.remove(below(place, property.name));
        if (editor_.set(below(place, property.name), value)) note(alias, "field_alias");
    }

    void repair_member(const Property* property, bool strict, std::string_view name,
                       const std::vector<json::Step>& place) {
        Value value = at(place)[name];
        if (property ? fits(property->kind, value) : !strict) return;
        if ((!property || !property->required) && is_null_like(value)) {
            if (editor_.remove(below(place, name))) note(name, "null_for_optional");
            return;
        }
        if (!property) {
            if (value.is(json::Kind::string) && contains(kCommentary, name) &&
                editor_.remove(below(place, name)))
                note(name, "commentary_field");
            return;
        }
        bool list = property->kind == Kind::array || property->kind == Kind::string_array;
        if (property->kind == Kind::path && value.is(json::Kind::string)) {
            std::string path(value.text());
            while (auto link = find_autolink(path))
                path.replace(link->begin, link->end - link->begin, std::string(link->inner));
            set(place, name, json::quoted(path), "markdown_autolink_path");
        } else if (value.is(json::Kind::string)) {
            std::string text(value.text());
            if (property->kind == Kind::integer) text = integral_part(trim(text)).value_or(text);
            if (auto meant = from_text(property->kind, text))
                set(place, name, *meant,
                    property->kind == Kind::string_array && *meant == "[" + json::quoted(text) + "]"
                        ? "bare_string_for_array"
                        : "text_as_type");
        } else if (property->kind == Kind::integer && value.is(json::Kind::number)) {
            if (auto whole = integral_part(value.raw()))
                set(place, name, *whole, "integral_number_for_integer");
        } else if (list && value.is(json::Kind::object) && value.size() == 0) {
            set(place, name, "[]", "empty_object_for_array");
        }
    }

    json::Editor editor_;
    std::string made_;  // for the trace: FIELD:REPAIR, with commas between
};

// {"request": {"action": …}} for a tool that takes the inner object.
bool is_request(const Value schema, json::Member member) {
    if (member.key != "request") return false;
    std::string_view action = member.value["action"].text();
    for (Value known : schema["properties"]["action"]["enum"].items())
        if (known.text() == action) return true;
    return false;
}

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
        if (auto object = object_in(only.value); wrapper && object && !schema.find(only.key)) {
            repair.replace_all(*object, "wrapped_arguments");
            if (fits(schema, repair.root())) return true;
        }
    }
    for (int pass = 0; pass < 2; ++pass) {
        repair.repair_object(schema, {});
        if (fits(schema, repair.root())) return true;
    }
    return false;
}

}  // namespace

std::optional<std::string> repair_arguments(const Tool& tool, const std::string& arguments_json,
                                            std::string_view model) {
    // The schemas of others say too little about what their tools accept.
    if (tool.group == Tool::Group::host || tool.definition.name.starts_with("mcp_")) return std::nullopt;
    if (arguments_json.size() > kMaxArguments) return std::nullopt;
    auto definition = json::Document::parse(tool.definition.parameters);
    if (!definition) return std::nullopt;
    Schema schema(definition->root());
    if (schema.properties.empty() || schema.properties.size() > kMaxProperties) return std::nullopt;
    auto editor = json::Editor::open(arguments_json, {.max_depth = kMaxDepth});
    if (!editor || fits(schema, editor->root())) return std::nullopt;

    Repair work(*std::move(editor));
    if (!repair(work, schema, definition->root())) {
        trace("tool", "tool_input_invalid model={} tool={}", model, tool.definition.name);
        return std::nullopt;
    }
    trace("tool", "tool_input_repaired model={} tool={} repairs={}", model, tool.definition.name,
          work.made());
    return json::compact(work.root());
}

}  // namespace zelk::tools
