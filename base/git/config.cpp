/*
 * Gathers git's settings from the system's, the user's and the repository's files into one list
 * and answers questions from it. Files are read from the most general layer to the most
 * particular, and lookups go from the back, so the later entry wins. An included file's entries
 * are put right behind the one that names it. A file that can't be used is noted as a problem and
 * the others are still read. file_settings() then draws from the finished list what the handling
 * of files needs.
 */
#include "base/git/config.h"

#include <fcntl.h>

#include <cctype>
#include <cstdlib>
#include <ranges>

#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config_text.h"
#include "base/text/cut.h"
#include "base/text/glob.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

using Layer = GitConfigEntry::Layer;

// The bytes limit a single file as well as the sum of all.
constexpr size_t kMaxFiles = 64, kMaxBytes = 1 << 20;
constexpr int kMaxDepth = 10;

// A variable that is set but empty stays empty; the other value is only for one that isn't set.
std::string environment(const char* name, std::string_view otherwise = "") {
    const char* value = std::getenv(name);
    return value ? value : std::string(otherwise);
}

// A folder of settings that follows the desktop's rules: ~/.config/git unless the environment says otherwise.
std::string git_settings_folder() {
    std::string folder = environment("XDG_CONFIG_HOME");
    // Here an empty variable counts as unset. Without a home folder too, the result is empty and
    // callers skip the file.
    if (folder.empty() && !home_folder().empty()) folder = join_path(home_folder(), ".config");
    return folder.empty() ? "" : join_path(folder, "git");
}

bool fits(std::string_view pattern, std::string_view text, bool ignore_case) {
    // The steps bound the work on a costly pattern; one that is given up counts as no match.
    int steps = kGlobSteps;
    GlobMatch match = git_glob_match(pattern, text, {.is_path = true, .ignore_case = ignore_case}, steps);
    if (match == GlobMatch::aborted) trace("git", "condition of {} bytes given up", pattern.size());
    return match == GlobMatch::yes;
}

// One reader serves all layers, so the limits hold for all files together. It keeps a reference to
// the repository, which must outlive it.
class Reader {
public:
    Reader(const std::optional<Repository>& repository, Includes includes)
        : repository_(repository), includes_(includes) {}

    // Calls itself for includes. A file that includes itself is read at depths 0 to 10, eleven
    // times, and reported at depth 11.
    void read(const std::string& path, Layer layer, int depth = 0) {
        // The limit is reported once; after that, files of later layers are passed over silently
        // too.
        if (limit_reported_) return;
        // Counts attempts, so missing files and /dev/null use up the limit as well.
        if (++files_tried_ > kMaxFiles) {
            limit_reported_ = true;
            return report("include_limit", path, layer);
        }
        if (depth > kMaxDepth) return report("include_depth", path, layer);
        if (path == "/dev/null") return;
        // Before any attempt to read, so the list also names files that are missing or refused.
        config_.files.push_back(path);
        if (!path.starts_with('/')) return report("relative_path", path, layer);
        auto text = read_git_file(AT_FDCWD, path, kMaxBytes);
        if (!text) return report(text.error().name, path, layer);
        // Neither text nor error: nothing to add and nothing to report.
        if (!*text) return;
        if ((bytes_ += (*text)->size()) > kMaxBytes) {
            // A refused file doesn't count: after 900 KiB one of 200 is refused, but one of 100
            // still fits.
            bytes_ -= (*text)->size();
            return report("config_bytes_limit", path, layer);
        }
        auto entries = parse_git_config(**text);
        // One error in the syntax and none of the file's entries are taken.
        if (!entries) return report("invalid_config", path, layer);
        for (GitConfigEntry& entry : *entries) {
            entry.layer = layer;
            // Must come before the entry is moved into the list.
            std::string included = included_file(entry, path);
            config_.entries.push_back(std::move(entry));
            // Read on the spot, so what follows in the including file overrides what the included
            // one says.
            if (!included.empty()) read(included, layer, depth + 1);
        }
    }

