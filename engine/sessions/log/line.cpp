/*
 * Writes and checks the lines of a log and reads them from either end. A writer calls
 * begin_line(), appends the members and calls finish_line(); check_line() and read_header() undo
 * this, checksum first. LogReader goes forward through a buffer that fill() tops up, and stays in
 * front of a bad line until skip_damage() moves it on. BackwardLogReader grows its buffer at the
 * front instead. Both keep the number that the next line must have, and hand out views that their
 * next call may spoil.
 */
#include "engine/sessions/log/line.h"

#include <fmt/compile.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <concepts>
#include <cstring>
#include <utility>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/take_start.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kOpening = R"({"v":)";
constexpr std::string_view kClosing = R"(,"crc":")";  // 8 digits, a quote, a brace and a line feed follow
// `,"crc":"` has 8 bytes, the digits 8, and the quote, brace and line feed 3.
constexpr size_t kClosingBytes = 19;
constexpr size_t kPiece = 256 << 10;

template <std::unsigned_integral Number>
bool take(std::string_view& text, Number& number) {
    auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    size_t digits = static_cast<size_t>(end - text.begin());
    // Refuses `01` but takes `0`. The error is looked at first, so front() isn't reached on an
    // empty text; a number too big for its type is an error too.
    if (error != std::errc() || (text.front() == '0' && digits > 1)) return false;
    text.remove_prefix(digits);
    return true;
}

Result<LogLine> read_line(std::string_view line, uint64_t offset) {
    auto body = TRY(check_line(line));
    auto read = TRY(read_header(body));
    read.offset = offset;
    read.length = line.size();
    return read;
}

}  // namespace

// Leaves the object open for the members. The kind is written without escaping, and read_header()
// takes only 1 to 32 lower case letters and underscores.
void begin_line(std::string& out, uint32_t version, uint64_t seq, uint64_t ts, std::string_view kind) {
    fmt::format_to(std::back_inserter(out), R"({{"v":{},"seq":{},"ts":{},"kind":"{}")", version, seq, ts,
                   kind);
}

Result<void> finish_line(std::string& out, size_t start) {
    // Counts the closing before it is written, so a line of exactly kMaxLineBytes still fits.
    if (out.size() - start + kClosingBytes > kMaxLineBytes) {
        out.resize(start);
        return fail("TooLarge");
    }
    // Taken before the closing is appended, as it covers only what stands before that.
    uint32_t sum = crc32c(std::string_view(out).substr(start));
    fmt::format_to(std::back_inserter(out), "{}{:08x}\"}}\n", kClosing, sum);
    return {};
}

Result<std::string_view> check_line(std::string_view line) {
    if (line.size() < kClosingBytes || line.size() > kMaxLineBytes) return fail("BadLine");
    std::string_view body = line.substr(0, line.size() - kClosingBytes);
    char closing[kClosingBytes + 1];
    // Builds the closing that the line ought to have and compares bytes. So upper case digits or a
    // missing line feed are refused as well.
    fmt::format_to(closing, FMT_COMPILE("{}{:08x}\"}}\n"), kClosing, crc32c(body));
    if (std::memcmp(closing, line.end() - kClosingBytes, kClosingBytes) != 0) return fail("BadLine");
    return body;
}

Result<LogLine> read_header(std::string_view body) {
    LogLine line;
    // The order of the fields is fixed and no spaces are allowed. Without 0 and UINT64_MAX as
    // numbers, the readers can add or take away one without wrapping round.
    bool fits = take_start(body, kOpening) && take(body, line.version) && take_start(body, R"(,"seq":)") &&
                take(body, line.seq) && take_start(body, R"(,"ts":)") && take(body, line.ts) &&
                take_start(body, R"(,"kind":")") && line.version != 0 && line.seq != 0 &&
                line.seq != UINT64_MAX;
    const auto is_part = [](char c) { return is_lower(c) || c == '_'; };
    const size_t length = std::ranges::find_if_not(body, is_part) - body.begin();
    // The length is held against the body's size before body[length] is read.
    if (!fits || length == 0 || length > 32 || length == body.size() || body[length] != '"')
        return fail("BadHeader");
    line.kind = body.substr(0, length);
    line.members = body.substr(length + 1);
    if (!line.members.empty() && line.members.front() != ',') return fail("BadHeader");
    return line;
}

