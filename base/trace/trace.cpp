/*
 * Writes trace lines to a file, to standard error or to both. start_trace reads the environment,
 * fills the shared Trace under its mutex and sets `on` last; from then on the header's trace()
 * asks wanted and hands the text to write. write shapes the line before it takes the mutex and
 * looks at `on` once more inside. stop_trace clears the flag and leaves the rest, so a later
 * start_trace can set everything anew.
 */
#include "base/trace/trace.h"

#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <mutex>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// Counts the record without the closing "..." and line break, so a line has at most 65,537 bytes.
constexpr size_t kLongestLine = 65533;
constexpr off_t kLargestFile = 2 << 20;  // found larger at the start, it is emptied

// An empty `path` means no file, empty `scopes` means that all scopes count.
struct Trace {
    std::mutex mutex;  // also around each write, so that lines never mix
    std::string path, scopes;
    bool to_stderr = false;
};
Trace& state() {
    static Trace* trace = new Trace;  // threads may write until the very end
    return *trace;
}

bool is_wish(const char* value) {
    if (!value) return false;
    std::string word = lower_ascii(trim(value));
    return word == "1" || word == "on" || word == "yes" || word == "true";
}

// The file that the environment asks for. `silent` when it asks for none in a way that rules out all output.
std::string wanted_path(bool& silent) {
    // Goes before ZELK_TRACE. Set but blank, it turns off standard error too, through `silent`.
    if (const char* named = std::getenv("ZELK_TRACE_LOG")) {
        std::string path(trim(named));
        silent = path.empty();
        char here[PATH_MAX];
        // If the working folder can't be found, the path stays relative.
        if (path.empty() || path.front() == '/' || !::getcwd(here, sizeof here)) return path;
        return join_path(here, path);  // the folder of the start, whatever becomes the working folder later
    }
    if (!is_wish(std::getenv("ZELK_TRACE"))) return {};
    if (std::string path = state_path("logs/trace.log"); !path.empty()) return path;
    return "/tmp/zelk-trace-" + std::to_string(wall_ms()) + ".log";
}

std::string shown_line(std::string_view scope, std::string_view text) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string record = std::to_string(wall_ms());
    record.append(" [").append(scope).append("] ").append(text);
    std::string line;
    line.reserve(record.size() + 1);
    for (char c : record) {
        // Line breaks and other control characters are written as \x and two digits, so a record
        // can't spread over two lines.
        bool plain = c >= 0x20 && c < 0x7f;
        // The room for all four characters of an escape is tested beforehand, so none is cut in
        // half.
        if (line.size() + (plain ? 1 : 4) > kLongestLine) {
            line += "...";
            break;
        }
        if (plain) {
            line += c;
        } else {
            line.append("\\x") += kDigits[static_cast<unsigned char>(c) >> 4];
            line += kDigits[c & 15];
        }
    }
    line += '\n';
    return line;
}

// Opened for each line: several processes write to one file, and one that was moved away is made anew.
void append(const std::string& path, std::string_view line) {
    auto file = open_for_append(path);
    // The mutex orders the threads of one process; flock does so between processes. If the file
    // can't be opened or locked, the line is dropped.
    if (!file || ::flock(file->get(), LOCK_EX) != 0) return;
    (void)write_all(file->get(), line);
}

}  // namespace

namespace trace_detail {

std::atomic<bool> on{false};

bool wanted(std::string_view scope) {
    Trace& trace = state();
    std::lock_guard lock(trace.mutex);
    if (trace.scopes.empty()) return true;
    // Names must match whole, without the blanks around them: "http, mcp" lets "mcp" through but
    // not "mc".
    for (std::string_view item : split(trace.scopes, ','))
        if (item = trim(item); !item.empty() && item == scope) return true;
    return false;
}

void write(std::string_view scope, std::string_view text) {
    // Shaped before the lock, so that other threads wait for the writing alone.
    std::string line = shown_line(scope, text);
    Trace& trace = state();
    std::lock_guard lock(trace.mutex);
    // stop_trace may have come between the caller's test and the lock.
    if (!on) return;
    if (trace.to_stderr) (void)write_all(STDERR_FILENO, line);
    if (!trace.path.empty()) append(trace.path, line);
}

}  // namespace trace_detail

void start_trace() {
    bool silent = false;
    std::string path = wanted_path(silent);
    bool to_stderr = is_wish(std::getenv("ZELK_TRACE_STDERR"));
    if (silent || (path.empty() && !to_stderr)) return;
    // Kept until the block below has released the mutex: trace() takes it again, and a std::mutex
    // can't be locked twice by one thread.
    Error trouble;
    {
        Trace& trace = state();
        std::lock_guard lock(trace.mutex);
        // While the trace is on, another start changes nothing.
        if (trace_detail::on) return;
        if (!path.empty()) {
            make_folders_above(path, 0700);
            // Opened here to find out whether it works and to empty it if it's too large; append
            // opens it again for its lines.
            auto file = open_for_append(path);
            struct stat status;
            if (!file) {
                trouble = file.error();
                // Without a file the trace goes on to standard error if that was asked for;
                // otherwise `on` stays false.
                path.clear();
            } else if (::fstat(file->get(), &status) == 0 && status.st_size > kLargestFile) {
                (void)::ftruncate(file->get(), 0);
            }
        }
        const char* scopes = std::getenv("ZELK_TRACE_SCOPES");
        trace.path = path;
        trace.scopes = trim(scopes ? scopes : "");
        trace.to_stderr = to_stderr;
        trace_detail::on = !path.empty() || to_stderr;
    }
    if (!trouble.name.empty()) trace("core", "no trace file: {}", trouble.name);
}

void stop_trace() {
    Trace& trace = state();
    // Waits for a line that is being written; once this returns, no other follows.
    std::lock_guard lock(trace.mutex);
    trace_detail::on = false;
}

}  // namespace zelk
