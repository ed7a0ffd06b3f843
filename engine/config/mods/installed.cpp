/*
 * Reads the folder of mods and hands out mods whose files are locked against removal. look_into
 * sorts the links into mods and faults without opening what they lead to. From there
 * list_installed reads each manifest without a lock, while hold_mods sends every enabled mod
 * through hold_mod, which locks a version before it reads it. mods_now shares the last good set
 * between threads and builds another when the fingerprint of the links has changed.
 */
#include "engine/config/mods/installed.h"

#include <fmt/format.h>
#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/hex.h"
#include "base/trace/trace.h"
#include "engine/config/early_settings.h"

namespace zelk::config::mods {
namespace {

constexpr std::chrono::seconds kPatience{2};  // with who changes a mod

constexpr std::pair<std::string_view, std::string_view> kFaultWords[]{
    {"BothLinks", "mod has both enabled and disabled links."},
    {"BadModName", "invalid mod name."},
    {"NotALink", "mod entry is not a symbolic link."},
    {"BrokenLink", "mod link is broken."},
    {"InvalidLink", "mod link is invalid."},
    {"Removed", "mod is gone."},
    {"Busy", "mod is busy."},
    {"ManifestMissing", "mod.json is missing."},
    {"OtherMod", "mod.json names a different mod."},
    {"ManifestIrregular", "could not read mod.json."},
    {"ManifestUnreadable", "could not read mod.json."}};

Result<std::string> read_link(const Folder& folder, const std::string& name) {
    char text[PATH_MAX];
    const ssize_t size = ::readlinkat(folder.fd(), name.c_str(), text, sizeof text);
    // readlinkat writes no terminating zero, so the text is built from the size it returns.
    return size < 0 ? fail_errno(errno) : Result<std::string>(std::string(text, static_cast<size_t>(size)));
}

// Which links there are of each mod: on, off.
Result<std::map<std::string, std::pair<bool, bool>>> names_in(const Folder& folder) {
    const std::vector<std::string> names = TRY(folder.names());
    std::map<std::string, std::pair<bool, bool>> found;
    for (const std::string& name : names) {
        if (name.starts_with('.')) continue;
        const bool off = name.size() >= kOff.size() && name.ends_with(kOff);
        // The links foo and foo.off meet under the key foo, each setting its own half of the pair;
        // both halves set is what later becomes BothLinks.
        auto& links = found[name.substr(0, name.size() - (off ? kOff.size() : 0))];
        (off ? links.second : links.first) = true;
    }
    return found;
}

std::optional<Error> fault_of_entry(const Folder& folder, const InstalledMod& mod, bool both) {
    if (!is_mod_name(mod.name)) return Error{"BadModName", {}};
    if (both) return Error{"BothLinks", {}};
    // Only the entry itself is looked at here. If its status can't be had, no fault is set, and
    // whoever follows the link finds out.
    auto status = folder.status(file_name(mod.link));
    if (status && !S_ISLNK(status->st_mode)) return Error{"NotALink", {}};
    return {};
}

struct Listing {
    Folder folder;
    std::string path;  // without links
    InstalledMods found;
};
Result<Listing> look_into(const std::string& path) {
    auto real = real_path(path);
    // A missing folder means that nothing is installed, so it gives an empty listing; other errors
    // go to the caller.
    if (!real && real.error() == "FileNotFound") return Listing();
    Listing listing;
    listing.path = TRY(std::move(real));
    listing.folder = TRY(Folder::open(listing.path));
    const auto names = TRY(names_in(listing.folder));
    for (const auto& [name, links] : names) {
        // The map is in order of name, so the first 32 names stay. Mods that are off or faulty
        // count too, and exactly 32 don't set over_limit.
        if (listing.found.mods.size() == kMostMods) {
            listing.found.over_limit = true;
            break;
        }
        // With both links the mod counts as not enabled and its path is that of the link without
        // .off.
        InstalledMod mod{.name = name,
                         .enabled = links.first && !links.second,
                         .link = join_path(listing.path, links.first ? name : off_link(name))};
        mod.fault = fault_of_entry(listing.folder, mod, links.first && links.second);
        listing.found.mods.push_back(std::move(mod));
    }
    return listing;
}

}  // namespace

std::string mods_folder() { return state_path("mods"); }
std::string off_link(std::string_view name) { return std::string(name) + std::string(kOff); }

Result<Folder> open_mods(const std::string& path, bool create) {
    auto real = real_path(path);
    // The path is resolved first, so a link to the folder is followed. With create, any failure to
    // resolve it leads to the line below.
    if (real || !create) return real ? Folder::open(*real) : std::unexpected(std::move(real).error());
    return Folder::open(path, Folder::Mode::any, true);
}

Result<Folder> open_pins(const Folder& mods) {
    const Folder locks = TRY(mods.folder(kLocks, Folder::Mode::repair_private, true));
    return locks.folder(kPins, Folder::Mode::repair_private, true);
}

std::optional<std::string> version_of_link(std::string_view text, std::string_view name) {
    constexpr size_t kDigits = 16;
    const std::string start = std::string(kStore) + "/" + std::string(name) + "-";
    // For the name foo, .store/foo-0123456789abcdef gives foo-0123456789abcdef. For the name a,
    // .store/a-b-0123456789abcdef gives nothing, since b- isn't hex: a link can't pass for a
    // version of another mod.
    if (!text.starts_with(start) || !is_hex(text.substr(start.size()), kDigits)) return {};
    return std::string(text.substr(kStore.size() + 1));
}

Result<InstalledMods> list_installed(const std::string& folder) {
    Listing listing = TRY(look_into(folder));
    InstalledMods& found = listing.found;
    for (InstalledMod& mod : found.mods) {
        // Mods that are switched off go through here as well; only those with a fault already are
        // passed over.
        if (mod.fault) continue;
        auto files = real_path(mod.link);
        auto opened = files ? Folder::open(*files) : std::unexpected(files.error());
        if (!opened) {
            mod.fault = Error{"BrokenLink", {}};
            continue;
        }
        auto manifest = read_manifest(*opened, mod.name);
        if (manifest)
            mod.manifest = *std::move(manifest);
        else
            mod.fault = manifest.error();
    }
    // found is a reference into listing, so without the move the list would be copied.
    return std::move(found);
}

std::string_view fault_text(std::string_view fault) {
    for (const auto& [name, words] : kFaultWords)
        if (name == fault) return words;
    // A fault outside the table that has a manifest text is a mistake in mod.json; whatever is
    // left gets the general sentence.
    return manifest_error_text(fault).empty() ? "could not read mod." : "mod.json is invalid.";
}

std::string over_limit_notice() {
    return fmt::format("more than {} mods are installed; extra mods were skipped.", kMostMods);
}

// Reads the link, locks the version it names and then opens that version's files. The lock moves
// into the Mod, so the files stay as long as somebody has the ModRef.
Result<ModRef> hold_mod(const std::string& path, const std::string& name, const Cancel& cancel, Which which) {
    if (!is_mod_name(name)) return fail("BadModName");
    auto real = real_path(path);
    if (!real) return fail("Removed");
    const Folder mods = TRY(Folder::open(*real));
    std::string last_text;
    constexpr int kTries = 8;  // an update may move the link meanwhile
    for (int i = 0; i < kTries; ++i) {
        const bool off = mods.exists(off_link(name)).value_or(false);
        if (off && mods.exists(name).value_or(false)) return fail("BothLinks");
        if (off && which == Which::enabled) return fail("Removed");
        const std::string link = off ? off_link(name) : name;
        auto text = read_link(mods, link);
        if (!text) {
            if (text.error() == "FileNotFound") return fail("Removed");
            return fail("NotALink");
        }
        const auto version = version_of_link(*text, name);
        // A link that leads somewhere, but not to a version of this mod in the store, is
        // InvalidLink; one that leads nowhere is BrokenLink.
        if (!version) return fail(real_path(join_path(*real, link)) ? "InvalidLink" : "BrokenLink");
        // First the lock, then the look: who removes a version has the lock for himself.
        const Folder pins = TRY(open_pins(mods));
        auto lock = FileLock::take(pins, *version, Deadline::in(kPatience), cancel, Share::readers);
        // Other errors keep their name, which is how hold_mods recognizes Cancelled.
        if (!lock) return fail(lock.error() == "LockBusy" ? "Busy" : lock.error().name);
        auto store = mods.folder(kStore);
        auto files = store ? store->folder(*version) : std::unexpected(store.error());
        if (files) {
            Manifest manifest = TRY(read_manifest(*files, name));
            return std::make_shared<const Mod>(Mod{name, join_path(*real, name),
                                                   join_path(join_path(*real, kStore), *version),
                                                   std::move(manifest), *std::move(lock)});
        }
        // The files are gone although the link named them. If the link says the same as in the
        // round before, no update is moving it and it's broken; if it names another version, that
        // one is tried next. After 8 rounds without an answer the mod is Busy.
        if (*text == last_text) return fail("BrokenLink");
        last_text = *std::move(text);
    }
    return fail("Busy");
}

std::optional<FileLock> hold_version(const std::string& files) {
    const std::string_view store = parent_path(files);
    // Only a folder directly inside .store is a version; for any other path there is nothing to
    // lock.
    if (file_name(store) != kStore) return {};
    auto mods = Folder::open(std::string(parent_path(store)));
    auto pins = mods ? open_pins(*mods) : std::unexpected(mods.error());
    if (!pins) return {};
    auto lock =
        FileLock::take(*pins, file_name(files), Deadline::in(kPatience), Cancel::never(), Share::readers);
    // The look comes after the lock, as in hold_mod: files seen before it could be gone by the
    // time it's taken.
    if (!lock || !Folder::open(files)) return {};
    return *std::move(lock);
}

Result<std::shared_ptr<const ModSet>> hold_mods(const std::string& path, const Cancel& cancel) {
    ModSet set{.fingerprint = fingerprint(path)};  // first: what changes meanwhile is looked at again
    Listing listing = TRY(look_into(path));
    set.over_limit = listing.found.over_limit;
    for (InstalledMod& mod : listing.found.mods) {
        if (!mod.fault && mod.enabled) {
            auto held = hold_mod(listing.path, mod.name, cancel);
            if (held) {
                set.mods.push_back(*std::move(held));
                continue;
            }
            // Cancelling ends the whole call, while any other error becomes the fault of this one
            // mod and the rest go on.
            if (held.error() == "Cancelled") return std::unexpected(held.error());
            mod.fault = held.error();
        }
        // A mod that is switched off is left out silently, whatever is wrong with it. BothLinks
        // has to be named here because such a mod counts as not enabled.
        if (mod.fault && (mod.enabled || *mod.fault == "BothLinks")) set.faults.push_back(std::move(mod));
    }
    return std::make_shared<const ModSet>(std::move(set));
}

std::shared_ptr<const ModSet> enabled_mods() {
    return mods_enabled() ? mods_now() : std::make_shared<const ModSet>();
}

std::shared_ptr<const ModSet> mods_now() {
    static std::mutex mutex;
    static std::string known_folder;
    // Keeps the locks of its mods too, until another set takes its place and the last user of the
    // old one lets go.
    static std::shared_ptr<const ModSet> known;
    const std::string folder = mods_folder();
    const uint64_t now = fingerprint(folder);
    {
        // The mutex covers just the comparison. hold_mods runs without it, since it may wait up to
        // two seconds for a lock and would hold up every other thread.
        std::lock_guard lock(mutex);
        if (known && known_folder == folder && known->fingerprint == now) return known;
    }
    auto set = hold_mods(folder);
    if (!set) {
        trace("mods", "{} can't be read: {}", folder, set.error().name);
        return std::make_shared<const ModSet>(ModSet{.unreadable = set.error().name});
    }
    // A lock that comes free changes no link and so no fingerprint. If a set with a Busy mod were
    // kept, that mod would stay missing until something else changed.
    const bool may_differ_soon =
        std::ranges::any_of((*set)->faults, [](const InstalledMod& mod) { return *mod.fault == "Busy"; });
    std::lock_guard lock(mutex);
    if (!may_differ_soon) {
        // Another thread may have stored its set meanwhile. Should this one be older, its
        // fingerprint no longer fits and the next call reads the folder again.
        known = *set;
        known_folder = folder;
    }
    return *set;
}

uint64_t fingerprint(const std::string& path) {
    auto real = real_path(path);
    auto folder = real ? Folder::open(*real) : std::unexpected(real.error());
    auto names = folder ? folder->names() : std::unexpected(folder.error());
    // A missing folder and one without mods both give 0; any other error gives the hash of its
    // name, so a change of error shows as well.
    if (!names) return names.error() == "FileNotFound" ? 0 : stable_hash(names.error().name);
    // The store and the locks have names with a dot, so making them doesn't count as a change.
    std::erase_if(*names, [](const std::string& name) { return name.starts_with('.'); });
    if (names->empty()) return 0;
    std::ranges::sort(*names);
    std::string all;
    for (const std::string& name : *names) {
        const auto text = read_link(*folder, name);
        // The length marks where a name ends, whatever characters it has, and the flag keeps the
        // text of a link apart from an error's name.
        all +=
            fmt::format("{}:{}{}:{}", name.size(), name, text.has_value(), text ? *text : text.error().name);
    }
    return stable_hash(all);
}

}  // namespace zelk::config::mods