Result<size_t> read_at(int file, char* buffer, size_t size, uint64_t offset, BadSectors bad) {
    constexpr size_t kSector = 4096;
    size_t done = 0, most = size;
    while (done < size) {
        const uint64_t at = offset + done;
        // Up to the next sector's start: at offset 5000 that is 8192 - 5000 = 3192 bytes.
        const size_t to_next = std::min(size - done, kSector - at % kSector);
        ssize_t got = ::pread(file, buffer + done, std::min(size - done, most), static_cast<off_t>(at));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0 && errno == EIO && bad == BadSectors::zeros) {
            // The first error only makes the read smaller, since good sectors may stand before the
            // bad one. When reading just up to the next sector fails too, that stretch becomes
            // zeros.
            if (std::exchange(most, to_next) > to_next) continue;
            std::fill_n(buffer + done, to_next, '\0');
            got = static_cast<ssize_t>(to_next);
        }
        if (got < 0) return fail_errno(errno);
        if (got == 0) break;
        done += static_cast<size_t>(got);
        // After an error it goes on sector by sector, so that one more bad sector doesn't take its
        // neighbours along.
        if (most < size) most = kSector;
    }
    return done;
}

Result<uint64_t> last_line_end(int file, uint64_t size) {
    char piece[4096];
    for (uint64_t start = size; start > 0;) {
        // A torn line has less than kMaxLineBytes. Beyond that and another 64 KiB the search gives
        // up.
        if (size - start > kMaxLineBytes + (64 << 10)) return fail("Corrupt");
        size_t length = std::min<uint64_t>(start, sizeof piece);
        start -= length;
        size_t got = TRY(read_at(file, piece, length, start));
        if (got != length) return fail("Io");
        size_t feed = std::string_view(piece, length).rfind('\n');
        // With a size of 5000 and the last line feed at 4500, the piece starts at 904, the feed is
        // at 3596 in it, and the result is 4501.
        if (feed != std::string_view::npos) return start + feed + 1;
    }
    return 0;
}

LogReader::LogReader(int file, uint64_t start, uint64_t limit, std::optional<uint64_t> first_seq,
                     BadSectors bad)
    : file_(file), offset_(start), limit_(limit), expected_(first_seq), bad_(bad) {}

// Makes room and reads the next piece; false at the limit or the file's end.
Result<bool> LogReader::fill() {
    if (begin_ > 0) {
        // Moves what isn't handed out yet to the front, which spoils the views of the line before.
        std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
        end_ -= begin_;
        begin_ = 0;
    }
    // The inner min keeps the subtraction from wrapping below zero when the position is past the
    // limit.
    size_t wanted = std::min<uint64_t>(kPiece, limit_ - std::min(limit_, offset_ + end_));
    if (wanted == 0) return false;
    if (buffer_.size() < end_ + wanted) buffer_.resize(std::max(end_ + wanted, 2 * buffer_.size()));
    size_t got = TRY(read_at(file_, buffer_.data() + end_, wanted, offset_ + end_, bad_));
    end_ += got;
    return got > 0;
}

// Of the buffer.
Result<LogLine> LogReader::read_line(size_t start, size_t size) {
    const std::string_view text(buffer_.data() + start, size);
    const uint64_t at = offset_ + (start - begin_);
    auto line = sessions::read_line(text, at);
    if (line || bad_ != BadSectors::zeros || !text.ends_with("\r\n")) return line;
    // The checksum was made for a line that ends in a line feed alone. The carriage return becomes
    // one for the check and is put back after it, and the length still counts both bytes.
    buffer_[start + size - 2] = '\n';
    line = sessions::read_line(text.substr(0, size - 1), at);
    buffer_[start + size - 2] = '\r';
    if (line) line->length = size;
    return line;
}

