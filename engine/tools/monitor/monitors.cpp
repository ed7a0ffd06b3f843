/*
 * Runs a session's monitors and turns what they print into messages. start() launches the command
 * and add() lists it; from then on one thread, in work(), waits until an entry is due and steps
 * it, and tell() posts to the inbox. Output comes from the command's own thread through a Feed,
 * which rings the Bell to wake that loop. mutex_ guards the list, the ids and what is to be saved;
 * a Feed's lock may be taken under it, but commands are started and messages posted without it.
 */
#include "engine/tools/monitor/monitors.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/sessions/monitor_file.h"
#include "engine/tools/monitor/log.h"
#include "engine/tools/monitor/output.h"
#include "engine/tools/monitor/words.h"

namespace zelk::tools::monitor {
namespace {

constexpr size_t kMost = 16, kMostMail = 64;
constexpr size_t kLongestMessage = 4096;
// Bytes kept of untold output: 65,536 for a stream, 1,048,576 for a scheduled run, whose result is
// compared with the one before.
constexpr size_t kMostPending = 64 << 10, kMostOfRun = 1 << 20;
// kNever is the largest value so that std::min passes over it; adding to it would overflow, hence
// the tests for it before arithmetic.
constexpr int64_t kSavePause = 1000, kNever = std::numeric_limits<int64_t>::max();
constexpr std::string_view kDenied = "permission rule now denies this monitor";
constexpr std::string_view kStopped =
    "These monitors were running in this session before it closed and were stopped. After a crash a command "
    "may still be running, so check before you start one again. Start them again with the monitor tool if "
    "you still need them:\n";

// A line for each monitor, such as - {"id":"mon-3","label":"ci","command":"make"}. As JSON, a
// newline or quote in a command can't be taken for the end of its entry. Empty values are left
// out, except the label.
std::string what_ran(const std::vector<sessions::StoredMonitor>& monitors) {
    std::string text(kStopped);
    for (const auto& monitor : monitors) {
        text += "- ";
        json::Writer out(text);
        out.begin_object();
        auto add = [&](std::string_view name, const std::string& value) {
            if (!value.empty()) out.member(name, value);
        };
        add("id", monitor.id);
        out.member("label", monitor.label);
        add("command", monitor.command);
        add("every", monitor.every);
        add("prompt", monitor.prompt);
        add("until", monitor.until);
        if (monitor.next_run_ms > 0) out.member("next_run_ms", monitor.next_run_ms);
        out.end_object();
        text += '\n';
    }
    return text;
}

// has_room() counts waiting mail by this same plain kind, so a change here must go there too.
sessions::Mail mail_with(std::string text) {
    sessions::Mail mail{
        .from = SteeringSource::plain, .skills = {}, .ref = {}, .sender = "monitors", .kept_by_sender = true};
    mail.content.text = std::move(text);
    mail.content.by = UserContent::By::child;
    return mail;
}

}  // namespace

std::string_view word(Kind kind) {
    return kind == Kind::watch ? "watch" : kind == Kind::schedule ? "schedule" : "reminder";
}

// Wakes the thread. Commands may ring it when all else has gone.
struct Monitors::Bell {
    std::mutex mutex;
    std::condition_variable changed;
    // Stays set until the thread has waited, so a ring that comes between its scan and its wait
    // isn't lost.
    bool rung{};

    void ring() {
        std::lock_guard lock(mutex);
        rung = true;
        changed.notify_all();
    }
};

// What one run of a command has printed and nobody was told. Its thread fills it.
struct Monitors::Feed {
    Feed(Log log, std::optional<Pattern> until, size_t most, std::shared_ptr<Bell> bell)
        : log_(std::move(log)), matcher_(std::move(until)), most_(most), bell_(std::move(bell)) {}

    // Rings when output begins to pile up or a line matches, not for each piece: once something is
    // waiting, due() already has a time for it. Log and matcher are used outside the lock because
    // the command's thread owns them.
    void take(std::string_view bytes) {
        log_.add(bytes);
        auto line = matcher_.find(bytes, false);
        bool ring = line.has_value();
        {
            std::lock_guard lock(mutex_);
            ring |= now_.output.empty();
            // With 65,000 of 65,536 bytes held, a piece of 1,000 adds its first 536, while size
            // grows by 1,000. output never passes most_, so the subtraction can't wrap.
            now_.output += bytes.substr(0, most_ - now_.output.size());
            now_.size += bytes.size();
            if (!now_.line) now_.line = std::move(line);
        }
        if (ring) bell_->ring();
    }
    void end() {
        auto line = matcher_.find({}, true);
        {
            std::lock_guard lock(mutex_);
            now_.over = true;
            if (!now_.line) now_.line = std::move(line);
        }
        bell_->ring();
    }

