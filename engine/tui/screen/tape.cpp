/*
 * Writes what the terminal shows to a tape file as timed records: a head with the size and start
 * time, then output, input, size changes and marks. start() reads the environment, picks a path
 * and puts the opened file into the one Tape that current() gives out. From then on output(),
 * input(), resize() and mark() pass through write(), which holds the mutex while it works out the
 * time and appends the record. Before another program takes over the process, hand_on() leaves the
 * path in the environment, where that program's start() finds it and appends to the same file.
 */
#include "engine/tui/screen/tape.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <utility>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "base/version.h"
#include "engine/terminal/tape_format.h"

namespace zelk::tui::tape {
namespace {

using terminal::TapeKind;

struct Tape {
    std::mutex mutex;  // of all below
    Fd file;
    std::string path;
    int64_t last_ms{};
    bool warns{};
};
// The process id stays the same when a program is replaced in place, but a child that inherits the
// variable has another one, and so doesn't write into its parent's tape.
constexpr const char* kLeft = "ZELK_LEFT_TAPE";  // "PID PATH"
Tape& current() {
    static auto& tape = *new Tape;  // what is written on the way out still goes there
    return tape;
}
// Read without the mutex, so that a call costs next to nothing while there is no tape. write()
// looks at the file again under the lock, because a failure may have ended the tape in between.
constinit std::atomic<bool> recording{false}, with_input{false}, hidden{false};

bool is_on(const char* variable, std::initializer_list<std::string_view> words) {
    const std::string value = lower_ascii(trim(environment_variable(variable)));
    return is_one_of(value, words);
}

// Each record holds the time since the one before it. The wall clock can be set back: with last_ms
// at 5000 and now at 4200 the delta is 0, and counting goes on from 4200. Head and payload are two
// writes, and the lock keeps those of other threads from getting between them. A failed write
// drops the file and clears the flags, so later calls return early.
void write(TapeKind kind, std::string_view payload) {
    Tape& tape = current();
    std::lock_guard lock(tape.mutex);
    if (!tape.file) return;
    const int64_t now = wall_ms();
    const auto delta = static_cast<int32_t>(std::clamp<int64_t>(now - tape.last_ms, 0, INT32_MAX));
    tape.last_ms = now;
    auto written = write_all(tape.file.get(), terminal::tape_record_head({delta, kind, payload}));
    if (written) written = write_all(tape.file.get(), payload);
    if (written) return;
    trace("screen", "the recording ends: {}", written.error().name);
    tape.file = {};
    recording = with_input = false;
}

// A regular file, and no link: what is recorded is as private as the session.
enum class Wish { new_one, any, go_on };
// Opens the file and leaves its position to tell start() what to do: 0 means a fresh tape that
// needs a head, anything above means that records are appended to an old one.
Result<Fd> open_file(const std::string& path, Wish wish) {
    make_folders_above(path, 0755);
    const std::string_view parent = parent_path(path);
    const Folder folder = TRY(Folder::open(parent.empty() ? "." : std::string(parent)));
    Fd file = TRY(folder.file(file_name(path), O_RDWR | O_CREAT | (wish == Wish::new_one ? O_EXCL : 0)));
    // It takes the place of an earlier recording, but of nothing else.
    char head[300];
    // pread() leaves the position at 0. An empty file passes, but one with content must begin as a
    // tape does, or it is refused before anything in it is cut off.
    const ssize_t size = ::pread(file.get(), head, sizeof head, 0);
    if (size < 0 || (size > 0 && !terminal::TapeReader::open({head, static_cast<size_t>(size)})))
        return fail("DurablePathUnsafe");
    // A tape that was handed on but is empty has no head yet, so it is treated as a fresh one.
    const bool goes_on = wish == Wish::go_on && size > 0;
    if (goes_on ? ::lseek(file.get(), 0, SEEK_END) < 0 : ::ftruncate(file.get(), 0) != 0)
        return fail_errno(errno);
    return file;
}

std::string_view start_error(const Error& error) {
    constexpr std::pair<std::string_view, std::string_view> kNames[] = {
        {"AccessDenied", "RecordingAccessDenied"},   {"PermissionDenied", "RecordingAccessDenied"},
        {"FileTooBig", "RecordingFileTooBig"},       {"NoSpaceLeft", "RecordingDiskFull"},
        {"ReadOnlyFileSystem", "RecordingReadOnly"}, {"DurablePathUnsafe", "RecordingPathUnsafe"},
        {"SymLinkLoop", "RecordingPathUnsafe"}};
    for (const auto& [name, recording_name] : kNames)
        if (error == name) return recording_name;
    return "RecordingStartFailed";
}

// Leaves the name it tried last in `path`, which start() keeps for the warning and for hand_on().
// Only a name that is already in use leads to another try; other errors go straight back.
Result<Fd> open_numbered(std::string& path) {
    constexpr int kTries = 8;
    std::string folder = state_path("recordings");
    if (folder.empty()) {
        const std::string_view temporary = environment_variable("TMPDIR");
        folder = join_path(temporary.starts_with('/') ? temporary : "/tmp", "zelk-recordings");
    }
    for (int i = 0; i < kTries; ++i) {
        path = fmt::format("{}/zelk-record-{}-{}.zktape", folder, wall_ms(), random_hex(6));
        auto file = open_file(path, Wish::new_one);
        if (file || file.error() != "PathAlreadyExists") return file;
    }
    return fail("RecordingStartFailed");
}

}  // namespace

// The tape of the program that this one replaced, in the same process.
static std::string take_left() {
    std::string_view left = environment_variable(kLeft);
    const auto pid = take_number<pid_t>(left);
    // With process id 4711, "4711 /tmp/a.zktape" gives "/tmp/a.zktape", and with another id it
    // gives nothing. The path is copied before the variable is unset, as the view may point into
    // the environment.
    std::string path(pid == ::getpid() && left.starts_with(' ') ? left.substr(1) : "");
    ::unsetenv(kLeft);
    return path;
}

void hand_on() {
    Tape& tape = current();
    std::lock_guard lock(tape.mutex);
    if (tape.file) ::setenv(kLeft, fmt::format("{} {}", ::getpid(), tape.path).c_str(), 1);
}

std::string take_warning() {
    Tape& tape = current();
    std::lock_guard lock(tape.mutex);
    if (!tape.file || !std::exchange(tape.warns, false)) return {};
    return "visual terminal capture: " + printable(tape.path) +
           "\nvisible terminal content, including typed prompt text, is recorded";
}

// A tape that was handed on goes before ZELK_RECORD, and a numbered file is made only where
// neither names a path. A failure is returned only if ZELK_DEBUG_RECORD is on; otherwise it is
// traced and the program runs without a tape.
Result<void> start(int columns, int rows) {
    const std::string left = take_left();
    std::string path = left.empty() ? std::string(trim(environment_variable("ZELK_RECORD"))) : left;
    const bool wanted = is_on("ZELK_DEBUG_RECORD", {"1", "on", "yes", "true"});
    if ((path.empty() && !wanted) || recording) return {};
    auto file = path.empty() ? open_numbered(path) : open_file(path, left.empty() ? Wish::any : Wish::go_on);
    const int64_t now = wall_ms();
    const bool goes_on = file && ::lseek(file->get(), 0, SEEK_CUR) > 0;
    if (file && !goes_on) {
        const auto head =
            write_all(file->get(), terminal::tape_head({.columns = static_cast<uint16_t>(columns),
                                                        .rows = static_cast<uint16_t>(rows),
                                                        .epoch_ms = now,
                                                        .version = ZELK_VERSION}));
        // A head that can't be written ends in the same branch as a file that can't be opened.
        if (!head) file = std::unexpected(head.error());
    }
    if (!file) {
        trace("screen", "no recording: {}", file.error().name);
        return wanted ? fail(start_error(file.error())) : Result<void>();
    }
    Tape& tape = current();
    std::lock_guard lock(tape.mutex);
    tape.file = *std::move(file);
    tape.path = std::move(path);
    // A continued tape counts from here too, so the time between the two programs isn't in it.
    tape.last_ms = now;
    tape.warns = !goes_on && !is_on("ZELK_DEBUG_RECORD_SILENT_BANNER", {"1", "on", "yes", "true"});
    // Set only once file, path and time are in place. A tape that goes on doesn't warn again.
    recording = true;
    with_input = is_on("ZELK_RECORD_INPUT", {"1", "on", "true"});
    return {};
}

void output(std::string_view bytes) {
    if (recording && !bytes.empty()) write(TapeKind::output, bytes);
}
void input(std::string_view bytes) {
    // Hidden input is left out entirely; no record shows that something was typed.
    if (with_input && !hidden && !bytes.empty()) write(TapeKind::input, bytes);
}
void hide_input(bool secret) { hidden = secret; }
void resize(int columns, int rows) {
    if (recording) write(TapeKind::resize, terminal::tape_size(columns, rows));
}
void mark(std::string_view text) {
    if (recording) write(TapeKind::marker, text);
}

}  // namespace zelk::tui::tape
