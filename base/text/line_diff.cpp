/*
 * Compares two texts line by line and prints the difference in unified form. split_lines cuts the
 * texts, diff_lines turns the lines into an ordered list of edits, group_hunks picks ranges of
 * that list and unified_diff prints them. Inside, align takes off the common start and end and
 * gives the middle to align_changed, which looks for the shortest edit, failing that cuts at lines
 * unique to both sides, and at last replaces everything. Lines are views throughout, so the texts
 * have to outlive them.
 */
#include "base/text/line_diff.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <unordered_map>

#include "base/text/cut.h"
#include "base/text/display.h"

namespace zelk {
namespace {

using LineSpan = std::span<const std::string_view>;

// The most insertions and deletions together that one search may try. Step s keeps 2s + 1 numbers,
// so a search that fails after step 2000 has kept 2001 * 2001 of them, about 16 MB with ints of 4
// bytes.
constexpr int kMostSteps = 2000;
constexpr size_t kShownLineBytes = 2000;
constexpr size_t kShownLines = 1500;

// Each different line as a number, so that comparing two costs nothing.
std::vector<int> numbered(std::unordered_map<std::string_view, int>& numbers, LineSpan lines) {
    // Both sides have to go through the same map for equal lines to get equal numbers. These run
    // from 0 without gaps, so find_landmarks can use them as indexes.
    std::vector<int> out;
    out.reserve(lines.size());
    for (std::string_view line : lines)
        out.push_back(numbers.try_emplace(line, static_cast<int>(numbers.size())).first->second);
    return out;
}

// Myers' greedy search: reach[k] is how far into the old lines a path gets that has deleted k more lines than
// it has inserted. Each step allows one more change; what was reached is kept for the way back.
class ShortestEdit {
public:
    ShortestEdit(std::span<const int> old_lines, std::span<const int> new_lines)
        : old_(old_lines), new_(new_lines) {}

    // The edits from last to first, false when it takes too many.
    bool find(int most_steps, std::vector<LineEdit>& backwards) {
        int old_size = static_cast<int>(old_.size()), new_size = static_cast<int>(new_.size());
        int most = std::min(old_size + new_size, most_steps);
        // `at` points to the middle, so that k may be negative. Step 0 counts as an insertion and
        // reads at[1], still 0, which starts the path at the first line; the extra room on both
        // sides allows this even when `most` is 0.
        std::vector<int> reach(2 * most + 3);
        int* at = reach.data() + most + 1;
        for (int step = 0; step <= most; step++) {
            // After `step` changes, k is odd or even as `step` is. So k - 1 and k + 1 still hold
            // the previous step's values, and nothing this step writes is read by it.
            for (int k = -step; k <= step; k += 2) {
                // The place in the new lines is always x - k. An insertion comes from k + 1 and
                // leaves x alone; a deletion comes from k - 1 and moves x by one.
                int x = inserts(at, k, step) ? at[k + 1] : at[k - 1] + 1;
                while (x < old_size && x - k < new_size && old_[x] == new_[x - k]) x++;
                at[k] = x;
                if (x >= old_size && x - k >= new_size) {
                    walk_back(step, backwards);
                    return true;
                }
            }
            reached_.emplace_back(at - step, at + step + 1);
        }
        return false;
    }

private:
    // Takes the neighbour that gets further into the old lines. On a tie it deletes, since that
    // gains a line: from 4 and 4, a deletion reaches 5 and an insertion 4. walk_back has to decide
    // by this same rule, or it would leave the path that find took.
    static bool inserts(const int* at, int k, int step) {
        return k == -step || (k != step && at[k - 1] < at[k + 1]);
    }

    // Starts at the end of both sides and undoes one change per step. For the numbers 0 1 against
    // 1, it emits "same" for the 1 and then "deleted" for the 0, so the caller has to reverse the
    // list.
    void walk_back(int step, std::vector<LineEdit>& out) const {
        uint32_t x = old_.size(), y = new_.size();
        for (; step > 0; step--) {
            // Entry s covers k from -s to s, so its middle is at index s.
            const int* at = reached_[step - 1].data() + step - 1;
            int k = static_cast<int>(x) - static_cast<int>(y);
            bool inserted = inserts(at, k, step);
            int before = inserted ? k + 1 : k - 1;
            uint32_t before_x = at[before], before_y = before_x - before;
            while (x > before_x && y > before_y) out.push_back({--x, --y, LineEdit::same});
            if (inserted) {
                out.push_back({x, --y, LineEdit::inserted});
            } else {
                out.push_back({--x, y, LineEdit::deleted});
            }
        }
        while (x > 0 && y > 0) out.push_back({--x, --y, LineEdit::same});
    }

