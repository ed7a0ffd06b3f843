/*
 * Decides where a command runs and turns one meant for a sandbox into the shell command that
 * starts its runner. The config is read once; choose() answers from it without touching the
 * network, and prepare() later builds the order for the runner. Where the person names no provider
 * of their own, prepare() goes through SetUp, which needs a sign-in, a team, a project and the
 * person's consent before anything may be copied. Calls can run side by side: the mutex guards the
 * target, the account, the marks and the flag that lets one set-up at a time ask.
 */
#include "engine/tools/remote/places.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/files/resolve_path.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/sync/date.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/shell_quote.h"
#include "base/trace/trace.h"
#include "engine/tools/remote/runner_words.h"
#include "engine/tools/remote/setup/consent.h"
#include "engine/tools/remote/setup/path_fault.h"
#include "engine/tools/remote/setup/refusals.h"
#include "engine/tools/remote/setup/sign_in.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostConfig = 256 << 10;
constexpr std::string_view kDefaultProject = "zelk-sandbox";
// How long the question about copying the repository may stand open.
constexpr std::chrono::minutes kToAnswer{15};
constexpr std::string_view kMoved =
    "zelk did not run this command: its sandbox placement changed after it was approved. Request it again.";

std::string sandbox_folder() { return state_path("sandbox"); }

// Nothing: there is no such file.
std::variant<std::monostate, std::string, DualText> read_config() {
    const std::string home = state_folder(), path = state_path("sandbox/config.json");
    const auto fault = [](const std::string& what, const std::string& where, const Error& error) {
        return refuse_config("could not " + what + where + ": " + why_not_opened(where, error) + ".");
    };
    // Opened one after the other, so that a fault is told of the folder it lies in. If either is
    // missing, there can be no config, which is no fault.
    for (const std::string& folder : {home, sandbox_folder()}) {
        const auto opened = Folder::open(folder);
        if (!opened && opened.error() == "FileNotFound") return {};
        if (!opened) return fault("open ", folder, opened.error());
    }
    auto text = read_file(path, kMostConfig - 1);
    if (text) return *std::move(text);
    if (text.error() == "FileNotFound") return {};
    if (text.error() == "StreamTooLong")
        return refuse_config("could not read " + path +
                             " (at most 256 KiB): " + error_reason(text.error().name) + ".");
    return fault("open ", path, text.error());
}

// The text without what we write into it ourselves.
std::string rules_in(const std::string& text) {
    // Text that isn't JSON comes back whole. Otherwise {"a":1,"remote":{}} becomes {"a":1}, so a
    // target that was written since doesn't make the rules look changed.
    auto editor = json::Editor::open(text.empty() ? "{}" : text);
    if (!editor) return text;
    editor->remove({"remote"});
    return std::string(editor->text());
}

// Why the person's own runner can't be started; empty: it can.
std::string provider_fault(const std::string& program) {
    // An absolute path is checked as it is, anything else is looked for on PATH.
    if (program.starts_with('/'))
        return is_program(program) ? "" : "the provider " + program + " is not an executable file.";
    // Empty parts of PATH are passed over, though a shell would take them for the current folder.
    for (const std::string_view folder : split(environment_variable("PATH"), ':'))
        if (!folder.empty() && is_program(join_path(folder, program))) return "";
    return "the provider " + program + " is not on PATH.";
}

// The nearest folder wins alone, nothing is merged: with entries for /w and /w/app, a root of
// /w/app/x gets those of /w/app. Of two with the same length the first stays. No match gives an
// empty list.
Texts paths_for(const std::vector<SandboxConfig::FolderPaths>& all, const std::string& root) {
    const SandboxConfig::FolderPaths* nearest = nullptr;
    for (const SandboxConfig::FolderPaths& one : all)
        if (is_inside(root, one.folder) && (!nearest || one.folder.size() > nearest->folder.size()))
            nearest = &one;
    return nearest ? nearest->paths : Texts();
}

}  // namespace

struct Places::Rules {
    SandboxConfig config;
    std::string text;               // as it was read, but for the target
    std::optional<DualText> fault;  // it can't be used
};

// What a set-up ends with. The token itself stays behind, and its digest goes on.
struct Places::Ready {
    RemoteTarget target;
    std::string token_digest;
};

