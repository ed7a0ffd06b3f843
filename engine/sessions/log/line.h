#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::sessions {

// A session's log and the session index are lines of JSON, each closed by a checksum over all that stands
// before it: {"v":1,"seq":12,"ts":1700000000000,"kind":"turn_started","turn":3,"crc":"01234567"}
inline constexpr size_t kMaxLineBytes = 4 << 20;  // line feed included

struct LogLine {
    uint64_t offset{}, length{};  // in the file, with the line feed
    uint64_t seq{}, ts{};
    uint32_t version{};
    std::string_view kind, members;  // views into the reader; the members as in `,"turn":3`
};

void begin_line(std::string& out, uint32_t version, uint64_t seq, uint64_t ts, std::string_view kind);
// Closes the line that begins at `start`. TooLarge takes it away again.
Result<void> finish_line(std::string& out, size_t start);

// What a line says before its checksum, without the closing brace; BadLine when it isn't whole and right.
Result<std::string_view> check_line(std::string_view line);
Result<LogLine> read_header(std::string_view body);

// For who saves what is left: sectors that the disk can't read count as zeros, and so as damage. Line ends
// that an editor or a copy turned into CRLF do no harm then.
enum class BadSectors { fail, zeros };
// Reads until the buffer is full or the file ends.
Result<size_t> read_at(int file, char* buffer, size_t size, uint64_t offset,
                       BadSectors bad = BadSectors::fail);

// Where the last whole line in the file's first `size` bytes ends: 0 when there is none, Corrupt when what
// follows is too long to be a torn line.
Result<uint64_t> last_line_end(int file, uint64_t size);

// Reads a log from `start` up to `limit`, once and in big pieces. A torn or damaged last line counts as the
// end; a damaged line or a gap in the numbers before it is Corrupt, and stopped_at() says where.
class LogReader {
public:
    LogReader(int file, uint64_t start, uint64_t limit, std::optional<uint64_t> first_seq = {},
              BadSectors bad = BadSectors::fail);

    // The next line, good until the next call, or nothing at the end.
    Result<std::optional<LogLine>> next();
    uint64_t stopped_at() const { return stopped_at_; }
    uint64_t at() const { return offset_; }  // where the next line begins
    // After Corrupt: goes on at the next line that is right, whatever is missing before it. False: none
    // follows.
    Result<bool> skip_damage();

private:
    Result<bool> fill();
    Result<LogLine> read_line(size_t start, size_t size);
    void drop(size_t bytes) { begin_ += bytes, offset_ += bytes; }

    int file_;
    std::string buffer_;
    size_t begin_ = 0, end_ = 0;  // what of the buffer is read and not handed out
    uint64_t offset_, limit_;     // offset_: of buffer_[begin_] in the file
    std::optional<uint64_t> expected_;
    BadSectors bad_;
    uint64_t stopped_at_ = 0;
};

// The same from the end, which must be the end of a line, to the start.
class BackwardLogReader {
public:
    BackwardLogReader(int file, uint64_t end) : file_(file), end_(end), buffer_at_(end) {}

    Result<std::optional<LogLine>> previous();

private:
    int file_;
    uint64_t end_;        // of the lines not handed out yet
    uint64_t buffer_at_;  // where buffer_ begins in the file
    std::string buffer_;
    std::optional<uint64_t> expected_;
};

}  // namespace zelk::sessions
