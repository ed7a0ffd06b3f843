/*
 * Adds up, file by file, the lines that a task's tool calls added and removed. A cached part
 * covers the items before the first call that still runs; what follows is counted anew on a copy
 * of it. Undone turns, found by the number of the person's messages before a call, are left out.
 */
#include "app/state/changed_files.h"

#include <algorithm>

#include "app/state/transcript.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

LineTotals count_lines(const ToolCallItem& call) {
    LineTotals total;
    for (const DiffItem& diff : call.diffs) {
        const std::string before = diff.old_text.value_or("");
        for (const LineEdit& edit : diff_lines(split_lines(before), split_lines(diff.new_text))) {
            total.added += edit.kind == LineEdit::inserted;
            total.removed += edit.kind == LineEdit::deleted;
        }
    }
    if (!call.diffs.empty()) return total;
    // A call that says nothing of its change may at least have brought the file.
    if (auto input = json::Document::parse(call.raw_input))
        total.added = split_lines((*input)["content"].text()).size();
    return total;
}

std::string path_of(const ToolCallItem& call) {
    return !call.diffs.empty() && !call.diffs[0].path.empty() ? call.diffs[0].path : tool_call_subject(call);
}

// Whether the turn of the call was taken back. A turn may have several messages, but one record: the first's.
bool is_undone(const ThreadState& thread, size_t messages, std::string_view path) {
    // Records are keyed by message, from 0. With records 1 and 4 and three messages so far,
    // lower_bound(3) finds 4, and the one before it, 1, is the call's turn.
    const auto next = thread.checkpoints.lower_bound(messages);
    if (next == thread.checkpoints.begin()) return false;
    const CheckpointRecord& record = std::prev(next)->second;
    // The call may name a.txt from the folder /garden/sub, the record sub/a.txt from its root
    // /garden: both are made whole before they are compared.
    return record.undone && std::ranges::any_of(*record.undone, [&](const FileChange& change) {
               return normal_path(thread.folder, path) == join_path(record.root, change.path);
           });
}

void add_call(std::vector<TouchedFile>& files, const ToolCallItem& call, const ThreadState& thread,
              size_t messages) {
    const bool edits = is_one_of(call.kind, {"edit", "move", "delete"});
    const std::string path = edits || !call.diffs.empty() ? path_of(call) : std::string();
    if (path.empty() || is_undone(thread, messages, path)) return;
    const bool failed = call.status == "failed";
    const bool in_vain = failed && edits;  // a command that fails may have changed files before
    auto file = std::ranges::find(files, path, &TouchedFile::path);
    if (file == files.end()) {
        // A failed edit adds no file, but on a known one it still sets failed below.
        if (in_vain) return;
        file = files.insert(files.end(), TouchedFile{.path = path});
    }
    file->running = !call.ended();
    file->failed = failed;
    if (in_vain) return;
    const LineTotals lines = count_lines(call);
    file->lines.added += lines.added;
    file->lines.removed += lines.removed;
    // The last call that counts decides: an edit after a delete clears this again.
    file->deleted = call.kind == "delete";
}

}  // namespace

const std::vector<TouchedFile>& TouchedFiles::of(const ThreadState& thread) {
    std::vector<uint64_t> undone;
    for (const auto& [ord, record] : thread.checkpoints)
        if (record.undone) undone.push_back(ord);
    // The known sums can't be taken apart by turn, so another task, fewer items or another set of
    // undone turns starts the count from nothing.
    if (thread_ != thread.id || over_ > thread.items.size() || undone != undone_) {
        *this = {};
        thread_ = thread.id;
        undone_ = std::move(undone);
    }
    const size_t before = over_;
    for (; over_ < thread.items.size(); ++over_) {
        const TranscriptItem& item = thread.items[over_];
        const auto* call = std::get_if<ToolCallItem>(&item);
        // Its outcome is still open, so neither it nor what follows goes into the known part yet.
        if (call && !call->ended()) break;
        if (call) add_call(known_, *call, thread, messages_);
        messages_ += std::holds_alternative<UserMessage>(item);
    }
    if (over_ == before && over_ == thread.items.size()) return files_;  // nothing is new
    // From the known part, not the last answer: a running call with 3 added lines, asked about
    // twice, stays at 3 instead of 6.
    files_ = known_;
    size_t messages = messages_;
    for (size_t i = over_; i < thread.items.size(); ++i) {
        if (const auto* call = std::get_if<ToolCallItem>(&thread.items[i]))
            add_call(files_, *call, thread, messages);
        messages += std::holds_alternative<UserMessage>(thread.items[i]);
    }
    return files_;
}

}  // namespace zelk::app
