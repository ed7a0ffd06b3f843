#pragma once
#include <memory>
#include <string_view>

#include "base/crypto/hash.h"

namespace zelk {

// SHA-256 of something that grows, asked for again and again.
class RunningDigest {
public:
    RunningDigest();
    ~RunningDigest();
    RunningDigest(RunningDigest&&) noexcept;
    RunningDigest& operator=(RunningDigest&&) noexcept;
    void add(std::string_view bytes);
    Digest so_far() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk
