#include "engine/tools/results/command_replay.h"

#include <cstdint>

#include "base/text/display.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kMagic = "ZKRPLY01";
constexpr size_t kMaxBlock = 1 << 20;

}  // namespace

bool is_command_replay(std::string_view handle) {
    return handle.size() > 19 && handle.starts_with("zelk-command-replay-") && handle.ends_with(".bin");
}

Result<std::vector<std::string>> replay_blocks(std::string_view replay) {
    if (!replay.starts_with(kMagic)) return fail("InvalidReplayHeader");
    std::vector<std::string> blocks;
    std::string pending;
    uint8_t stream = 0;
    auto finish = [&] {
        std::string name = stream ? "stderr" : "stdout";
        if (!pending.empty())
            blocks.push_back("[" + name + "]\n" + printable(pending, Keep::lines_and_tabs) + "\n[/" + name +
                             "]\n");
        pending.clear();
    };
    for (std::string_view rest = replay.substr(kMagic.size()); !rest.empty();) {
        // The stream, the length in eight bytes (the least first), the bytes.
        if (rest.size() < 9) return fail("TruncatedReplayFrame");
        uint8_t of = static_cast<uint8_t>(rest[0]);
        uint64_t size = 0;
        for (int i = 8; i > 0; --i) size = size << 8 | static_cast<uint8_t>(rest[static_cast<size_t>(i)]);
        if (of > 1) return fail("InvalidReplayStream");
        if (size == 0) return fail("EmptyReplayFrame");
        if (size > kMaxBlock) return fail("ReplayFrameTooLarge");
        if (size > rest.size() - 9) return fail("TruncatedReplayFrame");
        if (of != stream || pending.size() >= kMaxBlock) finish();
        stream = of;
        pending += rest.substr(9, size);
        rest.remove_prefix(9 + size);
    }
    finish();
    return blocks;
}

}  // namespace zelk::tools
