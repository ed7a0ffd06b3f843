#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// Finds what fits some words among tools or skills: whoever is named comes first, then what matches best.
namespace zelk::extensions {

struct SearchCandidate {                // views; whoever searches keeps the texts
    std::string_view name, other_name;  // in the words of the search, either makes it one of the first
    std::string_view sort_key;          // between equals, and where nothing is asked for
    std::vector<std::string_view> names,
        texts;  // the first of these does as well; of a text a word is no match
};

struct SearchWords {
    std::string_view text;    // empty: everything, in order
    std::string_view server;  // the one whose tools these are, if it was named
    bool strict = false;      // a word that all have says nothing
    char kind = 'm';          // in cursors: of tools; 's' of skills
    size_t limit = 5;
    std::string_view cursor;  // an earlier page's
};

struct SearchPage {
    std::vector<size_t> found;  // places among the candidates, the best first
    size_t total{}, offset{};
    // For the page behind the first `shown` of this one; empty when nothing is left.
    std::string cursor(size_t shown) const;
    uint64_t of_candidates{}, of_words{};
    char kind{};
};
// The words of a text, small and each once: runs of letters and digits.
std::vector<std::string> distinct_words(std::string_view text);
// Whether the words name it as a whole: "read" isn't in "read_file".
bool mentions(std::string_view words, std::string_view name);

// QueryTooLong; InvalidCursor, StaleCursor: what it was made for has changed.
Result<SearchPage> search_catalog(const std::vector<SearchCandidate>& candidates, const SearchWords& words);

}  // namespace zelk::extensions
