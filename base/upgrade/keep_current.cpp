/*
 * Looks at the release server when a look is due and installs what is newer, sharing the outcome
 * between processes through one small file in the source's folder. keep_current tries the lock,
 * reads the record, and then either answers from it or asks the server, installs and writes the
 * record back. The record is read after the lock is tried, so whoever holds the lock sees what the
 * holder before it wrote. What the record says goes through seen_by, because it means different
 * things to processes that run different builds.
 */
#include "base/upgrade/keep_current.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/test_switches.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::upgrade {
namespace {

using Kind = Standing::Kind;

constexpr std::string_view kFile = "standing.json", kLock = "look.lock";
// In milliseconds: half an hour between looks, and a day as the longest that a failing release or
// a wrong clock can put one off.
constexpr int64_t kInterval = 30 * 60'000, kLongest = 24 * 3'600'000;
// These words are what the file holds. A word that isn't here makes read() drop the whole record.
constexpr auto kKinds =
    enum_words<Kind>({{Kind::current, "current"}, {Kind::installed, "installed"}, {Kind::failed, "failed"}});

// The waiting time is kept beside the due time, because the next failure doubles it.
struct Record {
    Standing standing;
    int64_t waited_ms{};  // before the last look that failed
};

// A switch that is missing, isn't a number or is 0 gives the usual half hour.
int64_t interval() {
    const auto wish = read_number<uint32_t>(test_switch(TestSwitch::release_interval_ms)).value_or(0);
    return wish ? wish : kInterval;
}

// A file that can't be read or parsed, or whose kind is unknown, gives the empty record: current,
// with next_look_ms 0, so a look is due at once.
Record read(const Folder& folder) {
    Record record;
    auto text = read_file(folder, kFile, 64 << 10);
    const auto document = text ? json::Document::parse(std::move(*text)) : std::unexpected(text.error());
    if (!document) return record;
    const auto kind = kKinds.find((*document)["kind"].text());
    if (!kind) return record;
    Build& build = record.standing.build;
    record.standing.kind = *kind;
    build.version = (*document)["version"].text();
    build.commit = (*document)["commit"].text();
    build.number = static_cast<uint32_t>((*document)["build"].unsigned_().value_or(0));
    build.dev = (*document)["dev"].boolean().value_or(false);
    record.waited_ms = (*document)["waited_ms"].integer().value_or(0);
    record.standing.next_look_ms = (*document)["next_look_ms"].integer().value_or(0);
    // A clock that was set back must not put the next look off for a year.
    record.standing.next_look_ms = std::min(record.standing.next_look_ms, wall_ms() + kLongest);
    return record;
}

// A failed write is only traced. The caller still gets its answer, but the next process finds the
// older record and goes by that.
void write(const Folder& folder, const Record& record) {
    const Build& build = record.standing.build;
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("kind", kKinds[record.standing.kind])
        .member("version", build.version)
        .member("commit", build.commit)
        .member("build", build.number)
        .member("dev", build.dev)
        .member("waited_ms", record.waited_ms)
        .member("next_look_ms", record.standing.next_look_ms)
        .end_object();
    if (auto written = replace_file(folder, kFile, text); !written)
        trace("upgrade", "what came of the look isn't kept: {}", written.error().name);
}

// As this process sees it: what another one installed counts while it is newer than what runs here.
Standing seen_by(const Build& running, Standing standing) {
    // With 0.0.3 installed, a process running 0.0.1 still sees installed, while one running 0.0.3
    // sees current. A failed one is passed on as it is.
    if (standing.kind == Kind::installed && !is_newer(standing.build, running)) standing.kind = Kind::current;
    return standing;
}

}  // namespace

Standing keep_current(const Source& source, const Build& running, bool dev, const std::string& program,
                      const Cancel& cancel, const std::function<void(const Build&)>& begins) {
    // Without a folder, an address or a program that can be replaced, the answer is current for a
    // day, and neither server nor record is touched.
    const auto folder = Folder::open(source.folder, Folder::Mode::repair_private, true);
    if (!folder || source.address.empty() || !can_be_replaced(program))
        return {.kind = Kind::current, .build = {}, .next_look_ms = wall_ms() + kLongest};
    // Doesn't wait: whoever misses the lock answers from the record and isn't held up by another's
    // download. The lock is held until this function returns, so it spans look, installation and
    // write.
    const auto lock = FileLock::take(*folder, kLock, Deadline::in_ms(0), cancel);
    Record record = read(*folder);
    if (!lock || record.standing.next_look_ms > wall_ms()) {
        Standing standing = seen_by(running, record.standing);
        // While another process looks, the recorded time may already be past. The caller is then
        // put off by a minute, or by the interval if that is shorter, so that it doesn't ask again
        // without pause.
        standing.next_look_ms =
            std::max(standing.next_look_ms, wall_ms() + std::min<int64_t>(interval(), 60'000));
        return standing;
    }
    const Standing before = seen_by(running, record.standing);
    // Measured against what waits to be started, too: if 0.0.1 runs and 0.0.2 is installed, a
    // server that names 0.0.2 causes no second download.
    const Build& has = before.kind == Kind::installed ? before.build : running;
    const auto newest = newest_release(source, dev, cancel);
    // Holds for a server that didn't answer as well: that isn't a failed release, and the usual
    // interval applies.
    record.standing.next_look_ms = wall_ms() + interval();
    if (newest && is_newer(newest->build, has) && !goes_back(source, newest->build)) {
        if (begins) begins(newest->build);
        const auto done = install_release(source, *newest, program, {}, cancel);
        // Nothing is written, so the recorded time stays past and the next call looks again.
        if (!done && done.error() == "Cancelled") return before;
        if (!done)
            trace("upgrade", "{} isn't installed: {}", release_label(newest->build), done.error().name);
        const bool again = record.standing.kind == Kind::failed && record.standing.build == newest->build;
        // The same build failing again waits 30 minutes, then 60, 120 and so on up to a day.
        // Another build starts at 30 again.
        record.waited_ms = done ? 0 : std::min(again ? 2 * record.waited_ms : interval(), kLongest);
        if (!done) record.standing.next_look_ms = wall_ms() + record.waited_ms;
        // One that waits to be started stays the last word about it.
        if (done || before.kind != Kind::installed) {
            record.standing.kind = done ? Kind::installed : Kind::failed;
            record.standing.build = newest->build;
        }
    } else if (before.kind != Kind::installed) {
        // Nothing newer is on offer, so an earlier failure is forgotten, as is an installed build
        // that this process already runs.
        record.standing.kind = Kind::current;
    }
    write(*folder, record);
    return seen_by(running, record.standing);
}

}  // namespace zelk::upgrade
