/*
 * Makes a text that tells a process from a later one with the same number, and checks such texts.
 * process_identity() joins the kernel's boot id with the start time that process_status() gets
 * from /proc/PID/stat. same_process() builds the text anew and compares it with the recorded one
 * as a plain string, so a change of the format would make kept texts match nothing.
 */
#include "base/process/identity.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "base/files/fd.h"
#include "base/text/hex.h"
#include "base/text/number.h"

namespace zelk {
namespace {

// One read: /proc makes the whole text anew for each.
Result<std::string_view> read_once(const char* path, char* buffer, size_t size) {
    Fd file(::open(path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    if (!file) return fail_errno(errno);
    ssize_t got;
    while ((got = ::read(file.get(), buffer, size)) < 0 && errno == EINTR) {}
    if (got < 0) return fail_errno(errno);
    // The view points into the caller's buffer; a text longer than that is cut.
    return std::string_view(buffer, got);
}

// Digits without a leading zero that fit 64 bits.
bool is_canonical(std::string_view digits) {
    // One number has one spelling, as identities are compared as text: `0` and `12` pass, `012`
    // doesn't.
    return read_number<uint64_t>(digits) && (digits.size() == 1 || digits[0] != '0');
}

bool is_boot_id(std::string_view text) { return is_hex(text, 32); }

std::chrono::nanoseconds to_time(uint64_t ticks) {
    static const long system_rate = sysconf(_SC_CLK_TCK);
    const long rate = system_rate >= 1 && system_rate <= 1'000'000'000 ? system_rate : 100;
    // 100 ticks at a rate of 100 give 1'000'000'000 ns. In 64 bits the product would overflow from
    // about 18 billion ticks on.
    auto nanoseconds = static_cast<unsigned __int128>(ticks) * 1'000'000'000 / rate;
    constexpr int64_t most = std::numeric_limits<int64_t>::max();
    return std::chrono::nanoseconds(nanoseconds > most ? most : static_cast<int64_t>(nanoseconds));
}

}  // namespace

Result<ProcessStatus> parse_process_status(std::string_view line) {
    // The name stands in parentheses and may hold some itself, and blanks.
    size_t name_end = line.rfind(')');
    if (name_end == std::string_view::npos) return fail("ProcessIdentityUnavailable");
    // Indexed by the field numbers of proc(5), which count from 1: the name is field 2, so the
    // rest begins at 3. Fields that a short line lacks stay empty.
    std::string_view fields[23];
    size_t count = 3, at = name_end + 1;
    while (count < 23) {
        at = line.find_first_not_of(" \n", at);
        if (at == std::string_view::npos) break;
        size_t end = std::min(line.find_first_of(" \n", at), line.size());
        fields[count++] = line.substr(at, end - at);
        at = end;
    }
    auto parent = read_number<pid_t>(fields[4]);
    auto start = read_number<uint64_t>(fields[22]);
    if (!parent || !start) return fail("ProcessIdentityUnavailable");
    uint64_t ticks = 0;
    for (int field = 14; field <= 17; ++field) {
        // A field that can't be read counts as 0, and a sum that is too large stays at the
        // maximum.
        if (__builtin_add_overflow(ticks, read_number<uint64_t>(fields[field]).value_or(0), &ticks))
            ticks = std::numeric_limits<uint64_t>::max();
    }
    std::string_view state = fields[3];
    return ProcessStatus{.start_time = *start,
                         .cpu_time = to_time(ticks),
                         .parent = *parent,
                         .dead = state == "X" || state == "x" || state == "Z",
                         .stopped = state == "T" || state == "t"};
}

Result<ProcessStatus> process_status(pid_t pid) {
    char buffer[4096];
    auto line = read_once(("/proc/" + std::to_string(pid) + "/stat").c_str(), buffer, sizeof buffer);
    // The process may end between open and read, so either of them can find it gone.
    if (!line && (line.error() == "FileNotFound" || line.error() == "ProcessNotFound"))
        return fail("ProcessNotFound");
    if (!line) return fail("ProcessIdentityUnavailable", std::string(line.error().name));
    if (line->empty()) return fail("ProcessNotFound");
    return parse_process_status(*line);
}

Result<std::string> process_identity(pid_t pid) {
    if (pid <= 0) return fail("InvalidPid");
    char buffer[128];
    auto text = read_once("/proc/sys/kernel/random/boot_id", buffer, sizeof buffer);
    if (!text) return fail("ProcessIdentityUnavailable", std::string(text.error().name));
    std::string boot(*text);
    // The kernel writes 36 characters; without the four hyphens 32 hex digits are left.
    std::erase_if(boot, [](char c) { return c == '-' || c == '\n'; });
    if (!is_boot_id(boot)) return fail("ProcessIdentityUnavailable");
    ProcessStatus status = TRY(process_status(pid));
    return "linux:" + boot + ":" + std::to_string(status.start_time);
}

bool is_process_identity(std::string_view text) {
    std::string_view parts[5];
    size_t count = 0;
    // `<=` so that an empty part after a last colon counts. A fifth part ends the loop, and a
    // count of 5 fits neither form.
    for (size_t at = 0; at <= text.size() && count < 5;) {
        size_t end = std::min(text.find(':', at), text.size());
        parts[count++] = text.substr(at, end - at);
        at = end + 1;
    }
    if (text.size() > 128 || !is_boot_id(parts[1]) || !is_canonical(parts[2])) return false;
    return (count == 3 && parts[0] == "linux") ||
           (count == 4 && parts[0] == "macos" && is_canonical(parts[3]));
}

SameProcess same_process(pid_t pid, std::string_view identity) {
    auto now = process_identity(pid);
    // A pid below 1 or an unreadable /proc proves nothing about the process, so the answer is
    // unknown, not gone. One that ended but isn't reaped still has its entry and can be a yes.
    if (!now) return now.error() == "ProcessNotFound" ? SameProcess::gone : SameProcess::unknown;
    return *now == identity ? SameProcess::yes : SameProcess::another;
}

}  // namespace zelk
