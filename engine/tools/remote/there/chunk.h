#pragma once
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "base/files/fd.h"
#include "engine/tools/remote/there/manifest.h"
#include "engine/tools/remote/there/selection.h"

namespace zelk::tools::remote {

// Some of what a push sends, packed into a file without a name.
struct Chunk {
    Fd file;
    uint64_t size = 0;
    // As they were sent. One that is gone by now isn't among them; one that somebody writes all the time
    // won't count as unchanged the next time.
    std::vector<std::pair<const LocalFile*, FileState>> sent;
};

struct SyncText {
    std::string name, text;
};

// AccessDenied and other errors of files, with the path that they are about as their text.
Result<Chunk> pack_chunk(const Folder& state, const Folder& root, std::span<const LocalFile* const> files,
                         const std::vector<SyncText>& texts, const Cancel& stop);

// What the file is now. An error where it can't be read.
Result<FileState> read_state(const Folder& root, const LocalFile& file);

}  // namespace zelk::tools::remote
