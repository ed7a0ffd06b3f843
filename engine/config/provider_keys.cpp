#include "engine/config/provider_keys.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk::config {

Secret stored_provider_key(std::string_view connection) {
    auto text = read_file(state_path("keys.json"), 1 << 20);
    if (!text) return {};
    auto keys = json::Document::parse(*std::move(text), {.secret = true});
    if (!keys) return {};
    std::string_view key = (*keys)[connection].text();
    return trim(key).empty() ? Secret() : Secret(key);
}

}  // namespace zelk::config
