/*
 * Turns one input into the files of an old session under /tmp and runs the readers over them.
 * Their results are dropped, so only a crash or an abort in the setup counts.
 */
#include <fcntl.h>

#include <cstdint>
#include <cstdlib>

#include "base/files/file.h"
#include "engine/sessions/legacy/old_session.h"

using namespace zelk;
using namespace zelk::sessions;

// A folder as an earlier version left it, or anybody wrote it. A form feed ends a file; the first byte
// chooses the layout.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    // Made once and shared by the inputs of a process; O_TRUNC clears what an earlier one left
    // under the same name.
    static const Folder folder = [] {
        char name[] = "/tmp/session_XXXXXX";
        return *Folder::open(::mkdtemp(name));
    }();
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    const bool is_document = data[0] % 2 != 0;
    for (const char* name :
         {is_document ? "session.json" : "events.jsonl", "recovery.json", "display.json"}) {
        const size_t end = std::min(text.find('\f'), text.size());
        auto file = folder.file(name, O_WRONLY | O_CREAT | O_TRUNC);
        if (!file || !write_all_at(file->get(), text.substr(0, end), 0)) std::abort();
        // After the last form feed the text is empty, so the files that remain are written empty.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    // A first byte of 7 is odd, so a document, with 7 / 2 % 4 = 3 turns.
    OldSession session{.id = "a", .turns = data[0] / 2 % 4};
    session.layout = is_document ? OldSession::Layout::single_file : OldSession::Layout::events;
    if (is_document) (void)read_old_session(folder, "a");
    (void)read_old_turns(folder, session, [](const OldEntry&) { return Result<void>(); });
    (void)read_old_display(folder);
    return 0;
}
