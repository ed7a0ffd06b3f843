#include "base/text/redaction/secrets.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/url.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

struct Prefix {
    std::string_view text, rule = "token";
    size_t least = 8;  // bytes behind it; what is shorter is somebody's word
};
constexpr Prefix kPrefixes[]{{"sk-"},
                             {"sk_live_"},
                             {"pk_live_"},
                             {"github_pat_"},
                             {"xoxb-"},
                             {"xoxp-"},
                             {"ghp_"},
                             {"gho_"},
                             {"ghu_"},
                             {"ghs_"},
                             {"ghr_"},
                             {"glpat-", "token", 16},
                             {"npm_", "token", 30},
                             {"hf_", "token", 30},
                             {"AIza", "token", 30},
                             {"AKIA", "key_id", 12},
                             {"ASIA", "key_id", 12},
                             {"AIDA", "key_id", 12},
                             {"AGPA", "key_id", 12},
                             {"AROA", "key_id", 12},
                             {"ANPA", "key_id", 12}};

// For each byte of all that tools print.
constexpr auto kWordBytes = [] {
    std::array<bool, 256> bytes{};
    for (size_t c = 0; c < bytes.size(); ++c) bytes[c] = is_word_byte(static_cast<char32_t>(c));
    return bytes;
}();
bool in_word(char c) { return kWordBytes[static_cast<unsigned char>(c)]; }

// What a token may be made of: no white space, quote, bracket or separator.
bool is_token_byte(char c) {
    return static_cast<unsigned char>(c) < 0x80 &&
           !std::string_view("\t\n\v\f\r \"'(),;<>[\\]`{|}").contains(c);
}

// Also behind a line end that is written as \n, as in JSON.
bool starts_word(std::string_view text, size_t at) {
    if (at == 0 || !is_word_byte(text[at - 1])) return true;
    return at > 1 && text[at - 2] == '\\' && std::string_view("nrt").contains(text[at - 1]);
}

// What stands before it in its line, as far as one command reaches.
std::string_view line_before(std::string_view text, size_t at) {
    constexpr size_t kFar = 4096;
    const std::string_view before = text.substr(at - std::min(at, kFar), std::min(at, kFar));
    return before.substr(before.rfind('\n') + 1);
}

std::optional<SecretSpan> span(size_t start, size_t end, std::string_view rule) {
    if (start >= end) return std::nullopt;
    return SecretSpan{start, end - start, rule};
}

std::optional<SecretSpan> known_token_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(at);
    for (const Prefix& prefix : kPrefixes) {
        if (!rest.starts_with(prefix.text)) continue;
        size_t end = at + prefix.text.size();
        while (end < text.size() && (is_word_byte(text[end]) || text[end] == '-')) ++end;
        if (end - at >= prefix.text.size() + prefix.least) return span(at, end, prefix.rule);
    }
    if (!starts_ignoring_case(rest, "bearer ")) return std::nullopt;
    size_t start = std::min(text.find_first_not_of(' ', at + 7), text.size()), end = token_end(text, start);
    return end - start >= 8 ? span(start, end, "bearer") : std::nullopt;
}

// Three parts with dots between; the first two are objects.
std::optional<SecretSpan> web_token_at(std::string_view text, size_t at) {
    constexpr size_t kFirstPart = 1024;
    const size_t first = text.substr(at, kFirstPart).find('.');
    if (first == text.npos || !text.substr(at + first).starts_with(".eyJ")) return std::nullopt;
    size_t end = at, dots = 0;
    for (; end < text.size() && (is_word_byte(text[end]) || text[end] == '-' || text[end] == '.'); ++end)
        if (text[end] == '.' && ++dots > 2) return std::nullopt;
    return dots == 2 ? span(at, end, "web_token") : std::nullopt;
}

// With its first and last line, or as much as there is of it.
std::optional<SecretSpan> private_key_at(std::string_view text, size_t at) {
    constexpr std::string_view kBegin = "-----BEGIN ", kEnd = "-----END ", kKey = "PRIVATE KEY-----";
    if (!text.substr(at).starts_with(kBegin)) return std::nullopt;
    const size_t key = text.substr(at, kBegin.size() + 16 + kKey.size()).find(kKey);
    if (key == text.npos) return std::nullopt;
    const size_t last = text.find(kEnd, at), end = last == text.npos ? last : text.find(kKey, last);
    return span(at, end == text.npos ? text.size() : end + kKey.size(), "private_key");
}

