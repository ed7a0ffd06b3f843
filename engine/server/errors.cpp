#include "engine/server/errors.h"

#include "base/json/writer.h"

namespace zelk::server {

std::string ErrorData::json() const {
    std::string out;
    if (code.empty() && !holder_pid) return out;
    json::Writer writer(out);
    writer.begin_object();
    if (!code.empty()) {
        writer.member("code", code);
        if (!model.empty()) writer.member("model", model);
        if (!capability.empty()) writer.member("capability", capability);
    }
    if (holder_pid)
        writer.key("_meta")
            .begin_object()
            .key("zelk")
            .begin_object()
            .member("holderPid", *holder_pid)
            .end_object()
            .end_object();
    writer.end_object();
    return out;
}

}  // namespace zelk::server
