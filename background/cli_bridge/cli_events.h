#pragma once
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "background/cli_bridge/cli_failure.h"
#include "base/json/json.h"
#include "engine/conversation/choices.h"

// What agent programs print while they work, one JSON event a line, as pieces of an answer.
namespace zelk::background {

using conversation::PermissionMode;

struct TokenUsage {
    uint64_t prompt = 0, cached = 0, completion = 0;
};

struct ReplyPiece {
    enum class Kind : uint8_t {
        content,
        reasoning,  // the program's thoughts, and a line for each of its tools
        done,       // it has given its result
        failure
    } kind{};
    std::string text;  // of a failure: its message
    std::string_view code = {};
};

// What is known of a run while its events come.
struct CliStreamState {
    CliKind cli{};
    std::string model;
    std::optional<PermissionMode> permission_mode;

    std::optional<TokenUsage> first_usage, result_usage;
    std::string section;                     // the message or step whose text came last
    size_t section_length = 0;               // of that text, in bytes
    bool emitted = false;                    // there was some text of the answer
    std::optional<std::string> saved_error;  // said before the result
    std::set<std::string> reported_steps;
};

// Events of other types, and members of other kinds, say nothing.
std::vector<ReplyPiece> translate_claude_event(CliStreamState& state, json::Value event);
std::vector<ReplyPiece> translate_agy_event(CliStreamState& state, json::Value event);

// The prompt as the first request saw it, and all that was written.
std::optional<TokenUsage> compose_final_usage(const CliStreamState& state);

ReplyPiece permission_denied_line(CliKind cli, std::optional<PermissionMode> mode, std::string_view what);
std::string find_denied_line(std::string_view text);  // the first that speaks of it; empty: none

// The words of a message, which may be a text or parts of one.
std::string content_text(json::Value content);

}  // namespace zelk::background
