/*
 * Installs, creates and removes skills in a root folder. install_skills reads the source, takes a
 * local folder or fetches a git tree, and lets FolderInstall walk it; each skill found goes to
 * place, which copies it into a locked staging folder and then, under a lock for its name, renames
 * the copy into the root. Staging folders lie inside the root, so the last step is a rename and
 * not another copy. An install first sweeps up what ended processes left. create_skill writes in
 * place; remove_skill moves the skill into a staging folder, which is deleted with its object.
 */
#include "engine/extensions/skills/skill_install.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/copy_tree.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/fetch_tree.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/extensions/skills/skill_folder.h"

namespace zelk::extensions {
namespace {

using std::string_view;

// The name of the locks' folder begins with kStaging too. It lies in the folder above the root,
// and the sweep of that root doesn't look there.
constexpr string_view kStaging = ".skill-install-", kLocks = ".skill-install-locks";
constexpr string_view kStaged = "staged", kOld = "old", kFetched = "fetched";
constexpr int kDeepest = 64;
constexpr size_t kMostInstalledFiles = 4096;  // of one skill
constexpr uint64_t kMostInstalledBytes = 64 << 20;

// The folder that skills are installed in, and the locks beside it, which all processes share.
struct InstallRoot {
    Folder folder, locks;

    static Result<InstallRoot> open(const std::string& path) {
        const std::string above(parent_path(path));
        // The locks need a folder above the root, so a path without one, or without a last name,
        // is refused.
        if (above.empty() || file_name(path).empty()) return fail("InvalidSkillsDirectory");
        InstallRoot root;
        root.folder = TRY(Folder::open(path, Folder::Mode::any, true));
        const Folder parent = TRY(Folder::open(above));
        root.locks = TRY(parent.folder(kLocks, Folder::Mode::any, true));
        return root;
    }

    // What a process left that ended while it installed. The lock tells that nobody works there.
    void sweep() const {
        const auto names = folder.names();
        for (size_t i = 0; names && i < names->size(); ++i) {
            const std::string& name = (*names)[i];
            const auto staging = name.starts_with(kStaging) ? folder.folder(name) : fail("NotStaging");
            // A lock that can't be had at once means that the install is still running. Lock and
            // folder stay held by `staging` until the removal below is done.
            if (!staging || ::flock(staging->fd(), LOCK_EX | LOCK_NB) != 0) continue;
            // Must come before the removal, which would otherwise take the set-aside skill with
            // it.
            put_back(*staging);
            if (auto removed = folder.remove_tree(name); !removed)
                trace("skills", "{} stays behind: {}", name, removed.error().name);
        }
    }

    // The skill that stood aside when that happened.
    void put_back(const Folder& staging) const {
        const auto old = staging.folder(kOld);
        const auto names = old ? old->names() : std::unexpected(old.error());
        // If exists can't answer, the name counts as taken, so the old copy isn't moved onto what
        // may be a newer one.
        for (size_t i = 0; names && i < names->size(); ++i)
            if (!folder.exists((*names)[i]).value_or(true))
                (void)old->rename((*names)[i], folder, (*names)[i]);
    }
};

// A folder of one install, gone with it.
class Staging {
public:
    static Result<Staging> make(const InstallRoot& root) {
        for (int attempt = 0; attempt < 8; ++attempt) {
            std::string name = std::string(kStaging) + random_hex(16);
            auto folder = root.folder.folder(name, Folder::Mode::any, true);
            // Between making the folder and locking it, another process's sweep can lock and
            // remove it. That can show as FileNotFound, as a lock already held, or as a name that
            // is gone although the lock was got. Each leads to a fresh name; other errors end the
            // attempt.
            if (!folder && folder.error() != "FileNotFound") return std::unexpected(folder.error());
            // Whoever sweeps may have been faster.
            if (folder && ::flock(folder->fd(), LOCK_EX | LOCK_NB) == 0 &&
                root.folder.exists(name).value_or(false))
                return Staging(root, std::move(name), std::move(*folder));
        }
        return fail("SkillInstallTransactionCollision");
    }
    Staging(Staging&&) = default;
    ~Staging() {
        // A Staging that was moved from must not remove the folder that its successor now owns.
        if (!folder_) return;
        // folder_ is closed only after this body, so the lock holds until the tree is gone and no
        // sweep works on it at the same time.
        if (auto removed = root_.folder.remove_tree(name_); !removed)
            trace("skills", "{} stays behind: {}", name_, removed.error().name);
    }
    const Folder& folder() const { return folder_; }

private:
    Staging(const InstallRoot& root, std::string name, Folder folder)
        : root_(root), name_(std::move(name)), folder_(std::move(folder)) {}

