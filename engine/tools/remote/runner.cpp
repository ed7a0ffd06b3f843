/*
 * Carries out one remote command as a process of its own and turns its result into the exit
 * status. run_runner() checks the order, the login and the state folder, then hands over to
 * run_isolated() or to RemoteRun, which works in the repository's kept sandbox. There the path is:
 * prepare and send files, make sure of time, note the run as pending, relay the command, bring
 * files back, tell the outcome. The free functions at the end serve both kinds of run. Messages go
 * through say() to standard error, so that standard output carries the command's bytes alone.
 */
#include "engine/tools/remote/runner.h"

#include <fmt/format.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/sync/thread.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/back/journal.h"
#include "engine/tools/remote/back/pending.h"
#include "engine/tools/remote/setup/path_fault.h"
#include "engine/tools/remote/setup/sign_in.h"
#include "engine/tools/remote/there/push.h"

namespace zelk::tools::remote {
namespace {

// The command's own exit code is passed on unchanged and can be the same number; then the line on
// standard error makes the difference.
constexpr int kDidNotRun = 125, kUnknown = 255;

std::string login_rejected(int status) {
    return fmt::format(
        "zelk: did not run: Brantel rejected the login ({}). Run `brantel whoami` or `brantel login`.",
        status);
}

std::string could_not_start(const Refusal& refusal) {
    // A status of 0 is left out, so that a refusal without a number shows just its message.
    return fmt::format("zelk: did not run: the Brantel sandbox could not start: {}{}",
                       refusal.status ? std::to_string(refusal.status) + " " : "", refusal.message);
}

// The files below what always comes back, as they are before the command.
Baseline take_baseline(const RunnerOrder& order, const Cancel& stop) {
    Baseline baseline;
    const auto root = Folder::open(order.root);
    // One budget for all paths together, so many paths don't multiply the work.
    WalkBudget budget;
    for (const std::string& path : order.bring_back)
        if (root && !stop.requested())
            walk_added(*root, path, budget, [&](const LocalFile& file) {
                // Paths may overlap: with "out" and "out/logs" a file is met twice, and the later
                // entry replaces the equal one.
                baseline.files.insert_or_assign(std::string(file.path),
                                                Baseline::File{file.size, file.mtime_ns});
            });
    return baseline;
}

// What writers left who were killed, but nothing of those who write now.
void remove_leftovers(const Folder& folder) {
    // Age decides, because the sync lock doesn't keep out all writers: run() notes pending runs
    // without holding it. A temporary file younger than an hour may still be in use.
    constexpr int64_t kHour = 3600;
    const auto names = folder.names();
    if (!names) return;
    for (const std::string& name : *names) {
        // ".a.json.tmp.1" matches, "a.json.tmp.1" doesn't: apart from push chunks, a leading dot
        // is needed as well.
        if (!name.starts_with("push.chunk.tmp") && !(name.starts_with('.') && name.contains(".tmp.")))
            continue;
        const auto status = folder.status(name);
        if (status && wall_ms() / 1000 - status->st_mtim.tv_sec >= kHour) (void)folder.remove_file(name);
    }
}

void say_withheld(uint64_t count) {
    if (count)
        say(
            fmt::format("zelk: {} not sent to the sandbox: git ignored {} until a command there changed "
                        ".gitignore; include in ~/.zelk/sandbox/config.json sends {}",
                        counted(count, "file"), count == 1 ? "it" : "them", count == 1 ? "it" : "them"));
}

// "zelk: 2 files deleted there are still here: main.c, tracked.txt"
void say_named(const Texts& paths, std::string_view what, std::string_view for_one,
               std::string_view for_more) {
    constexpr size_t kMostNames = 10;
    if (paths.empty()) return;
    // With 12 paths the count says 12, ten names follow, and "…" stands for the other two.
    const Texts named(paths.begin(),
                      paths.begin() + static_cast<ptrdiff_t>(std::min(paths.size(), kMostNames)));
    // `what` is a format pattern known at run time, so the compiler can't check it: it may have
    // one {} for the verb or pronoun, and a malformed pattern throws.
    say(fmt::format("zelk: {} {}: {}{}", counted(paths.size(), "file"),
                    fmt::format(fmt::runtime(what), paths.size() == 1 ? for_one : for_more),
                    join(named, ", "), paths.size() > kMostNames ? ", …" : ""));
}

// One run in the repository's kept sandbox. The sync lock is held while the sandbox and its files
// are prepared or replaced, and this class doesn't hold it while the command runs.
class RemoteRun {
public:
    // The sandbox's name comes from the last part of the state path: a folder "ab12" gives
    // "zelk-ab12", so runs with the same state folder meet in the same sandbox.
    explicit RemoteRun(const RunContext& run, Folder state)
        : run_(run),
          stop_(run.signals.stop()),
          api_(platform_address(), run.token, run.order.team_id, run.order.project_id, stop_),
          sandbox_(api_, "zelk-" + std::string(file_name(run.order.state)), run.order.root, std::move(state),
                   false) {
        sandbox_.vcpus = run.order.vcpus;
    }

