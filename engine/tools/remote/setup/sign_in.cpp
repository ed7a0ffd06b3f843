#include "engine/tools/remote/setup/sign_in.h"

#include <unistd.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostFile = 65'536, kLongestToken = 4096, kLongestTeam = 256;
constexpr int64_t kLastMinute = 60;

bool is_token(std::string_view text) {
    return !text.empty() && text.size() <= kLongestToken &&
           std::ranges::all_of(text, [](char c) { return c > 0x20 && c < 0x7f; });
}

SignIn found(std::string_view source, SignIn::State state, std::string_view token = {}) {
    using enum SignIn::State;
    trace("sandbox", "brantel login: source {}, result {}", source,
          state == usable    ? "token"
          : state == missing ? "missing"
                             : "expired");
    return {state, Secret(token)};
}

// Of the first of its folders that has a login: another one's team would be another account's.
Result<std::string> read_of_tool(std::string_view name) {
    const std::string_view data = environment_variable("XDG_DATA_HOME");
    const std::string home = home_folder();
    for (const std::string& above :
         {std::string(data), home.empty() ? home : join_path(home, ".local/share")}) {
        if (!above.starts_with('/')) continue;
        const std::string folder = join_path(above, config::kPlatformTool);
        if (::access(join_path(folder, "auth.json").c_str(), F_OK) == 0)
            return read_file(join_path(folder, name), kMostFile);
    }
    return fail("FileNotFound");
}

}  // namespace

bool has_environment_token() { return !environment_variable("BRANTEL_TOKEN").empty(); }

SignIn read_sign_in() {
    using enum SignIn::State;
    if (has_environment_token()) {
        const std::string_view token = environment_variable("BRANTEL_TOKEN");
        return is_token(token) ? found("env", usable, token) : found("env", missing);
    }
    auto text = read_of_tool("auth.json");
    if (!text) return found(text.error() == "FileNotFound" ? "none" : "auth file", missing);
    const auto document = json::Document::parse(*std::move(text), {.secret = true});
    if (!document) return found("auth file", missing);
    const json::Value token = (*document)["token"], end = (*document)["expiresAt"];
    if (!is_token(token.text())) return found("auth file", missing);
    if (end && !end.is(json::Kind::null)) {
        if (!end.integer()) return found("auth file", missing);
        if (wall_ms() / 1000 + kLastMinute >= *end.integer()) return found("auth file", expired);
    }
    return found("auth file", usable, token.text());
}

std::string team_of_tool() {
    const auto rejected = [](std::string_view why) {
        trace("sandbox", "brantel cli team: config.json rejected, reason {}", why);
        return std::string();
    };
    auto text = read_of_tool("config.json");
    if (!text) return rejected(text.error() == "StreamTooLong" ? "too_long" : "unreadable");
    const auto document = json::Document::parse(*std::move(text));
    if (!document) return rejected("not_json");
    const json::Value team = (*document)["currentTeam"];
    if (!team) return rejected("no_current_team");
    if (!team.string()) return rejected("not_string");
    if (team.text().empty()) return rejected("empty");
    if (team.text().size() > kLongestTeam) return rejected("too_long");
    if (std::ranges::any_of(team.text(), [](unsigned char c) { return c < 0x20 || c == 0x7f; }))
        return rejected("control_character");
    return std::string(team.text());
}

}  // namespace zelk::tools::remote
