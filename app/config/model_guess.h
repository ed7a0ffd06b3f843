#pragma once
#include <cstdint>
#include <string_view>

namespace zelk::app {

// What a model probably can do, by its name alone: for when nobody has said it yet.
struct ModelGuess {
    uint64_t context_window = 0;  // tokens
    bool makes_images = false;
};
ModelGuess guess_model(std::string_view model);

}  // namespace zelk::app
