/*
 * Feeds arbitrary bytes, made valid UTF-8 first, to the code that reads model answers and stored
 * compaction states. Titles and summaries must come out as valid UTF-8, a state that parses must
 * give the same text when read and stored again, and note entries need valid text and a number of
 * at least 1. A breach ends in abort(), which the fuzzer reports as a crash.
 */
#include <cstdint>
#include <cstdlib>

#include "base/text/utf8.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/notes_check.h"
#include "engine/agent/session_title.h"

using namespace zelk;
using namespace zelk::agent;

// What a model wrote about a conversation, or a session has stored of it. A stored state is the same when it
// is stored again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text = to_valid_utf8({reinterpret_cast<const char*>(data), size});
    if (!is_utf8(clean_title(text)) || !is_utf8(summary_for_model(text))) std::abort();
    if (const auto state = read_compaction_state(std::string(kCompactorMarker) + text)) {
        const std::string stored = compaction_state_text(*state);
        const auto again = read_compaction_state(stored);
        if (!again || compaction_state_text(*again) != stored) std::abort();
    }

    // The turns point to `call` and `result`, so both must outlive them. Call 1 exists and R1 is
    // taken, which lets input reach the accepting as well as the refusing branches of read_notes.
    const ToolCall call{.id = "c", .name = "read_file", .arguments_json = R"({"path":"a.txt"})"};
    const ToolResult result{.call_id = "c", .tool_name = "read_file", .output = "words of a file"};
    const WorkTurn turns[] = {{.number = 1,
                               .prompt = "always run the tests",
                               .final_reply = "done",
                               .pieces = {{.kind = WorkPiece::Kind::call}},
                               .calls = {{.number = 1, .call = &call, .result = &result}}},
                              {.number = 2,
                               .prompt = "and then",
                               .pieces = {{.kind = WorkPiece::Kind::answer, .text = "I looked"}}}};
    CompactionState before;
    before.entries = {{"R1", "R1 never push"}};
    before.highest = {1};
    WorkNotes notes = read_notes(text, turns, before);
    const std::string said[] = {"always run the tests", "and then"};
    mark_doubts(notes, turns, before, said);
    (void)turns_left_out(notes, turns);
    for (const NotesEntry& entry : notes.entries)
        if (!is_utf8(entry.text) || entry.number() < 1) std::abort();
    return 0;
}
