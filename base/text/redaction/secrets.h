#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Keys, passwords and tokens in text that is shown, recorded or sent on: command lines, output, errors, JSON.
// Hidden wherever it stands: what its form gives away, as makers' keys, private keys and addresses with a
// password. Behind a name or an option that says password, secret, token or key: what stands in quotes.
// Without quotes, too, unless it reads as code or a sentence: code that is hidden would be edited wrongly.
namespace zelk {

struct SecretSpan {
    size_t start{}, size{};
    std::string_view rule;  // what gave it away, for the trace
};
// The first secret that begins at `from` or later, without the quotes around it.
std::optional<SecretSpan> next_secret(std::string_view text, size_t from = 0);

// Of what a token may be made of: no white space, quote, bracket or separator.
size_t token_end(std::string_view text, size_t at);

// The text with "[redacted]" in place of each secret.
std::string redact_secrets(std::string_view text);

// Whether the text may end inside of a secret that more text would complete: for output that is still coming.
bool may_end_in_secret(std::string_view text);

// Where to cut a text so that no start of a secret stays that nobody would recognise: `cut` or before it.
size_t cut_before_secret(std::string_view text, size_t cut);

// Where to end a text that may have so many bytes: inside no character, no secret, and no address before its
// path, which could lead elsewhere.
size_t safe_cut(std::string_view text, size_t most);

}  // namespace zelk
