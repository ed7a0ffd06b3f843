/*
 * Speaks to the platform's HTTP interface for sandboxes: it builds paths and JSON bodies, sends
 * them with the token and turns the answers into sessions, sizes, pages or refusals. The calls
 * below go through ask(), which takes a request from request(), gives it a deadline and hands it
 * to send(). An HTTP error status is still an Answer there; read_sandbox() or the calling method
 * turns it into a Refusal. Team and project are percent-encoded once, in the constructor, while
 * names and ids are checked and encoded when a path is built.
 */
#include "engine/tools/remote/platform/api.h"

#include <fmt/format.h>

#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/errors.h"

namespace zelk::tools::remote {
namespace {

using json::Value;
using std::chrono::milliseconds;

constexpr std::string_view kTestToken = "zelk-test-token";
// 45 minutes. create() sends it as the timeout.
constexpr int64_t kLife = 2'700'000;  // of a session, in milliseconds
// Bounds what is asked for and what is believed from an answer. It also keeps the memory product
// small: 1024 * 2048 is 2097152, well within 32 bits.
constexpr uint32_t kMostProcessors = 1024;
constexpr uint64_t kMemoryEach = 2048;  // MiB for a processor
constexpr std::string_view kUnsafe = "a name or id in the request path is empty, . or ..";

// Percent-encoding leaves dots as they are, and a URL parser may resolve . and .. away. A sandbox
// named .. would then turn the request into one for a different path.
bool is_segment(std::string_view text) { return !text.empty() && text != "." && text != ".."; }

// Loopback, a port that is written as people write one, and nothing more.
bool is_test_address(std::string_view text) {
    // 17 and 13 are the lengths of the two prefixes, so just the port is left in text.
    if (text.starts_with("http://127.0.0.1:"))
        text.remove_prefix(17);
    else if (text.starts_with("http://[::1]:"))
        text.remove_prefix(13);
    else
        return false;
    // The first character is looked at last, once a number has been read. 8080 passes; 08080 and
    // 70000 don't.
    const auto port = read_number<uint32_t>(text);
    return port && *port >= 1 && *port <= 65535 && text[0] != '0';
}

}  // namespace

// Refusals are made here so that each leaves a trace with its step. The result is an
// std::unexpected, which a method can return whatever its Step holds.
std::unexpected<Refusal> refuse(std::string_view step, std::string message, int status) {
    trace("sandbox", "{}: {} {}", step, status, message);
    return std::unexpected(Refusal{std::string(step), std::move(message), status});
}

// A cancel keeps a fixed word of its own; other errors are put into words by error_reason().
std::unexpected<Refusal> refuse(std::string_view step, const Error& error) {
    if (error == "Cancelled") return refuse(step, std::string("cancelled"));
    return refuse(step, error_reason(error.name));
}

// A test address that isn't plain loopback is ignored, and the real origin is used.
PlatformAddress platform_address() {
    const std::string_view test = test_switch(TestSwitch::sandbox_api);
    if (is_test_address(test)) return {std::string(test), true};
    return {std::string(config::kPlatformOrigin), false};
}

// The person's token must not go to a test server, so a test address gets a fixed one instead.
Secret token_for(const PlatformAddress& address, const Secret& token) {
    return address.test ? Secret(kTestToken) : token;
}

// Members are initialized in the order the class declares them. address_ has to come before
// token_, which reads it, and project_ before project_id_, which moves the argument away. The
// encoded project is for URLs, the plain one for JSON bodies.
SandboxApi::SandboxApi(PlatformAddress address, const Secret& token, std::string team, std::string project,
                       Cancel stop)
    : address_(std::move(address)),
      token_(token_for(address_, token)),
      team_(percent_encode(team)),
      project_(percent_encode(project)),
      project_id_(std::move(project)),
      stop_(std::move(stop)) {}

http::Request SandboxApi::request(std::string_view method, const std::string& path) const {
    http::Request request;
    request.method = method;
    // An address that can't be parsed leaves the URL empty; send() notices the missing host. The
    // total limit is left open here for the caller to set.
    if (auto url = Url::parse(address_.url + path)) request.url = *std::move(url);
    request.headers = {{"Authorization", "Bearer " + std::string(token_.reveal())},
                       {"Content-Type", "application/json"}};
    request.limits = {.connect = milliseconds(10'000),
                      .first_byte = milliseconds(0),
                      .stall = milliseconds(0),
                      .total = {},
                      .body_bytes = kMostAnswer};
    return request;
}

std::expected<http::Response, http::Failure> SandboxApi::send(std::string_view step,
                                                              const http::Request& request,
                                                              const Cancel& stop,
                                                              const http::BodySink* sink) {
    // Reported as a failure to connect, so callers handle it like an unreachable service. Nothing
    // has been sent at this point.
    if (request.url.host.empty())
        return std::unexpected(http::Failure{{"NoSandboxService", {}}, http::Failure::Phase::connect});
    auto answer = client_.send(request, stop, sink);
    if (answer)
        trace("sandbox", "{}: {}", step, answer->status);
    else
        trace("sandbox", "{}: {}", step, answer.error().error.name);
    return answer;
}

Step<Answer> SandboxApi::ask(std::string_view step, std::string_view method, std::string path,
                             std::string_view body) {
    http::Request asked = request(method, path);
    asked.body = body;
    asked.limits.total = Deadline::in_ms(30'000);
    // A delete ignores the stop signal, so that a sandbox can still be removed after the person
    // cancelled. The 30 seconds above still bound it.
    auto answer = send(step, asked, method == "DELETE" ? Cancel::never() : stop_);
    if (!answer) return refuse(step, answer.error().error);
    return Answer{answer->status, std::move(answer->body)};
}

// Takes the platform's own message if the body is JSON and has one, and "no detail" otherwise. The
// mark for a size problem is sought in the raw body, so it is added even then, as "vcpus: no
// detail".
Refusal SandboxApi::refusal(std::string_view step, const Answer& answer) const {
    const Secret secrets[] = {token_};
    std::string detail = "no detail";
    if (auto body = json::Document::parse(providers::readable_error_body(answer.body, secrets))) {
        const std::string_view said = (*body)["error"]["message"].text();
        // A message above 256 bytes is dropped whole, not cut.
        if (!said.empty() && said.size() <= 256) detail = said;
    }
    // Of the size that was wished for: who reads it can ask for another.
    if (answer.status == 400 && (answer.body.contains("vcpus") || answer.body.contains("resources")))
        detail = "vcpus: " + detail;
    // refuse() is called for its trace as well; error() takes the Refusal back out of the wrapper.
    return refuse(step, std::move(detail), answer.status).error();
}

// Checks the fields it uses before it trusts them. A sandbox without a session is a valid answer
// here and gives an empty id; read_session() is for callers that need one.
Step<Session> SandboxApi::read_sandbox(std::string_view step, const Answer& answer) const {
    if (!answer.ok()) return std::unexpected(refusal(step, answer));
    auto malformed = [&](std::string_view field, std::string_view why) {
        return refuse(step, fmt::format("{}: the answer is malformed: {}{}", step, field, why),
                      answer.status);
    };
    const auto body = json::Document::parse(answer.body);
    if (!body) return malformed("the body", " is not JSON");
    if (!body->root().is(json::Kind::object)) return malformed("the body", " is not an object");
    const Value sandbox = (*body)["sandbox"], session = (*body)["session"];
    // Whole numbers, where they must be there.
    auto number = [&](Value value, std::string_view field, int64_t& into) -> std::string {
        if (!value) return std::string(field) + " is missing";
        if (!value.integer()) return std::string(field) + " is not an integer";
        into = *value.integer();
        return {};
    };
    if (!sandbox) return malformed("sandbox", " is missing");
    if (!sandbox.is(json::Kind::object)) return malformed("sandbox", " is not an object");
    int64_t vcpus = 0, expires = 0;
    if (std::string why = number(sandbox["vcpus"], "sandbox.vcpus", vcpus); !why.empty())
        return malformed("", why);
    // Has to come before the casts to uint32_t below, which would silently wrap a negative or huge
    // number.
    if (vcpus < 1 || vcpus > kMostProcessors) return malformed("sandbox.vcpus", " is out of range");
    // The sandbox's own end time wins. Without it, the end is worked out from the session's start
    // and timeout.
    const bool tells_end = static_cast<bool>(sandbox["expiresAt"]);
    if (tells_end)
        if (std::string why = number(sandbox["expiresAt"], "sandbox.expiresAt", expires); !why.empty())
            return malformed("", why);
    // With neither a session nor expiresAt, the end time stays 0.
    if (!session) return Session{{}, expires, static_cast<uint32_t>(vcpus)};
    if (!session.is(json::Kind::object)) return malformed("session", " is not an object");
    const Value id = session["id"];
    if (!id) return malformed("session.id", " is missing");
    if (!id.string()) return malformed("session.id", " is not a string");
    if (id.text().empty()) return malformed("session.id", " is empty");
    if (id.text().size() > 128) return malformed("session.id", " is too long");
    // The id becomes a path segment in session_path(), so one that can't be used there is refused
    // on arrival.
    if (!is_segment(id.text())) return malformed("session.id", " is . or ..");
    if (!tells_end) {
        int64_t began = 0, timeout = 0;
        if (std::string why = number(session["startedAt"], "session.startedAt", began); !why.empty())
            return malformed("", why);
        if (std::string why = number(session["timeout"], "session.timeout", timeout); !why.empty())
            return malformed("", why);
        // Both numbers come from the answer and could overflow, which is undefined for signed
        // integers. A start of 1000000 with a timeout of 2700000 ends at 3700000.
        if (__builtin_add_overflow(began, timeout, &expires))
            return malformed("session.timeout", " is out of range");
    }
    return Session{std::string(id.text()), expires, static_cast<uint32_t>(vcpus)};
}

Step<Session> SandboxApi::read_session(std::string_view step, const Answer& answer) const {
    auto session = read_sandbox(step, answer);
    // An empty id can only mean that the session was absent, as read_sandbox() refuses a session
    // whose id is empty.
    if (session && session->id.empty())
        return refuse(step, std::string("the answer has no session"), answer.status);
    return session;
}

// An isolated sandbox isn't persistent and carries a network policy; domains are sent for the mode
// "custom" alone. The name travels in the body, so it needs no check as a path segment here.
Step<Session> SandboxApi::create(const std::string& name, std::optional<uint32_t> vcpus,
                                 const std::optional<NetworkRule>& isolated) {
    std::string body;
    json::Writer out(body);
    out.begin_object().member("name", name);
    out.member("projectId", project_id_).member("persistent", !isolated).member("timeout", kLife);
    if (vcpus) out.key("resources").begin_object().member("vcpus", *vcpus).end_object();
    if (isolated) {
        out.key("networkPolicy").begin_object().member("mode", isolated->mode);
        if (isolated->mode == "custom") {
            out.key("allowedDomains").begin_array();
            for (const std::string& domain : isolated->domains) out.value(domain);
            out.end_array();
        }
        out.end_object();
    }
    out.end_object();
    auto answer = ask("create", "POST", "/v3/sandboxes?teamId=" + team_, body);
    if (!answer) return std::unexpected(std::move(answer).error());
    return read_session("create", *answer);
}

// A query that isn't empty must end in &, because teamId follows it directly, as in
// "resume=true&".
Step<std::string> SandboxApi::sandbox_path(std::string_view step, std::string_view name,
                                           std::string_view query) const {
    if (!is_segment(name)) return refuse(step, std::string(kUnsafe));
    return fmt::format("/v2/sandboxes/{}?projectId={}&{}teamId={}", percent_encode(name), project_, query,
                       team_);
}

Step<Session> SandboxApi::resume(const std::string& name) {
    auto path = sandbox_path("resume", name, "resume=true&");
    if (!path) return std::unexpected(std::move(path).error());
    auto answer = ask("resume", "GET", *path);
    if (!answer) return std::unexpected(std::move(answer).error());
    return read_session("resume", *answer);
}

// Memory follows the processors: 2 of them ask for 4096 MiB. The size returned is the one in the
// answer, which the caller should use instead of the one it wished for.
Step<uint32_t> SandboxApi::resize(const std::string& name, uint32_t vcpus) {
    if (vcpus < 1 || vcpus > kMostProcessors) return refuse("size", std::string("the size is out of range"));
    auto path = sandbox_path("size", name, "");
    if (!path) return std::unexpected(std::move(path).error());
    auto answer =
        ask("size", "POST", *path,
            fmt::format(R"({{"resources":{{"vcpus":{},"memory":{}}}}})", vcpus, vcpus * kMemoryEach));
    if (!answer) return std::unexpected(std::move(answer).error());
    const auto sandbox = read_sandbox("size", *answer);
    if (!sandbox) return std::unexpected(sandbox.error());
    return sandbox->vcpus;
}

Step<> SandboxApi::remove(const std::string& name) {
    auto path = sandbox_path("delete", name, "");
    if (!path) return std::unexpected(std::move(path).error());
    auto answer = ask("delete", "DELETE", *path);
    if (!answer) return std::unexpected(std::move(answer).error());
    if (!answer->ok()) return std::unexpected(refusal("delete", *answer));
    return {};
}

// Reads one page. The caller passes Page::next back as the cursor until it is empty.
Step<SandboxApi::Page> SandboxApi::list(std::string_view name_prefix, std::string_view cursor) {
    std::string path = fmt::format("/v2/sandboxes?project={}&sortBy=name&namePrefix={}", project_,
                                   percent_encode(name_prefix));
    if (!cursor.empty()) path += "&cursor=" + percent_encode(cursor);
    auto answer = ask("list", "GET", path + "&teamId=" + team_);
    if (!answer) return std::unexpected(std::move(answer).error());
    if (answer->status != 200) return std::unexpected(refusal("list", *answer));
    const auto malformed = [] { return refuse("list", std::string("the answer is malformed")); };
    const auto body = json::Document::parse(std::move(answer->body));
    if (!body || !(*body)["sandboxes"].is(json::Kind::array)) return malformed();
    Page page;
    for (const Value one : (*body)["sandboxes"].items()) {
        const std::string_view name = one["name"].text(), status = one["status"].text();
        // A null status counts as none and gives an empty text. One that is there must be a string
        // of 1 to 256 bytes. A single bad entry refuses the page, so a caller doesn't take a
        // partial list for the full one.
        const bool known = one["status"] && !one["status"].is(json::Kind::null);
        if (name.empty() || name.size() > 256 || !one["createdAt"].integer() ||
            (known && (status.empty() || status.size() > 256)))
            return malformed();
        page.sandboxes.push_back({std::string(name), std::string(status), *one["createdAt"].integer()});
    }
    const Value pages = (*body)["pagination"], next = pages["next"];
    if (pages && !pages.is(json::Kind::object)) return malformed();
    // The cursor may be a number or a short text, and both are kept as text. Null or absent means
    // the last page; a text above 64 bytes is refused, since a cut cursor would point elsewhere.
    if (next.integer())
        page.next = std::to_string(*next.integer());
    else if (next.string() && next.text().size() <= 64)
        page.next = next.text();
    else if (next && !next.is(json::Kind::null))
        return malformed();
    return page;
}

// below is put in as it is, so its variable parts must be encoded already, as command_path() does.
Step<std::string> SandboxApi::session_path(std::string_view step, std::string_view session,
                                           std::string_view below, std::string_view query) const {
    if (!is_segment(session)) return refuse(step, std::string(kUnsafe));
    return fmt::format("/v2/sandboxes/sessions/{}/{}?{}teamId={}", percent_encode(session), below, query,
                       team_);
}

// Checks the command here and leaves the session to session_path(). Session s, command c and below
// "logs" give /v2/sandboxes/sessions/s/cmd/c/logs; an empty below adds no trailing slash.
Step<std::string> SandboxApi::command_path(std::string_view step, std::string_view session,
                                           std::string_view command, std::string_view below,
                                           std::string_view query) const {
    if (!is_segment(command)) return refuse(step, std::string(kUnsafe));
    std::string path = "cmd/" + percent_encode(command);
    if (!below.empty()) path.append("/").append(below);
    return session_path(step, session, path, query);
}

}  // namespace zelk::tools::remote