const Places::Rules& Places::rules() {
    // Once for the life of this object, so a config edited later isn't taken up here. SetUp::write
    // compares the file with this first reading and refuses when they differ.
    std::call_once(loaded_, [&] {
        auto rules = std::make_shared<Rules>();
        auto read = read_config();
        if (auto* fault = std::get_if<DualText>(&read)) rules->fault = std::move(*fault);
        if (const auto* text = std::get_if<std::string>(&read)) {
            rules->text = rules_in(*text);
            auto config = parse_sandbox_config(*text, home_folder());
            if (config)
                rules->config = *std::move(config);
            else
                rules->fault =
                    refuse_config(state_path("sandbox/config.json") + ": " + config.error().text + ".");
        } else {
            // A missing file counts as an empty object, so that write() finds it equal to one that
            // has no more than a target.
            rules->text = "{}";
        }
        std::lock_guard lock(mutex_);
        // Kept apart from the rules, since write() replaces it later. The rules themselves don't
        // change any more, which is why the reference can be given out without the lock.
        target_ = rules->config.remote;
        rules_ = std::move(rules);
    });
    return *rules_;
}

std::variant<Places::Choice, DualText> Places::choose(const config::Settings& settings,
                                                      const std::string& workspace,
                                                      const std::string& command,
                                                      std::optional<Placement> wished) {
    // With sandboxes switched off the config isn't even read, so a fault in it can't stop a
    // command.
    if (!settings.sandbox_execution) return Choice();
    const Rules& rules = this->rules();
    if (rules.fault) {
        trace("permission", "shell_refused site=placement {}", rules.fault->user);
        return *rules.fault;
    }
    // Rules may name the workspace by the path in use or by the one behind its links, so both are
    // tried.
    Texts names{workspace};
    if (auto real = real_path(workspace); real && *real != workspace) names.push_back(*std::move(real));
    Choice choice{decide_place(rules.config, names, command, wished), {}};
    if (choice.decision.runner.where == Placement::local) return choice;
    // Stays when there is neither a provider nor a target, which means a set-up still has to come.
    // The name is for showing; nothing is asked of the platform here.
    choice.provider = "setup";
    // For target_, which a set-up in another call may be writing.
    std::lock_guard lock(mutex_);
    if (!rules.config.provider.empty())
        choice.provider = rules.config.provider.front();
    else if (target_)
        choice.provider = "brantel:" + target_->team_slug + "/" + target_->project_name;
    return choice;
}

// A DualText is a refusal to be shown, while an error in the Result ends the call, as after a
// cancel.
Result<std::variant<PlacedCommand, DualText>> Places::prepare(const policy::CommandAction& action,
                                                              const config::Settings& settings,
                                                              std::optional<uint64_t> timeout_ms,
                                                              const ToolContext& context) {
    using Answer = std::variant<PlacedCommand, DualText>;
    const Rules& rules = this->rules();
    const SandboxConfig& config = rules.config;
    const auto root = real_path(context.workspace_root);
    if (!root)
        return Answer(refuse_because("the workspace folder " + context.workspace_root +
                                     " could not be resolved: " + error_reason(root.error().name)));
    const std::string home = TRY(real_path(state_folder()));
    RunnerOrder order{.isolated = action.placement == Placement::isolated,
                      .root = *root,
                      .cwd = action.cwd,
                      .grace_ms = config.grace_ms,
                      .timeout_ms = timeout_ms,
                      .vcpus = config.vcpus,
                      .environment = config.env,
                      .include = paths_for(config.include, *root),
                      .bring_back = paths_for(config.bring_back, *root),
                      .command = action.command};
    // The sandbox knows the folder by one name only.
    if (const auto cwd = real_path(action.cwd)) order.cwd = *cwd;
    // The action carries just the name of its profile, and the words come from the config.
    // "default" may be undefined and then has no words. Any other name that isn't found was
    // dropped after approval, so the command must be requested again.
    if (order.isolated) {
        order.profile = action.placement_profile.empty() ? "default" : action.placement_profile;
        const auto profile =
            std::ranges::find(config.profiles, *order.profile, &SandboxConfig::Profile::name);
        if (profile != config.profiles.end())
            order.profile_words = profile->words;
        else if (order.profile != "default")
            return Answer(DualText() += kMoved);
    }
    const auto sandbox = Folder::open(join_path(home, "sandbox"), Folder::Mode::any, true);
    // Hands on the first error, so one check below covers both folders.
    const auto states = sandbox ? sandbox->folder("state", Folder::Mode::repair_private, true)
                                : Result<Folder>(std::unexpected(sandbox.error()));
    const std::string where = join_path(home, "sandbox/state");
    if (!states)
        return Answer(
            refuse_because("could not create " + where + ": " + why_not_opened(where, states.error()) + "."));

    Texts words;
    // Without a provider of the person's own, zelk's own runner is started, and the platform has
    // to be set up first.
    const bool known = config.provider.empty();
    if (!known) {
        if (const std::string fault = provider_fault(config.provider.front()); !fault.empty())
            return Answer(refuse_config(fault));
        words = config.provider;
        words.insert(words.end(), config.provider_args.begin(), config.provider_args.end());
        // The key is made of the provider and the root, so two providers used on one repository
        // don't share their state.
        order.state = join_path(where, repository_key(config.provider.front(), *root));
        TRY(states->folder(file_name(order.state), Folder::Mode::repair_private, true));
    } else {
        auto ready = TRY(set_up(settings, *root, context));
        if (auto* refused = std::get_if<DualText>(&ready)) {
            trace("permission", "shell_refused site=remote_setup {}", refused->user);
            return Answer(std::move(*refused));
        }
        const auto& [target, digest] = std::get<Ready>(ready);
        order.team_id = target.team_id;
        order.team_slug = target.team_slug;
        order.project_id = target.project_id;
        order.project_name = target.project_name;
        order.user_id = target.user_id;
        // These words end up on a command line that others on the machine can read, so it is the
        // digest that goes there and not the token.
        order.token_sha256 = digest;
        // Here the user takes the provider's place in the key: another account on the same
        // repository starts with a state of its own.
        order.state = join_path(where, repository_key(target.user_id, *root));
        words = {own_program(), std::string(kRunnerForm)};
    }
    // The provider and its arguments, or our program and its form word, come first; the order
    // follows.
    const Texts rest = runner_words(order, known);
    words.insert(words.end(), rest.begin(), rest.end());
    // With exec the runner takes the shell's place, so signals reach it directly. The grace time
    // goes along for whoever has to stop it.
    return Answer(PlacedCommand{"exec " + shell_join(words), std::chrono::milliseconds(config.grace_ms)});
}

