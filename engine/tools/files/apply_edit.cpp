/*
 * Replaces old_string in a text, or explains to the model why that can't be done. apply_edit()
 * looks for the exact text first, then for converted forms of it, and builds the result in one
 * pass over the offsets found. Without a match, not_found() guesses the place that was meant and
 * quotes it; with several and no replace_all, too_many() lists and quotes them. The quoting
 * helpers work on views into the text, so the text must outlive them, and they are bounded in
 * lines and bytes.
 */
#include "engine/tools/files/apply_edit.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "base/text/cut.h"
#include "engine/conversation/reserved_tags.h"

namespace zelk::tools {
namespace {

constexpr size_t kMaxListedLines = 5;
constexpr size_t kMaxExcerpts = 3;
constexpr size_t kMaxExcerptBytes = 2048;
constexpr size_t kMaxOldLines = 256;
constexpr size_t kMaxFileLines = 100'000;
// Shorter lines, such as a lone brace, stand in many places and would say little about where the
// old text belongs.
constexpr size_t kShortestExactLine = 4;
constexpr size_t kShortestKey = 8;
constexpr size_t kMaxQuotedLines = 40;
constexpr size_t kMaxQuotedBytes = 4096;

// Matches are taken from the left and don't overlap: "aa" in "aaaa" gives 0 and 2. The offsets
// ascend, which too_many() and apply_edit() rely on.
std::vector<size_t> find_all(std::string_view text, std::string_view what) {
    std::vector<size_t> found;
    // An empty text would be found at the same offset again and again, without end.
    if (what.empty()) return found;
    for (size_t at = text.find(what); at != text.npos; at = text.find(what, at + what.size()))
        found.push_back(at);
    return found;
}

size_t line_feeds(std::string_view text) {
    return static_cast<size_t>(std::count(text.begin(), text.end(), '\n'));
}

// The offsets in found must ascend, as line feeds are counted on from one to the next. ends_line
// says that the old text ends with a line feed.
EditMiss too_many(std::string_view text, size_t old_size, bool ends_line, const std::vector<size_t>& found) {
    std::string numbers;
    size_t listed = 0, last = 0, line = 1, counted = 0;
    for (size_t at : found) {
        line += line_feeds(text.substr(counted, at - counted));
        counted = at;
        // Several matches on one line name that line once, though the message still counts them
        // all.
        if (line == last) continue;
        // Reached with a sixth different line: "1, 2, 3, 4, 5, ...".
        if (listed == kMaxListedLines) {
            numbers += ", ...";
            break;
        }
        numbers += fmt::format("{}{}", listed++ ? ", " : "", line);
        last = line;
    }
    EditMiss miss{
        .message = fmt::format("edit_file failed: old_string is not unique (found {} occurrences), provide "
                               "more context",
                               found.size()),
        .quoting = fmt::format("edit_file failed: old_string is not unique (found {} occurrences, on line{} "
                               "{}), provide more context",
                               found.size(), listed == 1 ? "" : "s", numbers)};

    // Each with the two lines above it: that is where the difference is found that makes it unique.
    size_t shown = 0, bytes = 0, end = 0;
    for (size_t at : found) {
        if (shown == kMaxExcerpts) break;
        // This match already stands in the excerpt before: in "a a" the first excerpt ends at 3,
        // and the second "a" is at 2.
        if (shown && at < end) continue;
        size_t begin = at;
        for (int above = 0; above <= 2 && begin > 0; ++above) {
            size_t feed = text.rfind('\n', begin - 1);
            if (above == 2 || feed == text.npos) {
                begin = feed == text.npos ? 0 : feed + 1;
                break;
            }
            begin = feed;
        }
        // Lines already quoted are not repeated. The match itself stays in, even when it begins
        // with the very line feed at which the last excerpt ended.
        if (shown) begin = std::min(std::max(begin, end + 1), at);
        end = at + old_size;
        // Runs to the end of the last line touched. An old text that ends with a line feed has
        // that end already, and searching on from there would take in the line after it.
        end = ends_line ? end - 1 : std::min(text.find('\n', end), text.size());
        std::string_view excerpt = without_return(text.substr(begin, end - begin));
        bytes += excerpt.size();
        // The first excerpt that goes over the sum ends the quoting, even if a later one were
        // short enough.
        if (bytes > kMaxExcerptBytes) break;
        size_t first = 1 + line_feeds(text.substr(0, begin)), more = line_feeds(excerpt);
        miss.quoting += more ? fmt::format("\nLines {}-{} read:\n{}", first, first + more, excerpt)
                             : fmt::format("\nLine {} reads:\n{}", first, excerpt);
        ++shown;
    }
    return miss;
}

// The last line feed ends a line and does not open another, empty one. The lines are views into
// text, which not_found() needs to quote a stretch of them.
std::vector<std::string_view> lines_of(std::string_view text) {
    if (text.ends_with('\n')) text.remove_suffix(1);
    return split(text, '\n');
}

std::string_view trimmed(std::string_view line) { return trim(line, " \t\r"); }

// The file's line at which the old lines seem to start: where most of them stand, else by
// the one that says most.
std::optional<size_t> closest_start(const std::vector<std::string_view>& lines,
                                    const std::vector<std::string_view>& old_lines) {
    // One counter for each possible start, i - j, shifted up by old_lines.size() so that the index
    // can't be negative. It runs from 1 to lines.size() + old_lines.size() - 1.
    std::vector<uint32_t> votes(lines.size() + old_lines.size());
    size_t best = 0;
    uint32_t best_votes = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        std::string_view line = trimmed(lines[i]);
        if (line.size() < kShortestExactLine) continue;
        for (size_t j = 0; j < old_lines.size(); ++j) {
            if (line != old_lines[j]) continue;
            size_t offset = i + old_lines.size() - j;
            // Strictly more, so of equal starts the one that got there first wins.
            if (++votes[offset] > best_votes) {
                best_votes = votes[offset];
                best = offset;
            }
        }
    }
    if (best_votes) return best - std::min(best, old_lines.size());

