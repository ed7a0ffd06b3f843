/*
 * Puts the text of a settings problem behind "warning: ", "note: " or the caller's own words,
 * depending on its code.
 */
#include "engine/cli/settings_notice.h"

namespace zelk::cli {

std::string settings_notice(const config::SettingsProblem& problem, std::string_view usual) {
    using Code = config::SettingsProblem::Code;
    const std::string text = config::problem_text(problem);
    switch (problem.code) {
        case Code::proxy_ignored:
        case Code::gateway_base_url_ignored: return "warning: " + text;
        case Code::connection_warning:
        case Code::mod_connection_problem:
        case Code::access_narrowed: return "note: " + text;
        // Without `usual` the bare text is returned.
        default: return std::string(usual) + text;
    }
}

}  // namespace zelk::cli
