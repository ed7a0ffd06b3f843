/*
 * Keeps prompts as JSON lines in one file shared by all workspaces, and recalls the newest ones of
 * a workspace. Reading and saving both load the file's tail and go through its lines from the end.
 * Saving holds a lock file while it cuts off an unfinished line, skips a repetition, appends and
 * syncs, and rewrites the file when it has grown beyond its limit. PromptSaver puts this on a
 * thread that lives as long as prompts are waiting; its mutex guards the queue, the flags and the
 * failure.
 */
#include "engine/tui/composer/prompt_history.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/base64.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::tui {
namespace {

using std::string_view;

constexpr const char* kFile = "history.jsonl";
constexpr size_t kLongestLine = 256 << 10, kLargestFile = 1 << 20, kMostKept = 1000, kMostRecalled = 100;

struct Entry {
    string_view workspace;  // good until the next line is read
    std::string text;
};

std::optional<std::string> read_text(json::Value value) {
    if (auto text = value.string()) return std::string(*text);
    // What isn't UTF-8 can't be a JSON string.
    if (value.size() != 2 || value["encoding"].text() != "base64") return std::nullopt;
    auto bytes = from_base64(value["data"].text());
    // write_entry turns to base64 only for text that isn't UTF-8, so an entry whose bytes decode
    // to UTF-8 is refused.
    return bytes && !is_utf8(*bytes) ? std::move(bytes) : std::nullopt;
}

std::optional<Entry> read_entry(json::Document& document, string_view line) {
    // This limit leaves out the line feed and save_prompt counts it, so both allow the same
    // longest line: 262143 bytes and a line feed.
    if (line.empty() || line.size() >= kLongestLine || !document.read(line)) return std::nullopt;
    json::Value root = document.root();
    auto workspace = root["workspace_root"].string();
    if (root.size() != 4 || root["schema_version"].integer() != 1 || !root["timestamp_ms"].integer() ||
        !workspace) {
        return std::nullopt;
    }
    auto text = read_text(root["text"]);
    if (!text) return std::nullopt;
    return Entry{*workspace, std::move(*text)};
}

// Most lines of other workspaces are known by their bytes.
bool may_be_of(string_view line, string_view workspace) {
    constexpr string_view kKey = R"("workspace_root":")";
    // Only a plain value that differs rules a line out. A missing key or a backslash in the value
    // leaves the decision to read_entry, since an escaped workspace doesn't match byte for byte.
    size_t start = line.find(kKey);
    if (start == string_view::npos) return true;
    string_view value = line.substr(start + kKey.size());
    value = value.substr(0, value.find('"'));
    return value == workspace || value.find('\\') != string_view::npos;
}

std::string write_entry(string_view workspace, string_view text) {
    std::string line;
    json::Writer out(line, json::Writer::Style::store);
    out.begin_object().member("schema_version", 1).member("timestamp_ms", wall_ms());
    out.member("workspace_root", workspace).key("text");
    if (is_utf8(text))
        out.value(text);
    else
        out.begin_object().member("encoding", "base64").member("data", base64(text)).end_object();
    out.end_object();
    return line + '\n';
}

// One that came back from a backup may be anybody's to read: it is private from now on.
Result<Fd> open_to_write(const Folder& folder) {
    auto file = folder.file(kFile, O_RDWR | O_CREAT, 0600, true);
    if (file || file.error() != "PrivateStatePermissionsUnsupported") return file;
    // Opened without the demand for privacy, narrowed through the descriptor, and then opened with
    // the demand again, so that the check sees the new mode.
    const Fd readable = TRY(folder.file(kFile, O_RDWR));
    if (::fchmod(readable.get(), 0600) != 0) return file;
    return folder.file(kFile, O_RDWR, 0600, true);
}

// The end of the file, from the start of a line. It is never much longer than what is read here.
struct Tail {
    std::string bytes;
    size_t offset{};  // where they start in the file
};
Result<Tail> read_tail(int fd) {
    struct stat status{};
    if (fstat(fd, &status) != 0) return fail_errno(errno);
    // At most the last 2 MiB are read: a file of 3 MiB gives an offset of 1 MiB.
    size_t size = static_cast<size_t>(status.st_size), length = std::min(size, 2 * kLargestFile);
    Tail tail{std::string(length, '\0'), size - length};
    for (size_t got = 0; got < length;) {
        ssize_t count =
            pread(fd, tail.bytes.data() + got, length - got, static_cast<off_t>(tail.offset + got));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail_errno(errno);
        if (count == 0) return fail("PromptHistoryWriteFailed");
        got += static_cast<size_t>(count);
    }
    if (tail.offset) {
        // The read may begin inside a line, so everything through the first line feed goes. The
        // offset moves along, because save_prompt takes offset plus size as the place to write.
        size_t cut = std::min(tail.bytes.find('\n') + 1, length);
        tail.bytes.erase(0, cut);
        tail.offset += cut;
    }
    return tail;
}

