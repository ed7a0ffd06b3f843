/*
 * Answers the HTTP requests that reach this computer from elsewhere: login, status, lists,
 * messages, tasks and tides. A request passes admits with its head first, and only if that returns
 * true may answer be called, because find doesn't check the credential of "/api/" paths again.
 * Beyond the credential, tasks, tides and remote actions also need the "remote_control" switch,
 * which find asks for just before them. Whatever starts a run goes through work, which counts the
 * runs in the shared `running_` and turns away those beyond the limit.
 */
#include "background/remote/remote_routes.h"

#include <algorithm>
#include <functional>

#include "background/engine/unattended_run.h"
#include "background/remote/remote_lists.h"
#include "background/remote/remote_settings.h"
#include "background/telegram/owner_message.h"
#include "background/tides/run.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/net/url.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/version.h"

// Pages of ours that may ask from a browser.
#ifndef ZELK_REMOTE_PAGES
#define ZELK_REMOTE_PAGES "https://zelk.example", "https://agents.zelk.example"
#endif

namespace zelk::background {
namespace {

// Tasks run for hours: the other places are for those who only want to look.
constexpr int kMostRuns = kRemoteConnections / 2;

// Programs of this computer, apps on a phone, and our own pages.
bool is_allowed_origin(std::string_view origin) {
    // An allowed origin is copied into a header of the answer, where a line break would begin a
    // new header. The test has to come first, as the comparison below looks only at the start.
    if (origin.empty() || origin.find_first_of("\r\n") != origin.npos) return false;
    for (std::string_view start : {"http://localhost:", "http://127.0.0.1:", "http://[::1]:",
                                   "https://localhost:", "capacitor://", "app://"})
        if (origin.starts_with(start)) return true;
    return is_one_of(origin, {"http://localhost", "http://127.0.0.1", ZELK_REMOTE_PAGES});
}

http::Headers headers_for(std::string_view origin) {
    http::Headers headers{{"Content-Type", "application/json; charset=utf-8"},
                          {"X-Content-Type-Options", "nosniff"},
                          {"Cache-Control", "no-store"},
                          {"X-Frame-Options", "DENY"},
                          {"Referrer-Policy", "no-referrer"},
                          {"Access-Control-Allow-Methods", "GET, POST, OPTIONS"},
                          {"Access-Control-Allow-Headers", "Authorization, Content-Type"},
                          {"Access-Control-Max-Age", "600"},
                          {"Vary", "Origin"}};
    // Names the one origin that asked, and for others the header is missing, so that a browser
    // keeps the answer from their pages. "Vary" tells caches that the answer depends on the
    // origin.
    if (is_allowed_origin(origin)) headers.push_back({"Access-Control-Allow-Origin", std::string(origin)});
    return headers;
}

// Without a "?" find gives npos, and substr then takes the whole target.
std::string_view path_of(const http::ServerRequest& request) {
    return std::string_view(request.target).substr(0, request.target.find('?'));
}
bool asks_by(const http::ServerRequest& request, std::string_view method) {
    return equal_ignoring_case(request.method, method);
}

std::string text_of(const json::Document& body, std::string_view key) {
    return std::string(trim_white_space(body[key].text()));
}

// The callback writes into an object that is already open, behind "ok", and must close each array
// or object it opens itself, as end_object follows at once.
std::string object(const std::function<void(json::Writer&)>& members) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("ok", true);
    members(out);
    out.end_object();
    return text;
}

std::string sandbox() { return state_path("sandbox"); }

// Gives the path with its links resolved, because start_task compares it with another resolved
// path; comparing it unresolved could fail for the same folder.
Result<std::string> open_sandbox() {
    const std::string path = sandbox();
    TRY(Folder::open(path, Folder::Mode::any, true));
    return real_path(path);
}

bool is_bearer(std::string_view authorization) {
    const size_t space = authorization.find(' ');
    if (space == authorization.npos || !equal_ignoring_case(authorization.substr(0, space), "bearer"))
        return false;
    const std::string_view credential = trim(authorization.substr(space + 1));
    // Either a session token from log_in or the passkey itself will do. The time is in seconds,
    // the unit in which log_in issues the token.
    return !credential.empty() && (is_session_token(credential, wall_ms() / 1000) || is_passkey(credential));
}

}  // namespace

void RemoteRoutes::reply(const http::ServerRequest& request, http::Responder& out, const Answer& answer) {
    out.reply(answer.status, headers_for(request.header("Origin")), answer.body);
}

