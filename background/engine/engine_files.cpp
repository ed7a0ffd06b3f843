/*
 * Reads the JSON files of the state folder and changes the stored provider keys. Readers take no
 * lock and get an empty document when a file is of no use, so callers can look up members without
 * checks. Both key changes pass through change_keys, which reads, edits and replaces keys.json
 * under one file lock.
 */
#include "background/engine/engine_files.h"

#include <algorithm>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

constexpr size_t kMostBytes = 1 << 20;
constexpr int64_t kLockWaitMs = 2000;
constexpr json::ParseOptions kSecret{.secret = true};

// A file that is missing, too long, broken or not an object at its root gives the same empty
// document.
json::Document read_object(std::string_view name, const json::ParseOptions& options) {
    auto text = read_file(state_path(name), kMostBytes);
    if (!text) return {};
    auto document = json::Document::parse(*std::move(text), options);
    if (!document || !document->root().is(json::Kind::object)) return {};
    return *std::move(document);
}

// Keeps the error's name for code that compares it, and makes its text a sentence.
std::unexpected<Error> not_saved(const Error& error) {
    return fail(error.name, "The key could not be saved: " + error_notice(error.name));
}

// Under the lock: what another process wrote meanwhile stays.
template <typename Change>
Result<void> change_keys(Change change) {
    auto state = open_state_folder(StateUse::write);
    if (!state) return not_saved(state.error());
    const Folder& folder = *state;
    // Held until the function returns, so that no other holder of the lock can write between our
    // reading and our replacing.
    auto lock = FileLock::take(folder, "keys.lock", Deadline::in_ms(kLockWaitMs));
    if (!lock) return not_saved(lock.error());
    auto text = read_file(folder, "keys.json", kMostBytes);
    // Only a missing file counts as no keys yet. Going on after another error would replace the
    // stored keys with the new one alone.
    if (!text && text.error() != "FileNotFound") return not_saved(text.error());
    auto keys = json::Editor::open(text ? *std::move(text) : "{}", kSecret);
    if (!keys || !keys->root().is(json::Kind::object))
        return fail("InvalidKeysFile",
                    "keys.json can't be read as JSON. It stays as it is: mend or move it.");
    // The change tells whether it altered anything; if not, the file isn't written.
    const bool changed = TRY(change(*keys));
    if (!changed) return {};
    auto written = replace_file(folder, "keys.json", json::pretty(keys->root()) + "\n");
    if (!written) return not_saved(written.error());
    return {};
}

}  // namespace

json::Document read_engine_settings() { return read_object("settings.json", {}); }
json::Document read_provider_keys() { return read_object("keys.json", kSecret); }

Result<void> store_provider_key(std::string_view provider, std::string_view key) {
    // Trimmed before the check, so a key of blanks alone is refused too.
    key = trim(key);
    if (key.empty()) return fail("EmptyKey", "The key is empty"_t);
    return change_keys([&](json::Editor& keys) { return keys.set({provider}, json::quoted(key)); });
}

Result<void> remove_provider_key(std::string_view provider) {
    return change_keys([&](json::Editor& keys) -> Result<bool> { return keys.remove({provider}); });
}

std::vector<std::string> mcp_server_names() {
    const json::Document file = read_object("mcp.json", kSecret);
    std::vector<std::string> names;
    // "mcp" goes before "mcpServers"; the two aren't merged. A server without a boolean "enabled"
    // counts as switched on.
    for (auto [name, server] : (file["mcp"] ? file["mcp"] : file["mcpServers"]).members())
        if (server["enabled"].boolean().value_or(true)) names.emplace_back(name);
    return names;
}

int auto_compact_percent(const json::Document& settings) {
    auto percent = settings["auto_compact_percent"].unsigned_();
    // 5 becomes 10, 95 becomes 80, and without a usable number it is 65. Clamping comes before the
    // cast, so a huge number can't overflow the int.
    return percent ? static_cast<int>(std::clamp<uint64_t>(*percent, 10, 80)) : 65;
}

}  // namespace zelk::background
