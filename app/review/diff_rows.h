#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/files/code_lines.h"
#include "app/state/thread_state.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct DiffRow {
    char sign = ' ';                      // "+", "-", " ", and "@" for the heading of a stretch
    uint32_t old_line = 0, new_line = 0;  // from 1; 0: it isn't there on that side, or nobody knows
    std::string_view text;                // without the sign
};
// The one reader of unified diffs: all stretches of a file, without what stands above them.
std::vector<DiffRow> read_unified_diff(std::string_view diff);

struct ShownDiffRow {
    char sign;
    uint32_t line;  // its number, in the new file unless it is gone; 0: none
    CodeLine code;
};
// What changed in the file since the last commit. Where git doesn't say, as outside of repositories or once
// all is committed, what the task's own `edits` did. Runs git.
std::vector<ShownDiffRow> read_file_diff(const std::string& folder, const std::string& path,
                                         const std::vector<DiffItem>& edits, const Cancel& cancel);

}  // namespace zelk::app
