/*
 * Feeds arbitrary bytes to the message parser and the content decoder behind it, the way a
 * connection would. The first byte picks the kind of message and the size of the pieces, the rest
 * is the input. It ends at the end of the message or of the input, or at the first error.
 */
#include <string>

#include "base/net/content_decoder.h"
#include "base/net/http_parser.h"

// An answer as a hostile server may send it, in pieces, with its body unpacked.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace zelk;
    if (size < 1) return 0;
    // A first byte of 200 gives kind 200 % 3 = 2 and pieces of 200 / 3 + 1 = 67 bytes. Pieces
    // range from 1 to 86 bytes.
    auto kind = static_cast<http::Parser::Kind>(data[0] % 3);
    size_t piece = data[0] / 3 + 1;
    std::string_view rest(reinterpret_cast<const char*>(data + 1), size - 1);
    http::Parser parser(kind, 4096);
    std::unique_ptr<http::ContentDecoder> decoder;
    size_t unpacked = 0;
    const http::ContentDecoder::Sink take = [&](std::string_view bytes) -> Result<void> {
        // Stops a small input that unpacks to more than 1 MiB.
        if ((unpacked += bytes.size()) > 1 << 20) return fail("BodyTooLarge");
        return {};
    };
    const http::Parser::BodySink body = [&](std::string_view bytes) {
        return decoder ? decoder->add(bytes, take) : take(bytes);
    };
    std::string unread;
    while (!parser.done()) {
        if (rest.empty()) {
            (void)parser.end_of_input();
            break;
        }
        unread += rest.substr(0, piece);
        rest.remove_prefix(std::min(piece, rest.size()));
        bool had_head = parser.has_head();
        auto used = parser.add(unread, body);
        if (!used) break;
        // Bytes that the parser left stay in front of the next piece, as add demands.
        unread.erase(0, *used);
        // True once, between head and body, so the decoder is in place before the first body byte.
        if (!had_head && parser.has_head()) {
            auto made =
                http::ContentDecoder::make(http::find_header(parser.head().headers, "Content-Encoding"));
            if (!made) break;
            decoder = std::move(*made);
        }
    }
    return 0;
}
