/*
 * Carries one request through its whole life: it opens or resumes a session, loads settings,
 * prepares the agent, attaches images, runs the turn and gathers an AskResult. Run holds what
 * these steps share, and each step relies on fields that the ones before it filled, so their order
 * is fixed. During the turn a Worker does the work and an AskHost collects what happens; result_of
 * later joins the host's records with the output's. Errors before the turn leave as an Error,
 * while a turn that fails still yields a result with an exit code.
 */
#include "engine/cli/ask/run.h"

#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/process/crash_record.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "base/version.h"
#include "engine/agent/failure_words.h"
#include "engine/agent/session_setup.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/agent/worker.h"
#include "engine/cli/ask/host.h"
#include "engine/cli/ask/live_view.h"
#include "engine/cli/ask/naming.h"
#include "engine/cli/console.h"
#include "engine/cli/failure.h"
#include "engine/cli/help.h"
#include "engine/cli/settings_notice.h"
#include "engine/config/environment.h"
#include "engine/config/typed_value.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/conversation/attach_image.h"
#include "engine/conversation/image.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/errors.h"
#include "engine/sessions/log/record.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/shell/login_shell.h"

namespace zelk::cli {
namespace {

using agent::TurnEnd;

// Matches by name against failures of the disk or of the home folder. run_turn goes on without
// saving for these, so a name added here turns a failed run into an unsaved one.
bool is_store_error(const Error& error) {
    constexpr std::string_view kNames[] = {"HomeNotSet",         "AccessDenied", "NoSpaceLeft",
                                           "ReadOnlyFileSystem", "FileTooBig",   "Io"};
    return std::ranges::find(kNames, error.name) != std::end(kNames);
}

class Run {
public:
    // Members are initialised in the order of their declaration, and output_ is given cancel_, so
    // cancel_ has to stay declared before it.
    Run(const AskOptions& options, const config::LaunchFlags& flags, const InterruptGuard& guard)
        : options_(options),
          flags_(flags),
          guard_(guard),
          cancel_(guard.cancel()),
          output_(options.mode, cancel_) {}

    // TRY leaves at the first error, so the clean-up further down covers just the runs that got as
    // far as a turn.
    Result<AskResult> carry_out() {
        TRY(open_session());
        TRY(load_settings());
        TRY(prepare());
        set_session_to_resume(session_.setup.session_id);
        std::vector<ImageAttachment> images;
        // An unreadable image ends the run with a result, not an error, and before the turn_start
        // line, so no turn is announced that won't happen.
        if (auto failure = read_images(images)) return *std::move(failure);
        if (output_.mode() == AskMode::events)
            output_.json_line(turn_start_line(session_.setup.session_id, session_.route.model.model,
                                              config::provider_word(session_.route.model.provider)));
        // Someone must be at the terminal to answer, and in modes meant for programs the caller
        // must also have asked for prompts.
        bool can_ask =
            is_terminal(STDIN_FILENO) && (options_.mode == AskMode::text || options_.prompt_permissions);
        AskHost host(output_, session_, can_ask);
        host.credential = credential_;
        if (options_.mode == AskMode::text)
            output_.begin_view(LiveView::open(settings_->now()->settings.theme, !options_.no_color,
                                              session_.setup.workspace_root, about()));
        Naming naming(options_.title);
        // The callback holds references to naming and host, both locals of this function, so it
        // must not be called after carry_out returns.
        host.answered = [&] { naming.begin(session_, host.prompt); };
        TurnEnd end = run_turn(host, std::move(images));
        output_.end_view();
        tell_what_was_missing();
        // The guard is given the same deadline as the hooks, so that both work to one limit.
        if (session_.hooks) {
            const Deadline until = agent::hooks_end_by();
            guard_.give_time(until);
            agent::end_hooks(session_, "exit", until);
        }
        if (session_.team) session_.team->end();
        if (session_.store) {
            // The store goes to naming first, since it is closed right after. A failed close is
            // only traced: the answer exists by then and the run keeps its result.
            naming.finish(*session_.store);
            if (auto closed = session_.store->close(); !closed)
                trace("ask", "the session was not closed: {}", closed.error().name);
        }
        // It may still be reading the user's start-up files, for commands that nobody will run: that ends
        // with the process, and the result doesn't wait for it.
        [[maybe_unused]] static const auto& left = *new auto(session_.workshop.login);
        // Looked at after the clean-up, so that hooks, team and store are ended even when the
        // output was lost. The error then takes the place of the result.
        if (auto lost = output_.failure()) return std::unexpected(*lost);
        return result_of(host, end);
    }

private:
    void note(std::string_view text) { output_.line("zelk ask: " + std::string(text)); }

