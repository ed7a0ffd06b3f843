/*
 * Feeds arbitrary bytes to the readers of the resume catalog and of the event log, as a libFuzzer
 * target. The first byte picks the reader, and the rest is wrapped in files whose digest, sequence
 * numbers and byte counts fit, so that input isn't turned away for a wrong sum. The runs of a
 * process share one scratch folder and overwrite its files.
 */
#include <fcntl.h>
#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/sessions/legacy/event_log_v1.h"
#include "engine/sessions/legacy/resume_catalog.h"

using namespace zelk;
using namespace zelk::sessions;

// O_TRUNC matters because the folder is shared: a short text must not keep the tail of a longer
// one from an earlier run.
static void put(const Folder& folder, const std::string& name, std::string_view text) {
    const auto file = folder.file(name, O_WRONLY | O_CREAT | O_TRUNC);
    if (!file || !write_all_at(file->get(), text, 0)) std::abort();
}

// What an earlier version left: by an odd first byte the list of its sessions, else the log of one, whose
// lines are the events' kinds and, behind a blank, their payloads. Sums and counts are as they should be.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    struct Place {
        std::string path = [] {
            char name[] = "/dev/shm/events_XXXXXX";
            return std::string(::mkdtemp(name));
        }();
        Folder folder = *Folder::open(path);
        ~Place() { std::filesystem::remove_all(path); }
    };
    static const Place place;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] % 2) {
        put(place.folder, ".resume-catalog",
            std::string("zelk-resume-catalog-v6\n").append(bytes_of(sha256(text))).append(text));
        const ResumeCatalog catalog = read_resume_catalog(place.folder);
        write_resume_catalog(place.folder, catalog);
        // What was read has to survive being written and read again, but just the number of
        // entries is compared.
        if (read_resume_catalog(place.folder).size() != catalog.size()) std::abort();
        return 0;
    }
    const std::string generation(32, 'a');
    std::string log, id;
    uint64_t seq = 0;
    for (const std::string_view line : split(text, '\n')) {
        // A line without a blank is all kind: find gives npos, min turns that into the line's
        // length, and the empty payload is written as {}.
        const size_t blank = std::min(line.find(' '), line.size());
        const std::string_view payload = line.substr(std::min(blank + 1, line.size()));
        id = fmt::format("{:032x}", ++seq);
        // Kind and payload go in unescaped, so a line can also break the JSON around it. The first
        // event is session_started whatever its line says, but keeps that line's payload.
        log += fmt::format(
            R"({{"schema_version":1,"event_id":"{}","timestamp_ms":1,"seq":{},"log_generation":"{}","kind":"{}",)"
            R"("payload":{}}})"
            "\n",
            id, seq, generation, seq == 1 ? "session_started" : line.substr(0, blank),
            payload.empty() ? "{}" : payload);
    }
    put(place.folder, "events.jsonl", log);
    put(place.folder, "commit." + generation + ".json",
        fmt::format(R"({{"schema_version":1,"session_id":"a","log_generation":"{}","through_event_id":"{}",)"
                    R"("through_seq":{},"through_event_log_bytes":{}}})",
                    generation, id, seq, log.size()));
    (void)read_logged_facts(place.folder);
    OldSession session;
    session.id = "a";
    (void)read_committed_log(place.folder, session, [](const OldEntry&) { return Result<void>(); });
    return 0;
}
