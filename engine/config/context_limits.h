#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::config {

// How much text from outside the conversation a model is given. Whoever cuts or leaves out something names
// the limit, its source and the way to change it: to the model in a record, to the user in a notice.
enum class ContextLimitName {
    skill_description_bytes,
    skill_catalog_bytes,
    skill_chunk_bytes,
    skill_file_bytes,
    mcp_description_bytes,
    mcp_search_result_bytes,
    mcp_server_instructions_bytes,
    mcp_selected_schema_bytes,
    project_instruction_file_bytes,
    project_instructions_total_bytes,
    image_adapter_output_bytes
};
struct ContextLimit {
    bool off{};
    uint64_t bytes{};
    enum class From { default_, user, workspace, command_line } from{};

    uint64_t most(uint64_t ceiling) const { return off || bytes > ceiling ? ceiling : bytes; }
    std::string_view source() const;  // for records: "compiled default"
};
using ContextLimits = std::array<std::optional<ContextLimit>, 11>;  // by ContextLimitName; none: the default

std::string_view context_limit_word(ContextLimitName name);  // "skill_description_bytes"
std::vector<std::string> context_limit_words();
ContextLimit context_limit(const ContextLimits& limits, ContextLimitName name);

// "65536 bytes, the project_instruction_file_bytes limit set by default; change it with --context-limit …"
std::string context_limit_notice(ContextLimitName name, ContextLimit limit, uint64_t bytes);
std::string context_limit_override(ContextLimitName name);  // "--context-limit skill_file_bytes=BYTES|off"

}  // namespace zelk::config