    int run() {
        // Taken before anything is sent, since preparing may last a while: what changes here from
        // now on differs from the baseline.
        const Baseline baseline = take_baseline(run_.order, stop_);
        const auto prepared = prepare();
        // Told before the error is looked at, because a preparation that failed may already have
        // reset a record or dropped earlier runs.
        say_notices();
        if (!prepared) return end_before_sending(prepared.error(), run_.signals);
        if (!size_notice_.empty()) say(size_notice_);
        if (!prepared->complete)
            say("zelk: the file list was cut short, so nothing was deleted in the sandbox");
        say_withheld(prepared->withheld);
        say_not_sent(*prepared);
        // Comes after the sending, which uses up session time itself, so the time left is judged
        // right before the command.
        if (auto ready = make_sure(); !ready) return end_before_sending(ready.error(), run_.signals);
        if (!sandbox_.warning.empty())
            say(fmt::format("zelk: could not extend the sandbox time limit: {}; the run continued",
                            sandbox_.warning));

        // The run is noted before the command is sent, so that one killed later still leaves its
        // id to the next run. The second note, with `safe` set, is written beside the command and
        // doesn't delay its start.
        PendingRun pending{run_id_, wall_ms(), {}};
        note(pending, false);
        auto saving = Thread::start("pending", [&] { note(pending, true); });
        Outcome outcome = run_and_relay(sandbox_, run_.order, run_id_, run_.signals);
        // The thread reads `pending` by reference, so it must be done before the note is removed
        // or `pending` gets its baseline below. If no thread started, the first note stands.
        if (saving) saving->join();
        // Only a refusal lets the command be sent again; after `lost` it may have run. The note is
        // removed before renewing, because begin_anew() drops pending runs and would count this
        // one among the earlier runs whose files are lost.
        if (outcome.kind == Outcome::Kind::refused && outcome.refusal.gone() && sandbox_.may_renew()) {
            // It never got there: another session gets it.
            (void)remove_pending_run(sandbox_.state, run_id_);
            if (auto renewed = renew(); !renewed) return end_before_sending(renewed.error(), run_.signals);
            // Written again under the same id, now for the new session.
            note(pending, true);
            outcome = run_and_relay(sandbox_, run_.order, run_id_, run_.signals);
        }
        using Kind = Outcome::Kind;
        // The note is removed for the kinds in which the command didn't run. After `stopped`,
        // `lost` or `time_limit` it stays, so that a later run can still deal with the files left
        // there.
        if (outcome.kind == Kind::exited) {
            pending.baseline = baseline;
            // The baseline joins the note before the files are fetched, so it is on record if that
            // is cut off.
            if (!run_.order.bring_back.empty()) note(pending, true);
            if (const auto back = sync_back(sandbox_, pending, run_.order.bring_back, stop_, say))
                say_brought_back(run_.order, *back);
        } else if (outcome.kind == Kind::not_sent || outcome.kind == Kind::refused ||
                   outcome.kind == Kind::stopped_before || outcome.kind == Kind::told) {
            (void)remove_pending_run(sandbox_.state, run_id_);
        }
        return say_outcome(outcome, run_.signals);
    }

private:
    // All that nobody else may do for this repository at the same time.
    Step<Pushed> prepare() {
        // Held until this method returns, so it covers opening, sizing and sending as one piece
        // for others who take the lock.
        const auto lock = take_sync_lock(sandbox_.state, stop_);
        if (!lock) return std::unexpected(lock.error());
        remove_leftovers(sandbox_.state);
        if (const auto pending = sandbox_.state.folder("pending")) remove_leftovers(*pending);
        const Folder root = STEP("scan", Folder::open(run_.order.root));
        STEP("journal", fold_journal(sandbox_.state, root, sandbox_.journal_was_damaged));
        if (auto opened = sandbox_.open(); !opened) return std::unexpected(opened.error());
        auto sized = sandbox_.fit_size();
        if (!sized) return std::unexpected(sized.error());
        size_notice_ = *std::move(sized);
        // Sending comes last, because both open() and fit_size() can end up in a new and empty
        // sandbox.
        return push_files(sandbox_, {run_id_, run_.order.include, run_.order.bring_back});
    }