    // Only a reference: the root has to outlive each Staging made from it.
    const InstallRoot& root_;
    std::string name_;
    Folder folder_;  // locked
};

// In one step, where the disk can.
Result<void> swap_in(const InstallRoot& root, const Folder& staging, const std::string& name) {
    const std::string staged(kStaged);
    auto rename = [&](unsigned flags) {
        return ::renameat2(staging.fd(), staged.c_str(), root.folder.fd(), name.c_str(), flags) == 0 ? 0
                                                                                                     : errno;
    };
    before_durable_change();
    // The exchange leaves the old skill in the staging folder under the name "staged", and it is
    // deleted along with that folder. ENOENT means that there is nothing to exchange yet, so the
    // new skill is moved in, but not over one that has appeared meanwhile.
    int why = rename(RENAME_EXCHANGE);
    if (why == ENOENT) why = rename(RENAME_NOREPLACE);
    if (why == EINVAL || why == ENOSYS) {
        // Reached where these flags aren't supported; two plain renames do the work, and between
        // them the name is missing. The old skill keeps its name inside "old", because that is all
        // put_back has to tell where it belongs.
        const Folder old = TRY(staging.folder(kOld, Folder::Mode::any, true));
        auto aside = root.folder.rename(name, old, name);
        // FileNotFound is a first install: nothing stands aside, and there is nothing to put back
        // if the second rename fails.
        if (!aside && aside.error() != "FileNotFound") return aside;
        auto swapped = staging.rename(staged, root.folder, name);
        if (!swapped && aside && !old.rename(name, root.folder, name))
            return fail("SkillInstallRollbackFailed");
        TRY(std::move(swapped));
    } else if (why != 0) {
        return fail_errno(why);
    }
    return root.folder.sync();
}

// Waits at most two seconds for another process that works on the same name. Other names have
// locks of their own and don't wait for each other.
Result<FileLock> lock_name(const InstallRoot& root, const std::string& name, const Cancel& cancel) {
    constexpr int64_t kPatienceMs = 2000;
    auto lock = FileLock::take(root.locks, name, Deadline::in_ms(kPatienceMs), cancel);
    if (!lock && lock.error() == "LockBusy") return fail("SkillInstallLockBusy");
    return lock;
}

Result<void> place(const InstallRoot& root, const Folder& source, const std::string& name, bool spares,
                   const Cancel& cancel) {
    // A skill named like a staging folder would be deleted by the next sweep.
    if (!is_skill_name(name) || name.starts_with(kStaging)) return fail("InvalidSkillName");
    const Staging staging = TRY(Staging::make(root));
    const Folder staged = TRY(staging.folder().folder(kStaged, Folder::Mode::any, true));
    // leaves_out goes by the start of the name, so ".gitignore" and ".github" match as well as
    // ".git".
    const CopyRules rules{
        .depth = kDeepest,
        .files = kMostInstalledFiles,
        .bytes = kMostInstalledBytes,
        .keeps_modes = true,
        .leaves_out = [](string_view one, int) -> Result<bool> { return one.starts_with(".git"); },
        .goes_on = [](string_view, const Error& why) { return why == "SymLinkLoop" || why == "NotAFile"; }};
    TRY(copy_tree(source, staged, rules, cancel));
    // Taken after the copy, so that slow copying doesn't use up the patience of others. Being
    // declared after `staging`, it is released before the old skill is deleted.
    const FileLock lock = TRY(lock_name(root, name, cancel));
    // Asked under the lock; before it, two installs could both find the name free. An exists that
    // fails counts as yes.
    if (spares && root.folder.exists(name).value_or(true)) return fail("SkillExists");
    return swap_in(root, staging.folder(), name);
}

// All skills in a folder: itself, and those at any depth.
class FolderInstall {
public:
    FolderInstall(const InstallRoot& root, const std::optional<std::string>& only, bool spares,
                  const Cancel& cancel)
        : root_(root), only_(only), spares_(spares), cancel_(cancel) {}