    GitConfig& config() { return config_; }

private:
    void report(std::string_view reason, const std::string& path, Layer layer) {
        trace("git", "configuration {}: {}", path, reason);
        config_.problems.push_back({std::string(reason), path, layer});
    }

    // Gives the path to read, or an empty one if the entry includes nothing or its condition
    // doesn't hold.
    std::string included_file(const GitConfigEntry& entry, const std::string& file) {
        if (entry.name != "path" || !entry.value || entry.value->empty()) return {};
        bool always = entry.section == "include" && !entry.subsection;
        bool sometimes = entry.section == "includeif" && entry.subsection;
        // With Includes::any, conditions aren't examined and count as met.
        if (!always && !(sometimes && (includes_ == Includes::any || holds(*entry.subsection, file))))
            return {};
        const std::string& value = *entry.value;
        // Cutting only the tilde keeps the slash that joins the two. Another user's home, as in
        // "~name/", isn't looked up.
        if (value.starts_with("~/")) return home_folder().empty() ? "" : home_folder() + value.substr(1);
        if (value.starts_with('~')) return {};
        // In /etc/gitconfig, "extra" means /etc/extra.
        return value.starts_with('/') ? value : join_path(parent_path(file), value);
    }

    bool holds(std::string_view condition, const std::string& file) {
        if (condition.starts_with("gitdir:")) return is_git_dir(condition.substr(7), file, false);
        if (condition.starts_with("gitdir/i:")) return is_git_dir(condition.substr(9), file, true);
        if (condition.starts_with("onbranch:")) {
            std::string pattern(condition.substr(9));
            if (pattern.ends_with('/')) pattern += "**";
            std::string branch = current_branch();
            // Without a branch not even "**" holds.
            return !branch.empty() && fits(pattern, branch, false);
        }
        trace("git", "condition not looked at: {}", condition);
        return false;
    }

    bool is_git_dir(std::string_view wanted, const std::string& file, bool ignore_case) {
        if (!repository_ || wanted.empty()) return false;
        std::string pattern(wanted);
        if (pattern.starts_with('~')) {
            if (!pattern.starts_with("~/") || home_folder().empty()) return false;
            pattern = home_folder() + pattern.substr(1);
        }
        if (pattern.starts_with("./")) {
            // "./" is the folder where the file really is, with links resolved.
            auto real = resolve_path("/", file);
            if (!real) return false;
            pattern = std::string(parent_path(*real)) + pattern.substr(1);
        }
        if (!pattern.starts_with('/')) pattern.insert(0, "**/");
        if (pattern.ends_with('/')) pattern += "**";
        // The folder counts under the name by which it was found and, failing that, under its real
        // one.
        if (fits(pattern, repository_->git_dir, ignore_case)) return true;
        auto real = resolve_path("/", repository_->git_dir);
        return real && fits(pattern, *real, ignore_case);
    }

    // "ref: refs/heads/main" gives "main"; a HEAD that holds a bare commit gives nothing.
    std::string current_branch() const {
        constexpr std::string_view kOpening = "ref: refs/heads/";
        if (!repository_) return {};
        auto head = read_git_file(AT_FDCWD, repository_->git_dir + "/HEAD", 4096);
        if (!head || !*head) return {};
        std::string_view text = trim(**head);
        return text.starts_with(kOpening) ? std::string(text.substr(kOpening.size())) : "";
    }

    const std::optional<Repository>& repository_;
    Includes includes_;
    GitConfig config_;
    size_t files_tried_ = 0, bytes_ = 0;
    bool limit_reported_ = false;
};

bool is_true(const GitConfigEntry* entry) { return entry && parse_git_bool(entry->value).value_or(false); }

}  // namespace

// Only entries without a subsection. The pointer leads into the list and holds until that changes.
const GitConfigEntry* GitConfig::find(std::string_view section, std::string_view name) const {
    for (const GitConfigEntry& entry : std::views::reverse(entries))
        if (entry.name == name && entry.section == section && !entry.subsection) return &entry;
    return nullptr;
}

