/*
 * Asks git what is uncommitted in a folder, and turns the answers into snapshots, lists of changed
 * paths, a diff to read and line counts. A snapshot stamps the uncommitted files with size and
 * time; two of them, taken before and after some work, are compared for what changed between, and
 * one can be kept as JSON in the meantime. Git's paths are relative to the work tree's root, and
 * stay as git wrote them while they are compared or opened. They are made valid UTF-8 only on the
 * way out.
 */
#include "background/crew/work_tree.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <set>

#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/git/run.h"
#include "base/git/status.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

// The reviewed files have a limit of their own because git is started once for each of them.
constexpr size_t kMostGitBytes = 8 << 20, kMostEntries = 20'000, kMostChanged = 200, kReviewed = 40,
                 kReviewBytes = 40'000;
constexpr int64_t kLongestMs = 30'000;

// Its output. Status 1 is an answer, too: that there are differences.
std::optional<std::string> ask_git(const std::string& folder, std::vector<std::string> words,
                                   const Cancel& stop) {
    // Gives nothing where git couldn't start, was stopped early, died by a signal or ended with a
    // status above 1, so that half a listing is never taken for a whole one.
    auto command = git::closed_git(folder, std::move(words), stop);
    if (!command) return std::nullopt;
    command->environment->emplace_back("GIT_LITERAL_PATHSPECS=1");  // a file may be called "*"
    auto run = zelk::run(*std::move(command),
                         {.deadline = Deadline::in_ms(kLongestMs), .out_bytes = kMostGitBytes}, stop);
    if (!run || run->stop != RunResult::Stop::none || run->end.kind != ChildEnd::Kind::exited ||
        run->end.value > 1)
        return std::nullopt;
    return std::move(run->out);
}

// A failed call and an empty answer both become an empty line. That is how a repository without a
// commit gets its empty head.
std::string line_of(const std::optional<std::string>& output) {
    return output ? to_valid_utf8(trim(*output)) : std::string();
}

// A file that is gone gets zeros. One that was deleted before both snapshots therefore has equal
// stamps and doesn't count as changed.
KeptStamp kept_stamp(const std::string& path) {
    const auto now = stamp_of(path);
    return now ? KeptStamp{now->size, now->modified_ns} : KeptStamp();
}

// Of a repository, what isn't committed there. Nothing: git can't say.
std::optional<std::vector<git::StatusEntry>> ask_status(const git::Repository& repository,
                                                        const char* untracked, const Cancel& stop) {
    const auto status =
        ask_git(repository.work_tree, {"status", "--porcelain", "-z", untracked, "--no-renames"}, stop);
    if (!status) return std::nullopt;
    return git::read_status(*status, repository);
}

// As git shows a file that it doesn't know yet; nothing for a link or another odd one.
std::string new_file_diff(const std::string& root, const std::string& path) {
    struct stat status{};
    const std::string whole = root + "/" + path;
    // lstat looks at the link itself, so a link isn't followed to a file elsewhere.
    if (::lstat(whole.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    const auto text = read_file(whole, 8 << 20);
    if (!text) return {};
    std::string diff = fmt::format("diff --git a/{0} b/{0}\nnew file\n", to_valid_utf8(path));
    if (text->contains('\0')) return diff + "Binary files differ\n";
    std::vector<std::string_view> lines = split(*text, '\n');
    // The text "a\nb\n" splits into "a", "b" and an empty piece behind the last line feed. Without
    // that piece the header says 2 lines, as it should.
    if (lines.back().empty()) lines.pop_back();
    diff += fmt::format("--- /dev/null\n+++ b/{}\n@@ -0,0 +1,{} @@\n", to_valid_utf8(path), lines.size());
    for (std::string_view line : lines) {
        // Stops only when past the limit, so that review_diff sees too long a text and adds its
        // note about the cut.
        if (diff.size() > kReviewBytes) break;
        diff.append("+").append(to_valid_utf8(line)).append("\n");
    }
    return diff;
}

}  // namespace

std::optional<RepoSnapshot> snapshot_repo_state(const std::string& folder, const Cancel& stop) {
    const auto known = git::know_repository(folder, stop);
    if (!known || known->repository.work_tree.empty()) return std::nullopt;
    // With -uall git names each untracked file rather than just its folder, and so each gets a
    // stamp of its own.
    const auto status = ask_status(known->repository, "-uall", stop);
    if (!status) return std::nullopt;
    RepoSnapshot snapshot{.root = known->repository.work_tree, .head = {}, .dirty = {}};
    // Taken before the first stamp: a file that is written while the loop runs has a later time
    // than the cut.
    const int64_t now_ns = wall_ms() * 1'000'000;
    for (const git::StatusEntry& entry : *status) {
        // Asked before an entry is added, so exactly 20,000 entries are still a whole list, and
        // only one more marks the snapshot as cut.
        if (snapshot.dirty.size() == kMostEntries) {
            snapshot.cut_at_ns = now_ns;
            break;
        }
        snapshot.dirty[entry.path] = kept_stamp(snapshot.root + "/" + entry.path);
    }
    snapshot.head = line_of(ask_git(snapshot.root, {"rev-parse", "-q", "--verify", "HEAD"}, stop));
    return snapshot;
}

std::string snapshot_json(const RepoSnapshot& snapshot) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("root", snapshot.root).member("head", snapshot.head);
    out.member("cut_at_ns", snapshot.cut_at_ns).key("dirty").begin_array();
    // Each file is an array of path, size and time, in the order in which snapshot_from_json reads
    // them by index.
    for (const auto& [path, stamp] : snapshot.dirty)
        out.begin_array().value(path).value(stamp.size).value(stamp.modified_ns).end_array();
    out.end_array().end_object();
    return text;
}

