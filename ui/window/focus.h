#pragma once
#include <cstdint>

namespace zelk::ui {

// A place that the keyboard can be in. The state keeps it, the element drawn for it carries it
// (`.focus(handle)`). Copies are the same place.
class Focus {
public:
    Focus();  // a new one
    static Focus none() { return Focus(0); }
    bool operator==(const Focus&) const = default;
    explicit operator bool() const { return id_ != 0; }

private:
    explicit Focus(uint32_t id) : id_(id) {}
    uint32_t id_;
};

}  // namespace zelk::ui
