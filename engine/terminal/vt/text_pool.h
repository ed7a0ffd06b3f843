#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::terminal {

// Texts that cells refer to by number, because nearly no cell has one: marks on letters, addresses of links.
class TextPool {
public:
    // The number of the text; 0 when there is no room.
    uint32_t add(std::string_view text);
    std::string_view text(uint32_t number) const;
    bool full() const { return texts_.size() >= limit_ || bytes_ > kMostBytes; }

    // Forgets what nobody refers to. `each` calls its argument with every number that is in use, once.
    using Visit = std::function<void(uint32_t&)>;
    void collect(const std::function<void(const Visit&)>& each);

private:
    static constexpr size_t kMostTexts = 65535, kMostBytes = 4 << 20, kStep = 256;
    std::map<std::string, uint32_t, std::less<>> numbers_;
    std::vector<const std::string*> texts_;  // keys of numbers_
    size_t bytes_{}, limit_ = kStep;
};

}  // namespace zelk::terminal