    std::span<const int> old_, new_;
    // One entry per finished step. find never clears it, so an object serves for one search.
    std::vector<std::vector<int>> reached_;
};

struct Landmark {
    uint32_t old_index{}, new_index{};
    int before = -1;  // the landmark that leads here
};

// The lines that occur once on both sides, in the longest order that both share. `numbers`: how many
// different lines there are.
std::vector<Landmark> find_landmarks(std::span<const int> old_lines, std::span<const int> new_lines,
                                     size_t numbers) {
    struct Seen {
        uint32_t old_count{}, new_count{}, old_index{};
    };
    std::vector<Seen> seen(numbers);
    for (uint32_t i = 0; i < old_lines.size(); i++) {
        seen[old_lines[i]].old_count++;
        seen[old_lines[i]].old_index = i;
    }
    for (int line : new_lines) seen[line].new_count++;

    std::vector<Landmark> all;
    std::vector<int> ends;  // of the orders of each length, the one that ends first in the old lines
    for (uint32_t i = 0; i < new_lines.size(); i++) {
        const Seen& line = seen[new_lines[i]];
        if (line.old_count != 1 || line.new_count != 1) continue;
        // `ends` stays sorted by old index, which the binary search needs. With old indexes 2, 0,
        // 1 in the order of the new lines, 0 replaces 2 as the best order of length one, then 1
        // extends it; following `before` back from 1 and reversing gives 0, 1.
        auto end =
            std::ranges::lower_bound(ends, line.old_index, {}, [&](int at) { return all[at].old_index; });
        all.push_back({line.old_index, i, end == ends.begin() ? -1 : end[-1]});
        if (end == ends.end()) end = ends.insert(end, 0);
        *end = static_cast<int>(all.size()) - 1;
    }
    std::vector<Landmark> longest;
    for (int at = ends.empty() ? -1 : ends.back(); at >= 0; at = all[at].before) longest.push_back(all[at]);
    std::ranges::reverse(longest);
    return longest;
}

// A part counts its lines from its own start; this moves them to their place in the whole.
void append(std::vector<LineEdit>& edits, const std::vector<LineEdit>& part, uint32_t old_first,
            uint32_t new_first) {
    for (const LineEdit& edit : part)
        edits.push_back({edit.old_index + old_first, edit.new_index + new_first, edit.kind});
}

// Declared ahead because align_between calls it again for each gap. Those calls pass false for
// `may_cut`, so the cutting goes only one level deep.
std::vector<LineEdit> align(LineSpan old_lines, LineSpan new_lines, int most_steps, bool may_cut);

std::vector<LineEdit> align_between(std::vector<Landmark> landmarks, LineSpan old_lines, LineSpan new_lines) {
    // Never 0 here: sides made up only of shared landmarks would be equal, and the search before
    // this would have succeeded.
    const double in_gaps = old_lines.size() + new_lines.size() - 2.0 * landmarks.size();
    // A landmark past both ends, so that the lines after the last real one are handled as a gap
    // too. It is the one for which the check below adds no edit.
    landmarks.push_back({static_cast<uint32_t>(old_lines.size()), static_cast<uint32_t>(new_lines.size())});
    std::vector<LineEdit> edits;
    uint32_t x = 0, y = 0;
    for (const Landmark& landmark : landmarks) {
        const LineSpan old_gap = old_lines.subspan(x, landmark.old_index - x);
        const LineSpan new_gap = new_lines.subspan(y, landmark.new_index - y);
        // A search costs the square of its steps: with these shares, all together cost no more than one.
        const double share = (old_gap.size() + new_gap.size()) / in_gaps;
        // A gap with a quarter of the lines gets half the steps, 1000, and so a quarter of the
        // cost.
        append(edits, align(old_gap, new_gap, static_cast<int>(kMostSteps * std::sqrt(share)), false), x, y);
        x = landmark.old_index;
        y = landmark.new_index;
        if (x < old_lines.size() && y < new_lines.size()) edits.push_back({x++, y++, LineEdit::same});
    }
    return edits;
}

// For texts whose first lines differ, and whose last.
std::vector<LineEdit> align_changed(LineSpan old_lines, LineSpan new_lines, int most_steps, bool may_cut) {
    std::vector<LineEdit> edits;
    if (!old_lines.empty() && !new_lines.empty()) {
        std::unordered_map<std::string_view, int> numbers;
        const std::vector<int> old_numbers = numbered(numbers, old_lines);
        const std::vector<int> new_numbers = numbered(numbers, new_lines);
        // A failed search adds nothing to `edits`, so the ways below start with an empty list.
        if (ShortestEdit(old_numbers, new_numbers).find(most_steps, edits)) {
            std::ranges::reverse(edits);
            return edits;
        }
        if (may_cut) {
            std::vector<Landmark> landmarks = find_landmarks(old_numbers, new_numbers, numbers.size());
            if (!landmarks.empty()) return align_between(std::move(landmarks), old_lines, new_lines);
        }
    }
    // Also the direct way when one side is empty. Each edit carries its position on the other side
    // as well, which unified_diff needs for the header of a hunk.
    const uint32_t old_size = old_lines.size(), new_size = new_lines.size();
    for (uint32_t i = 0; i < old_size; i++) edits.push_back({i, 0, LineEdit::deleted});
    for (uint32_t i = 0; i < new_size; i++) edits.push_back({old_size, i, LineEdit::inserted});
    return edits;
}

std::vector<LineEdit> align(LineSpan old_lines, LineSpan new_lines, int most_steps, bool may_cut) {
    uint32_t old_size = old_lines.size(), new_size = new_lines.size();
    uint32_t start = 0, tail = 0;
    while (start < std::min(old_size, new_size) && old_lines[start] == new_lines[start]) start++;
    // Lines already counted in `start` are left out of the limit, or a line could be matched
    // twice. For "a a" against "a", `start` is 1 and `tail` has to stay 0, which leaves one
    // deletion.
    while (tail < std::min(old_size, new_size) - start &&
           old_lines[old_size - 1 - tail] == new_lines[new_size - 1 - tail]) {
        tail++;
    }
    uint32_t old_end = old_size - tail, new_end = new_size - tail;

    std::vector<LineEdit> edits;
    edits.reserve(old_size + new_size - start - tail);
    for (uint32_t i = 0; i < start; i++) edits.push_back({i, i, LineEdit::same});
    append(edits,
           align_changed(old_lines.subspan(start, old_end - start), new_lines.subspan(start, new_end - start),
                         most_steps, may_cut),
           start, start);
    for (uint32_t i = 0; i < tail; i++) edits.push_back({old_end + i, new_end + i, LineEdit::same});
    return edits;
}

}  // namespace

// A newline ends a line and doesn't begin another: "a\n" and "a" both give one line, "a\n\n" gives
// two, and an empty text none.
std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines;
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find('\n', at), text.size());
        lines.push_back(without_return(text.substr(at, end - at)));
        at = end + 1;
    }
    return lines;
}

