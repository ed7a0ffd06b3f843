/*
 * Gathers the pages of a server's tool list into one ToolList, decides when to ask anew, and turns
 * marked arguments of a tool call into header fields. ToolPages is a state machine: its callers
 * report events and times, and the returned Next tells them what to do. Pages collect in
 * building_, which replaces list_ only after the last one, so that holders of an older list keep
 * it unchanged. An announced change makes the list stale and, once someone has wanted it, sets a
 * time for another run. The search for headers in a schema serves both sides: it vets tools while
 * they are listed and finds the arguments when one is called.
 */
#include "engine/extensions/mcp/connection/tool_pages.h"

#include <algorithm>

#include "base/json/values.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"

namespace zelk::extensions::mcp {
namespace {

constexpr unsigned kMostPages = 100, kMostOutdated = 3;
// The longest life is 24 hours and caps what a server states. If pages state different lives, the
// earliest expiry holds for the whole list: 60000 at time 1000 and 5000 at time 2000 give 7000.
constexpr int64_t kLongestLifeMs = 86'400'000, kSettleMs = 50;
constexpr size_t kMostHeaders = 32, kMostSteps = 8, kMostSchemaLevels = 64, kMostValueBytes = 4 << 20;
constexpr int64_t kInvalidParams = -32602;
// Of a whole list: with every character escaped it still fits into one message between two of our processes.
constexpr size_t kMostListBytes = 12 << 20, kMostInstructionBytes = 1 << 20;

// Walks a schema with `path` as the stack of property names down to the current place; add()
// copies it for each header found. A failure returns without popping, so a search that failed
// can't be used again.
struct HeaderSearch {
    std::vector<ParamHeader> found;
    std::vector<std::string> path;

    // Through "properties" only: elsewhere no argument would be found for it.
    Result<void> look(json::Value schema, bool reachable, size_t level) {
        if (level > kMostSchemaLevels) return zelk::fail("Malformed");
        if (schema.is(json::Kind::array))
            for (json::Value item : schema.items()) TRY(look(item, false, level + 1));
        // At the root the path is still empty, so a header there is refused as not reachable.
        if (json::Value header = schema["x-mcp-header"]) TRY(add(schema, header, reachable && !path.empty()));
        for (auto [key, value] : schema.members()) {
            // Everything but the "properties" of a reachable schema is searched only to refuse
            // headers in it. A header on "b" inside "a" gets the path a, b; the same one beneath
            // "items" fails with NotReachable, and with it the whole search.
            if (key != "properties" || !reachable || !value.is(json::Kind::object)) {
                if (key != "x-mcp-header") TRY(look(value, false, level + 1));
                continue;
            }
            for (auto [name, property] : value.members()) {
                path.emplace_back(name);
                // Eight names are still reachable. A ninth isn't, nor is anything below it, as the
                // flag never turns back to true on the way down.
                TRY(look(property, path.size() <= kMostSteps, level + 1));
                path.pop_back();
            }
        }
        return {};
    }

