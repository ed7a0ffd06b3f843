/*
 * Runs MCP servers on one thread and lets other threads use them. Callers leave work in the inbox
 * and wait on `changed`; work() does that work and ticks the Registry, whose events come back
 * through hear(), which files them under the mutex for whoever waits. A question from a server
 * goes by route() into the queue of one call, is put to the host on that caller's own thread, and
 * its answer returns by the inbox. Readers of states() take a published copy. The first set()
 * comes before the thread starts, and the thread is joined before State goes.
 */
#include "engine/extensions/mcp/runtime/servers.h"

#include <fmt/core.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "base/sync/published.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/extensions/mcp/auth/renewals.h"
#include "engine/extensions/mcp/questions/question.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/inbox.h"
#include "engine/extensions/mcp/runtime/placement.h"

namespace zelk::extensions::mcp {
namespace {

// In this order: how long a question to a person stands (ten minutes), how long work() waits at
// the end for servers to go, and how long tools() waits for a server that already failed to list
// its tools in time.
constexpr int64_t kAnswerMs = 600'000, kLastWordsMs = 3500, kSecondLookMs = 1000;
constexpr size_t kShownNameBytes = 160;

// What a call hears while it waits; its own thread takes it out.
struct Waiting {
    // Only compared by address, in route(), to tell whether calls belong to the same agent.
    const void* agent{};
    std::string server;  // its key
    // In order of arrival. call() empties it before it takes the outcome, so progress that came
    // ahead of the end is still passed on.
    std::deque<std::variant<CallProgress, ServerAsks, LinkOver>> news;
    std::map<uint64_t, Cancel> questions;  // that stand: requested once nobody needs the answer
    std::optional<CallOutcome> outcome;
};

std::string_view word(ServerAnswer::Action action) {
    switch (action) {
        case ServerAnswer::Action::cancel: return "cancel";
        case ServerAnswer::Action::decline: return "decline";
        case ServerAnswer::Action::accept: return "accept";
    }
    return "cancel";
}

}  // namespace

struct Servers::State {
    Options options;
    Inbox inbox;
    // What the renewals want done to the Registry becomes an inbox task, so it runs on the thread
    // that owns the Registry. `running` is declared later, but is looked up only when the task
    // runs.
    Renewals renewals{[this](std::function<void(Registry&)> work) {
        inbox.post([this, work = std::move(work)] { work(running->here()); });
    }};
    std::unique_ptr<Placement> running;  // the thread's

    std::mutex mutex;  // for all below
    std::condition_variable changed;
    std::vector<ServerState> states;
    std::map<uint32_t, Waiting> calls;
    uint32_t last_call = 0;
    // A count and not a flag: each waiter in tools() remembers the number it began with, so
    // several can wait for one answer and an earlier answer ends nobody's wait.
    std::map<std::string, uint64_t> answers;  // by key: how often it was told whether there are tools
    bool closing = false;
    // A copy of `states` for readers that don't take the mutex. Whatever changes `states` has to
    // set it again, or they go on seeing the old one.
    Published<std::vector<ServerState>> published;

    Thread thread;

