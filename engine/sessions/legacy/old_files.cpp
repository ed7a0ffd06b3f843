/*
 * Copies the regular files of an old session folder into a staged session's blobs, and boils such
 * a folder down to one digest. Both begin with the same sorted walk, which reports what it can't
 * take instead of failing. store_all then lets several threads store the files, each result in a
 * slot of its own, and enters them in the object's lists only afterwards, on the calling thread. A
 * failing store ends everything, while an unreadable old file is merely left out.
 */
#include "engine/sessions/legacy/old_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <functional>
#include <memory>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/sync/thread.h"
#include "base/sync/workers.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {
namespace {

using Cause = LeftOutFile::Cause;

// The session's folder is depth 0, so folders down to eight levels below it are read, and one at
// the ninth is left out whole.
constexpr int kDepth = 8;
constexpr size_t kPiece = 256 << 10;

struct OldFile {
    // Keeps a subfolder open until its files have been read, long after the walk has left it.
    std::shared_ptr<const Folder> in;
    std::string name, path;
    uint64_t bytes{};
};
using LeaveOut = std::function<void(std::string path, Cause cause, uint64_t bytes)>;

// Every regular file below the folder, in the order of their names.
void find_files(std::shared_ptr<const Folder> folder, const std::string& prefix,
                const std::set<std::string>& but, int depth, std::vector<OldFile>& found,
                const LeaveOut& leave_out) {
    auto names = folder->names();
    if (!names || depth > kDepth) return leave_out(prefix, names ? Cause::too_deep : Cause::unreadable, 0);
    // The digest depends on this order, which a directory's own listing doesn't promise.
    std::ranges::sort(*names);
    for (const std::string& name : *names) {
        std::string path = prefix.empty() ? name : prefix + "/" + name;
        // Compared with the path from the top: "session.lock" skips that file there, but not
        // "a/session.lock". A folder named so is skipped with all it holds.
        if (but.contains(path)) continue;
        auto status = folder->status(name);
        const uint64_t bytes = status ? static_cast<uint64_t>(status->st_size) : 0;
        if (status && S_ISDIR(status->st_mode)) {
            if (auto below = folder->folder(name))
                find_files(std::make_shared<const Folder>(*std::move(below)), path, but, depth + 1, found,
                           leave_out);
            else
                leave_out(std::move(path), Cause::unreadable, 0);
        } else if (!status || !S_ISREG(status->st_mode)) {
            leave_out(std::move(path), status ? Cause::not_regular : Cause::unreadable, 0);
        } else if (bytes > kMaxBlobBytes) {
            leave_out(std::move(path), Cause::too_large, bytes);
        } else {
            found.push_back({folder, name, std::move(path), bytes});
        }
    }
}

// Hands out the file's bytes in pieces.
Result<void> read_pieces(const OldFile& file, const std::function<Result<void>(std::string_view)>& take) {
    Fd fd = TRY(file.in->file(file.name, O_RDONLY));
    // One byte more than expected, so that even an empty file gets a real read, which shows if it
    // has grown.
    std::string piece(std::min<uint64_t>(kPiece, file.bytes + 1), '\0');
    for (uint64_t all = 0;;) {
        const ssize_t got = ::read(fd.get(), piece.data(), piece.size());
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        // A file of 10 bytes that yields 9 or 12 was changed since the walk. The pieces are
        // already handed out by then, so callers may use them only on success.
        if (got == 0) return all == file.bytes ? Result<void>() : fail("FileChanged");
        all += static_cast<uint64_t>(got);
        TRY(take({piece.data(), static_cast<size_t>(got)}));
    }
}

// What the store fails with is told apart from what the old file does.
template <typename T>
Result<T> by_store(Result<T> result) {
    // Other errors of the store become "Io", with their name kept as the text. Otherwise store_all
    // would blame the old file and leave it out.
    if (result || is_of_store(result.error())) return result;
    return fail("Io", std::string(result.error().name));
}

Result<std::string> store(const OldFile& file, StagedSession& session) {
    // From 256 KiB on, a file goes to the store piece by piece; a smaller one is gathered in
    // memory first.
    if (file.bytes >= kPiece) {
        BlobWriter writer = TRY(by_store(session.blob_writer()));
        TRY(read_pieces(file, [&](std::string_view piece) { return by_store(writer.add(piece)); }));
        return by_store(session.put_blob(std::move(writer)));
    }
    std::string bytes;
    TRY(read_pieces(file, [&](std::string_view piece) -> Result<void> {
        bytes += piece;
        return {};
    }));
    return by_store(session.put_blob(bytes));
}

}  // namespace

