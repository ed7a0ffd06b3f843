#include <cstdlib>

#include "engine/workspace/index/stored_index.h"

using namespace zelk;
using namespace zelk::workspace;

// What is taken off a stored index can be gone through and is taken off it again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto bytes = std::make_shared<const std::string>(reinterpret_cast<const char*>(data), size);
    std::string_view body = *bytes;
    while (const auto root = IndexedRoot::take(body, bytes)) {
        for (IndexedRoot::Reader read(*root); read.next();)
            if (read.entry().path.empty()) std::abort();
        (void)root->is_current();
        std::string_view stored = root->stored();
        if (!IndexedRoot::take(stored, bytes) || !stored.empty()) std::abort();
    }
    return 0;
}