    // A saved session goes on in its own folder, so this comes before the settings of a folder are read.
    Result<void> open_session() {
        workspace_ = TRY(current_folder());
        if (!options_.resume) return {};
        if (state_folder().empty())
            return fail(
                "HomeNotSet",
                "HOME is not set to an absolute path, so zelk doesn't know where your sessions are. Set "
                "HOME.");
        using Kind = sessions::SessionSelector::Kind;
        // The word "last" looks for the latest session of the current folder; anything else is
        // taken as an id. The selector gets a workspace or an id to match, not both.
        bool last = *options_.resume == "last";
        sessions::SessionSelector selector{.kind = last ? Kind::latest_in_workspace : Kind::by_id,
                                           .host = Surface::ask};
        (last ? selector.workspace : selector.id) = last ? workspace_ : *options_.resume;
        auto opened = agent::open_stored_session(selector, [this](std::string_view text) { note(text); });
        if (!opened)
            return opened.error() == "InvalidArgument" ? fail("InvalidSessionId")
                                                       : std::unexpected(std::move(opened).error());
        stored_ = *std::move(opened);
        const std::string& folder = stored_->loaded.workspace;
        // The stored folder is compared with the valid UTF-8 form of the current one, because the
        // raw path may hold bytes that such text can't.
        if (folder.empty() || folder == to_valid_utf8(workspace_)) return {};
        if (::chdir(folder.c_str()) == 0) {
            // Asked for again after the move, because the settings and relative image paths are
            // worked out from workspace_ and must agree with the process's folder.
            workspace_ = TRY(current_folder());
            note("working in " + printable(folder) + ", this session's folder");
            return {};
        }
        trace("ask", "no way into the session's folder: {}", error_from_errno(errno).name);
        note(agent::folder_gone_text(folder, workspace_));
        // The session is bound to the current folder from here on, so the next resume won't look
        // for the one that couldn't be entered.
        return stored_->store->set(sessions::SessionSettingKey::workspace, json::quoted(workspace_));
    }

    // Needs the final workspace_, so it runs after open_session. Problems in the settings are told
    // and don't stop the run; only a failed load does.
    Result<void> load_settings() {
        config::SettingsOrigin origin{.workspace = workspace_, .flags = flags_, .set = {}, .rules = {}};
        // The overrides are set on origin's own copy of the flags; the caller's flags_ stay
        // unchanged.
        origin.flags.overrides = options_.overrides;
        for (const AskOptions::Setting& setting : options_.settings)
            origin.set.emplace_back(setting.key, setting.json);
        origin.rules = config::environment_rules();
        settings_ = TRY(config::ActiveSettings::load(std::move(origin)));
        const auto loaded = settings_->now();
        acknowledge_full_access(loaded->settings);
        if (const std::string older = options_.older_words.text(); !older.empty()) note("--config: " + older);
        for (const config::SettingsProblem& problem : loaded->problems)
            note(settings_notice(problem, "note: "));
        return {};
    }

    // Once for each user, not for each run.
    void acknowledge_full_access(const config::Settings& settings) {
        // Both must hold: full access is on and the user's settings don't yet say that it was
        // acknowledged. If saving that fails, the run goes on and the notice shows again next
        // time.
        if (settings.permission_mode != PermissionMode::full_access || settings.yolo_acknowledged) return;
        std::string_view text = "Full access enabled: zelk permission checks disabled";
        bool colour = !options_.no_color && wants_colour(STDERR_FILENO);
        output_.line(colour ? "\x1b[38;5;252m" + std::string(text) + "\x1b[0m" : std::string(text));
        auto saved = config::write_settings(config::UserChange().set("yolo_acknowledged", true));
        if (!saved) note("failed to save full access acknowledgment: " + std::string(saved.error().name));
    }

    // Uses up stored_, which is moved into the request and is empty for a new session. Afterwards
    // session_ and credential_ are filled, and the later steps depend on them.
    Result<void> prepare() {
        agent::SessionRequest request{.settings = settings_,
                                      .surface = Surface::ask,
                                      .overrides = options_.overrides,
                                      .stored = std::move(stored_),
                                      .save = !options_.no_save,
                                      .base_prompt = options_.system.value_or(""),
                                      .system_texts = {},
                                      .command_limit_ms = options_.command_limit_ms,
                                      .persons_words = order_.value_or("")};
        auto prepared = TRY(agent::prepare_session(std::move(request), cancel_));
        session_ = std::move(prepared.session);
        credential_ = prepared.credential;
        // Files that were reported to this run at its start are entered as changed before the turn
        // begins. result_of leaves the same ones out of its report.
        for (const std::string& path : unseen_) session_.access->note_changed(path);
        for (const std::string& text : prepared.notes) note("note: " + text);
        return {};
    }

    // What the run ends with when one can't be read.
    std::optional<AskResult> read_images(std::vector<ImageAttachment>& images) {
        // Numbering goes on from the history, so that ids in a resumed session don't collide: if
        // the next is 4, two images get 4 and 5.
        uint64_t id = conversation::next_image_id(session_.dialogue.history);
        for (const std::string& given : options_.images) {
            auto path = resolve_path(workspace_, given, {.reach = Reach::by_name});
            std::string smaller;
            auto image =
                path ? conversation::attach_image(id++, *path, &smaller) : std::unexpected(path.error());
            if (!image) {
                const std::string why = "failed to attach image \"" + printable(given) +
                                        "\": " + conversation::image_problem(image.error(), "");
                // In json mode nothing is printed here and the notice in the result is what tells
                // of it; the other modes get both.
                if (options_.mode != AskMode::json) note(why);
                AskResult failed{.exit_code = 1, .error = std::string(image.error().name) + ": " + given};
                failed.notices.push_back({"system", why, true});
                return failed;
            }
            if (!smaller.empty()) note("note: " + smaller);
            images.push_back(std::move(*image));
        }
        return std::nullopt;
    }

    // Tries the turn once, and a second time without a store if the first attempt failed on
    // saving. The prompt is handed over by const reference, so its text and images are still there
    // for the second attempt.
    TurnEnd run_turn(AskHost& host, std::vector<ImageAttachment> images) {
        agent::PromptBegun begun;
        using By = conversation::UserContent::By;
        begun.prompt = {
            .text = options_.prompt, .images = std::move(images), .by = order_ ? By::parent : By::user};
        TurnEnd end = work_off(begun, host);
        // A new session is made on disk with its first turn. Where that can't be, the run does without.
        bool unsaved = !options_.resume && !end.turn && end.error && is_store_error(*end.error);
        // A second attempt needs a new session, no turn made and a store error, such as
        // NoSpaceLeft. Once a turn exists, repeating it could carry out its actions twice; a
        // resumed session isn't continued unsaved either.
        if (!unsaved) return end;
        note("warning: session persistence unavailable; error=" + std::string(end.error->name) +
             "; continuing without saving");
        // Whatever ties the session to the disk goes before the retry: the store, the id and the
        // id kept for resuming. The inbox is replaced as well, and the team is made last, from a
        // session already in its new state.
        session_.store.reset();
        session_.setup.session_id.clear();
        set_session_to_resume({});
        session_.inbox = std::make_shared<sessions::Inbox>();
        if (session_.team) session_.team = std::make_shared<agent::Team>(session_);
        return work_off(begun, host);
    }

