#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace zelk {

// What the system said lately when a connection failed, for reports about faults. Any thread.
struct SocketError {
    enum class Call { lookup, connect, read, write, receive, send } call{};
    int code{};  // errno; from 160 on what a name server said
    int64_t at_ms{};
};
void note_socket_error(SocketError::Call call, int code);
void note_lookup_error(int code);  // of getaddrinfo()

struct SocketErrors {
    std::vector<SocketError> newest;  // 16, the oldest first
    uint64_t all{};
};
SocketErrors socket_errors();
std::string socket_error_name(int code);  // "CONNRESET"; empty: it has none

}  // namespace zelk
