#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/net/tls.h"
#include "base/sync/cancel.h"

namespace zelk {

// A connected socket, plain or under TLS, with reads and writes that end when the deadline or the cancel
// comes. They also end, with LocalAddressGone, when this machine lost the address that it speaks from.
class Connection {
public:
    explicit Connection(Fd socket);

    // TlsInitializationFailed, with the reason, unless the peer proves to be `host`.
    Result<void> start_tls(TlsContext& context, const std::string& host, Deadline deadline,
                           const Cancel& cancel);

    // At least one byte; 0 is the orderly end. ConnectionResetByPeer, EndOfStream when TLS was cut off.
    Result<size_t> read(char* into, size_t room, Deadline deadline, const Cancel& cancel);

    // Both texts, whole. No single wait is longer than `stall` (0: any).
    Result<void> write(std::string_view first, std::string_view second, std::chrono::milliseconds stall,
                       Deadline deadline, const Cancel& cancel);

    // Still usable, and nothing has come since the last read: fit for another exchange.
    bool quiet();
    int fd() const { return socket_.get(); }

private:
    Result<void> wait(short events, Deadline deadline, const Cancel& cancel);

    Fd socket_;
    TlsSession tls_;
    bool far_ = false;  // the peer is on another machine
};

}  // namespace zelk
