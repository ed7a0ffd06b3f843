/*
 * Appends a terminal's output to numbered files and reads it back by the ranges in the terminal's
 * record. Journal::add fills the current file and lets open_next start another; bytes that find no
 * place are counted in missing_, and the next file that opens turns that count into a gap in the
 * record. Files and record must agree, so take_unsynced is called before the record is written.
 * Reading needs no Journal: read_output maps a cursor to a file and an offset, and output_has
 * searches piece by piece on top of it.
 */
#include "engine/terminal/session/journal.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/file.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::terminal {
namespace {

constexpr size_t kMostRead = 64 << 10;
constexpr uint64_t kSpare = 64ull << 20;  // bytes that a program's output leaves free on the disk

// If the file system can't be asked, there counts as being room, and the write itself shows the
// truth.
bool has_room(int fd) {
    struct statvfs disk{};
    return fstatvfs(fd, &disk) != 0 || disk.f_bavail * uint64_t{disk.f_frsize} > kSpare;
}

// The bytes that were written before it went wrong.
size_t write_some(int fd, std::string_view bytes) {
    size_t written = 0;
    while (written < bytes.size()) {
        const ssize_t count = ::write(fd, bytes.data() + written, bytes.size() - written);
        if (count < 0 && errno == EINTR) continue;
        // Also ends at 0, which would otherwise repeat forever.
        if (count <= 0) break;
        written += static_cast<size_t>(count);
    }
    return written;
}

}  // namespace

std::string journal_name(std::string_view id, uint64_t file) {
    return fmt::format("journal-{}-{}.bin", id, file);
}

std::optional<uint64_t> number_in(std::string_view name, std::string_view prefix, std::string_view id) {
    constexpr std::string_view kEnd = ".bin";
    const std::string head = fmt::format("{}-{}-", prefix, id);
    // The length test demands at least one character for the number and keeps the subtraction
    // below from wrapping. For prefix "journal" and id "ab", "journal-ab-7.bin" has 16 characters,
    // more than 11 + 4, and leaves "7".
    if (name.size() <= head.size() + kEnd.size() || !name.starts_with(head) || !name.ends_with(kEnd))
        return {};
    return read_number<uint64_t>(name.substr(head.size(), name.size() - head.size() - kEnd.size()));
}

bool Journal::open_next(bool tells_gap) {
    // A file that just tells of a gap stays empty, so it may be made on a nearly full disk.
    if (!tells_gap && !has_room(state_.fd())) {
        // Traced at the start of a gap, not for every later add that fails as well.
        if (missing_ == 0) trace("terminal_host", "{}: the disk is nearly full", record_.session_id);
        return false;
    }
    // O_EXCL makes an existing file an error, so older output is never overwritten.
    auto file = state_.file(journal_name(record_.session_id, last_id_ + 1),
                            O_CREAT | O_EXCL | O_WRONLY | O_APPEND, 0600, true);
    if (!file) {
        if (missing_ == 0)
            trace("terminal_host", "{}: no more output is kept: {}", record_.session_id, file.error().name);
        return false;
    }
    // Done while back() is still the old file's entry. If it isn't dirty, take_unsynced has
    // already set its checksum and handed it out.
    if (file_ && dirty_) {
        record_.journal_files.back().checksum = digest_.so_far();
        unsynced_.push_back(std::move(file_));
    }
    file_ = std::make_shared<const Fd>(*std::move(file));
    digest_ = {};
    ++last_id_;
    // Moves the output cursor past the missing bytes, so it must come before the new file takes
    // its start from there.
    close_gap();
    const RawCursor at = record_.output_cursor;
    record_.journal_files.push_back({.file_id = last_id_, .range = {at, at}, .checksum = digest_.so_far()});
    return true;
}

// A record can tell of one gap: what lies before an older one goes.
void Journal::close_gap() {
    if (missing_ == 0) return;
    auto& files = record_.journal_files;
    // Say output is kept from 0, a gap spans 100 to 150, and 30 bytes are now missing at 400. The
    // files before 150 are dropped, output is kept from 150, and the record's gap becomes 400 to
    // 430.
    if (record_.raw_gap && record_.raw_gap->available_from > record_.available_from) {
        const auto after = std::ranges::find(files, record_.raw_gap->available_from,
                                             [](const JournalFile& file) { return file.range.start; });
        drop(static_cast<size_t>(after - files.begin()));
    }
    const RawCursor from = record_.output_cursor;
    // Setting missing_ to 0 is what makes keeps() true again and lets add use the new file.
    record_.output_cursor.offset += std::exchange(missing_, 0);
    record_.raw_gap = RawGap{from, record_.output_cursor};
    if (files.empty()) record_.available_from = record_.output_cursor;
    record_.raw_replay_exact = false;
}

