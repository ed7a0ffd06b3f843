/*
 * Gives strings numbers that count from 1, the same text always the same number, and on request
 * rebuilds itself from the numbers still in use, changing them where they are held.
 */
#include "engine/terminal/vt/text_pool.h"

#include <algorithm>

namespace zelk::terminal {

uint32_t TextPool::add(std::string_view text) {
    if (auto known = numbers_.find(text); known != numbers_.end()) return known->second;
    if (texts_.size() >= kMostTexts || bytes_ + text.size() > kMostBytes) return 0;
    auto added = numbers_.emplace(text, texts_.size() + 1).first;
    texts_.push_back(&added->first);
    bytes_ += text.size();
    return added->second;
}

std::string_view TextPool::text(uint32_t number) const {
    return number == 0 || number > texts_.size() ? std::string_view{} : *texts_[number - 1];
}

void TextPool::collect(const std::function<void(const Visit&)>& each) {
    TextPool kept;
    std::vector<uint32_t> moved(texts_.size() + 1);
    each([&](uint32_t& number) {
        // The first visit of a number copies its text; later ones must find the same new number.
        if (number != 0 && moved[number] == 0) moved[number] = kept.add(text(number));
        number = moved[number];
    });
    kept.limit_ = std::min(kMostTexts, kept.texts_.size() + kStep);
    *this = std::move(kept);
}

}  // namespace zelk::terminal
