/*
 * Finds the process that owns the shared servers of a state folder, and starts it if the caller
 * allows that. The socket's name is derived from the program's version and build, so that engines
 * look for an owner of their own build. find_owner repeats connecting and greeting until a Welcome
 * comes, time runs out or it is cancelled, and in between starts an owner at most once a second.
 * peek_at_owner takes the same way without starting anything and collects what the owner reports
 * about the named servers.
 */
#include "engine/extensions/mcp/owner/find_owner.h"

#include <elf.h>
#include <link.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/crypto/hash.h"
#include "base/files/path.h"
#include "base/net/unix_socket.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/test_switches.h"
#include "base/trace/trace.h"
#include "base/version.h"
#include "engine/extensions/mcp/owner/frame_pipe.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostGreetingBytes = 4096, kShortIdDigits = 10, kMostTestBytes = 64, kMostPathBytes = 103;
constexpr int64_t kStartAgainMs = 1000, kLongestPauseMs = 100, kPeekMs = 1000;

// What the linker wrote into this program: other code has another one.
std::string build_id() {
    std::string id;
    auto read = [](dl_phdr_info* info, size_t, void* into) {
        for (int i = 0; i < info->dlpi_phnum; ++i) {
            const ElfW(Phdr)& part = info->dlpi_phdr[i];
            if (part.p_type != PT_NOTE) continue;
            // Addresses in the program header are relative to where the program was loaded, hence
            // the sum.
            const char* at = reinterpret_cast<const char*>(info->dlpi_addr + part.p_vaddr);
            const char* end = at + part.p_memsz;
            while (at + sizeof(ElfW(Nhdr)) <= end) {
                ElfW(Nhdr) note;
                // Copied out, so that reading the header doesn't depend on how the note is
                // aligned.
                std::memcpy(&note, at, sizeof note);
                // Name and content each fill up to a multiple of four: 5 bytes take 8, 4 stay 4.
                // Without this the next note would be read from the wrong place.
                const auto padded = [](size_t size) { return (size + 3) & ~size_t(3); };
                const char* name = at + sizeof note;
                const char* bytes = name + padded(note.n_namesz);
                // The size of the name counts its closing zero, so "GNU" is four bytes long here.
                if (note.n_type == NT_GNU_BUILD_ID &&
                    std::string_view(name, note.n_namesz) == std::string_view("GNU", 4))
                    static_cast<std::string*>(into)->assign(bytes, note.n_descsz);
                at = bytes + padded(note.n_descsz);
            }
        }
        return 1;  // the program itself comes first; its libraries don't matter
    };
    ::dl_iterate_phdr(read, &id);
    return id.empty() ? own_program_to_keep() : id;
}

// Behind its length in four bytes, the lowest first.
std::string part(std::string_view text) {
    // The length keeps joined parts apart: "ab" and "c" give other bytes than "a" and "bc". A text
    // of 300 bytes starts with 2C 01 00 00.
    std::string bytes;
    for (int i = 0; i < 4; ++i) bytes += static_cast<char>(text.size() >> (8 * i));
    return bytes.append(text);
}

// Answers once the one that was started listens, or has ended. False: there can be none.
bool start_owner(const std::string& state_folder, Deadline deadline, const Cancel& cancel) {
    // This path leads to the very program that is running, even if the file at its old place was
    // replaced meanwhile, so the owner is of the same build.
    auto owner = Child::start({.argv = {"/proc/self/exe", std::string(kOwnerForm), state_folder},
                               .cwd = "/",
                               .environment = {},
                               .out = Command::Stream::pipe,
                               .err = Command::Stream::null,
                               .new_session = true,
                               .at_exit = AtExit::leave,
                               .extra_fds = {}});
    if (!owner) {
        trace("mcp", "no owner can be started: {}", owner.error().name);
        return false;
    }
    const auto ready = wait_for_fd(owner->out().get(), POLLIN, deadline, cancel);
    // Stays zero if time runs out or the pipe closes without a byte. That isn't taken as a
    // refusal: only kCannotListen gives false, and otherwise the caller goes on trying to connect.
    char byte = 0;
    if (ready) (void)!::read(owner->out().get(), &byte, 1);
    trace("mcp", "an owner was started{}", byte == kListens ? "" : ", but doesn't listen");
    (void)owner->wait(deadline, cancel);  // it has left us already, and only its first process ends here
    return byte != kCannotListen;
}

