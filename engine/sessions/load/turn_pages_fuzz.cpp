/*
 * Turns the input's bytes into a log in a memory file, each line closed with a right checksum
 * where it fits. It then walks that log to its end with turns_from and back to its start with
 * turns_before, asking for one byte a page. A page has to touch the one before it and cover at
 * least a byte, which also makes both loops end.
 */
#include <sys/mman.h>
#include <unistd.h>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/sessions/load/turn_pages.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::sessions;

// A session's log, a record a line. A line that is none stands there as damage. Its pages follow each other
// without a gap, forwards and backwards.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string bytes;
    for (const std::string_view line : split({reinterpret_cast<const char*>(data), size}, '\n')) {
        const size_t start = bytes.size();
        bytes.append(line);
        // finish_line has already cut a line that is too long, so it is put back without a
        // checksum and keeps its full length in the file.
        if (!finish_line(bytes, start)) bytes.resize(start), bytes.append(line).append("\n");
    }
    StoredLog log{.folder = {}, .file = Fd(::memfd_create("log", MFD_CLOEXEC)), .end = bytes.size()};
    require(write_all_at(log.file.get(), bytes, 0).has_value());
    const ReadBlob none = [](std::string_view) -> Result<std::string> { return fail("NotFound"); };

    for (uint64_t at = 0; at < log.end;) {
        const auto page = turns_from(log, none, at, 1, Cancel::never());
        require(page && page->begin == at && page->end > at && page->end <= log.end);
        at = page->end;
    }
    for (uint64_t at = log.end; at > 0;) {
        const auto page = turns_before(log, none, at, 1, Cancel::never());
        require(page && page->end == at && page->begin < at);
        at = page->begin;
    }
    return 0;
}
