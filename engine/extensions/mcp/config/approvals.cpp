#include "engine/extensions/mcp/config/approvals.h"

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/trace/trace.h"

namespace zelk::extensions::mcp {
namespace {

constexpr std::string_view kFile = "mcp-approved.json", kLock = "mcp-approved.lock";
constexpr size_t kMostBytes = 1 << 20;
constexpr int64_t kLockMs = 2000;

std::string digest_of(const json::Document& project, std::string_view name) {
    return sha256_hex(json::compact(project["mcpServers"][name]));
}

}  // namespace

Result<void> note_approved(const std::string& workspace, const std::string& project,
                           const std::vector<std::string>& names) {
    const auto servers = TRY(json::Document::parse(project));
    StateFolder home = TRY(open_state_folder(StateUse::write));
    if (!home.folder) return fail("HomeNotSet");
    const FileLock lock = TRY(FileLock::take(home.folder, kLock, Deadline::in_ms(kLockMs)));
    auto text = read_file(home.folder, kFile, kMostBytes, true);
    // What was noted for other projects must not go: without it their servers may change unseen.
    if (!text && text.error() != "FileNotFound") return fail("ApprovalsUnreadable");
    auto noted = json::Editor::open(text ? *std::move(text) : "{}");
    if (!noted || !noted->root().is(json::Kind::object)) return fail("ApprovalsUnreadable");
    for (const std::string& name : names)
        TRY(noted->set({workspace, name}, "\"" + digest_of(servers, name) + "\""));
    return replace_file(home.folder, kFile, noted->text());
}

void withdraw_changed(config::McpChoices& choices, const std::string& workspace, const std::string& project) {
    if (choices.enabled.empty()) return;
    const auto text = read_file(state_path(kFile), kMostBytes);
    if (!text && text.error() == "FileNotFound") return;
    const auto servers = json::Document::parse(project);
    if (!servers) return;  // then none of them starts
    const auto noted = text ? json::Document::parse(*text) : std::unexpected(text.error());
    const json::Value here = noted ? (*noted)[workspace] : json::Value();
    if (!noted || !noted->root().is(json::Kind::object) || (here && !here.is(json::Kind::object))) {
        trace("mcp", "what was approved can't be compared");
        choices.enabled.clear();
        return;
    }
    std::erase_if(choices.enabled, [&](const std::string& name) {
        const json::Value then = here[name];
        return then && then.text() != digest_of(*servers, name);
    });
}

}  // namespace zelk::extensions::mcp
