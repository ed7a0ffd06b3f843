#include "engine/cli/remote_command.h"

#include <fmt/format.h>
#include <poll.h>

#include <charconv>

#include "background/remote/remote_server.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"

namespace zelk::cli {

Result<int> run_remote_serve(const Invocation& invocation) {
    const std::vector<std::string>& words = invocation.words;
    const auto store = background::AppStore::open(state_folder());
    std::string host = "127.0.0.1", tool;
    uint16_t port = background::remote_port(*store);
    for (size_t i = 0; i + 1 < words.size(); ++i) {
        const std::string& value = words[i + 1];
        if (words[i] == "--host") {
            host = value, ++i;
        } else if (words[i] == "--tunnel") {
            tool = value, ++i;
        } else if (words[i] == "--port") {
            uint16_t number = 0;
            const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
            if (error == std::errc() && end == value.data() + value.size()) port = number;
            ++i;
        }
    }
    const auto guard = TRY(InterruptGuard::install());
    const Cancel& stop = guard->cancel();
    background::RemoteServer server(*store);
    auto open_tunnel = [&] {
        if (tool.empty()) return;
        const auto url = server.tunnel.start(tool, port, stop);
        if (url)
            (void)write_out(fmt::format("Tunnel ({}): {}\n", printable(tool), *url));
        else
            (void)write_err(fmt::format("Tunnel error: {}\n", printable(url.error().text)));
    };
    const bool any_port = port == 0;
    if (!any_port) open_tunnel();  // before the first caller comes: who it is, the tunnel says
    if (const auto started = server.start(port, host); !started) {
        (void)write_err(printable(started.error().text) + "\n");
        return 1;
    }
    port = server.port();
    if (any_port) open_tunnel();
    const std::string place = host.contains(':') ? "[" + host + "]" : host;
    (void)write_err(fmt::format("Running on http://{}:{}, until ctrl+c\n", printable(place), port));
    (void)wait_for_fd(stop.fd(), POLLIN, {}, Cancel::never());
    return guard->status_of(0);
}

}  // namespace zelk::cli
