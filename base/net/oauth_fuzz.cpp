/*
 * Feeds one made-up HTTP answer to the readers for tokens, metadata, device codes and claims, and
 * aborts when something they accept breaks a promise: printable ASCII, the expected issuer, a URL
 * that parses, or times that aren't too short.
 */
#include <cstdlib>

#include "base/net/oauth.h"

using namespace zelk;

// Whatever an issuer answers: what is taken from it can stand in a header, a terminal and an address.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    http::Response response;
    // Gives 200 to 550 in steps of 50, so a first byte of 11 means 3 * 50 + 200 = 350.
    response.status = 200 + data[0] % 8 * 50;
    response.body.assign(reinterpret_cast<const char*>(data + 1), size - 1);
    auto answer = oauth::read_answer(response);
    if (!answer) {
        for (char c : answer.error().text)
            if (c < 0x20 || c > 0x7e) std::abort();
    } else if (auto tokens = oauth::read_tokens(*answer)) {
        for (char c : tokens->access.reveal())
            if (c < 0x20 || c > 0x7e) std::abort();
        if (tokens->access.empty() || tokens->expires_in_s.value_or(1) < 1) std::abort();
    }
    if (auto metadata = oauth::read_metadata(response, "i"); metadata && metadata->issuer != "i")
        std::abort();
    if (auto code = oauth::read_device_code(response))
        if (!Url::parse(code->address) || code->interval_ms < 1000 || code->lasts_ms < 1000) std::abort();
    (void)oauth::token_claims(response.body);
    return 0;
}
