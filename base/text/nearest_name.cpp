/*
 * Measures how many single-letter changes part a word from each name, and keeps the nearest within
 * the limit. Two letters that are swapped count as two changes.
 */
#include "base/text/nearest_name.h"

#include <algorithm>
#include <array>

namespace zelk {
namespace {

constexpr size_t kLongestName = 64;

size_t edit_distance(std::string_view a, std::string_view b) {
    std::array<size_t, kLongestName + 1> row;
    // row[j] is the distance from the letters of `a` read so far to the first j of `b`. With none
    // read, that is j additions.
    for (size_t j = 0; j <= b.size(); j++) row[j] = j;
    for (size_t i = 1; i <= a.size(); i++) {
        // The value up and to the left is overwritten before it is needed, so it is kept aside.
        size_t diagonal = row[0];
        row[0] = i;
        for (size_t j = 1; j <= b.size(); j++) {
            size_t changed = diagonal + (a[i - 1] != b[j - 1]);
            diagonal = row[j];
            row[j] = std::min({row[j] + 1, row[j - 1] + 1, changed});
        }
    }
    return row[b.size()];
}

}  // namespace

std::string_view nearest_name(std::string_view word, std::span<const std::string_view> names,
                              size_t changes) {
    std::string_view nearest;
    if (word.size() > kLongestName) return nearest;
    // One above the limit, as a name must be strictly nearer to be taken. That also lets the first
    // of equals win.
    size_t least = changes + 1;
    for (std::string_view name : names) {
        if (name.size() > kLongestName) continue;
        size_t distance = edit_distance(word, name);
        if (distance >= least) continue;
        least = distance;
        nearest = name;
    }
    return nearest;
}

}  // namespace zelk
