#include "background/crew/folder_claims.h"

#include <stdlib.h>

#include <algorithm>
#include <string_view>

namespace zelk::background {
namespace {

bool overlap(std::string_view a, std::string_view b) {
    if (a.size() > b.size()) std::swap(a, b);
    return b.starts_with(a) && (a.size() == b.size() || a.ends_with('/') || b[a.size()] == '/');
}

}  // namespace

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
    std::string path = folder;
    if (char* real = ::realpath(folder.c_str(), nullptr)) {
        path = real;
        ::free(real);
    }
    std::unique_lock lock(mutex_);
    auto is_free = [&] {
        return std::ranges::none_of(held_, [&](const std::string& other) { return overlap(other, path); });
    };
    if (!is_free() && waits) {
        lock.unlock();
        waits();
        lock.lock();
    }
    TRY(wait_until(lock, changed_, {}, stop, is_free));
    held_.push_back(path);
    return Claim(*this, std::move(path));
}

}  // namespace zelk::background
