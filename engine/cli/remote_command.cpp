#include "engine/cli/remote_command.h"

#include <fmt/format.h>

#include <optional>

#include "background/remote/remote_server.h"
#include "background/remote/remote_settings.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/usage_error.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

// Callers would only hear that they are refused.
std::string what_is_missing(const background::AppStore& store) {
    std::string text;
    if (!background::admits_anybody())
        text += "Nobody can log in yet: set a server password in the window's settings, under General.\n";
    if (!store.flag("remote_control"))
        text += "Tasks are refused: \"Desktop remote control\" is off in the window's settings.\n";
    return text;
}

}  // namespace

Result<int> run_remote_serve(const Invocation& invocation) {
    std::string host = "127.0.0.1", tool;
    std::optional<uint16_t> chosen;
    if (!flag_complaint(invocation.command, invocation.words).empty())
        return report_usage_error(invocation, "InvalidRemoteServeArgs");
    FlagReader reader(invocation.command.flags, invocation.words);
    while (const auto item = reader.next()) {
        if (item->flag == "--host")
            host = item->value;
        else if (item->flag == "--tunnel")
            tool = item->value;
        else if (item->flag == "--port")
            chosen = static_cast<uint16_t>(config::parse_count(item->value).value_or(0));
        else
            return report_usage_error(invocation, "InvalidRemoteServeArgs");
    }
    const auto store = background::AppStore::open(state_folder());
    uint16_t port = chosen.value_or(background::remote_port(*store));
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
    (void)write_err(fmt::format("{}Running on http://{}:{}, until ctrl+c\n", what_is_missing(*store),
                                printable(place), port));
    stop.wait();
    return guard->status_of(0);
}

}  // namespace zelk::cli
