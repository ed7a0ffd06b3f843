/*
 * Feeds arbitrary bytes, made valid UTF-8, through the diff reader and the colouring, and aborts
 * if a row gets lost, changes its sign or ends up with broken text; the .cpp files are included
 * because coloured() and kMostRows have internal linkage.
 */
#include <cstdlib>

#include "app/files/code_lines.cpp"
#include "app/review/diff_rows.cpp"

using namespace zelk;
using namespace zelk::app;

// read_file_diff needs a definition to link against.
std::string zelk::app::ask_git(const std::string&, std::vector<std::string>, const Cancel&) { return {}; }

// What git tells of a file's changes, whose lines are anybody's.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string said = to_valid_utf8({reinterpret_cast<const char*>(data), size});
    const std::vector<DiffRow> rows = read_unified_diff(said);
    const std::vector<ShownDiffRow> shown = coloured(rows, "a.cpp");
    if (shown.size() != std::min(rows.size(), kMostRows)) std::abort();
    for (size_t i = 0; i < shown.size(); ++i) {
        if (shown[i].sign != rows[i].sign) std::abort();
        if (!is_utf8(shown[i].code.text)) std::abort();
    }
    return 0;
}
