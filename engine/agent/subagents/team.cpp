/*
 * Runs the subagents of one parent: starts, wakes, stops and closes them, logs their work and
 * posts their reports to the parent's inbox. A Hold lets one caller at a time change an entry,
 * while mutex_ guards the list and the fields that other threads read; slow steps run without the
 * mutex. Work goes from begin_work to the worker, and back through at_rest and settle to end_work.
 * What can't be done on the calling thread is queued with keep for the errand thread. Other
 * callers reach awake agents through each_awake, and let_go waits until they are out.
 */
#include "engine/agent/subagents/team.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/agent/calls/parallel.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/in_profile.h"
#include "engine/agent/moments.h"
#include "engine/agent/subagents/child_agent.h"
#include "engine/agent/subagents/entry.h"
#include "engine/agent/subagents/last_words.h"
#include "engine/tools/shell/jobs.h"

namespace zelk::agent {

using sessions::ChildFinish;
using sessions::ChildReportRule;
using sessions::ChildStarter;
using sessions::ChildStop;

namespace {

// A bound on the wait and no promise that the turn is over: after it, stop_turn() leaves a trace
// and goes on.
constexpr int64_t kStopMs = 5000;

// These words stand in the parent's log and are read back by restore() and post_owed(), so
// changing one changes how saved logs are understood. restore() leaves an unknown word as no
// outcome, post_owed() takes it for lost.
constexpr auto kLogged = enum_words<ChildOutcome>({{ChildOutcome::completed, "ok"},
                                                   {ChildOutcome::failed, "failed"},
                                                   {ChildOutcome::cancelled, "cancelled"},
                                                   {ChildOutcome::interrupted, "interrupted"},
                                                   {ChildOutcome::lost, "lost"}});

// A turn that was interrupted makes the work cancelled; the outcome interrupted comes from end()
// or from the log instead. Delivery counts for completed turns alone: completed but not delivered
// gives failed, paused and not delivered gives completed.
ChildOutcome outcome_of(const ChildAgent::Ended& ended) {
    switch (ended.outcome) {
        case TurnEnd::Outcome::interrupted: return ChildOutcome::cancelled;
        case TurnEnd::Outcome::failed: return ChildOutcome::failed;
        case TurnEnd::Outcome::completed:
            if (!ended.delivered) return ChildOutcome::failed;  // a limit or a guard cut it short
            break;
        case TurnEnd::Outcome::paused: break;
    }
    return ChildOutcome::completed;
}

// Hosts hear three words for the five outcomes: interrupted is told as cancelled and lost as
// failed. Reports to the parent use the outcome's own word.
std::string_view phase(ChildOutcome outcome) {
    return word(outcome == ChildOutcome::interrupted ? ChildOutcome::cancelled
                : outcome == ChildOutcome::lost      ? ChildOutcome::failed
                                                     : outcome);
}

// The text comes first and the failure after a blank line. If one of them is empty, the other
// stands alone without the blank line.
std::string output_of(const ChildAgent::Ended& ended) {
    if (ended.failure.empty()) return ended.text;
    return ended.text.empty() ? ended.failure : ended.text + "\n\n" + ended.failure;
}

// No more than its parent may, whatever this says.
PermissionMode mode_of(const config::AgentProfile* profile) {
    return profile && profile->permission_mode ? *profile->permission_mode : PermissionMode::full_access;
}

}  // namespace

Team::Team(const AgentSession& parent) : home_(parent) {}
Team::~Team() {
    end();
    // end() works on a copy of the list, so an entry that joined or woke after that copy may still
    // have its agent. Agents refer to this team and have to be gone before it is.
    for (const EntryRef& entry : entries_) let_go(*entry);  // that began at the same moment
}

// Called with the lock held. The shared pointer keeps the entry alive once the lock is free, even
// after close_entry() has taken it off the list.
Team::EntryRef Team::find(std::string_view id) const {
    for (const EntryRef& entry : entries_)
        if (entry->id == id) return entry;
    return nullptr;
}
// Of several with the same name, the earliest in the list is found.
Team::EntryRef Team::find_named(std::string_view name) const {
    for (const EntryRef& entry : entries_)
        if (entry->spawn.agent == name) return entry;
    return nullptr;
}

// Owed reports count as work too, so who waits for the team doesn't leave before post_owed() is
// through. Called with the lock held.
bool Team::is_busy() const {
    return posting_ || std::ranges::any_of(entries_, [](auto& entry) { return entry->working; });
}
bool Team::busy() const {
    std::lock_guard lock(mutex_);
    return is_busy();
}
Result<void> Team::wait(Deadline until, const Cancel& cancel) const {
    std::unique_lock lock(mutex_);
    // If whoever still works needs an answer of the parent, no end would come without it, so the
    // wait is over then as well.
    return wait_until(lock, changed_, until, cancel, [&] { return !is_busy() || is_stuck(); });
}
// Who works can't go on before the parent answers.
bool Team::is_stuck() const {
    // True as well when nobody works. One busy entry that doesn't wait for the parent is enough to
    // make it false.
    return !posting_ && std::ranges::all_of(entries_, [](auto& entry) {
        return !entry->working || (entry->agent && entry->agent->waits_for_parent());
    });
}
// Changes nothing itself: it makes wait() test again, because what is_stuck() gives depends on
// state inside the agents. Taking the lock keeps the signal from falling between that test and the
// sleep.
void Team::asked() {
    std::lock_guard lock(mutex_);
    changed_.notify_all();
}
void Team::refuse_unanswered() {
    each_awake([](ChildAgent& agent) {
        if (agent.waits_for_parent())
            agent.refuse_all("Your parent ended its turn without answering this request, so it was refused.");
    });
}

uint64_t Team::most_words() const { return home_.settings->now()->settings.max_tool_result_bytes; }

// What a subagent's own thread can't do: ending the worker that it belongs to.
void Team::keep(std::function<void()> errand) {
    // Declared before the lock, so it is destroyed when the mutex is free again: the old thread
    // may still need it on its way out of run_errands().
    Thread last;
    std::lock_guard lock(mutex_);
    errands_.push_back(std::move(errand));
    // While the flag is set, a thread is at the queue and will find this errand. So errands run
    // one at a time, in the order they were added.
    if (std::exchange(errands_run_, true)) return;
    last = std::move(errand_thread_);  // it is at its end
    auto started = Thread::start("team", [this] { run_errands(); });
    // If no thread can be started, the errand stays in the queue and the next call to keep() tries
    // again.
    errands_run_ = started.has_value();
    if (started)
        errand_thread_ = *std::move(started);
    else
        trace("subagent", "what ended has to wait: {}", started.error().name);
}

// The lock is free while an errand runs, as errands take it themselves and may add others. Finding
// the queue empty and clearing the flag happen under one lock, so an errand added by another
// thread is either seen here or starts a new thread. end() waits for that flag.
void Team::run_errands() {
    std::unique_lock lock(mutex_);
    while (!errands_.empty()) {
        auto errand = std::move(errands_.front());
        errands_.pop_front();
        lock.unlock();
        errand();
        lock.lock();
    }
    errands_run_ = false;
    changed_.notify_all();
}

// Opens the session of one that sleeps, or of a new one.
Result<void> Team::wake(Entry& entry, const std::string& instructions, TurnHost* host) {
    // For who holds the entry. One that is awake stays as it is unless there are new instructions;
    // these go into the system texts of a session, so its agent is ended and made anew.
    if (entry.agent && instructions.empty()) return {};
    let_go(entry);
    AgentSession session;
    // While the entry has no profile, it is restored from the snapshot taken at the spawn. A
    // built-in one stays null, except for a copy of the parent, which gets the parent's profile.
    if (const auto& began = entry.spawn.started_with; began && !entry.profile) {
        const bool is_copy = entry.spawn.profile == "agent";  // of its parent
        if (began->from != sessions::ProfileSnapshot::From::builtin)
            entry.profile = restore_profile(home_.setup.workspace_root, entry.spawn.profile, *began);
        else if (is_copy)
            entry.profile = home_.setup.profile;
    }
    // What let_go() kept in memory moves into the new agent, so the conversation has one owner at
    // a time. Its system texts change just when new instructions came.
    if (entry.kept) {
        session = *std::exchange(entry.kept, std::nullopt);
        if (!instructions.empty())
            session.setup.system_texts = child_texts(home_, entry.spawn.agent, instructions);
    } else {
        // For a new entry the id is empty, which makes open_child_session() create a session; the
        // entry takes over its id below.
        session = TRY(open_child_session(home_, {.id = entry.is_new ? std::string() : entry.id,
                                                 .name = entry.spawn.agent,
                                                 .instructions = instructions,
                                                 .route = entry.route,
                                                 .mode = mode_of(entry.profile.get()),
                                                 .profile = entry.profile}));
    }
    session.setup.persons_words = entry.spawn.root.intent;
    if (entry.is_new) {
        if (session.setup.session_id.empty()) session.setup.session_id = random_id();
        std::lock_guard lock(mutex_);
        entry.id = session.setup.session_id;
    }
    // It has mail from before: that is work, and begins at once.
    if (!entry.working && !session.inbox->waiting().empty()) {
        {
            std::lock_guard lock(mutex_);
            // The former work id goes into this one record, which ties the new work to the work it
            // replaces. It is cleared before the result of logging is looked at, so that later
            // records don't carry it even if this one failed.
            entry.spawn.replaces = std::exchange(entry.work_id, "zelkwake:" + random_id());
        }
        auto noted = log(entry, {}, {});
        std::lock_guard lock(mutex_);
        entry.spawn.replaces.clear();
        TRY(std::move(noted));
        entry.working = true;
    }
    // A view from show() or from an earlier waking comes first, and the host is asked just where
    // there is none. This is done without the lock, since the host's code runs here.
    std::shared_ptr<TurnHost> view = entry.view;
    if (!view && host) view = host->child_begins(session);
    const Route route = session.route;
    auto agent = std::make_unique<ChildAgent>(*this, std::move(session), view);
    std::lock_guard lock(mutex_);
    // end() sets ending_ under this lock before it goes through the awake ones. So either it finds
    // this agent in the entry, or this line finds the flag; no agent slips between the two.
    if (ending_) agent->worker().rest();
    entry.view = std::move(view);
    entry.route = route;
    entry.agent = std::move(agent);
    // Goes up by one when a new entry has its first agent, which is also when members() begins to
    // list it.
    version_ += std::exchange(entry.is_new, false);
    return {};
}

// It sleeps from now on. Its conversation is on the disk, or kept.
void Team::let_go(Entry& entry) {
    // Taken out of the entry under the lock, once no call is inside it, but ended without the
    // lock: its worker may be in turn_ended(), which needs the mutex, and waiting for it with the
    // mutex held would block both.
    std::unique_ptr<ChildAgent> agent;
    {
        std::unique_lock lock(mutex_);
        (void)wait_until(lock, changed_, {}, Cancel::never(), [&] { return entry.asked == 0; });
        agent = std::exchange(entry.agent, nullptr);
    }
    if (!agent) return;
    agent->worker().rest();
    // Fetched before the agent goes, and used after it, when no worker is left that could still
    // write to the store or the conversation.
    const auto session = agent->worker().session();
    agent.reset();
    if (!session->store) {
        entry.kept = *session;
    } else if (auto closed = session->store->close(); !closed) {
        trace("subagent", "{} isn't closed well: {}", entry.id, closed.error().name);
    }
}

Result<void> Team::log(const Entry& entry, std::string_view outcome, const ChildFinish& finish) {
    if (!home_.store) return {};
    // An empty outcome records a beginning, with the spawn data; another one records an end, with
    // the finish data. If the parent has no store, nothing is written and that counts as success.
    const bool over = !outcome.empty();
    return home_.store->note_child({.id = entry.id,
                                    .work_id = entry.work_id,
                                    .outcome = std::string(outcome),
                                    .spawn_data = over ? std::string() : child_spawn_json(entry.spawn),
                                    .finish_data = over ? child_finish_json(finish) : std::string()});
}

// It stands in the parent's log before the subagent hears of it: what nobody knows to be sent never runs.
Result<void> Team::begin_work(Entry& entry, UserContent content) {
    const bool by_user = content.by == UserContent::By::user;
    {
        std::lock_guard lock(mutex_);
        entry.work_id = (by_user ? "zelkuser:" : "zelkwake:") + random_id();
        entry.spawn.by = by_user ? ChildStarter::user : ChildStarter::parent;
        // What the person began answers no call of the parent, so end_of() mustn't find it under
        // the call that started this child.
        if (by_user) entry.spawn.call.clear();
    }
    TRY(log(entry, {}, {}));
    {
        std::lock_guard lock(mutex_);
        // Set before the message goes out, or wait() could find the team idle while the worker has
        // already begun.
        entry.working = true;
    }
    tell_delegation(entry, "dispatched");
    auto sent = deliver(entry, std::move(content));
    // The log has a beginning by now, so a failed delivery needs an end there too. The parent gets
    // no report, since the error goes back to the caller.
    if (!sent)
        end_work(entry, ChildOutcome::failed, {.failure = std::string(sent.error().name), .report = false},
                 {});
    return sent;
}

// Its parent's host alone: hooks hear of subagents by events of their own.
void Team::tell_delegation(const Entry& entry, std::string_view phase, std::string_view said) const {
    // The host is that of the latest turn_begins(). While there is none, nobody is told.
    if (TurnHost* host = host_)
        host->hear({.kind = Moment::Kind::delegation,
                    .text = phase,
                    .purpose = entry.spawn.call,
                    .child = entry.id,
                    .work = entry.work_id,
                    .said = said});
}

Result<void> Team::deliver(Entry& entry, UserContent content) {
    // The work id travels with the message into the child's own log, where last_words() later
    // finds the turn by it.
    content.work_id = entry.work_id;
    sessions::Mail mail{.skills = {}, .ref = {}};
    if (content.by == UserContent::By::parent) mail.from = SteeringSource::parent_agent;
    mail.content = std::move(content);
    TRY(entry.agent->inbox()->post(std::move(mail), home_.store != nullptr));
    return {};
}

// What it came to is in the log first, then in the parent's mail, and only then is it nobody's work any more.
void Team::end_work(Entry& entry, ChildOutcome outcome, const ChildFinish& finish, std::string output) {
    // A log that can't be written holds up nothing else: the host and the parent still hear of the
    // end, and the entry is freed.
    if (auto noted = log(entry, kLogged[outcome], finish); !noted)
        trace("subagent", "{}: the end of its work isn't saved: {}", entry.id, noted.error().name);
    if (!ending_) tell_delegation(entry, phase(outcome), output);
    // While the team ends, neither host nor inbox is used; the record above is then what remains
    // of this work.
    if (finish.report && !ending_)
        post_report(entry.spawn, entry.id, entry.work_id, outcome, std::move(output), finish);
    std::lock_guard lock(mutex_);
    entry.outcome = outcome;
    entry.failure = finish.failure;
    entry.working = entry.stopped_by_user = false;
    silent_ends_ += !finish.report;
    changed_.notify_all();
}

// Takes the spawn and the ids and not an entry, because post_owed() also reports on work whose
// entry isn't in the list.
void Team::post_report(const sessions::ChildSpawn& spawn, const std::string& id, const std::string& work_id,
                       ChildOutcome outcome, std::string output, const ChildFinish& finish) {
    const SubagentReport report{.agent = spawn.agent,
                                .child_id = id,
                                .work_id = work_id,
                                .output = std::move(output),
                                .outcome = word(outcome),
                                .cause = finish.cause ? word(*finish.cause) : std::string_view(),
                                .dropped = finish.unrun,
                                .started_by_user = spawn.by == ChildStarter::user,
                                .keeps_conversation = !finish.closed};
    sessions::Mail mail{
        .from = SteeringSource::mailbox, .skills = {}, .ref = {}, .sender = id, .kept_by_sender = true};
    mail.content.text = framed(report, most_words());
    mail.content.by = UserContent::By::child;
    // A report that can't be posted is traced and not tried again here; the end of the work
    // doesn't depend on it.
    if (auto posted = home_.inbox->post(std::move(mail)); !posted)
        trace("subagent", "a report isn't delivered: {}", posted.error().name);
}

void Team::turn_ended(ChildAgent& child) {
    EntryRef entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(child.id());
        if (!entry || entry->spawn.report != ChildReportRule::every_turn) return;
    }
    // The last one's comes when the work ends.
    const ChildAgent::Ended ended = child.ended();
    // Mail that still waits means another turn under the same work. If a second message waits when
    // the first turn completes, that turn is reported here, and the turn that leaves the inbox
    // empty through settle(). A failed or interrupted turn gets no report of its own.
    if (ended.outcome == TurnEnd::Outcome::completed && !child.inbox()->waiting().empty())
        post_report(entry->spawn, entry->id, entry->work_id, outcome_of(ended), ended.text, {});
}

