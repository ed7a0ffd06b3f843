/*
 * Has an engine's servers run by the shared owner, over one FramePipe. Requests go out at once
 * while there is a pipe; otherwise they stay in servers_ and calls_ while a thread searches, and
 * found() sends them. Results of the search and of the pipe come back through hooks_.post, and as
 * nothing here is locked, posted work has to run on the thread that calls the other methods. When
 * no owner can be had, leave() hands servers and calls to the hooks.
 */
#include "engine/extensions/mcp/owner/owner_link.h"

#include <algorithm>
#include <utility>

#include "base/trace/trace.h"
#include "engine/extensions/mcp/owner/find_owner.h"

namespace zelk::extensions::mcp {
namespace {

constexpr int64_t kSearchMs = 3000;
// So many connections in a row may be lost without a message before the servers leave for good.
constexpr unsigned kMostSilent = 3;
constexpr int64_t kPausesMs[] = {1000, 2000, 4000, 8000, 8000};  // between searches that found none
// The top bit marks an owner's question: its 5 is known here as 2^63 + 5, and answer() takes the
// bit off again.
constexpr uint64_t kOwners = uint64_t(1) << 63;  // its questions are told from those of our own servers

}  // namespace

OwnerLink::~OwnerLink() { stop_.request(); }

bool OwnerLink::asked(uint64_t question) { return question & kOwners; }

// Servers are told apart by key alone: one whose key stays keeps its launch, its status and its
// calls.
void OwnerLink::set_servers(const std::map<std::string, Launch>& servers) {
    std::vector<std::string> gone;
    // Collected first, as erasing within the loop would spoil its iterator.
    for (const auto& [key, server] : servers_)
        if (!servers.contains(key)) gone.push_back(key);
    for (const std::string& key : gone) {
        if (pipe_ && servers_[key].held) send(LetGo{key});
        const bool wanted = servers_[key].wanted;
        servers_.erase(key);
        std::vector<uint32_t> ended;
        for (const auto& [id, call] : calls_)
            if (call.what.server == key) ended.push_back(id);
        for (uint32_t id : ended) {
            // A call that still waited for an owner can't have run; one that was sent may have.
            const bool ran = calls_[id].sent;
            calls_.erase(id);
            CallOutcome outcome{.why = CallOutcome::Why::unknown_server, .may_have_run = ran};
            outcome.detail = kStoppedByConfig;
            hooks_.tell(CallEnded{id, std::move(outcome)});
        }
        // Whoever waits for these tools gets an answer, though the server is gone.
        if (wanted) hooks_.tell(ToolsKnown{key, nullptr});
    }
    for (const auto& [key, launch] : servers)
        if (!servers_.contains(key)) servers_[key].launch = launch;
}

void OwnerLink::want_tools(const std::string& key) {
    auto server = servers_.find(key);
    if (server == servers_.end()) return hooks_.tell(ToolsKnown{key, nullptr});
    // Set before the search, because found() sends WantTools for the servers marked so, and
    // give_up() lets them leave at once.
    server->second.wanted = true;
    if (!pipe_) return look_for_owner();
    hold(key, server->second);
    send(WantTools{key});
}

void OwnerLink::call(StartCall call) {
    auto server = servers_.find(call.server);
    if (server == servers_.end())
        return hooks_.tell(CallEnded{call.id, {.why = CallOutcome::Why::unknown_server}});
    if (pipe_) {
        hold(call.server, server->second);
        send(call);
    }
    const uint32_t id = call.id;
    // Noted before the search below, which may give up straight away and then has to find this
    // call to hand it over.
    calls_[id] = {std::move(call), pipe_ != nullptr};
    if (!pipe_) look_for_owner();
}

void OwnerLink::cancel(uint32_t id) {
    auto call = calls_.find(id);
    if (call == calls_.end()) return;
    // A sent call stays in calls_ until the owner reports its end, so it is told once.
    if (call->second.sent) return send(CancelCall{id});
    calls_.erase(call);
    hooks_.tell(CallEnded{id, {.why = CallOutcome::Why::cancelled}});
}

void OwnerLink::answer(AnswerQuestion answer) {
    answer.question &= ~kOwners;
    if (pipe_) send(answer);
}

// Tells the owner of a server once for each connection, as lost() clears `held`. It has to come
// before any message that names the server.
void OwnerLink::hold(const std::string&, Server& server) {
    if (!std::exchange(server.held, true)) send(Hold{server.launch, options_.forms, options_.links});
}

// --- the way there ---

void OwnerLink::look_for_owner() {
    if (looking_) return;
    // Within the pause after a failed search nothing new is tried.
    if (monotonic_ms() < search_at_) return give_up();
    looking_ = true;
    // Used from the search's thread, so it does nothing but post. The weak pointer is tested when
    // the posted work runs, and a link that is gone by then isn't touched.
    auto tell = [this, post = hooks_.post, alive = std::weak_ptr(alive_)](Result<Connection> connection) {
        post([this, alive, found = std::make_shared<Result<Connection>>(std::move(connection))] {
            if (alive.lock()) this->found(std::move(*found));
        });
    };
    // looking_ was cleared by found(), so the last search has already told its result and this
    // wait is short.
    search_.join();
    auto search = Thread::start("mcp-owner", [tell, folder = options_.state_folder, stop = stop_] {
        tell(find_owner(folder, true, Deadline::in_ms(kSearchMs), stop));
    });
    // A thread that can't be started counts as a failed search and takes the same way through
    // post.
    if (search)
        search_ = *std::move(search);
    else
        tell(std::unexpected(std::move(search).error()));
}

void OwnerLink::found(Result<Connection> connection) {
    looking_ = false;
    if (connection) {
        // What a pipe posts after it was lost is nobody's: each has a mark of its own.
        auto mark = std::make_shared<const FramePipe*>();
        auto post = [this, post = hooks_.post, mark, alive = std::weak_ptr(alive_)](auto what) {
            post([this, mark, alive, what = std::move(what)]() mutable {
                if (alive.lock() && pipe_ && *mark == pipe_.get()) what(*this);
            });
        };
        auto pipe = FramePipe::start(
            *std::move(connection),
            {.frame =
                 [post](std::string text) {
                     // The text is parsed on the pipe's thread, and just the finished message is
                     // posted.
                     post([message = read_owner_message(std::move(text))](OwnerLink& to) mutable {
                         if (message) return to.hear(*std::move(message));
                         trace("mcp", "the owner says what is no message: {}", message.error().name);
                         to.lost();
                     });
                 },
             .ended = [post] { post([](OwnerLink& to) { to.lost(); }); }});
        // The pipe's address is known only now. Posted work compares the mark when it runs, not
        // when it is posted.
        if (pipe) {
            *mark = pipe->get();
            pipe_ = *std::move(pipe);
        }
    }
    if (!pipe_) {
        trace("mcp", "servers can't be shared now");
        // The first failure gives a pause of 1000 ms, the fourth 8000 ms, and later ones stay at
        // the last entry.
        search_at_ = monotonic_ms() + kPausesMs[std::min<size_t>(failures_, std::size(kPausesMs) - 1)];
        ++failures_;
        return give_up();
    }
    failures_ = 0;
    // hear() sets it back to 0, so it grows only over connections that brought no message.
    ++silent_;
    // None of these has been sent: lost() empties calls_, so what is here came while there was no
    // pipe.
    for (auto& [id, call] : calls_) {
        hold(call.what.server, servers_[call.what.server]);
        send(call.what);
        call.sent = true;
    }
    for (auto& [key, server] : servers_) {
        if (!server.wanted) continue;
        hold(key, server);
        send(WantTools{key});
    }
}

// With its calls, which may have run.
void OwnerLink::lost() {
    trace("mcp", "the owner is gone");
    // Dropped before the hooks are told, so that a request they make in turn doesn't go to the
    // dead pipe.
    pipe_.reset();
    bool wanted = false;
    for (auto& [key, server] : servers_) {
        wanted |= server.wanted;
        if (!std::exchange(server.held, false)) continue;
        server.status.phase = ServerPhase::idle;
        hooks_.tell(ServerChanged{key, server.status});
    }
    // Taken out of calls_ first, so a call begun by a hook doesn't disturb the loop.
    for (const auto& [id, call] : std::exchange(calls_, {}))
        hooks_.tell(CallEnded{id, {.why = CallOutcome::Why::server_gone, .may_have_run = true}});
    if (silent_ >= kMostSilent) return leave([](const std::string&) { return true; });
    if (wanted) look_for_owner();
}

// Who is wanted now can't wait for the next search; the others can, unless there were too many.
void OwnerLink::give_up() {
    // There are five pauses, so this becomes true with the sixth failed search in a row.
    const bool last = failures_ > std::size(kPausesMs);
    leave([&](const std::string& key) {
        return last || servers_[key].wanted ||
               std::ranges::any_of(calls_, [&](const auto& call) { return call.second.what.server == key; });
    });
}

// Moves the chosen servers and their calls out of the link. `which` is asked before anything is
// erased, as give_up() looks into servers_ and calls_ for its choice. The hook comes last, when
// the link has forgotten them.
void OwnerLink::leave(const std::function<bool(const std::string&)>& which) {
    Left left;
    for (const auto& [key, server] : servers_) {
        if (!which(key)) continue;
        left.servers.push_back(key);
        if (server.wanted) left.wanted.push_back(key);
    }
    std::erase_if(calls_, [&](auto& call) {
        if (std::ranges::find(left.servers, call.second.what.server) == left.servers.end()) return false;
        left.calls.push_back(std::move(call.second.what));
        return true;
    });
    for (const std::string& key : left.servers) servers_.erase(key);
    hooks_.leave(std::move(left));
}

// --- what it says ---

void OwnerLink::hear(OwnerMessage message) {
    silent_ = 0;
    auto server_of = [&](const std::string& key) -> Server* {
        auto server = servers_.find(key);
        return server == servers_.end() ? nullptr : &server->second;
    };
    // For both ToolsKnown and SameTools. A new list is first told as a changed status, then as the
    // answer; SameTools brings the very pointer we hold, so it gives just the answer.
    auto tools_known = [&](const std::string& key, std::shared_ptr<const ToolList> tools) {
        Server* server = server_of(key);
        if (!server) return;
        server->wanted = false;
        if (tools && tools != server->status.tools) {
            server->status.tools = tools;
            hooks_.tell(ServerChanged{key, server->status});
        }
        hooks_.tell(ToolsKnown{key, std::move(tools)});
    };
    if (auto* changed = std::get_if<ServerChanged>(&message)) {
        Server* server = server_of(changed->server);
        if (!server) return;
        // Put in before the status is stored, or each change of phase would lose the known tools.
        changed->status.tools = server->status.tools;
        server->status = changed->status;
        hooks_.tell(std::move(*changed));
    } else if (auto* known = std::get_if<ToolsKnown>(&message)) {
        tools_known(known->server, std::move(known->tools));
    } else if (auto* same = std::get_if<SameTools>(&message)) {
        if (const Server* server = server_of(same->server)) tools_known(same->server, server->status.tools);
    } else if (auto* ended = std::get_if<CallEnded>(&message)) {
        // An end for a call that is no longer noted, such as one of a removed server, is dropped.
        if (calls_.erase(ended->call)) hooks_.tell(std::move(*ended));
    } else if (auto* moved = std::get_if<CallMoved>(&message)) {
        if (calls_.contains(moved->call)) hooks_.tell(std::move(*moved));
    } else if (auto* asks = std::get_if<ServerAsks>(&message)) {
        // Marked before the hooks see it, so that asked() can tell whose question an answer
        // belongs to.
        asks->question.number |= kOwners;
        hooks_.tell(std::move(*asks));
    } else if (auto* withdrawn = std::get_if<Withdrawn>(&message)) {
        hooks_.tell(Withdrawn{withdrawn->question | kOwners});
    } else if (auto* over = std::get_if<LinkOver>(&message)) {
        hooks_.tell(std::move(*over));
    } else if (auto* refused = std::get_if<Refused>(&message)) {
        trace("mcp", "the owner refuses {}", refused->server);
        // It runs as many as it can: this one runs here.
        if (refused->why == Refused::Why::too_many_servers && server_of(refused->server))
            leave([&](const std::string& key) { return key == refused->server; });
    }
}

}  // namespace zelk::extensions::mcp
