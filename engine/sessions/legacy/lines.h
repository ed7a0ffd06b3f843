#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/fd.h"

namespace zelk::sessions {

// The whole lines of an older log, of at most 64 MiB each, up to a place in it.
class OldLines {
public:
    explicit OldLines(Fd file, uint64_t limit = UINT64_MAX) : file_(std::move(file)), left_(limit) {}

    // Without its line feed; nothing behind the last whole one. EventFrameTooLarge.
    Result<std::optional<std::string_view>> next();
    uint64_t end() const { return end_; }  // of the last line, with its line feed

private:
    Fd file_;
    uint64_t left_, end_ = 0;
    std::string text_;
    size_t begin_ = 0, searched_ = 0;
};

}  // namespace zelk::sessions
