#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"

namespace zelk::agent {

// What a model that sees says of an image, as it is asked for and as the other model reads it.
struct ImageEvidence {
    uint64_t image_id{};
    enum class Outcome {
        seen,
        image_unavailable,          // here: no provider was asked
        provider_response_invalid,  // also the second time
        output_limit_exceeded,
        vision_unavailable,
        missing_provider_record
    } outcome{};
    std::string summary;
    std::vector<std::string> visible_text, details;
    uint64_t observed_bytes{}, allowed_bytes{};  // of an answer over the limit
};

std::string evidence_schema(size_t images);  // of an answer on so many

// The evidence in an answer, for some or all of these images; nothing else is taken. The errors say what is
// wrong with it: InvalidVisionJson, InvalidVisionResult, InvalidImageId, DuplicateImageId,
// unauthorized_image_id…
Result<std::vector<ImageEvidence>> read_evidence(std::string_view answer, std::span<const uint64_t> asked);

// As JSON, in that order.
std::string evidence_json(const std::vector<ImageEvidence>& evidence);
// Why no image was seen, in a few words.
std::string_view failure_summary(const std::vector<ImageEvidence>& evidence);

}  // namespace zelk::agent
