/*
 * Offers the decoder for Responses streams through a factory, so users depend on the Decoder
 * interface alone, with default error words beside it.
 */
#pragma once
#include <memory>

#include "engine/providers/wire/decoder.h"

namespace zelk::providers::wire {

// Several causes share one word here. Members not named, such as over_limit and
// arguments_too_large, which the decoder also uses, keep what StreamWords gives them by default.
inline constexpr StreamWords kResponsesWords{.malformed = "MalformedResponsesEvent",
                                             .invalid = "InvalidResponsesEvent",
                                             .incomplete = "ResponsesStreamIncomplete",
                                             .event_too_large = "ResponsesEventTooLarge",
                                             .too_deep = "InvalidResponsesEvent",
                                             .too_long = "ResourceLimitExceeded",
                                             .too_many = "ResourceLimitExceeded"};

// `limits` and `words` are constants: the subscriptions speak the same format and have their own.
std::unique_ptr<Decoder> make_responses_decoder(const StreamCall& call,
                                                const StreamLimits& limits = kResponsesLimits,
                                                const StreamWords& words = kResponsesWords);

}  // namespace zelk::providers::wire
