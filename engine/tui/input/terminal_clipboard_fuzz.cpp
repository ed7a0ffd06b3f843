#include "base/text/cut.h"
#include "engine/tui/input/terminal_clipboard.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tui;

// What a terminal answers about its clipboard, a packet a line; the first byte says how much time passes
// before each. A text comes only where one was asked for, and is no longer than it may be.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    constexpr size_t kMost = 40;
    TerminalClipboard clipboard;
    int64_t now = 1;
    bool asked = data[0] % 2;
    if (asked) {
        (void)clipboard.ask_for_image(now);
        clipboard.take_mode(true, now);
    }
    for (std::string_view packet : split({reinterpret_cast<const char*>(data) + 1, size - 1}, '\n')) {
        now += data[0] * 40;
        clipboard.pass_time(now);
        clipboard.take_packet(packet.empty() ? std::nullopt : std::optional(packet), now);
        (void)clipboard.due();
        if (const auto found = clipboard.take_found()) {
            require(std::exchange(asked, false));
            require((found->end == TerminalClipboard::End::data) != found->data.empty());
            require(found->type == TerminalClipboard::Type::png || found->data.size() <= kMost);
        }
        const auto paste = clipboard.take_paste();
        if (paste && paste->end == TerminalClipboard::End::data && clipboard.idle()) {
            const std::string request = clipboard.fetch(*paste, TerminalClipboard::Type::text, kMost, now);
            require(request.find('\x1b', 1) == request.size() - 2);  // nothing of it ends the sequence
            asked = true;
        }
    }
    clipboard.pass_time(now + 1'000'000);
    clipboard.pass_time(now + 2'000'000);
    (void)clipboard.take_found();
    (void)clipboard.take_paste();
    require(clipboard.idle());
    return 0;
}
