#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace zelk::test {

extern std::atomic<int> all_syncs;  // of files and folders, by this process
extern thread_local int own_syncs;  // that this thread waited for

// This process is killed right before so many more changes of files, whichever they are.
void die_before_change(size_t number);

// Records every change that this process makes below a folder, and plays back in what state a disk may be
// when the power fails. What was synced is there. Of the rest, names came to be in their order, up to some
// moment; of each file, any page may be there as any write since the last sync left it, and its size
// likewise.
class RecordedDisk {
public:
    explicit RecordedDisk(const std::string& folder);  // which stands; one at a time
    ~RecordedDisk();
    RecordedDisk(const RecordedDisk&) = delete;
    RecordedDisk& operator=(const RecordedDisk&) = delete;

    size_t now() const;                 // how many changes there were
    std::vector<size_t> syncs() const;  // the moments right before and behind each
    void stop();

    // Writes that state into an empty folder. `chance`: 0 leaves nothing that wasn't synced, 1 all of it, any
    // other number something between.
    void leave(size_t moment, unsigned chance, const std::string& folder) const;

    struct Impl;

private:
    std::unique_ptr<Impl> impl_;
};

}  // namespace zelk::test
