#include "app/voice/utterances.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace zelk::app {
namespace {

constexpr float kLoud = 0.012f, kLevelScale = 5;
constexpr size_t kPause = 10, kLeastLoud = 3;  // chunks
constexpr size_t kLongest = 12 * kHeardRate;

void append_number(std::string& out, uint32_t number, int bytes) {
    for (int i = 0; i < bytes; ++i) out += static_cast<char>(number >> (8 * i));
}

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
    until_ = until_ == 0 ? now : std::min(until_ + kChunkTime, now);
    // It comes as fast as it is heard: what still seems to be missing was never recorded.
    if (since > kChunkTime / 2) until_ += (now - until_) / 32;
    return until_;
}

std::string wave_file(uint32_t rate, std::span<const int16_t> samples) {
    static_assert(std::endian::native == std::endian::little);
    const auto bytes = static_cast<uint32_t>(samples.size_bytes());
    std::string wave = "RIFF";
    append_number(wave, 36 + bytes, 4);
    wave += "WAVEfmt ";
    append_number(wave, 16, 4);
    append_number(wave, 1, 2);  // plain samples
    append_number(wave, 1, 2);  // one channel
    append_number(wave, rate, 4);
    append_number(wave, 2 * rate, 4);
    append_number(wave, 2, 2);
    append_number(wave, 16, 2);
    wave += "data";
    append_number(wave, bytes, 4);
    return wave.append(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
}

}  // namespace zelk::app
