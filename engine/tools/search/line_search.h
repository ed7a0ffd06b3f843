#pragma once
#include <array>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/search/folder_files.h"

namespace zelk::tools {

// For searches that count all that they find, in files of up to 2 MiB that they read whole.
struct LineSearch {
    // Tells the matching lines of a text, or parts of them, in their order. A kind is a list of its own.
    using Tell = std::function<void(std::string_view line, size_t kind)>;

    SearchScope scope;
    bool zeros_are_text{};  // else a file that holds one is binary
    // For several threads at once. The lines of the text end with line feeds alone.
    std::function<void(std::string_view path, std::string_view text, const Tell&)> find;
};

using LineCounts = std::array<uint64_t, 2>;  // by kind
struct LineTotals {
    struct File {
        std::string path;  // relative to the scope's root, empty for that itself
        LineCounts lines{};
    };
    std::vector<File> files;  // those with lines, in the order of their paths
    LineCounts lines{};
    uint64_t searched{}, large{}, binary{}, unreadable{}, held_back{};
    bool stopped{};  // cancelled before the end
    git::WalkResult candidates;
};
std::string shown_file(const SearchScope& scope, const LineTotals::File& file);  // as in the workspace

// FileNotFound where a folder can't be read; Cancelled before anything was.
Result<LineTotals> count_lines(const LineSearch& search, const Cancel& cancel);

// Some of the lines that were counted. Their files are read again, so that no search keeps them all.
struct ListedLine {
    std::string path;  // as in the workspace
    uint64_t number{};
    std::string text;  // of a long line the start
};
std::vector<ListedLine> list_lines(const LineSearch& search, const LineTotals& totals, size_t kind,
                                   uint64_t first, uint64_t most);

// "... stopped early" and the like, for the end of an output.
std::string search_notes(const LineTotals& totals);

}  // namespace zelk::tools