Result<std::optional<LogLine>> LogReader::next() {
    const char* feed = nullptr;
    for (size_t searched = 0; !feed;) {
        std::string_view rest(buffer_.data() + begin_ + searched, end_ - begin_ - searched);
        feed = static_cast<const char*>(std::memchr(rest.data(), '\n', rest.size()));
        if (feed) break;
        // Counted from begin_, so it still holds after fill() has moved the bytes, and each piece
        // is searched once.
        searched = end_ - begin_;
        if (searched > kMaxLineBytes) {
            stopped_at_ = offset_;
            return fail("Corrupt");
        }
        bool more = TRY(fill());
        if (!more) return std::nullopt;
    }
    std::string_view text(buffer_.data() + begin_, feed + 1);
    auto line = read_line(begin_, text.size());
    // Nothing is dropped here, so at() still tells where the torn or damaged end begins.
    if (!line && offset_ + text.size() >= limit_) return std::nullopt;
    if (!line || (expected_ && line->seq != *expected_)) {
        // The line stays in the buffer. After a mere gap in the numbers skip_damage() finds this
        // same line again and goes on with it.
        stopped_at_ = offset_;
        return fail("Corrupt");
    }
    expected_ = line->seq + 1;
    // Only moves begin_. The bytes stay where they are until the next fill(), so the line's views
    // hold.
    drop(text.size());
    return *line;
}

Result<bool> LogReader::skip_damage() {
    for (;;) {
        std::string_view rest(buffer_.data() + begin_, end_ - begin_);
        const size_t feed = rest.find('\n');
        if (feed == std::string_view::npos) {
            // Keeps the last kMaxLineBytes, as a line that is still to be closed can't begin
            // before them.
            if (rest.size() > kMaxLineBytes) drop(rest.size() - kMaxLineBytes);
            bool more = TRY(fill());
            if (!more) return false;
            continue;
        }
        // Zeros or half a line may stand right before it.
        const std::string_view text = rest.substr(0, feed + 1);
        for (size_t start = text.find(kOpening); start != text.npos; start = text.find(kOpening, start + 1)) {
            // The header is tried before the checksum, which has to run over the whole rest of the
            // text.
            if (!read_header(text.substr(start))) continue;
            auto line = read_line(begin_ + start, text.size() - start);
            if (!line || line->seq < expected_.value_or(1)) continue;
            // Stops in front of the line and expects its number, so that next() hands it out.
            // Lines with lower numbers than expected were passed over.
            drop(start);
            expected_ = line->seq;
            return true;
        }
        drop(feed + 1);
    }
}

Result<std::optional<LogLine>> BackwardLogReader::previous() {
    if (end_ == 0) return std::nullopt;
    // Cuts off the line handed out last; end_ is where that one began.
    buffer_.resize(end_ - buffer_at_);
    size_t start = std::string::npos;
    for (size_t searched = 0;;) {
        // The line feed at the very end closes this line; the one before it closes the one before.
        if (buffer_.size() > 1 && buffer_.size() > searched) {
            // On the first round the search begins before the closing line feed, later at the last
            // byte newly put in front, so nothing is searched twice.
            start = buffer_.rfind('\n', buffer_.size() - std::max<size_t>(searched, 1) - 1);
            if (start != std::string::npos) break;
        }
        if (buffer_at_ == 0) break;
        if (buffer_.size() > kMaxLineBytes) return fail("Corrupt");
        searched = buffer_.size();
        // Reads at least 64 KiB, and later as much as is already there. The buffer doubles from 64
        // to 128 to 256 KiB, which keeps the copying for a long line small.
        size_t piece = std::min<uint64_t>(buffer_at_, std::max<size_t>(searched, 64 << 10));
        std::string more(piece, '\0');
        size_t got = TRY(read_at(file_, more.data(), piece, buffer_at_ - piece));
        if (got != piece) return fail("Io");
        buffer_.insert(0, more);
        buffer_at_ -= piece;
    }
    // Without a line feed before it, the line is the file's first.
    start = start == std::string::npos ? 0 : start + 1;
    auto line = read_line(std::string_view(buffer_).substr(start), buffer_at_ + start);
    // Unlike LogReader, this forgives no torn end: the first line read has to be right too.
    if (!line || (expected_ && line->seq != *expected_)) return fail("Corrupt");
    expected_ = line->seq - 1;
    end_ = line->offset;
    return *line;
}

}  // namespace zelk::sessions
