#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace zelk::server {

// What people type after a "/" in place of a prompt: it is answered at once, and no model is asked.
struct SlashCommand {
    std::string_view name, description, hint{};
    enum class Does { runs, shows_option, lists_skills, changes_folders, helps } does{};
    std::string_view words{};  // of this program's own command line; the option's id
    std::string_view usual{};  // the rest of that line where nothing is typed; what runs after the option
    bool changes{};            // what agents may do or start, without asking anybody
};

struct LocalCommand {
    enum class Kind { compact, rename, listed } kind{};
    const SlashCommand* entry{};  // where listed
    std::string rest;             // of what was typed
};

// Those that this program has here.
class Commands {
public:
    // `runs`: whether there is a command of that name on our command line.
    explicit Commands(std::function<bool(std::string_view name)> runs) : runs_(std::move(runs)) {}

    // In the first text of a prompt's parameters. Nothing where it is a prompt for the model. With
    // `_meta.zelk.changesNothing`, as a schedule sends it that has few rights, none is found that `changes`.
    std::optional<LocalCommand> find(json::Value params) const;
    std::optional<LocalCommand> read(std::string_view text) const;

    std::string announcement() const;  // as an update for the client
    std::string help() const;
    bool has(const SlashCommand& command) const;  // else it is switched off

private:
    const std::function<bool(std::string_view)> runs_;
};

// The words of a command line. Nothing: a quote isn't closed.
std::optional<std::vector<std::string>> command_words(std::string_view text);

}  // namespace zelk::server
