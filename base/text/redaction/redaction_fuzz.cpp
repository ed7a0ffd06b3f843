#include <cstdint>

#include "base/json/json.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/secret_mask.h"
#include "base/text/redaction/secrets.h"
#include "base/text/redaction/url.h"
#include "base/text/utf8.h"
#include "tests/require.h"

using namespace zelk;

// Anything may be shown, and so be looked through for secrets. What is found lies in the text, in order; what
// is left is still text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text = to_valid_utf8({reinterpret_cast<const char*>(data), size});
    for (size_t at = 0; const auto secret = next_secret(text, at); at = secret->start + secret->size) {
        require(secret->size > 0 && secret->start >= at && secret->start + secret->size <= text.size());
    }
    require(is_utf8(redact_secrets(text)) && is_utf8(redact_key_values(text)) && is_utf8(redact_url(text)));
    (void)url_label(text);
    (void)may_end_in_secret(text);
    for (size_t most : {size_t{0}, text.size() / 2, text.size()}) {
        require(cut_before_secret(text, most) <= most);
        require(safe_cut(text, most) <= most);
    }
    if (const std::string shown = displayed_arguments(text); !shown.empty())
        require(json::Document::parse(shown).has_value());
    SecretMask mask;
    mask.learn(text);
    require(is_utf8(mask.mask(text)));
    return 0;
}
