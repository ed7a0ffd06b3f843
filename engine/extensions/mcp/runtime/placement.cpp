/*
 * Splits the servers between a Registry in this process and the owner, and sends each request to
 * the side that has its server. The set shared_ holds the keys that are with the owner now. When
 * the owner gives servers back, they are noted in refused_, so that later placements keep them
 * here.
 */
#include "engine/extensions/mcp/runtime/placement.h"

#include <algorithm>

namespace zelk::extensions::mcp {

Placement::Placement(Registry::Options options, const std::string& state_folder, const Post& post,
                     const std::function<void(RegistryEvent)>& tell)
    : here_(options, post, tell),
      owner_({state_folder, options.forms, options.links},
             {post, tell, [this](const OwnerLink::Left& left) { take_back(left); }}) {}

void Placement::set_servers(const std::vector<Server>& servers) {
    servers_ = servers;
    place();
}

// Builds both lists from scratch, so it can run again whenever servers_ or refused_ has changed. A
// refused server runs here even where it is marked as shared.
void Placement::place() {
    std::vector<Launch> here;
    std::map<std::string, Launch> shared;
    shared_.clear();
    for (const Server& server : servers_) {
        const std::string key = key_text(server.launch);
        if (!server.shared || refused_.contains(key)) {
            here.push_back(server.launch);
            continue;
        }
        shared.emplace(key, server.launch);
        shared_.insert(key);
    }
    here_.set_servers(here);
    owner_.set_servers(shared);
}

void Placement::want_tools(const std::string& key) {
    if (shared_.contains(key)) return owner_.want_tools(key);
    here_.want_tools(key);
}

void Placement::call(uint32_t number, const std::string& key, std::string tool, std::string arguments) {
    if (shared_.contains(key)) return owner_.call({number, key, std::move(tool), std::move(arguments)});
    here_.call(number, key, std::move(tool), std::move(arguments));
}

void Placement::cancel(uint32_t number) {  // whoever has it
    // A call's number doesn't tell which side has it, so both are asked; the Registry ignores a
    // number that it doesn't know.
    owner_.cancel(number);
    here_.cancel(number);
}

void Placement::answer(uint64_t question, std::string action, std::string content) {
    if (OwnerLink::asked(question)) return owner_.answer({question, std::move(action), std::move(content)});
    here_.answer(question, action, content);
}

// What was wanted of them happens here.
void Placement::take_back(const OwnerLink::Left& left) {
    for (const std::string& key : left.servers) refused_.insert(key);
    // This must come before the wishes and calls below: until here_ has the servers, it would
    // answer their calls with unknown_server.
    place();
    for (const std::string& key : left.wanted) here_.want_tools(key);
    for (const StartCall& call : left.calls) here_.call(call.id, call.server, call.tool, call.arguments);
}

}  // namespace zelk::extensions::mcp
