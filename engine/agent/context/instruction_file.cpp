/*
 * Reads one rule file as trimmed UTF-8 text or says why it is left out, and computes a number that
 * shows later whether the file changed. read_instruction_file looks at the path without following
 * a link and opens it in a way that suits what it found; read_open then checks the opened file and
 * cuts its text to the limit. A missing or blank file gives neither text nor reason.
 */
#include "engine/agent/context/instruction_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

InstructionRead left_out(Omission why) { return {.left_out = why}; }

// At whole lines where there are any.
std::string_view cut_to(std::string_view text, uint64_t most) {
    // With a limit of 5, "ab\ncdef" is first cut to "ab\ncd" and then to "ab\n". A first line
    // longer than the limit has no line end to go back to and is cut in its middle.
    std::string_view start = utf8_prefix(text, most);
    if (start.size() == text.size()) return text;
    size_t line_end = start.rfind('\n');
    return line_end == start.npos ? start : start.substr(0, line_end + 1);
}

InstructionRead read_open(Fd file, const std::string& path, config::ContextLimit limit) {
    struct stat status;
    // Asks the descriptor, since the path may name something else by now than it did at lstat.
    if (::fstat(file.get(), &status) != 0) return left_out(Omission::unreadable);
    if (!S_ISREG(status.st_mode)) return left_out(Omission::not_regular);
    uint64_t size = static_cast<uint64_t>(status.st_size);
    if (size > kMostInstructionBytes) return left_out(Omission::oversized);
    auto text = read_all(file.get(), size);
    // A length other than the one fstat gave means that the file changed meanwhile; half a text is
    // not passed on.
    if (!text || text->size() != size || !is_utf8(*text)) return left_out(Omission::unreadable);
    if (trim(*text).empty()) return {};
    return {.file = InstructionFile{path, std::string(trim(cut_to(*text, limit.most(kMostInstructionBytes)))),
                                    size}};
}

}  // namespace

InstructionRead read_instruction_file(const std::string& path, config::ContextLimit limit,
                                      std::string_view also_in) {
    struct stat status;
    if (::lstat(path.c_str(), &status) != 0)
        return errno == ENOENT || errno == ENOTDIR ? InstructionRead{} : left_out(Omission::unreadable);
    constexpr int kFlags = O_RDONLY | O_NONBLOCK | O_NOCTTY;  // a pipe must not hold us up
    if (S_ISLNK(status.st_mode)) {
        auto target = resolve_path("/", path);
        auto folder = resolve_path("/", parent_path(path));
        if (!target || !folder) return left_out(Omission::symlink);
        // Target and folder are both resolved before they are compared.
        if (!is_inside(*target, *folder) && !is_inside(*target, also_in)) return left_out(Omission::symlink);
        auto file = open_resolved(*target, kFlags);
        return file ? read_open(std::move(*file), path, limit) : left_out(Omission::symlink);
    }
    if (!S_ISREG(status.st_mode)) return left_out(Omission::not_regular);
    Fd file(::open(path.c_str(), kFlags | O_NOFOLLOW | O_CLOEXEC));
    if (file) return read_open(std::move(file), path, limit);
    if (errno == ENOENT || errno == ENOTDIR) return {};
    // With O_NOFOLLOW, ELOOP means that a link took the file's place after lstat.
    return left_out(errno == ELOOP ? Omission::not_regular : Omission::unreadable);
}

uint64_t instruction_stamp(const std::string& path) {
    const auto stamp = stamp_of(path);
    if (!stamp) return 0;
    const uint64_t facts[] = {stamp->inode, stamp->size, static_cast<uint64_t>(stamp->modified_ns),
                              static_cast<uint64_t>(stamp->changed_ns)};
    char bytes[sizeof facts];
    std::memcpy(bytes, facts, sizeof facts);
    // The mask keeps bits 1 to 52, and setting bit 0 keeps an existing file from getting 0: a hash
    // of 8 becomes 9.
    return (stable_hash({bytes, sizeof bytes}) & 0x1f'ffff'ffff'fffe) | 1;
}

}  // namespace zelk::agent