void Team::at_rest(const ChildAgent& child) {
    // The errand takes the id and not the child, which may be gone when its turn comes. An id that
    // isn't found, or an entry that has been closed meanwhile, gives no Hold, and nothing happens.
    keep([this, id = child.id()] {
        EntryRef entry;
        {
            std::lock_guard lock(mutex_);
            entry = find(id);
        }
        if (const Hold held(*this, std::move(entry)); held) settle(*held);
    });
}

// Its worker has nothing left to do: the work is over, and it sleeps until somebody writes to it.
void Team::settle(Entry& entry) {
    // Time has passed since at_rest() queued this, so its ground is tested again: the child may
    // sleep, may have new work, or the team may be ending, in which case end() finishes the entry
    // itself.
    if (!entry.agent || ending_ || !entry.agent->worker().at_rest()) return;
    if (!entry.agent->inbox()->waiting().empty()) return;  // it goes on, and rests again
    if (entry.working) {
        const ChildAgent::Ended ended = entry.agent->ended();
        const ChildOutcome outcome = outcome_of(ended);
        ChildFinish finish{.failure = ended.failure};
        // The rule never silences completed and cancelled work, but a failure is reported all the
        // same.
        finish.report = entry.spawn.report != ChildReportRule::never || outcome == ChildOutcome::failed;
        // The mark comes from stop() or cancel() and names the person as the cause. A turn
        // cancelled without it is logged with no cause.
        if (outcome == ChildOutcome::cancelled && entry.stopped_by_user) {
            finish.by = ChildStarter::user;
            finish.cause = ChildStop::user_stop;
        }
        end_work(entry, outcome, finish, output_of(ended));
    }
    // A server that it started goes on, and it with that.
    const auto session = entry.agent->worker().session();
    if (!session->workshop.jobs || session->workshop.jobs->running().empty()) let_go(entry);
}

