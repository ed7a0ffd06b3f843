/*
 * Turns the JSON text of a call's arguments into a short sketch that shows its form but none of
 * its content; text that is empty or can't be read as JSON gets a marker of its own.
 */
#include "engine/agent/calls/argument_shape.h"

#include <fmt/format.h>

#include "base/json/json.h"

namespace zelk::agent {
namespace {

// The root has depth 0, so it and the objects directly in it list their members; an object further
// down shows just its count.
constexpr int kDeepestListed = 1, kMostListed = 6;

void append_shape(std::string& out, json::Value value, int depth) {
    using json::Kind;
    switch (value.kind()) {
        case Kind::absent:
        case Kind::null: out += "<null>"; return;
        case Kind::boolean: out += "<bool>"; return;
        case Kind::number: out += "<number>"; return;
        case Kind::string: out += fmt::format("<string_bytes={}>", value.text().size()); return;
        case Kind::array: out += fmt::format("<array_len={}>", value.size()); return;
        case Kind::object: break;
    }
    out += fmt::format("<object_fields={}", value.size());
    if (depth <= kDeepestListed && value.size() > 0) {
        out += " values=[";
        int listed = 0;
        for (const json::Member& member : value.members()) {
            if (listed > 0) out += ',';
            // Of 8 members six are written; the seventh adds a comma and the dots, then ends the
            // list.
            if (listed++ == kMostListed) {
                out += "...";
                break;
            }
            append_shape(out, member.value, depth + 1);
        }
        out += ']';
    }
    out += '>';
}

}  // namespace

std::string argument_shape(const std::string& arguments_json) {
    if (arguments_json.empty()) return "<empty>";
    json::Document document;
    if (!document.read(arguments_json)) return fmt::format("<invalid-json bytes={}>", arguments_json.size());
    std::string shape;
    append_shape(shape, document.root(), 0);
    return shape;
}

}  // namespace zelk::agent
