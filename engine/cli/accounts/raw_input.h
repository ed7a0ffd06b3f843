#pragma once
#include <termios.h>

namespace zelk::cli {

// While it lives, keys arrive as they are typed: nothing shows, and those that would end the process are
// bytes like others. The terminal is never left like that.
class RawInput {
public:
    enum class Earlier { keep, drop };  // what was typed before anybody asked
    explicit RawInput(Earlier earlier);
    ~RawInput();
    RawInput(const RawInput&) = delete;
    RawInput& operator=(const RawInput&) = delete;
    explicit operator bool() const { return changed_; }  // false: standard input is no terminal

private:
    termios before_{};
    Earlier earlier_;
    bool changed_ = false;
};

}  // namespace zelk::cli
