#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/json/writer.h"
#include "engine/cli/hooks/command.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/hooks/hook_set.h"

namespace zelk::cli::hooks {

// What all words of the command work with.
struct Context {
    std::string workspace;
    std::string_view kind;
    bool json{};
    bool on{};            // the setting
    bool inside_agent{};  // nobody sits there who could decide
    extensions::HookSet set;

    // Tells people or programs what went wrong; the exit status.
    Result<int> fail(std::string_view code, const std::string& message, int status = 1) const;
    Result<int> unknown_hook(const std::string& id) const;
};

// What the person has seen of the folder, by its fingerprint: who shows it elsewhere gives it on.
constexpr const char* kSeen = "ZELK_HOOKS_SEEN";

void write_servers(json::Writer& out, const extensions::FolderBrings& brings);  // as the member "servers"

Result<int> run_list(const Context& context);
Result<int> run_show(const Context& context, const std::string& id);
Result<int> run_trust(const Context& context);
Result<int> run_untrust(const Context& context);
Result<int> run_switch(const Context& context, const std::string& id, bool off);
Result<int> run_test(const Context& context, const Words& words);
Result<int> run_log(const Context& context, uint64_t limit);

// Columns of text that can be printed, as wide as their longest cell; the last one isn't filled up. `below`:
// what follows a row on a line of its own.
struct Row {
    std::vector<std::string> cells;
    std::string below{};
};
std::string table(const std::vector<Row>& rows);

// A path of zelk's own folder as people know it; printable.
std::string shown_path(const std::string& path);

}  // namespace zelk::cli::hooks
