/*
 * Keeps two writers out of overlapping folders: `take` waits until no held path contains the new
 * one or lies in it, and the end of a Claim removes its path and wakes all who wait.
 */
#include "background/crew/folder_claims.h"

#include <algorithm>

#include "base/files/resolve_path.h"

namespace zelk::background {

FolderClaims::Claim::~Claim() {
    if (!claims_) return;
    std::lock_guard lock(claims_->mutex_);
    claims_->held_.erase(std::ranges::find(claims_->held_, path_));
    claims_->changed_.notify_all();
}

FolderClaims& FolderClaims::of_process() {
    static FolderClaims claims;
    return claims;
}

Result<FolderClaims::Claim> FolderClaims::take(const std::string& folder, const Cancel& stop,
                                               const std::function<void()>& waits) {
    // Links are resolved first, so that two names of one folder collide.
    std::string path = real_path(folder).value_or(folder);
    std::unique_lock lock(mutex_);
    auto is_free = [&] {
        return std::ranges::none_of(held_, [&](const std::string& other) {
            return is_inside(other, path) || is_inside(path, other);
        });
    };
    if (!is_free() && waits) {
        // The callback runs without the lock, so others can give folders back meanwhile; the wait
        // below looks again.
        lock.unlock();
        waits();
        lock.lock();
    }
    TRY(wait_until(lock, changed_, {}, stop, is_free));
    held_.push_back(path);
    return Claim(*this, std::move(path));
}

}  // namespace zelk::background
