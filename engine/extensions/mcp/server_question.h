#pragma once
#include <string>

#include "base/sync/deadline.h"

namespace zelk::extensions {

// What a server wants to know from the person: a form to fill in, or a link to open. Its texts are its own.
struct ServerQuestion {
    std::string server, message, meta_json;  // server: none, zelk itself asks
    std::string schema_json, url, link_id;   // a form's, or a link's
    std::string version;                     // of the protocol whose forms these are
    std::string call_id = {};                // of the agent's call during which it asks
    Deadline until;
};
struct ServerAnswer {
    enum class Action { cancel, decline, accept } action{};
    std::string content_json;  // of a form that was filled in
};
struct ServerNews {
    enum class Kind { link_done, started, requested, ended } kind{};
    uint64_t number{}, request{};
    std::string server, tool, transport, text;  // text: a link_id as JSON, or how it ended
    std::string call_id = {};                   // of the agent's call that it is
};

}  // namespace zelk::extensions
