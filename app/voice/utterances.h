#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace zelk::app {

using Samples = std::vector<int16_t>;
constexpr uint32_t kHeardRate = 16'000;          // samples in a second, of one channel
constexpr size_t kHeardChunk = kHeardRate / 25;  // 40 ms

// Cuts what a microphone hears into what was said: from the first loud chunk to a pause of 0.4 s, at most
// 12 s. A click isn't speech.
class Utterances {
public:
    // What was said, where it ends with this chunk.
    Samples take(std::span<const int16_t> chunk);
    Samples finish();  // what was said so far
    void forget();
    float level() const { return level_; }  // of the last chunk, from 0 to 1

private:
    Samples said_;
    size_t loud_ = 0, quiet_ = 0;  // chunks of it
    float level_ = 0;
};

// One channel of 16-bit samples as a WAVE file.
std::string wave_file(uint32_t rate, std::span<const int16_t> samples);

}  // namespace zelk::app
