/*
 * Reads a stream of server-sent events from pieces of any size and gives each event that has data
 * to a sink. Pieces are cut into lines, and the start of an unfinished line waits in partial_;
 * fields gather until an empty line delivers the event. Call finish after the last piece, or an
 * event without its closing empty line is lost. The size limit holds for each line and for the
 * data of each event.
 */
#include "base/net/event_stream.h"

#include <algorithm>

#include "base/text/number.h"

namespace zelk {

Result<void> EventStreamReader::add(std::string_view piece, const Sink& sink) {
    // Lines end with CR LF, LF or CR. A lone CR is rare: it is looked for once, not for each line.
    size_t carriage_return = piece.find('\r');
    size_t at = 0;
    while (at < piece.size()) {
        // The flag outlives the piece: after "a\r" the line is already done, and a "\n" at the
        // start of the next piece must not count as an empty line.
        if (skip_line_feed_) {
            skip_line_feed_ = false;
            if (piece[at] == '\n') {
                ++at;
                continue;
            }
        }
        if (carriage_return != piece.npos && carriage_return < at) carriage_return = piece.find('\r', at);
        // The line feed is only looked for before the carriage return, so the nearer one wins.
        // npos is the largest value, so the minimum is npos only if neither was found.
        size_t end = std::min(piece.substr(0, carriage_return).find('\n', at), carriage_return);
        std::string_view part = piece.substr(at, end == piece.npos ? end : end - at);
        if (partial_.size() + part.size() > max_event_bytes_)
            return fail("EventTooLarge", "A line of the event stream is too long.");
        if (end == piece.npos) {
            partial_ += part;
            return {};
        }
        at = end + 1;
        skip_line_feed_ = piece[end] == '\r';
        if (partial_.empty()) {
            TRY(line(part, sink));
        } else {
            partial_ += part;
            std::string whole;
            // partial_ is empty before the line is handled, so an error on the way leaves no old
            // text in it.
            whole.swap(partial_);
            TRY(line(whole, sink));
            whole.clear();
            partial_.swap(whole);  // keeps its room
        }
    }
    return {};
}

Result<void> EventStreamReader::line(std::string_view line, const Sink& sink) {
    // Only the first line of the stream can carry a byte order mark. Lines are whole here, so a
    // mark split between pieces is found too.
    if (!std::exchange(started_, true) && line.starts_with("\xef\xbb\xbf")) line.remove_prefix(3);
    if (line.empty()) return deliver(sink);

    size_t colon = line.find(':');
    // Without a colon the whole line is the name and the value is empty. A line that starts with a
    // colon has an empty name and is ignored below.
    std::string_view name = line.substr(0, colon);
    std::string_view value = colon == line.npos ? std::string_view() : line.substr(colon + 1);
    if (value.starts_with(' ')) value.remove_prefix(1);

    if (name == "data") {
        // has_data_ counts as 1 for the line feed between data lines: "a" and "b" make 3 bytes.
        if (data_.size() + value.size() + has_data_ > max_event_bytes_)
            return fail("EventTooLarge", "An event of the stream is too large.");
        if (has_data_) data_ += '\n';
        data_ += value;
        has_data_ = true;
    } else if (name == "event") {
        type_ = value;
    } else if (name == "id") {
        if (value.find('\0') == value.npos) id_ = value;
    } else if (name == "retry") {
        if (const auto ms = read_number<int64_t>(value); ms && *ms >= 0) retry_ms_ = *ms;
    }
    return {};
}

Result<void> EventStreamReader::deliver(const Sink& sink) {
    // The id isn't cleared with the event: it holds for later ones until replaced, and is recorded
    // even when there is no data to deliver.
    last_id_ = id_;
    bool go_on = !has_data_ || sink({type_, data_, id_});
    type_.clear();
    data_.clear();
    has_data_ = false;
    // Comes after the clearing, so a stop leaves no half-delivered event behind.
    if (!go_on) return fail("Stopped");
    return {};
}

Result<void> EventStreamReader::finish(const Sink& sink) {
    // The last line may lack its line end; it is handled as if it had one, and then the event is
    // delivered.
    if (!partial_.empty()) {
        std::string last;
        last.swap(partial_);
        TRY(line(last, sink));
    }
    return deliver(sink);
}

}  // namespace zelk
