/*
 * Turns the findings of a toolbox search into one JSON text for the model and a notice for the
 * person. Skills and MCP tools are first written as separate pieces of JSON and measured;
 * arguments and then whole entries are dropped until the pieces fit, and only then are they
 * joined. Descriptions are escaped before they are cut, so their limits count escaped bytes.
 */
#include "engine/tools/toolbox/answers.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "engine/extensions/skills/skill_words.h"
#include "engine/tools/wording/mcp_phrase.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;
using config::ContextLimitName;
using Trouble = ToolsFound::Trouble;

// The ceiling handed to most() wherever a limit is turned into a number of bytes.
constexpr uint64_t kMostBytes = 64 << 20;

// Tells the model which limit cut something and how large that was before. The effective bytes are
// the limit's own, not the room that was left after the skills.
void write_cut(json::Writer& out, std::string_view key, ContextLimitName name,
               const config::ContextLimit& limit, std::string_view action, size_t observed) {
    out.key(key)
        .begin_object()
        .member("name", config::context_limit_word(name))
        .member("action", action)
        .member("observed_bytes", observed)
        .member("effective_bytes", limit.most(kMostBytes))
        .member("source", limit.source())
        .member("override", config::context_limit_override(name))
        .end_object();
}

// Writes a tool from scratch each time, so search_answer can call it again without the arguments
// when room is short. The schema goes in raw and has to be valid JSON, or the whole answer would
// be broken.
std::string tool_text(const CatalogTool& tool, const config::ContextLimits& limits, bool with_arguments) {
    constexpr auto kName = ContextLimitName::mcp_description_bytes;
    const auto limit = config::context_limit(limits, kName);
    const std::string description = escape_markup(tool.entry.description);
    const std::string_view some = extensions::escaped_prefix(description, limit.most(kMostBytes));
    std::string text;
    json::Writer out(text);
    out.begin_object().member("name", tool.name).member("server", escape_markup(tool.server));
    out.member("description", some).key("usage").begin_array();
    for (const std::string& word : tool.keywords) out.value(escape_markup(word));
    out.end_array();
    // The part shown is a prefix, so being shorter is enough to know that something was cut.
    if (some.size() < description.size())
        write_cut(out, "context_limit", kName, limit, "truncated", description.size());
    if (with_arguments)
        out.key("arguments").raw(tool.entry.input_schema);
    else
        out.member("open_for_arguments", true);
    out.end_object();
    return text;
}

// For the person: a line for each tool whose description the model has only in part.
std::string words_for_cut(const ToolsFound& found, size_t shown, const config::ContextLimits& limits) {
    constexpr auto kName = ContextLimitName::mcp_description_bytes;
    const auto limit = config::context_limit(limits, kName);
    std::string lines;
    for (size_t i = 0; i < shown; ++i) {
        const CatalogTool& tool = *found.tools[i];
        const size_t size = escape_markup(tool.entry.description).size();
        // This has to measure as tool_text does, by the escaped size, or the person would be told
        // of other cuts than the model. Tools after the first "shown" are skipped, since
        // search_answer names them as left out.
        if (size <= limit.most(kMostBytes)) continue;
        lines += fmt::format("{}The description of {} was cut: it is {} bytes, over {}",
                             lines.empty() ? "" : "\n", mcp_phrase(tool.server, tool.entry.name), size,
                             config::context_limit_notice(kName, limit, limit.most(kMostBytes)));
    }
    return lines;
}

// A missing login and a missing variable share one object. For the variable, "why" goes out as the
// environment member that the message refers to.
void write_trouble(json::Writer& out, const ToolsFound& found) {
    const std::string why = escape_markup(found.why);
    switch (found.trouble) {
        case Trouble::none: break;
        case Trouble::no_such_server: out.member("mcp_state", "server_not_found"); break;
        case Trouble::failed: out.member("mcp_state", "server_failed").member("mcp_error", why); break;
        case Trouble::needs_login:
        case Trouble::needs_variable: {
            const bool login = found.trouble == Trouble::needs_login;
            out.key("authentication_required").begin_object().member("server", escape_markup(found.server));
            out.member("interactive", login);
            if (!login) out.member("environment", why);
            out.member("message", login ? escape_markup(found.next_step) + ", then search again."
                                        : "Set this environment variable before starting zelk.")
                .end_object();
        }
    }
}

std::string skill_text(const extensions::Skill& skill, uint64_t most_described) {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("name", escape_markup(skill.name))
        .member("description", extensions::escaped_prefix(escape_markup(skill.description), most_described))
        .member("location", skill.location)
        .end_object();
    return text;
}

// The entries are finished JSON objects already, so they go in raw; as values they would be quoted
// a second time.
void write_list(json::Writer& out, std::string_view name, const std::vector<std::string>& entries) {
    out.key(name).begin_array();
    for (const std::string& entry : entries) out.raw(entry);
    out.end_array();
}

// One more byte for each entry allows for its comma: entries of 10 and 20 bytes count as 32.
size_t size_of(const std::vector<std::string>& entries) {
    size_t size = 0;
    for (const std::string& entry : entries) size += entry.size() + 1;
    return size;
}

}  // namespace

