#pragma once
#include <expected>
#include <string>

#include "engine/server/commands.h"
#include "engine/server/session.h"

namespace zelk::server {

// What a command is carried out with, on its prompt's thread.
struct CommandWork {
    Client& client;
    ActiveSession& session;
    const Commands& commands;
    std::string options;  // the choices as they are, JSON
    const Cancel& cancel;
};

// Answers a listed command to the client, as the agent's words. Cancelled ones say nothing more.
std::expected<void, rpc::ErrorBody> answer_command(const CommandWork& work, const LocalCommand& command);

// "/rename": with the title that was typed, else with one from the latest messages.
std::expected<void, rpc::ErrorBody> rename_by_command(const CommandWork& work, const std::string& title);

// Why a session can't be called that: a sentence. `title` without blanks around it.
std::optional<std::string_view> fault_of_title(std::string_view title);

}  // namespace zelk::server
