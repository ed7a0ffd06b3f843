#include <cstdlib>

#include "base/net/json_rpc.h"

// Whatever comes in a line gets one line back, or none.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string line(reinterpret_cast<const char*>(data), size);
    auto frame = zelk::rpc::read_frame(line);
    std::string answer = frame ? zelk::rpc::result_line(frame->id, line) : frame.error().answer;
    if (!answer.empty() && answer.find('\n') != answer.size() - 1) std::abort();
    return 0;
}
