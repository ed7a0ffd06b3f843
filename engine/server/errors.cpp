/*
 * Writes ErrorData as the JSON text an error carries, leaving out what isn't set, and marks errors
 * of prompts that never became a turn.
 */
#include "engine/server/errors.h"

#include "base/json/writer.h"

namespace zelk::server {

std::string ErrorData::json() const {
    std::string out;
    if (code.empty() && !holder_pid && !unrecorded) return out;
    json::Writer writer(out);
    writer.begin_object();
    if (!code.empty()) {
        writer.member("code", code);
        if (!model.empty()) writer.member("model", model);
        if (!capability.empty()) writer.member("capability", capability);
    }
    if (holder_pid || unrecorded) {
        writer.key("_meta").begin_object().key("zelk").begin_object();
        if (holder_pid) writer.member("holderPid", *holder_pid);
        // Written the other way round, and only when set: a missing "recorded" means nothing was
        // said about it.
        if (unrecorded) writer.member("recorded", false);
        writer.end_object().end_object();
    }
    writer.end_object();
    return out;
}

rpc::ErrorBody unrecorded(rpc::ErrorBody error) {
    // Data that is already there stays untouched, without the mark.
    if (error.data.empty()) error.data = ErrorData{.unrecorded = true}.json();
    return error;
}

}  // namespace zelk::server