// One attempt to get a repository ready, with all that it has found out.
class Places::SetUp {
public:
    using Answer = std::variant<Ready, DualText>;

    SetUp(Places& places, const config::Settings& settings, const std::string& root,
          const ToolContext& context)
        : places_(places), settings_(settings), root_(root), context_(context) {}
    // Gives up the lead on whichever way run() ends, refusals and errors too. Without this the
    // waiting calls would hang until they are cancelled.
    ~SetUp() {
        if (!leads_) return;
        std::lock_guard lock(places_.mutex_);
        places_.setting_up_ = false;
        places_.changed_.notify_all();
    }

    // Goes round until there is an answer. The first pass may find a target that is agreed
    // already. If not, take_lead() either makes this call the leader or waits for the one that is,
    // and the next pass looks at everything afresh: another call may have finished the set-up, or
    // been told no.
    Result<Answer> run() {
        for (;;) {
            // Read on each pass, since the wait for another call can be long and the sign-in may
            // change meanwhile.
            SignIn sign_in = read_sign_in();
            if (sign_in.state == SignIn::State::missing) return refuse_no_login();
            if (sign_in.state == SignIn::State::expired) return refuse_old_login();
            token_ = std::move(sign_in.token);
            digest_ = sha256_hex(token_.reveal());
            if (const auto target = places_.target()) {
                // has to come before is_agreed(), which compares with user_ and may need its
                // default team.
                if (const auto failed = find_user()) return answer_to(*failed);
                if (is_agreed(*target)) return Ready{*target, digest_};
            }
            // The main conversation is where people are asked.
            if (context_.asks_parent) return refuse_subagent();
            if (!context_.ask_for_server) return refuse_nobody_to_ask();
            // A no, or silence, holds for the rest of the turn. That spares the person the same
            // question from several commands that were started together.
            if (const auto said = places_.said_in_turn(context_))
                return *said == Said::no ? refuse_declined() : refuse_unanswered();
            // Reached by the leader on the pass after it took the lead, so the checks above have
            // been made again under it.
            if (leads_) return choose();
            TRY(take_lead());  // or somebody else has just done it
        }
    }

private:
    // Success doesn't mean that this call leads. Whoever had to wait comes back without the lead,
    // and run() tries again if it is still needed.
    Result<void> take_lead() {
        std::unique_lock lock(places_.mutex_);
        if (!places_.setting_up_) {
            places_.setting_up_ = leads_ = true;
            return {};
        }
        // A cancel ends the wait with an error, which run() hands on.
        return wait_until(lock, places_.changed_, {}, *context_.cancel, [&] { return !places_.setting_up_; });
    }

