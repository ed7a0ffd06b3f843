/*
 * Looks up one value in a JSON file by its path and prints it, or tells why that can't be done.
 * Preparation checks the arguments, turns the query into steps and finds the file; the run it
 * returns reads the text, parses it as strictly as the file allows, and follows the steps down
 * from the root. Text that can't be parsed and a step that leads nowhere both end in a failure
 * that names the place, so the next query can be a better one.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/arguments.h"
#include "engine/tools/files/file_readers.h"
#include "engine/tools/files/json_path.h"
#include "engine/tools/paths.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kJsonQuery = "json_query";
// The first is in bytes, 24,576, for the printed value; the second is for the keys that a failure
// lists.
constexpr size_t kMostShown = 24 << 10, kMostKeys = 40;

std::string_view kind_words(json::Kind kind) {
    switch (kind) {
        case json::Kind::boolean: return "a boolean";
        case json::Kind::number: return "a number";
        case json::Kind::string: return "a string";
        case json::Kind::array: return "an array";
        case json::Kind::object: return "an object";
        default: return "null";
    }
}

struct JsonFile {
    json::Document document;
    // What it took to read the file. Both stay false when the strictest parse accepts it.
    bool had_comments{}, has_doubled_names{};
};

std::optional<JsonFile> read_json_file(std::string_view text) {
    // From strict to loose, and the first parse that works wins, so the flags tell what the file
    // needed and not merely what was allowed.
    for (const bool relaxed : {false, true}) {
        for (const bool doubled : {false, true}) {
            auto read = json::Document::parse(relaxed ? without_json_comments(text) : std::string(text),
                                              {.max_depth = SIZE_MAX, .refuse_duplicates = !doubled});
            if (read) return JsonFile{*std::move(read), relaxed, doubled};
            // Only a repeated name is worth another try with the same text; any other error leads
            // on to the text without comments. A strict file with a name twice gives false, true;
            // one with comments as well gives true, true.
            if (read.error() != "DuplicateMember") break;
        }
    }
    return std::nullopt;
}

ToolOutput not_json(std::string_view shown, std::string_view text) {
    const std::string_view before = text.substr(0, json::fault_at(text));
    DualText words;
    ((words += "json_query: ").quote(shown) += " is not valid JSON: ") +=
        fmt::format("{} at line {}, column {}.",
                    before.size() == text.size() ? "the file ends early" : "unexpected character",
                    1 + std::ranges::count(before, '\n'), before.size() - (before.rfind('\n') + 1) + 1);
    return failure(std::move(words));
}

// The value of the last member of that name.
json::Value member_of(json::Value object, std::string_view key) {
    // Stays empty when no member has that name, which query_json takes for a missing key.
    json::Value found;
    for (json::Member member : object.members())
        if (member.key == key) found = member.value;
    return found;
}

// What stands in the way: where there is no such item or key, and which there are.
ToolOutput no_step(json::Value value, std::string_view path, const JsonStep& step) {
    const std::string_view kind = kind_words(value.kind());
    DualText words;
    (words += "json_query: ").quote(path);
    // The path shown stops before the step that failed: for a.b[5], where b has two items, it is
    // a.b that "has 2 items, so it has no item [5]".
    if (auto* index = std::get_if<uint64_t>(&step)) {
        words += value.is(json::Kind::array) ? fmt::format(" has {} items", value.size())
                                             : fmt::format(" is {}, not an array", kind);
        return failure(std::move(words += fmt::format(", so it has no item [{}].", *index)));
    }
    const auto& key = std::get<std::string>(step);
    if (!value.is(json::Kind::object)) {
        (words += fmt::format(" is {}, not an object, so it has no key ", kind)).quote(key) += ".";
        return failure(std::move(words));
    }
    (words += " has no key ").quote(key);
    if (value.size() == 0) return failure(std::move(words += "; it is an empty object."));
    words += ". Its keys: ";
    const std::vector<json::Member> members = distinct_members(value);
    // A repeated name is listed once. Of 43 distinct names, 40 are quoted and "and 3 more"
    // follows.
    for (size_t i = 0; i < std::min(members.size(), kMostKeys); ++i)
        (words += i ? ", " : "").quote(members[i].key);
    if (members.size() > kMostKeys) words += fmt::format(", and {} more", members.size() - kMostKeys);
    return failure(std::move(words));
}

ToolOutput query_json(std::string_view shown, std::string_view text, const std::vector<JsonStep>& steps) {
    // Done first, because the mark is no part of the JSON, and so that the column of a fault is
    // counted without it.
    text = without_byte_order_mark(text);
    const auto file = read_json_file(text);
    if (!file) return not_json(shown, text);
    json::Value value = file->document.root();
    for (size_t i = 0; i < steps.size(); ++i) {
        auto* index = std::get_if<uint64_t>(&steps[i]);
        // Settled before the lookup, so that an index is used only on an array and a key only on
        // an object. A step of the wrong kind leaves next empty and fails like a missing item.
        const bool fits = value.is(index ? json::Kind::array : json::Kind::object);
        json::Value next;
        if (fits) next = index ? value[*index] : member_of(value, std::get<std::string>(steps[i]));
        if (!next) return no_step(value, show_json_path(steps, i), steps[i]);
        value = next;
    }
    std::string size;
    if (value.is(json::Kind::array)) size = fmt::format(" with {} items", value.size());
    // A name that stands twice counts once, as only its last value can be reached by a path.
    if (value.is(json::Kind::object)) size = fmt::format(" with {} keys", distinct_members(value).size());
    const JsonStart start = show_json(value, kMostShown, file->has_doubled_names);
    std::string out =
        fmt::format("[json] {} {} = {}{}{}\n{}\n", printable(shown),
                    printable(show_json_path(steps, steps.size())), kind_words(value.kind()), size,
                    file->had_comments ? " (read as JSON with comments)" : "", start.text);
    // The size of the whole value decides, not that of the text shown. The shift rounds down:
    // 100,000 bytes are given as 97 KiB.
    if (start.size > kMostShown)
        out += fmt::format("... cut at {} KiB of {} KiB; query a narrower path to see the rest.\n",
                           kMostShown >> 10, start.size >> 10);
    return answer(std::move(out));
}

Result<Prepared> prepare_json_query(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kJsonQuery, call.arguments_json);
    std::string path = arguments.text("path");
    const auto steps = read_json_path(arguments.optional_text("query").value_or(""));
    if (trim(path).empty()) arguments.refuse_field("path", "must name a file");
    // A query that can't be read is refused here, and the return below keeps the run from ever
    // using steps that aren't there.
    if (!steps)
        arguments.refuse_field("query",
                               "must be a path such as a.b[0].c, [\"key.with.dots\"], or empty for the whole "
                               "file");
    if (arguments.refusal()) return *arguments.refusal();
    ToolPath file = find_tool_path(context.workspace_root, kJsonQuery, std::move(path));
    policy::Action action = look_action(call, context.workspace_root, {file}, Shows::contents);
    return make_run(std::move(action),
                    [file = std::move(file), steps = *steps](const ToolContext& now) -> Result<ToolOutput> {
                        // A path that couldn't be found fails only here, when the action made from
                        // it has already been handed out to be judged.
                        if (!file.real) return file.real.error();
                        auto text = read_text_file(now.workspace_root, kJsonQuery, *file.real);
                        if (!text) return std::move(text).error();
                        return query_json(shown_path(now.workspace_root, *file.real), *text, steps);
                    });
}

}  // namespace

Tool json_query_tool() {
    return {.definition =
                {.name = std::string(kJsonQuery),
                 .description =
                     "Read one value from a JSON file by path, such as scripts.build or items[0].name, or "
                     "check that a file is valid JSON. Comments and trailing commas are accepted.",
                 .parameters =
                     R"({"type":"object","properties":{"path":{"type":"string","description":)"
                     R"("A JSON file in the workspace."},"query":{"type":"string","description":)"
                     R"("Such as compilerOptions.paths, items[0].name, or [\"key.with.dots\"]. )"
                     R"(Empty for the whole file."}},"additionalProperties":false,"required":["path"]})"},
            .verb_now = "Querying",
            .verb_done = "Queried",
            .subject = "path",
            .noun = "file",
            .group = Tool::Group::read_only,
            .prepare = prepare_json_query};
}

}  // namespace zelk::tools
