/*
 * Counts the matching lines of a file or a whole folder first, and lists a chosen range of them in
 * a second pass. While counting, each share of a folder has its own memory and totals, which are
 * joined under a mutex; then the files are sorted by path. Listing goes through the files in that
 * order, passes over those that end before the range, and reads the others again, so it needs the
 * totals of the same search.
 */
#include "engine/tools/search/line_search.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/text/utf8.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/candidates.h"

namespace zelk::tools {
namespace {

constexpr size_t kLargestFile = 2 << 20;
constexpr size_t kKeptOfLine = 4096;

// Reads one file after the other into the same memory.
class FileText {
public:
    enum class Kind { text, large, binary, unreadable };

    Kind read(const Result<Fd>& file, bool zeros_are_text) {
        // Emptied first, so that after a failed read text() doesn't still show the file before.
        text_ = {};
        if (!file) return Kind::unreadable;
        ssize_t got;  // of a regular file a read gives all that there is
        // One byte more than the limit is asked for: a file of exactly 2 MiB is still searched,
        // while a longer one gives 2097153 bytes and counts as large.
        do got = ::read(file->get(), buffer_.get(), kLargestFile + 1);
        while (got < 0 && errno == EINTR);
        if (got < 0) return Kind::unreadable;
        const auto size = static_cast<size_t>(got);
        if (size > kLargestFile) return Kind::large;
        const std::string_view all(buffer_.get(), size);
        if ((!zeros_are_text && all.contains('\0')) || !is_utf8(all)) return Kind::binary;
        text_ = without_byte_order_mark(without_returns(size));
        return Kind::text;
    }
    std::string_view text() const { return text_; }

private:
    // Works in place, as `to` never passes `from`. A return goes where a line feed or the end of
    // the text follows and stays elsewhere: "a\r\nb\rc\r" becomes "a\nb\rc".
    std::string_view without_returns(size_t size) {
        char *begin = buffer_.get(), *end = begin + size;
        char* to = static_cast<char*>(std::memchr(begin, '\r', size));
        if (!to) return {begin, size};
        for (char* from = to; from != end; ++from)
            if (*from != '\r' || (from + 1 != end && from[1] != '\n')) *to++ = *from;
        return {begin, to};
    }

    std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kLargestFile + 1);
    std::string_view text_;
};

void look_into(const LineSearch& search, FileText& memory, const std::string& path, const Result<Fd>& file,
               LineTotals& totals) {
    switch (memory.read(file, search.zeros_are_text)) {
        case FileText::Kind::large: ++totals.large; return;
        case FileText::Kind::binary: ++totals.binary; return;
        case FileText::Kind::unreadable: ++totals.unreadable; return;
        case FileText::Kind::text: break;
    }
    ++totals.searched;
    LineTotals::File found{.path = path};
    const std::string& name = path.empty() ? search.scope.root : path;
    search.find(name, memory.text(), [&](std::string_view, size_t kind) { ++found.lines[kind]; });
    if (found.lines == LineCounts()) return;
    for (size_t kind = 0; kind < found.lines.size(); ++kind) totals.lines[kind] += found.lines[kind];
    totals.files.push_back(std::move(found));
}

}  // namespace

Result<LineTotals> count_lines(const LineSearch& search, const Cancel& cancel) {
    LineTotals all;
    // A root that is itself a file has the empty path, and its totals keep their default
    // candidates.
    if (!is_folder(search.scope.root)) {
        FileText memory;
        look_into(search, memory, "", open_root_file(search.scope), all);
        return all;
    }
    FolderFiles files(search.scope, cancel);
    TRY(files.list());
    std::mutex mutex;
    files.read([&](FolderFiles::Share& share) {
        FileText memory;
        LineTotals some;
        while (share.next()) look_into(search, memory, share.path(), share.open(), some);
        // Taken once for a share, after its last file, so that threads don't wait for each other
        // while they search.
        std::lock_guard lock(mutex);
        std::ranges::move(some.files, std::back_inserter(all.files));
        for (size_t kind = 0; kind < some.lines.size(); ++kind) all.lines[kind] += some.lines[kind];
        all.searched += some.searched;
        all.large += some.large;
        all.binary += some.binary;
        all.unreadable += some.unreadable;
    });
    // Shares may finish in any order; without the sort the same offset could mean other lines in
    // the next run.
    std::ranges::sort(all.files, {}, &LineTotals::File::path);
    all.stopped = cancel.requested();
    all.held_back = files.held_back();
    all.candidates = files.take_candidates();
    return all;
}

std::string shown_file(const SearchScope& scope, const LineTotals::File& file) {
    return shown_path(scope.workspace_root,
                      file.path.empty() ? scope.root : join_path(scope.root, file.path));
}

std::vector<ListedLine> list_lines(const LineSearch& search, const LineTotals& totals, size_t kind,
                                   uint64_t first, uint64_t most) {
    const SearchScope& scope = search.scope;
    const Fd root(::open(scope.root.c_str(), O_PATH | O_CLOEXEC));
    FileText memory;
    std::vector<ListedLine> listed;
    uint64_t before = 0;  // lines of the files that were passed over
    for (const LineTotals::File& file : totals.files) {
        const uint64_t here = file.lines[kind];
        if (listed.size() == most) break;
        // With files of 5, 3 and 10 lines, `first` 6 and `most` 4, the first file is passed over
        // (0 + 5 <= 6). The second starts at 5, skips one line and lists two; the third lists two
        // more.
        if (before + here <= first) {
            before += here;
            continue;
        }
        auto opened = file.path.empty() ? open_root_file(scope) : open_in_scope(scope, root.get(), file.path);
        const std::string shown = shown_file(scope, file);
        uint64_t at = before, number = 1;
        // Moved on before the read can fail, so that later files keep the places that the counting
        // gave them.
        before += here;
        if (memory.read(opened, search.zeros_are_text) != FileText::Kind::text) continue;  // it has changed
        const char* counted = memory.text().data();
        search.find(file.path.empty() ? scope.root : file.path, memory.text(),
                    [&](std::string_view line, size_t its_kind) {
                        if (its_kind != kind || at++ < first || listed.size() == most) return;
                        // Counts just the line feeds since the line listed last, so the text is
                        // gone through once. That needs `line` to point into memory.text() and the
                        // hits to come in order.
                        number += static_cast<uint64_t>(std::count(counted, line.data(), '\n'));
                        counted = line.data();
                        listed.emplace_back(shown, number, std::string(line.substr(0, kKeptOfLine)));
                    });
    }
    return listed;
}

std::string search_notes(const LineTotals& totals) {
    return (totals.stopped ? "... stopped early: the turn was cancelled\n" : "") +
           candidate_notes(totals.candidates, totals.held_back);
}

}  // namespace zelk::tools
