/*
 * Moves a session's outside files into its blobs and its terminal folder to the live one. The
 * order protects the files: blobs are stored, the log names them and is synced, and only then do
 * the originals go, so an interruption before that leaves them for another run. A map from old
 * paths to digests is itself a blob, named by the moved_files setting. A failure is traced and not
 * returned to the caller.
 */
#include "engine/sessions/legacy/side_files.h"

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {
namespace {

using NamedFiles = std::map<std::string, std::string, std::less<>>;  // their digests

// Those that came from there before.
Result<NamedFiles> moved_before(const DurableSession& session) {
    // The setting holds the digest of a map blob, and that blob is an object of old paths and
    // digests. adopt starts from these entries because its new map takes the place of this one.
    NamedFiles files;
    const auto setting = session.setting(SessionSettingKey::moved_files);
    if (!setting) return files;
    const auto moved = TRY(json::Document::parse(*setting));
    std::string map = TRY(session.read_blob(moved["map"].text()));
    const auto names = TRY(json::Document::parse(std::move(map)));
    for (json::Member file : names.root().members()) files.emplace(file.key, file.value.text());
    return files;
}

Result<void> move_terminals(SessionStore& store, const Folder& from, const std::string& id) {
    if (!TRY(from.exists("terminal"))) return {};
    const Folder live = TRY(store.live_folder("terminal", id, true));
    const bool there = TRY(live.exists("terminal"));
    // An existing terminal folder is never replaced. The error reaches adopt_side_files, which
    // then leaves the source folder alone.
    if (there) return fail("Exists");
    TRY(from.rename("terminal", live, "terminal"));
    return live.sync();
}

// The shared folder stays open until the originals are removed, long after the loop that found
// them has gone on.
struct MovedFile {
    std::shared_ptr<const Folder> in;
    std::string name;
};

// Pictures stay: the conversation knows them by where they lie.
Result<void> adopt(DurableSession& session, const Folder& from) {
    // A folder and one below it, if any. A file x becomes "tool-results/x" from the first pair and
    // "logs/commands/x" from the second.
    constexpr std::string_view kFolders[][2] = {
        {"tool-results", ""}, {"logs", "commands"}, {"artifacts", "web-fetch"}};
    NamedFiles files = TRY(moved_before(session));
    std::vector<std::string> blobs;
    std::vector<MovedFile> moved;
    for (const auto& [name, below] : kFolders) {
        auto folder = from.folder(name);
        if (folder && !below.empty()) folder = folder->folder(below);
        if (!folder && folder.error() == "FileNotFound") continue;
        // Nothing has been removed yet, so giving up here, or at a file that can't be read, costs
        // no originals.
        if (!folder) return std::unexpected(folder.error());
        const auto in = std::make_shared<const Folder>(*std::move(folder));
        const std::string prefix = std::string(name) + (below.empty() ? "/" : "/" + std::string(below) + "/");
        for (const std::string& file : TRY(in->names())) {
            auto status = in->status(file);
            // Only regular files directly in the folder are taken; what lies deeper stays.
            if (!status || !S_ISREG(status->st_mode)) continue;
            const std::string bytes = TRY(read_file(*in, file, kMaxBlobBytes));
            blobs.push_back(TRY(session.put_blob(bytes)));
            // If the same path was moved before, the newer content takes its place in the map.
            files.insert_or_assign(prefix + file, blobs.back());
            moved.push_back({in, file});
        }
    }
    // Without new files the old map still holds, and the log gets no record.
    if (!blobs.empty()) {
        std::string text;
        json::Writer out(text, json::Writer::Style::store);
        out.begin_object();
        for (const auto& [name, digest] : files) out.member(name, digest);
        out.end_object();
        const std::string map = TRY(session.put_blob(text));
        blobs.push_back(map);
        // So that they are reachable from the log, some thousand at a time.
        constexpr size_t kMost = 4096;
        // With 5000 files there are 5001 blobs, the map being the last: one record takes 4096 and
        // the next 905. Each names the same map, so the setting's value doesn't depend on which of
        // them is read.
        for (size_t at = 0; at < blobs.size(); at += kMost) {
            const auto end = blobs.begin() + static_cast<ptrdiff_t>(std::min(blobs.size(), at + kMost));
            TRY(session.append({SettingChanged{SessionSettingKey::moved_files,
                                               R"({"map":")" + map + "\"}",
                                               {blobs.begin() + static_cast<ptrdiff_t>(at), end}}}));
        }
        // Must come before the removal: a crash could otherwise lose the records after the
        // originals are gone.
        TRY(session.sync());
        for (const MovedFile& file : moved) TRY(file.in->remove_file(file.name));
    }
    // Reached also when there were no files to move, since terminals may be all that is left.
    return move_terminals(session.store(), from, session.id());
}

// False only for a tree of empty folders. What can't be listed or opened as a folder counts as a
// file, so in doubt the tree stays.
bool holds_files(const Folder& folder) {
    auto names = folder.names();
    return !names || std::ranges::any_of(*names, [&](const std::string& name) {
        auto below = folder.folder(name);
        return !below || holds_files(*below);
    });
}

}  // namespace

void adopt_side_files(DurableSession& session) {
    SessionStore& store = session.store();
    auto from = store.live_folder("session-files", session.id(), false);
    if (!from) {
        if (from.error() != "FileNotFound")
            trace("session", "{}: its side files stay: {}", session.id(), from.error().name);
        return;
    }
    auto adopted = adopt(session, *from);
    // Pictures and passed-over entries keep the source folder in place, and a later call looks
    // through it again.
    if (adopted && !holds_files(*from)) adopted = store.remove_live_folder("session-files", session.id());
    trace("session", "{}: side files {}", session.id(), adopted ? "moved in" : adopted.error().name);
}

}  // namespace zelk::sessions