    Step<> renew() {
        // One lock spans the replacement and the sending, so that no other run that takes it finds
        // the new sandbox half filled.
        const auto lock = take_sync_lock(sandbox_.state, stop_);
        if (!lock) return std::unexpected(lock.error());
        if (auto renewed = sandbox_.renew(); !renewed) return renewed;
        return send_missing();
    }

    // Time enough for the command, and the files that it needs.
    Step<> make_sure() {
        // Extending comes first: it may find the session gone and replace it, and that is what can
        // leave the files missing.
        if (auto extended = sandbox_.extend_where_due(); !extended) return extended;
        if (!sandbox_.lacks_files) return {};
        const auto lock = take_sync_lock(sandbox_.state, stop_);
        if (!lock) return std::unexpected(lock.error());
        return send_missing();
    }

    // Into a sandbox that was made anew meanwhile.
    Step<> send_missing() {
        // The caller holds the sync lock. A resumed sandbox whose copy is still known has its
        // files and gets nothing.
        if (!sandbox_.lacks_files) return {};
        say_dropped();
        const auto sent = push_files(sandbox_, {run_id_, run_.order.include, run_.order.bring_back});
        return sent ? Step<>() : std::unexpected(sent.error());
    }

    void say_notices() {
        if (sandbox_.manifest_was_damaged)
            say("zelk: the sync record for this repository could not be read and was reset; all files are "
                "sent again");
        if (sandbox_.journal_was_damaged)
            say("zelk: the sync journal was damaged, so zelk set it aside; files from the last bring-back "
                "count as changed on this machine");
        say_dropped();
    }

    void say_dropped() {
        // Set back to 0 on reading, since this is called again after a renewal and should then
        // tell just what was dropped since.
        const uint64_t count = std::exchange(sandbox_.dropped_runs, 0);
        if (count)
            say(
                fmt::format("zelk: files from {} were not brought back, because the sandbox was replaced or "
                            "its record was reset",
                            counted(count, "earlier stopped run")));
    }

    void note(const PendingRun& pending, bool safe) const {
        // A failure doesn't stop the run. The flag is set at the first failure and keeps the
        // message to one per run; it is atomic because the pending thread comes through here too.
        if (auto noted = write_pending_run(sandbox_.state, pending, safe);
            !noted && !record_failed_.test_and_set())
            say(fmt::format(
                "zelk: could not record the files this run left in the sandbox: {}; the next run may not "
                "bring them back",
                error_reason(noted.error().name)));
    }

