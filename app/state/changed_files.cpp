#include "app/state/changed_files.h"

#include <algorithm>

#include "app/state/transcript.h"
#include "base/json/json.h"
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

void add_call(std::vector<TouchedFile>& files, const ToolCallItem& call) {
    const bool changes =
        call.kind == "edit" || call.kind == "move" || call.kind == "delete" || !call.diffs.empty();
    const std::string path = changes ? path_of(call) : std::string();
    if (path.empty()) return;
    auto file = std::ranges::find(files, path, &TouchedFile::path);
    if (file == files.end()) file = files.insert(files.end(), TouchedFile{.path = path});
    const LineTotals lines = count_lines(call);
    file->lines.added += lines.added;
    file->lines.removed += lines.removed;
    file->running = !call.ended();
    file->failed = call.status == "failed";
    file->deleted = call.kind == "delete";
}

}  // namespace

const std::vector<TouchedFile>& TouchedFiles::of(const ThreadState& thread) {
    if (thread_ != thread.id || over_ > thread.items.size()) *this = {}, thread_ = thread.id;
    const size_t before = over_;
    for (; over_ < thread.items.size(); ++over_) {
        const auto* call = std::get_if<ToolCallItem>(&thread.items[over_]);
        if (call && !call->ended()) break;
        if (call) add_call(known_, *call);
    }
    if (over_ == before && over_ == thread.items.size()) return files_;  // nothing is new
    files_ = known_;
    for (size_t i = over_; i < thread.items.size(); ++i)
        if (const auto* call = std::get_if<ToolCallItem>(&thread.items[i])) add_call(files_, *call);
    return files_;
}

}  // namespace zelk::app
