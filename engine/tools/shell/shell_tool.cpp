/*
 * Serves shell calls in two phases: preparing parses the arguments, settles folder, shell and
 * place, describes the action for the policy code, and hands back a closure that does the work
 * later. A command runs as a Job, and one that outlasts its call stays among the shared Shell's
 * jobs, where later calls find it by session_id to wait, type or stop. Reports on a job come from
 * answer_with, which forgets it once it has ended; an id that names no job is looked up among the
 * ended terminals. Closures get a fresh ToolContext when they run and keep by value what they need
 * from preparation.
 */
#include "engine/tools/shell/shell_tool.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/crypto/random.h"
#include "base/files/resolve_path.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/policy/direct_plan.h"
#include "engine/policy/routine_commands.h"
#include "engine/policy/target.h"
#include "engine/sessions/store/store.h"
#include "engine/terminal/session/failure.h"
#include "engine/terminal/session/terminals.h"
#include "engine/tools/answer.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/results/command_replay.h"
#include "engine/tools/shell/arguments.h"
#include "engine/tools/shell/commands.h"
#include "engine/tools/shell/ended_terminal.h"
#include "engine/tools/shell/invocation.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/shell/login_shell.h"
#include "engine/tools/skills/install_skill.h"

namespace zelk::tools {
namespace {

using namespace shell;
using policy::CommandAction;

constexpr std::string_view kName = "shell";
// A floor for looking and a ceiling for the wait after typing: a look with yield_time_ms 1000
// still waits up to 5000 ms, while typing with 60000 waits 30000 ms at most.
constexpr uint32_t kShortestLook = 5000;
constexpr uint32_t kLongestAnswer = 30'000;
// The first two bound the wait for a stopped command to end, here and elsewhere. kReaction is the
// wait after typing with a yield_time_ms of 0, so that even then the program has a moment to
// respond before the report.
constexpr std::chrono::milliseconds kStopLimit{6000}, kLongestStop{62'000}, kReaction{100};
constexpr uint16_t kColumns = 80, kRows = 24;
constexpr std::string_view kForced = "zelk: force stop: the remote command may still run in the sandbox";
constexpr std::string_view kNoTerminalThere =
    "zelk did not run this command: your rules send it to a sandbox, which has no terminal for it. Leave tty "
    "out.";
constexpr std::string_view kSteered =
    "New steering arrived, so this call returned while the command keeps running. Read the steering first. "
    "The session stays yours: use interact with this session_id to follow it, or stop to end it.";

struct Shell : Commands {  // what lasts from call to call
    explicit Shell(const Workshop& workshop)
        : Commands(workshop),
          monitors(workshop.monitors),
          terminals(workshop.terminals),
          skills(workshop.skills),
          role(workshop.slash_commands ? terminal::Role::interactive : terminal::Role::headless) {}
    std::shared_ptr<monitor::Monitors> monitors;
    bool terminals{};
    std::shared_ptr<extensions::SkillCatalog> skills;
    terminal::Role role{};

    // The session's terminals, those of earlier processes among them.
    Result<std::shared_ptr<terminal::Terminals>> desk(const ToolContext& context) const {
        // Held while the desk is being opened, so that two calls at once can't open it twice. A
        // failure leaves desk_ empty, and the next call tries again.
        std::lock_guard lock(mutex_);
        if (desk_) return desk_;
        if (!terminals || !context.session) return fail("TerminalUnavailable");
        const std::string& id = context.session->id();
        const Folder folder = TRY(sessions::SessionStore::of_home()->live_folder("terminal", id, true));
        return desk_ = TRY(terminal::Terminals::open(folder, {.profile_user = terminal::profile_user(),
                                                              .durable_session_id = id,
                                                              .workspace_root = context.workspace_root,
                                                              .role = role}));
    }

private:
    // The closures share a const Shell, so what desk() fills in on first use has to be mutable,
    // and the mutex with it.
    mutable std::mutex mutex_;
    mutable std::shared_ptr<terminal::Terminals> desk_;
};

ToolOutput shell_failure(const Error& error) { return failure(error_json(error.name)); }

// Gives nothing while the command runs or when no end is known. The timeout is tested before the
// kind of end, since a command that timed out would otherwise be put down as an ordinary exit or
// signal. An exit with status 2 gives exit_code with value 2, an end by signal 9 gives signal with
// value 9.
std::optional<conversation::ActionEnd> process_end(const CommandOutcome& outcome) {
    using Kind = conversation::ActionEnd::Kind;
    if (outcome.state == CommandOutcome::State::running || !outcome.end) return std::nullopt;
    if (outcome.error == "TimeoutExpired") return conversation::ActionEnd{.kind = Kind::timed_out};
    const bool exited = outcome.end->kind == ChildEnd::Kind::exited;
    return conversation::ActionEnd{.kind = exited ? Kind::exit_code : Kind::signal,
                                   .value = outcome.end->value};
}

// What the model, the user and the session get to know of a command after a call.
ToolOutput answer_with(const Shell& shell, const std::shared_ptr<Job>& job, const ToolContext& context,
                       bool first, std::optional<uint64_t> typed = {}, bool unread = false,
                       std::string_view placed = {}, std::string_view error = {}) {
    using State = CommandOutcome::State;
    // The report is taken once and the rest is built from it, so the answer describes one moment
    // even if the job ends meanwhile.
    auto [outcome, replay, never_ran] = job->report(context.session);
    const bool running = outcome.state == State::running;
    // From here on the id finds no job, and a later call with it goes to look_back. The caller's
    // pointer keeps the job alive for the lines below.
    if (!running) shell.jobs->forget(job);
    // A command that never started is a plain failure, unless it was stopped first: then the stop
    // is reported like that of any other.
    if (never_ran && outcome.state != State::stopped) return shell_failure(*never_ran);
    // A first call that saw the command end gives no id, as there is nothing left to follow. A
    // later call repeats the id it was asked about.
    if (running || !first) outcome.session_id = job->id();
    // Replaces the error only while the command runs; an ended one keeps its own, which the
    // timeout notice below and process_end both read.
    if (running) outcome.error = error;
    if (running && context.steer && context.steer->requested()) outcome.steering_notice = kSteered;
    outcome.accepted_bytes = typed;
    auto tell = [&](std::string_view notice) {
        if (!notice.empty()) outcome.notice.append(outcome.notice.empty() ? "" : "\n").append(notice);
    };
    tell(shell.login->take_notice());
    tell(placed);
    if (!running && outcome.forced && outcome.placement != CommandAction::Placement::local) tell(kForced);
    if (unread) tell("The program isn't reading its input: only accepted_bytes of chars were typed.");
    if (outcome.error == "TimeoutExpired")
        tell(fmt::format("zelk: timed out after {} ms", job->timeout_ms().value_or(0)));

    ToolOutput output = answer(result_json(outcome));
    ToolResult& result = output.result;
    // The end is looked into only for a completed outcome, which must therefore have one.
    // Incomplete output counts against success even when the exit was good.
    const bool ended_well = outcome.state == State::completed && outcome.end->ok() && !outcome.incomplete;
    result.failed = !running && !ended_well;
    result.process = process_end(outcome);
    result.command_replay = std::move(replay);
    if (!running) result.command_result = command_record(outcome);
    // An engaged typed counts as typing even when it holds 0 bytes. A look that finds the command
    // ended isn't a mere look: that call answers for the command's effects, unless the command
    // only reads.
    const bool looks = running && !first && !typed;  // at something that goes on
    output.side_effects = !looks && !policy::is_plain_reading(job->command());
    return output;
}

// As long as the call has; who listens is told meanwhile of a command that has gone quiet.
Result<void> wait_for(Job& job, uint32_t ms, const ToolContext& context) {
    // The wait is cut into slices only when somebody listens for quiet commands. With ms = 75000
    // it wakes after 30, 60 and 75 seconds at the latest, and after each slice a job that is still
    // running is asked whether it has gone quiet. Without a listener one wait goes up to the
    // deadline.
    constexpr std::chrono::seconds kLook{30};
    const Deadline until = Deadline::in_ms(ms);
    const Cancel& steer = context.steer ? *context.steer : Cancel::never();
    for (;;) {
        TRY(job.wait(context.quiet ? until.or_earlier(Deadline::in(kLook)) : until, *context.cancel, steer,
                     context.output));
        if (context.quiet && !job.ended())
            if (auto quiet = job.quiet())
                context.quiet(job.command(), quiet->ms, quiet->uses_cpu, quiet->writes_files);
        // Steering ends the wait as a success, with the command still running, so answer_with can
        // add its notice. Cancellation leaves through TRY above as an error.
        if (job.ended() || until.passed() || steer.requested()) return {};
    }
}

Result<void> wait_for_answer(Job& job, uint32_t ms, std::optional<uint64_t> printed,
                             const ToolContext& context) {
    return job.wait_for_answer(Deadline::in_ms(ms), printed, *context.cancel,
                               context.steer ? *context.steer : Cancel::never(), context.output);
}

// Elsewhere it takes as long as the person's rules give it.
std::chrono::milliseconds stop_limit(const Job& job) { return job.is_here() ? kStopLimit : kLongestStop; }

// look_back knows a terminal's id by this prefix, so the two must change together.
std::string new_terminal_id() { return "shell-" + base64url(random_bytes(16)); }

Result<ToolOutput> run_command(const Shell& shell, const CommandAction& action, uint64_t generation,
                               const Request& request, const Commands::Wish& wish,
                               const ToolContext& context) {
    // Opens the terminal if one is wanted, gets leave to run, starts the job and waits for at most
    // yield_time_ms. That time limits the call and not the command, whose own limit is limit_ms.
    Order order{.action = action, .turn = context.turn};
    if (request.tty) {
        // The terminal has to exist before the order that carries it. A missing desk takes the
        // same way out as a failed start, so the model reads one form of failure for both.
        const auto desk = shell.desk(context);
        auto terminal = desk ? (*desk)->start({.id = new_terminal_id(),
                                               .shell = action.shell_path,
                                               .cwd = action.cwd,
                                               .command = action.command,
                                               .timeout_ms = request.timeout_ms,
                                               .dimensions = {kRows, kColumns}})
                             : std::unexpected(desk.error());
        if (!terminal)
            return failure(terminal::failure_json(
                {.action = terminal::Operation::start, .code = terminal::code_of(terminal.error())}));
        order.terminal = *std::move(terminal);
    }
    // The order is moved into start below, so this second handle is what the branches for a
    // refusal and a failed start use to end the terminal.
    const auto terminal = order.terminal;
    order.name_agent(context);
    order.limit_ms = request.timeout_ms;
    // The smaller limit wins: a request for 600000 under a limit of 120000 gets 120000. With no
    // timeout in the request, UINT64_MAX stands in, so the context's limit holds alone.
    if (context.command_limit_ms)
        order.limit_ms = std::min(order.limit_ms.value_or(UINT64_MAX), *context.command_limit_ms);
    // The generation is the one read in prepare_run, not the current one, so the order says for
    // which state the approval was given. A reload and full access go without it.
    if (!action.reload && context.mode != PermissionMode::full_access) order.approved_generation = generation;
    if (const auto refused = TRY(shell.get_there(order, wish, context))) {
        if (terminal) terminal->end(), terminal->ended({}, false);
        return failure(*refused);
    }
    auto started = shell.start(std::move(order), context.session);
    if (!started) {
        if (terminal) terminal->end(), terminal->ended({}, false);
        return shell_failure(started.error());
    }
    std::shared_ptr<Job> job = *std::move(started);
    // A program in a terminal may sit at its prompt and never end, so there the call waits for an
    // answer. No earlier output count is passed, as nothing came before.
    auto waited = job->terminal() ? wait_for_answer(*job, request.yield_time_ms, {}, context)
                                  : wait_for(*job, request.yield_time_ms, context);
    if (waited) return answer_with(shell, job, context, true, {}, false, wish.outweighed_by);
    // A failed wait, as on cancellation, ends the command. context.cancel may be set by now and
    // would cut a second wait short, so this one heeds only its deadline, and its result changes
    // nothing.
    job->stop(false);
    (void)job->wait(Deadline::in(stop_limit(*job)), Cancel::never(), Cancel::never(), context.output);
    shell.jobs->forget(job);
    // With no session or no output there is nothing to replay, and the bare error goes back.
    if (!context.session || job->printed() == 0) return std::unexpected(waited.error());
    // What it had printed is of use to whoever goes on.
    auto replay = job->report(context.session, true).replay;
    if (replay.handle.empty()) return std::unexpected(waited.error());
    ToolOutput output = failure("Cancelled" + replay_notice(replay.handle));
    output.result.command_replay = std::move(replay);
    output.side_effects = true;
    return output;
}

// What a monitor watches is followed by nobody else.
std::optional<ToolOutput> monitor_notice(const Shell& shell, std::string_view named) {
    // Without monitors there is nothing to refuse. An empty notice means the same: the id is free
    // for this call to follow.
    std::string notice = shell.monitors ? shell.monitors->notice(named) : std::string();
    return notice.empty() ? std::nullopt : std::optional(failure(std::move(notice)));
}

Result<ToolOutput> look_back(const Shell& shell, const std::string& id, const ToolContext& context) {
    // Reached when the id names no job. Only ids with the terminal prefix are worth opening the
    // desk for; the error made for the others is never shown, as it just leads to
    // ExecutionNotFound.
    const auto desk = id.starts_with("shell-") ? shell.desk(context) : fail("TerminalUnavailable");
    auto answered = desk ? ended_terminal(**desk, id, context) : std::nullopt;
    return answered ? *std::move(answered) : shell_failure({"ExecutionNotFound", {}});
}

Result<ToolOutput> type(const Shell& shell, const Request& request, const ToolContext& context) {
    auto job = shell.jobs->find(request.session_id);
    if (!job) return look_back(shell, request.session_id, context);
    if (job->ended()) return shell_failure({"ExecutionTerminal", {}});
    if (!job->terminal()) return shell_failure({"InvalidBackend", {}});
    // Read before the keys go out, so that whatever the program prints in reply lies beyond this
    // count, however fast it comes.
    const uint64_t printed = job->printed();
    const auto desk = TRY(shell.desk(context));
    // Writing takes a lease, which the claim provides. The same request is used again below to
    // give it back, so its fields are changed in place.
    terminal::Request keys{.action = terminal::Operation::write,
                           .session_id = job->id(),
                           .claim = TRY(desk->claim(job->id(), terminal::Actor::agent)),
                           .input = terminal::Request::Input{.bytes = *request.chars}};
    // The outcome is kept and judged only after the lease has been returned, so a failed or
    // cancelled write doesn't leave the terminal claimed. The return itself runs under
    // Cancel::never for the same reason.
    const auto typed = desk->run(keys, *context.cancel);
    // Its person may want it while the program answers.
    keys.input.reset();
    keys.lease = terminal::Request::Lease::give_back;
    (void)desk->run(keys, Cancel::never());
    auto* refused = std::get_if<terminal::Failure>(&typed);
    if (refused && refused->code == terminal::ErrorCode::cancelled) return fail("Cancelled");
    // invalid_lifecycle is let through: the program may have ended since the check above. taken
    // then stays empty, and the report tells what became of the command.
    if (refused && refused->code != terminal::ErrorCode::invalid_lifecycle)
        return failure(terminal::failure_json(*refused));
    std::optional<uint64_t> taken;
    if (auto* answer = std::get_if<terminal::Answer>(&typed)) taken = answer->accepted_bytes;
    // Zero asks for no real wait, but the job still gets kReaction to respond. Other values are
    // cut to kLongestAnswer, as a program at its prompt may print nothing more.
    if (request.yield_time_ms == 0)
        TRY(job->wait(Deadline::in(kReaction), *context.cancel, Cancel::never(), context.output));
    else
        TRY(wait_for_answer(*job, std::min(request.yield_time_ms, kLongestAnswer), printed, context));
    // If 3 of 10 bytes were accepted, unread is true and the model is told to go by
    // accepted_bytes. With taken empty no such notice is given.
    return answer_with(shell, job, context, false, taken, taken && *taken < request.chars->size());
}

Result<ToolOutput> look_in(const Shell& shell, const Request& request, const ToolContext& context) {
    auto job = shell.jobs->find(request.session_id);
    if (!job) return look_back(shell, request.session_id, context);
    // The floor keeps a model that passes 0 from polling in a tight loop; longer times are kept as
    // they are.
    TRY(wait_for(*job, std::max(request.yield_time_ms, kShortestLook), context));
    return answer_with(shell, job, context, false);
}

Result<ToolOutput> stop(const Shell& shell, const Request& request, const ToolContext& context) {
    auto job = shell.jobs->find(request.session_id);
    if (!job) return look_back(shell, request.session_id, context);
    job->stop(request.force);
    // Unlike the clean-up in run_command, this wait obeys the call's own cancellation, which
    // leaves the stop under way.
    TRY(job->wait(Deadline::in(stop_limit(*job)), *context.cancel, Cancel::never(), context.output));
    // The error reaches the answer only if the job is still running. It then keeps its session_id
    // too, so stop can be called again, with force if need be.
    ToolOutput output =
        answer_with(shell, job, context, false, {}, false, {}, job->ended() ? "" : "StopSettlementTimedOut");
    output.result.failed = false;  // it was meant to end
    return output;
}

// Where the command runs; "~" and ".." are for the model's convenience, links are the shell's business.
Result<std::string> working_folder(const std::optional<std::string>& cwd, const std::string& base) {
    // A missing cwd and a lone dot both give base as it stands, with no expansion and nothing
    // looked up on the disk.
    std::string_view wanted = cwd ? trim(*cwd) : ".";
    if (wanted == ".") return base;
    std::string path = TRY(expand_home(wanted));
    return normal_path(base, path);
}

// Why the command can't run there, for the model; empty: it can.
std::string cwd_fault(const Result<std::string>& cwd, std::string_view written, std::string_view workspace) {
    // The checks go from the general to the particular, and the first that fails names the error:
    // the path could be worked out, it exists, it is a folder, it may be entered. stat follows
    // links, so a link to a folder passes.
    struct stat status{};
    Error error;
    if (!cwd)
        error = cwd.error();
    else if (::stat(cwd->c_str(), &status) != 0)
        error = error_from_errno(errno);
    else if (!S_ISDIR(status.st_mode))
        error = error_from_errno(ENOTDIR);
    else if (::access(cwd->c_str(), X_OK) != 0)
        error = error_from_errno(EACCES);
    else
        return {};
    // Messages show what the model wrote, not the resolved path, and escape it because it is
    // foreign text.
    const std::string where = escape_markup(written);
    if (is_system_denial(error)) return "shell: zelk may not open the folder in cwd: " + where;
    // Has to come before the general case, whose advice to leave cwd out would lead straight back
    // to the same missing folder.
    if (error == "FileNotFound" && cwd && *cwd == workspace)
        return "shell: the workspace folder is gone: " + escape_markup(workspace) + ". Tell the user.";
    if (error == "FileNotFound")
        return "shell: the folder in cwd does not exist: " + where +
               ". Leave cwd out to run in the workspace.";
    if (error == "NotDir") return "shell: cwd is not a folder: " + where;
    return fmt::format("shell: cwd cannot be used: {} ({})", where, error.name);
}

Result<Prepared> prepare_run(std::shared_ptr<const Shell> shell, const ToolCall& call,
                             const ToolContext& context, Request request) {
    // A string returned from here on is a refusal for the model, and nothing runs. The action is
    // filled in step by step, and later checks read what earlier ones have set.
    CommandAction action{.command = request.command, .reload = request.reload};
    auto cwd = working_folder(request.cwd, context.cwd);
    if (std::string fault = cwd_fault(cwd, request.cwd.value_or("."), context.cwd); !fault.empty())
        return fault;
    action.cwd = *std::move(cwd);
    auto path = request.shell ? Result<std::string>(request.shell->path) : command_shell(login_shell());
    // A shell named by the model must have an absolute path and be of a kind that shell_kind
    // knows. The login shell has been through command_shell instead.
    if (path && request.shell && (!path->starts_with('/') || !shell_kind(*path)))
        return terminal::failure_json(
            {.action = terminal::Operation::start, .code = terminal::ErrorCode::invalid_request});
    if (!path) return "shell: the environment for this profile could not be prepared";
    action.shell_path = *std::move(path);
    const bool clean =
        request.profile == Request::Profile::clean || (request.shell && request.shell->clean_start);
    action.env = clean ? CommandAction::Env::clean : CommandAction::Env::user;
    if (request.tty) action.run = CommandAction::Run::tty;
    Commands::Wish wish;
    // Three cases: true asks for the sandbox, false for this machine, and unset leaves the choice
    // to place.
    if (request.away)
        wish.place = *request.away ? CommandAction::Placement::remote : CommandAction::Placement::local;
    // Skills are installed here, and by no shell.
    if (!installs_skill(action.command))
        if (auto refused = shell->place(action, wish, context.workspace_root))
            return std::move(refused->model);
    // Only after place is the action's placement settled, so this test can't move up.
    if (request.tty && action.placement != CommandAction::Placement::local)
        return std::string(kNoTerminalThere);
    // A program that only reads needs no shell, and nobody's approval, unless the user's shell has another
    // one of that name.
    auto known = shell->login->peek();
    const bool may_differ =
        action.env == CommandAction::Env::user && known && known->may_name(action.command);
    // In a terminal even one that reads takes commands: `less` does "!sh".
    if (context.mode != PermissionMode::full_access && !may_differ && !request.tty)
        policy::plan_without_shell(action, context.mode, *context.cancel);
    // Described last, when folder, shell, environment and plan are final: a later change to the
    // action would not be in what the person is asked about.
    auto described = policy::describe_command(call, action);
    const uint64_t generation = shell->generation(action);
    return make_run(std::move(described), [shell, action, generation, request = std::move(request),
                                           wish = std::move(wish)](const ToolContext& running) {
        // Must be the same test as the one around place above. A line that skipped placement there
        // has to be caught here, before run_command could start it.
        if (installs_skill(action.command)) return install_by_command(shell->skills, action.command, running);
        return run_command(*shell, action, generation, request, wish, running);
    });
}

Result<Prepared> prepare_typing(const std::shared_ptr<const Shell>& shell, const ToolCall& call,
                                Request request) {
    // The monitor is asked when the call runs rather than when it is prepared, since one may have
    // taken up the job in between. type looks the job up anew for the same reason.
    auto run = [shell, request](const ToolContext& running) -> Result<ToolOutput> {
        if (auto notice = monitor_notice(*shell, request.session_id)) return *std::move(notice);
        return type(*shell, request, running);
    };
    auto job = shell->jobs->find(request.session_id);
    // Nothing will be typed, so nobody is asked.
    if (!job || job->ended() || !job->terminal()) return make_run(policy::describe_plain(call, true), run);
    // Shows the person the text to be typed together with the screen as it is now, as the same
    // keys can mean different things at different prompts.
    return make_run(policy::describe_typing(call, {.terminal = job->id(),
                                                   .command = job->command(),
                                                   .cwd = job->cwd(),
                                                   .text = *request.chars,
                                                   .screen = job->terminal()->picture().text}),
                    run);
}

std::string unsaved_terminal() {
    return failure_json({.tool = std::string(kName),
                         .message = "TTY shell actions require a saved zelk session.",
                         .details = {},
                         .suggestion = "Use shell.run with tty=false, or rerun without --no-save."});
}

Result<Prepared> prepare(const std::shared_ptr<const Shell>& shell, const ToolCall& call,
                         const ToolContext& context) {
    auto read = read_request(call.arguments_json, context.session != nullptr, shell->may_leave());
    if (auto* refusal = std::get_if<std::string>(&read)) return std::move(*refusal);
    Request request = std::get<Request>(std::move(read));
    if (request.action == Request::Action::run) {
        // Terminals can be missing for two reasons: with a session it is the host that lacks them,
        // without one it is the session, and only then does advice about saving help.
        if (request.tty && !shell->terminals)
            return context.session ? error_json("unsupported_host") : unsaved_terminal();
        return prepare_run(shell, call, context, std::move(request));
    }
    // interact with absent or empty chars types nothing, so it falls through to a plain look and
    // needs no question about typing.
    if (request.action == Request::Action::interact && request.chars && !request.chars->empty())
        return prepare_typing(shell, call, std::move(request));
    return make_run(policy::describe_plain(call, true),
                    [shell, request = std::move(request)](const ToolContext& running) -> Result<ToolOutput> {
                        if (auto notice = monitor_notice(*shell, request.session_id))
                            return *std::move(notice);
                        return request.action == Request::Action::stop ? stop(*shell, request, running)
                                                                       : look_in(*shell, request, running);
                    });
}

// Leaves out shell, tty, reload and chars. This list and the next both end with the brace that
// closes the properties, which definition() counts on.
constexpr std::string_view kPlainFields =
    R"("command":{"type":"string"},"cwd":{"type":"string"},)"
    R"("profile":{"type":"string","enum":["clean","user"]},"yield_time_ms":{"type":"integer"},)"
    R"("timeout_ms":{"type":"integer"},"session_id":{"type":"string"},"force":{"type":"boolean"}})";
constexpr std::string_view kAllFields =
    R"("command":{"type":"string"},"cwd":{"type":"string"},)"
    R"("profile":{"type":"string","enum":["clean","user"]},"shell":{"type":"object","properties":{)"
    R"("kind":{"type":"string","enum":["executable"]},"path":{"type":"string"},)"
    R"("clean_start":{"type":"boolean"}},"additionalProperties":false,"required":["kind","path"]},)"
    R"("tty":{"type":"boolean"},"yield_time_ms":{"type":"integer"},"timeout_ms":{"type":"integer"},)"
    R"("reload":{"type":"boolean"},"session_id":{"type":"string"},"chars":{"type":"string"},)"
    R"("force":{"type":"boolean"}})";

// Begins with a comma and ends with a closing brace, because it takes the place of the list's last
// brace: {"force":{...}} becomes {"force":{...},"runner":{...}}.
constexpr std::string_view kRunnerField = R"(,"runner":{"type":"string","enum":["local","remote"]}})";

ToolDefinition definition(bool terminals, bool may_choose_place) {
    std::string parameters =
        R"({"type":"object","properties":{"action":{"type":"string","enum":["run","interact","stop"]},)";
    parameters.append(terminals ? kAllFields : kPlainFields);
    if (may_choose_place) parameters.replace(parameters.size() - 1, 1, kRunnerField);
    parameters.append(R"(,"additionalProperties":false,"required":["action"]})");
    // The 5 seconds named here are kShortestLook, so change both together.
    return {.name = std::string(kName),
            .description = fmt::format(
                "Run a shell command. Each call starts a new shell with the user's startup files, so cd and "
                "export do not carry over. If the command is still running after yield_time_ms, you get a "
                "session_id: call again with action=interact to wait for more output, or action=stop to end "
                "it. Never rerun it. interact waits 5 seconds; for a long build or test pass yield_time_ms, "
                "up to 300000: it returns as soon as the command ends. Owned sessions end when zelk exits; & "
                "and nohup jobs end with their command. To keep a service running, use `setsid <cmd> >log "
                "2>&1 &` and check it is ready in that call. In zsh, quote globs meant for another program. "
                "{}To list, find, or read files, use glob_files, grep_files, and read_file, not ls, find, "
                "grep, or cat.",
                terminals ? "For an interactive program, run it with tty=true, then type into it with "
                            "action=interact and chars. "
                          : ""),
            .parameters = std::move(parameters)};
}

}  // namespace

Tool shell_tool(const Workshop& workshop) {
    // One Shell serves every call of this tool, so the desk, the jobs and what is known of the
    // login shell carry over between calls.
    auto shell = std::make_shared<const Shell>(workshop);
    return {.definition = definition(workshop.terminals, shell->may_leave()),
            .verb_now = "Running",
            .verb_done = "Ran",
            .subject = "command",
            .noun = "shell request",
            .prepare = [shell](const ToolCall& call,
                               const ToolContext& context) { return prepare(shell, call, context); },
            .get_ready =
                [shell] {
                    // A failure is passed over here: prepare_run asks for the login shell's path
                    // again when it needs it, and can tell the model.
                    if (auto path = command_shell(login_shell())) shell->login->prepare(*path);
                }};
}

}  // namespace zelk::tools