// The lines, the newest first, until `take` has enough. One without a line feed at its end was cut short.
template <typename Take>
void lines_from_end(string_view bytes, Take take) {
    // For "a\nb\nc" this gives b, then a, and never c. At the first line before is npos, and
    // before + 1 wraps to 0.
    for (size_t end = bytes.rfind('\n'); end != string_view::npos;) {
        size_t before = end == 0 ? string_view::npos : bytes.rfind('\n', end - 1);
        if (!take(bytes.substr(before + 1, end - before - 1))) return;
        end = before;
    }
}

std::vector<std::string> newest(string_view bytes, string_view workspace, size_t most) {
    std::vector<std::string> prompts;
    json::Document document;
    lines_from_end(bytes, [&](string_view line) {
        if (!may_be_of(line, workspace)) return true;
        auto entry = read_entry(document, line);
        // may_be_of lets doubtful lines through, so the decoded workspace decides. It must be
        // compared before the document reads the next line, which ends the view.
        if (entry && entry->workspace == workspace) prompts.push_back(std::move(entry->text));
        return prompts.size() < most;
    });
    std::ranges::reverse(prompts);
    return prompts;
}

// The newest lines that may stay, without those that nobody can read.
std::string compacted(string_view bytes) {
    std::vector<string_view> lines;
    size_t size = 0;
    json::Document document;
    lines_from_end(bytes, [&](string_view line) {
        if (!read_entry(document, line)) return true;
        // Each line counts with its line feed. Collecting stops at 1 MiB or at 1000 lines,
        // whichever comes first.
        size += line.size() + 1;
        if (size > kLargestFile) return false;
        lines.push_back(line);
        return lines.size() < kMostKept;
    });
    std::string out;
    for (size_t i = lines.size(); i-- > 0;) out.append(lines[i]) += '\n';
    return out;
}

}  // namespace

Result<std::vector<std::string>> read_prompts(string_view workspace) {
    Folder state = TRY(open_state_folder(StateUse::read));
    if (!state) return {};
    auto file = state.file(kFile, O_RDONLY, 0600, true);
    if (!file && file.error() == "FileNotFound") return {};
    if (!file) return std::unexpected(file.error());
    Tail tail = TRY(read_tail(file->get()));
    return newest(tail.bytes, workspace, kMostRecalled);
}

Result<void> save_prompt(string_view workspace, string_view text) {
    std::string line = write_entry(workspace, text);
    if (line.size() > kLongestLine) return {};
    Folder state = TRY(open_state_folder(StateUse::write));
    // Held from before the tail is read until the function returns; otherwise two processes could
    // find the same end of the file and write over each other's line.
    auto lock = FileLock::take(state, "history.lock", Deadline::in_ms(2000));
    if (!lock && lock.error() == "LockBusy") return fail("PromptHistoryLockBusy");
    if (!lock) return std::unexpected(lock.error());
    before_durable_change();
    Fd file = TRY(open_to_write(state));
    Tail tail = TRY(read_tail(file.get()));
    // A writer that was killed leaves half a line.
    tail.bytes.resize(tail.bytes.rfind('\n') + 1);
    size_t size = tail.offset + tail.bytes.size();
    if (ftruncate(file.get(), static_cast<off_t>(size)) != 0) return fail_errno(errno);
    std::vector<std::string> last = newest(tail.bytes, workspace, 1);
    if (!last.empty() && last[0] == text) return {};
    TRY(write_all_at(file.get(), line, size));
    if (fsync(file.get()) != 0) return fail("PromptHistoryWriteFailed");
    if (size + line.size() <= kLargestFile) return {};
    if (auto replaced = replace_file(state, kFile, compacted(tail.bytes + line)); !replaced) {
        trace("history", "not compacted: {}", replaced.error().name);  // the prompt itself is safe
    }
    return {};
}

void PromptSaver::save(std::string text) {
    std::unique_lock lock(mutex_);
    waiting_.push_back(std::move(text));
    // A running worker finds the prompt on its next round. Otherwise working_ is set before the
    // lock goes, so that one caller alone gets to join and replace thread_.
    if (working_) return;
    working_ = true;
    lock.unlock();
    thread_.join();  // it has nothing more to do
    // If no thread can be started, the prompts are saved right here and the caller waits for it.
    if (auto thread = Thread::start("history", [this] { work(); }))
        thread_ = std::move(*thread);
    else
        work();
}

std::string PromptSaver::take_failure() {
    std::lock_guard lock(mutex_);
    return std::exchange(failure_, {});
}

void PromptSaver::work() {
    while (true) {
        std::vector<std::string> prompts;
        {
            std::lock_guard lock(mutex_);
            prompts = std::exchange(waiting_, {});
            // The empty queue and working_ are settled under one lock: a prompt that save adds is
            // either seen here, or finds working_ false and starts a new thread.
            if (prompts.empty()) {
                working_ = false;
                return;
            }
        }
        // Saving runs without the mutex, so that save can queue more prompts while the disk or the
        // lock file is slow.
        for (const std::string& prompt : prompts) {
            auto saved = save_prompt(workspace_, prompt);
            std::lock_guard lock(mutex_);
            // Only the first failure in a row is noted: two failures, a success and a failure set
            // failure_ twice.
            if (!saved && !failed_) failure_ = saved.error().name;
            failed_ = !saved;
        }
    }
}

}  // namespace zelk::tui