    const RunContext& run_;
    // The order of these members matters: api_ is built with stop_, and sandbox_ with a reference
    // to api_. The RunContext behind run_ must outlive this object.
    const Cancel& stop_;
    SandboxApi api_;
    Sandbox sandbox_;
    const std::string run_id_ = random_hex(8);
    std::string size_notice_;
    mutable std::atomic_flag record_failed_;
};

Result<Folder> open_state(const RunnerOrder& order) {
    // The parent is opened first and the state folder from it by its last name, not by the whole
    // path again.
    const Folder above = TRY(Folder::open_without_links(parent_path(order.state)));
    return above.folder(file_name(order.state), Folder::Mode::repair_private, true);
}

int say_refusal(const Refusal& refusal) {
    using std::string_view;
    // A rejected login is told as such whatever the step. The other texts hang on the step's name,
    // as given to refuse() and STEP(): one that isn't listed, such as "manifest" or "scan", is
    // told as a failure to send files.
    if (refusal.of_login())
        say(login_rejected(refusal.status));
    else if (refusal.step == "lock")
        say("zelk: did not run: " + refusal.message);
    else if (contains(std::initializer_list<string_view>{"create", "resume", "size", "user", "setup",
                                                         "generation", "state", "extend"},
                      refusal.step))
        say(could_not_start(refusal));
    else
        say("zelk: did not run: sending files failed: " + refusal.message);
    return kDidNotRun;
}

int say_stopped_before(const StopSignals& signals) {
    say("zelk: stopped before the command was sent; it did not run");
    return signals.status();
}

}  // namespace

// The newline is added after printable(), so it isn't treated as part of the text. A failed write
// is ignored, as there is no other place to tell of it.
void say(std::string_view line) { (void)write_all(STDERR_FILENO, printable(line) + "\n"); }

void say_not_sent(const Pushed& pushed) {
    if (pushed.only_first)
        say(fmt::format("zelk: the sandbox gets only the project's first {} files", pushed.only_first));
    for (const std::string& path : pushed.missing)
        say(fmt::format("zelk: include path {} was not found", path));
}

// A stop can make the call under way fail, so a requested stop goes before the refusal: the status
// is then the signal's and not 125.
int end_before_sending(const Refusal& refusal, const StopSignals& signals) {
    return signals.stop().requested() ? say_stopped_before(signals) : say_refusal(refusal);
}

int say_outcome(const Outcome& outcome, const StopSignals& signals) {
    using Kind = Outcome::Kind;
    // Told whatever the kind, as a failed extension doesn't decide how the command ends.
    if (!outcome.not_extended.empty())
        say(fmt::format("zelk: could not extend the sandbox time limit: {}; the run continued",
                        outcome.not_extended));
    switch (outcome.kind) {
        case Kind::exited: return outcome.exit_code;
        // Adds no line, unlike the other kinds in which the command didn't run.
        case Kind::told: return kDidNotRun;
        case Kind::stopped_before: return say_stopped_before(signals);
        case Kind::not_sent:
            say("zelk: did not run: sending the command failed: " + outcome.text);
            return kDidNotRun;
        case Kind::stopped:
            // Both texts lead to the same status; they differ in whether the end of the remote
            // command is certain.
            say(outcome.confirmed ? "zelk: stopped; the remote command was killed"
                                  : "zelk: stopped; zelk could not confirm that the remote command stopped");
            return signals.status();
        // An empty text means that no name of the remote command is known, so not even its start
        // is certain. With a text, it did start.
        case Kind::lost:
            say(outcome.text.empty()
                    ? "zelk: result unknown: the command may have run; zelk did not send it again"
                    : fmt::format(
                          "zelk: lost contact with remote command {} after it started; it may still run; "
                          "zelk did not send it again",
                          outcome.text));
            return kUnknown;
        case Kind::time_limit: say("zelk: the sandbox reached its time limit"); return kUnknown;
        case Kind::refused:
            say(outcome.refusal.of_login() ? login_rejected(outcome.refusal.status)
                                           : could_not_start(outcome.refusal));
            return kDidNotRun;
    }
    // Reached only by a value outside the enumerators. Leaving out `default` lets the compiler
    // warn when a new kind isn't handled.
    return kUnknown;
}

void say_brought_back(const RunnerOrder& order, const BroughtBack& counts, const std::string& saved_in) {
    const std::string_view past_limit =
        order.isolated ? "past this run's limit of 2,000 files or 64 MiB; the isolated sandbox was deleted"
                       : "past this run's limit of 2,000 files or 64 MiB; the next run brings them back";
    // The first entry spells out the pair's type for the braced ones after it. A reason with a
    // count of 0 prints nothing.
    for (const auto& [count, why] :
         {std::pair<uint64_t, std::string_view>{counts.not_regular, "not regular files"},
          {counts.outside, "outside the repository"},
          {counts.inside_git, "inside .git"},
          {counts.case_differs, "the name differs in case from a file on this machine"},
          {counts.folder_blocked, "a folder on this machine is a link or a file"},
          {counts.refused, "zelk may not write there; the next run tries again"},
          {counts.over_size, "over 64 MiB"},
          {counts.past_limit, past_limit},
          {counts.too_many, "too many files left in the sandbox to track; copy them another way"}})
        if (count) say(fmt::format("zelk: {} not brought back: {}", counted(count, "file"), why));
    // A file counted here was changed on both sides of the run's view, and the local one won; it
    // isn't part of the "back" number in the last line.
    if (counts.kept)
        say(fmt::format("zelk: kept your version of {} changed on this machine during the run",
                        counted(counts.kept, "file")));
    say_withheld(counts.withheld);
    say_named(counts.guarded, "stayed in the sandbox, as something here could run or trust {}", "it", "them");
    if (!order.isolated)
        say_named(counts.instructing, "came back that {} agents what to do", "tells", "tell");
    say_named(counts.gone, "deleted there {} still here", "is", "are");
    const std::string where = fmt::format("brantel:{}/{}", order.team_slug, order.project_name);
    // The closing line appears even when 0 files came back, and names where the command ran.
    // `saved_in` matters for isolated runs alone.
    say(order.isolated ? fmt::format("zelk: ran isolated on {}; {} saved in {}", where,
                                     counted(counts.back, "file"), saved_in)
                       : fmt::format("zelk: ran on remote {}; {} back", where, counted(counts.back, "file")));
}

Outcome run_and_relay(Sandbox& sandbox, const RunnerOrder& order, const std::string& run_id,
                      const StopSignals& signals) {
    // Variables of this machine are passed on by name, and not to an isolated sandbox. An unset
    // one is left out, while one set to nothing goes along as an empty value.
    RemoteCommand command{run_id, order.command, order.cwd, {}, order.timeout_ms, order.grace_ms};
    if (!order.isolated)
        for (const std::string& name : order.environment)
            if (const char* value = std::getenv(name.c_str())) command.environment.emplace_back(name, value);
    // The bytes are written as they come, without printable(), each to the stream it came from. A
    // failed write is ignored, so the command goes on when nobody reads its output.
    return run_command(sandbox, command, signals.stop(), [](bool to_stderr, std::string_view bytes) {
        (void)write_all(to_stderr ? STDERR_FILENO : STDOUT_FILENO, bytes);
    });
}

int run_runner(std::span<const std::string> words) {
    // With SIGPIPE ignored, writing to a closed pipe fails with an error instead of ending the
    // process, which could otherwise die before it notes the run or brings files back.
    const StopSignals signals;
    ::signal(SIGPIPE, SIG_IGN);
    start_trace();
    const auto read = read_runner_words(words);
    if (const auto* fault = std::get_if<std::string>(&read)) {
        say(*fault);
        return kDidNotRun;
    }
    // Refers into `read`, which therefore has to live until the run is over.
    const RunnerOrder& order = std::get<RunnerOrder>(read);
    const SignIn sign_in = read_sign_in();
    // The order carries a hash of the token, not the token: if the sign-in read now gives another
    // hash, the run would go to a login other than the caller's. An empty token is refused by
    // itself, since it has a hash too.
    const std::string digest = sha256_hex(sign_in.token.reveal());
    if (sign_in.token.empty() || Secret(digest) != Secret(order.token_sha256)) {
        say("zelk: did not run: the Brantel login changed during the call");
        return kDidNotRun;
    }
    // Requests are JSON, which has no other names.
    if (!is_utf8(order.root) || !is_utf8(order.cwd)) {
        say("zelk: did not run: the folder's name is not UTF-8");
        return kDidNotRun;
    }
    auto state = open_state(order);
    if (!state) {
        say(fmt::format("zelk: did not run: the runner state folder could not be opened: {}",
                        why_not_opened(order.state, state.error())));
        return kDidNotRun;
    }
    // The last look at the stop signals before either kind of run starts to use the sandbox.
    if (signals.stop().requested()) return say_stopped_before(signals);
    // Holds references to locals of this function, so both kinds of run must finish before it
    // returns; each gives back the process' exit status.
    const RunContext run{order, sign_in.token, signals};
    return order.isolated ? run_isolated(run, *std::move(state)) : RemoteRun(run, *std::move(state)).run();
}

}  // namespace zelk::tools::remote
