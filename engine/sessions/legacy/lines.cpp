/*
 * Cuts an older log into lines without holding the whole of it: what has no line feed yet moves to
 * the front of the buffer, and up to 1 MiB more is read behind it, where the search goes on.
 */
#include "engine/sessions/legacy/lines.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace zelk::sessions {

Result<std::optional<std::string_view>> OldLines::next() {
    constexpr size_t kMaxLine = 64 << 20, kPiece = 1 << 20;
    for (;;) {
        const size_t end = text_.find('\n', searched_);
        if (end != text_.npos) {
            const std::string_view line = std::string_view(text_).substr(begin_, end - begin_);
            begin_ = searched_ = end + 1;
            end_ += line.size() + 1;
            // A view into text_, so it is good only until the next call.
            return line;
        }
        text_.erase(0, begin_);
        begin_ = 0;
        searched_ = text_.size();
        if (text_.size() >= kMaxLine) return fail("EventFrameTooLarge");
        const size_t piece = std::min<uint64_t>(kPiece, left_);
        text_.resize(searched_ + piece);
        ssize_t got;
        do got = ::read(file_.get(), text_.data() + searched_, piece);
        while (got < 0 && errno == EINTR);
        if (got < 0) return fail_errno(errno);
        text_.resize(searched_ + static_cast<size_t>(got));
        // A used-up limit asks for zero bytes and ends here like the end of the file; an
        // unfinished last line is dropped.
        if (got == 0) return std::nullopt;
        left_ -= static_cast<uint64_t>(got);
    }
}

}  // namespace zelk::sessions
