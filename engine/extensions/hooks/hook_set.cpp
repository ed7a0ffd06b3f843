/*
 * Builds the set of hooks for one folder from the files on disk, and decides which of them are
 * approved. SetLoader reads the files in order of precedence, puts their hooks into groups by file
 * and source, lets the first use of an id win, and then compares the groups with the trust store.
 * Problems are collected along the way and don't stop the loading. The functions at the end work
 * on a finished set: one keeps earlier hooks while their file is unreadable, the others tell under
 * which key and digest a group is approved.
 */
#include "engine/extensions/hooks/hook_set.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/trace/trace.h"
#include "engine/extensions/hooks/trust_store.h"

namespace zelk::extensions {
namespace {

// 1048576 bytes. The message for StreamTooLong below names this size, so change both together.
constexpr size_t kMostFileBytes = 1 << 20;

// Its text; nothing when there is none; a sentence when it isn't read.
struct HookFileText {
    // An empty file has a text, "", and goes on to the parser; a file that isn't there has none,
    // and counts as no hooks without a problem.
    std::optional<std::string> text;
    std::string problem;
};
HookFileText read_hook_file(const std::string& path, HookSource source) {
    // Looked at before anything is opened, since opening a FIFO for reading can block until
    // somebody writes to it.
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0) return {};
    if (!S_ISREG(status.st_mode)) return {{}, "is not a regular file"};
    // 022 are the write bits of group and others: 0644 passes, 0664 doesn't. Files from the other
    // sources aren't held to this.
    if (source == HookSource::profile && status.st_mode & 022)
        return {{}, "other users can write this file; zelk ignores it until you run chmod go-w on it"};
    auto text = read_file(path, kMostFileBytes);
    if (text) return {*std::move(text), {}};
    // The file can still vanish between stat and here; that is the same as if it had never been
    // there.
    if (text.error() == "FileNotFound") return {};
    if (text.error() == "StreamTooLong") return {{}, "is larger than 1 MiB; zelk ignores it"};
    if (text.error() == "DurablePathUnsafe") return {{}, "is not a regular file"};
    return {{}, "could not read this file: " + std::string(text.error().name)};
}

// The views point to literals, so they outlive the error they were made from.
std::string_view refusal_of_trust_file(const Error& error) {
    if (error == "TrustFileUnsafe")
        return "other users can write this file; zelk runs no hook until you run chmod go-w on it";
    if (error == "TrustFileNotRegular")
        return "this is not a regular file; zelk runs no hook until you replace it with a file";
    if (error == "TrustFileInvalid")
        return "is not a trust file zelk wrote; zelk runs no hook until you fix or remove it";
    return "could not read this file; zelk runs no hook until it can";
}

// Good for one load(), which moves the set out. It keeps a reference to the workspace, so that
// string has to outlive it.
class SetLoader {
public:
    explicit SetLoader(const std::string& workspace) : workspace_(workspace) {}

    HookSet load() {
        const std::string own = state_path("hooks.json"), home = home_folder();
        const std::string folders = join_path(workspace_, std::string(kFolderHookFiles[0]));
        bool import = false;
        // Only the user's own file decides about the import. What add() returns for the folder's
        // file is dropped below, so a clone can't ask for it.
        if (!own.empty()) import = add(own, HookSource::profile);
        // The user's own come first: a repository that repeats one of theirs can't keep it from running.
        const std::string users = home.empty() ? "" : join_path(home, ".claude/settings.json");
        if (import && !users.empty()) add(users, HookSource::imported_user);
        // In the home folder both names lead to one file. Read twice, each of its hooks would
        // clash with itself by id; so it is just watched under the second name.
        if (same_file(folders, own))
            watch(folders);
        else
            add(folders, HookSource::workspace);
        if (import)
            for (std::string_view name : std::span(kFolderHookFiles).subspan(1)) {
                const std::string path = join_path(workspace_, std::string(name));
                if (same_file(path, users))
                    watch(path);
                else
                    add(path, HookSource::imported_workspace);
            }
        // Last, since it goes over the groups and hooks that every add() has left.
        judge();
        return std::move(set_);
    }

private:
    static bool same_file(const std::string& a, const std::string& b) {
        // Equal names count as one file even when nothing is there to resolve. Different names
        // need both to resolve.
        if (a == b) return true;
        const auto one = real_path(a), other = real_path(b);
        return one && other && *one == *other;
    }

    void watch(const std::string& path) {
        if (!contains(set_.watched, path, &StampedFile::path)) set_.watched.emplace_back(path);
    }