// A turn that was stopped is over, unless the person wrote more.
Team::Stopped Team::stop_entry(Entry& entry, bool by_user) {
    const Stopped stopped =
        stop_turn(entry,
                  by_user ? "The person stopped you before this request was answered. Do not retry it."
                          : "Your parent stopped you before answering this request. Do not retry it.",
                  false);
    if (!entry.agent) return stopped;
    // The parent's messages were taken back, so mail that still waits came from somebody else.
    // Then the work isn't ended and the agent stays awake for it.
    const bool goes_on = !entry.agent->inbox()->waiting().empty();
    // The parent gets a report if the person did the stopping, and none about a stop of its own.
    if (stopped.was_working && !goes_on)
        end_work(entry, ChildOutcome::cancelled,
                 {.report = by_user,
                  .by = by_user ? ChildStarter::user : ChildStarter::parent,
                  .cause = by_user ? std::optional(ChildStop::user_stop) : std::nullopt,
                  .unrun = stopped.dropped},
                 entry.agent->ended().text);
    // Takes back the rest() of stop_turn(), for a worker that has mail to go on with.
    entry.agent->worker().rest(false);
    if (!goes_on) let_go(entry);
    return stopped;
}

// Ends what runs, and takes back what the parent wrote and it hasn't read; or all that it was sent.
Team::Stopped Team::stop_turn(Entry& entry, const std::string& why, bool all_mail) {
    Stopped stopped{.was_working = entry.working};
    if (!entry.agent) return stopped;
    Worker& worker = entry.agent->worker();
    // The order matters: it rests first, so that no further turn begins once this one is
    // cancelled; then unread mail is withdrawn; then its requests are refused, so that a turn
    // waiting for leave gets the reason as its answer; and then the turn is cancelled.
    worker.rest();
    // A message counts as dropped if take_back() really returned it: with three tried and two
    // returned, dropped is 2.
    for (const sessions::Mail& mail : entry.agent->inbox()->waiting())
        if (all_mail || mail.from == SteeringSource::parent_agent)
            stopped.dropped += entry.agent->inbox()->take_back(mail.number).has_value();
    entry.agent->refuse_all(why);
    worker.cancel();
    if (!worker.wait(Deadline::in_ms(kStopMs), Cancel::never()))
        trace("subagent", "{} doesn't end its turn", entry.id);
    return stopped;
}

