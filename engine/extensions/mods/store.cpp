/*
 * Installs, replaces, switches and removes mods by moving a folder of files into a store and
 * pointing a symlink of the mod at it. An operation begins a Change, which holds the mod's lock
 * and knows whether the on link or the off link exists, and then alters that one link. Install,
 * replace and remove let the Change end before they call sweep_store, because the sweep asks for
 * the same lock without waiting. The sweep deletes versions that neither link names and whose pin
 * can be locked at once.
 */
#include "engine/extensions/mods/store.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <stdio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <optional>
#include <set>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/trace/trace.h"
#include "engine/config/mods/installed.h"

namespace zelk::extensions::mods {
namespace {

using namespace config::mods;

constexpr std::chrono::seconds kPatience{2};  // with who changes the same mod
constexpr size_t kDigits = 16;

// The text of a link, relative to the folder with the mods, so the links still lead to their
// versions when that folder is moved as a whole.
std::string version_path(std::string_view version) {
    return std::string(kStore) + "/" + std::string(version);
}

// "NAME-0123456789abcdef" without the digits; empty for another name.
std::string_view mod_of_version(std::string_view version) {
    // A one-letter name, the hyphen and 16 digits make 18 bytes. The check also keeps the
    // subtraction below from wrapping around for short names.
    if (version.size() < kDigits + 2) return {};
    const std::string_view name = version.substr(0, version.size() - kDigits - 1);
    // The name goes through the same version_of_link that reads real links, so the sweep and the
    // links agree on what a version is. The view points into the argument and lives no longer than
    // it.
    return is_mod_name(name) && version_of_link(version_path(version), name) ? name : std::string_view();
}

// Beside the folder with the pins, whose name a mod may have.
std::string lock_name(const std::string& mod) { return mod == kPins ? mod + ".lock" : mod; }

Result<FileLock> lock_mod(const Folder& mods, const std::string& name, Deadline deadline) {
    const Folder locks = TRY(mods.folder(kLocks, Folder::Mode::repair_private, true));
    auto lock = FileLock::take(locks, lock_name(name), deadline);
    // Only a busy lock becomes a sentence for people; other errors go up as they are.
    if (!lock && lock.error() == "LockBusy")
        return fail("Busy", fmt::format("another zelk is changing mod '{}'; try again.", name));
    return lock;
}

Result<void> rename_new(const Folder& folder, const std::string& from, const std::string& to) {
    before_durable_change();
    // With RENAME_NOREPLACE the kernel refuses in the same step if the new name exists. A separate
    // check first would leave a moment in which a link could appear and be overwritten.
    if (::renameat2(folder.fd(), from.c_str(), folder.fd(), to.c_str(), RENAME_NOREPLACE) != 0)
        return fail_errno(errno);
    return folder.sync();
}

// Fails if the name exists, since symlinkat replaces nothing. It doesn't sync: lead_to does that
// once, when the link has its final name.
Result<void> make_link(const Folder& folder, const std::string& name, const std::string& text) {
    before_durable_change();
    return ::symlinkat(text.c_str(), folder.fd(), name.c_str()) == 0 ? Result<void>() : fail_errno(errno);
}

// --- what nobody needs any more ---

std::optional<std::string> version_behind(const Folder& mods, const std::string& link, std::string_view mod) {
    char text[PATH_MAX];
    const ssize_t size = ::readlinkat(mods.fd(), link.c_str(), text, sizeof text);
    // readlinkat writes no closing zero, so the size it returns bounds the text. A missing link,
    // or something that isn't a link, gives -1 and thus no version.
    return size < 0 ? std::nullopt : version_of_link({text, static_cast<size_t>(size)}, mod);
}

// Whoever uses a version shares its lock, and looks whether the files are there only then.
void remove_unused(const Folder& pins, const Folder* store, const std::string& version) {
    // No waiting: a session that shares this lock makes the attempt fail, and the version stays
    // for a later sweep.
    auto alone = FileLock::take(pins, version, Deadline::in_ms(0));
    if (!alone) return;
    // Without a store there are no files to remove, and that counts as success. The pin goes last,
    // after the files and while its lock is still held; if the files can't be removed, it stays.
    auto removed = store ? store->remove_tree(version) : Result<void>();
    if (!removed)
        trace("mods", "{} not removed: {}", version, removed.error().name);
    else
        (void)pins.remove_file(version);
}

// The mod's lock is held.
void sweep_mod(const Folder& mods, const std::string& name) {
    // The off link counts as well: a mod that is switched off still needs its files for when it is
    // switched on. A link that isn't there gives nullopt, which equals no version.
    const std::optional<std::string> used[] = {version_behind(mods, name, name),
                                               version_behind(mods, off_link(name), name)};
    auto store = mods.folder(kStore);
    auto pins = open_pins(mods);
    // Without the pins nobody can tell whether a session still uses a version, so nothing is
    // removed.
    if (!pins) return trace("mods", "no sweep of {}: {}", name, pins.error().name);
    std::set<std::string> versions;
    // Both folders are listed, so a pin whose files are already gone is found too. The set keeps a
    // version that stands in both from being handled twice.
    for (const Folder* folder : {store ? &*store : nullptr, &*pins}) {
        auto names = folder ? folder->names() : std::vector<std::string>();
        if (!names) continue;
        for (std::string& version : *names)
            if (mod_of_version(version) == name && !contains(used, version))
                versions.insert(std::move(version));
    }
    for (const std::string& version : versions) remove_unused(*pins, store ? &*store : nullptr, version);

    // lead_to makes such links, for example ".git.link-" and 16 digits, and renames them at once.
    // With the mod's lock held here, one that is still there has no living owner.
    const std::string start = "." + name + ".link-";  // of an update that was cut off
    auto names = mods.names();
    if (!names) return;
    for (const std::string& left : *names)
        if (left.size() == start.size() + kDigits && left.starts_with(start)) (void)mods.remove_file(left);
}

// --- one change ---

class Change {
public:
    // The name is checked before it becomes part of a path, and the links are looked at only after
    // the lock is taken, so the answers hold against other changes while this object lives.
    static Result<Change> begin(const std::string& path, const std::string& name, bool creates = false) {
        if (!is_mod_name(name))
            return fail("BadModName", "mod name must use lowercase letters, digits, and hyphens only.");
        auto folder = open_mods(path, creates);
        // Where there is no folder with mods, nothing is installed, and people read that instead
        // of a file error.
        if (!folder && folder.error() == "FileNotFound") return not_installed(name);
        if (!folder) return std::unexpected(std::move(folder).error());
        FileLock lock = TRY(lock_mod(*folder, name, Deadline::in(kPatience)));
        Change change(*std::move(folder), std::move(lock), name);
        change.on_ = TRY(change.mods_.exists(name));
        change.off_ = TRY(change.mods_.exists(off_link(name)));
        // With both links there is no telling whether the mod is on, and a change to one would
        // leave the other behind, so no operation goes on from here.
        if (change.on_ && change.off_) return fail("BothLinks", std::string(fault_text("BothLinks")));
        return change;
    }

