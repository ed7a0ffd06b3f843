#include "engine/cli/settings_notice.h"

#include "base/files/home.h"

namespace zelk::cli {

std::string settings_notice(const config::SettingsProblem& problem, std::string_view usual) {
    using Code = config::SettingsProblem::Code;
    const std::string text = config::problem_text(problem);
    switch (problem.code) {
        case Code::proxy_ignored:
        case Code::gateway_base_url_ignored: return "warning: " + text;
        case Code::connection_warning:
        case Code::mod_connection_problem: return "note: " + text;
        case Code::access_narrowed: break;
        default: return std::string(usual) + text;
    }
    return "note: Other users could write to " + std::string(state_folder_label()) +
           ", so zelk took that access away. If you didn't write " + config::user_settings_label() +
           " yourself, check it.";
}

}  // namespace zelk::cli