Result<Team::Stopped> Team::close_entry(Entry& entry, bool by_user) {
    const Stopped stopped =
        stop_turn(entry,
                  by_user ? "The person closed you before this request was answered. Do not retry it."
                          : "Your parent closed you before answering this request. Do not retry it.",
                  true);
    // The parent hears of a closing by the person if that cut work short. Closing an idle one, or
    // closing by the parent itself, brings no report.
    const ChildFinish finish{.report = by_user && stopped.was_working,
                             .by = by_user ? ChildStarter::user : ChildStarter::parent,
                             .cause = by_user ? std::optional(ChildStop::user_close) : std::nullopt,
                             .unrun = stopped.dropped,
                             .closed = true};
    // The end of work is what the log can tell: for who has none, this is some.
    auto noted = Result<void>();
    if (!stopped.was_working) {
        std::lock_guard lock(mutex_);
        entry.work_id = "zelkwake:" + random_id();
    }
    // restore() passes over a child whose finish says closed. An idle one therefore gets a
    // beginning and an end written here, or it would be back in the list when the session is
    // loaded again.
    if (!stopped.was_working) noted = log(entry, {}, {});
    if (noted) noted = log(entry, kLogged[ChildOutcome::cancelled], finish);
    // If the log doesn't take it, the child isn't closed: the entry stays in the list, its worker
    // may go on, and the caller gets the error.
    if (!noted) {
        if (entry.agent) entry.agent->worker().rest(false);
        return std::unexpected(std::move(noted).error());
    }
    // Copied now, as let_go() below takes the agent away.
    std::string said = entry.agent ? entry.agent->ended().text : std::string();
    if (stopped.was_working) tell_delegation(entry, phase(ChildOutcome::cancelled), said);
    if (finish.report)
        post_report(entry.spawn, entry.id, entry.work_id, ChildOutcome::cancelled, std::move(said), finish);
    let_go(entry);
    std::lock_guard lock(mutex_);
    entry.working = false;
    // Set under the same lock as the removal, so that a Hold waiting for this entry gives up and
    // doesn't take one that is off the list.
    entry.gone = true;
    ++version_;
    if (by_user) closed_by_user_.push_back(entry.spawn.agent);
    // The caller's Hold shares the entry, so it lives on until that Hold is done.
    std::erase_if(entries_, [&](const EntryRef& one) { return one.get() == &entry; });
    changed_.notify_all();
    return stopped;
}

