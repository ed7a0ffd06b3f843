#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/files/fd.h"

namespace zelk::tui {

// What a session that other programs drive must know: the key that signs their commands, and what it has
// handled already. A session that starts again as a newer version hands all of it on: no command is lost, or
// counts twice.
struct ControlKey {
    Secret key;  // 32 bytes
    uint64_t last_wait{}, next_request = 1;
    std::vector<uint64_t> seen;  // commands
    static constexpr size_t kMostSeen = 2000;
};

// What stands behind --control-key-fd: 64 hexadecimal digits; after a restart more follows. The sender closes
// its end. Errors: ControlKeyUnreadable, ControlKeyNotSocket, ControlKeyInvalid, ControlProtectFailed.
Result<ControlKey> read_control_key(int fd);
Result<ControlKey> parse_control_key(std::string_view text);

// An end of a socket from which the next process reads the same. HandoffChannelFailed, HandoffTooLarge.
Result<Fd> hand_on(const ControlKey& key);

}  // namespace zelk::tui
