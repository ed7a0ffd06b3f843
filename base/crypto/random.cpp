/*
 * Draws random bytes from the kernel and spells them as hex or as short ids.
 */
#include "base/crypto/random.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdlib>

#include "base/crypto/hash.h"
#include "base/text/base64.h"

namespace zelk {

void random_bytes(void* bytes, size_t size) {
    char* at = static_cast<char*>(bytes);
    while (size > 0) {
        // May give fewer bytes than asked for, or be interrupted by a signal, so the loop goes on
        // until the rest is filled.
        ssize_t got = ::getrandom(at, size, 0);
        if (got < 0 && errno != EINTR) std::abort();  // no key is better than one that can be guessed
        if (got < 0) continue;
        at += got;
        size -= static_cast<size_t>(got);
    }
}

std::string random_bytes(size_t size) {
    std::string bytes(size, '\0');
    random_bytes(bytes.data(), size);
    return bytes;
}

std::string random_hex(size_t bytes) { return hex(random_bytes(bytes)); }

std::string random_id() {
    for (;;) {
        // Nine bytes are 72 bits, exactly 12 digits of six bits. About one id in 64 is drawn
        // again.
        std::string id = base64url(random_bytes(9));
        if (id.front() != '-') return id;
    }
}

}  // namespace zelk
