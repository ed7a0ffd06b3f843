#include "base/text/redaction/url.h"

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <utility>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/secrets.h"

namespace zelk {
namespace {

constexpr std::string_view kRedacted = "[redacted]";
constexpr int kDeepest = 3;  // of addresses within addresses

// An address in pieces, each as it was written.
struct Pieces {
    std::string_view scheme, authority, path;  // authority: host and port
    bool has_user{};
    std::optional<std::string_view> query, fragment;
};

std::optional<Pieces> take_apart(std::string_view text) {
    if (!Url::parse(text)) return std::nullopt;
    Pieces pieces{.scheme = web_scheme(text), .authority = {}, .path = {}, .query = {}, .fragment = {}};
    text.remove_prefix(pieces.scheme.size() + 3);
    const size_t end = std::min(text.find_first_of("/?#"), text.size());
    const size_t at = text.substr(0, end).rfind('@');
    pieces.has_user = at != text.npos;
    pieces.authority = text.substr(pieces.has_user ? at + 1 : 0, end - (pieces.has_user ? at + 1 : 0));
    text.remove_prefix(end);
    if (const size_t hash = text.find('#'); hash != text.npos) {
        pieces.fragment = text.substr(hash + 1);
        text = text.substr(0, hash);
    }
    if (const size_t mark = text.find('?'); mark != text.npos) {
        pieces.query = text.substr(mark + 1);
        text = text.substr(0, mark);
    }
    pieces.path = text;
    return pieces;
}

bool has_secret(std::string_view text) { return next_secret(text).has_value(); }

// Where an address begins that the text holds; its end: none.
size_t inner_address(std::string_view text) {
    size_t at = text.find("://");
    if (at == text.npos) return text.size();
    while (at > 0 && is_letter_or_digit(text[at - 1])) --at;
    return at;
}

// Behind the "=" of the first pair with a secret name in a path such as "/a;name=value"; its end: none.
size_t secret_pair(std::string_view path) {
    for (size_t at = 0; at < path.size(); ++at) {
        const bool escaped = equal_ignoring_case(path.substr(at, 3), "%3B");
        if (path[at] != ';' && !escaped) continue;
        const size_t start = at + (escaped ? 3 : 1), sign = path.find_first_of("=/;", start);
        if (sign != path.npos && path[sign] == '=' && is_secret_parameter(path.substr(start, sign - start)))
            return sign + 1;
    }
    return path.size();
}

class Redaction {
public:
    std::string text;

    void address(const Pieces& url, int depth) {
        text.append(url.scheme).append("://");
        if (url.has_user) text.append(kRedacted) += '@';
        text.append(url.authority);
        if (!path(url, depth)) return;
        const bool at_follows = url.fragment && url.fragment->contains('@');
        if (url.query) parameters('?', *url.query, at_follows, depth);
        if (url.fragment) parameters('#', *url.fragment, false, depth);
    }

private:
    void inner(std::string_view whole, int depth) {
        const std::string_view address_in = trim(whole);
        const auto url = depth < kDeepest ? take_apart(address_in) : std::nullopt;
        if (!url || has_secret(url->authority)) return void(text += kRedacted);
        address(*url, depth + 1);
    }

    // False: nothing behind it may show.
    bool path(const Pieces& url, int depth) {
        const size_t begin = inner_address(url.path);
        std::string_view own = url.path.substr(0, begin);
        const bool names_host = url.path.starts_with("//");
        const size_t pair = depth > 0 || names_host ? secret_pair(own) : own.size();
        if (names_host) {
            const std::string_view rest = url.path.substr(2), host = rest.substr(0, rest.find('/'));
            auto has_at = [](const auto& piece) { return piece && piece->contains('@'); };
            if (pair < own.size() || url.path.contains('@') || has_at(url.query) || has_at(url.fragment) ||
                begin < host.size() + 2 || has_secret(host) || !Url::parse("http://" + std::string(host))) {
                text.append("/").append(kRedacted);
                return false;
            }
        }
        own = own.substr(0, pair);
        bool first = true;
        for (std::string_view segment : split(own, '/')) {
            if (!std::exchange(first, false)) text += '/';
            text += has_secret(segment) ? kRedacted : segment;
        }
        if (pair < begin)
            text += kRedacted;
        else if (begin < url.path.size())
            inner(url.path.substr(begin), depth);
        return true;
    }

    void parameters(char sign, std::string_view part, bool at_follows, int depth) {
        text += sign;
        for (size_t start = 0;;) {
            const size_t end = parameter_end(part, start, at_follows);
            parameter(part.substr(start, end - start), depth);
            if (end >= part.size()) return;
            text += '&';
            start = end + 1;
        }
    }

    // An "&" in the password of an address within it ends no parameter.
    static size_t parameter_end(std::string_view part, size_t start, bool at_follows) {
        for (size_t cut = part.find('&', start); cut < part.size();) {
            const size_t scheme = part.substr(0, cut).rfind("://");
            if (scheme == part.npos || scheme < start) return cut;
            const size_t host_end = std::min(part.find_first_of("/?#", scheme + 3), part.size());
            const size_t at = part.find('@', cut);
            if (host_end <= cut || (at == part.npos && !at_follows)) return cut;
            if (host_end == part.size()) break;
            cut = part.find('&', at == part.npos ? host_end : std::max(host_end, at));
        }
        return part.size();
    }

    void parameter(std::string_view pair, int depth) {
        const size_t begin = inner_address(pair);
        const std::string_view own = pair.substr(0, begin), name = own.substr(0, own.find('='));
        if (has_secret(name)) return void(text += kRedacted);
        if (name.size() < own.size() &&
            (is_secret_parameter(name) || has_secret(own.substr(name.size() + 1))))
            return void(text.append(name).append("=").append(kRedacted));
        text += own;
        if (begin < pair.size()) inner(pair.substr(begin), depth);
    }
};

}  // namespace

bool is_secret_parameter(std::string_view name) {
    constexpr size_t kMostBytes = 256;
    const std::string lower = lower_ascii(percent_decode(name).value_or(std::string(name)));
    if (lower.size() > kMostBytes || is_sensitive_key(lower)) return true;
    size_t end = lower.size();
    while (end > 0 && !is_letter_or_digit(lower[end - 1])) --end;
    size_t start = end;
    while (start > 0 && is_letter_or_digit(lower[start - 1])) --start;
    const std::string_view word = std::string_view(lower).substr(start, end - start);
    return word == "key" || word == "sig" ||
           std::ranges::any_of(std::initializer_list<std::string_view>{"passwd", "signature", "authorization",
                                                                       "cookie", "credential"},
                               [&](std::string_view part) { return lower.contains(part); });
}

std::string redact_url(std::string_view url) {
    const auto pieces = take_apart(trim(url));
    if (!pieces) return "[redacted URL]";
    Redaction redaction;
    redaction.address(*pieces, 0);
    return std::move(redaction.text);
}

std::string url_label(std::string_view url) {
    const auto pieces = take_apart(trim(url));
    if (!pieces) return "[redacted URL]";
    std::string_view path = pieces->path;
    while (path.ends_with('/')) path.remove_suffix(1);
    const std::string_view last = path.substr(path.rfind('/') + 1);
    return std::string(last.empty() ? pieces->authority : has_secret(last) ? kRedacted : last);
}

}  // namespace zelk
