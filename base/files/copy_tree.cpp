#include "base/files/copy_tree.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/file.h"

namespace zelk {
namespace {

Result<void> copy_file(const Folder& from, const Folder& to, std::string_view name) {
    Fd source = TRY(from.file(name, O_RDONLY));
    Fd copy = TRY(to.file(name, O_WRONLY | O_CREAT | O_EXCL));
    char piece[16 << 10];
    for (;;) {
        ssize_t got = ::read(source.get(), piece, sizeof piece);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        if (got == 0) break;
        TRY(write_all(copy.get(), {piece, static_cast<size_t>(got)}));
    }
    return ::fsync(copy.get()) == 0 ? Result<void>() : fail_errno(errno);
}

}  // namespace

bool copy_tree(const Folder& from, const Folder& to, int depth,
               const std::function<void(std::string_view name, const Error& why)>& left_out) {
    auto names = from.names();
    if (!names) {
        left_out("tree", names.error());
        return false;
    }
    bool whole = true;
    for (const std::string& name : *names) {
        auto copied = [&]() -> Result<void> {
            const struct stat status = TRY(from.status(name));
            if (S_ISREG(status.st_mode)) return copy_file(from, to, name);
            if (!S_ISDIR(status.st_mode)) return fail("NotAFile");
            if (depth <= 1) return fail("TooDeep");
            const Folder inner = TRY(from.folder(name));
            const Folder copy = TRY(to.folder(name, Folder::Mode::any, true));
            whole = copy_tree(inner, copy, depth - 1, left_out) && whole;
            return {};
        }();
        if (copied) continue;
        left_out(name, copied.error());
        whole = false;
    }
    return to.sync().has_value() && whole;
}

}  // namespace zelk
