/*
 * Turns a written path into steps and back, shows a JSON value indented, and blanks out what plain
 * JSON does not allow. show_json() keeps its open arrays and objects in a vector instead of
 * calling itself, so depth cannot exhaust the call stack. Its text goes to a StartWriter, which
 * stores the start and counts the rest. Once that is full, shown_size() works out the total from
 * the raw text, so the two must agree on every byte of layout.
 */
#include "engine/tools/files/json_path.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/json/plain_part.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::tools {
namespace {

// "+1_000" and "-0" are numbers too.
std::optional<uint64_t> read_index(std::string_view text) {
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    // Underscores may stand between digits but not at either end; a sign alone is no number.
    if (text.empty() || text.front() == '_' || text.back() == '_') return std::nullopt;
    uint64_t number = 0;
    for (char c : text) {
        if (c == '_') continue;
        // A number beyond 64 bits is refused rather than wrapped. Outside brackets read_step()
        // then takes it as a key.
        if (!is_digit(c) || __builtin_mul_overflow(number, 10u, &number) ||
            __builtin_add_overflow(number, static_cast<uint64_t>(c - '0'), &number))
            return std::nullopt;
    }
    if (negative && number) return std::nullopt;
    return number;
}

// "key"] with its quotes; takes it off the text.
std::optional<std::string> read_quoted_key(std::string_view& text) {
    std::string key;
    for (size_t at = 1; at < text.size(); ++at) {
        if (text[at] == text[0]) {
            // The key ends at the same kind of quote that opened it, and the bracket must follow
            // at once: ['a'b] is refused.
            if (!text.substr(at + 1).starts_with(']')) return std::nullopt;
            text.remove_prefix(at + 2);
            return key;
        }
        // A backslash takes the next character as it is: \" gives a quote, and \n gives the letter
        // n.
        if (text[at] == '\\' && ++at == text.size()) break;
        key += text[at];
    }
    return std::nullopt;
}

std::optional<JsonStep> read_step(std::string_view& text) {
    if (!text.starts_with('[')) {
        // The caller makes sure that no dot or bracket comes first, so the name has at least one
        // character and each step shortens the text.
        const std::string_view name = text.substr(0, text.find_first_of(".["));
        text.remove_prefix(name.size());
        // Bare digits become an index, so a.1 equals a[1], while ["1"] stays a key.
        if (auto index = read_index(name)) return *index;
        return std::string(name);
    }
    text.remove_prefix(1);
    if (text.starts_with('"') || text.starts_with('\'')) return read_quoted_key(text);
    const size_t end = text.find(']');
    if (end == text.npos) return std::nullopt;
    const auto index = read_index(trim(text.substr(0, end), " "));
    text.remove_prefix(end + 1);
    return index;
}

// Keeps the start of what is written, and counts the rest.
class StartWriter {
public:
    explicit StartWriter(size_t most) : most_(most) {}

    void add(std::string_view text) {
        size_ += text.size();
        // One byte more than the limit is kept. That tells a text that just fits from one that was
        // cut.
        if (text_.size() <= most_) text_.append(text.substr(0, most_ + 1 - text_.size()));
    }
    void begin_line(size_t depth) {
        add("\n");
        // The blanks are counted by arithmetic, and no more of them are made than fit, so a very
        // deep line costs no memory.
        const uint64_t blanks = 2 * static_cast<uint64_t>(depth);
        size_ += blanks;
        if (text_.size() <= most_) text_.append(std::min<uint64_t>(blanks, most_ + 1 - text_.size()), ' ');
    }
    void add_string(std::string_view text) {
        bool wide = false;
        const char* end = text.data() + text.size();
        // Text that is plain to its end needs no escapes and goes in without the copy that
        // quoted() makes.
        if (json::plain_part(text.data(), end, wide) != end) return add(json::quoted(text));
        add("\"");
        add(text);
        add("\"");
    }

    bool is_full() const { return text_.size() > most_; }
    void set_size(uint64_t size) { size_ = size; }