bool is_of_store(const Error& error) {
    return lacks_room(error) || error == "ReadOnlyFileSystem" || error == "OutOfMemory" || error == "Io";
}

void OldFiles::leave_out(std::string path, Cause cause, uint64_t bytes) {
    // A path is listed once, with the cause found first.
    if (std::ranges::find(left_out_, path, &LeftOutFile::file) == left_out_.end())
        left_out_.push_back({cause, std::move(path), bytes, {}});
}

Result<void> OldFiles::store_all(const std::set<std::string>& but, StagedSession& session) {
    std::vector<OldFile> files;
    // This pointer owns nothing: folder_ belongs to the object and must outlive the list of files.
    find_files(
        std::shared_ptr<const Folder>(std::shared_ptr<void>(), &folder_), "", but, 0, files,
        [this](std::string path, Cause cause, uint64_t bytes) { leave_out(std::move(path), cause, bytes); });
    std::vector<Result<std::string>> digests(files.size());
    std::atomic<size_t> next = 0;
    std::atomic<bool> stop = false;
    auto work = [&] {
        // The counter gives each index to one thread only, so the slots of `digests` need no lock.
        for (size_t i; !stop && (i = next++) < files.size();) {
            digests[i] = store(files[i], session);
            // The others finish their current file and stop. Indexes go out in rising order and
            // each one taken is worked on, so untried slots lie behind the failed one, and the
            // loop below returns before it reaches them.
            if (!digests[i] && is_of_store(digests[i].error())) stop = true;
        }
    };
    {
        std::vector<Thread> others;
        // One thread for every 8 files, this one included: 20 files get one helper, fewer than 16
        // none. A helper that fails to start only leaves more to the rest.
        const size_t threads = std::min<size_t>(processor_count(), files.size() / 8);
        for (size_t i = 1; i < threads; ++i)
            if (auto started = Thread::start("convert", work)) others.push_back(*std::move(started));
        work();
    }
    for (size_t i = 0; i < files.size(); ++i) {
        if (digests[i])
            stored_[files[i].path] = {*std::move(digests[i]), files[i].bytes};
        else if (is_of_store(digests[i].error()))
            return std::unexpected(std::move(digests[i]).error());
        else
            leave_out(files[i].path, Cause::unreadable, files[i].bytes);
    }
    return {};
}

Result<std::string> OldFiles::digest() const {
    // What other programs put there, or what only saved work.
    const std::set<std::string> but = {"session.lock", "owner.live", "recovery.asked", "commit.lock",
                                       "history-cache.bin"};
    std::vector<OldFile> files;
    bool odd = false;
    find_files(std::shared_ptr<const Folder>(std::shared_ptr<void>(), &folder_), "", but, 0, files,
               [&](const std::string&, Cause, uint64_t) { odd = true; });
    // A digest that passed over something couldn't vouch for the whole folder, so there is none.
    if (odd) return fail("LeftOut");
    Sha256 all;
    for (const OldFile& file : files) {
        const Stored* known = find(file.path);
        // A file whose digest is known isn't read again as long as its size is the same.
        std::string digest = known && known->bytes == file.bytes ? known->digest : "";
        if (digest.empty()) {
            Sha256 hash;
            TRY(read_pieces(file, [&](std::string_view piece) -> Result<void> {
                hash.add(piece);
                return {};
            }));
            digest = hex(hash.finish());
        }
        // The zero byte can't occur in a file name, so it marks where the path ends and the digest
        // begins.
        all.add(file.path + '\0' + digest);
    }
    return hex(all.finish());
}

}  // namespace zelk::sessions