std::vector<LineEdit> diff_lines(const std::vector<std::string_view>& old_lines,
                                 const std::vector<std::string_view>& new_lines) {
    return align(old_lines, new_lines, kMostSteps, true);
}

std::vector<Hunk> group_hunks(const std::vector<LineEdit>& edits, size_t context) {
    std::vector<Hunk> hunks;
    size_t last_change = 0;
    for (size_t i = 0; i < edits.size(); i++) {
        if (edits[i].kind == LineEdit::same) continue;
        // Changes whose context would touch or overlap share a hunk. With a context of 3, changes
        // at 10 and 17 have 6 lines between them and form the range 7 to 21; a change at 18
        // instead would begin its own at 15, after the first ended at 14.
        if (hunks.empty() || i - last_change - 1 > 2 * context)
            hunks.push_back({i - std::min(i, context), 0});
        last_change = i;
        hunks.back().end = std::min(i + 1 + context, edits.size());
    }
    return hunks;
}

std::string unified_diff(const std::vector<std::string_view>& old_lines,
                         const std::vector<std::string_view>& new_lines, const std::vector<LineEdit>& edits,
                         const std::vector<Hunk>& hunks) {
    std::string out;
    size_t shown = 0;
    for (const Hunk& hunk : hunks) {
        auto first = edits.begin() + hunk.first, end = edits.begin() + hunk.end;
        // Counted over the whole hunk before printing, so the header gives the full sizes even if
        // the output is cut within it.
        size_t old_count =
            std::count_if(first, end, [](const LineEdit& e) { return e.kind != LineEdit::inserted; });
        size_t new_count =
            std::count_if(first, end, [](const LineEdit& e) { return e.kind != LineEdit::deleted; });
        for (auto edit = first; edit != end; ++edit, ++shown) {
            // The limit covers all hunks together, without their headers. Exactly 1500 lines pass
            // without the note, and as this comes before the header, no header is left without
            // lines.
            if (shown == kShownLines) {
                return out + fmt::format(
                                 "... diff cut at {} lines; diff a narrower part, such as with read_file "
                                 "ranges\n",
                                 kShownLines);
            }
            if (edit == first) {
                // Lines count from 1, but an empty side names the line before it.
                fmt::format_to(std::back_inserter(out), "@@ -{},{} +{},{} @@\n",
                               first->old_index + (old_count > 0), old_count,
                               first->new_index + (new_count > 0), new_count);
            }
            // Relies on the kinds having the values 0 for same, 1 for deleted and 2 for inserted.
            out += " -+"[edit->kind];
            out += capped_line(
                edit->kind == LineEdit::inserted ? new_lines[edit->new_index] : old_lines[edit->old_index],
                kShownLineBytes);
            out += '\n';
        }
    }
    return out;
}

}  // namespace zelk