// Takes the connection over and returns it only after a Welcome; after any other outcome the
// caller has none and must connect again.
Result<Connection> greet(Connection connection, Deadline deadline, const Cancel& cancel) {
    const auto pid = static_cast<uint32_t>(::getpid());
    TRY(write_frame(connection, write_message(EngineMessage(Hello{pid})), deadline, cancel));
    std::string text = TRY(read_frame(connection, kMostGreetingBytes, deadline, cancel));
    const OwnerMessage answer = TRY(read_owner_message(std::move(text)));
    if (!std::holds_alternative<Welcome>(answer)) return fail("SharingUnavailable");
    return connection;
}

}  // namespace

const OwnerNames& owner_names() {
    // Worked out once per process, so a test switch that is set after the first call has no
    // effect.
    static const OwnerNames names = [] {
        const std::string_view test = test_switch(TestSwitch::mcp_owner_build);
        // A test value above 64 bytes is ignored and the real build counts.
        const std::string form = test.empty() || test.size() > kMostTestBytes
                                     ? part("2") + part(ZELK_VERSION) + part(build_id())
                                     : part("2") + part(test);
        // Ten hex digits keep the path short. The socket's name has 25 bytes, so with "/run/" a
        // state folder of up to 73 bytes stays within the limit of 103.
        const std::string id = hex(sha256(form)).substr(0, kShortIdDigits);
        return OwnerNames{"mcp-owner-" + id + ".sock", "mcp-owner-" + id + ".lock"};
    }();
    return names;
}

Result<Connection> find_owner(const std::string& state_folder, bool may_start, Deadline deadline,
                              const Cancel& cancel) {
    const std::string path = join_path(join_path(state_folder, "run"), owner_names().socket);
    if (path.size() > kMostPathBytes) {
        trace("mcp-owner", "sharing unavailable reason=socket path over its limit bytes={} limit={}",
              path.size(), kMostPathBytes);
        return fail("SharingUnavailable");
    }
    int64_t started_at = 0, pause = 5;
    for (;;) {
        auto connection = connect_unix(path, deadline, cancel);
        // A failed greeting is handled like a failed connection: something may listen there and
        // still be of no use.
        if (connection) connection = greet(*std::move(connection), deadline, cancel);
        if (connection) return connection;
        // Looked at before may_start, so that a cancelled call isn't reported as sharing being
        // unavailable.
        if (connection.error() == "Cancelled") return connection;
        if (!may_start) return fail("SharingUnavailable");
        // The first failure starts an owner at once; later ones do so only when 1000 ms have
        // passed since the last start, and just wait until then.
        if (const int64_t now = monotonic_ms(); !started_at || now - started_at >= kStartAgainMs) {
            started_at = now;
            if (!start_owner(state_folder, deadline, cancel)) return fail("SharingUnavailable");
            pause = 5;
            // Connects again without a pause, because start_owner has already waited for the new
            // process to report.
            continue;
        }
        // Another one is on its way up, or down: no event tells.
        if (cancel.wait(deadline.or_earlier(Deadline::in_ms(pause)))) return fail("Cancelled");
        if (deadline.passed()) return fail("SharingUnavailable");
        // The pauses run 5, 10, 20, 40, 80 and then 100 ms.
        pause = std::min(pause * 2, kLongestPauseMs);
    }
}

std::vector<Peeked> peek_at_owner(const std::string& state_folder, std::vector<std::string> servers) {
    std::vector<Peeked> all;
    // One second for everything together: connecting, asking and all the answers.
    const Deadline deadline = Deadline::in_ms(kPeekMs);
    // Read before the list is moved into the message, after which its size can't be relied on.
    const size_t count = servers.size();
    auto owner = find_owner(state_folder, false, deadline, Cancel::never());
    if (!owner || !write_frame(*owner, write_message(EngineMessage(Peek{std::move(servers)})), deadline,
                               Cancel::never()))
        return all;
    while (all.size() < count) {
        auto text = read_frame(*owner, kMostGreetingBytes, deadline, Cancel::never());
        auto message = text ? read_owner_message(*std::move(text)) : std::unexpected(text.error());
        // On an error or at the deadline the answers so far are returned, so a caller must expect
        // fewer than it asked for.
        if (!message) break;
        // Messages of other kinds are skipped and don't count towards the number expected.
        if (auto* peeked = std::get_if<Peeked>(&*message)) all.push_back(std::move(*peeked));
    }
    return all;
}

}  // namespace zelk::extensions::mcp
