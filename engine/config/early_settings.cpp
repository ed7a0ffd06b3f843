/*
 * Reads single values straight from settings.json, without the layers of the full settings. Both
 * functions go through read_settings, which gives an empty document on failure, so that the
 * lookups find nothing.
 */
#include "engine/config/early_settings.h"

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/trace/trace.h"
#include "engine/config/settings_file.h"

namespace zelk::config {
namespace {

json::Document read_settings(std::string_view scope, size_t max_bytes) {
    std::string path = state_path("settings.json");
    if (path.empty()) return {};
    auto text = read_file(path, max_bytes);
    if (!text) {
        // A missing file is the ordinary case of a user without settings, so only other failures
        // are traced.
        if (text.error() != "FileNotFound")
            trace(scope, "settings.json can't be read: {}", text.error().name);
        return {};
    }
    auto settings = json::Document::parse(std::move(*text));
    if (!settings) {
        trace(scope, "settings.json is no JSON: {}", settings.error().name);
        return {};
    }
    return std::move(*settings);
}

}  // namespace

bool mods_enabled() {
    // Read once per process: a later change of the file has no effect here, whereas saved_language
    // reads it anew each time.
    static const bool enabled =
        read_settings("mods", kMostSettingsBytes)["experimental"]["mods"].boolean().value_or(false);
    return enabled;
}

std::string saved_language() { return std::string(read_settings("core", 4 << 20)["language"].text()); }

}  // namespace zelk::config
