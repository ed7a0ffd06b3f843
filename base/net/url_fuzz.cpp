/*
 * Feeds arbitrary bytes to the address readers and aborts when a round trip changes something; the
 * first three calls only have to return.
 */
#include <cstdlib>

#include "base/net/proxy.h"
#include "base/net/url.h"

// What was read as an address reads the same again from its own text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    (void)zelk::parse_proxy(text);
    (void)zelk::has_malformed_authority(text);
    (void)zelk::host_length(text);
    // Compares decoded texts, because the codes may change: "%2f" comes back as "%2F".
    if (auto decoded = zelk::percent_decode(text);
        decoded && zelk::percent_decode(zelk::percent_encode(*decoded)) != *decoded)
        std::abort();
    auto url = zelk::Url::parse(text);
    if (!url) return 0;
    auto again = zelk::Url::parse(url->text());
    // The user info isn't compared, since text() leaves it out.
    if (!again || again->text() != url->text() || again->host != url->host || again->port != url->port)
        std::abort();
    return 0;
}