// Calls into those that are awake, without holding them: they stay for that long.
void Team::each_awake(const std::function<void(ChildAgent&)>& f) const {
    // The count goes up under the lock, and let_go() waits for it to be zero, so the agents stay
    // while f runs without the mutex. For the same reason f must not lead to let_go() of an entry
    // it was called for: that would wait for itself.
    std::vector<EntryRef> awake;
    {
        std::lock_guard lock(mutex_);
        for (const EntryRef& entry : entries_) {
            if (!entry->agent) continue;
            ++entry->asked;
            awake.push_back(entry);
        }
    }
    for (const EntryRef& entry : awake) f(*entry->agent);
    std::lock_guard lock(mutex_);
    for (const EntryRef& entry : awake) --entry->asked;
    changed_.notify_all();
}

void Team::cancel() {
    {
        std::lock_guard lock(mutex_);
        // Marks those at work, so that settle() can name the person as the cause, and clears the
        // mark of idle ones, whose next work wasn't stopped.
        for (const EntryRef& entry : entries_) entry->stopped_by_user = entry->working;
    }
    each_awake([](ChildAgent& agent) {
        agent.refuse_all("The prompt was cancelled before this request was answered.");
        agent.worker().cancel_with_mail();  // it may not have begun yet
    });
}

void Team::end() {
    std::vector<EntryRef> all;
    {
        std::lock_guard lock(mutex_);
        // The first caller does the work. A later one returns at once, even if the first isn't
        // through yet.
        if (ending_.exchange(true)) return;
        all = entries_;
    }
    // All are told before one is waited for.
    each_awake([](ChildAgent& agent) {
        // As in stop_turn(), rest comes before the cancel, or a worker could begin its next turn
        // in between.
        agent.worker().rest();
        agent.refuse_all({});
        agent.worker().cancel();
    });
    constexpr size_t kAtOnce = 64;
    auto end_one = [&](size_t i) {
        const Hold held(*this, all[i]);
        if (!held) return;
        if (held->working && held->agent) {
            (void)held->agent->worker().wait(Deadline::in_ms(kStopMs), Cancel::never());
            // Done means that the last turn completed and no mail is left. Other work is logged as
            // interrupted, which post_owed() takes as a reason to wake the child. The output is
            // left empty, since end_work() hands it to nobody while the team ends.
            const bool done = held->agent->ended().outcome == TurnEnd::Outcome::completed &&
                              held->agent->inbox()->waiting().empty();
            end_work(*held, done ? outcome_of(held->agent->ended()) : ChildOutcome::interrupted,
                     {.cause = done ? std::nullopt : std::optional(ChildStop::zelk_quit)}, {});
        }
        let_go(*held);
    };
    // With nobody awake the whole round is left out. Otherwise up to 64 entries are ended side by
    // side, so that their waits overlap and don't add up.
    if (std::ranges::any_of(all, [](auto& entry) { return entry->agent != nullptr; }))
        side_by_side(all.size(), kAtOnce, end_one, [](size_t) {});
    std::unique_lock lock(mutex_);
    (void)wait_until(lock, changed_, {}, Cancel::never(), [&] { return !errands_run_; });
    const Thread last = std::move(errand_thread_);
    // Unlocked by hand: the thread object was declared after the lock and is destroyed before it,
    // which would otherwise happen with the mutex held.
    lock.unlock();
}

