/*
 * Writes down files that are about to get their place in a repository, and brings these notes into
 * the manifest in a later run. A JSON line reaches the disk through add_to_journal before its file
 * is named. fold_journal reads the lines back, lets settle put the folder right, and gives apply
 * those records whose files are there. The manifest is saved before the journal goes, so a kill
 * between the two only means folding the same records again. check_repository_path judges names,
 * and sha_of tells contents apart.
 */
#include "engine/tools/remote/back/journal.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/put_in_place.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/there/selection.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kJournal = "manifest.journal", kDamaged = "manifest.journal.damaged";
constexpr size_t kMostJournal = 16 << 20, kMostBrought = 20'000;

// Turns one line back into a record, or nothing if any part of it doesn't hold. Kind "t" needs
// just a path and a hidden name; "f" (tracked) and "b" (brought) also need size, time and digest.
std::optional<JournalRecord> read(std::string_view line) {
    const auto document = json::Document::parse(std::string(line));
    if (!document) return std::nullopt;
    const json::Value root = document->root();
    const std::string_view kind = root["k"].text();
    if (kind == "t") {  // a name that was about to be used
        JournalRecord record{.path = path_from_text(root["p"].text()),
                             .hidden = std::string(root["n"].text())};
        std::string_view place = record.path;
        // The hidden name is used within one folder, so a slash in it would lead elsewhere.
        if (check_repository_path(place) != PathFault::none || record.hidden.contains('/'))
            return std::nullopt;
        record.only_hidden = true;
        return record;
    }
    const std::string written = path_from_text(root["p"].text());
    std::string_view path = written;
    const auto size = root["s"].unsigned_();
    const auto time = root["m"].integer();
    const auto sha = digest_from_hex(root["h"].text());
    // check_repository_path cuts a leading "./" from the view, so "./a" no longer equals what was
    // written and is refused: paths are compared letter by letter later on.
    if ((kind != "f" && kind != "b") || check_repository_path(path) != PathFault::none || path != written ||
        !size || !time || !sha)
        return std::nullopt;
    JournalRecord record{.tracked = kind == "f", .path = std::string(path)};
    record.state = {*size, *time, *sha, root["x"].boolean().value_or(false)};
    record.hidden = root["n"].text();
    // A hidden name without the digest of the replaced version is refused, since settle couldn't
    // tell whose file lies under it.
    if (!record.hidden.empty()) {
        const auto before = digest_from_hex(root["o"].text());
        if (!before || record.hidden.contains('/')) return std::nullopt;
        record.before = *before;
    }
    return record;
}

// Whether the file is there as the record tells it. What a kill left beside it is put right first: somebody's
// own version that was being looked at goes back.
bool settle(const Folder& root, const JournalRecord& record) {
    const auto place = find_place(root, record.path);
    if (!place) return false;
    const Folder& folder = place->folder;
    // Here the path is that of the hidden file itself, so its folder is the right one to clean.
    // False keeps such a record out of the manifest.
    if (record.only_hidden) {
        (void)folder.remove_file(record.hidden);
        return false;
    }
    if (!record.hidden.empty() && folder.status(record.hidden)) {
        const auto hidden = sha_of(folder, record.hidden), shown = sha_of(folder, place->name);
        // The hidden file is either the new version, which didn't get its place, or the old one,
        // which was already replaced. Both may go. With any other content it is somebody's, and it
        // goes back only if the new version still stands in its place.
        if (hidden && (*hidden == record.state.sha || *hidden == record.before)) {
            (void)folder.remove_file(record.hidden);
        } else if (hidden && shown && *shown == record.state.sha) {
            const auto is_ours = [&](const std::string& name) {
                const auto sha = sha_of(folder, name);
                return sha && *sha == record.state.sha;
            };
            (void)put_in_place(folder, record.hidden, place->name, is_ours);
        }
    }
    // Size and time are enough here: naming or renaming a file leaves its modification time alone,
    // so a file that was placed and not touched since still has the time in the record.
    const auto status = folder.status(place->name);
    return status && static_cast<uint64_t>(status->st_size) == record.state.size &&
           ns_of(status->st_mtim) == record.state.mtime_ns;
}

// Characters that nobody sees, by which a name only looks different.
bool is_unseen(char32_t c) {
    return c == 0xfeff || (c >= 0x200c && c <= 0x200f) || (c >= 0x202a && c <= 0x202e) ||
           (c >= 0x206a && c <= 0x206f);
}

// Some file systems take the part for ".git".
bool names_git(std::string_view part) {
    // Builds the name as such a file system would see it: ".g", U+200C and "it" together give
    // ".git", and so does ".GIT" through the comparison at the end.
    std::string plain;
    for (size_t at = 0; at < part.size();) {
        const Utf8Step step = utf8_step(part, at);
        at += step.size;
        if (step.valid && is_unseen(step.character)) continue;
        if (step.valid && step.character == 0x131)
            plain += 'i';
        else if (!step.valid || step.character > 0x7f)
            return false;
        else
            plain += static_cast<char>(step.character);
    }
    return equal_ignoring_case(plain, ".git");
}

}  // namespace

