/*
 * Runs MCP servers, local processes and remote ones alike, and tells the outside what becomes of
 * them. Each Server joins three parts: a Supervisor that decides when to start, stop, send or give
 * up, a Session that speaks the protocol, and a Link that carries the messages. Requests go to the
 * supervisor, whose actions act carries out; what arrives on the link goes through the hooks to
 * the session, whose steps pump takes out and handle turns into messages, events or news for the
 * supervisor. Links told to end wait in closing_ apart from their server. The caller has to run
 * tick when due says so.
 */
#include "engine/extensions/mcp/runtime/registry.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/auth/sign_in_events.h"

namespace zelk::extensions::mcp {
namespace {

constexpr int64_t kIdleMs = 600'000, kCloseMs = 3500;  // the second: for those that were told to end

constexpr auto kLoginReasons = enum_words<LoginProblem>({{LoginProblem::none, "no_login"},
                                                         {LoginProblem::login_refused, "login_refused"},
                                                         {LoginProblem::renewal_refused, "refresh_refused"},
                                                         {LoginProblem::more_access_needed, "more_scopes"}});

ServerPhase shown(Supervisor::Phase phase) {
    switch (phase) {
        case Supervisor::Phase::idle: return ServerPhase::idle;
        case Supervisor::Phase::connecting: return ServerPhase::connecting;
        case Supervisor::Phase::ready: return ServerPhase::ready;
        case Supervisor::Phase::backing_off: return ServerPhase::retrying;
        case Supervisor::Phase::failed: return ServerPhase::failed;
    }
    return {};
}

void trace_lost(const Launch& launch, const ServerStatus& status, std::string_view why) {
    trace("mcp", "MCP call lost server={} transport={} why={} protocol={} status=0 restarted=false",
          printable(launch.name), launch.remote() ? "http" : "stdio", why,
          status.version.empty() ? "none" : status.version);
}

}  // namespace

int64_t usual_idle_ms() {
    // A value that is missing, unreadable or 0 falls back to kIdleMs, which is ten minutes.
    const auto ms = read_number<uint32_t>(test_switch(TestSwitch::mcp_idle_ms));
    return ms && *ms ? *ms : kIdleMs;
}

// The name by which servers are known in events and requests: 32 hex digits, which stand for the
// first 16 bytes of the launch key.
std::string key_text(const Launch& launch) { return hex(launch_key(launch)).substr(0, 32); }

// What is known of one server across its starts. The session, the link and http belong to one
// start and are cleared by stop, while the calls, the supervisor and the status live on.
struct Registry::Server {
    struct Call {
        std::string tool, arguments;
    };
    std::string key;
    Launch launch;
    Supervisor supervisor;
    std::unique_ptr<Session> session;  // while a link stands
    std::unique_ptr<Link> link;
    // Not owned: it points into link, so the two must be set and cleared together.
    HttpLink* http = nullptr;  // the same, where it is one
    uint64_t link_id = 0;      // hooks of an earlier link speak of another one
    // Set by the end hook, so that stop knows there is nothing left to close.
    bool link_ended = false;
    // The text of a call stays here from the request until its end, because the supervisor may
    // send it much later and knows it just by number.
    std::map<uint32_t, Call> calls;
    ServerStatus status;
    // The status as last told, to keep quiet when nothing has changed.
    std::optional<ServerStatus> told;
    // needs_sign_in here concerns the present start and is reset by the next one. The field of the
    // same name in status is what others see, and it stays until a login helps.
    bool pumping = false, needs_sign_in = false;
    std::string unread_logins;  // why the saved ones can't be read
    bool starts_later = false;  // once the one before it has ended
    bool older = false;         // it is known to speak the older protocol, or is tried with it
    bool turned = false;        // this start is at its second question
};

Registry::Registry(Options options, Post post, std::function<void(RegistryEvent)> tell)
    : options_(std::move(options)), post_(std::move(post)), tell_(std::move(tell)) {}

Registry::~Registry() = default;

Registry::Server* Registry::find(const std::string& key) {
    auto found = servers_.find(key);
    return found == servers_.end() ? nullptr : found->second.get();
}

// Compares by key, so a server that stays on the list keeps its link and its calls, and the same
// launch given twice makes one server.
void Registry::set_servers(const std::vector<Launch>& launches) {
    std::set<std::string> wanted;
    for (const Launch& launch : launches) {
        const std::string key = key_text(launch);
        wanted.insert(key);
        if (servers_.contains(key)) continue;
        auto server = std::make_unique<Server>(
            Server{.key = key,
                   .launch = launch,
                   .supervisor = Supervisor({.idle_ms = launch.remote() ? 0 : options_.idle_ms})});
        servers_.emplace(key, std::move(server));
    }
    // Collected first, as erasing from the map inside the loop over it would break the loop.
    std::vector<std::string> gone;
    for (const auto& [key, server] : servers_)
        if (!wanted.contains(key)) gone.push_back(key);
    for (const std::string& key : gone) {
        // The drop is acted on while the entry still exists: ending its calls and handing its link
        // to closing_ both need the Server.
        act(*servers_[key], servers_[key]->supervisor.drop(monotonic_ms()));
        servers_.erase(key);
    }
}

void Registry::close() { set_servers({}); }

// Links that are still closing count too, so after close this falls to 0 once they have ended or
// their time is up.
size_t Registry::running() const {
    return closing_.size() + static_cast<size_t>(std::ranges::count_if(servers_, [](const auto& server) {
               return server.second->link != nullptr;
           }));
}

// --- what others want ---

void Registry::want_tools(const std::string& key) {
    Server* server = find(key);
    // An unknown key is still answered, so nobody waits for tools that can't come.
    if (!server) return tell_(ToolsKnown{key, nullptr});
    // A login may have been saved since the server was locked. Without an open link this does
    // nothing, and open_link looks for the login at the next start.
    if (server->status.needs_sign_in) take_saved_login(*server);
    act(*server, server->supervisor.want_tools(monotonic_ms()));
    tell_trouble(*server);
}

void Registry::call(uint32_t number, const std::string& key, std::string tool, std::string arguments) {
    Server* server = find(key);
    if (!server) return tell_(CallEnded{number, {.why = CallOutcome::Why::unknown_server}});
    if (server->status.needs_sign_in) take_saved_login(*server);
    // Stored before the supervisor hears of it, because its actions may send the call at once and
    // act takes the text from here.
    server->calls[number] = {std::move(tool), std::move(arguments)};
    act(*server, server->supervisor.want_call(number, monotonic_ms()));
}

void Registry::cancel(uint32_t number) {
    for (auto& [key, server] : servers_) {
        if (!server->calls.contains(number)) continue;
        // A call that was not sent yet is known to the supervisor alone. One that was sent has to
        // be cancelled with the server, which is the session's work.
        if (!server->supervisor.was_sent(number)) return act(*server, server->supervisor.cancel(number));
        if (server->session) server->session->cancel(number, monotonic_ms());
        return pump(*server);
    }
}

void Registry::answer(uint64_t question, std::string_view action, std::string_view content) {
    // The sessions are asked in turn until one says that the question was its own.
    for (auto& [key, server] : servers_)
        if (server->session && server->session->answer(question, action, content, monotonic_ms()))
            return pump(*server);
}

void Registry::refresh_ended(const std::string& key, TokenGate::Refresh how, HttpLink::Token token,
                             std::string why) {
    Server* server = find(key);
    if (!server || !server->http) return;
    // An empty reason, as open_link gives when there is no refresh hook, leaves the login problem
    // as it was.
    if (how == TokenGate::Refresh::refused && !why.empty())
        server->status.login_problem = LoginProblem::renewal_refused;
    const bool renewed = how == TokenGate::Refresh::ok;
    // The meaning of why depends on the result: after a failure it is what to tell about the
    // login, after a success it is why the new token couldn't be saved. It is copied here because
    // the next branch moves it away.
    server->status.sign_in = renewed ? std::string() : why;
    if (renewed) {
        server->status.unsaved = std::move(why);
        tell_status(*server);
    }
    server->http->refresh_ended(how, std::move(token));
    pump(*server);
}

// --- what the supervisor decides ---

void Registry::act(Server& server, const Supervisor::Actions& actions) {
    using Kind = Supervisor::Action::Kind;
    const int64_t now = monotonic_ms();
    for (const Supervisor::Action& action : actions) {
        switch (action.kind) {
            case Kind::start:
                // Reset here and not in start, since begin_otherwise calls start as well and must
                // stay limited to one second try.
                server.turned = false;
                start(server);
                break;
            case Kind::stop: stop(server); break;
            case Kind::list: server.session->want_tools(now); break;
            case Kind::list_known:
            case Kind::list_failed: {
                const bool known = action.kind == Kind::list_known;
                // The status goes first, as null tools send the listener there for the reason.
                tell_status(server);
                tell_(ToolsKnown{server.key, known ? server.status.tools : nullptr});
                break;
            }
            case Kind::send: {
                Server::Call& call = server.calls[action.call];
                server.session->call(action.call, call.tool, call.arguments, now);
                break;
            }
            case Kind::end: {
                using End = Supervisor::End;
                using Why = CallOutcome::Why;
                server.calls.erase(action.call);
                if (action.why == End::lost) trace_lost(server.launch, server.status, "link_down");
                const bool dropped = action.why == End::dropped || action.why == End::dropped_midway;
                // Only a call that was under way may have run: a lost link or a drop midway leaves
                // that open, the other ends don't.
                CallOutcome outcome{.may_have_run =
                                        action.why == End::lost || action.why == End::dropped_midway};
                // A dropped server usually means that the config changed, so the call ends with
                // unknown_server and kStoppedByConfig. If saved logins couldn't be read, the same
                // drop gives connection_failed, with that reason as the detail.
                outcome.why = action.why == End::cancelled   ? Why::cancelled
                              : action.why == End::full      ? Why::server_full
                              : action.why == End::lost      ? Why::server_gone
                              : !dropped                     ? Why::connection_failed
                              : server.unread_logins.empty() ? Why::unknown_server
                                                             : Why::connection_failed;
                if (dropped)
                    outcome.detail = server.unread_logins.empty() ? kStoppedByConfig : server.unread_logins;
                // Replaces the whole outcome, including its detail and may_have_run, because a
                // missing login explains it better than how the supervisor ended the call.
                if (server.needs_sign_in) outcome = {.why = Why::needs_sign_in};
                if (action.why == End::never_sent && !server.needs_sign_in)
                    outcome.detail =
                        server.status.last_failure == "process" || server.status.last_failure.empty()
                            ? ""
                            : server.status.last_failure;
                tell_(CallEnded{action.call, std::move(outcome)});
                break;
            }
        }
    }
    // Calls made on the session above leave their messages in it as steps; without this they would
    // wait for the next event.
    pump(server);
    tell_status(server);
}

// Looks for a login that was saved and hands it to the open link. It also brings the status up to
// date, so that an old complaint doesn't outlast its cause.
void Registry::take_saved_login(Server& server) {
    if (!server.http || !options_.sign_ins.saved) return;
    HttpLink::Token saved = options_.sign_ins.saved(server.launch);
    // The reason for unreadable logins is taken out of the token before that moves on, and an
    // earlier reason is overwritten even when there is none now.
    server.unread_logins = std::exchange(saved.unread, {});
    server.status.signed_in = !saved.access.empty();
    ServerStatus& status = server.status;
    if (!saved.lost.empty()) {
        status.login_problem = saved.problem;
        status.sign_in = saved.lost;
    }
    // A saved login that no longer lacks access settles this complaint.
    if (status.login_problem == LoginProblem::more_access_needed && !saved.lacks_access) {
        status.login_problem = LoginProblem::none;
        status.needs_sign_in = false;
        status.sign_in.clear();
    }
    // Last, since it moves the token away and the lines above still read it.
    if (status.signed_in) server.http->signed_in(std::move(saved));
}

// The server doesn't let us in, or not everywhere.
void Registry::refused(Server& server, const Challenge& challenge) {
    const BearerChallenge told = read_challenge(challenge.header);
    ServerStatus& status = server.status;
    // The token was accepted but covers too little. The server isn't marked as locked then; the
    // wanted scopes are passed on, and empty pieces from doubled spaces are left out.
    if (challenge.had_token && told.wants_more_access()) {
        status.login_problem = LoginProblem::more_access_needed;
        status.sign_in = describe_wanted_access(server.launch.name);
        std::vector<std::string> scopes;
        for (std::string_view scope : split(told.scope, ' '))
            if (!scope.empty()) scopes.emplace_back(scope);
        if (options_.sign_ins.wants_scopes) options_.sign_ins.wants_scopes(server.launch, scopes);
        return;
    }
    server.needs_sign_in = true;
    status.signed_in = false;
    // Without a token there was no login to refuse, so just the need for one is noted.
    if (!challenge.had_token) return;
    status.login_problem = LoginProblem::login_refused;
    status.sign_in = describe_refused_login(server.launch.name, told);
}

// What is in flight when its server goes speaks of a link that is no more.
LinkHooks Registry::hooks_of(const Server& server) {
    // The hooks hold a key and a link id, not the Server itself, which may be gone or on a newer
    // link by the time they run. Where either doesn't match, the news is dropped; otherwise the
    // session gets it and is pumped.
    auto with = [this, key = server.key, id = server.link_id](auto what) {
        Server* found = find(key);
        if (!found || found->link_id != id || !found->session) return;
        what(*found, monotonic_ms());
        pump(*found);
    };
    return {
        .message =
            [with](Message message, std::optional<uint64_t> about, int status) {
                with([&](Server& to, int64_t now) {
                    to.session->receive(std::move(message), about, status, now);
                });
            },
        .unreadable =
            [with](std::string_view text, std::string_view why, std::optional<uint64_t> about) {
                with([&](Server& to, int64_t now) {
                    to.session->unreadable(text, why, about, now);
                    // Copied into the status, because the session is gone by the time the failure
                    // is put into words.
                    to.status.stray_line = to.session->stray_line();
                });
            },
        .unanswered =
            [with](uint64_t request, Unanswered why, int status) {
                with([&](Server& to, int64_t now) { to.session->unanswered(request, why, status, now); });
            },
        .renewed = [with] { with([](Server& to, int64_t now) { to.session->session_renewed(now); }); },
        .end =
            [this, key = server.key, id = server.link_id](LinkEnd end) {
                // This hook can't use the shared check: a link in closing_ no longer has its id in
                // the Server, yet its end must free its place and let a waiting start go ahead.
                std::erase_if(closing_, [&](const Closing& each) { return each.id == id; });
                Server* found = find(key);
                if (found && found->starts_later) start(*found);
                if (!found || found->link_id != id || !found->link) return;
                found->link_ended = true;
                found->status.exit_code = end.exit_code;
                found->status.exit_signal = end.exit_signal;
                found->status.stderr_tail = found->link->stderr_tail();
                if (end.too_large)  // what it sent was an answer to somebody
                    for (const auto& [number, call] : std::map(found->calls))
                        found->session->lose(number, Unanswered::too_large, monotonic_ms());
                // Steps that the session already has, such as an answer that came just before the
                // end, must get out now: stop destroys the session.
                pump(*found);
                if (!begin_otherwise(*found)) down(*found, end.label);
            },
    };
}

Result<void> Registry::open_link(Server& server) {
    if (!server.launch.remote()) {
        server.link = TRY(start_stdio_link(server.launch, post_, hooks_of(server)));
        return {};
    }
    SignInHooks sign_in{.refresh =
                            [this, launch = server.launch](const Secret& old) {
                                // Without a refresh hook the link still needs an answer, or it
                                // would wait for a token that never comes. The refusal goes
                                // through post_ and so doesn't run inside the link's own call.
                                if (options_.sign_ins.refresh) return options_.sign_ins.refresh(launch, old);
                                post_([this, key = key_text(launch)] {
                                    refresh_ended(key, TokenGate::Refresh::refused, {}, {});
                                });
                            },
                        .needed =
                            [this, key = server.key](const Challenge& challenge) {
                                Server* to = find(key);
                                if (to) refused(*to, challenge);
                            }};
    auto link = TRY(HttpLink::start(server.launch, post_, hooks_of(server), std::move(sign_in)));
    server.http = link.get();
    server.link = std::move(link);
    // Needs http to be set, so it comes after the link is in place.
    take_saved_login(server);
    return {};
}

void Registry::start(Server& server) {
    // Two processes at once could fight over a port or a file.
    server.starts_later = !server.launch.remote() &&
                          std::ranges::find(closing_, server.key, &Closing::server) != closing_.end();
    // The end hook of the old link starts it later, or tick does when the closing time is over.
    if (server.starts_later) return;
    // The new id has to be there before open_link, since hooks_of copies it into the hooks.
    const uint64_t id = server.link_id = ++link_ids_;
    server.link_ended = false;
    server.needs_sign_in = false;
    // Traces of the earlier process go, but last_failure stays until the session has settled, so
    // that a retry can still be explained.
    server.status.exit_code.reset();
    server.status.exit_signal.reset();
    server.status.stray_line.clear();
    server.status.stderr_tail.clear();
    server.session = std::make_unique<Session>(
        Session::Options{.remote = server.launch.remote(),
                         .older_first = server.older,
                         .start_ms = server.launch.start_ms,
                         .limits = {.idle = server.launch.idle_ms, .hard = server.launch.hard_ms},
                         .forms = options_.forms,
                         .links = options_.links},
        question_ids_);
    if (const auto started = open_link(server); !started) {
        trace("mcp", "a server didn't start: {}", started.error().name);
        // Not at once: who wanted it is still being told that it starts.
        return post_([this, key = server.key, id, name = started.error().name] {
            // In the meantime the server may have been removed or started again, and then this
            // failure is no longer its own.
            Server* found = find(key);
            if (found && found->link_id == id) down(*found, name);
        });
    }
    // After the link is open, as the first message needs something to carry it.
    server.session->begin(monotonic_ms());
}

// Takes the session down at once, but gives a link that still runs time to end. Such a link moves
// to closing_, so the Server is free to be erased or started anew.
void Registry::stop(Server& server) {
    server.session.reset();
    server.http = nullptr;
    if (!server.link) return;
    if (std::exchange(server.link_ended, false))
        return post_([gone = std::shared_ptr(std::move(server.link))] {});  // it may be what calls us
    server.link->close();
    closing_.push_back({server.link_id, server.key, std::move(server.link)});
    // One deadline serves the whole list and each stop moves it on: links stopped at 1000 and 3000
    // ms both have until 6500.
    closing_until_ = monotonic_ms() + kCloseMs;
    // From here on the old link's messages find no match, and its end is handled through closing_
    // alone.
    server.link_id = 0;
}

// Many servers end when the first message isn't the one that they know. Such a process is no failed start
// yet: the next one is asked the other question.
bool Registry::begin_otherwise(Server& server) {
    // Holds for a local process that ended before it was ready, once per start. A first try with
    // the newer protocol is followed by one with the older; if that ends too, turned is set and
    // the end hook goes on to down.
    if (server.launch.remote() || !server.session || server.session->ready() || server.turned) return false;
    trace("mcp", "{} ended at its first question, and is asked the other one", server.launch.name);
    stop(server);
    server.turned = true;
    server.older = !server.older;
    // Started directly, so the supervisor doesn't count the first end as a failure or wait before
    // the second try.
    start(server);
    pump(server);
    return true;
}

// The common way out when a start or a running link fails. It records the reason, stops what is
// left and then lets the supervisor choose what comes next, except where a login is missing: that
// drops the server at once.
void Registry::down(Server& server, std::string_view label) {
    trace("mcp", "{} is down: {}", server.launch.name, label);
    if (!server.session || !server.session->ready()) server.older = false;  // it may be another one by now
    server.status.last_failure = label;
    stop(server);
    const bool locked = server.needs_sign_in || label == "needs_auth";
    if (locked && !server.unread_logins.empty()) {  // there may be one: a new login would only be lost, too
        server.needs_sign_in = server.status.needs_sign_in = false;
        server.status.last_failure = server.unread_logins;
        return act(server, server.supervisor.drop(monotonic_ms()));
    }
    if (locked) {
        server.needs_sign_in = true;
        // The exchange lets this be noted when the need first arises, and not again at each failed
        // start while it lasts.
        if (!std::exchange(server.status.needs_sign_in, true))
            note_sign_in(server.launch.name, "needs_login", kLoginReasons[server.status.login_problem]);
        return act(server, server.supervisor.drop(monotonic_ms()));  // trying again won't help
    }
    act(server, server.supervisor.down(monotonic_ms()));
    tell_trouble(server);
}

// --- what its session wants ---

void Registry::pump(Server& server) {
    // handle may call act, which pumps again. Returning here keeps the steps in order and the
    // depth small, because the loop below asks for more until there are none.
    if (server.pumping) return;  // the one that runs takes the rest
    server.pumping = true;
    // Checked on each round, since a step may have stopped the server. The steps are taken out as
    // a list of their own, so those left in it are still handled after the session is gone; hence
    // the tests for a link in handle.
    while (server.session) {
        std::vector<SessionStep> steps = server.session->take();
        if (steps.empty()) break;
        for (SessionStep& step : steps) handle(server, std::move(step));
    }
    server.pumping = false;
}

void Registry::handle(Server& server, SessionStep step) {
    const int64_t now = monotonic_ms();
    if (auto* message = std::get_if<Outgoing>(&step)) {
        trace("mcp", "{}: sends {} {}", server.launch.name, message->method, message->id);
        if (server.link) server.link->send(std::move(*message));
    } else if (auto* forget = std::get_if<Forget>(&step)) {
        if (server.link) server.link->forget(forget->id);
    } else if (auto* settled = std::get_if<Settled>(&step)) {
        // A settled session proves that the server works, so old failures and login troubles are
        // cleared before act tells the status.
        server.status.version = settled->version;
        server.older = server.session->older();
        server.status.last_failure.clear();
        server.status.needs_sign_in = false;
        server.status.sign_in.clear();
        server.status.login_problem = LoginProblem::none;
        server.status.has_been_ready = true;
        act(server, server.supervisor.up(now));
    } else if (auto* unusable = std::get_if<Unusable>(&step)) {
        std::string_view why = unusable->why;
        if (server.link) {
            server.status.stderr_tail = server.link->stderr_tail();
            // The link's own error is closer to the cause than the session's reason. needs_auth is
            // kept, because down looks for exactly that label.
            if (!server.link->last_error().empty() && why != "needs_auth") why = server.link->last_error();
        }
        down(server, why);
    } else if (auto* listed = std::get_if<Listed>(&step)) {
        server.supervisor.listed(now);
        server.status.list_failure = listed->failure;
        // After a failed listing the status keeps the earlier tools, while the event below carries
        // null.
        if (listed->tools) server.status.tools = listed->tools;
        tell_status(server);  // first: whoever waited for the tools looks there
        tell_(ToolsKnown{server.key, listed->tools});
    } else if (auto* ended = std::get_if<CallEnded>(&step)) {
        server.calls.erase(ended->call);
        const bool lost = server.launch.remote() && ended->outcome.kind == CallOutcome::Kind::failure &&
                          ended->outcome.why == CallOutcome::Why::server_gone;
        if (lost) trace_lost(server.launch, server.status, "stream_broken");
        // Copied now, as the event is moved away before the supervisor needs the number.
        const uint32_t number = ended->call;
        if (ended->outcome.why == CallOutcome::Why::needs_sign_in &&
            ended->outcome.kind == CallOutcome::Kind::failure)
            server.status.needs_sign_in = true;
        tell_(std::move(*ended));
        // The caller hears of the end first; what the supervisor then decides, such as the next
        // call, comes after it.
        act(server, server.supervisor.answered(number, lost, now));
    } else if (auto* asked = std::get_if<Asked>(&step)) {
        ServerAsks asks{.server = server.key, .question = std::move(asked->question)};
        for (const auto& [number, call] : server.calls) asks.calls.push_back(number);
        tell_(std::move(asks));
    } else if (auto* moved = std::get_if<CallMoved>(&step)) {
        tell_(std::move(*moved));
    } else if (auto* withdrawn = std::get_if<Withdrawn>(&step)) {
        tell_(*withdrawn);
    } else if (auto* done = std::get_if<LinkDone>(&step)) {
        tell_(LinkOver{server.key, std::move(done->link_id)});
    }
}

void Registry::tell_status(Server& server) {
    server.status.phase = shown(server.supervisor.phase());
    // A server dropped over unreadable logins is idle to the supervisor. It is shown as failed, so
    // that describe_error gives the reason and not an empty text.
    if (server.status.phase == ServerPhase::idle && !server.unread_logins.empty() &&
        server.status.last_failure == server.unread_logins)
        server.status.phase = ServerPhase::failed;
    if (server.told == server.status) return;
    // Noted before telling, so that a listener who calls back in doesn't get the same status
    // again.
    server.told = server.status;
    tell_(ServerChanged{server.key, server.status});
}

// Who waits for its tools needn't wait until it is given up.
void Registry::tell_trouble(Server& server) {
    // Null tools while it backs off release those who wait, and a later listing still reaches them
    // as a new event.
    if (server.supervisor.phase() == Supervisor::Phase::backing_off) tell_(ToolsKnown{server.key, nullptr});
}

// --- time ---

int64_t Registry::due() const {
    // closing_until_ counts just while something is closing: when the last link ended early, its
    // old deadline must not wake anybody.
    int64_t next = closing_.empty() ? kNever : closing_until_;
    for (const auto& [key, server] : servers_) {
        next = std::min(next, server->supervisor.due());
        if (server->session) next = std::min(next, server->session->due());
        if (server->link) next = std::min(next, server->link->due());
    }
    return next;
}

void Registry::tick() {
    const int64_t now = monotonic_ms();
    // Clearing the list destroys links that haven't ended by themselves, which also removes the
    // reason to hold back the servers that start later.
    if (closing_until_ <= now) {  // they had their time
        closing_.clear();
        closing_until_ = kNever;
        for (auto& [key, server] : servers_)
            if (server->starts_later) start(*server);
    }
    for (auto& [key, server] : servers_) {
        if (server->link && server->link->due() <= now) server->link->tick(now);
        if (server->session && server->session->due() <= now) server->session->tick(now);
        // The session's news goes out before the supervisor's clock is looked at, so an answer
        // that is already here counts before a timeout is acted on.
        pump(*server);
        if (server->supervisor.due() <= now) act(*server, server->supervisor.tick(now));
    }
}

}  // namespace zelk::extensions::mcp
