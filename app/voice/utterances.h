#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace zelk::app {

using Samples = std::vector<int16_t>;
constexpr uint32_t kHeardRate = 16'000;  // samples in a second, of one channel
constexpr int64_t kChunkTime = 40;       // milliseconds
constexpr size_t kHeardChunk = kHeardRate * kChunkTime / 1000;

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

// When a microphone heard what a recorder hands over: a busy machine does that late, and then much at once.
class SoundClock {
public:
    // A chunk came now, in milliseconds. Answers the moment up to which all is here.
    int64_t take_chunk(int64_t now);
    int64_t until() const { return until_; }

private:
    int64_t until_ = 0, last_ = 0;
};

}  // namespace zelk::app
