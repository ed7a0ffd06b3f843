#include "engine/config/agent_environment.h"

#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <string_view>

extern char** environ;

namespace zelk::config {
namespace {

const std::string& own_program() {
    static const std::string path = [] {
        char buffer[PATH_MAX];
        ssize_t size = readlink("/proc/self/exe", buffer, sizeof buffer);
        return std::string(buffer, size > 0 ? static_cast<size_t>(size) : 0);
    }();
    return path;
}

// The session that started this program as one of its commands.
std::string parent_session() {
    const char* value = std::getenv("ZELK_SESSION_ID");
    std::string id = value ? value : "";
    bool usable = id.size() <= 255 && id != "." && id != ".." && id != "v2" && id != "V2" &&
                  std::ranges::all_of(id, [](char c) {
                      return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                             c == '-' || c == '.' || c == '_';
                  });
    return usable ? id : "";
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
    if (identity.light_background) add("COLORFGBG", *identity.light_background ? "0;15" : "15;0");
    return entries;
}

}  // namespace zelk::config
