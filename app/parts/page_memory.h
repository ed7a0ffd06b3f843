#pragma once
#include <memory>
#include <unordered_map>

namespace zelk::app {

// What the window's views remember from one frame to the next: a value of each view's own type, made when it
// is first asked for, and known to that view alone.
class PageMemory {
public:
    template <typename T>
    T& of() {
        return value<T>();
    }
    template <typename T>
    const T& of() const {
        return value<T>();
    }

private:
    template <typename T>
    static constexpr char kType = 0;  // its address stands for the type

    template <typename T>
    T& value() const {
        std::shared_ptr<void>& value = values_[&kType<T>];
        if (!value) value = std::make_shared<T>();
        return *static_cast<T*>(value.get());
    }

    mutable std::unordered_map<const void*, std::shared_ptr<void>> values_;
};

}  // namespace zelk::app