    // No line matched whole, so the longest old line is compared with each line of the file.
    auto key = std::max_element(old_lines.begin(), old_lines.end(),
                                [](auto a, auto b) { return a.size() < b.size(); });
    if (key->size() < kShortestKey) return std::nullopt;
    size_t best_score = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        std::string_view line = trimmed(lines[i]);
        auto start = std::mismatch(line.begin(), line.end(), key->begin(), key->end()).first - line.begin();
        auto end =
            std::mismatch(line.rbegin(), line.rend(), key->rbegin(), key->rend()).first - line.rbegin();
        // The longer of the common beginning and the common end. "return compute(a, b);" and
        // "return compute(a, c);" share 18 bytes at the front and 2 at the back, so the score is
        // 18.
        size_t score = static_cast<size_t>(std::max(start, end));
        if (score > best_score) {
            best_score = score;
            best = i;
        }
    }
    // A likeness has to cover 8 bytes and at least half of the key, else a wrong place might be
    // quoted.
    if (best_score < kShortestKey || 2 * best_score < key->size()) return std::nullopt;
    return best - std::min(best, static_cast<size_t>(key - old_lines.begin()));
}

EditMiss not_found(std::string_view text, std::string_view old_string) {
    EditMiss miss{.message =
                      "edit_file failed: old_string not found in file. Re-read the file to see its current "
                      "contents; if the change is already applied, do not retry this edit."};
    std::vector<std::string_view> lines = lines_of(text);
    // Bounds the search, which may compare every line of the file with up to kMaxOldLines old
    // ones.
    if (lines.size() > kMaxFileLines) return miss;
    while (old_string.ends_with('\n')) old_string.remove_suffix(1);
    std::vector<std::string_view> old_lines = split(old_string, '\n');
    if (old_lines.size() > kMaxOldLines) old_lines.resize(kMaxOldLines);
    // closest_start() compares trimmed lines of the file with these, so they must be trimmed
    // alike.
    for (std::string_view& line : old_lines) line = trimmed(line);

    auto start = closest_start(lines, old_lines);
    if (!start) return miss;
    size_t end = std::min({*start + old_lines.size(), lines.size(), *start + kMaxQuotedLines});
    std::string_view quoted;
    // Drops lines from the end until the quote fits. If the first line alone is too long, nothing
    // is quoted and the plain message has to do.
    for (;; --end) {
        if (end <= *start) return miss;
        const char* from = lines[*start].data();
        // The lines are views into one text, so the stretch from the first to the end of the last
        // keeps the line feeds between them.
        quoted = without_return({from, lines[end - 1].data() + lines[end - 1].size()});
        if (quoted.size() <= kMaxQuotedBytes) break;
    }
    std::string where = end - *start == 1
                            ? fmt::format("line {}.\nIt currently reads:", *start + 1)
                            : fmt::format("lines {}-{}.\nThey currently read:", *start + 1, end);
    miss.quoting = fmt::format(
        "edit_file failed: old_string not found in file; the closest match is {}\n{}\nIf the change is "
        "already applied, do not retry this edit.",
        where, quoted);
    return miss;
}

}  // namespace

std::string with_crlf(std::string_view text) {
    std::string converted;
    for (char c : text) {
        // Looks at what was written last, so an existing CR LF stays as it is and is not given a
        // second carriage return.
        if (c == '\n' && !converted.ends_with('\r')) converted += '\r';
        converted += c;
    }
    return converted;
}

std::expected<std::string, EditMiss> apply_edit(std::string_view text, const Edit& edit) {
    if (edit.old_string == edit.new_string)
        return std::unexpected(EditMiss{"edit_file failed: old_string and new_string are identical", {}});

    std::string old_string = edit.old_string, new_string = edit.new_string;
    std::vector<size_t> found = find_all(text, old_string);
    // Runs while nothing was found, and converts the edit as it was given, so the two conversions
    // don't add up. new_string is converted along with old_string, so that it suits the text
    // around it; after an exact match it goes in unchanged.
    auto try_as = [&](std::string (*convert)(std::string_view)) {
        if (!found.empty()) return;
        old_string = convert(edit.old_string);
        new_string = convert(edit.new_string);
        if (old_string != edit.old_string) found = find_all(text, old_string);
    };
    try_as(conversation::unescape_reserved_tags);
    if (text.find("\r\n") != text.npos) try_as(with_crlf);

    if (found.empty()) return std::unexpected(not_found(text, edit.old_string));
    // The offsets belong to the converted old_string, so its size is passed on, not that of the
    // edit.
    if (found.size() > 1 && !edit.replace_all)
        return std::unexpected(too_many(text, old_string.size(), old_string.ends_with('\n'), found));

    // The old text is in there, so this can't fall below zero.
    size_t size = text.size() - found.size() * old_string.size() + found.size() * new_string.size();
    if (size > kMaxFileSize)
        return std::unexpected(
            EditMiss{"edit_file failed: the edit would make the file larger than the 16 MiB limit "
                     "for edit_file; make the change with a shell command instead",
                     {}});
    std::string changed;
    changed.reserve(size);
    size_t copied = 0;
    for (size_t at : found) {
        // Copies what lies between the last match and this one, which works because the offsets
        // ascend without overlap.
        changed += text.substr(copied, at - copied);
        changed += new_string;
        copied = at + old_string.size();
    }
    changed += text.substr(copied);
    return changed;
}

}  // namespace zelk::tools
