#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

// Reads a text/event-stream body that comes in pieces of any size.
class EventStreamReader {
public:
    struct Event {              // views into the reader: good until the sink returns
        std::string_view type;  // empty: "message"
        std::string_view data;
        std::string_view id;  // the last one seen
    };
    using Sink = std::function<bool(const Event&)>;  // false: stop reading (error `Stopped`)

    explicit EventStreamReader(size_t max_event_bytes = 1 << 20) : max_event_bytes_(max_event_bytes) {}

    // EventTooLarge when one line, or the data of one event, is over the limit. After an error the reader is
    // of no more use.
    Result<void> add(std::string_view piece, const Sink& sink);

    // Delivers an event at the end of the stream that no empty line closed. Who takes such an event for cut
    // off doesn't call this.
    Result<void> finish(const Sink& sink);

    std::optional<int64_t> retry_ms() const { return retry_ms_; }
    // Of the last event that came whole, also of one without data, which the sink never sees: from there on a
    // broken stream can be resumed.
    const std::string& last_id() const { return last_id_; }

private:
    Result<void> line(std::string_view line, const Sink& sink);
    Result<void> deliver(const Sink& sink);

    size_t max_event_bytes_;
    std::string partial_, type_, data_, id_, last_id_;
    std::optional<int64_t> retry_ms_;
    bool has_data_ = false, skip_line_feed_ = false, started_ = false;
};

}  // namespace zelk
