#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/file.h"
#include "engine/config/mods/manifest.h"

// What stands in `mods/`. The link NAME there says that a mod is installed and on, NAME.off that it's off. It
// leads to the files of its version, which never change: an update makes other files and moves the link.
namespace zelk::config::mods {

inline constexpr size_t kMostMods = 32;
inline constexpr std::string_view kStore = ".store", kLocks = ".locks", kPins = "pins", kOff = ".off";

std::string mods_folder();                    // empty when no home folder is known
std::string off_link(std::string_view name);  // "NAME.off"
// The folder with all of them, which may be a link to it. Made where it's missing and `create` says so.
Result<Folder> open_mods(const std::string& path, bool create = false);
// The folder with a lock for each version in use.
Result<Folder> open_pins(const Folder& mods);
// "NAME-0123456789abcdef", the folder of a version, from what its link says; nothing for any other text.
std::optional<std::string> version_of_link(std::string_view link_text, std::string_view name);

struct InstalledMod {
    std::string name;
    bool enabled{};
    std::string link;  // its path
    std::optional<Manifest> manifest;
    // Why it isn't used: BothLinks, BadModName, NotALink, BrokenLink, InvalidLink, Removed, Busy; the errors
    // of read_manifest.
    std::optional<Error> fault;
};
struct InstalledMods {
    std::vector<InstalledMod> mods;  // by name
    bool over_limit{};               // there are more, which aren't used
};
Result<InstalledMods> list_installed(const std::string& folder);  // no folder: none

std::string_view fault_text(std::string_view fault);  // "mod link is broken."
std::string over_limit_notice();

// A mod whose files nobody removes while this lives, whatever becomes of the mod meanwhile.
struct Mod {
    std::string name;
    std::string link;    // says which mod it is, after an update too: for approvals and fingerprints
    std::string folder;  // its files: what is read and run
    Manifest manifest;
    std::optional<FileLock> in_use;  // none: it isn't installed yet
};
using ModRef = std::shared_ptr<const Mod>;

// The errors are the faults of InstalledMod. One that is switched off counts as Removed unless asked for.
enum class Which { enabled, any };
Result<ModRef> hold_mod(const std::string& folder, const std::string& name,
                        const Cancel& cancel = Cancel::never(), Which which = Which::enabled);

// Keeps the files of a version for a process that runs from them, as long as the answer lives. Nothing: none
// lies there any more.
std::optional<FileLock> hold_version(const std::string& files);

struct ModSet {
    std::vector<ModRef> mods;          // by name
    std::vector<InstalledMod> faults;  // those that should have been among them
    bool over_limit{};
    std::string_view unreadable;  // the folder: an error's name
    uint64_t fingerprint{};
};
Result<std::shared_ptr<const ModSet>> hold_mods(const std::string& folder,
                                                const Cancel& cancel = Cancel::never());

// The user's, as they are now: the same set as long as nothing was installed, removed, switched or updated.
// Empty while mods are switched off. Any thread.
std::shared_ptr<const ModSet> enabled_mods();
// The same whatever the switch says.
std::shared_ptr<const ModSet> mods_now();

// Changes with what is installed, switched on, and which version.
uint64_t fingerprint(const std::string& folder);

}  // namespace zelk::config::mods
