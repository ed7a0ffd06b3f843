#include "background/notes/secret_text.h"

#include <algorithm>
#include <string>

#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"

namespace zelk::background {
namespace {

// In any case of their letters, anywhere.
constexpr std::string_view kMarkers[] = {
    "-----begin ", "private key", "sk-ant-",    "sk-proj-",    "sk-live-", "sk-or-v1-",  "ghp_",
    "gho_",        "ghu_",        "ghs_",       "github_pat_", "aiza",     "xai-",       "xoxb-",
    "xoxp-",       "akia",        "bearer eyj", "password=",   "api_key=", "secret_key="};

constexpr size_t kLeast = 24;  // what is shorter is a name, such as "sk-folding-cube"

bool is_secret_word(std::string_view word) {
    word = trim(word, "\"'(),;");
    if (word.size() >= kLeast &&
        (word.starts_with("sk-") || word.starts_with("rk-") || word.starts_with("pk_live_")))
        return true;
    return word.size() >= 40 && word.starts_with("eyJ") && std::ranges::count(word, '.') >= 2;  // a web token
}

}  // namespace

bool looks_like_secret(std::string_view text) {
    const std::string lower = lower_ascii(text);
    if (std::ranges::any_of(kMarkers, [&](std::string_view marker) { return lower.contains(marker); }))
        return true;
    for (auto secret = next_secret(text); secret; secret = next_secret(text, secret->start + secret->size))
        if (secret->rule == "token" && secret->size >= kLeast) return true;
    for (size_t at = 0; (at = text.find_first_not_of(" \t\r\n\f\v", at)) != text.npos;) {
        size_t end = std::min(text.find_first_of(" \t\r\n\f\v", at), text.size());
        if (is_secret_word(text.substr(at, end - at))) return true;
        at = end;
    }
    return false;
}

}  // namespace zelk::background