    // A cancelled request ends the call as an error. All other failures become a refusal that can
    // be read.
    static Result<Answer> answer_to(const RequestFailure& failure) {
        if (failure.kind == RequestFailure::Kind::cancelled) return fail("Cancelled");
        return refuse_request(failure);
    }

    // Nothing: user_ is filled in. The account is remembered by the token's digest, so a new
    // sign-in isn't answered with the old user.
    std::optional<RequestFailure> find_user() {
        {
            std::lock_guard lock(places_.mutex_);
            if (places_.account_ && places_.account_->token_digest == digest_) {
                user_ = places_.account_->user;
                return std::nullopt;
            }
        }
        // Asked without the lock, so that a slow network doesn't stop other calls. Two may ask at
        // once, and then the later answer is kept.
        auto user = platform().user();
        if (!user) return user.error();
        user_ = *std::move(user);
        std::lock_guard lock(places_.mutex_);
        places_.account_ = Account{digest_, user_};
        return std::nullopt;
    }

    Platform platform() const { return {token_, *context_.cancel}; }

    // The settings come first, then the team of the tool, then the user's default, so find_user()
    // must have run. With a token from the environment the tool's team is passed over. It may be
    // empty, which choose() deals with.
    std::string wanted_team() const {
        if (!settings_.sandbox_team.empty()) return settings_.sandbox_team;
        std::string team = has_environment_token() ? std::string() : team_of_tool();
        return team.empty() ? user_.default_team : team;
    }
    std::string wanted_project() const {
        return settings_.sandbox_project.empty() ? std::string(kDefaultProject) : settings_.sandbox_project;
    }

    // The target must still be what user and settings ask for, and consent must be on record for
    // it. The team may be given by id or by slug. Changing the project in the settings is thus
    // enough to bring back the choice, and the question with it if that target has no consent yet.
    bool is_agreed(const RemoteTarget& target) const {
        const std::string team = wanted_team();
        return target.user_id == user_.id && (team == target.team_id || team == target.team_slug) &&
               wanted_project() == target.project_name && has_consent(states(), key(), target);
    }
    std::string states() const { return state_path("sandbox/state"); }
    // The same key that prepare() uses for the state folder, so consent belongs to one user and
    // one repository.
    std::string key() const { return repository_key(user_.id, root_); }

    Result<Answer> choose() {
        if (const auto failed = find_user()) return answer_to(*failed);
        Platform asked = platform();
        const std::string wanted = wanted_team(), name = wanted_project();
        // No wish at all is treated like a team that isn't there: the refusal below then lists the
        // teams to choose from.
        auto team = wanted.empty() ? std::unexpected(RequestFailure{RequestFailure::Kind::not_found, "team"})
                                   : asked.team(wanted);
        if (!team && team.error().kind != RequestFailure::Kind::not_found) return answer_to(team.error());
        if (!team) {
            const auto teams = asked.teams();
            if (!teams) return answer_to(teams.error());
            return refuse_team(settings_.sandbox_team, *teams);
        }
        auto project = asked.project(team->id, name);
        const bool is_new = !project && project.error().kind == RequestFailure::Kind::not_found;
        if (!project && !is_new) return answer_to(project.error());
        // A project named in the settings has to exist, as a slip in its name would otherwise
        // create a new one. Just the default project is made on demand.
        if (is_new && !settings_.sandbox_project.empty()) return refuse_project(name, team->slug);

        // For a new project the id stays empty until it has been created.
        RemoteTarget target{.team_id = team->id,
                            .team_slug = team->slug,
                            .project_id = project ? project->id : "",
                            .project_name = project ? project->name : name,
                            .user_id = user_.id,
                            .confirmed_at = rfc3339(wall_ms())};
        // Consent that is on record for this same target isn't asked for again, as when just the
        // config has lost it. A new project always needs the question.
        if (is_new || !has_consent(states(), key(), target))
            if (auto refused = TRY(ask(team->name.empty() ? team->slug : team->name, name))) return *refused;
        if (is_new) {
            // Nothing is made there before they agree.
            project = asked.create_project(team->id, name);
            if (!project && project.error().kind == RequestFailure::Kind::cancelled) return fail("Cancelled");
            if (!project) return refuse_new_project(project.error());
            // Must be filled in before write(), which puts the id into the config and into the
            // consent.
            target.project_id = project->id;
            target.project_name = project->name;
        }
        if (auto refused = TRY(write(target))) return *refused;
        return Ready{target, digest_};
    }