    bool on() const { return on_; }
    Result<void> require_installed() const { return on_ || off_ ? Result<void>() : not_installed(name_); }
    Result<void> require_new() const { return on_ || off_ ? already_installed() : Result<void>(); }

    // Moves the ready folder into the store under a fresh version name, then leads the mod's link
    // to it. If a step after the move fails, the version is removed again, so the caller's ready
    // folder is gone by then, and an older link still leads to the older version.
    Result<void> take(ReadyFiles files) {
        const Folder store = TRY(mods_.folder(kStore, Folder::Mode::repair_private, true));
        const std::string digits = random_hex(kDigits / 2), version = name_ + "-" + digits;
        if (TRY(store.exists(version))) return fail("VersionTokenCollision");
        before_durable_change();
        TRY(files.in.rename(files.name, store, version));
        // The store is synced before the link is made, so that a power cut doesn't leave a link to
        // a folder that never reached the disk.
        auto linked = store.sync();
        if (linked) linked = lead_to(version, digits);
        if (!linked) (void)store.remove_tree(version);
        return linked;
    }

    Result<void> rename(const std::string& from, const std::string& to) const {
        return rename_new(mods_, from, to);
    }
    Result<void> remove() const {
        before_durable_change();
        // Only the link goes. The files stay in the store until a sweep finds that no session uses
        // them.
        TRY(mods_.remove_file(on_ ? name_ : off_link(name_)));
        return mods_.sync();
    }

private:
    Change(Folder mods, FileLock lock, std::string name)
        : mods_(std::move(mods)), lock_(std::move(lock)), name_(std::move(name)) {}