std::optional<SecretSpan> header_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(at), rule;
    for (std::string_view name : {"cookie", "set-cookie", "authorization", "proxy-authorization"})
        if (starts_ignoring_case(rest, name)) rule = name;
    if (rule.empty()) return std::nullopt;
    // Its name may be a string of its own, as in JSON.
    const size_t name_end = at + rule.size();
    const size_t colon = std::min(text.find_first_not_of("\\\"'", name_end), text.size());
    if (colon == text.size() || text[colon] != ':' || colon > name_end + 4) return std::nullopt;
    size_t start = std::min(text.find_first_not_of(" \t", colon + 1), text.size());
    if (colon > name_end) {
        const size_t value = std::min(text.find_first_not_of("\\\"'", start), text.size());
        if (value == start) return std::nullopt;  // null, or a variable
        start = value;
    }
    if (text.substr(start).starts_with("[redacted]")) return std::nullopt;
    // Up to the end of the line, written out or not, or of the string that it stands in.
    size_t end = std::min(text.find_first_of("\r\n\"'\\", start), text.size());
    return span(start, end, rule.contains("cookie") ? "cookie" : "authorization");
}

// The name and password before the host. `git@host` is no secret.
std::optional<SecretSpan> url_user_at(std::string_view text, size_t at) {
    size_t start = at + 3, end = start;
    while (end < text.size() && is_token_byte(text[end]) && !std::string_view("/?#").contains(text[end]))
        ++end;
    size_t mark = text.substr(start, end - start).rfind('@');
    if (mark == text.npos) return std::nullopt;
    std::string_view user = text.substr(start, mark);
    bool is_web = text.substr(0, at).ends_with("http") || text.substr(0, at).ends_with("https");
    return user.contains(':') || is_web ? span(start, start + mark, "url_credentials") : std::nullopt;
}

// ?key=WORD, &sig=WORD
std::optional<SecretSpan> url_parameter_at(std::string_view text, size_t at) {
    constexpr size_t kLeast = 8, kLongestName = 64;
    const std::string_view rest = text.substr(at + 1, kLongestName);
    const size_t sign = rest.find_first_of("=&?#/ \t\r\n\"'");
    if (sign == rest.npos || sign == 0 || rest[sign] != '=' || !is_secret_parameter(rest.substr(0, sign)))
        return std::nullopt;
    const size_t start = at + 1 + sign + 1;
    const size_t end = std::min(token_end(text, start), text.find_first_of("&#", start));
    return end - start >= kLeast ? span(start, end, "url_parameter") : std::nullopt;
}

// `curl -u name:word`
std::optional<SecretSpan> curl_user_at(std::string_view text, size_t at) {
    const std::string_view rest = text.substr(at);
    const size_t flag = rest.starts_with("-u ") ? 3 : rest.starts_with("--user ") ? 7 : 0;
    if (flag == 0 || !line_before(text, at).contains("curl ")) return std::nullopt;
    const size_t start = std::min(text.find_first_not_of(" \\\"'", at + flag), text.size());
    const size_t end = token_end(text, start), colon = text.substr(start, end - start).find(':');
    return colon == text.npos ? std::nullopt : span(start + colon + 1, end, "curl_user");
}

// `--password word`, `mysql -pword`
std::optional<SecretSpan> flag_at(std::string_view text, size_t at) {
    if (text.substr(at).starts_with("-p"))
        if (const std::string_view line = line_before(text, at);
            line.contains("mysql") || line.contains("mariadb"))
            return span(at + 2, token_end(text, at + 2), "mysql_password");
    if (auto word = curl_user_at(text, at)) return word;
    if (!text.substr(at).starts_with("--")) return std::nullopt;
    size_t end = at;
    while (end < text.size() && (is_word_byte(text[end]) || text[end] == '-')) ++end;
    const std::string_view name = text.substr(at + 2, end - at - 2);
    if (end == text.size() || text[end] != ' ' || !is_sensitive_key(name)) return std::nullopt;
    size_t start = std::min(text.find_first_not_of(' ', end), text.size());
    if (start == text.size() || text[start] == '-') return std::nullopt;
    char quote = text[start];
    if (quote != '"' && quote != '\'') {
        std::string_view word = text.substr(start, token_end(text, start) - start);
        const bool is_number = word.find_first_not_of("0123456789") == word.npos;
        return is_number ? std::nullopt : span(start, start + word.size(), "password_flag");
    }
    return span(start + 1, std::min(text.find_first_of(std::string{quote, '\n'}, start + 1), text.size()),
                "password_flag");
}

