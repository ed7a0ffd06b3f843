#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::extensions {
class HookFiles;
}

namespace zelk::policy {

struct Permissions;

// Whose yes it takes to get at a file, besides what rules say. From "looked_at" on no yes for a folder covers
// it.
enum class Guard : uint8_t {
    none,
    looked_at,  // a person's or a safety review's: keys, and what starts programs
    person      // a person's each time, or a rule that names the very place: what Zelk itself works by
};

// May this path be read, or written, unasked? Paths are absolute and real. A folder of the session is an
// ordinary project, wherever it lies: only what is within counts.
class Places {
public:
    explicit Places(Texts folders, std::shared_ptr<const extensions::HookFiles> hooks = nullptr);
    explicit Places(const Permissions& permissions);

    // Keys and sign-ins, and the home folder's hidden files.
    Guard to_read(std::string_view path) const;
    // These, and what something else will run or trust: git's own files, start-up files, programs on the
    // PATH, editors' tasks, a project's servers and hooks with their scripts.
    Guard to_write(std::string_view path) const;
    // The same for what a command made elsewhere: programs belong where the PATH finds them.
    Guard to_bring_back(std::string_view path) const;

    // Zelk's own folder, wherever it lies. Its files may be links to where their owner keeps them; those
    // places count too: the real place of the folder, or of the link's target, that holds the path. Empty for
    // all other paths.
    std::string_view own_place(std::string_view path) const;
    bool is_own_folder(std::string_view path) const;  // Zelk's folder itself, with all that is in it
    // Whether a shell may find these, or what takes a person to read, for an absolute pattern.
    bool may_be_own(std::string_view pattern) const;

private:
    struct OwnPlace {
        std::string path, name;  // name: from Zelk's folder on, empty for itself
    };
    void find_own_places();
    void add_links(const std::string& folder);
    const OwnPlace* find_own(std::string_view path) const;
    static std::string_view first_name(const OwnPlace& place, std::string_view path);
    std::string_view folder_of(std::string_view path) const;
    bool is_private(std::string_view path, std::string_view folder) const;
    bool is_on_path(std::string_view path, std::string_view folder) const;
    bool is_run_by_hook(std::string_view path) const;
    static bool is_run_by_git(std::string_view path, std::string_view folder);

    Texts folders_;
    std::shared_ptr<const extensions::HookFiles> hooks_;
    std::string home_;
    std::vector<OwnPlace> own_;
};

}  // namespace zelk::policy