    JsonStart take() && {
        // Cuts the extra byte, and with it a character that the limit would split, so the text may
        // end up a little shorter than the limit.
        text_.resize(utf8_prefix(text_, most_).size());
        return {std::move(text_), size_};
    }

private:
    size_t most_;
    std::string text_;
    uint64_t size_ = 0;
};

// The string that starts there, with its quotes, as it is written in a document.
std::string_view string_at(std::string_view json, size_t start) {
    const char *at = json.data() + start + 1, *end = json.data() + json.size();
    bool wide = false;
    while ((at = json::plain_part(at, end, wide)) != end && *at != '"') at += 2;  // an escape
    return json.substr(start, static_cast<size_t>(at - json.data()) + 1 - start);
}

// How long a valid text is once it is written for people: as show_json() does it, where no name is doubled.
uint64_t shown_size(std::string_view json) {
    // For [1,2] the bracket adds 4 (itself, a line feed, two blanks), the 1 adds 1, the comma 4,
    // the 2 adds 1 and the closing bracket 2: 12 bytes, as show_json() writes it.
    uint64_t size = 0, indent = 0;
    for (size_t at = 0; at < json.size(); ++at) {
        switch (json[at]) {
            case ' ':
            case '\n':
            case '\r':
            case '\t': break;
            case '"': {
                const std::string_view text = string_at(json, at);
                at += text.size() - 1;
                size += text.size();
                if (!text.contains('\\')) break;
                const auto read = json::Document::parse(std::string(text));
                if (read) size += json::quoted(read->root().text()).size() - text.size();
                break;
            }
            case '{':
            case '[': {
                const size_t next = json.find_first_not_of(" \n\r\t", at + 1);
                const bool is_empty = json[next] == ']' || json[next] == '}';
                // Jumps to the closing bracket, so that it is not counted again and the
                // indentation stays as it was.
                if (is_empty) at = next;
                if (!is_empty) indent += 2;
                size += is_empty ? 2 : 2 + indent;  // with the line feed
                break;
            }
            case '}':
            case ']':
                indent -= 2;
                size += 2 + indent;
                break;
            case ',': size += 2 + indent; break;
            case ':': size += 2; break;
            default: ++size;
        }
    }
    return size;
}

// An array or object that is being written.
class OpenValue {
public:
    OpenValue(json::Value value, bool has_doubled_names)
        : is_object_(value.is(json::Kind::object)), is_distinct_(is_object_ && has_doubled_names) {
        // Only names that may be doubled need a list of their own; otherwise the members are read
        // straight from the document.
        if (is_distinct_) {
            distinct_ = distinct_members(value);
        } else if (is_object_) {
            const auto members = value.members();
            member_ = members.begin(), members_end_ = members.end();
        } else {
            const auto items = value.items();
            item_ = items.begin(), items_end_ = items.end();
        }
    }

    bool is_object() const { return is_object_; }
    bool is_done() const {
        if (is_distinct_) return next_ == distinct_.size();
        return is_object_ ? !(member_ != members_end_) : !(item_ != items_end_);
    }
    json::Member next() {  // without a name in arrays
        // The caller asks is_first() before this to decide on a comma, and is_done() before it to
        // know that a member is left.
        is_first_ = false;
        if (is_distinct_) return distinct_[next_++];
        json::Member member;
        if (is_object_) {
            member = *member_;
            ++member_;
        } else {
            member.value = *item_;
            ++item_;
        }
        return member;
    }
    bool is_first() const { return is_first_; }

private:
    bool is_object_, is_distinct_, is_first_ = true;
    json::Range<json::Value>::Iterator item_, items_end_;
    json::Range<json::Member>::Iterator member_, members_end_;
    std::vector<json::Member> distinct_;
    size_t next_ = 0;
};

}  // namespace

std::optional<std::vector<JsonStep>> read_json_path(std::string_view text) {
    std::vector<JsonStep> steps;
    text = trim(text);
    if (text.starts_with('$')) text.remove_prefix(1);
    if (text.starts_with('.')) text.remove_prefix(1);
    while (!text.empty()) {
        if (text.starts_with('.')) {
            text.remove_prefix(1);
            // A dot needs a name behind it, which refuses "a.", "a..b" and "a.[0]".
            if (text.empty() || text[0] == '[' || text[0] == '.') return std::nullopt;
        }
        auto step = read_step(text);
        if (!step) return std::nullopt;
        steps.push_back(*std::move(step));
    }
    return steps;
}

