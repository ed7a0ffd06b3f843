#include "base/text/line_diff.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "base/text/display.h"

namespace zelk {
namespace {

constexpr int kMostSteps = 2000;
constexpr size_t kShownLineBytes = 2000;
constexpr size_t kShownLines = 1500;

// Each different line as a number, so that comparing two costs nothing.
std::vector<int> numbered(std::unordered_map<std::string_view, int>& numbers, const std::string_view* lines,
                          int count) {
    std::vector<int> out(count);
    for (int i = 0; i < count; i++) {
        out[i] = numbers.try_emplace(lines[i], static_cast<int>(numbers.size())).first->second;
    }
    return out;
}

// Myers' greedy search: reach[k] is how far into the old lines a path gets that has deleted k more lines than
// it has inserted. Each step allows one more change; what was reached is kept for the way back.
class ShortestEdit {
public:
    ShortestEdit(std::vector<int> old_lines, std::vector<int> new_lines)
        : old_(std::move(old_lines)), new_(std::move(new_lines)) {}

    // The edits from last to first, false when it takes too many.
    bool find(std::vector<LineEdit>& backwards) {
        int old_size = static_cast<int>(old_.size()), new_size = static_cast<int>(new_.size());
        int most = std::min(old_size + new_size, kMostSteps);
        std::vector<int> reach(2 * most + 3);
        int* at = reach.data() + most + 1;
        for (int step = 0; step <= most; step++) {
            for (int k = -step; k <= step; k += 2) {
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
    static bool inserts(const int* at, int k, int step) {
        return k == -step || (k != step && at[k - 1] < at[k + 1]);
    }

    void walk_back(int step, std::vector<LineEdit>& out) const {
        uint32_t x = old_.size(), y = new_.size();
        for (; step > 0; step--) {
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

    std::vector<int> old_, new_;
    std::vector<std::vector<int>> reached_;
};

}  // namespace

std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines;
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find('\n', at), text.size());
        std::string_view line = text.substr(at, end - at);
        if (line.ends_with('\r')) line.remove_suffix(1);
        lines.push_back(line);
        at = end + 1;
    }
    return lines;
}

std::vector<LineEdit> diff_lines(const std::vector<std::string_view>& old_lines,
                                 const std::vector<std::string_view>& new_lines) {
    uint32_t old_size = old_lines.size(), new_size = new_lines.size();
    uint32_t start = 0, tail = 0;
    while (start < std::min(old_size, new_size) && old_lines[start] == new_lines[start]) start++;
    while (tail < std::min(old_size, new_size) - start &&
           old_lines[old_size - 1 - tail] == new_lines[new_size - 1 - tail]) {
        tail++;
    }
    uint32_t old_end = old_size - tail, new_end = new_size - tail;

    std::vector<LineEdit> edits;
    edits.reserve(old_size + new_size - start - tail);
    for (uint32_t i = 0; i < start; i++) edits.push_back({i, i, LineEdit::same});
    std::unordered_map<std::string_view, int> numbers;
    std::vector<LineEdit> middle;
    if (ShortestEdit(numbered(numbers, old_lines.data() + start, old_end - start),
                     numbered(numbers, new_lines.data() + start, new_end - start))
            .find(middle)) {
        for (auto edit = middle.rbegin(); edit != middle.rend(); ++edit) {
            edits.push_back({edit->old_index + start, edit->new_index + start, edit->kind});
        }
    } else {
        for (uint32_t i = start; i < old_end; i++) edits.push_back({i, start, LineEdit::deleted});
        for (uint32_t i = start; i < new_end; i++) edits.push_back({old_end, i, LineEdit::inserted});
    }
    for (uint32_t i = 0; i < tail; i++) edits.push_back({old_end + i, new_end + i, LineEdit::same});
    return edits;
}

std::vector<Hunk> group_hunks(const std::vector<LineEdit>& edits, size_t context) {
    std::vector<Hunk> hunks;
    size_t last_change = 0;
    for (size_t i = 0; i < edits.size(); i++) {
        if (edits[i].kind == LineEdit::same) continue;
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
        size_t old_count =
            std::count_if(first, end, [](const LineEdit& e) { return e.kind != LineEdit::inserted; });
        size_t new_count =
            std::count_if(first, end, [](const LineEdit& e) { return e.kind != LineEdit::deleted; });
        for (auto edit = first; edit != end; ++edit, ++shown) {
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