void Journal::add(std::string_view bytes) {
    while (!bytes.empty()) {
        // After a gap a new file is needed even if the old one has room, since a file's range has
        // no holes. While file_ is set, its entry is the last in the list.
        const bool has_file =
            file_ && missing_ == 0 && record_.journal_files.back().payload_bytes < kJournalFile;
        if (!has_file && !open_next()) {
            // All that is left is counted, and the next add tries to open a file again.
            missing_ += bytes.size();
            return;
        }
        JournalFile& last = record_.journal_files.back();
        // With 100 bytes of room and 250 to write, 100 go here and the loop puts 150 into the next
        // file.
        const std::string_view piece = bytes.substr(0, kJournalFile - last.payload_bytes);
        const size_t written = write_some(file_->get(), piece);
        // After a short write, digest, sizes and cursor count just the bytes that arrived, so the
        // record stays true to the file.
        digest_.add(piece.substr(0, written));
        dirty_ = true;
        last.payload_bytes += written;
        last.range.end.offset += written;
        record_.journal_payload_bytes += written;
        record_.output_cursor = last.range.end;
        bytes.remove_prefix(written);
        if (written == piece.size()) continue;
        trace("terminal_host", "{}: output is missing: {}", record_.session_id, errno);
        // Set, not added to: missing_ is 0 whenever a file is being written.
        missing_ = bytes.size();
        return;
    }
}

void Journal::finish() {
    // An empty file stands for what came before it.
    if (missing_ > 0) (void)open_next(true);
}

std::vector<Journal::File> Journal::take_unsynced() {
    if (file_ && dirty_) {
        record_.journal_files.back().checksum = digest_.so_far();
        dirty_ = false;
        // The current file is shared, not given away: add goes on writing to it, and makes it
        // dirty again for the next call.
        unsynced_.push_back(file_);
    }
    return std::exchange(unsynced_, {});
}

void Journal::drop(size_t count) {
    auto& files = record_.journal_files;
    count = std::min(count, files.size());
    if (count == 0) return;
    // With the last entry the open file goes too, so the next add starts a new one.
    if (count == files.size()) file_.reset(), dirty_ = false;
    for (size_t i = 0; i < count; ++i) record_.journal_payload_bytes -= files[i].payload_bytes;
    record_.journal_cleanup_through = std::max(record_.journal_cleanup_through, files[count - 1].file_id);
    files.erase(files.begin(), files.begin() + static_cast<ptrdiff_t>(count));
    const RawCursor from = record_.available_from;
    record_.available_from = files.empty() ? record_.output_cursor : files.front().range.start;
    // One that lies between two files that stay is still told; else this is the last.
    const bool within = record_.raw_gap && record_.raw_gap->missing_from > record_.available_from;
    // If the start moves from 0 to 100, a gap at 300 is still told. Without such a gap, the record
    // tells of 0 to 100 instead.
    if (!within && from < record_.available_from) record_.raw_gap = RawGap{from, record_.available_from};
}

Result<OutputPiece> read_output(const Folder& state, const TerminalRecord& record, RawCursor from) {
    if (from.segment == 0) return fail("InvalidRawCursor");
    if (from > record.output_cursor) return fail("InvalidCursor");
    OutputPiece piece;
    RawCursor start = std::max(from, record.available_from);
    if (start != from) piece.gap = RawGap{from, start};
    // A start inside the gap jumps to its end, and the whole gap is reported, also when `from`
    // lies in its middle.
    if (const auto& gap = record.raw_gap; gap && start >= gap->missing_from && start < gap->available_from) {
        start = gap->available_from;
        piece.gap = gap;
    }
    piece.range = {start, start};
    for (const JournalFile& file : record.journal_files) {
        RawCursor& at = piece.range.end;
        // `at` moves along as files are read. If one ends at 400 and the next starts at 430, the
        // latter is skipped and the piece ends at 400; the next call starts in the gap and passes
        // over it.
        if (at < file.range.start || at >= file.range.end || piece.data.size() >= kMostRead) continue;
        // The record's range sets the limit, so bytes in the file that the record doesn't count
        // yet aren't returned.
        const size_t wanted =
            std::min<size_t>(kMostRead - piece.data.size(), file.range.end.offset - at.offset);
        auto source = state.file(journal_name(record.session_id, file.file_id), O_RDONLY, 0600, true);
        if (!source)
            return source.error() == "FileNotFound" ? fail("MissingJournalSegment")
                                                    : std::unexpected(source.error());
        const size_t before = piece.data.size();
        piece.data.resize(before + wanted);
        size_t got = 0;
        while (got < wanted) {
            const ssize_t count = ::pread(source->get(), piece.data.data() + before + got, wanted - got,
                                          static_cast<off_t>(at.offset - file.range.start.offset + got));
            if (count < 0 && errno == EINTR) continue;
            // An end of file here means that the file is shorter than the record says.
            if (count <= 0) return fail("CorruptJournalSegment");
            got += static_cast<size_t>(count);
        }
        at.offset += wanted;
    }
    return piece;
}

Result<bool> output_has(const Folder& state, const TerminalRecord& record, std::string_view text,
                        RawCursor from) {
    // An empty text would also make `text.size() - 1` below wrap.
    if (text.empty()) return fail("InvalidMatchPattern");
    std::string window;  // with the end of the last piece: the text may lie across
    while (from < record.output_cursor) {
        OutputPiece piece = TRY(read_output(state, record, from));
        if (piece.data.empty()) break;
        // Bytes on both sides of a gap weren't printed next to each other, so no match may span
        // it.
        if (piece.gap) window.clear();
        window += piece.data;
        if (window.contains(text)) return true;
        // Keeps one byte less than the text has: for "error" the last 4, enough for a match that
        // began there, and too few to hold a whole one.
        window.erase(0, window.size() - std::min(window.size(), text.size() - 1));
        from = piece.range.end;
    }
    return false;
}

}  // namespace zelk::terminal
