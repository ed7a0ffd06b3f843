#include "tests/free_port.h"

#include <random>

#include "base/net/http_server.h"

namespace zelk::test {

uint16_t free_port() {
    std::random_device random;
    std::uniform_int_distribution<uint16_t> any(10'000, 30'000);
    for (;;) {
        const uint16_t port = any(random);
        if (http::Listener::open(port)) return port;
    }
}

}  // namespace zelk::test
