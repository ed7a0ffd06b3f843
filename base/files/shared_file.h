#pragma once
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace zelk {

// A private file that several processes change: nobody else reads it to change it from open() to the end of
// this value. The lock lies beside it, as "NAME.lock".
class SharedFile {
public:
    // A missing file is an empty text. LockBusy after a few seconds; one that can't be read is an error, and
    // is never written over.
    static Result<SharedFile> open(const Folder& folder, std::string_view name, size_t max_bytes = 16 << 20,
                                   const Cancel& cancel = Cancel::never());
    const std::string& text() const { return text_; }
    // It is the old text or this one at every moment. On an error text() stays what it was.
    Result<void> replace(std::string_view text);

private:
    SharedFile(Folder folder, std::string name, FileLock lock, std::string text)
        : folder_(std::move(folder)),
          name_(std::move(name)),
          lock_(std::move(lock)),
          text_(std::move(text)) {}

    Folder folder_;
    std::string name_;
    FileLock lock_;
    std::string text_;
};

}  // namespace zelk