    void work();
    void hear(RegistryEvent event);
    void route(ServerAsks asks);
    void set(std::vector<ServerEntry> entries);
    // Empty for an unknown name and for a held entry alike, as set() gives keys only to entries
    // that aren't held. tools() tells the two apart afterwards.
    std::string key_of(const std::string& name) {  // with the lock held
        for (const ServerState& state : states)
            if (state.entry.name == name && state.entry.held == Held::no) return state.key;
        return {};
    }
    // Until more is heard of it: whoever looks for its tools learns why there are none.
    void note_late(const std::string& key) {  // with the lock held
        // A list or a failure that is already known stays. The note itself lasts until the next
        // ServerChanged, which replaces the whole status.
        for (ServerState& state : states)
            if (state.key == key && !state.status.tools && state.status.list_failure.empty())
                state.status.list_failure = kNotListedInTime;
        published.set(states);
    }
    // Only leaves the answer in the inbox, so it may be called with the lock held, as call() does
    // for questions it drops.
    void answer(uint64_t question, std::string action, std::string content) {
        inbox.post([this, question, action = std::move(action), content = std::move(content)] {
            running->answer(question, action, content);
        });
    }
    ServerAnswer ask(const std::string& server, const Question& question, const CallHost& host,
                     const Cancel& withdrawn, bool& told);
};

void Servers::State::work() {
    Registry& here = running->here();
    for (;;) {
        const int64_t due = here.due(), now = monotonic_ms();
        {
            std::lock_guard lock(mutex);
            if (closing) break;
        }
        // With nothing due it sleeps until a task is posted. A time already past gives no wait:
        // due at 5000 and now 5200 makes max(-200, 0) = 0, and tick() follows at once.
        inbox.run(due == kNever ? Deadline() : Deadline::in_ms(std::max<int64_t>(due - now, 0)));
        here.tick();
    }
    here.close();
    const Deadline end = Deadline::in_ms(kLastWordsMs);
    while (here.running() && !end.passed()) {
        const int64_t wait = std::max<int64_t>(here.due() - monotonic_ms(), 0);
        // Each round ends at the earliest of the next due time, kLastWordsMs and what is left
        // until `end`, so a Registry with nothing due can't hold up the end.
        inbox.run(Deadline::in_ms(std::min<int64_t>(wait, kLastWordsMs)).or_earlier(end));
        here.tick();
    }
    // Destroyed on the thread that used it, together with what is still running after the wait.
    running.reset();
}

void Servers::State::hear(RegistryEvent event) {
    // Before the lock is taken, because route() takes the same mutex itself.
    if (auto* asks = std::get_if<ServerAsks>(&event)) return route(std::move(*asks));
    std::unique_lock lock(mutex);
    if (auto* server = std::get_if<ServerChanged>(&event)) {
        // No stop at the first match: two entries with equal launches have the same key and share
        // one status.
        for (ServerState& state : states)
            if (state.key == server->server) state.status = server->status;
        published.set(states);
        changed.notify_all();
        lock.unlock();
        // Called without the lock, so that it may call back into Servers.
        if (options.changed) options.changed();
        return;
    } else if (auto* tools = std::get_if<ToolsKnown>(&event)) {
        ++answers[tools->server];
    } else if (auto* ended = std::get_if<CallEnded>(&event)) {
        auto call = calls.find(ended->call);
        if (call == calls.end()) return;
        call->second.outcome = std::move(ended->outcome);
        // Taken out of the call, so that call() skips those of its queued questions that nobody
        // has seen yet. The one being asked is withdrawn by the requests below, made once the lock
        // is free.
        std::map<uint64_t, Cancel> questions = std::exchange(call->second.questions, {});
        changed.notify_all();
        lock.unlock();
        for (auto& [number, withdrawn] : questions) withdrawn.request();
        return;
    } else if (auto* moved = std::get_if<CallMoved>(&event)) {
        auto call = calls.find(moved->call);
        if (call == calls.end()) return;
        // A flood of them is worth its last one.
        auto& news = call->second.news;
        // Only neighbours are merged, so the order against questions stays: progress 1, a
        // question, progress 2, progress 3 becomes progress 1, the question, progress 3.
        if (!news.empty() && std::holds_alternative<CallProgress>(news.back())) news.pop_back();
        news.emplace_back(std::move(moved->progress));
    } else if (auto* withdrawn = std::get_if<Withdrawn>(&event)) {
        for (auto& [number, call] : calls) {
            auto question = call.questions.find(withdrawn->question);
            if (question == call.questions.end()) continue;
            // A copy, since call() may erase the entry as soon as the lock is gone. For the same
            // reason the loop isn't continued after the unlock.
            const Cancel cancel = question->second;
            lock.unlock();
            return cancel.request();
        }
    } else if (auto* over = std::get_if<LinkOver>(&event)) {
        // The event names a server and no call, so every call waiting on that server hears it, and
        // its host can compare the link's id.
        for (auto& [number, call] : calls)
            if (call.server == over->server) call.news.emplace_back(*over);
    }
    changed.notify_all();
}

// To the call that it is about, or to the one agent that has calls there. Between two it is declined: neither
// may read what is the other's.
void Servers::State::route(ServerAsks asks) {
    {
        std::lock_guard lock(mutex);
        uint32_t to = asks.question.call;
        if (!to && !asks.calls.empty()) {
            // With calls 4 and 7 of one agent the question goes to 7, the last. If 4 belongs to
            // another agent, `to` becomes 0, which is no call's number as counting starts at 1,
            // and the question is declined below.
            to = asks.calls.back();
            const auto agent_of = [&](uint32_t call) {
                auto found = calls.find(call);
                return found == calls.end() ? nullptr : found->second.agent;
            };
            const void* agent = agent_of(to);
            if (std::ranges::any_of(asks.calls, [&](uint32_t call) { return agent_of(call) != agent; }))
                to = 0;
        }
        auto call = calls.find(to);
        if (call != calls.end() && !call->second.outcome) {
            // Entered together with the news under one lock: call() asks only what it still finds
            // here, and Withdrawn or CallEnded can reach it from now on.
            call->second.questions.emplace(asks.question.number, Cancel());
            call->second.news.emplace_back(std::move(asks));
            changed.notify_all();
            return;
        }
    }
    answer(asks.question.number, "decline", {});
}

void Servers::State::set(std::vector<ServerEntry> entries) {
    std::vector<Placement::Server> servers;
    std::vector<ServerState> next;
    std::unique_lock lock(mutex);
    for (ServerEntry& entry : entries) {
        ServerState state{.entry = std::move(entry)};
        if (state.entry.held == Held::no) {
            // The key is made before the launch is moved out below. Entries that aren't held keep
            // an empty launch in `states`; held ones keep theirs and get no key.
            state.key = key_text(state.entry.launch);
            servers.push_back(
                {std::exchange(state.entry.launch, {}), state.entry.shared && !options.state_folder.empty()});
            // An equal launch has an equal key, so a server that goes on keeps its known tools and
            // status across the replacement. A changed launch starts with an empty status.
            for (const ServerState& old : states)
                if (old.key == state.key) state.status = old.status;
        }
        next.push_back(std::move(state));
    }
    states = std::move(next);
    published.set(states);
    lock.unlock();
    inbox.post([this, servers = std::move(servers)] { running->set_servers(servers); });
    if (options.changed) options.changed();
}

Result<std::shared_ptr<Servers>> Servers::start(std::vector<ServerEntry> entries, Options options) {
    auto state = std::make_shared<State>();
    // The callbacks below are owned by State itself. A shared_ptr in them would keep it alive for
    // good.
    State* raw = state.get();  // the thread ends before it does
    state->options = options;
    state->running = std::make_unique<Placement>(
        Registry::Options{.forms = options.forms, .links = options.links, .sign_ins = raw->renewals.hooks()},
        options.state_folder, [raw](Inbox::Task task) { raw->inbox.post(std::move(task)); },
        [raw](RegistryEvent event) { raw->hear(std::move(event)); });
    // The servers are already waiting in the inbox when the thread makes its first round.
    state->set(std::move(entries));
    state->thread = TRY(Thread::start("mcp", [raw] { raw->work(); }));
    return std::shared_ptr<Servers>(new Servers(std::move(state)));
}

Servers::Servers(std::shared_ptr<State> state) : state_(std::move(state)) {}

Servers::~Servers() {
    {
        std::lock_guard lock(state_->mutex);
        state_->closing = true;
    }
    // An empty task wakes the thread, which may be sleeping without a deadline. `closing` is set
    // before it, so the woken loop sees it; the join then lasts while work() lets the servers go.
    state_->inbox.post([] {});
    state_->thread.join();
}

ServerStates Servers::states() const { return ServerStates(state_->published.get()); }
void Servers::replace(std::vector<ServerEntry> entries) { state_->set(std::move(entries)); }

void Servers::wake(const std::string& server) {
    std::lock_guard lock(state_->mutex);
    const std::string key = state_->key_of(server);
    if (!key.empty()) state_->inbox.post([state = state_.get(), key] { state->running->want_tools(key); });
}

// Unlike tools() it neither asks the server nor waits, and it gives the list even if a later
// listing failed.
std::shared_ptr<const ToolList> Servers::known_tools(const std::string& server) const {
    for (const ServerState& state : states())
        if (state.entry.name == server) return state.status.tools;
    return nullptr;
}

Result<Servers::Tools> Servers::tools(const std::string& server, Deadline deadline, const Cancel& cancel) {
    std::unique_lock lock(state_->mutex);
    const std::string key = state_->key_of(server);
    if (key.empty()) {
        for (const ServerState& state : state_->states)
            if (state.entry.name == server) return Tools{nullptr, words_for_held(state.entry), false};
        return fail("UnknownServer");
    }
    // Once it let somebody wait in vain, the others only look whether it has come to itself.
    for (const ServerState& state : state_->states)
        if (state.key == key && state.status.list_failure == kNotListedInTime)
            deadline = deadline.or_earlier(Deadline::in_ms(kSecondLookMs));
    // Read before the request is posted and under the lock, so the answer can't slip by unnoticed:
    // if the count is 3 here, the wait ends when it differs from 3.
    const uint64_t before = state_->answers[key];
    state_->inbox.post([state = state_.get(), key] { state->running->want_tools(key); });
    auto told =
        wait_until(lock, state_->changed, deadline, cancel, [&] { return state_->answers[key] != before; });
    if (!told && told.error() == "Timeout") state_->note_late(key);
    TRY(std::move(told));
    // Looked up anew by key, as set() may have replaced `states` while the wait had the lock
    // released.
    for (const ServerState& state : state_->states) {
        if (state.key != key) continue;
        if (state.status.tools && state.status.list_failure.empty() && !state.status.is_locked())
            return Tools{state.status.tools, {}, false};
        return Tools{nullptr, describe_unavailable(state.status), state.status.needs_sign_in};
    }
    return fail("UnknownServer");  // it went meanwhile
}

ServerAnswer Servers::State::ask(const std::string& server, const Question& question, const CallHost& host,
                                 const Cancel& withdrawn, bool& told) {
    const FormLevel level = form_level(question.version);
    ServerQuestion to_person{.server = server, .until = Deadline::in_ms(kAnswerMs)};
    // Stands when the host has no way to ask, and is then treated like any other failed answer
    // below.
    Result<ServerAnswer> answer = fail("McpInputRequired");
    if (question.kind == Question::Kind::again) {
        // This kind has no form to read or check: the server's name goes to the person as the
        // message, and the reply is taken as it is.
        to_person.server.clear();
        to_person.message = server;
        if (host.ask) answer = host.ask(to_person, withdrawn);
    } else if (auto text = read_question(question.params, level); !text) {
        answer = std::unexpected(text.error());
    } else if (host.ask) {
        to_person.message = text->message;
        to_person.meta_json = question.params;
        to_person.schema_json = text->schema;
        to_person.url = text->link;
        to_person.link_id = text->link_id;
        to_person.version = question.version;
        answer = host.ask(to_person, withdrawn);
        // Only an accepted form has content to check. An answer that fails becomes an error, so
        // its content is dropped and the server gets a decline.
        if (answer && answer->action == ServerAnswer::Action::accept && text->link.empty()) {
            // Whoever answered, it goes back only if it fits the form.
            auto form = json::Document::parse(text->schema);
            auto content = json::Document::parse(answer->content_json, {.refuse_duplicates = true});
            auto read = form ? read_form(form->root(), level) : fail("InvalidSchema");
            auto fits = read && content ? check_content(*read, content->root()) : fail("InvalidResponse");
            if (!fits) answer = std::unexpected(fits.error());
        }
    }
    if (answer) return *std::move(answer);
    // `told` belongs to the call, so a server that asks five times in one call causes one notice
    // at most.
    if (const std::string_view why = words_for_declined(answer.error().name);
        !why.empty() && !told && host.notice) {
        told = true;
        host.notice(fmt::format("MCP server '{}' asked for input, and zelk declined it: {}.",
                                cut_end(collapse_white_space(server), kShownNameBytes), why));
    }
    // Nobody decided in these cases, so the server hears cancel. Other errors, such as content
    // that doesn't fit, count as decline.
    const bool late = answer.error() == "Timeout" || answer.error() == "McpInputTimedOut" ||
                      answer.error() == "Cancelled" || answer.error() == "TerminalHungUp";
    return {late ? ServerAnswer::Action::cancel : ServerAnswer::Action::decline, {}};
}

CallOutcome Servers::call(const std::string& server, const std::string& tool, const std::string& arguments,
                          const CallHost& host, const Cancel& cancel) {
    State& state = *state_;
    if (cancel.requested()) return {.why = CallOutcome::Why::cancelled};
    std::unique_lock lock(state.mutex);
    const std::string key = state.key_of(server);
    if (key.empty()) return {.why = CallOutcome::Why::unknown_server};
    const uint32_t number = ++state.last_call;
    // The reference stays good while the lock is released: other calls add and erase only their
    // own entries, and std::map doesn't move the rest.
    Waiting& waiting = state.calls[number];
    waiting.agent = host.agent;
    waiting.server = key;
    state.inbox.post(
        [&state, number, key, tool, arguments] { state.running->call(number, key, tool, arguments); });
    bool told = false, cancelled = false;
    for (;;) {
        auto there = [&] { return waiting.outcome || !waiting.news.empty(); };
        // A call that was cancelled still ends by itself: until then its server may work.
        if (!wait_until(lock, state.changed, {}, cancelled ? Cancel::never() : cancel, there)) {
            cancelled = true;
            state.inbox.post([&state, number] { state.running->cancel(number); });
            continue;
        }
        // The wait ended with no news, so the outcome is there.
        if (waiting.news.empty()) break;
        auto news = std::move(waiting.news.front());
        waiting.news.pop_front();
        if (auto* progress = std::get_if<CallProgress>(&news)) {
            lock.unlock();
            if (host.progress) host.progress(*progress);
            lock.lock();
        } else if (auto* over = std::get_if<LinkOver>(&news)) {
            lock.unlock();
            if (host.link_done) host.link_done(over->link_id);
            lock.lock();
        } else if (auto* asks = std::get_if<ServerAsks>(&news)) {
            auto question = waiting.questions.find(asks->question.number);
            // It was answered or withdrawn with the call's end while it stood in the queue, so the
            // host isn't bothered with it.
            if (question == waiting.questions.end() || waiting.outcome) continue;
            const Cancel withdrawn = question->second;
            lock.unlock();
            bool closed = false;
            {
                // While the host is asking, nobody here watches `cancel`. This passes a cancelled
                // call on to the open question, which could otherwise stand for the full ten
                // minutes.
                const Cancel::Callback with_call(cancel, [withdrawn] { withdrawn.request(); });
                ServerAnswer answer = state.ask(server, asks->question, host, withdrawn, told);
                // A question that was withdrawn also comes back as cancel, but says nothing about
                // the person, so the others stay.
                closed = answer.action == ServerAnswer::Action::cancel && !withdrawn.requested();
                state.answer(asks->question.number, std::string(word(answer.action)), answer.content_json);
            }
            lock.lock();
            waiting.questions.erase(asks->question.number);
            if (!closed) continue;
            // Whoever closes a question, or isn't there, needn't see the others that came with it.
            std::erase_if(waiting.news, [&](const auto& each) {
                const auto* other = std::get_if<ServerAsks>(&each);
                if (!other) return false;
                state.answer(other->question.number, "cancel", {});
                waiting.questions.erase(other->question.number);
                return true;
            });
        }
    }
    CallOutcome outcome = *std::move(waiting.outcome);
    // From here on events for this number find no call and are dropped.
    state.calls.erase(number);
    return outcome;
}

}  // namespace zelk::extensions::mcp
