#pragma once
#include <sys/types.h>

#include <string>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/net/connection.h"
#include "base/sync/cancel.h"

namespace zelk {

constexpr size_t kMaxSocketPath = 107;

// Listens at a path that only this user can reach. What stood there before must be gone: AddressInUse.
// NameTooLong beyond kMaxSocketPath bytes.
Result<Fd> listen_unix(const std::string& path);

// FileNotFound, ConnectionRefused when nobody listens there any more.
Result<Connection> connect_unix(const std::string& path, Deadline deadline, const Cancel& cancel);
Result<Connection> accept_unix(const Fd& listener, Deadline deadline, const Cancel& cancel);

// The user that the process at the other end ran as when it connected.
Result<uid_t> peer_uid(const Connection& connection);

}  // namespace zelk
