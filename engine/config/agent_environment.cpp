/*
 * Builds the environment for programs that the agent starts, and finds out whether this process is
 * itself below such an agent. The two sides meet in AI_AGENT=zelk: agent_environment() sets it,
 * and runs_for_agent() looks for it here and in the processes above.
 */
#include "engine/config/agent_environment.h"

#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/process/environment.h"
#include "base/process/identity.h"
#include "base/text/plain_name.h"

namespace zelk::config {
namespace {

// The session that started this program as one of its commands.
std::string parent_session() {
    // Read from our own environment, not from the `base` a caller passes. An id that fails the
    // check becomes empty, and the variable is then left out.
    std::string id(environment_variable("ZELK_SESSION_ID"));
    bool usable = is_plain_name(id, 255, "-.") && id != "." && id != ".." && id != "v2" && id != "V2";
    return usable ? id : "";
}

// Models are told of "zelk mcp call", also where this program isn't installed. Last: whatever else has the
// name of one of its neighbours stays what it is.
void add_own_folder(std::vector<std::string>& entries) {
    const std::string folder(parent_path(own_program()));
    // A colon separates the entries of PATH, so a folder with one in its name can't be put there.
    if (folder.empty() || folder.contains(':')) return;
    // An environment without PATH is left without one.
    auto path =
        std::ranges::find_if(entries, [](std::string_view entry) { return entry.starts_with("PATH="); });
    if (path != entries.end() && !(*path + ":").contains(":" + folder + ":")) *path += ":" + folder;
}

}  // namespace

std::vector<std::string> agent_environment(const AgentIdentity& identity,
                                           std::optional<std::vector<std::string>> base) {
    std::vector<std::string> entries;
    if (base) {
        entries = *std::move(base);
    } else {
        for (char** entry = environ; entry && *entry; ++entry) entries.emplace_back(*entry);
    }
    // Old values go first, so that no name stands there twice and one unknown for this identity
    // isn't inherited from the session above. COLORFGBG goes only when there is a new value for
    // it.
    std::erase_if(entries, [&](std::string_view entry) {
        std::string_view name = entry.substr(0, entry.find('='));
        return name == "AI_AGENT" || name == "ZELK_SESSION_ID" || name == "ZELK_AGENT" ||
               name == "ZELK_PARENT_SESSION_ID" || name == "ZELK_BIN" || name == "ZELK_MCP_CALL_SOCKET" ||
               name == "ZELK_MCP_CALL_TOKEN" || (name == "COLORFGBG" && identity.light_background);
    });
    auto add = [&](std::string_view name, std::string_view value) {
        if (!value.empty()) entries.push_back(std::string(name).append("=").append(value));
    };
    add("AI_AGENT", "zelk");
    add("ZELK_SESSION_ID", identity.session_id);
    add("ZELK_AGENT", identity.agent_name);
    add("ZELK_PARENT_SESSION_ID", parent_session());
    add("ZELK_BIN", own_program());
    add("ZELK_MCP_CALL_SOCKET", identity.call_socket);
    add("ZELK_MCP_CALL_TOKEN", identity.call_token);
    if (!identity.call_socket.empty()) add_own_folder(entries);
    // The form is foreground;background: 0;15 is black on white, 15;0 white on black.
    if (identity.light_background) add("COLORFGBG", *identity.light_background ? "0;15" : "15;0");
    return entries;
}

bool runs_for_agent() {
    constexpr int kMostAbove = 256;
    constexpr size_t kMostBytes = 8 << 20;
    if (environment_variable("AI_AGENT") == "zelk") return true;
    pid_t above = ::getppid();
    // Ends at process 1, at a parent that can't be read, or after 256 steps.
    for (int i = 0; i < kMostAbove && above > 1; ++i) {
        const std::string folder = "/proc/" + std::to_string(above);
        // The entries in environ are separated by NUL. One put in front lets the first entry match
        // as well, and the NULs at both ends keep "AI_AGENT=zelk2" or "MY_AI_AGENT=zelk" from
        // counting. An unreadable file counts as empty, and the walk goes on to the next parent.
        const std::string variables = '\0' + read_file(folder + "/environ", kMostBytes).value_or("");
        if (variables.contains(std::string_view("\0AI_AGENT=zelk\0", 15))) return true;
        const auto status = process_status(above);
        above = status ? status->parent : 0;
    }
    return false;
}

std::string needs_person_text(std::string_view command) {
    std::string text(command);
    text += " needs a person, so it does not run inside zelk's own agent.";
    if (::isatty(STDIN_FILENO)) text += " An agent opened this terminal.";
    return text;
}

}  // namespace zelk::config