    // Nothing: they agree.
    Result<std::optional<DualText>> ask(const std::string& team, const std::string& project) {
        extensions::ServerQuestion question;
        question.message = fmt::format(
            "Copy this repository to Brantel team {}, project {}? zelk copies its tracked "
            "and unignored files to a sandbox there for remote commands.",
            printable(team), printable(project));
        question.schema_json =
            R"({"type":"object","required":["copy"],"properties":{"copy":{"type":"string","enum":["Yes","No"]}}})";
        question.meta_json = "{}";
        question.call_id = context_.call_id;
        question.until = Deadline::in(kToAnswer);
        // It is taken back when nobody answers.
        const Cancel withdrawn = context_.cancel->child(), answered;
        // Sleeps until there is an answer or the time is up, and takes the question back in the
        // second case.
        auto timer = Thread::start("consent", [&] {
            if (!answered.wait(question.until)) withdrawn.request();
        });
        const auto answer = context_.ask_for_server(question, withdrawn);
        // Taken at once, before the join below can use up more time and make a good answer look
        // late.
        const bool late = question.until.passed();
        answered.request();
        // The thread holds references to both Cancels and to the question, so it must end before
        // they do.
        if (timer) timer->join();
        // First of all the checks: once the call is cancelled, even an answer that came in doesn't
        // count.
        if (context_.cancel->requested()) return fail("Cancelled");
        if (!answer) {
            const Error& error = answer.error();
            if (error == "TerminalHungUp") return std::unexpected(error);
            // Has to stand before the check for "Cancelled": a question that our own timer took
            // back may come home with that error, yet it means that nobody answered.
            if (late || error == "McpInputTimedOut" || error == "Timeout") {
                places_.note(context_, Said::nothing);
                return refuse_unanswered();
            }
            if (error == "McpInputRequired" || error == "NobodyToAsk" || error == "UnsupportedMode")
                return refuse_nobody_to_ask();
            if (error == "Cancelled") return std::unexpected(error);
            return refuse_step("consent", "the question could not be shown or answered");
        }
        const auto content = json::Document::parse(answer->content_json);
        // Content that can't be parsed reads as empty, which is neither Yes nor No.
        const std::string_view said = content ? (*content)["copy"].text() : std::string_view();
        if (answer->action == extensions::ServerAnswer::Action::accept && said == "Yes") return std::nullopt;
        // An answer that doesn't fit isn't noted, so the next command of this turn may ask again.
        if (answer->action == extensions::ServerAnswer::Action::accept && said != "No")
            return refuse_step("consent", "the answer did not fit the question");
        // An accepted "No" comes here, and so does each action other than accept, whatever its
        // content says.
        places_.note(context_, Said::no);
        return refuse_declined();
    }