// Cuts one leading "./" from the caller's view, also when the answer is a fault. "./" alone
// becomes empty and is outside.
PathFault check_repository_path(std::string_view& path) {
    if (path.size() > 1 && path.starts_with("./")) path.remove_prefix(2);
    // The length 3 is needed, because the set begins with a NUL, at which a plain literal would
    // end.
    if (path.empty() || path.size() > kLongestPath ||
        path.find_first_of(std::string_view("\0\n\\", 3)) != path.npos)
        return PathFault::outside;
    const auto parts = split(path, '/');
    // This comes before the look for git's folder, so "../.git" counts as outside. An empty part,
    // as in "/a" or "a//b", is refused too.
    if (std::ranges::any_of(
            parts, [](std::string_view part) { return part.empty() || part == "." || part == ".."; }))
        return PathFault::outside;
    return std::ranges::any_of(parts, names_git) ? PathFault::inside_git : PathFault::none;
}

Result<Digest> sha_of(const Folder& folder, const std::string& name) {
    const Fd file = TRY(folder.file(name, O_RDONLY));
    Sha256 sum;
    const std::unique_ptr<char[]> room(new char[64 << 10]);
    for (;;) {
        const ssize_t got = ::read(file.get(), room.get(), 64 << 10);
        // A signal may interrupt the read before it got anything; it is simply tried again.
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        if (got == 0) return sum.finish();
        sum.add({room.get(), static_cast<size_t>(got)});
    }
}

// Returns success only when the line is on disk, so a caller must wait for it before it touches
// the place that the record tells of.
Result<void> add_to_journal(const Folder& state, const JournalRecord& record) {
    std::string line;
    json::Writer out(line);
    // A "t" line carries size, time and digest as well, at their defaults; read doesn't look at
    // them.
    out.begin_object()
        .member("k", record.only_hidden ? "t"
                     : record.tracked   ? "f"
                                        : "b")
        .member("p", path_as_text(record.path))
        .member("s", record.state.size)
        .member("m", record.state.mtime_ns)
        .member("h", hex(record.state.sha));
    if (record.state.executable) out.member("x", true);
    if (!record.hidden.empty()) out.member("n", record.hidden).member("o", hex(record.before));
    out.end_object();
    // The line end makes the record count: fold_journal passes over whatever follows the last one.
    line += '\n';
    // Asked before O_CREAT makes the file. For a new journal the folder must be synced too, or its
    // name could be lost in a power failure though its bytes are there.
    const bool was_there = TRY(state.exists(kJournal));
    const Fd file = TRY(state.file(kJournal, O_WRONLY | O_APPEND | O_CREAT, 0600, true));
    TRY(write_all(file.get(), line));
    if (::fdatasync(file.get()) != 0) return fail_errno(errno);
    return was_there ? Result<void>() : state.sync();
}

void apply(const JournalRecord& record, Manifest& manifest) {
    if (record.tracked) return manifest.files.put(record.path, record.state);
    // Taking out the old entry first keeps a path in the list once and moves it to the end, so
    // what is dropped beyond 20,000 is what was put in longest ago.
    std::erase_if(manifest.brought, [&](const Manifest::Brought& one) { return one.path == record.path; });
    manifest.brought.push_back({record.path, record.state});
    if (manifest.brought.size() > kMostBrought) manifest.brought.erase(manifest.brought.begin());
}

Result<void> remove_journal(const Folder& state) {
    auto removed = state.remove_file(kJournal);
    // A journal that isn't there counts as removed, so this can be called without knowing whether
    // one was written.
    return removed || removed.error() == "FileNotFound" ? Result<void>() : removed;
}

Result<void> fold_journal(const Folder& state, const Folder& root, bool& was_damaged) {
    const auto text = read_state_file(state, kJournal, kMostJournal);
    if (text && !*text) return {};
    // A journal that can't be read, for instance, counts as damaged, while a missing one has
    // already returned above.
    bool damaged = !text, no_manifest = false;
    std::vector<JournalRecord> records;
    // Behind the last line's end is only what a crash left.
    std::string_view rest = text ? std::string_view(**text) : std::string_view();
    // Stops at the first line that read refuses; the records before it are kept.
    for (size_t end; !damaged && (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
        auto record = read(rest.substr(0, end));
        damaged |= !record;
        if (record) records.push_back(*std::move(record));
    }
    // Of a damaged one what can be read still says what to clean up.
    std::vector<JournalRecord> placed;
    for (JournalRecord& record : records)
        if (settle(root, record)) placed.push_back(std::move(record));
    Manifest manifest = TRY(load_manifest(state, no_manifest));
    // An empty generation is treated like damage: nothing is applied or saved, though settle has
    // already cleaned up. The journal is renamed, so its content stays and the next one starts
    // anew.
    if (damaged || manifest.generation.empty()) {
        trace("sandbox", "the journal is damaged, and set aside");
        was_damaged = true;
        return state.rename(kJournal, kDamaged);
    }
    for (const JournalRecord& record : placed) apply(record, manifest);
    // This order matters. If we end after saving, the journal is folded once more, and apply gives
    // the same result for a record that it has already seen.
    TRY(save_manifest(state, manifest));
    return remove_journal(state);
}

}  // namespace zelk::tools::remote
