#include "base/crypto/hash.h"
#include "base/text/cut.h"
#include "engine/extensions/mcp/owner/switchboard.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::extensions::mcp;

// What engines and the owner of their servers tell each other, a message a line. The first byte of each says
// who speaks; "KEY" is the server that was named first. What was read is written so that it reads the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Switchboard board;
    std::string key;
    for (std::string_view part : split({reinterpret_cast<const char*>(data), size}, '\n')) {
        if (part.empty()) continue;
        const auto who = static_cast<unsigned char>(part[0]);
        std::string line(part.substr(1));
        if (const size_t at = line.find("KEY"); at != line.npos) line.replace(at, 3, key);
        if (auto message = read_owner_message(line)) {
            const std::string written = write_message(*message);
            const auto again = read_owner_message(written);
            require(again && write_message(*again) == written);
            auto hear = [&](const auto& event) {
                if constexpr (std::is_constructible_v<RegistryEvent, decltype(event)>)
                    board.hear(RegistryEvent(event));
            };
            std::visit(hear, *message);
        }
        if (auto message = read_engine_message(line)) {
            const std::string written = write_message(*message);
            const auto again = read_engine_message(written);
            require(again && write_message(*again) == written);
            board.hear(who % 4, *std::move(message));
        }
        if (who > 250) board.gone(who % 4);
        for (const Switchboard::Step& step : board.take())
            if (const auto* tell = std::get_if<Switchboard::Tell>(&step)) (void)write_message(tell->message);
        const std::vector<Launch> launches = board.launches();
        require(launches.size() <= Switchboard::kMostServers);
        if (key.empty() && !launches.empty()) key = hex(launch_key(launches[0]));
    }
    return 0;
}
