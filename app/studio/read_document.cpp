/*
 * Gets documents from disk and makes text or JSON of their bytes. Whatever is read here goes
 * through open_regular, which turns away directories, pipes and devices before the first read, and
 * then through read_some in pieces. Failures come back as errors, but content_hash answers a
 * missing file with no digest, as that is a state of its own for its callers.
 */
#include "app/studio/read_document.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/error_words.h"
#include "base/files/fd.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr std::string_view kMark = "\xef\xbb\xbf";
constexpr size_t kPiece = 256 << 10;

// Regular files alone; never waits for who writes to a pipe.
Result<Fd> open_regular(const std::string& path) {
    Fd file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file) return fail_errno(errno);
    struct stat status{};
    // Asked of the open file, not of the path, so that what is checked is what will be read.
    if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
    if (S_ISDIR(status.st_mode)) return fail("IsDir");
    if (!S_ISREG(status.st_mode)) return fail("DurablePathUnsafe");
    return file;
}

// May give fewer bytes than asked for; 0 is the end of the file. A read broken off by a signal is
// tried again.
Result<size_t> read_some(const Fd& file, char* to, size_t most) {
    for (;;) {
        const ssize_t got = ::read(file.get(), to, most);
        if (got >= 0) return static_cast<size_t>(got);
        if (errno != EINTR) return fail_errno(errno);
    }
}

}  // namespace

Result<FilePrefix> read_file_prefix(const std::string& path, size_t most) {
    const Fd file = TRY(open_regular(path));
    FilePrefix read;
    if (struct stat status{}; ::fstat(file.get(), &status) == 0)  // room for all of it, and to see its end
        read.bytes.reserve(std::min(static_cast<size_t>(status.st_size), most) + kPiece);
    // Reads up to one byte more than `most`, to tell a file that just fits from a longer one. With
    // 10, a file of 11 bytes gives 11, so it isn't whole and is cut back to 10. The size from
    // fstat only makes room: a file may grow meanwhile.
    for (size_t size = 0; size <= most;) {
        read.bytes.resize(size + std::min(kPiece, most + 1 - size));
        const size_t got = TRY(read_some(file, read.bytes.data() + size, read.bytes.size() - size));
        size += got;
        read.bytes.resize(size);
        if (got == 0) break;
    }
    read.whole = read.bytes.size() <= most;
    read.bytes.resize(std::min(read.bytes.size(), most));
    return read;
}

Result<DecodedText> decode_document_text(std::string bytes) {
    if (!is_utf8(bytes)) return fail("InvalidUtf8", translate("This file is not UTF-8 text"));
    DecodedText decoded;
    decoded.had_bom = bytes.starts_with(kMark);
    if (decoded.had_bom) bytes.erase(0, kMark.size());
    const size_t line_feed = bytes.find('\n');
    // The first line end decides for the whole file. The text keeps its carriage returns, so
    // encode_document_text has none to put back.
    decoded.crlf = line_feed != bytes.npos && line_feed > 0 && bytes[line_feed - 1] == '\r';
    decoded.text = std::move(bytes);
    return decoded;
}

std::string encode_document_text(std::string_view text, bool with_bom) {
    return std::string(with_bom ? kMark : std::string_view()).append(text);
}

std::optional<FileStamp> document_stamp(const std::string& path) {
    auto stamp = stamp_of(path);
    // SQLite may write changes to the log beside the database first, while the main file stays as
    // it was. Joined sizes and the later of the times make such a change show.
    const auto log = stamp && is_sqlite_path(path) ? stamp_of(path + "-wal") : std::nullopt;
    if (!log) return stamp;
    stamp->size += log->size;
    stamp->modified_ns = std::max(stamp->modified_ns, log->modified_ns);
    stamp->changed_ns = std::max(stamp->changed_ns, log->changed_ns);
    return stamp;
}

bool is_sqlite_path(std::string_view path) {
    return is_one_of(lower_ascii(file_ending(path)), {"db", "db3", "sqlite", "sqlite3"});
}

Result<std::optional<Digest>> content_hash(const std::string& path) {
    const auto file = open_regular(path);
    // Only a missing file is no error; one that can't be opened or read is.
    if (!file && file.error() == "FileNotFound") return std::nullopt;
    if (!file) return std::unexpected(file.error());
    Sha256 sum;
    std::string piece(kPiece, '\0');
    for (;;) {
        const size_t got = TRY(read_some(*file, piece.data(), piece.size()));
        if (got == 0) return sum.finish();
        sum.add(std::string_view(piece).substr(0, got));
    }
}

std::string json_fault(const Error& error) {
    const size_t end = error.text.find(": ");
    if (!error.text.starts_with("line ") || end == error.text.npos) return error_notice(error);
    std::string place = error.text.substr(0, end);
    std::erase(place, ',');
    return error.text.substr(end + 2) + " at " + place;
}

Result<json::Document> read_json_document(std::string text) {
    // Bounds how deep values may nest, so that a small text of mere brackets fails instead of
    // going ever deeper.
    constexpr size_t kDeepest = 512;
    auto document = json::Document::parse(std::move(text), {.max_depth = kDeepest});
    if (!document) return fail(document.error().name, json_fault(document.error()));
    return document;
}

}  // namespace zelk::app
