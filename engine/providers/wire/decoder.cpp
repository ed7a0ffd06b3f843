/*
 * Does what the formats share in decoding a streamed answer. Pieces of the body go through the
 * event reader; each event's data is counted against the limits, parsed and handed to the format's
 * event(). The first failure is kept in failure_ and, like completion, stops the reading; finish()
 * then returns the format's reply or the wrapped failure. The helpers below shape calls, errors
 * and model names for those replies.
 */
#include "engine/providers/wire/decoder.h"

#include "base/text/cut.h"
#include "engine/providers/errors.h"

namespace zelk::providers::wire {

bool Decoder::add(std::string_view piece) {
    if (failure_ || complete_) return false;
    auto read = reader_.add(piece, [this](const EventStreamReader::Event& event) {
        auto done = data(event.data);
        if (!done) failure_ = std::move(done).error();
        return done && !complete_;
    });
    // The reader's own error counts only if the callback has not already failed or completed the
    // answer.
    if (!read && !failure_ && !complete_)
        failure_ = read.error() == "EventTooLarge" ? Error{words_.event_too_large} : std::move(read).error();
    return !failure_ && !complete_;
}

ModelResult Decoder::finish() {
    if (!failure_ && !complete_) {
        // Some close the stream without the empty line behind the last event.
        auto read = reader_.finish([this](const EventStreamReader::Event& event) {
            auto done = data(event.data);
            if (!done) failure_ = std::move(done).error();
            return done && !complete_;
        });
        if (!read && !failure_ && !complete_) failure_ = std::move(read).error();
    }
    // Cancelling wins even over a complete answer, but an earlier failure keeps its name.
    if (!failure_ && call_.cancel.requested()) failure_ = Error{"Cancelled"};
    // Also reached without complete(), when the body just ended; the format decides whether that
    // is enough.
    if (!failure_) return reply();
    ModelFailure failure = stream_failure(std::move(*failure_));
    failure.details = std::move(details_);
    failure.error_class = error_class_;
    return std::unexpected(std::move(failure));
}

Result<void> Decoder::data(std::string_view data) {
    if (call_.cancel.requested()) return zelk::fail("Cancelled");
    if (data.size() > limits_.event_bytes) return zelk::fail(words_.event_too_large);
    bytes_ += data.size();
    if (bytes_ > limits_.stream_bytes) return zelk::fail(words_.too_long);
    // Counted before the parse, so events without meaning use up the limit too: of 100'000
    // allowed, number 100'001 fails.
    if (++events_ > limits_.events) return zelk::fail(words_.too_many);
    if (data == "[DONE]") {
        complete();
        return {};
    }
    auto read = document_.read(data, {.max_depth = 64, .refuse_duplicates = true});
    if (!read)
        return zelk::fail(read.error() == "TooDeep"           ? words_.too_deep
                          : read.error() == "DuplicateMember" ? words_.invalid
                                                              : words_.malformed);
    return event(document_.root());
}

Result<void> Decoder::append(std::string& text, std::string_view more, size_t limit,
                             std::string_view error_name) {
    // With limit 9 and 4 bytes held, 5 more fit and 6 fail with nothing added. The min keeps the
    // subtraction from wrapping when the text is already over the limit.
    if (more.size() > limit - std::min(limit, text.size())) return zelk::fail(error_name);
    text += more;
    return {};
}

ToolCall Decoder::finished_call(std::string given_id, std::string_view provider_id, std::string name,
                                std::string arguments) {
    ToolCall call{.id = std::move(given_id), .name = std::move(name)};
    if (!arguments.empty()) call.arguments_json = std::move(arguments);
    json::Document parsed;
    if (!parsed.read(call.arguments_json)) {
        call.argument_integrity = ToolCall::Arguments::malformed_json;
    } else {
        call.arguments_json = parsed.text();  // it goes back to the provider: half an emoji is replaced there
        if (!parsed.root().is(json::Kind::object))
            call.argument_integrity = ToolCall::Arguments::non_object_json;
    }
    // Compares the arguments as rewritten above. On a match the call takes the provider's id, and
    // the one it streamed under stays as provisional_id.
    if (provider_id != call.id && ids_.repeats_earlier(provider_id, call.name, call.arguments_json)) {
        call.provisional_id = std::move(call.id);
        call.id = provider_id;
    }
    return call;
}

ModelFailure stream_failure(Error error) {
    ModelFailure failure;
    // Has to come before the move, which takes the name away.
    failure.transport = transport_failure(error.name);
    failure.error = std::move(error);
    return failure;
}

std::string served_model(std::string_view requested, std::string_view reported) {
    if (reported.empty()) return {};
    std::string_view tail = reported.substr(std::min(requested.size(), reported.size()));
    // For "m", the report "m-2026-01-01" has a dated tail and gives an empty result; "m-mini" has
    // letters there and is returned.
    if (starts_ignoring_case(reported, requested)) {
        bool dated = tail.starts_with('-') &&
                     tail.find_first_not_of("-0123456789") == std::string_view::npos &&
                     tail.find_first_of("0123456789") != std::string_view::npos;
        if (tail.empty() || dated) return {};
    }
    return cut_end(reported, 256);
}

}  // namespace zelk::providers::wire