// machine HOST login NAME password WORD
std::optional<SecretSpan> netrc_at(std::string_view text, size_t at) {
    constexpr std::string_view kName = "password ";
    if (!text.substr(at).starts_with(kName)) return std::nullopt;
    std::string_view before = text.substr(at > 256 ? at - 256 : 0, std::min<size_t>(at, 256));
    if (!before.contains("login ") && !before.contains("machine ")) return std::nullopt;
    return span(at + kName.size(), token_end(text, at + kName.size()), "netrc_password");
}

std::optional<SecretSpan> secret_at(std::string_view text, size_t at) {
    char c = text[at];
    if (c == ':') return text.substr(at).starts_with("://") ? url_user_at(text, at) : std::nullopt;
    if (c == '?' || c == '&') return url_parameter_at(text, at);
    if (!is_word_byte(c) && c != '-' && c != '"' && c != '\'' && c != '\\') return std::nullopt;
    if (!starts_word(text, at)) return std::nullopt;
    if (c == '-')
        if (auto key = private_key_at(text, at)) return key;
    if (c == 'e' && text.substr(at).starts_with("eyJ"))
        if (auto token = web_token_at(text, at)) return token;
    if (c == '-') return at > 0 && text[at - 1] == '-' ? std::nullopt : flag_at(text, at);
    if (is_word_byte(c)) {
        if (auto token = known_token_at(text, at)) return token;
        if (auto header = header_at(text, at)) return header;
        if (auto password = netrc_at(text, at)) return password;
    }
    const auto value = sensitive_value_at(text, at);
    return value ? span(value->start, value->end, "assignment") : std::nullopt;
}

}  // namespace

size_t token_end(std::string_view text, size_t at) {
    while (at < text.size() && is_token_byte(text[at])) ++at;
    return at;
}

std::optional<SecretSpan> next_secret(std::string_view text, size_t from) {
    for (size_t at = from; at < text.size(); ++at) {
        // Most stand within a word, where none begins.
        if (at > 1 && in_word(text[at]) && in_word(text[at - 1]) && text[at - 2] != '\\') continue;
        auto secret = secret_at(text, at);
        if (secret && text.substr(secret->start, secret->size) != "[redacted]") return secret;
    }
    return std::nullopt;
}

std::string redact_secrets(std::string_view text) {
    std::string result;
    size_t copied = 0;
    while (auto secret = next_secret(text, copied)) {
        trace("redaction", "{}: {} bytes", secret->rule, secret->size);
        result.append(text.substr(copied, secret->start - copied)).append("[redacted]");
        copied = secret->start + secret->size;
    }
    return result.append(text.substr(copied));
}

bool may_end_in_secret(std::string_view text) {
    constexpr size_t kWindow = 1024, kLongestToken = 16384;
    // A long token at the end counts from its start.
    size_t start = text.size();
    while (start > 0 && text.size() - start < kLongestToken && is_token_byte(text[start - 1])) --start;
    start = std::min(start > 64 ? start - 64 : 0, text.size() > kWindow ? text.size() - kWindow : 0);
    std::string_view end = text.substr(start);
    size_t at = 0;
    while (auto secret = next_secret(end, at)) {
        at = secret->start + secret->size;
        if (at == end.size()) return true;
    }
    return false;
}

size_t cut_before_secret(std::string_view text, size_t cut) {
    constexpr size_t kLongestWord = 512, kPrefixWindow = 64;
    if (cut == 0 || cut >= text.size() || !is_token_byte(text[cut]) || !is_token_byte(text[cut - 1]))
        return cut;
    size_t start = cut;
    while (start > 0 && cut - start < kLongestWord && is_token_byte(text[start - 1])) --start;
    if (start == 0 || !is_token_byte(text[start - 1])) return start;
    size_t window = cut - std::min(cut, kPrefixWindow), earliest = cut;
    for (const Prefix& prefix : kPrefixes)
        earliest = std::min(earliest, text.substr(window, cut - window).rfind(prefix.text) == text.npos
                                          ? cut
                                          : window + text.substr(window, cut - window).rfind(prefix.text));
    return earliest;
}

size_t safe_cut(std::string_view text, size_t most) {
    if (text.size() <= most) return text.size();
    const size_t cut = cut_before_secret(text, utf8_prefix(text, most).size());
    const size_t blank = text.substr(0, cut).find_last_of(" \t\n\v\f\r");
    const size_t word = blank == text.npos ? 0 : blank + 1;
    const size_t colon = text.substr(word, cut - word).rfind("://");
    if (colon == text.npos || text.substr(0, cut).find_first_of("#/?@", word + colon + 3) != text.npos)
        return cut;
    size_t scheme = word + colon;
    while (scheme > word && is_letter(static_cast<unsigned char>(text[scheme - 1]))) --scheme;
    return cut_before_secret(text, scheme);
}

}  // namespace zelk
