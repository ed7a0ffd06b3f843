#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::upgrade {

// A small file of the release server. FetchFailed, Cancelled.
Result<std::string> fetch_small(const std::string& address, size_t most, const Cancel& cancel);

// A large one, piece by piece; `size` is 0 when the server doesn't tell. DownloadFailed, Cancelled.
Result<void> fetch_large(const std::string& address,
                         const std::function<Result<void>(std::string_view piece, uint64_t size)>& take,
                         const Cancel& cancel);

}  // namespace zelk::upgrade
