#include "base/files/put_in_place.h"

#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace zelk {
namespace {

Result<void> rename_with(const Folder& folder, const std::string& from, const std::string& to,
                         unsigned flags) {
    if (::renameat2(folder.fd(), from.c_str(), folder.fd(), to.c_str(), flags) == 0) return {};
    return fail_errno(errno);
}

// Some file systems know neither way: what they answer is EINVAL.
bool is_unknown_way(const Error& error) { return error == error_from_errno(EINVAL).name; }

Result<void> place_new(const Folder& folder, const std::string& fresh, const std::string& name) {
    auto done = rename_with(folder, fresh, name, RENAME_NOREPLACE);
    if (!done && is_unknown_way(done.error())) {
        if (TRY(folder.exists(name))) return fail("FileChanged");
        done = folder.rename(fresh, name);
    }
    if (!done && done.error() == error_from_errno(EEXIST).name) return fail("FileChanged");
    return done;
}

}  // namespace

Result<void> put_in_place(const Folder& folder, const std::string& fresh, const std::string& name,
                          const MayGo& may_go) {
    if (!may_go) {
        auto done = place_new(folder, fresh, name);
        if (!done) (void)folder.remove_file(fresh);
        return done;
    }
    const FileIdentity ours = identity_of(TRY(folder.status(fresh)));
    // In this order who watches the folder hears last that `name` came, not that it went.
    const auto exchange = [&] { return rename_with(folder, name, fresh, RENAME_EXCHANGE); };
    if (auto done = exchange(); !done) {
        if (!is_unknown_way(done.error())) {
            (void)folder.remove_file(fresh);
            return done.error() == "FileNotFound" ? fail("FileChanged") : done;
        }
        if (may_go(name)) return folder.rename(fresh, name);
        (void)folder.remove_file(fresh);
        return fail("FileChanged");
    }
    if (may_go(fresh)) return folder.remove_file(fresh);
    // Somebody's own file came out: it goes back. Should ours not come out then, they have written anew over
    // it, and that one is the newest.
    if (!exchange()) {
        (void)place_new(folder, fresh, name);  // they have removed ours: theirs doesn't stay hidden
        return fail("FileChanged");
    }
    const auto out = folder.status(fresh);
    if (out && identity_of(*out) == ours)
        (void)folder.remove_file(fresh);
    else if (out)
        TRY(exchange());
    return fail("FileChanged");
}

Result<void> take_away(const Folder& folder, const std::string& name, const std::string& aside,
                       const MayGo& may_go) {
    if (auto moved = place_new(folder, name, aside); !moved) return moved;
    if (may_go(aside)) return folder.remove_file(aside);
    (void)place_new(folder, aside, name);  // where a newer one stands already, this one stays aside
    return fail("FileChanged");
}

bool is_being_written(const Folder& folder, const std::string& name) {
    const Fd file(::openat(folder.fd(), name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    // Nobody gets a lease beside a writer. Who opens the file while we have it sends a signal: one that does
    // nothing.
    if (!file || ::fcntl(file.get(), F_SETSIG, SIGURG) != 0) return false;
    if (::fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    ::fcntl(file.get(), F_SETLEASE, F_UNLCK);
    return false;
}

void remove_unfinished(const Folder& folder, std::string_view name) {
    const std::string start = "." + std::string(name) + ".tmp.";
    const auto names = folder.names();
    if (!names) return;
    for (const std::string& one : *names)
        if (one.starts_with(start)) (void)folder.remove_file(one);
}

}  // namespace zelk
