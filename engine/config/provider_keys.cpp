/*
 * Looks up a saved key in keys.json, recognises connections whose command asks for it, and words
 * the complaint when there is none. A file that can't be read or parsed gives an empty Secret,
 * just as a blank entry does.
 */
#include "engine/config/provider_keys.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/connections.h"

namespace zelk::config {

Secret stored_provider_key(std::string_view connection) {
    auto text = read_file(state_path("keys.json"), 1 << 20);
    if (!text) return {};
    auto keys = json::Document::parse(*std::move(text), {.secret = true});
    if (!keys) return {};
    std::string_view key = (*keys)[connection].text();
    return trim(key).empty() ? Secret() : Secret(key);
}

bool asks_for_saved_key(const Connection& connection) {
    // The last word must be this connection's own id; asking for another's key doesn't count.
    return connection.auth == Connection::Auth::command && connection.command.size() == 3 &&
           connection.command[1] == "provider-key" && connection.command[2] == connection.id;
}

std::string no_key_text(std::string_view connection) {
    return "No key saved for " + printable(connection) +
           ". Add one in Zelk, Settings, Providers, or by zelk login.";
}

}  // namespace zelk::config
