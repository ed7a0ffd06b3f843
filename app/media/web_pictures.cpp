/*
 * Fetches a picture by address, checks it and decodes it at a reduced size; separately remembers
 * which addresses a search gave. load_web_picture refuses as early as it can: by the transfer
 * limits in fetch, then by the first bytes, then by the stated dimensions, and only then decodes.
 * The remembered addresses are one set for the whole process behind a mutex, written by
 * note_found_pictures and read by is_found_picture.
 */
#include "app/media/web_pictures.h"

#include <sys/stat.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/image_type.h"
#include "base/net/redirect.h"
#include "base/text/ascii.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 12 << 20;
constexpr uint32_t kMostPixels = 4096;
constexpr float kShownWidth = 1120, kShownHeight = 520;

struct Fetched {
    std::string body;
    Phrase problem;  // empty: none
};
Fetched fetch(const std::string& address, const Cancel& stop) {
    constexpr Phrase kUnavailable = "Image unavailable"_t;
    auto url = Url::parse(address);
    if (!url) return {{}, kUnavailable};
    http::Request request;
    request.url = std::move(*url);
    request.limits.total = Deadline::in_ms(20'000);
    request.limits.body_bytes = kMostBytes;
    int hops = 0;
    // Asked at each redirect, with the count kept in hops: the fourth passes, the fifth fails.
    const http::RedirectRule rule = [&](const Url&, Url&) -> Result<void> {
        constexpr int kMostHops = 4;
        return ++hops > kMostHops ? Result<void>(fail("TooManyRedirects")) : Result<void>();
    };
    auto response = http::send_following(http::Client::shared(), request, rule, stop);
    if (!response && response.error().error == "BodyTooLarge") return {{}, "Image too large (12 MB limit)"_t};
    if (!response || response->status != 200 || response->body.empty()) return {{}, kUnavailable};
    return {std::move(response->body), {}};
}

bool has_picture_signature(std::string_view bytes) {
    using namespace std::string_view_literals;
    // The sv literals keep the zero bytes inside them. A plain C string would end at the first
    // one, and a pattern that starts with zero would become empty and match everything.
    return !image_type(bytes).empty() ||
           std::ranges::any_of(
               std::initializer_list<std::string_view>{"BM"sv, "\0\0\1\0"sv, "II*\0"sv, "MM\0*"sv},
               [&](std::string_view start) { return bytes.starts_with(start); });
}

struct Found {
    std::mutex mutex;
    // std::less<> lets contains take a string_view without building a string.
    std::set<std::string, std::less<>> addresses;
};
Found& found() {
    static Found all;
    return all;
}

}  // namespace

Result<ui::Image> load_web_picture(const std::string& address, const Cancel& stop) {
    Fetched fetched = fetch(address, stop);
    if (!fetched.problem.empty()) return fail("PictureUnavailable", fetched.problem);
    if (!has_picture_signature(fetched.body)) return fail("NotAnImage", "Invalid image"_t);
    const auto refused = fail("NotAnImage", "Unsupported or oversized image"_t);
    float scale = 1;
    // scale starts as a factor and ends as the longer side in pixels. 4000 by 3000 gives min(0.28,
    // 0.173, 1), and times 4000 that is 693. Where no size can be read, 1120 is asked for.
    if (const auto size = image_size(fetched.body)) {
        if (std::max(size->width, size->height) > kMostPixels) return refused;
        scale = std::min({kShownWidth / float(std::max(size->width, 1u)),
                          kShownHeight / float(std::max(size->height, 1u)), 1.f});
        scale *= float(std::max(size->width, size->height));
    }
    auto image = ui::Image::decode(fetched.body, scale > 1 ? int(scale) : int(kShownWidth));
    if (!image) return refused;
    return image;
}

void note_found_pictures(const std::vector<std::string>& addresses) {
    constexpr size_t kMost = 4096;
    std::lock_guard lock(found().mutex);
    // Dropped as a whole once it has passed 4096, before the new ones go in: what was just found
    // is kept, and earlier finds count as unknown again.
    if (found().addresses.size() > kMost) found().addresses.clear();
    found().addresses.insert(addresses.begin(), addresses.end());
}

bool is_found_picture(std::string_view address) {
    std::lock_guard lock(found().mutex);
    return found().addresses.contains(address);
}

}  // namespace zelk::app
