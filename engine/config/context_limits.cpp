#include "engine/config/context_limits.h"

#include <fmt/format.h>

namespace zelk::config {
namespace {

struct Known {
    std::string_view word;
    uint64_t bytes;
};
constexpr Known kLimits[] = {{"skill_description_bytes", 1024},
                             {"skill_catalog_bytes", 16384},
                             {"skill_chunk_bytes", 20480},
                             {"skill_file_bytes", 1048576},
                             {"mcp_description_bytes", 1024},
                             {"mcp_search_result_bytes", 16384},
                             {"mcp_server_instructions_bytes", 2048},
                             {"mcp_selected_schema_bytes", 65536},
                             {"project_instruction_file_bytes", 65536},
                             {"project_instructions_total_bytes", 131072},
                             {"image_adapter_output_bytes", 20480}};

constexpr std::string_view kSources[] = {"compiled default", "global settings", "workspace settings",
                                         "command line"};
constexpr std::string_view kSetBy[] = {"set by default", "set in your settings",
                                       "set in this workspace's settings", "set on the command line"};

}  // namespace

std::string_view ContextLimit::source() const { return kSources[size_t(from)]; }

std::string_view context_limit_word(ContextLimitName name) { return kLimits[size_t(name)].word; }

ContextLimit context_limit(const ContextLimits& limits, ContextLimitName name) {
    return limits[size_t(name)].value_or(ContextLimit{.bytes = kLimits[size_t(name)].bytes});
}

std::string context_limit_notice(ContextLimitName name, ContextLimit limit, uint64_t bytes) {
    return fmt::format("{} byte{}, the {} limit {}; change it with {}", bytes, bytes == 1 ? "" : "s",
                       context_limit_word(name), kSetBy[size_t(limit.from)], context_limit_override(name));
}

std::string context_limit_override(ContextLimitName name) {
    return fmt::format("--context-limit {}=BYTES|off", context_limit_word(name));
}

}  // namespace zelk::config