// Fills the list with sleepers from the parent's log and opens none of them; wake() does that when
// somebody needs one. Closed and lost ones are left out, and so are those whose spawn can't be
// read, for which it returns notices.
Texts Team::restore(sessions::LoadedSession& loaded) {
    constexpr size_t kMostTold = 5;
    std::vector<std::string> unreadable;
    std::lock_guard lock(mutex_);
    for (const sessions::ChildEntry& child : loaded.children) {
        // One of an earlier version has no data: it takes no messages.
        ChildFinish finish = sessions::read_child_finish(child.finish_data);
        if (child.spawn_data.empty() || finish.closed) continue;
        const auto outcome = kLogged.find(child.outcome);
        if (outcome == ChildOutcome::lost) continue;  // there is nothing to go on with
        std::string name;
        auto spawn = sessions::read_child_spawn(child.spawn_data, &name);
        if (!spawn) {
            unreadable.push_back((name.empty() ? "one of its subagents" : "its subagent " + name) + " (" +
                                 std::string(spawn.error().name) + ")");
            continue;
        }
        auto entry = std::make_shared<Entry>();
        entry->id = child.id;
        entry->work_id = child.work_id;
        entry->spawn = *std::move(spawn);
        entry->outcome = outcome;
        entry->failure = std::move(finish.failure);
        entry->is_new = false;
        entries_.push_back(std::move(entry));
    }
    version_ += !entries_.empty();
    // Owed reports and unread mail are set aside here, and turn_begins() hands them over, once
    // there is a host.
    owed_ = std::move(loaded.owed_reports);
    // Framed outputs among the parent's open inputs go to unread_ and come back later as mail from
    // children. The other inputs stay in place for the caller.
    std::erase_if(loaded.open_inputs, [&](UserContent& input) {
        if (!is_untrusted_output(input.text)) return false;
        unread_.push_back(std::move(input));
        return true;
    });

    Texts notices;
    // Gives five notices at most. Five unreadable ones get a notice apiece; of eight, four are
    // named and the fifth notice counts the other four.
    const size_t told = unreadable.size() > kMostTold ? kMostTold - 1 : unreadable.size();
    for (size_t i = 0; i < told; ++i)
        notices.push_back("zelk can't read what this session's log saved for " + unreadable[i] +
                          ", so it left that subagent out. That subagent's own log is still saved.");
    if (told < unreadable.size())
        notices.push_back("zelk can't read what this session's log saved for " +
                          std::to_string(unreadable.size() - told) +
                          " more of its subagents, so it left them out too. Their own logs are still saved.");
    return notices;
}

void Team::turn_begins(TurnHost& host) {
    // Kept as a plain pointer and not cleared in turn_over(), so the host has to stay valid for as
    // long as the team may tell it something.
    host_ = &host;
    std::vector<UserContent> unread;
    bool owes = false;
    {
        std::lock_guard lock(mutex_);
        parent_works_ = true;
        unread.swap(unread_);
        // Raised here and not on the errand thread, so that busy() is true from this moment. It is
        // touched just when something is owed, and a hand-over that already runs isn't started
        // twice.
        owes = !owed_.empty() && !std::exchange(posting_, true);
    }
    for (UserContent& content : unread) {
        content.by = UserContent::By::child;
        sessions::Mail mail{.from = SteeringSource::mailbox, .skills = {}, .ref = {}};
        mail.content = std::move(content);
        (void)home_.inbox->post(std::move(mail));
    }
    if (owes) keep([this] { post_owed(); });
}

