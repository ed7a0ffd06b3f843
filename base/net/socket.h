#pragma once
#include <sys/socket.h>
#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/sync/cancel.h"

namespace zelk {

struct SocketAddress {
    sockaddr_storage storage{};
    socklen_t size = 0;
    const sockaddr& get() const { return reinterpret_cast<const sockaddr&>(storage); }
};

// Numeric addresses and localhost are answered at once. Other names are asked for on a thread that can be
// left behind, since a lookup can't be interrupted. UnknownHostName, NameServerFailure.
Result<std::vector<SocketAddress>> resolve_host(const std::string& host, uint16_t port, Deadline deadline,
                                                const Cancel& cancel);

using AddressFilter = std::function<bool(const sockaddr&)>;

// A connected, non-blocking socket that notices a dead peer. Where a host has several addresses,
// the next one is tried beside the last as soon as that fails or is slow. AddressRefused when the
// filter lets none through.
Result<Fd> connect_tcp(const std::string& host, uint16_t port, const AddressFilter& filter, Deadline deadline,
                       const Cancel& cancel);

// The same for addresses that are known already; there must be one.
Result<Fd> connect_tcp(const std::vector<SocketAddress>& addresses, Deadline deadline, const Cancel& cancel);

// Where the other end of a connected socket is.
SocketAddress peer_address(int socket);

// Whether that user listens at an IPv4 address of this machine: another one may have taken the port of a
// server that has ended. True where the system doesn't say who does.
bool listens_there(uid_t user, const sockaddr& address);

// True when this machine no longer has the address that the socket speaks from: the network was changed, and
// no answer can come any more.
bool local_address_gone(int socket);

}  // namespace zelk
