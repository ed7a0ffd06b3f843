#include "app/state/site_icons.h"

#include <unistd.h>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/image_type.h"
#include "base/net/redirect.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 200'000;
constexpr std::string_view kIcoStart("\0\0\1\0", 4);

// A small one: what unpacks to gigabytes is none.
bool is_picture(std::string_view bytes) {
    constexpr uint32_t kWidest = 2048;
    const auto size = image_size(bytes);
    return bytes.starts_with(kIcoStart) || (size && size->width <= kWidest && size->height <= kWidest);
}

std::string fetch(Url url, const Cancel& cancel) {
    url.target = "/favicon.ico";
    url.user_info.clear();
    http::Request request{.url = std::move(url)};
    request.limits.total = Deadline::in_ms(6000);
    request.limits.body_bytes = kMostBytes;
    auto allow = [](const Url&, Url&) -> Result<void> { return {}; };
    auto answer = http::send_following(http::Client::shared(), request, allow, cancel);
    return answer && answer->status == 200 && is_picture(answer->body) ? std::move(answer->body)
                                                                       : std::string();
}

}  // namespace

std::string site_icon_path(std::string_view address) {
    const auto url = Url::parse(address);
    if (!url || url->host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789.-") != url->host.npos)
        return {};
    return state_path("cache/favicons/" + url->authority() + ".ico");
}

void fetch_site_icon(std::string_view address, const Cancel& cancel) {
    const std::string path = site_icon_path(address);
    if (path.empty() || ::access(path.c_str(), F_OK) == 0) return;
    const std::string icon = fetch(*Url::parse(address), cancel);
    if (cancel.requested()) return;
    make_folders_above(path, 0700);
    if (auto kept = replace_user_file(path, icon); !kept)
        trace("links", "no icon kept: {}", kept.error().name);
}

}  // namespace zelk::app
