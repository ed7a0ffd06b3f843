/*
 * Turns parsed JSON values back into text and compares them. The compact form and the removal of
 * repeated members share one recursive walk that feeds a Writer; the indented form has a walk of
 * its own and falls back on the compact one where there is nothing to indent. Comparison works on
 * parsed values, and two texts are parsed only when their bytes differ. These walks recurse once
 * for each level of nesting.
 */
#include "base/json/values.h"

#include <unordered_set>

#include "base/json/writer.h"

namespace zelk::json {

namespace {

void write(Writer& writer, Value value, bool once = false) {
    switch (value.kind()) {
        case Kind::string: writer.value(value.text()); return;
        case Kind::array:
            writer.begin_array();
            for (Value item : value.items()) write(writer, item, once);
            writer.end_array();
            return;
        case Kind::object: {
            // One set for each object, so the same name in a nested object is no repeat.
            std::unordered_set<std::string_view> known;
            writer.begin_object();
            for (Member member : value.members()) {
                // The first member wins: {"a":1,"a":2} becomes {"a":1}. The skipped value isn't
                // walked at all.
                if (once && !known.insert(member.key).second) continue;
                writer.key(member.key);
                write(writer, member.value, once);
            }
            writer.end_object();
            return;
        }
        case Kind::absent: writer.null(); return;
        // What is left goes out in its own spelling, so a number isn't rounded or reformatted.
        default: writer.raw(value.raw());
    }
}

void write_lines(std::string& out, Value value, size_t indent) {
    bool object = value.is(Kind::object);
    // An empty array or object ends here too and stays on one line, without a line feed between
    // its brackets.
    if (value.size() == 0) {
        out += compact(value);
        return;
    }
    // Holds the opening bracket for the first line and a comma for each later one. As the value
    // isn't empty, the bracket is sure to be written.
    char before = object ? '{' : '[';
    auto begin_line = [&] {
        out += before;
        out.append(1, '\n').append(indent + 2, ' ');
        before = ',';
    };
    for (Member member : value.members()) {
        begin_line();
        out.append(quoted(member.key)).append(": ");
        write_lines(out, member.value, indent + 2);
    }
    for (Value item : value.items()) {
        begin_line();
        write_lines(out, item, indent + 2);
    }
    out.append(1, '\n').append(indent, ' ') += object ? '}' : ']';
}

bool same_number(Value a, Value b) {
    if (a.raw() == b.raw()) return true;
    // Integers are compared as such, because a double can't tell 9007199254740993 from
    // 9007199254740992.
    if (a.integer() || b.integer()) return a.integer() == b.integer();
    return a.number() && a.number() == b.number();
}

}  // namespace

std::string compact(Value value) {
    std::string out;
    Writer writer(out);
    write(writer, value);
    return out;
}

std::optional<std::string> without_repeats(const std::string& text) {
    constexpr size_t kDeepest = 1024;
    // This parse only finds out whether a name is repeated; any error but DuplicateMember means
    // there is nothing to repair. The second parse lets repeats through, under the same depth
    // limit, which also bounds the recursion of write().
    const auto strict = Document::parse(text, {.max_depth = kDeepest, .refuse_duplicates = true});
    if (strict || strict.error() != "DuplicateMember") return std::nullopt;
    const auto document = Document::parse(text, {.max_depth = kDeepest});
    if (!document) return std::nullopt;
    std::string out;
    Writer writer(out);
    write(writer, document->root(), true);
    return out;
}

std::string pretty(Value value) {
    std::string out;
    write_lines(out, value, 0);
    return out;
}

bool same_value(Value a, Value b) {
    if (a.kind() != b.kind()) return false;
    switch (a.kind()) {
        case Kind::boolean: return a.boolean() == b.boolean();
        case Kind::number: return same_number(a, b);
        case Kind::string: return a.text() == b.text();
        case Kind::array: {
            if (a.size() != b.size()) return false;
            // The sizes are equal by now, so this iterator has an item for each one of a.
            auto other = b.items().begin();
            for (Value item : a.items()) {
                if (!same_value(item, *other)) return false;
                ++other;
            }
            return true;
        }
        case Kind::object:
            if (a.size() != b.size()) return false;
            for (Member member : a.members()) {
                Value other = b[member.key];
                if (!other || !same_value(member.value, other)) return false;
            }
            return true;
        default: return true;
    }
}

bool same_json(std::string_view a, std::string_view b) {
    if (a == b) return true;
    auto left = Document::parse(std::string(a)), right = Document::parse(std::string(b));
    return left && right && same_value(left->root(), right->root());
}

// Counts brackets in one pass, without recursion. With levels = 1, "[[1]]" gives true at its
// second bracket, where depth becomes 2. The kinds of brackets aren't matched.
bool deeper_than(std::string_view text, size_t levels) {
    size_t depth = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        switch (text[at]) {
            case '[':
            case '{':
                if (++depth > levels) return true;
                break;
            case ']':
            case '}':
                // A closing bracket too many must not take the unsigned count below zero.
                if (depth) --depth;
                break;
            case '"':  // to the closing quote
                // A backslash takes the next byte along, so an escaped quote doesn't end the
                // string. After an unclosed string `at` can lie beyond the size, which is why the
                // loops test with < and not !=.
                for (++at; at < text.size() && text[at] != '"'; ++at)
                    if (text[at] == '\\') ++at;
                break;
        }
    }
    return false;
}

}  // namespace zelk::json
