#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/git/repository.h"

namespace zelk::git {

// One line `name = value` of git's configuration. Section and name are in lower case.
struct GitConfigEntry {
    enum class Layer { system, global, local, worktree };
    std::string section;
    std::optional<std::string> subsection;
    std::string name;
    std::optional<std::string> value;  // none: the name alone, which means true
    Layer layer{};
};
struct GitConfigProblem {
    std::string reason, path;  // "invalid_config", "too_large", "AccessDenied"…
    GitConfigEntry::Layer layer{};
};
struct GitConfig {
    std::vector<GitConfigEntry> entries;  // as read: of two with the same name, the later one counts
    std::vector<GitConfigProblem> problems;
    std::vector<std::string> files;

    // The last of that name without a subsection.
    const GitConfigEntry* find(std::string_view section, std::string_view name) const;
};

// What git would read for that repository (or outside of any), with what the files include. At most 64 files
// and 1 MiB together. `any`: also what they include on a condition that doesn't hold now.
enum class Includes { that_hold, any };
GitConfig read_git_config(const std::optional<Repository>& repository,
                          Includes includes = Includes::that_hold);

// Git's words for true and false, or a number; nothing for anything else.
std::optional<bool> parse_git_bool(const std::optional<std::string>& value);

// What the configuration says about finding files.
struct FileSettings {
    std::string excludes_file;  // ignore rules for every repository; empty: none
    bool excludes_follow_link = false;
    bool ignore_case = false;
    bool sha256_objects = false;
    std::vector<std::string_view> rejected;  // settings whose value can't be used
};
FileSettings file_settings(const GitConfig& config, const std::optional<Repository>& repository);

}  // namespace zelk::git