    Result<std::vector<std::string>> install(const Folder& source, const std::string& name) {
        TRY(visit(source, name, 0));
        // Skills that were spared are an error only if none was installed. If no skill matched at
        // all, the result is an empty list and not a failure.
        if (installed_.empty() && !spared_.empty())
            return fail("SkillExists", spared_.size() == 1 ? spared_[0] : std::string());
        return std::move(installed_);
    }

private:
    Result<void> visit(const Folder& folder, const std::string& name, int depth) {
        if (cancel_.requested()) return fail("Cancelled");
        if (depth > kDeepest) return {};
        // A hidden folder below the source isn't taken as a skill itself, but the walk still goes
        // into it: ".x/skills/pdf" installs "pdf".
        if (depth == 0 || !name.starts_with('.')) {
            const std::string called = name_of_skill(folder, name);
            // The filter may give the folder's name or the one in the header. The skill is
            // installed under the folder's name, yet reported under the header's.
            if (!called.empty() && (!only_ || *only_ == name || *only_ == called)) {
                auto placed = place(root_, folder, name, spares_, cancel_);
                const bool spared = !placed && placed.error() == "SkillExists";
                // Any other failure ends the walk. Skills that were placed before it stay
                // installed.
                if (!placed && !spared) {
                    const std::string why = placed.error() == "TooLarge"
                                                ? fmt::format("it has more than {} files or {} MB",
                                                              kMostInstalledFiles, kMostInstalledBytes >> 20)
                                                : error_reason(placed.error().name);
                    return fail(placed.error().name, fmt::format("{} can't be installed: {}.", name, why));
                }
                (spared ? spared_ : installed_).push_back(called);
            }
        }
        auto names = TRY(folder.names());
        // Two folders of the same name at different places go to the same target: the later one
        // replaces the earlier, or is spared. Sorting makes the outcome independent of the order
        // on disk.
        std::ranges::sort(names);
        for (const std::string& inner : names) {
            const auto status = folder.status(inner);
            if (!status || !S_ISDIR(status->st_mode) || inner == ".git" || inner.starts_with(kStaging))
                continue;
            const Folder next = TRY(folder.folder(inner));
            TRY(visit(next, inner, depth + 1));
        }
        return {};
    }

    // Empty: it is none.
    static std::string name_of_skill(const Folder& folder, const std::string& name) {
        const auto file = folder.file(kSkillFile, O_RDONLY);
        struct stat status;
        if (!file || !is_skill_name(name) || ::fstat(file->get(), &status) != 0) return {};
        const auto text = read_header_text(file->get(), static_cast<uint64_t>(status.st_size));
        // A file that can't be read or has a bad header makes the folder no skill, and the walk
        // goes on. missing_name only fills the place of the read error; nobody sees it.
        auto header = text ? read_skill_header(*text, name) : std::unexpected(HeaderFault::missing_name);
        return header ? std::move(header->name) : std::string();
    }

    const InstallRoot& root_;
    const std::optional<std::string>& only_;
    const bool spares_;
    const Cancel& cancel_;
    std::vector<std::string> installed_, spared_;
};

struct Source {
    std::string text;
    std::optional<std::string> skill;

