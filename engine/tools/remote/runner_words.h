#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "engine/conversation/choices.h"

namespace zelk::tools::remote {

using conversation::Texts;

// The program starts itself in this form to run one command in the maker's sandbox.
inline constexpr std::string_view kRunnerForm = "__zelk_runner__";

// All that such a run is told. One program writes and reads it, but perhaps not the same version: a session
// goes on while the program is replaced.
struct RunnerOrder {
    bool isolated = false;  // in a sandbox of its own, which nobody keeps
    std::string root{}, cwd{}, state{};
    std::string team_id{}, project_id{}, token_sha256{}, team_slug{}, project_name{}, user_id{};
    uint64_t grace_ms = 0;
    std::optional<uint64_t> timeout_ms{};
    std::optional<uint32_t> vcpus{};
    Texts environment{};  // names of variables that the command gets
    std::optional<std::string> profile{};
    Texts profile_words{};
    Texts include{}, bring_back{};
    std::string command{};
};

// The words behind the program's own. `known`: zelk's runner gets all, another program the short form.
Texts runner_words(const RunnerOrder& order, bool known);

// The order, or what is said in place of a run: one line.
std::variant<RunnerOrder, std::string> read_runner_words(std::span<const std::string> words);

// What a sandbox may reach, by the words of its profile. The word that is wrong: nobody knows it, or not
// there.
struct NetworkRule;
std::variant<NetworkRule, std::string> read_profile(std::span<const std::string> words);

// Why a path can't name something below a folder: ": must not be empty" and the like; empty: it can.
std::string_view relative_path_fault(std::string_view path);

}  // namespace zelk::tools::remote