    Result<void> add(json::Value property, json::Value header, bool reachable) {
        if (!reachable) return zelk::fail("NotReachable");
        if (!config::is_header_name(header.text())) return zelk::fail("NotToken");
        if (!is_one_of(property["type"].text(), {"string", "integer", "boolean"}))
            return zelk::fail("NotPrimitive");
        // Header names don't differ by case in HTTP, so "Region" and "region" would be one header
        // with two values.
        for (const ParamHeader& other : found)
            if (equal_ignoring_case(other.name, header.text())) return zelk::fail("Duplicate");
        if (found.size() == kMostHeaders) return zelk::fail("TooMany");
        found.push_back({std::string(header.text()), path});
        return {};
    }
};

// A lookup by key yields one value and hides that there was another, so repeated keys have to be
// found by going through the members.
bool has_twice(json::Value object, std::initializer_list<std::string_view> fields) {
    std::set<std::string_view> seen;
    for (const auto& member : object.members())
        if (is_one_of(member.key, fields) && !seen.insert(member.key).second) return true;
    return false;
}

// TooMany and Malformed: it is too large to be read. NotToken, NotPrimitive, Duplicate, NotReachable.
Result<std::vector<ParamHeader>> read_param_headers(json::Value input_schema) {
    if (!input_schema.is(json::Kind::object)) return zelk::fail("Malformed");
    HeaderSearch search;
    TRY(search.look(input_schema, true, 0));
    return std::move(search.found);
}

}  // namespace

// Printable ASCII passes unchanged. Other bytes, a space at either end, or text that already looks
// encoded are wrapped, so that the receiver can tell the two forms apart: "é" becomes
// "=?base64?w6k=?=".
std::string encode_header_value(std::string_view text) {
    const bool plain = std::ranges::all_of(text, [](unsigned char c) { return c >= 0x20 && c <= 0x7e; });
    const bool looks_encoded = text.size() >= 9 && text.starts_with("=?base64?") && text.ends_with("?=");
    // The test for empty text must come first, because front() and back() need at least one
    // character.
    if (text.empty() || (plain && text.front() != ' ' && text.back() != ' ' && !looks_encoded))
        return std::string(text);
    return "=?base64?" + base64(text) + "?=";
}

std::vector<NameValue> param_headers(std::string_view tool_json, std::string_view arguments_json) {
    std::vector<NameValue> headers;
    auto tool = json::Document::parse(std::string(tool_json));
    auto arguments = json::Document::parse(std::string(arguments_json));
    if (!tool || !arguments) return headers;
    auto wanted = read_param_headers((*tool)["inputSchema"]);
    // A tool with one bad header mark sends no parameter headers at all, not just the good ones.
    if (!wanted) return headers;
    for (const ParamHeader& header : *wanted) {
        json::Value value = arguments->root();
        for (const std::string& step : header.path) value = value[step];
        // Numbers and booleans go out as the JSON has them, so 1.50 stays 1.50. Null, lists and
        // objects get no header.
        const bool simple = value.is(json::Kind::number) || value.is(json::Kind::boolean);
        const std::string_view text = value.string() ? value.text()
                                      : simple       ? value.raw()
                                                     : std::string_view();
        if ((value.string() || simple) && text.size() <= kMostValueBytes)
            headers.push_back({"Mcp-Param-" + header.name, encode_header_value(text)});
    }
    return headers;
}

// Takes effect with the next list that is completed; one already published keeps its old text.
void ToolPages::set_instructions(std::string_view text) {
    instructions_ = utf8_prefix(text, kMostInstructionBytes);
}

// Resets what belongs to one run. restarted_ and outdated_ stay, because they limit what happens
// across several runs, and clearing them here would allow endless restarts.
ToolPages::Next ToolPages::start() {
    building_ = {};
    bytes_ = 0;
    names_.clear();
    cursor_.clear();
    pages_ = 0;
    expires_at_ = settled_at_ = kNever;
    stale_ = false;
    asking_ = true;
    return Next::ask;
}

ToolPages::Next ToolPages::fail(std::string_view why) {
    asking_ = false;
    // The old list stays available through list(), but the next want() asks again instead of
    // returning it.
    stale_ = true;
    failure_ = why;
    return Next::failed;
}

ToolPages::Next ToolPages::want(int64_t now) {
    // Never cleared: from now on changed() plans a new run by itself, while before it only marks
    // the list as stale.
    wanted_ = true;
    // Without a list there is no waiting for changes to settle; the run starts at once.
    if (asking_ || (list_ && settled_at_ != kNever)) return Next::nothing;  // the new one is on its way
    if (list_ && !stale_ && now < expires_at_) return Next::listed;
    restarted_ = false;
    return start();
}

void ToolPages::read_tools(json::Value tools, bool newer_protocol) {
    for (json::Value tool : tools.items()) {
        auto leave_out = [&](ToolList::Left why) { ++building_.left_out[why]; };
        const json::Value name = tool["name"], schema = tool["inputSchema"];
        // Checked before the fields are trusted below, since `name` and `schema` each show only
        // one of two.
        if (has_twice(tool, {"name", "inputSchema"})) {
            leave_out(ToolList::field_twice);
        } else if (!schema.is(json::Kind::object) || name.text().empty()) {
            leave_out(ToolList::no_name_or_schema);
        } else if (name.raw().find('\\') != std::string_view::npos) {
            leave_out(ToolList::escaped_name);
        } else if (names_.contains(name.text())) {
            leave_out(ToolList::name_twice);
        } else if (auto headers = read_param_headers(schema); newer_protocol && !headers) {
            // Only servers of the newer protocol lose tools over their headers; for older ones the
            // result is ignored.
            const bool large = headers.error() == "TooMany" || headers.error() == "Malformed";
            leave_out(large ? ToolList::too_large : ToolList::bad_header);
        } else if (name.text().size() + tool.raw().size() > kMostListBytes - bytes_) {
            leave_out(ToolList::too_large);
        } else {
            // Counts across all pages of a run. Only what fitted is added, so bytes_ never exceeds
            // the limit and the subtraction above can't wrap around. A smaller tool may still fit
            // after a large one was left out.
            bytes_ += name.text().size() + tool.raw().size();
            // Only names of accepted tools are kept: the first good one wins, and one that was
            // left out doesn't block a later namesake.
            names_.emplace(name.text());
            building_.tools.push_back({std::string(name.text()), std::string(tool.raw())});
        }
    }
}

ToolPages::Next ToolPages::page(const Message& answer, bool newer_protocol, int64_t now) {
    if (!asking_) return Next::nothing;
    if (answer.kind == Message::Kind::error) {
        // A cursor that the server no longer knows: once more from the start.
        if (answer.body["code"].integer() == kInvalidParams && !cursor_.empty() && !restarted_) {
            // Allows one restart per want() or tick(); a second such error ends in fail().
            restarted_ = true;
            return start();
        }
        return fail("the server answered the list with an error");
    }
    const json::Value result = answer.body, type = result["resultType"], next = result["nextCursor"];
    if (type && type.text() != "complete") return fail("the server's answer was not a finished list");
    if (has_twice(result, {"tools", "nextCursor", "ttlMs"})) return fail("a field is written twice");
    if (!result["tools"] || (next && !next.string() && !next.is(json::Kind::null)))
        return fail("the answer is not a readable tool list");
    if (!result["tools"].is(json::Kind::array)) return fail("\"tools\" is not a list");
    read_tools(result["tools"], newer_protocol);

    // Without a time, a list of the newer protocol is as good as its announcements of changes.
    if (auto life = result["ttlMs"].integer(); newer_protocol && life && *life >= 0)
        expires_at_ = std::min(expires_at_, now + std::min(*life, kLongestLifeMs));
    // A null or absent cursor ends the list. So does the hundredth page, whose cursor is no longer
    // followed: the list is then published with what it has.
    if (next.string() && ++pages_ < kMostPages) {
        cursor_ = next.raw();
        return Next::ask;
    }
    asking_ = false;
    failure_.clear();
    building_.instructions = instructions_;
    // It changed meanwhile: whoever waits gets the new one, unless it never stops changing.
    if (stale_ && ++outdated_ <= kMostOutdated) return Next::nothing;
    // Three stale lists in a row are dropped and the fourth is published. It is still marked
    // stale, and the time set by changed() leads to another run.
    outdated_ = 0;
    list_ = std::make_shared<const ToolList>(std::exchange(building_, {}));
    return Next::listed;
}

ToolPages::Next ToolPages::refused(std::string_view why) { return asking_ ? fail(why) : Next::nothing; }

void ToolPages::changed(int64_t now) {
    stale_ = true;
    // The first announcement sets the time and later ones can't push it back: changes at 1000,
    // 1020 and 1040 lead to one run at 1050.
    if (wanted_) settled_at_ = std::min(settled_at_, now + kSettleMs);
}

ToolPages::Next ToolPages::tick(int64_t now) {
    if (asking_ || now < settled_at_) return Next::nothing;
    restarted_ = false;
    return start();
}

// During a run there is nothing to wake up for; a change that came meanwhile shows its time once
// the run is over.
int64_t ToolPages::due() const { return asking_ ? kNever : settled_at_; }

}  // namespace zelk::extensions::mcp