RemoteRoutes::Answer RemoteRoutes::problem(int status, std::string_view message) {
    std::string text;
    json::Writer(text).begin_object().member("ok", false).member("error", message).end_object();
    return {status, std::move(text)};
}

RemoteRoutes::Answer RemoteRoutes::too_many_logins() {
    return problem(429, "Too many failed login attempts");
}

void RemoteRoutes::refuse(int status, http::Responder& out) {
    // Whoever comes when all places are taken learns no more than that.
    reply({}, out, status == 503 ? Answer{status, {}} : problem(status, http::reason_phrase(status)));
}

// Refreshed at each call, so that a change of the switch counts from the next request on. If the
// refresh fails, the flag is used as the store has it.
bool RemoteRoutes::may_control() const {
    (void)store_.refresh();
    return store_.flag("remote_control");
}

// Behind a tunnel everybody comes from this computer: there its own word counts. The last address of the last
// such line is the one that the tunnel itself wrote.
std::string RemoteRoutes::caller(const http::ServerRequest& request) const {
    std::string_view forwarded;
    for (const http::Header& header : request.headers)
        if (equal_ignoring_case(header.name, "X-Forwarded-For")) forwarded = header.value;
    // The header counts only if the peer is this computer and the tunnel runs. Otherwise whoever
    // connects directly could write another address into it each time and begin with a new count
    // of failed logins.
    if (!is_loopback_host(request.peer) || forwarded.empty() || !tunnel_.runs()) return request.peer;
    // From "a, b" this takes "b". Without a comma rfind gives npos, and adding 1 makes that 0, so
    // the whole value is taken.
    return std::string(trim(forwarded.substr(forwarded.rfind(',') + 1)));
}

// Strangers are sent away before their text is read.
bool RemoteRoutes::admits(const http::ServerRequest& head, http::Responder& out) {
    // Returns true if nothing was sent and the request may go on to answer; false means that the
    // reply is already out.
    const std::string_view path = path_of(head);
    std::optional<Answer> refusal;
    if (asks_by(head, "OPTIONS")) {
        // Browsers send this preflight without credentials, so it is answered before they are
        // asked for. It isn't an error, but it ends here as a refusal does, since nothing is left
        // to answer.
        refusal = Answer{204, {}};
    } else if (asks_by(head, "POST") && path == "/auth/login") {
        // Only asks and doesn't count: the attempt is noted in log_in, once the body has arrived.
        if (failed_logins_.too_many(caller(head), FailedLogins::Clock::now())) refusal = too_many_logins();
    } else if (asks_by(head, "GET") && path == "/health") {
        return true;
    } else if (!path.starts_with("/api/")) {
        // Outside "/api/" an unknown path is 404 for everybody. Inside it, whoever has no
        // credential gets 401 whether the path exists or not.
        refusal = problem(404, "Not found");
    } else if (!is_bearer(head.header("Authorization"))) {
        refusal = problem(401, "Unauthorized");
    }
    if (refusal) reply(head, out, *refusal);
    return !refusal;
}

void RemoteRoutes::answer(const http::ServerRequest& request, http::Responder& out) {
    // The responder's own stop signal goes along, so that a long run can be ended through it.
    reply(request, out, find(request, out.stopping()));
}

// The order decides what the switch guards: routes above may_control work while it is off, those
// below it don't. A new route that changes or runs something belongs below.
RemoteRoutes::Answer RemoteRoutes::find(const http::ServerRequest& request, const Cancel& stop) {
    const std::string_view path = path_of(request);
    const bool posts = asks_by(request, "POST"), gets = asks_by(request, "GET");
    if (gets && path == "/health")
        return {200, object([&](json::Writer& out) {
                    // Strangers don't learn the person's name by it.
                    const bool is_known = is_bearer(request.header("Authorization"));
                    out.member("version", ZELK_WINDOW_VERSION).member("remote_control", may_control());
                    out.member("sandbox",
                               is_known ? sandbox() : std::string(state_folder_label()) + "/sandbox");
                })};
    if (posts && path == "/auth/login") return log_in(request);
    if (gets && path == "/api/status") return tell_status();
    if (gets && path == "/api/crew")
        return {200, object([](json::Writer& out) { write_crew(out.key("crew")); })};
    if (gets && path == "/api/projects")
        return {200, object([&](json::Writer& out) {
                    write_projects(out.key("projects"), remote_projects(store_));
                })};
    if (gets && path == "/api/models")
        return {200, object([](json::Writer& out) {
                    const RemoteModels models = remote_models();
                    write_or_null(out, "default", models.usual);
                    write_models(out.key("models"), models);
                })};
    if (posts && path == "/api/notify") return send_message(request, stop);
    // The text of a message may be sent while the switch is off; send_message asks for the switch
    // itself when a file is to go along.
    const bool works = posts && (path == "/api/task" || path == "/api/tides/trigger");
    // Unknown paths are sorted out before the switch is looked at, so they get 404 and not 403.
    if (!works && !(posts && path == "/api/remote-control")) return problem(404, "Not found");
    if (!may_control()) return problem(403, "Remote control is disabled");
    if (path == "/api/task") return start_task(request, stop);
    // "/api/task" has returned above, so `works` can only mean the tide here.
    return works ? trigger_tide(request, stop) : control(request);
}