    static std::unexpected<Error> not_installed(const std::string& name) {
        return fail("NotInstalled", fmt::format("mod '{}' is not installed.", name));
    }

    Result<void> lead_to(const std::string& version, const std::string& digits) const {
        if (!on_ && !off_) {
            // A first install needs no temporary name, since making a link is one step and fails
            // if something already has the name.
            auto linked = make_link(mods_, name_, version_path(version));
            if (!linked && linked.error() == "PathAlreadyExists") return already_installed();
            TRY(std::move(linked));
        } else {
            // A new link can't be written over an old one, so it gets a temporary name and is
            // renamed over it: readers find the old version or the new one. The target is the link
            // that exists now, so a mod that is off stays off.
            const std::string next = "." + name_ + ".link-" + digits;
            TRY(make_link(mods_, next, version_path(version)));
            auto moved = mods_.rename(next, on_ ? name_ : off_link(name_));
            if (!moved) {
                (void)mods_.remove_file(next);
                return moved;
            }
        }
        // A failure here is only traced. Returned as an error, it would make take delete the
        // version to which the link already leads.
        auto safe = mods_.sync();  // it stands by now, whatever the disk says
        if (!safe) trace("mods", "{} may be lost with the power: {}", name_, safe.error().name);
        return {};
    }
    std::unexpected<Error> already_installed() const {
        return fail("AlreadyInstalled", fmt::format("mod '{}' is already installed.", name_));
    }

    Folder mods_;
    FileLock lock_;
    std::string name_;
    // What begin saw under the lock. Later steps don't update these, so one Change serves for one
    // change.
    bool on_{}, off_{};
};

}  // namespace

Result<void> install_mod(const std::string& mods, const std::string& name, ReadyFiles files) {
    {
        Change change = TRY(Change::begin(mods, name, true));
        TRY(change.require_new());
        TRY(change.take(files));
    }
    sweep_store(mods);
    return {};
}

Result<void> replace_mod(const std::string& mods, const std::string& name, ReadyFiles files) {
    {
        Change change = TRY(Change::begin(mods, name));
        TRY(change.require_installed());
        TRY(change.take(files));
    }
    sweep_store(mods);
    return {};
}

Result<void> switch_mod(const std::string& mods, const std::string& name, bool on) {
    const Change change = TRY(Change::begin(mods, name));
    TRY(change.require_installed());
    // The mod is already as asked, which is success, and nothing is written.
    if (change.on() == on) return {};
    return on ? change.rename(off_link(name), name) : change.rename(name, off_link(name));
}

Result<void> remove_mod(const std::string& mods, const std::string& name) {
    {
        const Change change = TRY(Change::begin(mods, name));
        TRY(change.require_installed());
        TRY(change.remove());
    }
    sweep_store(mods);
    return {};
}

// Reports nothing to its caller: the change before it has already succeeded, and what is left over
// can wait.
void sweep_store(const std::string& path) {
    auto mods = open_mods(path);
    if (!mods) return;
    std::set<std::string> names;
    // Mods are found by their folders in the store, whether or not a link still exists, so a mod
    // that was just removed is swept too.
    auto store = mods->folder(kStore);
    auto versions = store ? store->names() : std::vector<std::string>();
    if (versions)
        for (const std::string& version : *versions) names.emplace(mod_of_version(version));
    // mod_of_version gives an empty name for whatever isn't a version, and such entries in the
    // store are left alone.
    names.erase("");
    for (const std::string& name : names) {
        auto lock = lock_mod(*mods, name, Deadline::in_ms(0));  // who has it sweeps it
        if (lock) sweep_mod(*mods, name);
    }
}

}  // namespace zelk::extensions::mods
