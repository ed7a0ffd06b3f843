/*
 * Keeps the built-in size of each context limit and the wording that tells a reader which limit
 * applied, who set it and how to change it. context_limit picks the configured value or the
 * built-in one, and its result then supplies the source for records and notices.
 */
#include "engine/config/context_limits.h"

#include <fmt/format.h>

#include "base/text/counted.h"
#include "base/text/enum_words.h"

namespace zelk::config {
namespace {

struct Known {
    std::string_view word;
    uint64_t bytes;
};
// Indexed by the enum. A new limit needs a row here, an enumerator and a larger ContextLimits
// array, whose size drives context_limit_words().
constexpr auto kLimits = enum_table<ContextLimitName, Known>(
    {{ContextLimitName::skill_description_bytes, {"skill_description_bytes", 1024}},
     {ContextLimitName::skill_catalog_bytes, {"skill_catalog_bytes", 16384}},
     {ContextLimitName::skill_chunk_bytes, {"skill_chunk_bytes", 20480}},
     {ContextLimitName::skill_file_bytes, {"skill_file_bytes", 1048576}},
     {ContextLimitName::mcp_description_bytes, {"mcp_description_bytes", 1024}},
     {ContextLimitName::mcp_search_result_bytes, {"mcp_search_result_bytes", 16384}},
     {ContextLimitName::mcp_server_instructions_bytes, {"mcp_server_instructions_bytes", 2048}},
     {ContextLimitName::mcp_selected_schema_bytes, {"mcp_selected_schema_bytes", 65536}},
     {ContextLimitName::project_instruction_file_bytes, {"project_instruction_file_bytes", 65536}},
     {ContextLimitName::project_instructions_total_bytes, {"project_instructions_total_bytes", 131072}},
     {ContextLimitName::image_adapter_output_bytes, {"image_adapter_output_bytes", 20480}}});

constexpr auto kSources =
    enum_words<ContextLimit::From>({{ContextLimit::From::default_, "compiled default"},
                                    {ContextLimit::From::user, "global settings"},
                                    {ContextLimit::From::workspace, "workspace settings"},
                                    {ContextLimit::From::command_line, "command line"}});
// The same sources as above, worded to follow "the ... limit" in a notice.
constexpr auto kSetBy =
    enum_words<ContextLimit::From>({{ContextLimit::From::default_, "set by default"},
                                    {ContextLimit::From::user, "set in your settings"},
                                    {ContextLimit::From::workspace, "set in this workspace's settings"},
                                    {ContextLimit::From::command_line, "set on the command line"}});

}  // namespace

std::string_view ContextLimit::source() const { return kSources[from]; }

std::string_view context_limit_word(ContextLimitName name) { return kLimits[name].word; }

std::vector<std::string> context_limit_words() {
    std::vector<std::string> words;
    // The cast relies on the enumerators running from 0 without gaps, as many as the array has
    // places.
    for (size_t i = 0; i < ContextLimits().size(); ++i)
        words.emplace_back(context_limit_word(ContextLimitName(i)));
    return words;
}

ContextLimit context_limit(const ContextLimits& limits, ContextLimitName name) {
    // The fallback sets only the bytes, so `off` is false and `from` is default_, its zero value.
    // A configured limit that is off still counts as set and is returned.
    return limits[size_t(name)].value_or(ContextLimit{.bytes = kLimits[name].bytes});
}

// Prints the `bytes` argument and not limit.bytes; from `limit` only the source is used. The
// caller therefore passes the size that it really applied, such as a result of most().
std::string context_limit_notice(ContextLimitName name, ContextLimit limit, uint64_t bytes) {
    return fmt::format("{}, the {} limit {}; change it with {}", counted(bytes, "byte"),
                       context_limit_word(name), kSetBy[limit.from], context_limit_override(name));
}

std::string context_limit_override(ContextLimitName name) {
    return fmt::format("--context-limit {}=BYTES|off", context_limit_word(name));
}

}  // namespace zelk::config
