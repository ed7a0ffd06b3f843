#pragma once
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// Who changes files in a folder keeps others from that folder, and from those in it and around it.
class FolderClaims {
public:
    class Claim {
    public:
        Claim(Claim&& other) noexcept
            : claims_(std::exchange(other.claims_, nullptr)), path_(std::move(other.path_)) {}
        ~Claim();

    private:
        friend class FolderClaims;
        Claim(FolderClaims& claims, std::string path) : claims_(&claims), path_(std::move(path)) {}
        FolderClaims* claims_;
        std::string path_;
    };
    static FolderClaims& of_process();

    // Waits for its turn; `waits` is called once, where there is somebody to wait for. Cancelled.
    Result<Claim> take(const std::string& folder, const Cancel& stop,
                       const std::function<void()>& waits = {});

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> held_;
};

}  // namespace zelk::background
