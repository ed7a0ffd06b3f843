/*
 * Reads one JSON object piece by piece, holding only the current piece and the value asked for.
 * next() first finishes whatever is left of the member before, then reads a key; after that the
 * caller may take the value whole, go through it with element(), or ignore it. place_ carries this
 * position from call to call, and take() finds where a value ends by counting brackets and
 * following strings.
 */
#include "engine/sessions/legacy/object_stream.h"

#include <unistd.h>

#include <cerrno>
#include <memory>
#include <utility>

#include "base/json/json.h"

namespace zelk::sessions {
namespace {

constexpr size_t kStreamPiece = 256 << 10, kMaxKey = 1024;

bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

}  // namespace

// std::function needs a callable that can be copied; the shared pointer lets the copies use one
// descriptor.
ObjectStream::ObjectStream(Fd file)
    : source_([file = std::make_shared<const Fd>(std::move(file))](std::string& piece) -> Result<void> {
          piece.resize(kStreamPiece);
          ssize_t got;
          do got = ::read(file->get(), piece.data(), piece.size());
          while (got < 0 && errno == EINTR);
          piece.resize(static_cast<size_t>(got < 0 ? 0 : got));
          return got < 0 ? fail_errno(errno) : Result<void>();
      }) {}

Result<bool> ObjectStream::fill() {
    // The new piece replaces the old one, so this may be called only when at_ has reached the end;
    // take() has copied what it wants by then.
    at_ = 0;
    TRY(source_(buffer_));
    return !buffer_.empty();
}

Result<char> ObjectStream::look() {
    for (;;) {
        while (at_ < buffer_.size() && is_blank(buffer_[at_])) ++at_;
        if (at_ < buffer_.size()) return buffer_[at_];
        const bool more = TRY(fill());
        if (!more) return '\0';
    }
}

Result<void> ObjectStream::expect(char sign) {
    const char found = TRY(look());
    if (found != sign) return fail("SyntaxError");
    ++at_;
    return {};
}

// One value: up to its last sign, or to what ends a number or a word. `value`: none to pass it over.
Result<void> ObjectStream::take(std::string* value, size_t most) {
    const char first = TRY(look());
    // A value can't begin with these: it catches a missing one, as in `{"a":}` or `[1,]`.
    if (first == '\0' || std::string_view(",:]}").contains(first)) return fail("SyntaxError");
    size_t depth = 0;
    bool text = false, escaped = false, done = false;
    while (!done) {
        if (at_ == buffer_.size()) {
            const bool more = TRY(fill());
            // Only a bare number or word may end with the input; an open string or bracket means
            // that the object was cut off.
            if (!more) return depth == 0 && !text ? Result<void>() : fail("SyntaxError");
        }
        const size_t start = at_;
        for (; at_ < buffer_.size() && !done; ++at_) {
            const char c = buffer_[at_];
            if (text) {
                if (escaped)
                    escaped = false;
                else if (c == '\\')
                    escaped = true;
                else if (c == '"')
                    text = false, done = depth == 0;
            } else if (c == '"') {
                text = true;
            } else if (c == '{' || c == '[') {
                ++depth;
            } else if (c == '}' || c == ']') {
                // In `{"a":12}` the value 12 ends at the brace, which is left unread for next() to
                // see.
                if (depth == 0) break;  // the end of what this stands in
                done = --depth == 0;
            } else if (depth == 0 && (c == ',' || is_blank(c))) {
                break;
            }
        }
        if (value) {
            // Checked before copying, so that the text never grows beyond `most`, however many
            // pieces it spans.
            if (value->size() + (at_ - start) > most) return fail("StreamTooLong");
            value->append(buffer_, start, at_ - start);
        }
        // Signs left in the piece mean the value has ended; otherwise the piece was used up, and
        // unless `done` is set the value goes on in the next one.
        if (at_ < buffer_.size()) break;
    }
    return {};
}

Result<std::optional<std::string>> ObjectStream::next() {
    if (place_ == Place::start) {
        TRY(expect('{'));
        const char first = TRY(look());
        place_ = first == '}' ? Place::end : Place::between;
        if (place_ == Place::end) ++at_;
    } else if (place_ != Place::end) {
        while (place_ == Place::in_array) TRY(element(SIZE_MAX));
        // The value wasn't asked for, so it is passed over without being kept.
        if (place_ == Place::value) TRY(take(nullptr, 0));
        const char sign = TRY(look());
        if (sign != ',' && sign != '}') return fail("SyntaxError");
        ++at_;
        place_ = sign == '}' ? Place::end : Place::between;
    }
    if (place_ == Place::end) {
        const char more = TRY(look());
        return more == '\0' ? Result<std::optional<std::string>>(std::nullopt) : fail("SyntaxError");
    }
    std::string raw;
    const char quote = TRY(look());
    if (quote != '"') return fail("SyntaxError");
    // The limit counts the key as written, with its quotes and escapes.
    TRY(take(&raw, kMaxKey));
    const auto key = TRY(json::Document::parse(std::move(raw)));
    TRY(expect(':'));
    place_ = Place::value;
    if (!keys_.emplace(key.root().text()).second) return fail("DuplicateMember");
    return std::string(key.root().text());
}

Result<std::string> ObjectStream::value(size_t most) {
    std::string value;
    TRY(take(&value, most));
    place_ = Place::between;
    return value;
}

Result<std::optional<std::string_view>> ObjectStream::element(size_t most) {
    if (place_ == Place::value) {
        TRY(expect('['));
        place_ = Place::in_array;
        first_ = true;
    }
    // Once the array has ended, further calls get nothing again and leave the next member alone.
    if (place_ != Place::in_array) return std::nullopt;
    const char sign = TRY(look());
    if (sign == ']') {
        ++at_;
        place_ = Place::between;
        return std::nullopt;
    }
    if (!std::exchange(first_, false)) TRY(expect(','));
    element_.clear();
    TRY(take(&element_, most));
    return element_;
}

}  // namespace zelk::sessions