// The order of the steps matters: the skills are settled first, because what they take decides the
// room for MCP tools, and the counts, notices and cursor are written after the last tool has been
// dropped.
ToolboxAnswer search_answer(const ToolboxFindings& findings, const config::ContextLimits& limits,
                            uint64_t most_output) {
    constexpr auto kName = ContextLimitName::mcp_search_result_bytes;
    constexpr size_t kFrame = 512;  // what stands around them
    auto most_of = [&](ContextLimitName name) {
        return config::context_limit(limits, name).most(kMostBytes);
    };
    const auto whole = config::context_limit(limits, kName);
    const uint64_t room = std::min(whole.most(kMostBytes), most_output);
    const ToolsFound& found = findings.mcp;

    // Neither kind crowds out the other.
    std::vector<std::string> skills;
    // Skills may take half of the room at most, less half the frame: with 4096 bytes, 2 * 1792 +
    // 512 just fits. The last ones go first.
    for (const extensions::Skill* skill : findings.skills)
        skills.push_back(skill_text(*skill, most_of(ContextLimitName::skill_description_bytes)));
    while (!skills.empty() && 2 * size_of(skills) + kFrame > room) skills.pop_back();

    // This can't fall below zero: either no skills are left, or twice their size fits in the room.
    const uint64_t most = room - size_of(skills),
                   schema = most_of(ContextLimitName::mcp_selected_schema_bytes);
    std::vector<std::string> tools;
    // A schema over its own limit is left out from the start, even when there is plenty of room.
    for (const CatalogToolRef& tool : found.tools)
        tools.push_back(tool_text(*tool, limits, tool->entry.input_schema.size() <= schema));
    size_t size = kFrame + size_of(tools);
    // Goes from the last tool to the first and stops as soon as the rest fits. With room for 1000
    // bytes and a size of 1300, shortening the last tool from 500 to 150 gives 950, and the
    // earlier ones keep their arguments. The test comes before the decrement, so the unsigned
    // index ends cleanly at zero.
    for (size_t i = tools.size(); i-- > 0 && size > most;) {
        size -= tools[i].size();
        tools[i] = tool_text(*found.tools[i], limits, false);
        size += tools[i].size();
    }
    // Taken after the arguments were dropped but before any tool is, so the size reported is that
    // of the shortened list.
    const size_t observed = size, before = tools.size();
    ToolboxAnswer answer;
    // The byte taken off besides the text is the comma that size_of counted.
    while (!tools.empty() && size > most) {
        size -= tools.back().size() + 1;
        tools.pop_back();
    }

    const size_t own = findings.tools.size();
    json::Writer out(answer.text);
    out.begin_object();
    write_list(out, "skills", skills);
    write_list(out, "mcp_tools", tools);
    auto write_counts = [&](std::string_view name, uint64_t of_skills, uint64_t of_mcp) {
        out.key(name).begin_object().member("skills", of_skills).member("mcp_tools", of_mcp);
        if (own > 0) out.member("tools", own);
        out.end_object();
    };
    // The counts say what stands in this answer, the totals what matched, so the model can tell
    // that there is more.
    write_counts("counts", skills.size(), tools.size());
    write_counts("total_matches", findings.all_skills, found.page.total);
    // This asks for the number before the cut: a tool that was dropped for its size is still a
    // match. A server's trouble or an error also rules out "no_match", since the search may then
    // have missed something.
    if (before == 0 && own == 0 && findings.all_skills == 0 && found.trouble == Trouble::none &&
        findings.mcp_error.empty())
        out.member("state", "no_match");
    write_trouble(out, found);
    if (!findings.mcp_error.empty()) out.member("mcp_error", findings.mcp_error);
    answer.notice = words_for_cut(found, tools.size(), limits);
    if (tools.size() < before) {
        write_cut(out, "mcp_context_limit", kName, whole, "omitted", observed);
        std::string names;
        for (size_t i = tools.size(); i < before; ++i)
            names +=
                (names.empty() ? "" : ", ") + mcp_phrase(found.tools[i]->server, found.tools[i]->entry.name);
        answer.notice +=
            fmt::format("{}MCP search left out {} ({}): the results are {} bytes, over {}",
                        answer.notice.empty() ? "" : "\n", counted(before - tools.size(), "tool"), names,
                        observed, config::context_limit_notice(kName, whole, most));
    }
    if (!found.unavailable.empty()) {
        out.key("mcp_unavailable").begin_array();
        for (const std::string& why : found.unavailable) out.value(escape_markup(why));
        out.end_array();
    }
    // The cursor is made from the number of tools still in the answer, not from the number found,
    // so that those dropped above aren't counted as shown.
    if (const std::string next = found.page.cursor(tools.size()); findings.one_server && !next.empty())
        out.member("next_cursor", next);
    if (own > 0) {
        out.key("tools").begin_array();
        for (const ToolRef& tool : findings.tools)
            out.begin_object()
                .member("name", tool->definition.name)
                .member("description", tool->definition.description)
                .key("arguments")
                .raw(tool->definition.parameters)
                .end_object();
        out.end_array();
    }
    out.end_object();
    return answer;
}

}  // namespace zelk::tools
