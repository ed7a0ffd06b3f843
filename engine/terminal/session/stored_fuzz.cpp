/*
 * Fuzzes two things, chosen by the first byte of the input: the form in which a screen is stored,
 * and mend() on a damaged set of files. For the second, a sound record and screen are prepared
 * once in Places; each input changes members of the record and supplies the close and the output.
 * The folder is shared by all inputs, so each run writes its files and removes them again.
 */
#include <fcntl.h>

#include <cstdlib>
#include <filesystem>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/json/edit.h"
#include "engine/terminal/session/checkpoint.h"
#include "engine/terminal/session/events.h"
#include "engine/terminal/session/stored.h"
#include "engine/terminal/vt/screen_codec.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::terminal;

// A sound terminal "a" in a folder in memory. Its small screen holds the harder cases: a letter
// with a combining accent, a hyperlink and a character two columns wide.
struct Places {
    Places() {
        char name[] = "/dev/shm/terminal_XXXXXX";
        path = ::mkdtemp(name);
        state = *Folder::open(path, Folder::Mode::repair_private);
        VtScreen screen({.columns = 3, .rows = 2});
        screen.feed("a\xcc\x81\x1b]8;;http://b\x07日");
        record = {.session_id = "a", .owner_session_id = "b", .host_identity = "c"};
        record.backend_identity = "c", record.shell = "/bin/sh", record.cwd = "/";
        checkpoint = note_screen(record, store_screen(screen));
    }
    // As it should be when that has been printed.
    std::string text_behind(std::string_view output) const {
        // Works on a copy, so no input changes the base. Cursor, sizes and checksum are all taken
        // from the output, and the record therefore fits the journal file until members are
        // replaced.
        TerminalRecord now = record;
        now.output_cursor.offset = now.journal_payload_bytes = output.size();
        now.journal_files = {{1, {{}, now.output_cursor}, output.size(), sha256(output)}};
        require(write_record(state, now, false).has_value());
        return *read_file(state, record_name("a"), 1 << 20);
    }
    ~Places() { std::filesystem::remove_all(path); }
    std::string path, checkpoint;
    TerminalRecord record;
    Folder state;
};

static void put(const Folder& folder, const std::string& name, std::string_view text) {
    const auto file = folder.file(name, O_WRONLY | O_CREAT | O_TRUNC);
    require(file && write_all_at(file->get(), text, 0));
}

// The files of a terminal after an accident: the members of the first line are other ones in its record, the
// second line is a close that was begun, the rest was printed. With an odd first byte it is a screen. What
// was mended needs no mending.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
    // What could be restored and can be stored must show the same text after another round. Input
    // that is no screen is just passed over.
    if (data[0] % 2) {
        const auto screen = restore_screen("ZKTE" + std::string(rest));
        if (!screen || !can_store(*screen)) return 0;
        const auto again = restore_screen(store_screen(*screen));
        require(again && again->text() == screen->text());
        return 0;
    }
    static const Places places;
    // Without a newline the whole rest is the line: the cut is capped at what is there, and
    // nothing remains as output.
    auto line = [&] {
        const std::string_view text = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        return std::string(text);
    };
    // The order counts: the first call takes the first line, the second the next one, and what
    // remains in `rest` is the output.
    const std::string members = line(), closing = line();
    auto record = json::Editor::open(places.text_behind(rest));
    if (const auto changes = json::Document::parse(members))
        for (const json::Member& change : changes->root().members())
            (void)record->set({change.key}, change.value.raw());
    // Replaces the file that text_behind() wrote through write_record(), this time without its
    // checks, so mend() meets records that write_record() would refuse.
    put(places.state, record_name("a"), record->text());
    put(places.state, checkpoint_name("a", 1), places.checkpoint);
    if (!closing.empty()) put(places.state, "close-transaction-a.json", closing);
    put(places.state, "journal-a-1.bin", rest);

    if (const auto mended = mend(places.state, "a")) {
        const auto again = mend(places.state, "a");
        // A second finding here would mean that the first mend() left something broken, or didn't
        // write what it had mended.
        require(again && again->what.empty());
        (void)recover_screen(places.state, mended->record);
        (void)read_event(places.state, "a", 1);
    }
    // The folder outlives the run. Files left in it would make the next result depend on earlier
    // inputs.
    for (const std::string& name : *places.state.names()) (void)places.state.remove_file(name);
    return 0;
}
