/*
 * Feeds arbitrary text to the readers of a stored session: a state, an index table or a log,
 * chosen by the first byte's remainder by three. What comes out is checked against itself, as
 * there is no expected result. A state or a record that could be read must be readable again once
 * written, and the whole part of a log can't be longer than the log.
 */
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

#include "base/files/file.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/log/state.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/index_line.h"
#include "engine/sessions/store/log_end.h"

using namespace zelk;
using namespace zelk::sessions;

// A stored log may hold anything. The first byte chooses the reader; lines get right checksums, so that what
// is behind them is reached.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] % 3 == 0) {
        auto state = read_state(text);
        if (state && !read_state(state_json(state->state))) std::abort();
        return 0;
    }
    std::string lines;
    // The last line may lack its line feed, so the step is held to what is left.
    for (size_t end; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find('\n'), text.size());
        const size_t start = lines.size();
        lines.append(text.substr(0, end));
        if (!finish_line(lines, start)) return 0;
    }
    if (data[0] % 3 == 1) {
        IndexTable::read(lines);
        return 0;
    }
    // One memory file serves all runs, and is emptied before each so that nothing of a longer
    // input stays behind.
    static const int file = ::memfd_create("log", 0);
    if (::ftruncate(file, 0) != 0 || !write_all_at(file, lines, 0)) std::abort();
    (void)summarize_log(file, lines.size(), true);
    if (auto log = read_log_end(file, lines.size()); log && log->whole > lines.size()) std::abort();
    BackwardLogReader reader(file, lines.size());
    // Ends at the first line that is no log line or breaks the order of the numbers. A right line
    // of an unknown kind is only passed over.
    for (auto line = reader.previous(); line && *line; line = reader.previous()) {
        auto record = read_record((*line)->kind, (*line)->members);
        if (!record || !*record) continue;
        std::string members;
        write_members(members, **record);
        if (!read_record(kind_word(**record), members)) std::abort();
    }
    return 0;
}