    // Writes the target into the config and the consent into the state folder. Nothing: both are
    // there. The file is read again under the lock, since the person or another zelk may have
    // changed it while the question stood open.
    Result<std::optional<DualText>> write(const RemoteTarget& target) {
        constexpr std::string_view kUnwritten = "the config could not be written";
        const auto folder = Folder::open(sandbox_folder(), Folder::Mode::any, true);
        if (!folder) return refuse_step("write", kUnwritten);
        // Held until the end of this method, so that reading, comparing and replacing are one step
        // for whoever else takes the lock.
        const auto lock = FileLock::take(*folder, "config.lock", Deadline::in_ms(60'000), *context_.cancel);
        if (!lock && lock.error() == "Cancelled") return std::unexpected(lock.error());
        if (!lock) return refuse_step("write", lock.error() == "LockBusy" ? "config lock busy" : kUnwritten);
        remove_unfinished(*folder, "config.json");
        // Replacing the file would put a plain one in the link's place and leave the file it leads
        // to as it was.
        const auto status = folder->status("config.json");
        if (status && S_ISLNK(status->st_mode))
            return refuse_because(
                state_path("sandbox/config.json") +
                " is a symbolic link; zelk does not write through links. Replace it with a regular "
                "file, or add the remote section by hand.");
        auto text = read_file(*folder, "config.json", kMostConfig - 1);
        if (!text && text.error() != "FileNotFound")
            return refuse_because(state_path("sandbox/config.json") +
                                  ": could not be read: " + error_reason(text.error().name));
        // A missing file and an empty one both start as an empty object.
        const std::string now = text && !text->empty() ? *text : "{}";
        const auto config = parse_sandbox_config(now, home_folder());
        if (!config)
            return refuse_config(state_path("sandbox/config.json") + ": " + config.error().text + ".");
        // The command was judged by the rules that were loaded. If they have changed since, it may
        // have to run elsewhere, so nothing is written.
        if (!json::same_json(rules_in(now), places_.rules().text)) return refuse_changed_config();
        // By ids alone: a team or project that was merely renamed is still the same target.
        const auto same = [](const RemoteTarget& a, const RemoteTarget& b) {
            return a.team_id == b.team_id && a.project_id == b.project_id && a.user_id == b.user_id;
        };
        const auto loaded = places_.target();
        const bool kept = config->remote && same(*config->remote, target);
        // Another target in the file may be replaced if it is the one that we loaded. With A
        // loaded and A in the file, B can be written; with none loaded and C in the file, somebody
        // else has chosen meanwhile and C stays.
        if (config->remote && !kept && !(loaded && same(*config->remote, *loaded)))
            return refuse_changed_config();
        if (!kept)
            if (auto written = write_target(*folder, now, target); !written)
                return refuse_step("write", kUnwritten);
        // The consent comes after the config. If this step fails, the target stands there without
        // consent, is_agreed() says no, and the person is asked again.
        const auto states = folder->folder("state", Folder::Mode::repair_private, true);
        if (!states || !write_consent(*states, key(), target)) return refuse_step("write", kUnwritten);
        // Last of all, so other calls see the target when both files are written and not before.
        std::lock_guard hold(places_.mutex_);
        places_.target_ = target;
        return std::nullopt;
    }

    static Result<void> write_target(const Folder& folder, const std::string& now,
                                     const RemoteTarget& target) {
        std::string remote;
        json::Writer(remote)
            .begin_object()
            .member("backend", "brantel")
            .member("team_id", target.team_id)
            .member("team_slug", target.team_slug)
            .member("project_id", target.project_id)
            .member("project_name", target.project_name)
            .member("user_id", target.user_id)
            .member("confirmed_at", target.confirmed_at)
            .end_object();
        json::Editor editor = TRY(json::Editor::open(now));
        // Sets this one member and leaves the others as the person wrote them. If that changes
        // nothing, the file isn't touched.
        const bool changed = TRY(editor.set({"remote"}, remote));
        if (!changed) return {};
        return replace_file(folder, "config.json", json::pretty(editor.root()) + "\n", {.keep_mode = true});
    }

    // These are references to what the caller of set_up() holds. The object lives for that one
    // call, so they can't outlast it.
    Places& places_;
    const config::Settings& settings_;
    const std::string& root_;
    const ToolContext& context_;
    Secret token_;
    std::string digest_;
    // Empty until find_user() has succeeded.
    PlatformUser user_;
    // Whether this call set setting_up_, and so whether the destructor has to clear it.
    bool leads_ = false;
};

Result<std::variant<Places::Ready, DualText>> Places::set_up(const config::Settings& settings,
                                                             const std::string& root,
                                                             const ToolContext& context) {
    return SetUp(*this, settings, root, context).run();
}

// A copy, because write() in another call may replace the target as soon as the lock is let go.
std::optional<RemoteTarget> Places::target() {
    std::lock_guard lock(mutex_);
    return target_;
}

// What was said earlier in this very turn. A mark of another turn is dropped on sight, so each new
// turn may ask once more. Calls without a session share the empty key.
std::optional<Places::Said> Places::said_in_turn(const ToolContext& context) {
    std::lock_guard lock(mutex_);
    const auto mark = marks_.find(context.session ? context.session->id() : std::string());
    if (mark == marks_.end()) return std::nullopt;
    if (mark->second.turn == context.turn) return mark->second.said;
    marks_.erase(mark);
    return std::nullopt;
}

void Places::note(const ToolContext& context, Said said) {
    // Without a turn number there is no telling when the answer runs out: it would match each
    // later call that has none either.
    if (context.turn == 0) return;
    std::lock_guard lock(mutex_);
    // One mark for a session; a newer one takes the place of the old.
    marks_[context.session ? context.session->id() : std::string()] = {context.turn, said};
}

}  // namespace zelk::tools::remote
