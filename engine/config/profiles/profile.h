#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/conversation/choices.h"

namespace zelk::config {

enum class ProfileSource { home, mod, project, built_in };

// A persona for an agent: AGENTS/NAME/profile.json says what it may use, prompt.md beside it who it is.
struct AgentProfile {
    ProfileSource source{};
    std::string name, description;
    std::string mod;    // that brings it
    std::string model;  // empty: left open, as all that is absent
    std::optional<Effort> effort;
    std::optional<PermissionMode> permission_mode;  // only of the person's own: others can't raise rights
    std::optional<Texts> tools, mcp_servers;
    std::string prompt;
    bool replaces_prompt{};  // else it's added to the built-in one
    struct IgnoredKey {
        std::string key;
        std::string_view reason;
    };
    std::vector<IgnoredKey> ignored;
};

// Reads AGENTS/NAME. Nothing: there is no such profile. `confined_to`: the mod's or the project's folder, out
// of which no link may lead. InvalidProfile, whose text is a sentence for people without its full stop.
enum class ProfileParts { all, without_prompt };  // for a list nobody needs that
Result<std::optional<AgentProfile>> read_profile(const std::string& agents, const std::string& name,
                                                 ProfileSource source, const std::string& confined_to = {},
                                                 ProfileParts parts = ProfileParts::all);
Result<void> check_profile_name(std::string_view name);  // InvalidProfile, as above

// Whether a list of names as profiles have them holds that one: "*" is all of them, "!NAME" takes one out.
bool is_listed(const std::optional<Texts>& list, std::string_view name);

// The system prompt of an agent that works in this profile.
std::string prompt_in_profile(const AgentProfile& profile, std::string_view base);

std::string_view profile_source_word(ProfileSource source);

}  // namespace zelk::config
