#include "engine/tools/search/line_scan.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

constexpr size_t kBuffer = 256 << 10;
constexpr size_t kKeptOfLine = 4096;

// Fills the buffer, or less: then the file ends there. (Of a regular file a read gives all that there is.)
Result<size_t> fill(int file, char* buffer, size_t size) {
    for (;;) {
        ssize_t got = ::read(file, buffer, size);
        if (got >= 0) return static_cast<size_t>(got);
        if (errno != EINTR) return fail_errno(errno);
    }
}

// How many bytes at the end may be the start of a character that goes on.
size_t open_character(std::string_view text) {
    for (size_t back = 1; back <= std::min<size_t>(3, text.size()); ++back) {
        auto byte = static_cast<unsigned char>(text[text.size() - back]);
        if (byte < 0x80) return 0;
        if (byte >= 0xc0) return (byte >= 0xf0 ? 4u : byte >= 0xe0 ? 3u : 2u) > back ? back : 0;
    }
    return 0;
}

}  // namespace

LineScanner::LineScanner(const Literal& wanted, size_t keep_at_most)
    : wanted_(wanted),
      keep_at_most_(keep_at_most),
      capacity_(std::max(kBuffer, 4 * wanted.text().size())),
      buffer_(std::make_unique_for_overwrite<char[]>(capacity_)) {}

Result<FoundLines> LineScanner::scan(int file, std::string_view path) {
    if (wanted_.text().contains('\n')) return FoundLines{};  // no line holds that
    found_ = {};
    line_ = 1;
    in_long_line_ = false;
    // Bytes that stay from the buffer before, and how many of them are known to be text.
    size_t kept = 0, checked = 0;
    for (bool first = true;; first = false) {
        size_t filled = kept + TRY(fill(file, buffer_.get() + kept, capacity_ - kept));
        bool ended = filled < capacity_;
        std::string_view text(buffer_.get(), filled);
        if (first && ended && wanted_.find_in(text) == text.npos) return FoundLines{};

        size_t whole = ended ? filled : filled - open_character(text);
        std::string_view unchecked = text.substr(checked, whole - checked);
        bool has_zero = unchecked.contains('\0');
        if (has_zero || !is_utf8(unchecked)) {
            trace("tool", "{} is not searched: {}", path, has_zero ? "contains_nul" : "invalid_utf8");
            return FoundLines{};
        }

        size_t next = 0;
        if (in_long_line_) {
            next = std::min(text.find('\n'), filled);
            long_line_fits_ |= wanted_.find_in(text.substr(0, next)) != text.npos;
            if (next < filled || ended) {
                if (long_line_fits_) add(long_line_);
                in_long_line_ = false;
                ++line_;
                next = std::min(next + 1, filled);
            }
        }
        size_t end = ended ? filled : std::max(text.rfind('\n') + 1, next);
        if (!in_long_line_) find_lines(text.substr(next, end - next));
        if (ended || (keep_at_most_ && found_.lines.size() >= keep_at_most_)) return std::move(found_);

        if (!in_long_line_ && filled - end > capacity_ / 2) {
            in_long_line_ = true;
            long_line_ = text.substr(end, kKeptOfLine);
            long_line_fits_ = wanted_.find_in(text, end) != text.npos;
        }
        // A text that lies across two pieces is found in the second, which begins with the first one's end.
        size_t overlap = std::max(filled - whole, wanted_.text().size());
        kept = in_long_line_ ? std::min(overlap, filled) : filled - end;
        checked = kept - (filled - whole);
        std::memmove(buffer_.get(), buffer_.get() + filled - kept, kept);
    }
}

void LineScanner::find_lines(std::string_view text) {
    size_t at = 0;  // where a line begins
    while (at < text.size()) {
        size_t hit = wanted_.find_in(text, at);
        if (hit == text.npos) break;
        size_t begin = text.rfind('\n', hit) + 1;
        if (wanted_.text().empty()) begin = hit;
        size_t end = std::min(text.find('\n', hit), text.size());
        if (keep_at_most_) line_ += static_cast<uint64_t>(std::count(&text[at], &text[begin], '\n'));
        add(text.substr(begin, end - begin));
        if (keep_at_most_ && found_.lines.size() == keep_at_most_) return;
        at = end + 1;
        ++line_;
    }
    if (keep_at_most_ && at < text.size())
        line_ += static_cast<uint64_t>(std::ranges::count(text.substr(at), '\n'));
}

void LineScanner::add(std::string_view line) {
    ++found_.count;
    if (keep_at_most_) found_.lines.emplace_back(line_, std::string(line.substr(0, kKeptOfLine)));
}

}  // namespace zelk::tools
