#include "engine/extensions/mods/digest.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "base/text/cut.h"
#include "engine/config/mods/source_record.h"

namespace zelk::extensions::mods {
namespace {

// Whether all of it may be in a mod.
Result<bool> list_files(const Folder& folder, const std::string& prefix, int depth,
                        std::vector<std::string>& paths) {
    if (depth >= kMostDepth) return false;
    const std::vector<std::string> names = TRY(folder.names());
    for (const std::string& name : names) {
        if (depth == 0 && (name == ".git" || name == config::mods::kSourceFile)) continue;
        auto status = folder.status(name);
        if (!status && status.error() == "FileNotFound") return false;
        if (!status) return std::unexpected(std::move(status).error());
        if (S_ISDIR(status->st_mode)) {
            const Folder inner = TRY(folder.folder(name));
            if (!TRY(list_files(inner, prefix + name + "/", depth + 1, paths))) return false;
        } else if (!S_ISREG(status->st_mode) || paths.size() == kMostFiles) {
            return false;
        } else {
            paths.push_back(prefix + name);
        }
    }
    return true;
}

Result<Fd> open_file(const Folder& top, std::string_view path) {
    const std::vector<std::string_view> parts = split(path, '/');
    Folder below;
    const Folder* at = &top;
    for (std::string_view part : std::span(parts).first(parts.size() - 1)) {
        below = TRY(at->folder(part));
        at = &below;
    }
    return at->file(parts.back(), O_RDONLY);
}

void add_number(Sha256& sum, uint64_t value) {
    char bytes[8];
    for (char& byte : bytes) {
        byte = static_cast<char>(value & 0xff);
        value >>= 8;
    }
    sum.add({bytes, sizeof bytes});
}

}  // namespace

Result<std::optional<Digest>> digest_of(const Folder& mod) {
    std::vector<std::string> paths;
    if (!TRY(list_files(mod, "", 0, paths))) return std::nullopt;
    std::ranges::sort(paths);
    Sha256 sum;
    uint64_t left = kMostBytes;
    for (const std::string& path : paths) {
        auto file = open_file(mod, path);
        if (!file && file.error() == "DurablePathUnsafe") return std::nullopt;
        if (!file) return std::unexpected(std::move(file).error());
        struct stat status;
        if (::fstat(file->get(), &status) != 0) return fail_errno(errno);
        sum.add(path);
        sum.add(std::string_view("\0", 1));
        sum.add(status.st_mode & 0111 ? std::string_view("\1", 1) : std::string_view("\0", 1));
        const auto size = static_cast<uint64_t>(status.st_size);
        add_number(sum, size);
        char piece[32 << 10];
        uint64_t got_bytes = 0;
        for (;;) {
            const ssize_t got = ::read(file->get(), piece, sizeof piece);
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail_errno(errno);
            if (got == 0) break;
            if (static_cast<uint64_t>(got) > left) return std::nullopt;
            left -= static_cast<uint64_t>(got);
            got_bytes += static_cast<uint64_t>(got);
            sum.add({piece, static_cast<size_t>(got)});
        }
        if (got_bytes != size) return std::nullopt;
    }
    return sum.finish();
}

}  // namespace zelk::extensions::mods
