/*
 * Reads a call's stored output back from the session into its card. A command's replay is
 * preferred, as it keeps apart what went to stderr; otherwise the saved text is taken if it is
 * small enough. Failure leaves a mark on the card and a trace line, and the caller gets no error.
 */
#include "engine/tui/transcript/stored_output.h"

#include <utility>

#include "base/trace/trace.h"
#include "engine/tools/results/command_replay.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostBytes = 64 << 20;

Result<void> read_command(ToolCard& card, const std::string& handle, sessions::OpenSession& session) {
    const Fd file = TRY(session.open_output(handle));
    CommandText output(kMostBytes);
    TRY(tools::read_replay_frames(file.get(), [&](bool to_stderr, std::string_view bytes) {
        output.write(bytes, to_stderr);
        return true;
    }));
    output.finish();
    // Set after all frames were read, so a failure halfway leaves the card's former output.
    card.output = std::move(output);
    return {};
}

}  // namespace

void restore_output(ToolCard& card, sessions::OpenSession& session) {
    // The flag is cleared here, so a second call reads nothing.
    if (!card.result || !std::exchange(card.output_cut, false)) return;
    const std::string& replay = card.result->command_replay.handle;
    const std::string& saved = card.result->output_handle;
    Result<void> read;
    if (!replay.empty()) {
        read = read_command(card, replay, session);
    } else if (!saved.empty()) {
        const bool fits = card.result->stored_bytes <= kMostBytes;
        auto text = fits ? session.read_output(saved) : Result<Shared>(fail("OutputTooLarge"));
        if (text)
            card.whole_output = *text;
        else
            read = std::unexpected(text.error());
    }
    card.output_lost = !read;
    if (!read)
        trace("transcript", "{} of {} can't be read: {}", replay + saved, card.call.id, read.error().name);
}

}  // namespace zelk::tui