void Team::turn_over() {
    {
        std::lock_guard lock(mutex_);
        parent_works_ = false;
        changed_.notify_all();
    }
    // What it hasn't read yet begins its next turn.
    const std::vector<sessions::Mail> unread = home_.inbox->waiting();
    each_awake([&](ChildAgent& agent) {
        // A child whose message is still unread is left alone, because the parent will see it in
        // its next turn. For the others the parent has read it and ended without an answer.
        if (agent.waits_for_parent() && !contains(unread, agent.id(), &sessions::Mail::sender))
            agent.parent_is_done();
    });
}

// What an earlier process didn't hand over. Who was sent something then, and never read it, works on that
// now.
void Team::post_owed() {
    std::vector<sessions::ChildEntry> owed;
    {
        std::lock_guard lock(mutex_);
        owed.swap(owed_);
    }
    for (const sessions::ChildEntry& work : owed) {
        auto spawn = sessions::read_child_spawn(work.spawn_data);
        // Work whose spawn can't be read is passed over, and once the team is ending so is what is
        // left.
        if (!spawn || ending_) continue;
        ChildFinish finish = sessions::read_child_finish(work.finish_data);
        ChildOutcome outcome = kLogged.find(work.outcome).value_or(ChildOutcome::lost);
        EntryRef entry;
        {
            std::lock_guard lock(mutex_);
            entry = find(work.id);
        }
        // wake() sets working if mail from before is waiting. Then the new work reports in place
        // of this one; if not, the child goes back to sleep and this work is reported from its
        // log. An entry that isn't in the list gives no Hold and goes straight to the report.
        if (const Hold held(*this, entry); held && outcome == ChildOutcome::interrupted) {
            if (auto woken = wake(*held, {}, host_); !woken)
                trace("subagent", "{} can't be opened: {}", work.id, woken.error().name);
            else if (held->working)
                continue;  // it goes on, and that work's report takes the place of this one
            else
                let_go(*held);
        }
        const LastWords last = last_words(work.id, work.work_id);
        // A whole answer in the child's own log outweighs what the parent's log says, so the work
        // is reported as completed and without a cause.
        if (outcome == ChildOutcome::interrupted && last.complete) {
            outcome = ChildOutcome::completed;
            finish.cause.reset();
        }
        // Without an entry nobody can write to this child any more, so the report must not say
        // that its conversation is kept.
        finish.closed |= !entry;
        post_report(*spawn, work.id, work.work_id, outcome,
                    output_of({.text = last.text, .failure = finish.failure}), finish);
    }
    std::lock_guard lock(mutex_);
    posting_ = false;
    changed_.notify_all();
}

// With the lock.
Team::Member Team::info(const Entry& entry) const {
    Member member;
    member.id = entry.id;
    member.name = entry.spawn.agent;
    member.purpose = entry.spawn.purpose;
    member.outcome = entry.outcome;
    member.report = static_cast<tools::ReportRule>(entry.spawn.report);
    member.model = entry.route.model;
    // For a sleeper this is the final state. An awake one may get a waiting state below, which
    // takes precedence over working; a request for leave comes before a question of a server.
    member.state = entry.working                                ? MemberState::working
                   : entry.outcome == ChildOutcome::interrupted ? MemberState::interrupted
                                                                : MemberState::idle;
    if (!entry.agent) return member;
    if (!entry.agent->questions().waiting().empty()) {
        member.state = MemberState::waiting_for_approval;
    } else if (entry.agent->asks_person()) {
        member.state = MemberState::waiting_for_answer;
    }
    member.waiting_messages = entry.agent->inbox()->waiting().size();
    const ChildAgent::Activity activity = entry.agent->activity();
    member.activity = activity.tool;
    // Held at zero before the cast, since a negative span would become a huge unsigned number.
    // 4999 ms gives 4 s.
    member.active_s = static_cast<uint64_t>(std::max<int64_t>(0, monotonic_ms() - activity.since_ms)) / 1000;
    return member;
}

std::vector<Team::Member> Team::members() const {
    std::lock_guard lock(mutex_);
    std::vector<Member> all;
    for (const EntryRef& entry : entries_)
        if (!entry->is_new) all.push_back(info(*entry));
    return all;
}

std::optional<Team::EndedWork> Team::end_of(const std::string& call_id) const {
    std::unique_lock lock(mutex_);
    // Finds nothing while the work still runs, or if it has no outcome yet.
    const auto found = std::ranges::find_if(
        entries_, [&](const EntryRef& entry) { return !entry->working && entry->spawn.call == call_id; });
    if (found == entries_.end() || !(*found)->outcome) return std::nullopt;
    // Copied under the lock, so that reading the child's log from disk can go on without it.
    // Without a readable log the output is the failure alone.
    const std::string id = (*found)->id, work_id = (*found)->work_id, failure = (*found)->failure;
    const std::string_view how = phase(*(*found)->outcome);
    lock.unlock();
    return EndedWork{how, output_of({.text = last_words(id, work_id).text, .failure = failure})};
}

