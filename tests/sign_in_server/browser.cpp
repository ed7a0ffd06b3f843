/*
 * Plays a browser that signs in as a given person: it adds "as" to the address and follows
 * Location by hand, for at most 10 requests. The visit keeps the last address, status and page,
 * and a failure returns what was reached so far.
 */
#include "base/net/http_client.h"
#include "base/net/redirect.h"
#include "tests/sign_in_server/sign_in_server.h"

namespace zelk::test {
namespace {

constexpr int kMostHops = 10, kMostTime = 20'000;

}  // namespace

Visit browse(std::string_view address, std::string_view person, bool reaches_us) {
    Visit visit{.address = std::string(address)};
    visit.address += (address.contains('?') ? "&as=" : "?as=") + std::string(person);
    for (int hop = 0; hop < kMostHops; ++hop) {
        auto url = Url::parse(visit.address);
        if (!url) return visit;
        http::Request request{.url = *url, .limits = {.total = Deadline::in_ms(kMostTime)}, .reuse = false};
        auto response = http::Client::shared().send(request, Cancel::never());
        if (!response) return visit;
        visit.status = response->status;
        visit.page = response->body;
        const std::string_view next = response->header("Location");
        if (next.empty()) return visit;
        visit.address = next;
        // The address it was sent to is noted, but not fetched.
        if (!reaches_us) return visit;
    }
    return visit;
}

}  // namespace zelk::test
