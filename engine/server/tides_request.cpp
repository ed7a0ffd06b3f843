/*
 * Reads a tides operation from a request's JSON parameters, runs it at the current wall time and
 * turns its result or its error into the answer. Nothing runs until each known member has been
 * checked and a home folder is found.
 */
#include "background/tides/tides.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "engine/server/requests.h"

namespace zelk::server {

Answer change_tides(ServerState&, RequestQueue::Incoming& request) {
    const json::Value params = request.frame.params;
    if (!params.is(json::Kind::object)) return refuse(errors::invalid_tides);
    background::TidesRequest tides{.op = "list"};
    // The pointers lead into the tides object above, so the loop fills it in place. The names are
    // the client's: "workspace" goes to folder.
    const std::pair<std::string_view, std::string*> members[] = {{"op", &tides.op},
                                                                 {"id", &tides.id},
                                                                 {"name", &tides.name},
                                                                 {"prompt", &tides.prompt},
                                                                 {"workspace", &tides.folder},
                                                                 {"model", &tides.model},
                                                                 {"access", &tides.access},
                                                                 {"schedule", &tides.schedule},
                                                                 {"session", &tides.session},
                                                                 {"status", &tides.status}};
    for (const auto& [name, value] : members) {
        const json::Value member = params[name];
        // A missing member keeps its default, so a request without "op" lists. One that isn't a
        // string refuses the whole request.
        if (!member) continue;
        if (!member.string()) return refuse(errors::invalid_tides);
        *value = member.text();
    }
    if (home_folder().empty()) return refuse(errors::no_home);
    auto answer = background::run_tides_operation(tides, wall_ms());
    if (answer) return Reply{.result = *std::move(answer)};
    const Error& error = answer.error();
    return refuse({rpc::kInvalidParams, error_notice(error)});
}

}  // namespace zelk::server