    // The filter can come from the source text and from the caller. The first one given stays, the
    // same one again is fine, and a different one is an error.
    Result<void> want(const std::optional<std::string>& other) {
        if (skill && other && *skill != *other) return fail("ConflictingSkillInstallFilter");
        if (!skill) skill = other;
        return {};
    }
};

bool is_path(string_view text) {
    return std::ranges::any_of(std::initializer_list<string_view>{"/", "./", "../", "~/"},
                               [&](string_view start) { return text.starts_with(start); });
}
bool is_address(string_view text) { return text.contains("://") || text.starts_with("git@"); }

// "npx skills add owner/name --skill pdf -g -y"
Source read_line(string_view line) {
    constexpr string_view kSkill = "--skill";
    Source source;
    // In the example above, "npx", "skills" and "add" are passed over, "owner/name" becomes the
    // text, "--skill" takes "pdf" with it, and "-g" and "-y" are ignored. After the first source,
    // further words are dropped.
    for (string_view rest = line; !rest.empty();) {
        const string_view word = take_word(rest);
        if (word == kSkill)
            source.skill = take_word(rest);
        else if (word.starts_with("--skill="))
            source.skill = word.substr(kSkill.size() + 1);
        else if (!word.starts_with('-') && !is_one_of(word, {"npx", "bunx", "skills", "add"}) &&
                 source.text.empty())
            source.text = word;
    }
    // Without a source the whole line is kept as text. Unless a folder is called that,
    // install_skills refuses it for its blanks.
    return source.text.empty() ? Source{std::string(line), {}} : source;
}

Result<Source> read_source(const SkillToInstall& wanted) {
    const string_view given = trim(wanted.source);
    if (given.empty()) return fail("InvalidSkillInstallSource");
    Source source = is_skills_add_line(given) ? read_line(given) : Source{std::string(given), {}};
    std::string& text = source.text;
    // An empty catalogue has to be ruled out first, since find would meet an empty string at 0 in
    // any text.
    const size_t link = config::kSkillCatalogue.empty() ? text.npos : text.find(config::kSkillCatalogue);
    if (link != text.npos) {
        std::vector<string_view> parts =
            split(string_view(text).substr(link + config::kSkillCatalogue.size()), '/');
        std::erase(parts, string_view());
        if (parts.size() >= 2) {
            // "/owner/name/pdf" behind the catalogue gives the text "owner/name" and the filter
            // "pdf". The parts are views into `text`, so the third must be read before the next
            // line overwrites it.
            if (parts.size() > 2) TRY(source.want(std::string(parts[2])));
            text = fmt::format("{}/{}", parts[0], parts[1]);
        }
    } else if (const size_t at = text.rfind('@');
               !is_address(text) && !is_path(text) && at != text.npos && at + 1 < text.size()) {
        // "owner/name@pdf" has its slash at 5 and its "@" at 10, so "pdf" becomes the filter and
        // the text shrinks to "owner/name". In "@owner/name" the "@" comes before the slash, and
        // the text stays as it is.
        const size_t slash = text.find('/');
        if (slash > 0 && slash < at) {
            TRY(source.want(text.substr(at + 1)));
            text.resize(at);
        }
    }
    TRY(source.want(wanted.skill));
    return source;
}

std::optional<std::string> local_folder(const std::string& text, const std::string& folder) {
    auto path = text.starts_with("~/") ? expand_home(text) : Result<std::string>(text);
    if (path && !path->starts_with('/')) *path = join_path(folder.empty() ? "." : folder, *path);
    // With its links resolved, the path can be opened by a call that allows none.
    auto real = path ? real_path(*path) : path;
    struct stat status;
    if (!real || ::stat(real->c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return std::nullopt;
    return std::move(*real);
}

}  // namespace

bool is_skills_add_line(string_view line) {
    line = trim(line);
    return (line.starts_with("npx ") || line.starts_with("bunx ")) && line.contains("skills add");
}

Result<std::vector<std::string>> install_skills(const std::string& root_path, const SkillToInstall& wanted,
                                                const Cancel& cancel, string_view repositories) {
    const Source source = TRY(read_source(wanted));
    const InstallRoot root = TRY(InstallRoot::open(root_path));
    root.sweep();
    FolderInstall install(root, source.skill, wanted.spares_installed, cancel);
    // Tried before any repository, so "owner/name" means the local folder if there is one.
    if (const auto folder = local_folder(source.text, wanted.folder)) {
        const Folder local = TRY(Folder::open_without_links(*folder));
        return install.install(local, std::string(file_name(*folder)));
    }
    // Text in the form of a path never turns into a repository's address.
    if (is_path(source.text)) return fail("SkillInstallFailed", "There is no such folder.");
    if (source.text.find_first_of(" \t\n") != source.text.npos) return fail("InvalidSkillInstallSource");
    const std::string address =
        is_address(source.text) ? source.text : fmt::format("{}{}.git", repositories, source.text);
    // Holds the fetched tree while its skills are installed; place makes another staging folder
    // for each of them.
    const Staging staging = TRY(Staging::make(root));
    const std::string target = join_path(TRY(staging.folder().path()), kFetched);
    if (auto fetched = git::fetch_tree(address, std::nullopt, target, cancel); !fetched) {
        if (fetched.error() == "Cancelled") return std::unexpected(std::move(fetched).error());
        const auto& [name, said] = fetched.error();
        return fail("SkillInstallFailed", said.empty() ? error_notice(name) : said);
    }
    // The fetched folder is called "fetched", so a skill at its top takes its name from the
    // source: "owner/name.git" gives "name".
    std::string name(file_name(source.text));
    if (name.ends_with(".git")) name.resize(name.size() - 4);
    const Folder fetched = TRY(staging.folder().folder(kFetched));
    return install.install(fetched, name);
}

Result<std::string> create_skill(const std::string& root_path, const std::string& name) {
    if (!is_skill_name(name) || name.starts_with(kStaging)) return fail("InvalidSkillName");
    // The name stands there without quotes, so "a " would read back as "a", and "'a" as a
    // malformed quote. Both are refused by the check that follows.
    const std::string text = fmt::format(
        "---\nname: {0}\ndescription: Describe when this skill should activate\n---\n\n# {0}\n\n"
        "Instructions for this skill...\n",
        name);
    // A name that its own header couldn't tell would be a skill that nobody finds.
    if (const auto header = read_skill_header(text, name); !header || header->name != name)
        return fail("InvalidSkillName");
    const Folder root = TRY(Folder::open(root_path, Folder::Mode::any, true));
    const Folder skill = TRY(root.folder(name, Folder::Mode::any, true));
    // O_EXCL keeps an existing SKILL.md from being overwritten. A folder that is there without one
    // gets it.
    const auto file = skill.file(kSkillFile, O_WRONLY | O_CREAT | O_EXCL, 0644);
    if (!file) return fail(file.error() == "PathAlreadyExists" ? "SkillExists" : file.error().name);
    TRY(write_all(file->get(), text));
    return join_path(join_path(root_path, name), kSkillFile);
}

Result<void> remove_skill(const std::string& folder) {
    const std::string name(file_name(folder));
    if (!is_skill_name(name)) return fail("InvalidSkillName");
    const InstallRoot root = TRY(InstallRoot::open(std::string(parent_path(folder))));
    const Staging staging = TRY(Staging::make(root));
    const FileLock lock = TRY(lock_name(root, name, Cancel::never()));
    // Moved to "staged" and not to "old": if the process ends before the deletion, the next sweep
    // deletes the skill instead of putting it back.
    return root.folder.rename(name, staging.folder(), kStaged);  // whole until now, and gone at once
}

}  // namespace zelk::extensions
