/*
 * A libFuzzer target for the parsers of provider answers. The first input byte picks a group of
 * them and the rest is the body they read. Most results are thrown away, as a crash or a sanitizer
 * report is the finding; only the refusal line is checked for what it says.
 */
#include <cstdint>
#include <cstdlib>

#include "base/text/utf8.h"
#include "engine/providers/account/documents.h"
#include "engine/providers/direct/google_errors.h"
#include "engine/providers/direct/subscription_models.h"
#include "engine/providers/errors.h"
#include "engine/providers/gateway/catalogue.h"
#include "engine/providers/gateway/diagnostics.h"

using namespace zelk;
using namespace zelk::providers;

// What providers answer besides a model's words: lists, figures and refusals. No refusal shows the key.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Without a first byte there is no choice to make, and `size - 1` would wrap.
    if (size == 0) return 0;
    const std::string body(reinterpret_cast<const char*>(data) + 1, size - 1);
    // The same byte also sets the status and `on_plan` in the last group, so those vary along with
    // the choice.
    switch (data[0] % 4) {
        case 0: (void)parse_gateway_models(body); break;
        case 1:
            (void)parse_codex_models(body);
            (void)parse_grok_models(body, body);
            break;
        case 2:
            // The account readers take a parsed document, so text that isn't JSON ends here.
            if (auto document = json::Document::parse(body)) {
                read_model_usage(document->root());
                (void)read_budget(document->root());
                (void)read_chatgpt_usage(document->root());
                (void)read_grok_usage(document->root());
            }
            break;
        default: {
            // Holds a slash and a quote, which JSON can write with a backslash, so the key can
            // stand in a body in more than one spelling.
            const Secret secrets[] = {Secret("k3y/\"s")};
            const std::string shown = readable_error_body(body, secrets);
            // Bytes that reach this group run from 3 to 255, so the status goes from 403 to 655,
            // past the usual HTTP range.
            const std::string line = refusal_line(400 + data[0], shown, 200);
            // Abort is how a broken rule reaches the fuzzer. The UTF-8 check catches a cut in the
            // middle of a character.
            if (line.size() > 200 || !is_utf8(line) || line.contains("k3y/\"s")) std::abort();
            (void)quota_window(body);
            (void)considered_providers(body);
            (void)describe_refused_request(body, body);
            (void)google_failure(
                {.on_plan = data[0] > 127, .status = 429, .body = body, .credential = secrets[0]});
        }
    }
    return 0;
}
