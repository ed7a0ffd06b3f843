#include <cstdlib>

#include "base/text/cut.h"
#include "engine/extensions/mcp/owner/switchboard.h"

using namespace zelk;
using namespace zelk::extensions::mcp;

static void require(bool holds) {
    if (!holds) std::abort();
}

// What engines and the owner of their servers tell each other, a message a line. The first byte of each says
// who speaks. What was read is written so that it reads the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Switchboard board;
    for (std::string_view line : split({reinterpret_cast<const char*>(data), size}, '\n')) {
        if (line.empty()) continue;
        const auto who = static_cast<unsigned char>(line[0]);
        line.remove_prefix(1);
        if (auto message = read_owner_message(std::string(line))) {
            const std::string written = write_message(*message);
            const auto again = read_owner_message(written);
            require(again && write_message(*again) == written);
            auto hear = [&](const auto& event) {
                if constexpr (std::is_constructible_v<RegistryEvent, decltype(event)>)
                    board.hear(RegistryEvent(event));
            };
            std::visit(hear, *message);
        }
        if (auto message = read_engine_message(std::string(line))) {
            const std::string written = write_message(*message);
            const auto again = read_engine_message(written);
            require(again && write_message(*again) == written);
            board.hear(who % 4, *std::move(message));
        }
        if (who > 250) board.gone(who % 4);
        for (const Switchboard::Step& step : board.take())
            if (const auto* tell = std::get_if<Switchboard::Tell>(&step)) (void)write_message(tell->message);
        require(board.launches().size() <= Switchboard::kMostServers);
    }
    return 0;
}
