#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/crypto/hash.h"
#include "engine/providers/provider.h"

namespace zelk::agent {

// How much of a model's context window a request will take, before the provider counts it.

struct RequestSize {
    uint64_t bytes{};              // of the whole body
    uint64_t tokens{};             // a cheap estimate of its text, without the data of images
    std::optional<Digest> images;  // which ones it carries
};
// The body is the exact text that is sent, in any provider's format. InvalidRequestMeasurement when it holds
// images in a way that can't be told from text.
Result<RequestSize> measure_request(std::string_view body, bool has_images);

// What the provider counted for an earlier request to the same model puts the estimate right.
struct Calibration {
    RequestSize size;
    uint64_t counted_tokens{};
};
bool applies_to(const Calibration& earlier, const RequestSize& size);
uint64_t calibrated_tokens(const RequestSize& size, const Calibration& earlier);

struct WindowBudget {  // in tokens; none: the model's window isn't known
    std::optional<uint64_t> usable, compact_at;
};
WindowBudget window_budget(const providers::ModelInfo& model, int compact_percent);

// The longest answer that a request asks for; that much of the window is kept free.
std::optional<uint32_t> longest_answer(const providers::ModelInfo& model);

}  // namespace zelk::agent