RemoteRoutes::Answer RemoteRoutes::log_in(const http::ServerRequest& request) {
    const std::string from = caller(request);
    // The attempt takes its place in the count before the password is looked at. Several requests
    // may have passed admits at the same moment, and counting only after the check would let all
    // of them guess.
    if (!failed_logins_.note(from, FailedLogins::Clock::now())) return too_many_logins();
    // Signed by the secret of now: where a new password comes in between, it is of no use.
    const auto token = issue_session_token(wall_ms() / 1000);
    const auto body = json::Document::parse(request.body, {.secret = true});
    // A password that is text decides alone: if it is wrong, the passkey isn't tried. The passkey
    // is read only where the password is missing or of another type.
    const json::Value password = body ? (*body)["password"] : json::Value(),
                      passkey = body ? (*body)["passkey"] : json::Value();
    // A body that isn't JSON gets 400 but stays counted, as forget is reached only with the right
    // credentials.
    if (!body || !(password.string() ? is_remote_password(password.text()) : is_passkey(passkey.text())))
        return body ? problem(401, "Invalid credentials") : problem(400, "Invalid JSON body");
    failed_logins_.forget(from);
    // Told only now, so that a failure in making the token isn't shown to someone whose
    // credentials were wrong.
    if (!token) return problem(500, token.error().text);
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("token", *token)
        .member("expires_in", kSessionSeconds)
        .end_object();
    return {200, std::move(text)};
}

RemoteRoutes::Answer RemoteRoutes::tell_status() {
    return {200, object([&](json::Writer& out) {
                out.member("os", "linux").member("arch", "x86_64").member("sandbox", sandbox());
                out.member("remote_control", may_control()).key("tunnel_tools").begin_array();
                for (const std::string& tool : available_tunnel_tools()) out.value(tool);
                out.end_array();
                write_or_null(out, "tunnel_url", tunnel_.url());
                const RemoteModels models = remote_models();
                out.member("language", interface_language());
                write_or_null(out, "model", models.usual);
                out.key("models").begin_array();
                // The ids are written twice: plain in "models", and with names and icons in
                // "model_items".
                for (const std::string& id : models.ids) out.value(id);
                write_models(out.end_array().key("model_items"), models);
            })};
}

Result<std::string> RemoteRoutes::work(const std::function<Result<std::string>()>& run) {
    // Takes a place when it is made and gives it back when work returns, also for a run that is
    // refused. Counting and reading are one atomic step, so two requests can't both get the last
    // place. `running` has to be declared before `before`, which is initialised from it.
    struct Place {
        std::atomic<int>& running;
        const int before = running++;
        ~Place() { --running; }
    } place{running_};
    // With a limit of 4 and 4 runs going, `before` is 4 and this one is refused; with 3 going it
    // is the fourth and runs.
    if (place.before >= kMostRuns) return fail("Busy", "Too many tasks from elsewhere run already");
    return run();
}

// Waits for the run to end and gives its text. Any other end than done becomes an error with words
// for it, which the callers send with status 500.
Result<std::string> RemoteRoutes::ask(const std::string& prompt, const std::string& folder,
                                      const Cancel& stop) {
    RunEnd run = run_unattended({.folder = folder, .prompt = prompt, .saved = true}, store_, stop);
    if (run.how == RunEnd::How::done) return std::move(run.all);
    return fail("TaskFailed", unfinished_words(run));
}

