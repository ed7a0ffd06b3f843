#pragma once
#include <chrono>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// The process that has the voice models in memory: it begins with the first question. Any thread may ask,
// `members` as in `"cmd":"stt"`; they are answered one by one. Errors tell why, for the trace.
Result<json::Document> ask_voice_worker(std::string_view members, std::chrono::milliseconds time,
                                        const Cancel& cancel);
void stop_voice_worker();

// A private file with sound for or from the worker, gone with this.
class SoundFile {
public:
    static Result<SoundFile> make(std::string_view kind, std::string_view bytes);
    SoundFile(SoundFile&&) = default;
    SoundFile& operator=(SoundFile&&) = delete;
    ~SoundFile() {
        if (cache_) (void)cache_.remove_file(name_);
    }
    const std::string& path() const { return path_; }

    static void remove_lost();  // those of processes that were killed

private:
    SoundFile(Folder cache, std::string name) : cache_(std::move(cache)), name_(std::move(name)) {}
    Folder cache_;
    std::string name_, path_;
};

}  // namespace zelk::app
