#pragma once
#include <cstdint>
#include <functional>

#include "base/upgrade/install.h"

namespace zelk::upgrade {

// What came of the last look at the server, by whichever process.
struct Standing {
    enum class Kind : uint8_t { current, installed, failed } kind{};
    Build build;             // that is installed, or failed
    int64_t next_look_ms{};  // on the wall's clock
};

// Looks for a newer release when that is due, and installs it. One process does that; the others hear what
// came of it. A release that failed is tried again, each time later. `begins`: hears which one is about to be
// downloaded.
Standing keep_current(const Source& source, const Build& running, bool dev, const std::string& program,
                      const Cancel& cancel, const std::function<void(const Build&)>& begins = {});

}  // namespace zelk::upgrade