// Only text that doesn't parse gives nothing. A missing cut_at_ns becomes 0, which means that the
// list was whole.
std::optional<RepoSnapshot> snapshot_from_json(std::string json) {
    const auto document = json::Document::parse(std::move(json));
    if (!document) return std::nullopt;
    const json::Value root = document->root();
    RepoSnapshot snapshot{.root = std::string(root["root"].text()),
                          .head = std::string(root["head"].text()),
                          .dirty = {},
                          .cut_at_ns = root["cut_at_ns"].integer().value_or(0)};
    for (json::Value file : root["dirty"].items())
        snapshot.dirty[std::string(file[0].text())] = {file[1].unsigned_().value_or(0),
                                                       file[2].integer().value_or(0)};
    return snapshot;
}

std::vector<std::string> changed_between(const RepoSnapshot& before, const RepoSnapshot& after,
                                         const Cancel& stop) {
    std::set<std::string> changed;
    for (const auto& [path, stamp] : after.dirty) {
        const auto earlier = before.dirty.find(path);
        // A path that the earlier list lacks is new if that list was whole, since no time is below
        // 0. If it was cut at 500, a file modified at 400 counts as there before, and one modified
        // at 600 as changed.
        const bool was_there =
            earlier == before.dirty.end() ? stamp.modified_ns < before.cut_at_ns : earlier->second == stamp;
        if (!was_there) changed.insert(path);
    }
    // Git may have stopped to name it for another reason: that is committed, or was one too many.
    for (const auto& [path, stamp] : before.dirty)
        if (!after.dirty.contains(path) && kept_stamp(after.root + "/" + path) != stamp) changed.insert(path);
    // When HEAD has moved, all paths that differ between the two commits are added, which finds
    // files that were both edited and committed in between. Without an earlier commit there is
    // nothing to compare with.
    if (!before.head.empty() && before.head != after.head) {
        const auto names = ask_git(after.root, {"diff", "--name-only", "-z", before.head, after.head}, stop);
        if (names)
            for (std::string_view name : split(*names, '\0'))
                if (!name.empty()) changed.emplace(name);
    }
    std::vector<std::string> paths;
    for (const std::string& path : changed) {
        // The set is sorted, so a longer list keeps its first 200 paths in that order.
        if (paths.size() == kMostChanged) break;
        paths.push_back(to_valid_utf8(path));
    }
    return paths;
}

std::string review_diff(const std::string& root, const std::vector<std::string>& files, const Cancel& stop) {
    // What follows "--" is read as paths, even if a name begins with a dash.
    std::vector<std::string> words{"diff", "HEAD", "--no-color", "--no-ext-diff", "--"};
    words.insert(words.end(), files.begin(), files.end());
    const auto tracked = ask_git(root, std::move(words), stop);
    if (!tracked) return {};
    std::string text = to_valid_utf8(*tracked);
    for (size_t i = 0; i < std::min(files.size(), kReviewed) && text.size() < kReviewBytes; ++i) {
        const auto known = ask_git(root, {"ls-files", "--", files[i]}, stop);
        // No output from ls-files means that the index doesn't know the file, so the diff above
        // left it out and it is added whole. If git fails here, the file is skipped.
        if (known && known->empty()) text += new_file_diff(root, files[i]);
    }
    if (text.size() > kReviewBytes) {
        // The cut falls between characters, never within one. The note comes on top of the 40,000
        // bytes.
        text = utf8_prefix(text, kReviewBytes);
        text += "\n[The diff was cut here. Read the remaining files directly.]\n";
    }
    return trim(text).empty() ? std::string() : text;
}

std::optional<UncommittedChanges> uncommitted_changes(const std::string& folder, const Cancel& stop) {
    const auto known = git::know_repository(folder, stop);
    if (!known || known->repository.work_tree.empty()) return std::nullopt;
    const std::string& root = known->repository.work_tree;
    const auto status = ask_status(known->repository, "-uno", stop);
    if (!status) return std::nullopt;
    // These are views into the entries of status, which has to outlive them.
    std::set<std::string_view> changed;  // to git's diff, files that a filter wrote are changed as well
    for (const git::StatusEntry& entry : *status) changed.insert(entry.path);
    // A record is "added, tab, removed, tab, path", ended by a zero byte. --no-renames keeps it at
    // one path, since a rename would spread over several pieces.
    const auto numbers =
        ask_git(root, {"diff", "HEAD", "--numstat", "-z", "--no-renames", "--no-ext-diff"}, stop);
    if (!numbers) return std::nullopt;
    UncommittedChanges changes;
    for (std::string_view record : split(*numbers, '\0')) {
        const size_t first = record.find('\t');
        // For "3\t1\ta.txt" the tabs are at 1 and 3, and the path begins at 4. The empty piece
        // behind the last zero byte has no tab and is skipped.
        const size_t second = first == record.npos ? first : record.find('\t', first + 1);
        if (second == record.npos) continue;
        const std::string path(record.substr(second + 1));
        if (!changed.contains(path)) continue;
        // Git writes "-" instead of counts for a binary file: it adds no lines but is still
        // listed.
        changes.added += read_number<uint64_t>(record.substr(0, first)).value_or(0);
        changes.removed += read_number<uint64_t>(record.substr(first + 1, second - first - 1)).value_or(0);
        // A deleted file has the time 0, and so leaves the newest one as it is.
        changes.newest_change_ms =
            std::max(changes.newest_change_ms, kept_stamp(root + "/" + path).modified_ns / 1'000'000);
        changes.files.push_back(to_valid_utf8(path));
    }
    return changes;
}

}  // namespace zelk::background
