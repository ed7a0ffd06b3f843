#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"

// Changes what stands in the folder with the installed mods (engine/config/mods/installed.h says how). Each
// mod is as it was or as it will be at every moment, also for sessions that read it meanwhile, and one
// process at a time changes it.
//
// What people must know of is an error with a sentence as its text: BadModName, AlreadyInstalled,
// NotInstalled, Busy, BothLinks.
namespace zelk::extensions::mods {

// The mod's files, ready on the same disk: the store takes that folder as it is.
struct ReadyFiles {
    const Folder& in;
    std::string_view name;
};
Result<void> install_mod(const std::string& mods, const std::string& name, ReadyFiles files);
Result<void> replace_mod(const std::string& mods, const std::string& name, ReadyFiles files);
Result<void> switch_mod(const std::string& mods, const std::string& name, bool on);
Result<void> remove_mod(const std::string& mods, const std::string& name);

// Removes the files of versions that nothing leads to and no session uses. What can't be removed now stays
// for the next time; all of it runs after each change.
void sweep_store(const std::string& mods);

}  // namespace zelk::extensions::mods
