#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

namespace zelk::tools::shell {

// What the model asks of the tool `shell`. Which fields an action has is settled when this exists.
struct Request {
    enum class Action { run, interact, stop } action{};
    enum class Profile { clean, user };
    struct Shell {  // of a terminal
        std::string path;
        bool clean_start{};
    };

    std::string command, session_id;
    std::optional<std::string> cwd, chars;
    std::optional<Profile> profile;
    std::optional<Shell> shell;
    bool tty{}, reload{}, force{};
    std::optional<bool> away{};  // wishes it run in the person's hosted sandbox, or here
    uint32_t yield_time_ms{};
    std::optional<uint64_t> timeout_ms;
};

// Reads the arguments, also in the shapes that models know from other tools: the folder under another name,
// the command as a list of words or in the place of the action. What is left over is a refusal that lists
// every problem and, where nothing has to be guessed, has the arguments as they should be.
std::variant<Request, std::string> read_request(const std::string& arguments_json, bool session_is_saved,
                                                bool may_choose_place = false);

// The arguments with the command in its own field, for those who only look there; nothing: there it is, or
// nothing will run.
std::optional<std::string> with_command_in_place(const std::string& arguments_json);

}  // namespace zelk::tools::shell
