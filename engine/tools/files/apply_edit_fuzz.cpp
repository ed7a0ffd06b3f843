#include <cstdint>
#include <cstdlib>

#include "engine/tools/files/apply_edit.h"

// The input is an edit and the text it is for, with zero bytes between.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view rest(reinterpret_cast<const char*>(data), size);
    std::string parts[2];
    for (std::string& part : parts) {
        size_t end = std::min(rest.find('\0'), rest.size());
        part = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    for (bool all : {false, true}) {
        auto changed = zelk::tools::apply_edit(rest, {parts[0], parts[1], all});
        if (!changed && changed.error().message.empty()) std::abort();
        if (!changed && changed.error().quoting.size() > 8192) std::abort();
    }
    return 0;
}
