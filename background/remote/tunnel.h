#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

// A way from the internet to a port of this computer, by a program that the person has installed.
namespace zelk::background {

std::vector<std::string> available_tunnel_tools();  // of cloudflared, tailscale and ngrok

// The public address that such a program tells in a line of its output; empty: none.
std::string find_tunnel_url(std::string_view line);

// One at most. It ends with this process. Any thread may call.
class Tunnel {
public:
    Tunnel();
    ~Tunnel();
    // The public address, within eight seconds, in place of a tunnel that runs. Errors carry a sentence for
    // people; a program that is silent so long goes on, and url() may know more later.
    Result<std::string> start(std::string_view tool, uint16_t port, const Cancel& cancel = Cancel::never());
    bool stop();              // false: there was none
    std::string url() const;  // empty: none runs, or it hasn't said yet
    bool runs() const;

private:
    struct State;
    const std::shared_ptr<State> state_;
};

}  // namespace zelk::background