GitConfig read_git_config(const std::optional<Repository>& repository, Includes includes) {
    Reader reader(repository, includes);
    // Set but empty means false, so the system's file is still read.
    const char* no_system = std::getenv("GIT_CONFIG_NOSYSTEM");
    if (!no_system || !parse_git_bool(no_system).value_or(false))
        reader.read(environment("GIT_CONFIG_SYSTEM", "/etc/gitconfig"), Layer::system);
    // If set, this file replaces both of the user's; if empty, there is no global layer at all.
    if (const char* only = std::getenv("GIT_CONFIG_GLOBAL")) {
        if (*only) reader.read(only, Layer::global);
    } else {
        if (std::string folder = git_settings_folder(); !folder.empty())
            reader.read(folder + "/config", Layer::global);
        // Second, so ~/.gitconfig overrides the file in the settings folder.
        if (!home_folder().empty()) reader.read(join_path(home_folder(), ".gitconfig"), Layer::global);
    }
    if (repository) {
        reader.read(repository->common_dir + "/config", Layer::local);
        const GitConfigEntry* own = reader.config().find("extensions", "worktreeconfig");
        // Only the repository's own file can switch this on. The pointer isn't used after the
        // read, which may move the entries.
        if (own && own->layer == Layer::local && is_true(own))
            reader.read(repository->git_dir + "/config.worktree", Layer::worktree);
    }
    return std::move(reader.config());
}

// A name without a value is true, but an empty value is false. Numbers are true unless zero: "-1"
// and "007" are, "00" isn't. Anything else, such as "1k" or a lone sign, gives no answer.
std::optional<bool> parse_git_bool(const std::optional<std::string>& value) {
    if (!value) return true;
    std::string word = lower_ascii(*value);
    if (word == "true" || word == "yes" || word == "on") return true;
    if (word.empty() || word == "false" || word == "no" || word == "off") return false;
    std::string_view digits = word;
    if (digits.starts_with('-') || digits.starts_with('+')) digits.remove_prefix(1);
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos) return {};
    return digits.find_first_not_of('0') != digits.npos;
}

FileSettings file_settings(const GitConfig& config, const std::optional<Repository>& repository) {
    FileSettings settings;
    if (const GitConfigEntry* entry = config.find("core", "ignorecase")) {
        auto value = parse_git_bool(entry->value);
        // A value that can't be understood counts as false and is listed as rejected.
        settings.ignore_case = value.value_or(false);
        if (!value) settings.rejected.push_back("core.ignorecase");
    }
    // find() won't do here, as it could return another layer's entry. The last local one decides.
    for (const GitConfigEntry& entry : std::views::reverse(config.entries)) {
        // The objects are the repository's: no one else can say what they are.
        if (entry.layer != Layer::local || entry.section != "extensions" || entry.name != "objectformat" ||
            entry.subsection)
            continue;
        std::string format = lower_ascii(entry.value.value_or(""));
        settings.sha256_objects = format == "sha256";
        if (format != "sha1" && format != "sha256") settings.rejected.push_back("extensions.objectformat");
        break;
    }
    if (const GitConfigEntry* entry = config.find("core", "excludesfile")) {
        // Links are followed for a path from the system's or the user's settings, not for one that
        // the repository sets.
        settings.excludes_follow_link = entry->layer == Layer::system || entry->layer == Layer::global;
        // A relative path starts at the work tree and is dropped without a repository. One that
        // ends up empty stays so: the default below is only for when no entry exists.
        std::string path = entry->value.value_or("");
        if (path.starts_with("~/"))
            path = home_folder().empty() ? "" : home_folder() + path.substr(1);
        else if (!path.empty() && !path.starts_with('/'))
            path = repository ? join_path(repository->work_tree, path) : "";
        settings.excludes_file = std::move(path);
    } else if (std::string folder = git_settings_folder(); !folder.empty()) {
        settings.excludes_file = folder + "/ignore";
        settings.excludes_follow_link = true;
    }
    return settings;
}

}  // namespace zelk::git
