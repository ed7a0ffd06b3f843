#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "base/error.h"

namespace zelk::http {

// Undoes a Content-Encoding (gzip, deflate, zstd) on a body that comes in pieces.
class ContentDecoder {
public:
    using Sink = std::function<Result<void>(std::string_view piece)>;

    // Null when there is nothing to undo. HttpContentEncodingUnsupported.
    static Result<std::unique_ptr<ContentDecoder>> make(std::string_view encoding);

    virtual ~ContentDecoder() = default;
    virtual Result<void> add(std::string_view piece, const Sink& sink) = 0;  // HttpContentInvalid
    virtual Result<void> finish() = 0;  // HttpBodyCutOff when the compressed data isn't at its end
};

}  // namespace zelk::http
