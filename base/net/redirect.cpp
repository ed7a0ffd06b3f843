#include "base/net/redirect.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/text/cut.h"
#include "base/text/replace_all.h"

namespace zelk::http {
namespace {

constexpr int kMostHops = 10;
constexpr size_t kMostSkipped = 64 << 10;  // more costs more than a new connection

bool is_redirect(const Response& answer) {
    return is_redirect_status(answer.status) && !answer.header("Location").empty();
}

// Everything that proves who asks, or belongs to the address that was asked.
bool stays_at_host(const Header& header) {
    const std::string name = lower_ascii(header.name);
    if (name == "host" || name == "cookie") return true;
    constexpr std::string_view kProofs[] = {"auth", "key", "token", "secret", "password"};
    return std::ranges::any_of(kProofs, [&](std::string_view part) { return name.contains(part); });
}

void aim(Request& request, int status, Url to) {
    const bool asks_anew = status == 303 ? request.method != "HEAD"
                                         : (status == 301 || status == 302) && request.method == "POST";
    if (asks_anew) {
        request.method = "GET";
        request.body = {};
        std::erase_if(request.headers,
                      [](const Header& header) { return lower_ascii(header.name).starts_with("content-"); });
    }
    if (to.scheme != request.url.scheme || to.authority() != request.url.authority())
        std::erase_if(request.headers, stays_at_host);
    request.url = std::move(to);
}

// The path without "." and "..": no address leads above the root.
std::string plain_path(std::string_view path) {
    std::vector<std::string_view> kept;
    std::string_view last;
    for (size_t at = 0; at < path.size();) {
        size_t end = std::min(path.find('/', at + 1), path.size());
        last = path.substr(at, end - at);  // with the slash before it
        if (last == "/..") {
            if (!kept.empty()) kept.pop_back();
        } else if (last != "/.") {
            kept.push_back(last);
        }
        at = end;
    }
    std::string out;
    for (std::string_view part : kept) out += part;
    if (last == "/." || last == "/.." || out.empty()) out += '/';
    return out;
}

}  // namespace

bool is_redirect_status(int status) {
    return (status >= 301 && status <= 303) || status == 307 || status == 308;
}

Result<Url> resolve_url(const Url& base, std::string_view reference) {
    std::string text(trim(reference.substr(0, reference.find('#'))));
    replace_all(text, " ", "%20");
    if (text.starts_with("//")) return Url::parse(base.scheme + ":" + text);
    const size_t name_end = text.find_first_of(":/?");
    if (name_end != text.npos && text[name_end] == ':') return Url::parse(text);

    std::string_view target = base.target, base_path = target.substr(0, target.find('?'));
    std::string query;
    if (size_t at = text.find('?'); at != text.npos) {
        query = text.substr(at);
        text.resize(at);
    } else if (text.empty()) {
        query = target.substr(base_path.size());
    }
    std::string path = text.empty() ? std::string(base_path)
                       : text.starts_with('/')
                           ? text
                           : std::string(base_path.substr(0, base_path.rfind('/') + 1)) + text;
    return Url::parse(base.scheme + "://" + base.authority() + plain_path(path) + query);
}

std::expected<Response, Failure> send_following(Client& client, Request& request, const RedirectRule& rule,
                                                const Cancel& cancel, const BodySink* sink) {
    for (int hops = 0;; ++hops) {
        std::optional<Response> redirect;  // its body is for nobody
        size_t skipped = 0;
        BodySink last;
        if (sink) {
            last.head = [&](const Response& head) {
                if (is_redirect(head)) redirect = head;
                return redirect || !sink->head || sink->head(head);
            };
            last.data = [&](std::string_view piece) {
                return redirect ? (skipped += piece.size()) <= kMostSkipped : sink->data(piece);
            };
        }
        auto answer = client.send(request, cancel, sink ? &last : nullptr);
        if (!answer && redirect && answer.error().phase == Failure::Phase::body)
            answer = std::move(*redirect);
        if (!answer || !is_redirect(*answer)) return answer;
        auto to = resolve_url(request.url, answer->header("Location"));
        if (!to) return answer;
        auto refuse = [](Error error) { return std::unexpected(Failure{std::move(error)}); };
        if (hops == kMostHops) return refuse({"TooManyRedirects", {}});
        if (rule)
            if (auto allowed = rule(request.url, *to); !allowed) return refuse(std::move(allowed).error());
        aim(request, answer->status, std::move(*to));
    }
}

}  // namespace zelk::http
