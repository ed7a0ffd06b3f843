#include "engine/tools/remote/there/chunk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <memory>
#include <unordered_set>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/gzip.h"
#include "base/files/tar.h"
#include "base/text/cut.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kPiece = 64 << 10;
constexpr int kTries = 3;
// What is written in this moment may change again without a trace in its time.
constexpr int64_t kSameMoment = 20'000'000;

int64_t now_ns() { return wall_ms() * 1'000'000; }

bool is_executable(uint32_t mode) { return mode & 0111; }

// Its name is gone as soon as it is open: nothing is left of it, however we end.
Result<Fd> nameless_file(const Folder& state) {
    const std::string name = "push.chunk.tmp." + random_hex(8);
    Fd file = TRY(state.file(name, O_RDWR | O_CREAT | O_EXCL, 0600, true));
    TRY(state.remove_file(name));
    return file;
}

// Gone, or another kind of thing by now.
bool is_gone(const Error& error) {
    return is_one_of(error.name, {"FileNotFound", "NotDir", "IsDir", "SymLinkLoop", "DurablePathUnsafe"});
}

Result<std::string> target_of(const Place& place) {
    char target[PATH_MAX];
    const ssize_t size = ::readlinkat(place.folder.fd(), place.name.c_str(), target, sizeof target);
    if (size < 0) return errno == EINVAL ? fail("FileNotFound") : fail_errno(errno);
    return std::string(target, static_cast<size_t>(size));
}

// A file of the same size has another digest, whatever it holds.
FileState state_of_link(const LocalFile& file, const std::string& target) {
    return {target.size(), file.mtime_ns, sha256("link to " + target + '\0')};
}

class Packer {
public:
    Packer(const Folder& root, TarWriter& tar, const Cancel& stop) : root_(root), tar_(tar), stop_(stop) {}

    // Nothing: it is gone.
    Result<std::optional<FileState>> add(const LocalFile& file) {
        TRY(add_folders(file.path));
        auto added = file.is_link ? add_link(file) : add_file(file);
        if (added) return *added;
        if (is_gone(added.error())) return std::nullopt;
        Error error = std::move(added).error();
        // The others are about the archive.
        if (is_one_of(error.name, {"AccessDenied", "PermissionDenied", "InputOutput"}))
            error.text = file.path;
        return std::unexpected(std::move(error));
    }

private:
    // Where a link stands there, a folder takes its place: else the files would get into whatever it leads
    // to.
    Result<void> add_folders(std::string_view path) {
        for (size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
            if (!folders_.emplace(path.substr(0, end)).second) continue;
            TRY(tar_.begin({.kind = TarEntry::Kind::folder,
                            .path = std::string(path.substr(0, end + 1)),
                            .target = {},
                            .modified_s = wall_ms() / 1000,
                            .mode = 0755}));
        }
        return {};
    }

    Result<FileState> add_link(const LocalFile& file) {
        const Place place = TRY(find_place(root_, file.path));
        const std::string target = TRY(target_of(place));
        TRY(tar_.begin({.kind = TarEntry::Kind::link,
                        .path = std::string(file.path),
                        .target = target,
                        .modified_s = file.mtime_ns / 1'000'000'000,
                        .mode = 0777}));
        return state_of_link(file, target);
    }

    // An archive says first how long a file is. One that changes meanwhile comes again behind itself: the
    // last one counts.
    Result<FileState> add_file(const LocalFile& file) {
        FileState state;
        for (int tries = 1;; ++tries) {
            const Place place = TRY(find_place(root_, file.path));
            const Fd opened = TRY(open_file(place));
            struct stat before{}, after{};
            if (::fstat(opened.get(), &before) != 0) return fail_errno(errno);
            state = {static_cast<uint64_t>(before.st_size),
                     ns_of(before.st_mtim),
                     {},
                     is_executable(before.st_mode)};
            TRY(tar_.begin({.path = std::string(file.path),
                            .size = state.size,
                            .modified_s = int64_t{before.st_mtim.tv_sec},
                            .mode = before.st_mode & 07777u}));
            const bool whole = TRY(copy(opened.get(), state));
            if (::fstat(opened.get(), &after) != 0) return fail_errno(errno);
            const bool steady = whole && stamp_of(after) == stamp_of(before);
            if (!steady && tries < kTries) continue;
            if (!steady || now_ns() - state.mtime_ns <= kSameMoment) state.mtime_ns = 0;
            if (!whole) state.sha = {};
            return state;
        }
    }

    // Whether it had as many bytes as it said. Zeros stand for those that it lacks.
    Result<bool> copy(int from, FileState& state) {
        Sha256 sum;
        uint64_t left = state.size;
        bool whole = true;
        while (left) {
            if (stop_.requested()) return fail("Cancelled");
            const size_t wanted = std::min<uint64_t>(left, kPiece);
            ssize_t got = whole ? ::read(from, room_.get(), wanted) : 0;
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail_errno(errno);
            if (got == 0) {
                whole = false;
                std::fill_n(room_.get(), wanted, '\0');
                got = static_cast<ssize_t>(wanted);
            }
            const std::string_view piece(room_.get(), static_cast<size_t>(got));
            sum.add(piece);
            TRY(tar_.add(piece));
            left -= piece.size();
        }
        state.sha = sum.finish();
        return whole;
    }

    std::unordered_set<std::string_view> folders_;
    const Folder& root_;
    TarWriter& tar_;
    const Cancel& stop_;
    const std::unique_ptr<char[]> room_{new char[kPiece]};
};

}  // namespace

Result<FileState> read_state(const Folder& root, const LocalFile& file) {
    const Place place = TRY(find_place(root, file.path));
    if (file.is_link) {
        const std::string target = TRY(target_of(place));
        return state_of_link(file, target);
    }
    const Fd opened = TRY(open_file(place));
    struct stat status{};
    if (::fstat(opened.get(), &status) != 0) return fail_errno(errno);
    FileState state{0, ns_of(status.st_mtim), {}, is_executable(status.st_mode)};
    Sha256 sum;
    const std::unique_ptr<char[]> room(new char[kPiece]);
    for (;;) {
        const ssize_t got = ::read(opened.get(), room.get(), kPiece);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        if (got == 0) break;
        sum.add({room.get(), static_cast<size_t>(got)});
        state.size += static_cast<uint64_t>(got);
    }
    if (now_ns() - state.mtime_ns <= kSameMoment) state.mtime_ns = 0;
    state.sha = sum.finish();
    return state;
}

Result<Chunk> pack_chunk(const Folder& state, const Folder& root, std::span<const LocalFile* const> files,
                         const std::vector<SyncText>& texts, const Cancel& stop) {
    Chunk chunk{.file = TRY(nameless_file(state)), .size = 0, .sent = {}};
    GzipWriter gzip([&](std::string_view bytes) -> Result<void> {
        chunk.size += bytes.size();
        return write_all(chunk.file.get(), bytes);
    });
    TarWriter tar([&](std::string_view bytes) { return gzip.add(bytes); });
    Packer packer(root, tar, stop);
    for (const LocalFile* file : files) {
        if (stop.requested()) return fail("Cancelled");
        if (const auto sent = TRY(packer.add(*file))) chunk.sent.emplace_back(file, *sent);
    }
    for (const SyncText& text : texts)
        TRY(tar.add({.path = text.name, .modified_s = wall_ms() / 1000}, text.text));
    TRY(tar.finish());
    TRY(gzip.finish());
    return chunk;
}

}  // namespace zelk::tools::remote
