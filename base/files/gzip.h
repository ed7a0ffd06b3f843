#pragma once
#include <memory>
#include <string_view>

#include "base/files/tar.h"

namespace zelk {

// Compresses what comes in pieces into one gzip stream, on all processors once there is enough of it.
class GzipWriter {
public:
    explicit GzipWriter(BytesSink sink);
    ~GzipWriter();
    Result<void> add(std::string_view bytes);
    Result<void> finish();

private:
    Result<void> write_out();
    struct Part;
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk
