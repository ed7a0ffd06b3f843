/*
 * Keeps a mark for each path of the text last read or written, so that a later change can be
 * checked against it. wrote, recall and take_as_left store new text through read. The mutex guards
 * the map alone: files are read outside it, and nobody may call read while holding it, since read
 * locks it again.
 */
#include "engine/tools/files/seen_files.h"

#include "base/files/file.h"
#include "engine/tools/files/prepare_change.h"

namespace zelk::tools {

void SeenFiles::read(const std::string& path, std::string_view content) {
    const FileMark mark = FileMark::of(path, content);
    std::lock_guard lock(mutex_);
    files_.insert_or_assign(path, mark);
}

void SeenFiles::forget(const std::string& path) {
    std::lock_guard lock(mutex_);
    files_.erase(path);
}

void SeenFiles::recall(const std::string& path, int64_t at_ms) {
    {
        std::lock_guard lock(mutex_);
        if (files_.contains(path)) return;
    }
    const auto stamp = stamp_of(path);
    if (!stamp) return;
    // Compared in whole milliseconds: a change at 5'000'999'999 ns counts as 5000, so with at_ms
    // 5000 the text still passes for the one seen.
    if (stamp->changed_ns / 1'000'000 <= at_ms) {
        if (const auto content = read_file(path, kMaxFileSize)) read(path, *content);
        return;
    }
    std::lock_guard lock(mutex_);
    // It changed later, so the path counts as seen but with an empty mark. try_emplace keeps a
    // mark that another thread has set meanwhile.
    files_.try_emplace(path);
}

void SeenFiles::wrote(const PreparedChange& change, bool edit) {
    if (edit) {
        std::lock_guard lock(mutex_);
        const auto known = files_.find(change.path);
        // The old mark stays, so has_changed goes on telling of what the agent hasn't seen.
        if (known == files_.end() || known->second.content != change.before_hash) return;
    }
    read(change.path, change.content);
}

bool SeenFiles::has_changed(const PreparedChange& change) const {
    if (!change.before || change.unchanged) return false;
    std::lock_guard lock(mutex_);
    const auto known = files_.find(change.path);
    return known != files_.end() && known->second.content != change.before_hash;
}

std::map<std::string, FileMark> SeenFiles::all() const {
    std::lock_guard lock(mutex_);
    return files_;
}

Texts SeenFiles::as_known() const {
    Texts paths;
    for (const auto& [path, mark] : all())
        if (mark.untouched(path)) paths.push_back(path);
    return paths;
}

void SeenFiles::take_as_left(const Texts& known_before) {
    if (known_before.empty()) return;
    const auto files = all();
    for (const std::string& path : known_before) {
        const auto known = files.find(path);
        if (known == files.end() || known->second.untouched(path)) continue;
        if (const auto content = read_file(path, kMaxFileSize)) read(path, *content);
    }
}

}  // namespace zelk::tools
