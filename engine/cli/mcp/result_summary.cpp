/*
 * Describes in one line what a call wrote: the bytes of any body, the lines of a text, the shape
 * of JSON. The shape comes from one recursive walk that lets the first element of a list stand for
 * the rest, but looks through all elements for texts that a field repeats. The walk stops soon
 * after its size limit, and result_summary cuts off what ran over.
 */
#include "engine/cli/mcp/result_summary.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::cli::mcp {
namespace {

constexpr size_t kMostShapeBytes = 1500, kMostValueBytes = 32, kMostValues = 8;
constexpr int kDeepest = 7;

std::string name_of(std::string_view name) {
    const bool plain = std::ranges::none_of(name, [](char c) {
        // As plain char, the bytes of non-ASCII letters can be negative and would pass for control
        // characters.
        return static_cast<unsigned char>(c) < 0x20 || std::string_view("\x7f\"\\,:{}[]|").contains(c);
    });
    return plain ? std::string(name) : json::quoted(name);
}

// The texts that a field has in the elements of a list, if some come again and all are short.
std::string repeated_values(json::Value list, std::string_view name) {
    // "open", "closed", "open" are 2 values in 3 elements, so both are shown; names that all
    // differ are not. One text over 32 bytes, or a value that isn't text, drops the values of the
    // whole field.
    std::vector<std::string_view> values;
    size_t count = 0;
    for (json::Value element : list.items()) {
        const json::Value value = element[name];
        if (!value || value.is(json::Kind::null)) continue;
        if (!value.string() || value.text().size() > kMostValueBytes) return {};
        ++count;
        if (std::ranges::find(values, value.text()) == values.end()) values.push_back(value.text());
        if (values.size() > kMostValues) return {};
    }
    std::string text;
    for (std::string_view value : values) text += (text.empty() ? "" : "|") + json::quoted(value);
    return values.size() < count ? text : std::string();
}

void add_shape(std::string& out, json::Value value, int depth, json::Value list) {
    if (out.size() > kMostShapeBytes) return;
    if (depth > kDeepest) {
        out += "…";
    } else if (value.is(json::Kind::array)) {
        if (value.size() == 0) {
            out += "[]";
            return;
        }
        out += fmt::format("[{} × ", value.size());
        add_shape(out, value[size_t{0}], depth + 1, value);
        out += ']';
    } else if (value.is(json::Kind::object)) {
        out += '{';
        bool first = true;
        for (const json::Member& member : value.members()) {
            if (!std::exchange(first, false)) out += ", ";
            out += name_of(member.key);
            // Below depth 1 a field without repeated texts gets only its name: in
            // {"items":[{"id":1}]} the list has depth 1 and its element 2, so id stays bare.
            if (const std::string values = repeated_values(list, member.key); !values.empty()) {
                out += ": " + values;
            } else if (depth <= 1) {
                out += ": ";
                add_shape(out, member.value, depth + 1, {});
            }
            if (out.size() > kMostShapeBytes) return;
        }
        out += '}';
    } else {
        out += value.string()               ? "string"
               : value.is(json::Kind::null) ? "null"
               : value.boolean()            ? "boolean"
                                            : "number";
    }
}

}  // namespace

std::string result_summary(std::string_view body) {
    if (body.empty()) return "wrote 0 bytes";
    auto document = json::Document::parse(std::string(body), {.max_depth = 128});
    if (!document && document.error() == "TooDeep")
        return fmt::format("wrote {} bytes, nested more than 128 levels deep", body.size());
    if (!document) {
        // A last line without a newline counts too: "a\nb" has 1 newline and 2 lines.
        const auto lines = std::ranges::count(body, '\n') + (body.ends_with('\n') ? 0 : 1);
        return fmt::format("wrote {} bytes of text in {} lines", body.size(), lines);
    }
    std::string shape;
    add_shape(shape, document->root(), 0, {});
    return fmt::format("wrote {} bytes of JSON: {}", body.size(), cut_end(shape, kMostShapeBytes, "…"));
}

}  // namespace zelk::cli::mcp
