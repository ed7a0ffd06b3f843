#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/cli_bridge/agent_programs.h"
#include "background/cli_bridge/cli_events.h"

namespace zelk::background {

// A piece of what the program is asked, in order.
struct PromptPart {
    std::string text;        // of an image: its data in base64, as it came
    std::string media_type;  // empty: it is text
    bool is_image() const { return !media_type.empty(); }
};

// One run of an agent program.
struct CliBridgeRequest {
    CliKind cli{};
    std::string program, model, folder;
    std::optional<std::string> effort;
    std::optional<PermissionMode> permission_mode;  // absent: the program's own settings count
    bool trusted = false;                           // the program was told that it may trust the folder
    bool no_tools = false;                          // it is asked for words alone
    bool no_server = false;                         // it can do without a server of its own
    std::vector<PromptPart> prompt;

    // How the answer is wanted.
    std::string asked_model;  // as it was written
    bool stream = false, include_usage = false;
};

// What came beside the body, from the engine that began the turn.
struct TurnPlace {
    std::string folder;
    std::optional<PermissionMode> permission_mode;
};

// From a request for a chat completion: the conversation becomes one prompt. `route`: the program whose path
// was asked; null: the model's name says which.
std::expected<CliBridgeRequest, CliFailure> read_chat_request(AgentPrograms& programs, const CliKind* route,
                                                              std::string body, const TurnPlace& place);

// Whether the person told Claude Code to trust the folder or its repository. `config` is its own file.
bool is_folder_trusted(const std::string& folder, json::Value config);

}  // namespace zelk::background
