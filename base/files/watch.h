#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk {

// Tells a loop that polls descriptors which files have changed. One thread.
class FileWatch {
public:
    static Result<FileWatch> open();
    FileWatch(FileWatch&&) noexcept;
    FileWatch& operator=(FileWatch&&) noexcept;
    ~FileWatch();

    // An absolute path. A file: made, written, replaced or gone, also behind links. A folder: names that come
    // or go. It may be missing, with the folders above it. Where the kernel can't tell (file systems of other
    // machines, no watch left), it looks every two seconds.
    void add(const std::string& path);
    void remove(const std::string& path);

    int fd() const;                      // readable when changed() has something to do
    std::vector<std::string> changed();  // as added, each once; never waits

private:
    struct State;
    explicit FileWatch(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk
