#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/tools/remote/platform/api.h"

namespace zelk::tools::remote {

struct PlatformTeam {
    std::string id, slug, name;
};
struct PlatformProject {
    std::string id, name;
};
struct PlatformUser {
    std::string id, default_team;
};

// Why the platform didn't give what it was asked for.
struct RequestFailure {
    enum class Kind {
        unauthorized,
        not_found,
        conflict,
        cancelled,
        status,  // another one
        timed_out,
        failed,
        too_large,
        unexpected  // no such answer as was asked for
    } kind{};
    std::string step;  // "user", "team", "teams", "project", "create project"
    int status = 0;
    std::string text() const;  // "team: HTTP 500"
};
template <typename T>
using Asked = std::expected<T, RequestFailure>;

// The person's account, as far as their repositories' sandboxes need it. Reads are tried twice.
class Platform {
public:
    Platform(const Secret& token, Cancel cancel);
    Asked<PlatformUser> user();
    Asked<PlatformTeam> team(std::string_view id_or_slug);
    Asked<std::vector<PlatformTeam>> teams();  // the first ones
    Asked<PlatformProject> project(std::string_view team_id, std::string_view name);
    Asked<PlatformProject> create_project(std::string_view team_id, std::string_view name);

private:
    Asked<json::Document> ask(std::string_view step, std::string_view method, const std::string& path,
                              std::string_view body = {});
    const PlatformAddress address_;
    const Secret token_;
    const Cancel cancel_;
};

}  // namespace zelk::tools::remote
