/*
 * Reads a control key from text or from a socket, and passes it on to a following process together
 * with the counters and the ids already seen. The text is a line of hex digits, optionally
 * followed by a header line and the seen prints as raw 8-byte numbers. hand_on() writes what
 * parse_control_key() reads, so the two must change together. The message has no length in front:
 * it ends when the writer's end of the socket is closed. Buffers that held the key are wiped after
 * use.
 */
#include "engine/tui/control/control_key.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/crypto/hash.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/take_start.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kHeader = "zelk-control-handoff-v1";
// Has to cover the key line, the header line and 8 bytes for each print, so it must grow if
// kMostSeen does. The reader refuses anything longer.
constexpr size_t kMostBytes = 16162;  // with everything that was ever seen
constexpr size_t kLongestHeader = 96;
constexpr int kSocketBytes = 65536;
constexpr int64_t kPatienceMs = 2000;

std::unexpected<Error> invalid() { return fail("ControlKeyInvalid"); }

// "name=12"
std::optional<uint64_t> number_behind(std::string_view word, std::string_view name) {
    if (!take_start(word, name)) return std::nullopt;
    return read_number<uint64_t>(word);
}

}  // namespace

// The key line alone is enough; the counters then keep their defaults. What follows it must be
// complete and exact, or the whole text is refused.
Result<ControlKey> parse_control_key(std::string_view text) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string digits = lower_ascii(without_return(text.substr(0, end)));
    auto bytes = digest_from_hex(digits);
    // Before the test, so that the digits are wiped on failure too.
    wipe(digits);
    if (!bytes) return invalid();
    ControlKey key;
    key.key = Secret(bytes_of(*bytes));
    wipe(bytes->data(), bytes->size());
    // Without a line break end is the size of the text, and end + 1 would reach past it: for 64
    // digits alone, 64 are removed and not 65.
    text.remove_prefix(std::min(end + 1, text.size()));
    if (text.empty()) return key;

    // The search stops after the longest header and its line break, since the raw prints behind
    // may hold any byte.
    const size_t header_end = text.substr(0, kLongestHeader + 1).find('\n');
    if (header_end == std::string_view::npos) return invalid();
    std::string_view header = text.substr(0, header_end);
    if (take_word(header) != kHeader) return invalid();
    const auto wait = number_behind(take_word(header), "wait_seq=");
    const auto request = number_behind(take_word(header), "next_request_id=");
    const auto seen = number_behind(take_word(header), "seen=");
    text.remove_prefix(header_end + 1);
    // The limit on seen is tested before the multiplication, which therefore can't overflow. With
    // seen=3 exactly 24 bytes must follow.
    if (!wait || !request || !seen || *seen > ControlKey::kMostSeen || !header.empty() ||
        text.size() != *seen * sizeof(uint64_t))
        return invalid();
    key.last_wait = *wait;
    key.next_request = std::max<uint64_t>(*request, 1);
    key.seen.resize(*seen);
    // Copied in the machine's own byte order, just as hand_on() wrote them; memcpy also because
    // the text needn't be aligned for uint64_t.
    if (*seen > 0) std::memcpy(key.seen.data(), text.data(), text.size());
    return key;
}

// Takes over fd, which is closed on every return.
Result<ControlKey> read_control_key(int fd) {
    const Fd source(fd);
    struct stat status{};
    if (::fstat(fd, &status) != 0) return fail("ControlKeyUnreadable");
    if (!S_ISSOCK(status.st_mode)) return fail("ControlKeyNotSocket");
    // Who can read our memory could sign commands.
    if (::prctl(PR_SET_DUMPABLE, 0) != 0) return fail("ControlProtectFailed");
    std::string text;
    text.reserve(kMostBytes + 1);  // it never moves, so that nothing of it stays behind
    // Stays the result when time runs out or the socket fails. The deadline covers the whole
    // message, so a slow sender can't extend it byte by byte.
    Result<ControlKey> key = fail("ControlKeyUnreadable");
    for (const Deadline deadline = Deadline::in_ms(kPatienceMs); !deadline.passed();) {
        pollfd look{fd, POLLIN, 0};
        const int ready = ::poll(&look, 1, deadline.poll_ms());
        if (ready < 0 && errno != EINTR) break;
        if (ready <= 0) continue;
        // The buffer has room for one byte more than allowed; if that gets filled, the message is
        // too long.
        if (text.size() > kMostBytes) {
            key = invalid();
            break;
        }
        const size_t before = text.size();
        text.resize(kMostBytes + 1);
        const ssize_t count = ::read(fd, text.data() + before, text.size() - before);
        text.resize(before + static_cast<size_t>(std::max<ssize_t>(count, 0)));
        if (count < 0 && (errno == EINTR || errno == EAGAIN)) continue;
        // Parsed only at the end of the stream, as a part could pass for a whole: the key line
        // alone is valid.
        if (count == 0) key = parse_control_key(text);
        if (count <= 0) break;
    }
    wipe(text);
    return key;
}

// The text is sent into the socket's buffer in full before anybody reads, and the end to read from
// is returned.
Result<Fd> hand_on(const ControlKey& key) {
    std::string text;
    text.reserve(kMostBytes);
    std::string digits = hex(key.key.reveal());
    text += digits;
    wipe(digits);
    text += "\n" + std::string(kHeader) + " wait_seq=" + std::to_string(key.last_wait) +
            " next_request_id=" + std::to_string(key.next_request) +
            " seen=" + std::to_string(key.seen.size()) + "\n";
    text.append(reinterpret_cast<const char*>(key.seen.data()), key.seen.size() * sizeof(uint64_t));
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        wipe(text);
        return fail("HandoffChannelFailed");
    }
    Fd read_end(ends[0]), write_end(ends[1]);
    (void)::setsockopt(read_end.get(), SOL_SOCKET, SO_RCVBUF, &kSocketBytes, sizeof kSocketBytes);
    (void)::setsockopt(write_end.get(), SOL_SOCKET, SO_SNDBUF, &kSocketBytes, sizeof kSocketBytes);
    // The reading end is still held here, so a blocking send could wait forever. A short count or
    // an error means that it didn't fit or failed, and nothing is handed on.
    const ssize_t sent = ::send(write_end.get(), text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    const bool whole = sent == static_cast<ssize_t>(text.size());
    wipe(text);
    if (!whole) return fail("HandoffTooLarge");
    // write_end closes on return, which gives the reader its end of stream after the buffered
    // bytes. The returned end is close-on-exec, so that flag must be cleared for it to survive an
    // exec.
    return read_end;
}

}  // namespace zelk::tui
