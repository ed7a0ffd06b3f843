/*
 * Decides by loudness alone where speech begins and ends, and estimates when a chunk was recorded.
 * Quiet chunks before the first loud one are dropped; later ones are kept, as they may be pauses
 * between words.
 */
#include "app/voice/utterances.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zelk::app {
namespace {

constexpr float kLoud = 0.012f, kLevelScale = 5;
constexpr size_t kPause = 10, kLeastLoud = 3;  // chunks
constexpr size_t kLongest = 12 * kHeardRate;

}  // namespace

Samples Utterances::take(std::span<const int16_t> chunk) {
    double sum = 0;
    for (int16_t sample : chunk) sum += double(sample) * sample;
    const float loudness =
        static_cast<float>(std::sqrt(sum / double(std::max<size_t>(chunk.size(), 1))) / 32768);
    level_ = std::min(loudness * kLevelScale, 1.f);
    const bool loud = loudness > kLoud;
    if (!loud && said_.empty()) return {};
    said_.insert(said_.end(), chunk.begin(), chunk.end());
    loud_ += loud;
    quiet_ = loud ? 0 : quiet_ + 1;
    return quiet_ == kPause || said_.size() >= kLongest ? finish() : Samples();
}

Samples Utterances::finish() {
    Samples said = std::exchange(said_, {});
    // Three loud chunks are 120 ms; anything with fewer counts as noise and gives an empty result.
    const bool speech = loud_ >= kLeastLoud;
    forget();
    return speech ? said : Samples();
}

void Utterances::forget() {
    said_.clear();
    loud_ = quiet_ = 0;
}

int64_t SoundClock::take_chunk(int64_t now) {
    const int64_t since = now - std::exchange(last_, now);
    // With 1000 before and a chunk at 1300 this gives 1040, and the step below adds 260 / 32 = 8.
    // The next, at 1301, gives 1088: a backlog moves on by its own length, never past `now`.
    until_ = until_ == 0 ? now : std::min(until_ + kChunkTime, now);
    // It comes as fast as it is heard: what still seems to be missing was never recorded.
    if (since > kChunkTime / 2) until_ += (now - until_) / 32;
    return until_;
}

}  // namespace zelk::app
