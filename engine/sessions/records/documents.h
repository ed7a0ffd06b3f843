#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/records/fields.h"

namespace zelk::sessions {

// Small JSON texts that a session's log and settings hold.

// A compaction: what stands for the turns before it, and where what it kept begins. `keep_from_turn` is a
// turn's number in the log; of that turn the first steps and steering messages are gone.
struct CompactionRecord {
    std::string summary;
    uint64_t removed_turn_count{}, compaction_count{};
    std::optional<uint64_t> keep_from_turn;  // none: only what came after it
    uint64_t keep_tool_steps{}, keep_steering{};
};
std::string compaction_json(const CompactionRecord& record);
Result<CompactionRecord> read_compaction(std::string json);  // InvalidSessionFormat

// The setting `prefs`: the model that the session's turns use, and the session's own instructions.
Result<std::string> model_choice_json(const ModelChoice& choice,
                                      const std::optional<std::string>& instructions = {});
// The model's name where none was chosen: of conversations that other agents held.
inline constexpr std::string_view kImportedModel = "zelk-import-default";
Result<ModelChoice> read_model_choice(std::string json);  // InvalidSessionFormat, InvalidDurableField

// A provider as stored: "gateway", or {"name":…,"binding":…} for a declared connection.
void write_provider(json::Writer& out, const ProviderRef& provider);
std::optional<ProviderRef> read_provider(json::Value stored);

// The profile that an agent or a child session runs under.
struct ProfileSnapshot {
    enum class From { home, mod, project, builtin } from{};
    std::string mod;
    std::optional<PermissionMode> permission_mode;
    std::optional<Texts> tools, mcp_servers;  // an empty list is not the same as none
};
std::string profile_snapshot_json(const ProfileSnapshot& profile);
// Only what that wrote, member for member: what somebody changed by hand starts nothing.
std::optional<ProfileSnapshot> read_profile_snapshot(json::Value stored);
inline constexpr size_t kMostSnapshotBytes = 3072;

// Whose report a message is, when it is one that a subagent's end put into the conversation.
struct ReportSource {
    std::string child_id, work_id;
};
std::optional<ReportSource> subagent_report_source(std::string_view message);

}  // namespace zelk::sessions