// A count below the number of steps shows only the way to a value further up, so it must not
// exceed that number.
std::string show_json_path(const std::vector<JsonStep>& steps, size_t count) {
    std::string shown = "$";
    for (size_t i = 0; i < count; ++i) {
        if (auto* index = std::get_if<uint64_t>(&steps[i])) {
            shown += "[" + std::to_string(*index) + "]";
            continue;
        }
        const auto& key = std::get<std::string>(steps[i]);
        // Other keys, the empty one too, go into brackets with quotes: x.y is shown as ["x.y"],
        // not as two steps.
        const bool plain = !key.empty() && std::ranges::all_of(key, [](char c) {
            return is_letter_or_digit(c) || c == '$' || c == '-' || c == '_';
        });
        shown += plain ? "." + key : "[" + json::quoted(key) + "]";
    }
    return shown;
}

std::vector<json::Member> distinct_members(json::Value object) {
    constexpr size_t kFew = 16;
    std::vector<json::Member> members;
    members.reserve(object.size());
    std::unordered_map<std::string_view, size_t> places;
    for (json::Member member : object.members()) {
        size_t place = members.size();
        // Few members are searched one by one, which spares the map. Both ways give members.size()
        // for a new name and the earlier place for a known one.
        if (object.size() <= kFew)
            place = std::ranges::find(members, member.key, &json::Member::key) - members.begin();
        else
            place = places.try_emplace(member.key, place).first->second;
        if (place == members.size())
            members.push_back(member);
        else
            members[place].value = member.value;
    }
    return members;
}

JsonStart show_json(json::Value value, size_t most, bool has_doubled_names) {
    // Taken before the loop, which sets value to one member after another.
    const std::string_view whole = value.raw();
    StartWriter out(most);
    std::vector<OpenValue> open;
    for (;;) {
        // With doubled names the raw text also holds values that are not shown, so shown_size()
        // would count too much; the loop then runs to the end just to count.
        if (out.is_full() && !has_doubled_names) {
            out.set_size(shown_size(whole));
            return std::move(out).take();
        }
        const json::Kind kind = value.kind();
        const bool is_object = kind == json::Kind::object;
        if (kind == json::Kind::string) {
            out.add_string(value.text());
        } else if (!is_object && kind != json::Kind::array) {
            out.add(value.raw());
        } else if (value.size() == 0) {
            out.add(is_object ? "{}" : "[]");
        } else {
            out.add(is_object ? "{" : "[");
            open.emplace_back(value, has_doubled_names);
        }
        // The last value may end several levels at once. Each bracket goes on a line of its own,
        // indented as deep as the levels still open around it.
        while (!open.empty() && open.back().is_done()) {
            const bool object = open.back().is_object();
            open.pop_back();
            out.begin_line(open.size());
            out.add(object ? "}" : "]");
        }
        if (open.empty()) return std::move(out).take();
        OpenValue& top = open.back();
        if (!top.is_first()) out.add(",");
        out.begin_line(open.size());
        const json::Member member = top.next();
        if (top.is_object()) {
            out.add_string(member.key);
            out.add(": ");
        }
        value = member.value;
    }
}

std::string without_json_comments(std::string_view text) {
    // Nothing is removed, only overwritten, so every other byte keeps its place and an error
    // position found in the copy fits the original.
    std::string out(text);
    // Where the string that starts there has ended; npos when it never does.
    auto behind_string = [&](size_t at) {
        for (++at; at < out.size() && out[at] != '"'; ++at)
            if (out[at] == '\\') ++at;
        return at < out.size() ? at + 1 : out.npos;
    };
    for (size_t at = 0; (at = out.find_first_of("\"/", at)) != out.npos;) {
        const std::string_view rest = std::string_view(out).substr(at);
        size_t end = at + 1;
        if (out[at] == '"') {
            at = behind_string(at);
            continue;
        }
        if (rest.starts_with("/*")) end = std::min(out.find("*/", at + 2), out.size() - 2) + 2;
        if (rest.starts_with("//")) end = std::min(out.find('\n', at), out.size());
        // Line feeds stay, to keep the line count. A slash that starts no comment is left for the
        // parser to refuse.
        if (end > at + 1) std::replace_if(&out[at], &out[end], [](char c) { return c != '\n'; }, ' ');
        at = end;
    }
    for (size_t at = 0; (at = out.find_first_of("\",", at)) != out.npos;) {
        if (out[at] == '"') {
            at = behind_string(at);
            continue;
        }
        const size_t next = out.find_first_not_of("\t\n\v\f\r ", at + 1);
        if (next != out.npos && (out[next] == ']' || out[next] == '}')) out[at] = ' ';
        ++at;
    }
    return out;
}

}  // namespace zelk::tools
