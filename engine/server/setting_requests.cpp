#include <algorithm>

#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/server/failures.h"
#include "engine/server/options.h"
#include "engine/server/requests.h"

// Choices that a client changes in a session.
namespace zelk::server {
namespace {

using Checked = std::expected<void, rpc::ErrorBody>;

// Later sessions begin in the same mode.
void save_mode(PermissionMode mode) {
    auto saved = config::write_settings(
        config::UserChange().set("permission_mode", config::permission_mode_word(mode)));
    if (!saved) trace("acp", "the mode isn't saved: {}", saved.error().name);
}

Checked change_mode(ActiveSession& session, std::string_view id) {
    for (PermissionMode mode : {PermissionMode::ask, PermissionMode::auto_, PermissionMode::full_access}) {
        if (config::permission_mode_word(mode) != id) continue;
        session.mode = mode;
        save_mode(mode);
        return {};
    }
    return refuse(errors::unknown_mode);
}

}  // namespace

Answer set_mode(ServerState& server, Inbox::Incoming& request) {
    json::Value params = request.frame.params;
    if (!params) return refuse(errors::missing_params);
    TRY(check_session(server, params));
    if (!params["modeId"].is(json::Kind::string)) return refuse(errors::missing_mode_id);
    TRY(change_mode(*server.session, params["modeId"].text()));
    return Reply{.result = "{}"};
}

Answer set_config_option(ServerState&, Inbox::Incoming&) { return refuse(errors::unknown_config_option); }

Answer session_history(ServerState&, Inbox::Incoming&) { return refuse(errors::no_history_pages); }

}  // namespace zelk::server
