/*
 * Keeps a log of hook runs, one JSON object on each line, and reads its last lines back. A run
 * becomes a line with its decision as a word and its reason redacted and shortened, which is
 * appended under a file lock. When the log has grown too large it takes the place of the older
 * one, so there are two files at most, and reading joins them with the older first. The keys that
 * are written and those that are read have to stay the same, or lines will count as unreadable.
 */
#include "engine/extensions/hooks/run_log.h"

#include <fcntl.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/extensions/hooks/answer.h"

namespace zelk::extensions {
namespace {

constexpr std::string_view kLog = "hooks.jsonl", kOlderLog = "hooks.jsonl.1";
// 1 MiB. The size is looked at before a line is added, so the file may end up longer by the last
// line.
constexpr off_t kLargest = 1 << 20;
// 16 MiB for each of the two files, far above the size at which the log is changed for a new one.
constexpr size_t kMostReadBytes = 16 << 20;

std::optional<std::string> if_any(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(text);
}

std::string log_line(const HookEventRecord& record, const HookRunResult& result) {
    constexpr size_t kMostReason = 200;
    std::string line;
    json::Writer out(line);
    out.begin_object().member("time_ms", wall_ms()).member("event", event_name(record.event));
    write_or_null(out, "match", if_any(record.match_target));
    out.member("surface", surface_word(record.surface));
    write_or_null(out, "session_id", record.session_id);
    out.member("ran", result.ran).member("decision", decision_word(result));
    write_or_null(out, "decided_by", if_any(result.decided_by));
    // Secrets are redacted before the cut: a secret cut in half might no longer be recognized, and
    // its first part would stay in the log.
    write_or_null(out, "reason",
                  if_any(std::string(first_characters(redact_secrets(result.reason), kMostReason))));
    out.key("changed").begin_array();
    for (const HookNotice& notice : result.notices)
        if (notice.kind == HookNotice::Kind::trust_changed) out.value(notice.label);
    out.end_array().member("notices", result.notices.size()).end_object();
    return line += '\n';
}

Result<void> append_line(std::string_view line) {
    const Folder state = TRY(open_state_folder(StateUse::write));
    const Folder logs = TRY(state.folder("logs", Folder::Mode::any, true));
    // Waits for nobody: while another process has the lock this fails and the line is dropped. The
    // lock also covers the rename, since two processes that both found the log too large would
    // otherwise rename in turn, and the second would replace the full older log with a nearly
    // empty one.
    const FileLock lock = TRY(FileLock::take(logs, std::string(kLog) + ".lock", Deadline::in_ms(0)));
    // At exactly 1,048,576 bytes the log stays, with one more it moves. What had the older name
    // before is lost, and the open below creates a new file.
    if (const auto status = logs.status(kLog); status && status->st_size > kLargest)
        TRY(logs.rename(kLog, kOlderLog));
    const Fd file = TRY(logs.file(kLog, O_WRONLY | O_APPEND | O_CREAT));
    return write_all(file.get(), line);
}

// Nothing when a key is missing or holds something else.
std::optional<HookLogEntry> read_entry(json::Value line) {
    // Each look at a key can only turn this to false. The entry is filled in to its end all the
    // same, with empty texts and zeros, and is thrown away at the return if anything was wrong.
    bool fine = line.is(json::Kind::object);
    auto text = [&](std::string_view key) {
        fine &= line[key].is(json::Kind::string);
        return std::string(line[key].text());
    };
    auto optional = [&](std::string_view key) -> std::optional<std::string> {
        // The writer puts null for an empty text, so null is a proper value here and not a broken
        // line.
        if (line[key].is(json::Kind::null)) return std::nullopt;
        return text(key);
    };
    auto count = [&](std::string_view key) {
        fine &= line[key].unsigned_().has_value();
        return line[key].unsigned_().value_or(0);
    };
    const auto time = line["time_ms"].integer();
    fine &= time.has_value();
    HookLogEntry entry{.time_ms = time.value_or(0),
                       .event = text("event"),
                       .surface = text("surface"),
                       .decision = text("decision"),
                       .match = optional("match"),
                       .session_id = optional("session_id"),
                       .decided_by = optional("decided_by"),
                       .reason = optional("reason"),
                       .ran = count("ran"),
                       .notices = count("notices")};
    return fine ? std::optional(std::move(entry)) : std::nullopt;
}

}  // namespace

// A cancel goes before any decision that was already made. "continue" appears only without a
// decision, when a hook gave a text to go on with.
std::string_view decision_word(const HookRunResult& result) {
    if (result.cancelled) return "cancelled";
    switch (result.decision) {
        case HookRunResult::Decision::allow: return "allow";
        case HookRunResult::Decision::ask: return "ask";
        case HookRunResult::Decision::deny: return "deny";
        case HookRunResult::Decision::none: break;
    }
    return result.continue_text ? "continue" : "proceed";
}

void log_hook_run(const HookEventRecord& record, const HookRunResult& result) {
    if (state_folder().empty()) return trace("hooks", "there is no home folder for the run log");
    if (auto written = append_line(log_line(record, result)); !written)
        trace("hooks", "a run isn't in the log: {}", written.error().name);
}

std::string hook_log_path() { return state_path("logs/" + std::string(kLog)); }

Result<HookLog> read_hook_log(uint64_t most) {
    std::string text;
    // The older file comes first, so that the joined lines run from the oldest to the newest.
    for (std::string_view name : {kOlderLog, kLog}) {
        auto file = read_file(state_path("logs/" + std::string(name)), kMostReadBytes);
        // A missing file is usual, before the first run or the first rename; any other error ends
        // the reading.
        if (!file && file.error() != "FileNotFound") return std::unexpected(std::move(file).error());
        // The added line end keeps an unfinished last line from running into the next file's
        // first. The empty lines this makes are erased before the counting.
        if (file) text += *file + "\n";
    }
    std::vector<std::string_view> lines = split(text, '\n');
    std::erase(lines, "");
    HookLog log;
    // Of 10 lines with `most` 3 it starts at 7 and reads 7, 8 and 9; a `most` above the number of
    // lines starts at 0. Unreadable lines use up places, so there may be fewer entries than asked
    // for.
    for (size_t i = lines.size() - std::min<uint64_t>(most, lines.size()); i < lines.size(); ++i) {
        const auto line = json::Document::parse(std::string(lines[i]));
        auto entry = line ? read_entry(line->root()) : std::nullopt;
        if (entry)
            log.entries.push_back(*std::move(entry));
        else
            ++log.unreadable;
    }
    return log;
}

}  // namespace zelk::extensions
