#pragma once
#include <string>
#include <string_view>

#include "base/files/stamped_lock.h"
#include "base/json/json.h"

namespace zelk::background {

// A file in the state folder that keeps what an account gave us.
json::Document read_token_file(std::string_view name);  // empty when there is none or it can't be read

// To renew or replace it. All processes take the lock: most accounts take a token for a new one only once.
class TokenFile {
public:
    static Result<TokenFile> lock(std::string name, const Cancel& cancel);
    json::Document read() const;
    Result<void> write(std::string_view json);
    void stamp() { lock_.stamp(); }  // before and after each request

private:
    TokenFile(std::string name, Folder folder, StampedLock lock)
        : name_(std::move(name)), folder_(std::move(folder)), lock_(std::move(lock)) {}
    std::string name_;
    Folder folder_;
    StampedLock lock_;
};

}  // namespace zelk::background