    // Until nothing is left to do.
    TurnEnd work_off(const agent::PromptBegun& begun, AskHost& host) {
        agent::Worker worker(session_, host);
        // Declared after worker, so it is destroyed first and can't be left holding a worker that
        // is gone. A cancel rests the worker before cancelling it, and takes the team along.
        Cancel::Callback stop(cancel_, [&] {
            worker.rest();
            worker.cancel();
            if (session_.team) session_.team->cancel();
        });
        // An error from the worker becomes a failed end without a turn, which is the form run_turn
        // looks for when it decides on a retry.
        if (auto done = worker.work_off(begun, cancel_); !done)
            return {.outcome = TurnEnd::Outcome::failed, .error = std::move(done).error()};
        // Taken back from the worker, because hooks, naming, closing and the result all read
        // session_ after the turn.
        session_ = *worker.session();
        return std::move(host.end);
    }

    // Builds the view's line from the model in use. With model "m", effort "high" and both speed
    // flags set, the part after the version is "m · high · ultrafast", as ultrafast is looked at
    // first; effort "auto" isn't shown.
    std::string about() const {
        const ModelChoice& choice = session_.route.model;
        std::string text = "v" ZELK_VERSION " · ";
        text += choice.model.empty() ? "(no model selected)" : printable(choice.model);
        if (choice.effort != "auto") text += " · " + printable(choice.effort);
        if (choice.ultrafast_mode || choice.fast_mode)
            text += choice.ultrafast_mode ? " · ultrafast" : " · fast";
        return text + " · zelk ask --help";
    }

    // Told after the view has ended. Servers held for any reason other than a missing approval
    // aren't named.
    void tell_what_was_missing() {
        const tools::Workshop& workshop = session_.workshop;
        if (workshop.login)
            if (const std::string warning = workshop.login->take_warning(); !warning.empty())
                note("warning: " + warning);
        Texts skipped;
        if (workshop.servers)
            for (const extensions::mcp::ServerState& server : workshop.servers->states())
                if (server.entry.held == extensions::mcp::Held::waiting_for_approval)
                    skipped.push_back(printable(server.entry.name));
        if (!skipped.empty())
            note("skipped unapproved project MCP servers: " + join(skipped, ", ") +
                 ". Approve with zelk mcp approve <name> before retrying.");
    }

    // Whatever made the turn fail, in one line.
    std::string failure_line(const AskHost& host, const TurnEnd& end) {
        // A refusal comes before the error, so its own words win. Without either, a general
        // sentence is left, and the caller never gets an empty line from this branch.
        if (std::string refusal = agent::refusal_of(end); !refusal.empty()) return refusal;
        if (!end.error) return "the request failed";
        const std::string text = ask_error_text(*end.error);
        // Who reads only this, as on a phone, doesn't know what was refused, or incomplete.
        using enum agent::TurnFailureKind;
        if (host.recovery && host.recovery->cause == offline)
            return "the model's provider can't be reached: " + text;
        // The prefix is added just when the error has no text of its own, unlike the offline case
        // above, which has it regardless.
        if (host.recovery && host.recovery->cause == dropped && end.error->text.empty())
            return "the connection to the model's provider was lost: " + text;
        return text;
    }

