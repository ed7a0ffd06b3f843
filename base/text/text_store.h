#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace zelk {

// Keeps many short texts and lists until it goes, at the cost of their bytes. Views of them stay valid when
// it is moved.
class TextStore {
public:
    // The parts behind each other.
    template <typename... Parts>
    std::string_view keep(const Parts&... parts) {
        size_t size = (std::string_view(parts).size() + ... + 0);
        char* text = room_for(size);
        char* next = text;
        ((next = std::ranges::copy(std::string_view(parts), next).out), ...);
        return {text, size};
    }

    template <typename T>
        requires std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>
    std::span<T> keep_list(const std::vector<T>& list) {
        if (list.empty()) return {};
        room_for((alignof(T) - reinterpret_cast<uintptr_t>(next_) % alignof(T)) % alignof(T));
        void* copy = room_for(list.size() * sizeof(T));
        return {static_cast<T*>(std::memcpy(copy, list.data(), list.size() * sizeof(T))), list.size()};
    }

private:
    static constexpr size_t kBlock = 256 << 10;

    char* room_for(size_t size) {
        if (size > left_) {
            left_ = std::max(size, kBlock);
            blocks_.push_back(std::make_unique_for_overwrite<char[]>(left_));
            next_ = blocks_.back().get();
        }
        left_ -= size;
        return std::exchange(next_, next_ + size);
    }

    std::vector<std::unique_ptr<char[]>> blocks_;
    char* next_ = nullptr;
    size_t left_ = 0;
};

}  // namespace zelk