RemoteRoutes::Answer RemoteRoutes::start_task(const http::ServerRequest& request, const Cancel& stop) {
    const auto body = json::Document::parse(request.body);
    if (!body) return problem(400, "Invalid JSON body");
    const std::string prompt = text_of(*body, "prompt"), wanted = text_of(*body, "cwd");
    if (prompt.empty()) return problem(400, "Prompt is required");
    // Opened even if the request names a folder, as the sandbox is both the default and one of the
    // places where that folder may be.
    auto folder = open_sandbox();
    if (!folder) return problem(500, "The sandbox folder: " + error_reason(folder.error().name));
    if (!wanted.empty()) {
        // Links are resolved before the comparison, so a link inside the sandbox that leads
        // elsewhere is judged by where it leads.
        const auto real = real_path(wanted);
        if (!real || !is_folder(*real)) return problem(400, "Working directory does not exist");
        const auto holds = [&](const RemoteProject& project) {
            // A project whose folder can't be resolved any more holds nothing, and the next one is
            // tried.
            const auto root = real_path(project.folder);
            return root && is_inside(*real, *root);
        };
        // The projects are read from files, which happens only if the folder isn't in the sandbox.
        if (!is_inside(*real, *folder) && std::ranges::none_of(remote_projects(store_), holds))
            return problem(403, "Working directory must be inside sandbox or a registered project");
        // The run gets the resolved path that was checked, not the text of the request.
        folder = *real;
    }
    const auto reply = work([&] { return ask(prompt, *folder, stop); });
    // Busy is 503, so that the client can tell "try later" from a task that failed.
    if (!reply) return problem(reply.error() == "Busy" ? 503 : 500, reply.error().text);
    return {200, object([&](json::Writer& out) { out.member("reply", *reply); })};
}

RemoteRoutes::Answer RemoteRoutes::send_message(const http::ServerRequest& request, const Cancel& stop) {
    const auto body = json::Document::parse(request.body);
    // A body that can't be parsed goes on as an empty text without a file. Whatever message_owner
    // then reports comes back as 400.
    const std::string text(body ? (*body)["text"].text() : ""), file(body ? (*body)["file"].text() : "");
    // Any file of this computer could be fetched that way.
    if (!file.empty() && !may_control()) return problem(403, "Remote control is disabled");
    const auto sent = message_owner(text, file, stop);
    return sent ? Answer{200, R"({"ok":true})"} : problem(400, error_notice(sent.error()));
}

RemoteRoutes::Answer RemoteRoutes::trigger_tide(const http::ServerRequest& request, const Cancel& stop) {
    const auto body = json::Document::parse(request.body);
    if (!body) return problem(400, "Invalid JSON body");
    const std::string name = text_of(*body, "name"), more = text_of(*body, "prompt");
    if (name.empty() && more.empty()) return problem(400, "Tide name or prompt is required");
    // Three cases follow: a planned tide runs by its id, one from a file runs as a plain prompt,
    // and a request without a known tide runs its own prompt. So a name that isn't found is an
    // error only if no prompt came with it.
    const auto tide = find_tide(name);
    if (!tide && more.empty()) return problem(404, "Tide not found");
    const bool planned = tide && !tide->id.empty();
    std::string prompt = tide ? tide->prompt : "";
    // A file's prompt "A" with "B" from the request becomes "A", an empty line, "B". For a planned
    // tide this text isn't used; it gets the addition through `run.added`.
    if (!more.empty()) prompt += (prompt.empty() ? "" : "\n\n") + more;
    std::string folder = tide ? tide->folder : "";
    // Only a run that goes through ask needs a folder from here. A planned tide without one is
    // left to run_tide.
    if (folder.empty() && !planned) {
        auto own = open_sandbox();
        if (!own) return problem(500, "The sandbox folder: " + error_reason(own.error().name));
        folder = std::move(*own);
    }
    const auto reply = work([&]() -> Result<std::string> {
        if (!planned) return ask(prompt, folder, stop);
        // Inside the callback on purpose: if all places are taken, work returns before it, and the
        // tide isn't started.
        TideRun run = TRY(start_tide(tide->id, wall_ms()));
        run.added = more;
        return run_tide(std::move(run), store_, stop);
    });
    if (!reply) return problem(reply.error() == "Busy" ? 503 : 500, reply.error().text);
    return {200, object([&](json::Writer& out) {
                out.member("triggered", name.empty() ? "webhook" : name).member("reply", *reply);
            })};
}

RemoteRoutes::Answer RemoteRoutes::control(const http::ServerRequest& request) {
    const auto body = json::Document::parse(request.body);
    if (!body) return problem(400, "Invalid JSON body");
    // A view into `body`, which is still alive when the callback uses it, because object calls the
    // callback before it returns.
    const std::string_view action = (*body)["action"].text();
    if (!is_one_of(action, {"ping", "list_projects"})) return problem(400, "Unsupported remote action");
    return {200, object([&](json::Writer& out) {
                out.member("action", action);
                if (action == "ping")
                    out.member("pong", true);
                else
                    write_projects(out.key("projects"), remote_projects(store_));
            })};
}

}  // namespace zelk::background