    // Takes answer, notices and finished calls out of the host and the output, so it can run once
    // for a run. The order matters: the exit code and final_output must be settled before partial
    // is worked out from them.
    AskResult result_of(AskHost& host, const TurnEnd& end) {
        // An interrupted turn counts as failed here, but the line for people below is kept for
        // Outcome::failed, so an interruption shows in the result's error without a sentence.
        bool failed = end.outcome == TurnEnd::Outcome::failed || end.outcome == TurnEnd::Outcome::interrupted;
        AskResult result{.exit_code = !end.delivered,
                         .model = session_.route.model.model,
                         .served_model = host.served_model,
                         .provider = host.provider.empty()
                                         ? config::provider_word(session_.route.model.provider)
                                         : host.provider,
                         .session_id = session_.setup.session_id,
                         .steps = end.steps,
                         .usage = end.usage,
                         .subagents = host.subagents.all(),
                         .recovery = host.recovery};
        // An undelivered turn without an error is named by its finish reason, so programs still
        // learn why no answer came.
        if (!end.delivered) result.error = end.error ? end.error->name : end.finish_reason;
        bool blocked = end.error && *end.error == "NonInteractivePermissionRequired";
        std::string why;  // told to people at once, to programs as the last notice
        if (failed && !blocked && end.outcome == TurnEnd::Outcome::failed)
            note(why = failure_line(host, end));
        if (blocked) why = host.blocked;  // told already
        if (end.save_error) {             // the answer is there, but nobody can go on from it
            note(why = "this turn can't be saved: " + failure_text(*end.save_error));
            result.exit_code = 1;
            if (result.error.empty()) result.error = end.save_error->name;
        }
        // The stored entry may be of another kind than Turn; final_output then stays empty even
        // though the turn was delivered.
        if (end.delivered && end.turn)
            if (auto* turn = std::get_if<Turn>(end.turn.get()))
                result.final_output = trim(turn->assistant.text);
        // The false marks this as a rejected request, not a failed refresh, which result_line
        // writes as "http_unauthorized".
        if (end.model_failure && end.model_failure->http_status == 401)
            result.auth_failure = {
                std::string(providers::credential_label(host.credential, settings_->now()->settings)), false,
                401};

        // Calls still open are closed before take_finished collects the list below. A missing
        // permission marks them "denied", anything else "failed".
        if (options_.mode == AskMode::events)
            host.calls.close_open(blocked ? "denied" : "failed", end.error ? end.error->name : "");
        // Reported just when an agent ordered the run. A path is listed once and not if it came in
        // with the order: with a.cpp known at the start, the changes a.cpp, b.cpp, b.cpp give
        // b.cpp alone.
        if (const auto now = session_.access->now(); order_)
            for (const policy::UnseenChange& one : now->unseen)
                if (!contains(result.unseen_changes, one.path) && !contains(unseen_, one.path))
                    result.unseen_changes.push_back(one.path);
        result.tool_calls = host.calls.take_finished();
        // Asked while the answer is still in output_, because take_answer on the next line takes
        // it away.
        result.partial = result.exit_code != 0 && output_.has_answered() && result.final_output.empty();
        result.output = output_.take_answer();
        result.notices = std::move(output_.notices);
        // Added after the output's own notices were moved in, which keeps the reason for the
        // failure last.
        if (!why.empty()) result.notices.push_back({"system", why, true});
        result.notices_dropped = output_.notices_dropped;
        output_.finish();
        return result;
    }

    // The options, flags and guard are references and belong to the caller, who must keep them
    // alive for as long as the Run.
    const AskOptions& options_;
    // Holding a value means that another agent ordered this run. It decides whose prompt it is and
    // whether unseen changes are reported.
    const std::optional<std::string> order_ =
        config::persons_words();  // an agent's: the person's words to it
    const std::vector<std::string> unseen_ = config::unseen_files();
    const config::LaunchFlags& flags_;
    const InterruptGuard& guard_;
    const Cancel& cancel_;
    AskOutput output_;
    std::string workspace_;
    // Filled when resuming, from open_session until prepare moves it on.
    std::optional<agent::StoredSession> stored_;
    std::shared_ptr<config::ActiveSettings> settings_;
    agent::AgentSession session_;
    CredentialSource credential_{};
};

}  // namespace

// The error's own text wins, then a sentence for credential errors, then the general one for its
// name, so specific advice isn't hidden by a general phrase.
std::string ask_error_text(const Error& error) {
    if (!error.text.empty()) return error.text;
    std::string text = providers::credential_error_text(error.name);
    return text.empty() ? failure_text(error) : text;
}

Result<AskResult> carry_out(const AskOptions& options, const config::LaunchFlags& flags,
                            const InterruptGuard& guard) {
    return Run(options, flags, guard).carry_out();
}

}  // namespace zelk::cli
