#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/text/enum_words.h"
#include "engine/config/settings.h"

// The words of settings, one reader for each, whether they come from a flag, the environment, a file or a
// slash command. White space around a word is the caller's to remove.
namespace zelk::config {

std::optional<PermissionMode> parse_permission_mode(std::string_view text);  // also "yolo", an older word
std::string_view permission_mode_word(PermissionMode mode);                  // "full-access"
std::string_view permission_mode_label(PermissionMode mode);                 // "full access", for people

std::optional<Effort> parse_effort(
    std::string_view text);  // "auto" or a level, which no model is asked about

std::optional<ProviderRef> parse_provider(
    std::string_view text);                              // a name that is no built-in's: a connection
std::string provider_word(const ProviderRef& provider);  // "codex", or the connection's id

// "anthropic, openai": nothing when it is no such list. Blank text is an empty one.
std::optional<std::vector<std::string>> parse_provider_order(std::string_view text);
bool is_provider_order(const std::vector<std::string_view>& slugs);

std::optional<CredentialSource> parse_credential_source(std::string_view text);  // those that can be chosen
std::string_view credential_source_word(CredentialSource source);

std::optional<Settings::Channel> parse_update_channel(std::string_view text);
inline constexpr auto kChannelWords =
    enum_words<Settings::Channel>({{Settings::Channel::stable, "stable"}, {Settings::Channel::dev, "dev"}});
inline constexpr auto kDecisionWords =
    enum_words<PermissionRule::Decision>({{PermissionRule::Decision::allow, "allow"},
                                          {PermissionRule::Decision::ask, "ask"},
                                          {PermissionRule::Decision::deny, "deny"}});

std::optional<bool> parse_switch(std::string_view text);               // 1 on yes true, 0 no off false
std::optional<uint64_t> parse_count(std::string_view text);            // digits, "_" between them
std::optional<int> parse_auto_compact_percent(std::string_view text);  // 10 to 80

bool is_model_id(std::string_view text);
bool is_sandbox_name(std::string_view text);  // letters, digits, "-", ".", "_"
bool is_theme_name(std::string_view text);
bool is_directory_text(std::string_view text);  // absolute, UTF-8, at most 4096 bytes

// The built-in tools that can be kept out of the requests until the agent looks for them.
std::vector<std::string> movable_tools();
bool is_movable_tool(std::string_view name);

struct ToolPlacement {
    bool on_demand{};
    bool older_word{};  // "direct" or "toolbox"
};
std::optional<ToolPlacement> parse_tool_placement(std::string_view word);
// "shell=on_demand", as a flag gives it. InvalidToolPlacementOverride, UnknownToolPlacementTool,
// InvalidToolPlacementValue.
struct ToolPlacementOverride {
    std::string_view tool;
    ToolPlacement placement;
};
Result<ToolPlacementOverride> parse_tool_placement_override(std::string_view text);
void place_tool(Settings& settings, std::string_view tool, bool on_demand);
bool is_on_demand(const Settings& settings, std::string_view tool);

std::optional<ContextLimitName> parse_context_limit_name(std::string_view text);
std::optional<ContextLimit> parse_context_limit(std::string_view text);  // a count of bytes, or "off"

}  // namespace zelk::config
