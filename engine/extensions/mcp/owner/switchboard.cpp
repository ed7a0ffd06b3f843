/*
 * Decides what each engine may see and ask of the servers that engines share. What engines say and
 * what the registry reports both come in through hear(), and what should follow is queued as steps
 * for the caller to carry out; nothing here talks to a server itself. Engines number their calls
 * as they like, so a call gets the board's own number on its way to the registry and its engine's
 * number again on the way back. Nothing here locks, so one thread has to make the calls.
 */
#include "engine/extensions/mcp/owner/switchboard.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/extensions/mcp/runtime/registry.h"

namespace zelk::extensions::mcp {

using Refusal = Refused::Why;

bool Switchboard::holds(uint32_t engine, const std::string& server) const {
    auto held = held_.find(server);
    return held != held_.end() && held->second.engines.contains(engine);
}

void Switchboard::tell_holders(const std::string& server, const OwnerMessage& message) {
    auto held = held_.find(server);
    if (held == held_.end()) return;
    for (const auto& [engine, tools] : held->second.engines) tell(engine, message);
}

// A list may be long, and is asked for often.
void Switchboard::tell_tools(Held& held, uint32_t engine, const ToolsKnown& known) {
    // The list last told to this engine, null at first. Pointers are compared, not contents, so a
    // new list goes out in full even if it reads the same. The lookup adds a missing engine as a
    // holder, so callers pass only engines that hold the server.
    std::shared_ptr<const ToolList>& before = held.engines[engine];
    if (known.tools && known.tools == before) return tell(engine, SameTools{known.server});
    if (known.tools) before = known.tools;
    tell(engine, known);
}

std::vector<Launch> Switchboard::launches() const {
    std::vector<Launch> launches;
    for (const auto& [key, held] : held_) launches.push_back(held.launch);
    return launches;
}

// --- what engines say ---

void Switchboard::hear(uint32_t engine, EngineMessage message) {
    if (auto* hold = std::get_if<Hold>(&message)) {
        take(engine, std::move(*hold));
    } else if (auto* let = std::get_if<LetGo>(&message)) {
        let_go(engine, let->server);
    } else if (auto* want = std::get_if<WantTools>(&message)) {
        if (holds(engine, want->server))
            steps_.emplace_back(std::move(*want));
        else
            tell(engine, Refused{Refusal::not_held, want->server});
    } else if (auto* call = std::get_if<StartCall>(&message)) {
        start(engine, std::move(*call));
    } else if (auto* cancel = std::get_if<CancelCall>(&message)) {
        // The engine gives its own number. If engines 1 and 2 both have a call 7, running as 1 and
        // 2, engine 1's cancel reaches 1 alone. The entry stays until the registry tells the
        // call's end.
        for (const auto& [number, running] : calls_)
            if (running.engine == engine && running.id == cancel->id) steps_.emplace_back(CancelCall{number});
    } else if (auto* answer = std::get_if<AnswerQuestion>(&message)) {
        auto asked = questions_.find(answer->question);
        if (asked == questions_.end() || asked->second.engine != engine) return;  // no longer, or never
        // Erased at the first answer, so a second one is ignored and let_go() won't decline it as
        // well.
        questions_.erase(asked);
        steps_.emplace_back(std::move(*answer));
    } else if (auto* peek = std::get_if<Peek>(&message)) {
        for (const std::string& server : peek->servers) {
            Peeked peeked{.server = server, .tools = {}};
            if (auto held = held_.find(server); held != held_.end()) {
                const ServerStatus& status = held->second.status;
                peeked.held = true;
                peeked.phase = status.phase;
                if (status.tools) peeked.tools = static_cast<uint32_t>(status.tools->tools.size());
            }
            tell(engine, std::move(peeked));
        }
    }
}

void Switchboard::take(uint32_t engine, Hold hold) {
    const std::string key = key_text(hold.launch);
    if (holds(engine, key)) return;
    const auto mine =
        std::ranges::count_if(held_, [&](const auto& each) { return each.second.engines.contains(engine); });
    // A server that another engine holds takes no new place, so it can be joined even when
    // kMostServers is reached.
    const bool is_new = !held_.contains(key);
    if (static_cast<size_t>(mine) >= kMostHeld || (is_new && held_.size() >= kMostServers))
        return tell(engine, Refused{Refusal::too_many_servers, key});
    Held& held = held_[key];
    held.engines[engine];
    // Kept for the engine, not for the server: one Hold that allows forms allows them for its
    // other servers too.
    answers_[engine].forms |= hold.forms;
    answers_[engine].links |= hold.links;
    if (is_new) {
        held.launch = std::move(hold.launch);
        steps_.emplace_back(ServersChanged{});
        return;
    }
    // Earlier events went by before this engine came, so it gets the present state now.
    tell(engine, ServerChanged{key, held.status});
    if (held.status.tools) tell_tools(held, engine, {key, held.status.tools});
}

void Switchboard::let_go(uint32_t engine, const std::string& server) {
    auto held = held_.find(server);
    if (held == held_.end() || !held->second.engines.erase(engine)) return;
    // Declined, so that the server doesn't wait for an answer that can't come any more.
    std::erase_if(questions_, [&](const auto& asked) {
        if (asked.second.engine != engine || asked.second.server != server) return false;
        steps_.emplace_back(AnswerQuestion{asked.first, "decline", {}});
        return true;
    });
    for (auto& [number, call] : calls_) {
        if (call.engine != engine || call.server != server) continue;
        // 0 is nobody, as engines count from 1. The entry waits for its CallEnded and takes a
        // place in kMostCalls until then, but none in an engine's own count.
        call.engine = 0;
        steps_.emplace_back(CancelCall{number});
    }
    if (!held->second.engines.empty()) return;
    held_.erase(held);
    steps_.emplace_back(ServersChanged{});
}

void Switchboard::gone(uint32_t engine) {
    std::vector<std::string> mine;
    // Collected first, because let_go() may erase from held_.
    for (const auto& [key, held] : held_)
        if (held.engines.contains(engine)) mine.push_back(key);
    for (const std::string& key : mine) let_go(engine, key);
    answers_.erase(engine);
}

void Switchboard::start(uint32_t engine, StartCall call) {
    const auto refuse = [&](Refusal why, CallOutcome::Why told) {
        // Refused tells why, and the CallEnded closes the call for whoever waits on it.
        tell(engine, Refused{why, call.server, call.id});
        tell(engine, CallEnded{call.id, {.why = told}});
    };
    if (!holds(engine, call.server)) return refuse(Refusal::not_held, CallOutcome::Why::unknown_server);
    const auto mine =
        std::ranges::count_if(calls_, [&](const auto& each) { return each.second.engine == engine; });
    if (static_cast<size_t>(mine) >= kMostCallsOfOne || calls_.size() >= kMostCalls)
        return refuse(Refusal::too_many_calls, CallOutcome::Why::server_full);
    // Counts from 1, which leaves 0 to mean no call in a question.
    calls_[++last_call_] = {engine, call.id, call.server};
    call.id = last_call_;
    steps_.emplace_back(std::move(call));
}

// --- what servers say ---

void Switchboard::hear(RegistryEvent event) {
    if (auto* changed = std::get_if<ServerChanged>(&event)) {
        auto held = held_.find(changed->server);
        if (held == held_.end()) return;
        held->second.status = changed->status;
        tell_holders(changed->server, *changed);
    } else if (auto* tools = std::get_if<ToolsKnown>(&event)) {
        auto held = held_.find(tools->server);
        if (held == held_.end()) return;
        for (const auto& [engine, before] : std::map(held->second.engines))
            tell_tools(held->second, engine, *tools);
    } else if (auto* ended = std::get_if<CallEnded>(&event)) {
        auto call = calls_.find(ended->call);
        if (call == calls_.end()) return;
        // An abandoned call ends silently, and its place becomes free.
        if (call->second.engine)
            tell(call->second.engine, CallEnded{call->second.id, std::move(ended->outcome)});
        calls_.erase(call);
    } else if (auto* moved = std::get_if<CallMoved>(&event)) {
        auto call = calls_.find(moved->call);
        if (call != calls_.end() && call->second.engine)
            tell(call->second.engine, CallMoved{call->second.id, std::move(moved->progress)});
    } else if (auto* asks = std::get_if<ServerAsks>(&event)) {
        ask(std::move(*asks));
    } else if (auto* withdrawn = std::get_if<Withdrawn>(&event)) {
        auto asked = questions_.find(withdrawn->question);
        if (asked == questions_.end()) return;
        tell(asked->second.engine, *withdrawn);
        questions_.erase(asked);
    } else if (auto* over = std::get_if<LinkOver>(&event)) {
        tell_holders(over->server, *over);
    }
}

// To the engine of the call that it is about, or to the only one that has calls there. Between two it is
// declined: neither may read what is the other's.
void Switchboard::ask(ServerAsks asks) {
    uint32_t engine = 0;
    bool one = true;
    std::vector<uint32_t> calls;
    // A call that ended or was abandoned adds nothing. If call 1 is engine 1's and call 2 is
    // engine 2's, then {1, 2} sets `engine` to 1, meets 2 and makes `one` false, while {2} gives
    // engine 2 and its own number for the call.
    auto add = [&](uint32_t number) {
        auto call = calls_.find(number);
        if (call == calls_.end() || !call->second.engine) return 0u;
        one &= !engine || engine == call->second.engine;
        engine = call->second.engine;
        calls.push_back(call->second.id);
        return call->second.id;
    };
    // A question that names its call goes by that call alone, whatever else runs there.
    if (asks.question.call)
        asks.question.call = add(asks.question.call);
    else
        for (uint32_t number : asks.calls) add(number);
    // No lookup for 0, which would add an entry for nobody to answers_.
    const Answers answers = engine ? answers_[engine] : Answers();
    const bool can = asks.question.kind == Question::Kind::form ? answers.forms : answers.links;
    if (!one || !can || questions_.size() >= kMostQuestions) {
        trace("mcp", "a question of {} is declined: {} calls", asks.server, calls.size());
        steps_.emplace_back(AnswerQuestion{asks.question.number, "decline", {}});
        return;
    }
    // Remembered with its engine and server, so that nobody else can answer it and let_go() finds
    // it.
    questions_[asks.question.number] = {engine, asks.server};
    asks.calls = std::move(calls);
    tell(engine, std::move(asks));
}

}  // namespace zelk::extensions::mcp