    struct News {
        std::string output;
        uint64_t size{};                  // with what found no place
        std::optional<std::string> line;  // that ends the monitor
        bool over{};
    };
    // Clears only the output. line and over stay, so has() goes on saying end until the feed or
    // its monitor is dropped, and size counts the run from its beginning.
    News take_news() {
        std::lock_guard lock(mutex_);
        News news = now_;
        now_.output.clear();
        return news;
    }
    enum class Has { nothing, output, end };
    // A matched line counts as the end even while the command still runs.
    Has has() const {
        std::lock_guard lock(mutex_);
        return now_.over || now_.line ? Has::end : now_.output.empty() ? Has::nothing : Has::output;
    }

private:
    Log log_;  // this and the next: of the command's thread
    LineMatcher matcher_;
    const size_t most_;
    const std::shared_ptr<Bell> bell_;
    mutable std::mutex mutex_;
    News now_;
};

struct Monitors::One {
    std::string id;
    Kind kind{};
    Order order;
    std::optional<shell::Commands> commands;
    std::string log;
    int64_t every{};
    // Of the thread, and of who starts it before; job, events and next_run change under the mutex.
    std::shared_ptr<Feed> feed;
    std::shared_ptr<shell::Job> job;
    unsigned events{};
    int64_t next_run = kNever;  // on the monotonic clock
    std::optional<int64_t> told_at;
    std::optional<uint64_t> told;  // a hash of the last message, or of the last run's result
    bool gone{};
};

Monitors::Monitors(std::shared_ptr<const policy::Access> access) : Monitors(std::move(access), Times()) {}
Monitors::Monitors(std::shared_ptr<const policy::Access> access, Times times)
    : access_(std::move(access)), times_(times), bell_(std::make_shared<Bell>()) {}

// closing_ is set before the ring, so the woken thread sees it; after the join that thread steps
// nothing more, and all_ is read without the lock. Monitors still listed stay in the saved file,
// so that a later connect() can tell what was running. Logs go only when none is left and an id
// was ever taken.
Monitors::~Monitors() {
    {
        std::lock_guard lock(mutex_);
        closing_ = true;
    }
    bell_->ring();
    thread_.join();
    for (const Ref& one : all_)
        if (one->job) one->job->end();
    if (unsaved_) save();
    if (all_.empty() && !session_id_.empty() && next_id_ > 1) remove_logs(session_id_);
}

bool Monitors::connect(std::shared_ptr<sessions::Inbox> inbox, const std::string& session) {
    const auto before = session.empty() ? std::nullopt : sessions::read_monitor_file(session);
    const uint64_t logged = session.empty() ? 0 : last_logged(session);
    {
        std::lock_guard lock(mutex_);
        inbox_ = inbox;
        session_id_ = session;
        // With 5 stored and mon-7.log in the folder, the next is 8. A smaller number could append
        // to the log of an earlier monitor.
        next_id_ = std::max({next_id_, before ? before->next_id : 1, logged + 1});
    }
    if (!before) return false;
    // The stored list is emptied only after the message is posted; if posting fails, it stays for
    // another try.
    auto posted = inbox->post(mail_with(event_text("zelk", "restart", {}, what_ran(before->monitors))));
    if (!posted) {
        trace("monitor", "what ran before isn't told: {}", posted.error().name);
        return false;
    }
    if (auto removed = sessions::write_monitor_file(session, {}); !removed)
        trace("monitor", "the list of what ran stays: {}", removed.error().name);
    return true;
}

std::string Monitors::take_id() {
    std::lock_guard lock(mutex_);
    return "mon-" + std::to_string(next_id_++);
}

// A run of its command; null and the error's name when none begins.
std::shared_ptr<shell::Job> Monitors::run(One& one, std::string& error) {
    std::optional<Pattern> until;
    if (const std::string& pattern = one.order.request.until; !pattern.empty()) {
        auto compiled = Pattern::compile(pattern);
        if (!compiled) {
            error = compiled.error().name;
            return nullptr;
        }
        until = *std::move(compiled);
    }
    const bool again = one.kind == Kind::schedule;
    auto feed = std::make_shared<Feed>(Log(one.order.command.session_id, one.id), std::move(until),
                                       again ? kMostOfRun : kMostPending, bell_);
    shell::Order order = one.order.command;
    // Only scheduled runs get a limit here; a stream may go on.
    if (again) order.limit_ms = static_cast<uint64_t>(times_.run_limit);
    // The callbacks share the feed, so it lives on while the command can still print, even when
    // the monitor has dropped it.
    order.sink = [feed](bool, std::string_view bytes) { feed->take(bytes); };
    order.over = [feed] { feed->end(); };
    auto job = one.commands->start(std::move(order), nullptr);
    if (!job) {
        error = job.error().name;
        return nullptr;
    }
    one.feed = std::move(feed);
    return *std::move(job);
}

// Nothing: it runs from now on.
std::optional<Monitors::Answer> Monitors::add(const Ref& one) {
    std::lock_guard lock(mutex_);
    // Checked again, because start() let go of the lock while its command came up, and others may
    // have been added.
    if (all_.size() >= kMost)
        return Answer{fmt::format("monitor limit reached: {} monitors run.", kMost), true};
    // The thread begins with the first monitor. It can't look at the list before this lock is
    // released.
    if (!thread_.running()) {
        auto thread = Thread::start("monitors", [this] { work(); });
        if (!thread) return Answer{"monitor could not start: " + std::string(thread.error().name), true};
        thread_ = *std::move(thread);
    }
    all_.push_back(one);
    unsaved_ = true;
    return std::nullopt;
}

// The command runs before the monitor is listed, so a failure after run() must end or let go of
// the job here. Until add() the One isn't in the list and needs no lock.
Result<Monitors::Answer> Monitors::start(Order order, const shell::Commands& commands, const Cancel& cancel) {
    {
        std::lock_guard lock(mutex_);
        if (all_.size() >= kMost)
            return Answer{fmt::format("monitor limit reached: {} monitors run. Stop one first.", kMost),
                          true};
    }
    auto one = std::make_shared<One>();
    one->kind = !order.request.prompt.empty()  ? Kind::reminder
                : !order.request.every.empty() ? Kind::schedule
                                               : Kind::watch;
    one->order = std::move(order);
    one->id = take_id();
    const Request& request = one->order.request;
    const std::string& id = one->id;
    one->every = times_.every.value_or(static_cast<int64_t>(request.every_ms));
    if (one->kind != Kind::reminder) {
        one->commands = commands;
        // Made only for its path; a Log opens no file until bytes come. The one that writes is
        // made in run().
        one->log = Log(one->order.command.session_id, id).path();
        std::string error;
        one->job = run(*one, error);
        if (!one->job) return Answer{"monitor command could not start: " + error, true};
    }
    if (one->kind == Kind::watch) {
        // Gives a stream times_.looks milliseconds to fail. If the command has ended by then, with
        // whatever code, the answer carries its output and no monitor is added.
        auto waited = one->job->wait(Deadline::in_ms(times_.looks), cancel, Cancel::never(), {});
        if (!waited) {
            one->job->end();
            return Answer{
                "monitor not started: the turn was cancelled while it started, so its command was "
                "stopped.",
                true};
        }
        if (one->job->ended()) {
            let_go(*one, one->job);
            return Answer{not_started(one->job->report(nullptr).outcome, one->feed->take_news().output),
                          true};
        }
    } else {
        // A schedule's first run has already begun, so this is the time of its second; for a
        // reminder it is the first.
        one->next_run = monotonic_ms() + one->every;
    }
    if (auto refused = add(one)) {
        if (one->job) one->job->end();
        return *std::move(refused);
    }
    // What the command printed before add() rang for a monitor that wasn't listed; this ring makes
    // the thread look again.
    bell_->ring();
    watchers_.tell();
    trace("monitor", "{} began", id);
    const std::string name = fmt::format("Monitor {} ({}) started", id, request.label);
    const std::string stop = fmt::format(" Stop it with action=stop and id={}.", id);
    if (one->kind == Kind::reminder)
        return Answer{fmt::format("{} as a reminder every {} (first reminder in {}), up to {} events.{}",
                                  name, request.every, request.every, kMostEvents, stop)};
    if (one->kind == Kind::schedule)
        return Answer{
            fmt::format("{}, running every {} (first run started now, 60s timeout per run). Events "
                        "arrive only when output or exit code changes, up to {} events.{}",
                        name, request.every, kMostEvents, stop)};
    return Answer{
        fmt::format("{}. Its output arrives as messages from it, at most one every 10 seconds, up to "
                    "{} events. Read the file each message names with read_file for everything it "
                    "printed: the newest 4 to 8 MiB.{}",
                    name, kMostEvents, stop)};
}

bool Monitors::stop(std::string_view id) {
    std::shared_ptr<shell::Job> job;
    {
        std::lock_guard lock(mutex_);
        auto found = std::ranges::find(all_, id, [](const Ref& each) { return std::string_view(each->id); });
        if (found == all_.end()) return false;
        // Taken out under the lock and stopped after it. gone tells a step that already holds this
        // monitor to post nothing and to end a run it just began.
        job = (*found)->job;
        (*found)->gone = unsaved_ = true;
        all_.erase(found);
    }
    if (job) job->stop(false);
    trace("monitor", "{} was stopped", id);
    bell_->ring();
    watchers_.tell();
    return true;
}

std::vector<Monitors::Shown> Monitors::list() const {
    std::lock_guard lock(mutex_);
    std::vector<Shown> shown;
    for (const Ref& one : all_) {
        const Request& request = one->order.request;
        shown.push_back({.id = one->id,
                         .label = request.label,
                         .text = one->kind == Kind::reminder ? request.prompt : request.command,
                         .every = request.every,
                         .until = request.until,
                         .log = one->log,
                         .kind = one->kind,
                         .events = one->events});
    }
    return shown;
}

std::string Monitors::notice(std::string_view named) const {
    // A reminder's command is empty, so an empty name would match one.
    if (named.empty()) return {};
    std::lock_guard lock(mutex_);
    for (const Ref& one : all_) {
        const bool is_it =
            one->id == named || one->order.request.command == named || (one->job && one->job->id() == named);
        if (!is_it) continue;
        return fmt::format(
            "{} is a monitor ({}). Its output arrives as messages, and everything it printed is in the file "
            "each message names. Use the monitor tool with action=stop and id={} to end it.",
            printable(named), one->id, one->id);
    }
    return {};
}

// --- the thread ---

int64_t Monitors::due(const One& one) const {
    // The time from which step() has something to do: 0 is at once, kNever is not until a ring. A
    // stream told at 50,000 with a gap of 10,000 is due at 60,000 if it has output, but at once if
    // it ended.
    const auto has = one.feed ? one.feed->has() : Feed::Has::nothing;
    if (one.kind == Kind::reminder) return one.next_run;
    if (one.kind == Kind::schedule) return one.job && has == Feed::Has::end ? 0 : one.next_run;
    if (has == Feed::Has::end) return 0;
    if (has == Feed::Has::nothing) return kNever;
    return one.told_at ? *one.told_at + times_.gap : 0;
}

void Monitors::work() {
    for (;;) {
        std::vector<Ref> ready;
        int64_t next = kNever;
        bool saves = false;
        {
            std::lock_guard lock(mutex_);
            if (closing_) return;
            const int64_t now = monotonic_ms();
            for (const Ref& one : all_) {
                const int64_t at = due(*one);
                next = std::min(next, at);
                if (at <= now) ready.push_back(one);
            }
            if (unsaved_) {
                // The first save is immediate. After that, changes are gathered: saved at 5,000
                // and changed at 5,300, the list is written at 6,000.
                saves = saved_at_ == 0 || now >= saved_at_ + kSavePause;
                if (!saves) next = std::min(next, saved_at_ + kSavePause);
            }
        }
        if (saves) save();
        for (const Ref& one : ready) step(one);
        // Saving and stepping change what is due, so the list is scanned again before any sleep.
        if (saves || !ready.empty()) continue;
        std::unique_lock lock(bell_->mutex);
        const Deadline until =
            next == kNever ? Deadline() : Deadline::in_ms(std::max<int64_t>(next - monotonic_ms(), 0));
        (void)wait_until(lock, bell_->changed, until, Cancel::never(), [&] { return bell_->rung; });
        bell_->rung = false;
    }
}

void Monitors::step(const Ref& one) {
    if (one->kind == Kind::watch) return follow(one);
    // The finished run is looked at before the clock, since run_again() begins nothing while job
    // is set.
    if (one->kind == Kind::schedule && one->job && one->feed->has() == Feed::Has::end) look_at_run(one);
    const int64_t now = monotonic_ms();
    {
        std::lock_guard lock(mutex_);
        if (one->gone || now < one->next_run) return;
        // Counted from now, so missed times aren't made up: with an interval of 30,000, a run due
        // at 100,000 but reached at 172,000 is followed by one at 202,000. The least step of 1
        // keeps an interval of 0 from being due again in the same instant.
        one->next_run = now + std::max<int64_t>(one->every, 1);
        unsaved_ = true;
    }
    if (one->kind == Kind::schedule) return run_again(one);
    if (may_go_on(one)) tell(one, one->order.request.prompt);
}

void Monitors::follow(const Ref& one) {
    Feed::News news = one->feed->take_news();
    std::string text = summary(news.output);
    if (news.line) {
        // The summary may lack the matching line, and the message must show what ended the
        // monitor.
        if (!text.contains(*news.line)) text += (text.empty() ? "" : "\n") + summary(*news.line);
        return tell(one, ending("until matched", text), Last::until);
    }
    if (news.over)
        return tell(one, ending("the command " + how_it_ended(one->job->report(nullptr).outcome), text),
                    Last::ended);
    if (text.empty()) return;
    const uint64_t hash = std::hash<std::string>()(text);
    // A repeat isn't an event, but it moves told_at, so the gap starts anew.
    if (one->told == hash) {
        one->told_at = monotonic_ms();
        trace("monitor", "{}: repeat", one->id);
        return;
    }
    if (!may_go_on(one)) return;
    // Set before tell(), which clears it when the message finds no room; the other way round, the
    // text would pass for told.
    one->told = hash;
    tell(one, std::move(text));
}

// One that came to its end: said only when it differs from the one before.
void Monitors::look_at_run(const Ref& one) {
    const Feed::News news = one->feed->take_news();
    const shell::CommandOutcome outcome = one->job->report(nullptr).outcome;
    std::shared_ptr<shell::Job> job;
    {
        std::lock_guard lock(mutex_);
        // Clearing job lets the next run begin and stops due() from answering 0; the old feed has
        // nothing more to give.
        job = std::exchange(one->job, nullptr);
        one->feed.reset();
    }
    let_go(*one, job);
    const std::string text = summary(news.output);
    if (outcome.error == "TimeoutExpired") {
        const int64_t limit = times_.run_limit;
        const std::string time = limit >= 1000 && limit % 1000 == 0 ? fmt::format("{}s", limit / 1000)
                                                                    : fmt::format("{}ms", limit);
        return tell(one, fmt::format("Scheduled run timed out after {} and was stopped.{}{}", time,
                                     text.empty() ? "" : "\n", text));
    }
    if (news.line) return tell(one, ending("until matched", summary(*news.line)), Last::until);
    const bool well = outcome.end && outcome.end->ok();
    // size is part of it, so that runs with the same first 1,048,576 bytes still differ if their
    // lengths do.
    const uint64_t result =
        std::hash<std::string>()(fmt::format("{} {} {}", how_it_ended(outcome), news.size, news.output));
    const bool first = !one->told;
    // The exchange comes first, so a result is noted even when nothing is said. Runs that print a,
    // a and b with code 0 and then fail give silence, silence, a message for b and one for the
    // failure. A first run that fails is told.
    if (std::exchange(one->told, result) == result || (first && well)) return;
    if (well) return tell(one, text.empty() ? "Command exited with code 0 (no output)." : text);
    tell(one, fmt::format("Command {}{}{}", how_it_ended(outcome), text.empty() ? "." : ":\n", text));
}

// Nobody asks for it again; kept, it would push out a command whose end the model hasn't seen.
void Monitors::let_go(const One& one, const std::shared_ptr<shell::Job>& job) {
    if (job->ended())
        one.commands->jobs->forget(job);
    else
        job->stop(false);
}

void Monitors::run_again(const Ref& one) {
    if (one->job || !may_go_on(one)) return;  // it still runs: the next time, then
    const shell::Order& order = one->order.command;
    // The place and the startup files must still be those the order was made with; if either
    // differs, the monitor ends and nothing runs.
    if (!one->commands->is_still_there(order.action, one->order.workspace_root))
        return tell(one, ending("sandbox placement changed", {}), Last::denied);
    if (order.approved_generation && *order.approved_generation != one->commands->generation(order.action))
        return tell(one, ending("shell startup files changed", {}), Last::denied);
    std::string error;
    auto job = run(*one, error);
    if (!job) {
        // step() has already set next_run, so the next interval tries again.
        trace("monitor", "{}: a run didn't begin: {}", one->id, error);
        return;
    }
    std::lock_guard lock(mutex_);
    // stop() may have come while run() was busy; it saw no job, so the new one must be ended here.
    if (one->gone) job->end();
    one->job = std::move(job);
}

// What can't be judged doesn't run.
bool Monitors::may_go_on(const Ref& one) {
    // Judged against the rules as they are now, not as at the start. An error counts as a refusal,
    // and a refusal ends the monitor.
    auto verdict = policy::judge(one->order.action, *access_->now(), {}, Cancel::never());
    if (verdict && verdict->decision != policy::Verdict::Decision::refuse) return true;
    tell(one, ending(kDenied, {}), Last::denied);
    return false;
}

bool Monitors::has_room() const {
    const auto waiting = inbox_->waiting();
    return std::ranges::count(waiting, SteeringSource::plain, &sessions::Mail::from) <
           static_cast<ptrdiff_t>(kMostMail);
}

void Monitors::tell(const Ref& one, std::string text, Last last) {
    std::shared_ptr<sessions::Inbox> inbox;
    {
        std::lock_guard lock(mutex_);
        if (one->gone || !inbox_) return;
        // With a limit of 100 and 99 events told, the next message becomes the last one and says
        // so.
        if (last == Last::no && one->events + 1 >= kMostEvents) {
            text = ending(fmt::format("reached {} events", kMostEvents), text);
            last = Last::ended;
        }
        // A last message skips this test, or the monitor would vanish unheard. Clearing told keeps
        // the same text from passing for a repeat later.
        if (last == Last::no && !has_room()) {
            trace("monitor", "{}: queue_full", one->id);
            one->told.reset();
            return;
        }
        ++one->events;
        one->told_at = monotonic_ms();
        if (last != Last::no) {
            one->gone = unsaved_ = true;
            // The caller's Ref comes from work()'s own copy, so the monitor outlives its place in
            // the list.
            std::erase(all_, one);
        }
        inbox = inbox_;
    }
    const Request& request = one->order.request;
    if (auto posted = inbox->post(
            mail_with(event_text(request.label, one->id, one->log, cut_end(text, kLongestMessage))));
        !posted)
        trace("monitor", "{}: a message isn't delivered: {}", one->id, posted.error().name);
    if (last != Last::no && one->job) let_go(*one, one->job);
    watchers_.tell();
}

void Monitors::save() {
    sessions::MonitorFile file;
    std::string session;
    {
        std::lock_guard lock(mutex_);
        // Cleared before the write, so a change made during it asks for another save. saved_at_ is
        // set even if the write fails, which spaces out the tries.
        unsaved_ = false;
        saved_at_ = monotonic_ms();
        session = session_id_;
        file.next_id = next_id_;
        for (const Ref& one : all_) {
            const Request& request = one->order.request;
            // The monotonic clock can't be relied on across a restart, so the time is stored by
            // the wall clock: at 1,000,000 there and 60,000 here, a next_run of 90,000 becomes
            // 1,030,000.
            file.monitors.push_back(
                {.id = one->id,
                 .label = request.label,
                 .command = request.command,
                 .until = request.until,
                 .every = request.every,
                 .prompt = request.prompt,
                 .next_run_ms = one->next_run == kNever ? 0 : wall_ms() + one->next_run - monotonic_ms()});
        }
    }
    if (session.empty()) return;
    if (auto saved = sessions::write_monitor_file(session, file); !saved) {
        trace("monitor", "the list isn't saved: {}", saved.error().name);
        std::lock_guard lock(mutex_);
        unsaved_ = true;
    }
}

}  // namespace zelk::tools::monitor
