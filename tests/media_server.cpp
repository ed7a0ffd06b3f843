/*
 * Answers each request from a fixed list of paths, where the first match replies and ends the
 * call. The request is counted and stored under the mutex before any reply goes out, so a caller
 * that has its answer can already read both through the accessors.
 */
#include "tests/media_server.h"

#include "base/text/base64.h"

namespace zelk::test {

void MediaServer::answer(const http::ServerRequest& request, http::Responder& out) {
    ++asked_;
    {
        std::lock_guard lock(mutex_);
        last_ = request.target + "\n" + std::string(request.header("Authorization")) + "\n" + request.body;
    }
    const std::string_view target = request.target;
    if (target == "/picture") return void(out.reply(200, {}, picture));
    // Points at itself, so a client that follows redirects stops only by its own limit.
    if (target == "/again") return void(out.reply(302, {{"Location", "/again"}}, "x"));
    // Stands before the service paths, so the same words in the body make any of them fail.
    if (request.body.contains("refuse me"))
        return void(out.reply(400, {}, R"({"error":{"message":"No such thing."},"data":[{"url":"x"}]})"));
    if (target == "/openai/v1/images/generations" || target == "/xai/v1/images/generations")
        return void(out.reply(200, {}, R"({"data":[{"b64_json":")" + base64(picture) + R"("}]})"));
    if (target == "/openrouter/api/v1/chat/completions")
        return void(
            out.reply(200, {},
                      R"({"choices":[{"message":{"images":[{"image_url":{"url":"data:image/png;base64,)" +
                          base64(picture) + R"("}}]}}]})"));
    if (target == "/openai/v1/audio/speech") return void(out.reply(200, {}, "sound"));
    // Just the first page is an image with a thumbnail that can be fetched from here; the second
    // is a PDF, the third has no title or address.
    if (target.starts_with("/commons/w/api.php?"))
        return void(out.reply(
            200, {},
            R"({"query":{"pages":{"1":{"title":"File:A.png","imageinfo":[{"mime":"image/png","thumburl":")" +
                address() + R"(/picture","descriptionurl":"d","url":"o"}]},)" +
                R"("2":{"title":"B.pdf","imageinfo":[{"mime":"application/pdf","thumburl":"t"}]},)" +
                R"("3":{"imageinfo":[{"mime":"image/png"}]}}}})"));
    out.reply(404, {}, "not here");
}

}  // namespace zelk::test