std::string Team::note() const {
    const std::vector<Member> all = members();
    return team_note({all.begin(), all.end()});
}

// An agent that is awake keeps the view it was made with. The new one serves the next waking, and
// the errors of tell().
void Team::show(const std::string& id, std::shared_ptr<TurnHost> view) {
    std::lock_guard lock(mutex_);
    if (const EntryRef entry = find(id)) entry->view = std::move(view);
}

// What the person types to a subagent; who shows it hears what went wrong.
void Team::tell(const std::string& id, UserContent content) {
    // Queued, because waking opens files and a Hold may have to wait. As errands keep their order,
    // messages reach a subagent in the order they were typed.
    keep([this, id, content = std::move(content)] {
        EntryRef entry;
        {
            std::lock_guard lock(mutex_);
            entry = find(id);
        }
        const Hold held(*this, entry);
        if (!held || ending_) return;
        auto sent = wake(*held, {}, nullptr);
        // Work that runs gets this as further mail under its own id, and an idle child begins new
        // work, which is logged first. wake() may just have set working itself, for mail from
        // before.
        if (sent) sent = held->working ? deliver(*held, content) : begin_work(*held, content);
        if (sent || !held->view) return;
        const std::string text =
            held->spawn.agent + " didn't get your message: " + std::string(sent.error().name);
        held->view->report(SessionText{SessionText::Kind::error, text, {}, {}});
    });
}

void Team::stop(const std::string& id) {
    {
        std::lock_guard lock(mutex_);
        // Marked before the cancel below, so that a settle() that comes ahead of the queued errand
        // still names the person as the cause.
        if (const EntryRef entry = find(id)) entry->stopped_by_user = entry->working;
    }
    // The turn is cancelled from the caller's thread at once. The rest, which may wait up to five
    // seconds for the worker, is left to the errand.
    each_awake([&](ChildAgent& agent) {
        if (agent.id() != id) return;
        agent.worker().rest();
        agent.worker().cancel();
    });
    keep([this, id] {
        EntryRef entry;
        {
            std::lock_guard lock(mutex_);
            entry = find(id);
        }
        const Hold held(*this, entry);
        if (held) (void)stop_entry(*held, true);
    });
}

Result<void> Team::close(const std::string& id) {
    EntryRef entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(id);
    }
    // Done on the caller's thread, unlike stop(), so that an error of the log can be returned. An
    // unknown id, or one that is already gone, counts as success.
    if (const Hold held(*this, entry); held) TRY(close_entry(*held, true));
    return {};
}

Texts Team::unread(const std::string& id) const {
    Texts texts;
    // Holding the lock is enough to keep the agent here without a Hold, as let_go() takes it out
    // of the entry under the same lock.
    std::lock_guard lock(mutex_);
    const EntryRef entry = find(id);
    if (!entry || !entry->agent) return texts;
    for (const sessions::Mail& mail : entry->agent->inbox()->waiting())
        if (mail.from == SteeringSource::user) texts.push_back(mail.content.text);
    return texts;
}

std::vector<Questions::Waiting> Team::questions(const std::string& id) const {
    std::lock_guard lock(mutex_);
    const EntryRef entry = find(id);
    return entry && entry->agent ? entry->agent->questions().waiting() : std::vector<Questions::Waiting>();
}

bool Team::answer(const std::string& id, uint64_t question, Questions::Answer answer) {
    // Stays false if nobody with that id is awake, so the caller can tell that the answer went
    // nowhere.
    bool taken = false;
    each_awake([&](ChildAgent& agent) {
        if (agent.id() == id) taken = agent.questions().answer(question, answer);
    });
    return taken;
}

bool Team::waits_for_person(const std::string& id) const {
    std::lock_guard lock(mutex_);
    const EntryRef entry = find(id);
    return entry && entry->agent && entry->agent->waits_for_person();
}

void Team::help(const std::string& id, const sessions::SteeringDecision& decision) {
    each_awake([&](ChildAgent& agent) {
        if (agent.id() == id) agent.inbox()->help(decision);
    });
}

void Team::choose(const std::string& id, const ModelChoice& model) {
    keep([this, id, model] {
        EntryRef entry;
        {
            std::lock_guard lock(mutex_);
            entry = find(id);
        }
        const Hold held(*this, entry);
        // A sleeper is left as it is: neither its saved model nor its route changes here.
        if (!held || !held->agent) return;
        // Saved first, for the sessions opened later. If that fails, the choice still holds for
        // the agent that is awake.
        if (const auto store = held->agent->worker().session()->store)
            if (auto kept = keep_model(*store, model); !kept)
                trace("subagent", "{} goes back to its old model later: {}", id, kept.error().name);
        {
            std::lock_guard lock(mutex_);
            // Under the lock, because info() reads the model from here for members().
            held->route.model = model;
        }
        held->agent->worker().choose({.model = model, .credential = {}});
    });
}

}  // namespace zelk::agent
