/*
 * Remembers by hash what the servers of a project were when a person approved or saw them, and so
 * tells when one has changed. One file in the state folder holds the notes: approvals by workspace
 * and server name, and what was merely shown by the same two under "shown". Changes go through
 * change_notes(), which reads, edits and replaces the file under a lock. take_unseen() and
 * withdraw_changed() compare without the lock; the second changes only the choices it is given.
 */
#include "engine/extensions/mcp/config/approvals.h"

#include <functional>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::extensions::mcp {
namespace {

constexpr std::string_view kFile = "mcp-approved.json", kLock = "mcp-approved.lock";
constexpr size_t kMostBytes = 1 << 20;
constexpr int64_t kLockMs = 2000;

// The hash is taken of the compact form, so new indentation in the project's file isn't a change,
// but a new argument is.
std::string digest_of(const json::Document& project, std::string_view name) {
    return sha256_hex(json::compact(project["mcpServers"][name]));
}

// A yes to one holds for that one alone, also when the folder's trust is taken back: what was merely shown
// stands apart, by a key that no folder has.
constexpr std::string_view kShown = "shown";

Result<void> change_notes(const std::function<Result<void>(json::Editor& noted)>& change) {
    Folder home = TRY(open_state_folder(StateUse::write));
    if (!home) return fail("HomeNotSet");
    // The lock is taken before the file is read and held until it is replaced. Else two processes
    // could start from the same notes, and the later one would wipe out what the other had added.
    // The wait ends after two seconds.
    const FileLock lock = TRY(FileLock::take(home, kLock, Deadline::in_ms(kLockMs)));
    auto text = read_file(home, kFile, kMostBytes, true);
    // What was noted for other projects must not go: without it their servers may change unseen.
    if (!text && text.error() != "FileNotFound") return fail("ApprovalsUnreadable");
    // A missing file starts as an empty object. One that is there but isn't an object is left
    // alone, not overwritten.
    auto noted = json::Editor::open(text ? *std::move(text) : "{}");
    if (!noted || !noted->root().is(json::Kind::object)) return fail("ApprovalsUnreadable");
    // When the change fails, the file stays as it was, so several names are noted together or not
    // at all.
    TRY(change(*noted));
    return replace_file(home, kFile, noted->text());
}

}  // namespace

Result<void> note_approved(const std::string& workspace, const std::string& project,
                           const std::vector<std::string>& names) {
    const auto servers = TRY(json::Document::parse(project));
    return change_notes([&](json::Editor& noted) -> Result<void> {
        for (const std::string& name : names)
            TRY(noted.set({workspace, name}, json::quoted(digest_of(servers, name))));
        return {};
    });
}

std::vector<std::string> take_unseen(const std::string& workspace, const std::string& project,
                                     const std::vector<std::string>& names) {
    const auto servers = json::Document::parse(project);
    if (!servers) return {};  // then none of them starts
    const auto text = read_file(state_path(kFile), kMostBytes);
    const auto noted = text ? json::Document::parse(*text) : std::unexpected(text.error());
    // All names count as unseen until a note says otherwise, also when the notes can't be read.
    std::vector<std::string> unseen = names;
    if (noted)
        std::erase_if(unseen, [&](const std::string& name) {
            const std::string now = digest_of(*servers, name);
            // Either note is enough, but only with today's hash: a server approved earlier and
            // changed since is unseen again.
            return (*noted)[workspace][name].text() == now || (*noted)[kShown][workspace][name].text() == now;
        });
    if (unseen.empty()) return unseen;
    const auto saved = change_notes([&](json::Editor& notes) -> Result<void> {
        for (const std::string& name : unseen)
            TRY(notes.set({kShown, workspace, name}, json::quoted(digest_of(*servers, name))));
        return {};
    });
    // A failure here doesn't hide the servers: they are returned all the same, and count as unseen
    // the next time too.
    if (!saved) trace("mcp", "what was shown isn't noted: {}", saved.error().name);
    return unseen;
}

void withdraw_changed(config::McpChoices& choices, const std::string& workspace, const std::string& project) {
    if (choices.enabled.empty()) return;
    const auto text = read_file(state_path(kFile), kMostBytes);
    // Without a file nobody has noted anything, so there is nothing to compare and the choices
    // stay. Any other read error goes on to the stricter branch below.
    if (!text && text.error() == "FileNotFound") return;
    const auto servers = json::Document::parse(project);
    if (!servers) return;  // then none of them starts
    const auto noted = text ? json::Document::parse(*text) : std::unexpected(text.error());
    // A workspace without notes gives an absent value, which is fine: no name is withdrawn then.
    // One that is there but isn't an object makes the notes unusable, and all approvals go.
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
