/*
 * Turns a fatal signal or an uncaught exception into a report on disk and a few words on stderr,
 * then lets the process die by a signal. record_crashes() comes first: it stores the paths in
 * fixed buffers and installs the handlers; record_session_crashes() then switches to the session's
 * report. Both handlers pass through begin_crash(), which lets one thread record while others
 * wait, and then record(), which builds its text without allocating and hands it to save(). After
 * an exception in a session, a fuller report from the program may replace that first one.
 */
#include "base/process/crash_record.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <pthread.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <exception>
#include <iterator>
#include <memory>
#include <mutex>
#include <new>

#include "base/files/home.h"
#include "base/process/live_children.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"
#include "base/version.h"

namespace zelk {
namespace {

// The frames nearest to the crash come first, so a runaway recursion loses its far end.
constexpr size_t kMostFrames = 64;
// Must stay well below the seconds that begin_crash() gives the whole process, or the alarm would
// cut the wait short.
constexpr int64_t kReportMs = 2000;
constexpr std::string_view kUnknown = "unknown";  // nothing more is known of it

// `error` is the name in the record, `words` what the person reads.
struct Fault {
    int signal;
    std::string_view error, words;
};
// A signal's index here is also its index in `before`. on_fault() takes it for granted that its
// signal is found, so it may be installed only for signals of this table.
constexpr Fault kFaults[] = {{SIGSEGV, "SegmentationFault", "it used memory that isn't its own"},
                             {SIGBUS, "BusError", "it used memory that can't be reached"},
                             {SIGFPE, "ArithmeticFault", "it divided by zero"},
                             {SIGILL, "IllegalInstruction", "it came to an instruction that doesn't exist"},
                             {SIGABRT, "Abort", "it found itself in a state that can't be"},
                             {SIGSYS, "BadSystemCall", "the system refused a call"}};

// Text where nothing may be allocated: what has no room is left out.
class PlainText {
public:
    // With 16,380 bytes taken, a text of ten leaves its first four, and later ones leave nothing.
    PlainText& add(std::string_view text) {
        const size_t count = std::min(text.size(), sizeof text_ - size_);
        std::memcpy(text_ + size_, text.data(), count);
        size_ += count;
        return *this;
    }
    // Fills the digits from the back, with zeros up to `least`: 7 with `least` 2 gives "07". As
    // `least` is 1 by default, 0 gives "0". The 24 places hold any 64-bit value in base 10 (20
    // digits) or 16, but not in base 2.
    PlainText& number(uint64_t value, unsigned base = 10, int least = 1) {
        char digits[24];
        char* at = std::end(digits);
        for (; value || least > 0; value /= base, --least) *--at = "0123456789abcdef"[value % base];
        return add({at, static_cast<size_t>(std::end(digits) - at)});
    }
    PlainText& json(std::string_view text) {  // what stands inside the quotes
        for (const char c : text) {
            if (c == '"' || c == '\\') add("\\");
            if (static_cast<unsigned char>(c) < 0x20)
                add("\\u").number(static_cast<unsigned char>(c), 16, 4);
            else
                add({&c, 1});
        }
        return *this;
    }
    std::string_view view() const { return {text_, size_}; }

private:
    char text_[16384] = {};
    size_t size_ = 0;
};

// "2026-03-04T05:06:07.890Z"
void add_time(PlainText& text, uint64_t ms) {
    // Counts days from 1 March of the year 0, so that a leap day is the last of its year, and in
    // eras of 400 years, which are 146,097 days each. 2026-03-04 is day 20,516 since 1970; with
    // 719,468 added that is 739,984: era 5, day 9,499.
    const uint64_t days = ms / 86'400'000 + 719'468, era = days / 146'097, day = days % 146'097;
    // The leap days are taken out before dividing by 365: (9,499 - 6) / 365 gives year 26 of the
    // era.
    const uint64_t year = (day - day / 1460 + day / 36'524 - day / 146'096) / 365;
    // `month` counts from March as 0. In the example `of_year` is 3 and `month` 0, which below
    // become day 4 of month 3.
    const uint64_t of_year = day - (365 * year + year / 4 - year / 100), month = (5 * of_year + 2) / 153;
    // January and February are months 10 and 11 of the year that began in March, so they belong to
    // the next calendar year.
    text.number(year + era * 400 + (month >= 10), 10, 4)
        .add("-")
        .number(month < 10 ? month + 3 : month - 9, 10, 2);
    text.add("-")
        .number(of_year - (153 * month + 2) / 5 + 1, 10, 2)
        .add("T")
        .number(ms / 3'600'000 % 24, 10, 2);
    text.add(":").number(ms / 60'000 % 60, 10, 2).add(":").number(ms / 1000 % 60, 10, 2);
    text.add(".").number(ms % 1000, 10, 3).add("Z");
}

// ---- where it was

struct Frames {
    uintptr_t all[kMostFrames];
    size_t count = 0;
};

// Called by the unwinder once for each frame, innermost first; an answer other than _URC_NO_REASON
// ends the walk.
_Unwind_Reason_Code take_frame(_Unwind_Context* context, void* to) {
    auto& frames = *static_cast<Frames*>(to);
    if (frames.count == kMostFrames) return _URC_END_OF_STACK;
    frames.all[frames.count++] = _Unwind_GetIP(context);
    return _URC_NO_REASON;
}

// "/usr/bin/zelk(+0x1234) [0x401234]": what `dev places` reads.
void add_place(PlainText& text, uintptr_t address) {
    Dl_info info{};
    link_map* map = nullptr;
    if (::dladdr1(reinterpret_cast<void*>(address), &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) ==
        0)
        map = nullptr;
    // The offset from where the file was loaded stays the same between runs, while the address may
    // not: loaded at 0x400000, 0x401234 is +0x1234. For an address in no loaded file, the offset
    // is the address itself.
    text.add(map && info.dli_fname ? std::string_view(info.dli_fname) : "unknown");
    text.add("(+0x").number(address - (map ? map->l_addr : 0), 16).add(") [0x").number(address, 16).add("]");
}

// ---- what was prepared

// As the handler finds them: it may neither ask the environment nor allocate.
struct Places {
    // An empty one is not set, or had no room.
    char home[1024], home_label[16], folder[1024], report[1024], new_report[1024];
};
constinit Places places{};
// Chooses the form of the report: JSON lines for a session, else plain text in a file of its own.
constinit std::atomic<bool> of_session{false};
constinit std::atomic<pid_t> crashed{0};  // the thread
// A zero in front means that there is nothing to resume.
constinit char to_resume[256]{};          // ends with a zero
// Runs before anything else in both handlers, for each thread that comes there, so it must bear a
// signal handler and several threads at once. May be null.
void (*first)();
// The handlers that ours replaced, in the order of kFaults.
struct sigaction before[std::size(kFaults)];

// Never goes: a thread may be in it when the process ends.
std::function<std::string(const CrashCause&)>* more;

template <size_t kRoom>
void set(char (&place)[kRoom], std::string_view text) {
    // A path that doesn't fit with its zero is dropped whole: cut short, it would name another
    // place.
    const size_t size = text.size() < kRoom ? text.size() : 0;
    std::memcpy(place, text.data(), size);
    place[size] = '\0';
}

void tell(std::string_view text) {
    while (!text.empty()) {
        const ssize_t count = ::write(STDERR_FILENO, text.data(), text.size());
        if (count <= 0 && errno != EINTR) return;
        text.remove_prefix(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    }
}

// `not_for_sure`: the report is in its place, but the folder could not be synced.
enum class Saved { yes, not_for_sure, no_home, home_unsafe, folder_unsafe, file_unsafe, no };
struct Outcome {
    Saved saved{};
    int error{};  // of `no`
};

// lstat doesn't follow links, so a link to a folder counts as other than a folder. What doesn't
// exist is not "other": it can still be made.
bool is_other(const char* path, mode_t kind) {
    struct stat status{};
    return ::lstat(path, &status) == 0 && (status.st_mode & S_IFMT) != kind;
}

// In place of the file before. Nothing is written where a link leads.
Outcome save(const char* path, const char* beside, std::string_view text) {
    if (!*places.home) return {Saved::no_home};
    ::mkdir(places.home, 0700);
    ::mkdir(places.folder, 0700);
    // Checked after the mkdir calls, which leave alone whatever already has the name, a link or a
    // file included.
    if (is_other(places.home, S_IFDIR)) return {Saved::home_unsafe};
    if (is_other(places.folder, S_IFDIR)) return {Saved::folder_unsafe};
    if (is_other(path, S_IFREG)) return {Saved::file_unsafe};
    ::unlink(beside);
    // The unlink took away what an earlier try left. With O_EXCL, whatever appears under the name
    // since then makes this fail instead of being written to.
    const int file = ::open(beside, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file < 0) return {Saved::no, errno};
    int problem = 0;
    while (!text.empty() && !problem) {
        const ssize_t count = ::write(file, text.data(), text.size());
        if (count < 0 && errno != EINTR) problem = errno;
        // An interrupted write answers -1, which as a size would be huge; as 0 it just means
        // another try.
        text.remove_prefix(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    }
    // Before the rename: otherwise a power cut could leave the report's name on a file whose
    // content never reached the disk.
    if (!problem && ::fsync(file) != 0) problem = errno;
    ::close(file);
    // Replaces the earlier report in one step. If anything failed up to here, that one is still
    // whole.
    if (!problem && ::rename(beside, path) != 0) problem = errno;
    if (problem) {
        ::unlink(beside);
        return {Saved::no, problem};
    }
    // The rename itself is an entry of the folder, which has to be synced as well.
    const int folder = ::open(places.folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool sure = folder >= 0 && ::fsync(folder) == 0;
    if (folder >= 0) ::close(folder);
    return {sure ? Saved::yes : Saved::not_for_sure};
}

// Why a session has no report, and what its person can do.
void add_reason(PlainText& words, Outcome outcome) {
    const std::string_view home = places.home_label;
    words.add("zelk: crash report not saved");
    switch (outcome.saved) {
        case Saved::no_home: words.add(": HOME is not set, or is not a full path. Set HOME"); break;
        case Saved::home_unsafe:
            words.add(": ").add(home).add(" is a link or is not a folder. zelk saves only in a real ");
            words.add(home).add(" folder, so make it one");
            break;
        case Saved::folder_unsafe:
            words.add(": ").add(home).add("/diagnostics is a link or is not a folder. Make it a folder");
            break;
        case Saved::file_unsafe:
            words.add(": ").add(home).add(
                "/diagnostics/last-crash.jsonl is a link or is not a file. Remove ");
            words.add("that file");
            break;
        default:
            if (outcome.error == ENOSPC || outcome.error == EDQUOT) {
                words.add(": the disk is full. Free some space");
            } else if (outcome.error == EROFS) {
                words.add(": the disk is read-only. Make it writable");
            } else if (outcome.error == EACCES) {
                words.add(": permission denied. Check the permissions under ").add(home).add("/diagnostics");
            } else {
                // Gives a name such as "EIO" from fixed text, where strerror may translate and
                // allocate.
                const char* name = ::strerrorname_np(outcome.error);
                words.add(" (").add(name ? name : "unknown").add(")\n");
                // For such an error there is no advice, so the closing words are left out.
                return;
            }
    }
    words.add(", then reproduce the error.\n");
}

// `error` is empty where nothing has crashed.
void add_head(PlainText& text, std::string_view error, std::string_view message) {
    // Read once, so that the times in both lines agree.
    const auto now = static_cast<uint64_t>(wall_ms());
    text.add(R"({"type":"zelk_trace","format_version":1,"zelk_version":")" ZELK_VERSION
             R"(","git_commit":")");
    text.add(kBuildCommit).add(R"(","update_channel":")").add(kIsDevBuild ? "dev" : "stable");
    text.add(R"(","written_at":")");
    add_time(text, now);
    text.add(R"(","written_at_ms":)").number(now);
    text.add(
        R"(,"notice":"Private diagnostic report. It may include prompts, file paths, command output, and file )"
        "snippets.\"}\n");
    if (error.empty()) return;
    text.add(R"({"type":"fatal_error","error":")").json(error).add(R"(","message":")").json(message);
    text.add(R"(","at":")");
    add_time(text, now);
    text.add(R"(","at_ms":)").number(now).add("}\n");
}

void add_places(PlainText& text, const Frames& frames) {
    for (size_t i = 0; i < frames.count; ++i) {
        text.add(R"({"type":"place","at":")");
        add_place(text, frames.all[i]);
        text.add("\"}\n");
    }
}

void add_thread_name(PlainText& text) {
    char name[16] = "";
    // The main thread's own name would be that of the process.
    if (::gettid() == ::getpid())
        std::strcpy(name, "main");
    else
        ::prctl(PR_GET_NAME, name);
    text.add(*name ? name : "unnamed");
}

// The record, and what its person reads. Nothing here allocates or waits for anybody.
void record(std::string_view error, std::string_view message, const Frames& frames) {
    // Static, so these two take no 32 KiB of a handler's stack, and constinit, so no guard runs on
    // first use. One call per process is all that begin_crash() allows, so they start empty.
    static constinit PlainText text, words;
    static constinit char name[1100];
    const bool session = of_session;
    const char* path = places.report;
    Outcome outcome{Saved::no_home};
    if (session) {
        add_head(text, error, message);
        add_places(text, frames);
        outcome = save(path, places.new_report, text.view());
    } else if (*places.folder) {
        utsname system{};
        ::uname(&system);
        text.add("Zelk " ZELK_WINDOW_VERSION "\nlinux ").add(system.machine).add("\nthread: ");
        add_thread_name(text);
        // The throw's own place is lost by now; the first frames lead to it.
        text.add("\nat: unknown\nmessage: ").add(message).add("\n\n");
        for (size_t i = 0; i < frames.count; ++i) add_place(text, frames.all[i]), text.add("\n");
        text.add("commit: ").add(kBuildCommit).add("\n");
        PlainText file;
        file.add(places.folder).add("/crash-").number(static_cast<uint64_t>(wall_ms()) / 1000).add(".txt");
        // `file` ends with this block while `path` is read after it. The longest name is 1023 + 7
        // + 20 + 4 = 1054 bytes, so the zeros that `name` began with still end it.
        std::memcpy(name, file.view().data(), std::min(file.view().size(), sizeof name - 1));
        path = name;
        outcome = save(path, places.new_report, text.view());
    }
    words.add("zelk stopped because of a fault of its own");
    if (message != kUnknown) words.add(": ").add(message);
    words.add("\n");
    // Outside a session, a report that could not be saved is passed over in silence.
    if (outcome.saved == Saved::yes || outcome.saved == Saved::not_for_sure)
        words.add("zelk: crash report saved to ")
            .add(path)
            .add(outcome.saved == Saved::yes ? "\n" : " (not synced to disk)\n");
    else if (session)
        add_reason(words, outcome);
    if (*to_resume) words.add("Resume this session with:\nzelk --resume ").add(to_resume).add("\n");
    tell(words.view());
}

// ---- how it ends

// Whether the caller's crash is the first one. Others wait for the end of the process, and who crashes while
// that is recorded ends at once.
bool begin_crash() {
    constexpr unsigned kMostSeconds = 5;  // somebody may hold a lock of the system's own
    pid_t nobody = 0;
    // A failed exchange puts the holder's thread into `nobody`. If that is another thread, this
    // one pauses until the process is gone. If it is this one, it crashed while recording, and the
    // false below sends it straight to its end. The alarm ends the process if the recording hangs.
    if (crashed.compare_exchange_strong(nobody, ::gettid())) {
        ::signal(SIGALRM, SIG_DFL);
        ::alarm(kMostSeconds);
        return true;
    }
    while (nobody != ::gettid()) ::pause();
    return false;
}

void on_fault(int signal, siginfo_t*, void* context) {
    // The handler returns before the signal comes again, and what it interrupted should find its
    // errno unchanged.
    const int code = errno;
    const auto fault = std::ranges::find(kFaults, signal, &Fault::signal);
    if (first) first();
    if (begin_crash()) {
        Frames frames;
#if defined(__x86_64__)
        // The other frames hold return addresses, which lie just past their calls; one more byte
        // puts the faulting instruction in the same form. It goes in front of what the walk finds,
        // which begins in this handler.
        frames.all[frames.count++] =
            static_cast<uintptr_t>(static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP]) + 1;
#endif
        _Unwind_Backtrace(take_frame, &frames);
        record(fault->error, fault->words, frames);
        // Death by a signal runs no destructors, so no Child would end its own.
        kill_live_children();
    }
    ::sigaction(signal, &before[fault - std::begin(kFaults)], nullptr);
    ::raise(signal);  // comes when this handler returns, and finds whoever was there before us
    errno = code;
}

// Throws the exception again to learn its type, which bad_alloc must be asked for before its base,
// std::exception. Without an exception, as when terminate was called directly, the text is
// "unknown". `error` points at literals and so outlives the call.
std::string thrown_text(std::string_view& error) {
    error = "UncaughtException";
    try {
        if (auto thrown = std::current_exception()) std::rethrow_exception(thrown);
    } catch (const std::bad_alloc&) {
        error = "OutOfMemory";
        return "it ran out of memory";
    } catch (const std::exception& problem) {
        // What an exception says may quote input, and this text goes to disk and to the terminal.
        return redact_secrets(problem.what());
    } catch (...) {}
    return std::string(kUnknown);
}

// What the program can still tell, on a thread of its own: this one may hold what that needs.
void save_report(const CrashCause& cause) {
    struct Answer {
        std::mutex mutex;
        std::condition_variable changed;
        std::string text;
        bool done{};
    };
    if (!more || !*more) return;
    // Shared, because the detached thread may still be writing its answer after the wait here has
    // ended.
    auto answer = std::make_shared<Answer>();
    auto thread = Thread::start("crash", [answer, cause] {
        std::string text = (*more)(cause);
        std::lock_guard lock(answer->mutex);
        answer->text = std::move(text);
        answer->done = true;
        answer->changed.notify_all();
    });
    // Without a thread, the report that record() saved stays as it is.
    if (!thread) return;
    thread->detach();
    std::unique_lock lock(answer->mutex);
    answer->changed.wait_until(lock, Deadline::in_ms(kReportMs).at(), [&] { return answer->done; });
    // After a timeout the text is still empty and the first report stays. The lock is held while
    // saving, so a late answer can't change the text meanwhile.
    if (!answer->text.empty()) (void)save(places.report, places.new_report, answer->text);
}

[[noreturn]] void on_terminate() {
    if (first) first();
    if (begin_crash()) {
        std::string_view error;
        const std::string message = thrown_text(error);
        Frames frames;
        _Unwind_Backtrace(take_frame, &frames);
        record(error, message, frames);
        // record() has already saved a short report, so something is there even if this one hangs.
        // on_fault() has no such step, since it may interrupt an allocation and this one
        // allocates.
        if (of_session) {
            PlainText where;
            add_places(where, frames);
            save_report({error, message, std::string(where.view())});
        }
        kill_live_children();
    }
    die_by_signal(SIGABRT);
}

}  // namespace

// Call it once: a second call would store on_fault() itself in `before`, and a fault would come
// back to it without end. The paths are set before the handlers that read them. SA_ONSTACK helps
// only in threads that have set up an alternate stack.
void record_crashes(void (*run_first)()) {
    first = run_first;
    set(places.home, state_folder());
    set(places.home_label, state_folder_label());
    set(places.folder, state_path("crashes"));
    set(places.new_report, state_path("crashes/.new"));
    std::set_terminate(on_terminate);
    for (size_t i = 0; i < std::size(kFaults); ++i) {
        struct sigaction action{};
        action.sa_sigaction = on_fault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK;
        ::sigaction(kFaults[i].signal, &action, &before[i]);
    }
}

// Needs record_crashes() before it, which sets the home folder and its label. The process id in
// the temporary name keeps two processes from writing the same file.
void record_session_crashes(std::function<std::string(const CrashCause&)> report) {
    more = new std::function<std::string(const CrashCause&)>(std::move(report));
    set(places.folder, state_path("diagnostics"));
    set(places.report, state_path("diagnostics/last-crash.jsonl"));
    set(places.new_report, state_path("diagnostics/last-crash.jsonl." + std::to_string(::getpid()) + ".tmp"));
    // Last, so that a crash that sees it finds the paths and `more` in place.
    of_session = true;
}

void set_session_to_resume(std::string_view id) {
    to_resume[0] = '\0';
    // An id that doesn't fit with its zero clears the earlier one and sets nothing.
    if (id.empty() || id.size() >= sizeof to_resume) return;
    std::memcpy(to_resume + 1, id.data() + 1, id.size() - 1);
    to_resume[id.size()] = '\0';
    to_resume[0] = id[0];  // the last: what is read is whole or nothing
}

void end_session_crashes() {
    // Empties the function and keeps the object. A later crash still gets the report of record();
    // call this before what the function uses is gone.
    if (more) *more = nullptr;
}

std::string crash_report_head(const CrashCause& cause) {
    // On the heap, as the buffer is 16 KiB.
    auto text = std::make_unique<PlainText>();
    add_head(*text, cause.error, cause.message);
    // The places are finished lines already, so they are joined as they are and don't count
    // against the buffer's room.
    return std::string(text->view()) + cause.places;
}

}  // namespace zelk
