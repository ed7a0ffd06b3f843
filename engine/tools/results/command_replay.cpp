/*
 * Decodes a captured command output: a magic header, then frames that each carry one block of
 * stdout or stderr. read_replay_frames checks the format and hands out raw blocks, and read_replay
 * builds on it, joining neighbouring frames of one stream into labelled text. Both read on from
 * the descriptor's current position, which must be the header.
 */
#include "engine/tools/results/command_replay.h"

#include <unistd.h>

#include <cerrno>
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

Result<void> read_replay_frames(int file,
                                const std::function<bool(bool to_stderr, std::string_view)>& receive) {
    // One buffer serves every read, so the view that `receive` gets holds only until it returns.
    std::string frame;
    // False at the end of the file; a frame that ends early is an error.
    auto read = [&](size_t size) -> Result<bool> {
        frame.resize(size);
        for (size_t filled = 0; filled < size;) {
            ssize_t got = ::read(file, frame.data() + filled, size - filled);
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail_errno(errno);
            // Only an end before the first byte is a clean end; after that the frame is cut short.
            if (got == 0 && filled == 0) return false;
            if (got == 0) return fail("TruncatedReplayFrame");
            filled += static_cast<size_t>(got);
        }
        return true;
    };
    auto magic = read(kMagic.size());
    if (!magic || !*magic || frame != kMagic) return fail("InvalidReplayHeader");
    while (TRY(read(9))) {
        // The stream, the length in eight bytes (the least first), the bytes.
        uint8_t stream = static_cast<uint8_t>(frame[0]);
        uint64_t size = 0;
        // frame[8] goes in first and frame[1] last: 04 followed by seven zeros gives 4.
        for (size_t i = 8; i > 0; --i) size = size << 8 | static_cast<uint8_t>(frame[i]);
        if (stream > 1) return fail("InvalidReplayStream");
        if (size == 0) return fail("EmptyReplayFrame");
        // Checked before the buffer grows, so a damaged length can't ask for more than 1 MiB.
        if (size > kMaxBlock) return fail("ReplayFrameTooLarge");
        if (!TRY(read(size))) return fail("TruncatedReplayFrame");
        if (!receive(stream == 1, frame)) break;
    }
    return {};
}

std::string replay_notice(std::string_view handle) {
    return "\n<command_output_handle>" + std::string(handle) +
           "</command_output_handle>\nFull captured command output is available through read_tool_result "
           "with this handle.";
}

Result<void> read_replay(int file, const std::function<void(std::string_view)>& receive) {
    std::string pending;
    bool errors = false;
    auto finish = [&] {
        std::string name = errors ? "stderr" : "stdout";
        if (!pending.empty())
            receive("[" + name + "]\n" + printable(pending, Keep::lines_and_tabs) + "\n[/" + name + "]\n");
        pending.clear();
    };
    TRY(read_replay_frames(file, [&](bool to_stderr, std::string_view bytes) {
        // A run also ends once it holds 1 MiB, which keeps `pending` under 2 MiB.
        if (to_stderr != errors || pending.size() >= kMaxBlock) finish();
        errors = to_stderr;
        pending += bytes;
        return true;
    }));
    finish();
    return {};
}

}  // namespace zelk::tools