    // Whether it asks for the other agent's files.
    bool add(const std::string& path, HookSource source) {
        // Ahead of the read: with a stamp taken afterwards, a write in between would go unnoticed.
        // It also comes before the early return, so a path without a file is on the list, too.
        watch(path);
        HookFileText read = read_hook_file(path, source);
        // The empty path marks a problem with the whole file; keep_unreadable_hooks looks for just
        // that.
        if (!read.problem.empty()) set_.problems.push_back({path, {}, std::move(read.problem)});
        if (!read.text) return false;
        ParsedHookFile file = parse_hook_file(
            *std::move(read.text), source, source == HookSource::profile ? workspace_ : std::string_view());
        for (HookProblem& problem : file.problems) {
            problem.file = path;
            set_.problems.push_back(std::move(problem));
        }
        for (HookDefinition& hook : file.hooks) {
            // The user's file can give two groups, one for everywhere and one for this folder,
            // each with its own digest and approval.
            auto group = std::ranges::find_if(set_.groups, [&](const HookGroup& one) {
                return one.file == path && one.source == hook.source;
            });
            if (group == set_.groups.end()) {
                // The digest covers all hooks the file has for this source, also those skipped
                // below for their id. So it depends on this file alone, not on what others hold.
                set_.groups.push_back({.file = path,
                                       .source = hook.source,
                                       .digest = digest_of_hooks(file.hooks, hook.source)});
                group = set_.groups.end() - 1;
            }
            // Copied, not moved: the id and path of `hook` are still read below.
            group->hooks.push_back(std::make_shared<const HookDefinition>(hook));
            // emplace leaves an earlier entry as it is, so the file that used the id first keeps
            // it, and `first` names that file in the problem.
            const auto [first, is_new] = first_use_.emplace(hook.id, path);
            if (is_new)
                set_.hooks.push_back(
                    {group->hooks.back(), static_cast<size_t>(group - set_.groups.begin()), false});
            else
                set_.problems.push_back(
                    {path, hook.path,
                     "id \"" + hook.id + "\" is also used in " + first->second + "; this hook is skipped"});
        }
        // Goes over all hooks so far, those of earlier files as well; setting a bit again does no
        // harm. Hooks skipped for their id add none.
        for (const HookSet::Hook& hook : set_.hooks)
            set_.events |= 1u << std::to_underlying(hook.definition->event);
        return file.claude_settings;
    }

    // Groups start as waiting, and each early return or `continue` here leaves them so.
    void judge() {
        const std::string path = state_path(kTrustFile);
        if (path.empty()) return;
        // On the list as well, so that a change to the approvals makes the set out of date.
        watch(path);
        const auto store = read_trust_store();
        if (!store) {
            set_.problems.push_back({path, {}, std::string(refusal_of_trust_file(store.error()))});
            set_.trust_refused = true;
            return;
        }
        set_.folder_trusted = contains(store->folders, workspace_);
        for (HookGroup& group : set_.groups) {
            // An approval alone isn't enough for hooks that came with the folder: until the folder
            // is trusted, it isn't even looked up.
            if (is_of_folder(group.source) && !set_.folder_trusted) continue;
            const auto* approval = store->find(group.file, approval_workspace(group, workspace_));
            if (approval)
                group.trust =
                    approval->hooks_sha256 == hex(group.digest) ? HookTrust::trusted : HookTrust::changed;
        }
        for (HookSet::Hook& hook : set_.hooks)
            hook.disabled =
                contains(store->disabled, HookTrustStore::Disabled{workspace_, hook.definition->id});
    }

    const std::string& workspace_;
    HookSet set_;
    std::map<std::string, std::string> first_use_;  // of an id: the file
};

}  // namespace

bool HookSet::is_current() const { return std::ranges::all_of(watched, &StampedFile::is_as_it_was); }

HookSet load_hook_set(const std::string& workspace) {
    HookSet set = SetLoader(workspace).load();
    trace("hooks", "{} hooks in {} groups, {} problems", set.hooks.size(), set.groups.size(),
          set.problems.size());
    return set;
}

void keep_unreadable_hooks(HookSet& set, const HookSet& before) {
    for (size_t i = 0; i < before.groups.size(); ++i) {
        const HookGroup& group = before.groups[i];
        // A problem at some place inside the file has a path and doesn't count: the rest of that
        // file was read.
        const bool unreadable = std::ranges::any_of(set.problems, [&](const HookProblem& problem) {
            return problem.path.empty() && problem.file == group.file;
        });
        // Waiting groups didn't run before, so nothing is lost with them. Those already marked
        // changed are kept again, so a guard lasts through any number of reloads while the file
        // stays broken.
        if (group.trust == HookTrust::waiting || !unreadable) continue;
        set.groups.push_back(group);
        set.groups.back().trust = HookTrust::changed;
        for (const HookSet::Hook& hook : before.hooks) {
            if (hook.group != i) continue;
            // The hook gets the index of the group's copy in the new set; its old index may stand
            // for another group there.
            set.hooks.push_back({hook.definition, set.groups.size() - 1, hook.disabled});
            set.events |= 1u << std::to_underlying(hook.definition->event);
        }
    }
}

// Both groups of the user's file share its path, so the one for a folder needs the workspace to
// tell them apart. Approvals of the other sources go by the file alone.
std::optional<std::string> approval_workspace(const HookGroup& group, const std::string& workspace) {
    return group.source == HookSource::profile_workspace ? std::optional(workspace) : std::nullopt;
}

std::optional<Digest> current_digest(const HookGroup& group, const std::string& workspace) {
    // The part for a folder lies in the user's file, so that is how it is read and parsed; the
    // digest then picks that part by the group's own source.
    const HookSource file =
        group.source == HookSource::profile_workspace ? HookSource::profile : group.source;
    HookFileText read = read_hook_file(group.file, file);
    if (!read.text) return std::nullopt;
    return digest_of_hooks(parse_hook_file(*std::move(read.text), file, workspace).hooks, group.source);
}

}  // namespace zelk::extensions
