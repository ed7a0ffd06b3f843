/*
 * Reads a log in pages of whole turns, backwards from a place or forwards from one.
 * rebuild_conversation() fills the entries either way; going back, page_start() first looks for
 * the beginning, going forward, the receiver stops the reading when the page is full. After an
 * unreadable place next_turn() finds where to go on, and the page is marked as damaged.
 */
#include "engine/sessions/load/turn_pages.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kFull = "PageFull";

// Where the next turn begins that doesn't go on with the one before; nothing before `end`.
std::optional<uint64_t> next_turn(int log, uint64_t from, uint64_t end) {
    LogReader lines(log, from, end);
    std::optional<uint64_t> start;
    for (;;) {
        auto line = lines.next();
        if (!line) {
            auto more = lines.skip_damage();
            if (!more || !*more) return start;
            continue;
        }
        if (!*line) return start;
        if (start && !(*line)->members.substr(0, 80).contains(R"("turn_continued")")) return start;
        // A start counts only once the line behind it has been seen: turn_started at 100 is
        // returned when the next line isn't a turn_continued, and is forgotten here when it is.
        start = (*line)->kind == "turn_started" ? std::optional((*line)->offset) : std::nullopt;
    }
}

// Where a page of that size begins. Behind damage that can't be read backwards it is looked for from before
// it.
uint64_t page_start(int log, uint64_t end, uint64_t bytes) {
    BackwardLogReader lines(log, end);
    uint64_t start = end;
    for (bool continued = false;;) {
        auto line = lines.previous();
        if (!line) break;
        if (!*line) return 0;
        if ((*line)->kind == "item" && (*line)->members.substr(0, 80).contains(R"("turn_continued")"))
            continued = true;
        // Read backwards, turn_continued comes before its turn_started. The kind is tested first,
        // so the flag is used up only by that line, which then can't begin the page.
        if ((*line)->kind != "turn_started" || std::exchange(continued, false)) continue;
        start = (*line)->offset;
        if (end - start >= bytes) return start;
    }
    if (start < end) return start;
    // Looks 64 KiB back at least, then twice as far each time, until a start turns up or the log's
    // beginning is reached.
    for (uint64_t back = std::max<uint64_t>(bytes, 1 << 16); back < end; back *= 2)
        if (auto found = next_turn(log, end - back, end)) return *found;
    return 0;
}

}  // namespace

Result<TurnPage> turns_before(const StoredLog& log, const ReadBlob& read_blob, uint64_t end, uint64_t bytes,
                              const Cancel& cancel) {
    TurnPage page{.begin = page_start(log.file.get(), end, bytes), .end = end};
    for (uint64_t at = page.begin; at < end;) {
        LogReader lines(log.file.get(), at, end);
        auto read = rebuild_conversation(lines, read_blob, [&](StoredEntry entry) -> Result<void> {
            if (cancel.requested()) return fail("Cancelled");
            page.entries.push_back(std::move(entry));
            return {};
        });
        if (read) break;
        if (read.error() == "Cancelled" || read.error() == "OutOfMemory")
            return std::unexpected(read.error());
        page.damaged = true;
        // at + 1 makes sure that the loop moves on even if the reader stood still.
        at = next_turn(log.file.get(), std::max(lines.at(), at + 1), end).value_or(end);
    }
    return page;
}

Result<TurnPage> turns_from(const StoredLog& log, const ReadBlob& read_blob, uint64_t begin, uint64_t bytes,
                            const Cancel& cancel, bool running) {
    TurnPage page{.begin = begin, .end = log.end};
    for (uint64_t at = begin; at < log.end;) {
        LogReader lines(log.file.get(), at, log.end);
        auto take = [&](StoredEntry entry) -> Result<void> {
            if (cancel.requested()) return fail("Cancelled");
            // A turn that was broken off may be gone on with in the next one, so it can't end the
            // page.
            const bool whole = std::holds_alternative<Turn>(entry.entry) && !entry.broken_off;
            page.entries.push_back(std::move(entry));
            if (whole && lines.at() - begin >= bytes) return fail(kFull);
            return {};
        };
        auto read = rebuild_conversation(lines, read_blob, take, running);
        if (read) break;
        if (read.error() == "Cancelled" || read.error() == "OutOfMemory")
            return std::unexpected(read.error());
        page.damaged |= read.error() != kFull;
        const uint64_t next =
            next_turn(log.file.get(), std::max(lines.at(), at + 1), log.end).value_or(log.end);
        if (read.error() == kFull) {
            page.end = next;
            break;
        }
        at = next;
    }
    return page;
}

ReadBlob blobs_beside(const StoredLog& log) {
    // Holds a reference, so the log has to outlive the function returned.
    return [&log](std::string_view digest) -> Result<std::string> {
        return read_blob(TRY(log.folder.folder("blobs")), digest);
    };
}

}  // namespace zelk::sessions
