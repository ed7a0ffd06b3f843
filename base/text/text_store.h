#pragma once
#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

namespace zelk {

// Keeps many short texts until it goes, at the cost of their bytes. Views of them stay valid when it is
// moved.
class TextStore {
public:
    // The parts behind each other.
    template <typename... Parts>
    std::string_view keep(const Parts&... parts) {
        size_t size = (std::string_view(parts).size() + ... + 0);
        if (size > left_) add_block(size);
        char* text = next_;
        ((next_ = add(next_, parts)), ...);
        left_ -= size;
        return {text, size};
    }

private:
    static constexpr size_t kBlock = 64 << 10;

    static char* add(char* to, std::string_view part) {
        if (!part.empty()) std::memcpy(to, part.data(), part.size());
        return to + part.size();
    }
    void add_block(size_t at_least) {
        left_ = std::max(at_least, kBlock);
        blocks_.push_back(std::make_unique_for_overwrite<char[]>(left_));
        next_ = blocks_.back().get();
    }

    std::vector<std::unique_ptr<char[]>> blocks_;
    char* next_ = nullptr;
    size_t left_ = 0;
};

}  // namespace zelk
