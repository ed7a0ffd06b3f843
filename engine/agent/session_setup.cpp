/*
 * Builds a session that is ready for its first turn. When an earlier session goes on,
 * open_stored_session() finds and loads it first, converting an older layout if need be, and the
 * result travels in the request. prepare_session() then fills one PreparedSession step by step:
 * settings, profile, model, credential, tools, store, inbox, hooks and subagents. Later steps read
 * what earlier ones put there, so their order matters. What makes a start impossible is returned
 * as an error, and what a person can live with is added to the notes.
 */
#include "engine/agent/session_setup.h"

#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/test_switches.h"
#include "base/text/display.h"
#include "engine/agent/earlier_changes.h"
#include "engine/agent/hook_events.h"
#include "engine/agent/in_profile.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/effort.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/config/environment.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/policy/remembered.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/renewal.h"
#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/list/diagnosis.h"
#include "engine/sessions/list/hosts.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"
#include "engine/tools/command_calls.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/monitor/monitors.h"

namespace zelk::agent {
namespace {

using config::ChoiceSource;

// `now` and `kept` can differ: a model from the environment drives this run while `kept` stays
// empty, which leaves the stored choice alone.
struct Choice {
    ModelChoice now;                  // of this run
    std::optional<ModelChoice> kept;  // with the session, where that changes
    std::string note;
    bool built_in{};  // nobody has ever chosen a model
};

// What `--model` and `--provider` leave behind for the session's later runs.
config::LaunchChoice launch_choice(const config::LoadedSettings& loaded, const config::Settings& settings,
                                   const config::RunOverrides& overrides, const ModelChoice& choice,
                                   const ProfileRef& profile) {
    config::LaunchRequest request;
    request.provider = choice.provider;
    // A flag goes before the environment. Any other origin, the settings file included, counts as
    // `other`.
    request.provider_source = overrides.provider ? ChoiceSource::flag
                              : loaded.source_of("provider") == config::Source::environment
                                  ? ChoiceSource::environment
                                  : ChoiceSource::other;
    // The first that names a model wins: the flag, then the profile, then the environment. With
    // none of them the request carries no model of its own.
    if (overrides.model) {
        request.model = *overrides.model;
        request.model_source = ChoiceSource::flag;
    } else if (profile && !profile->model.empty()) {
        request.model = profile->model;
        request.model_source = ChoiceSource::profile;
    } else if (!settings.environment_model.empty()) {
        request.model = settings.environment_model;
        request.model_source = ChoiceSource::environment;
    }
    // The provider's default is passed beside the requested model, not in its place.
    if (auto model = config::default_model(settings, choice.provider)) request.provider_model = *model;
    return config::resolve_launch_choice(request);
}

// What was asked for in this run, else what the session had, else the settings.
Result<Choice> choose(const config::LoadedSettings& loaded, const config::Settings& settings,
                      const config::RunOverrides& overrides, const std::optional<ModelChoice>& before,
                      const ProfileRef& profile, Surface surface) {
    Choice choice;
    ModelChoice& now = choice.now;
    // ZELK_PROVIDER goes before what a session had, for this run. Who drives the protocol chooses by that.
    const bool elsewhere = before && !overrides.provider && settings.provider &&
                           (surface == Surface::interactive || surface == Surface::ask) &&
                           loaded.source_of("provider") == config::Source::environment &&
                           !settings.provider->is_same_provider(before->provider);
    // Effort and speed carry over from the session. The model is chosen anew, because the
    // session's model belonged to the other provider.
    if (elsewhere) {
        now = *before;
        now.provider = TRY(config::bind_provider(*settings.provider, settings.connections));
        now.model = TRY(config::choose_model(settings, overrides.model.value_or("")));
    } else if (before && !overrides.provider) {
        // The session's own choice goes on, but its provider is bound again to the connections in
        // today's settings, and the start fails if that can't be done.
        now = *before;
        now.provider = TRY(config::bind_provider(now.provider, settings.connections));
        if (overrides.model) now.model = *overrides.model;
    } else {
        // New sessions come here, and so do earlier ones started with `--provider`. For those,
        // model, effort and speed come from the flags and settings, not from what the session had.
        now.provider =
            TRY(config::bind_provider(settings.provider.value_or(ProviderRef{}), settings.connections));
        auto model = config::choose_model(settings, overrides.model.value_or(""));
        // Finding no model is an error only if the profile names none either, so the result is
        // unwrapped after this step.
        if (!model && profile && !profile->model.empty()) model = profile->model;
        now.model = TRY(std::move(model));
        // True only without a model flag, a model in the environment and a configured default for
        // this provider. It lets prepare_session() try the plan's model.
        choice.built_in = !overrides.model && settings.environment_model.empty() &&
                          config::default_model(settings, now.provider, "") == "";
        now.effort = settings.effort;
        now.fast_mode = settings.fast_mode;
        now.ultrafast_mode = settings.ultrafast_mode;
    }
    if (overrides.effort) now.effort = *overrides.effort;
    if (overrides.fast_mode) now.fast_mode = *overrides.fast_mode;
    if (overrides.ultrafast_mode) now.ultrafast_mode = *overrides.ultrafast_mode;

    // Copied before the profile's model and effort are laid over `now` further down, so those
    // overlays don't reach the stored choice.
    choice.kept = now;
    if (overrides.model || overrides.provider) {
        config::LaunchChoice launch = launch_choice(loaded, settings, overrides, now, profile);
        choice.note = config::not_kept_text(launch);
        // If the launch choice has nothing to keep, `kept` goes back to what the session had. The
        // comparison below then empties it, and nothing is written.
        if (launch.kept)
            choice.kept->model = launch.kept->model;
        else
            choice.kept = before;
    } else if (elsewhere || (!before && !settings.environment_model.empty())) {
        choice.kept.reset();  // ZELK_MODEL is for one run, too
    }
    // An unchanged choice needs no write.
    if (choice.kept == before) choice.kept.reset();
    // A profile chooses for as long as it's worked in.
    if (profile && !profile->model.empty() && !overrides.model) {
        now.model = profile->model;
        // The profile has chosen, so follow_plan() must not put the plan's model in its place.
        choice.built_in = false;
    }
    if (profile && profile->effort && !overrides.effort) now.effort = *profile->effort;
    return choice;
}

// Who has the gateway's plan begins with a model that it pays for, at the speed that it pays for. Only the
// first session of an account waits to know.
void follow_plan(PreparedSession& prepared, const SessionRequest& request, const config::Settings& settings,
                 const providers::ResolvedCredential& credential, const Cancel& cancel) {
    // A person at the screen is held up for 1 second at most, other surfaces for 2. If the plan
    // isn't known to be active by then, the route stays as it was.
    const int64_t wait_ms = request.surface == Surface::interactive ? 1000 : 2000;
    if (providers::find_out_plan(credential, settings, Deadline::in_ms(wait_ms), cancel) !=
        providers::PlanState::active)
        return;
    ModelChoice& model = prepared.session.route.model;
    model.model = config::kPlanModel;
    // The speeds come from the flags or are turned off. What the settings say about them is not
    // used with the plan's model.
    model.fast_mode = request.overrides.fast_mode.value_or(false);
    model.ultrafast_mode = request.overrides.ultrafast_mode.value_or(false);
    if (request.surface == Surface::interactive)
        prepared.notes.push_back("Quillet is active, so zelk uses " + model.model +
                                 ". Change it with /model.");
}

// Nobody is there who could hear that another effort was taken than the one that the run was started with.
Result<void> check_effort(providers::Provider& provider, const providers::ResolvedCredential& credential,
                          const ModelChoice& choice, const Cancel& cancel) {
    constexpr int64_t kCatalogueMs = 2000;
    const auto models = provider.load_models(credential, cancel, Deadline::in_ms(kCatalogueMs));
    // Looked at before the missing list, as a cancelled load would otherwise pass as a list that
    // could not be had, and the start would go on.
    if (cancel.requested()) return fail("Cancelled");
    // Without a list there is nothing to hold against the effort, so the run goes ahead.
    if (!models) return {};
    const auto model = std::ranges::find(*models, choice.model, &providers::ModelInfo::id);
    // A model that the list doesn't know passes too. Only a listed model that lacks the effort can
    // stop the run.
    if (model == models->end() || contains(model->efforts, choice.effort)) return {};
    // The lists of other servers don't tell.
    if (model->efforts.empty() && choice.provider.kind == ProviderKind::connection) return {};
    // A gateway model listed without efforts ends here as well, since an empty list is excused for
    // connections alone.
    return fail("UnavailableReasoningEffort",
                missing_effort_text(model->efforts, choice.effort, choice.model));
}

// What this session's person decided in it before.
Result<std::shared_ptr<policy::RememberedDecisions>> remembered_decisions(
    const sessions::OpenSession& store) {
    auto saved = store.get(sessions::SessionSettingKey::permissions);
    // A session without stored decisions is normal and gives null. Other read errors, and text
    // that can't be parsed, are returned as errors.
    if (!saved && saved.error() == "NotFound") return nullptr;
    std::string json = TRY(std::move(saved));
    auto decisions = TRY(policy::RememberedDecisions::parse(json));
    return std::make_shared<policy::RememberedDecisions>(std::move(decisions));
}

tools::ToolSet with_clients_tools(tools::ToolSet built_in, std::vector<tools::Tool> more) {
    // With nothing to add, the given set is passed on without a copy.
    if (more.empty()) return built_in;
    // A client's tool takes the place of a built-in one with the same name, so no name from the
    // built-in set appears twice. Built-in tools come first, then the client's. The names are
    // compared before `more` is moved from.
    std::vector<tools::Tool> all;
    for (const tools::Tool& tool : *built_in)
        if (std::ranges::none_of(more,
                                 [&](auto& other) { return other.definition.name == tool.definition.name; }))
            all.push_back(tool);
    std::ranges::move(more, std::back_inserter(all));
    return std::make_shared<const std::vector<tools::Tool>>(std::move(all));
}

std::string moved_text(const std::string& from, const std::string& to) {
    // Chooses the wording by whether the old path can still be reached.
    if (::access(from.c_str(), F_OK) != 0) return folder_gone_text(from, to);
    return "this session worked in " + printable(from) + " · it now works in " + printable(to);
}

// A run without a person gives up some time. Tests don't wait that long.
uint64_t unattended_retry_budget() {
    // Five minutes, and also the upper bound for the test switch. The switch counts from 100 to
    // 300000: 2000 is taken, while 50, 400000 or text that is no number gives 300000.
    constexpr uint64_t kBudget = 300000;
    auto budget = config::parse_count(test_switch(TestSwitch::retry_budget_ms));
    return budget && *budget >= 100 && *budget <= kBudget ? *budget : kBudget;
}

// Whether calls to a tool may do more than look; also to one that a server turns out to have.
std::function<bool(std::string_view)> changes_things(tools::ToolSet tools) {
    // The function holds the tool set itself, so it can be called after the setup has returned. A
    // name that isn't in the set counts as changing things, the cautious answer for a tool that is
    // not known yet.
    return [tools = std::move(tools)](std::string_view name) {
        const tools::ToolRef tool = tools::find_tool(tools, name);
        return !tool || tool->group != tools::Tool::Group::read_only;
    };
}

// Moves the store and the loaded parts out of the request. The history moves on into the dialogue,
// so from here on it is to be read there and not from `prepared.loaded`. The other parts are
// copied, as later steps still need `prepared.loaded` for the model choice and the subagents.
void take_stored(PreparedSession& prepared, SessionRequest& request, const std::string& workspace) {
    AgentSession& session = prepared.session;
    session.store = std::move(request.stored->store);
    prepared.loaded = std::move(request.stored->loaded);
    session.dialogue.history = std::move(prepared.loaded.history);
    session.dialogue.crashes = prepared.loaded.crashes;
    session.dialogue.recovery = prepared.loaded.recovery;
    if (!prepared.loaded.damage.empty()) prepared.notes.push_back(prepared.loaded.damage);
    // A person is told of a changed folder. The other surfaces are told when the session last ran
    // in a profile that this request doesn't name.
    if (request.surface == Surface::interactive) {
        if (prepared.loaded.workspace != workspace)
            prepared.notes.push_back(moved_text(prepared.loaded.workspace, workspace));
    } else if (const std::string had =
                   sessions::take_sessions_beside(state_path("hosts"), session.store->id()).profile;
               !had.empty() && had != request.profile) {
        prepared.notes.push_back("this session ran in profile '" + had +
                                 "' · only a terminal goes on in it: here it has every tool");
    }
}

// What the first request goes out with; none: that turns out later, as a person puts it right or an issuer
// answers again.
Result<std::optional<providers::ResolvedCredential>> find_credential(PreparedSession& prepared,
                                                                     const SessionRequest& request,
                                                                     const config::Settings& settings,
                                                                     const Cancel& cancel) {
    // Has three results: a credential, an error that ends the start, or an empty value, with which
    // the start goes on and leaves out the steps that need a credential.
    const ProviderRef& provider = prepared.session.route.model.provider;
    auto credential = providers::resolve_provider_credential(
        provider, settings, settings.credential_source, providers::RefreshPolicy::if_needed, nullptr, cancel);
    // A lookup that worked but found nothing is turned into an error, so that the branches below
    // treat it like any other trouble.
    if (credential && !*credential)
        credential =
            fail("MissingCredentials",
                 providers::missing_credential_text(
                     provider, settings, settings.credential_source, request.surface == Surface::interactive,
                     prepared.session.store ? prepared.session.store->id() : ""));
    if (credential) {
        prepared.credential = (*credential)->source;
        return credential;
    }
    // The issuer is down for the moment. For `ask` and `acp` the source of the login is noted and
    // the start goes on. In an interactive session the same error becomes a trouble to show, and a
    // cancel is returned as an error on each surface.
    if (auto awaited = providers::awaited_login(provider, settings, settings.credential_source);
        awaited && (request.surface == Surface::ask || request.surface == Surface::acp) &&
        credential.error() == "CredentialTemporarilyUnavailable")
        prepared.credential = awaited->source;  // the turn waits for the issuer as it would for the provider
    else if (credential.error() != "Cancelled" && request.surface == Surface::interactive)
        // The person can look around, and put it right meanwhile.
        prepared.credential_trouble =
            credential.error().name.starts_with("StoredKey") && settings.credential_source
                ? providers::selected_key_text(true)
                : error_notice(credential.error());
    else
        return std::unexpected(std::move(credential).error());
    return std::nullopt;
}

void make_tools(AgentSession& session, SessionRequest& request, const config::Settings& settings,
                const ProfileRef& profile) {
    // The order follows the handovers: the workshop's parts share the access object, the bridge
    // takes the calls and the servers, and the built-in tools are made from the finished workshop.
    session.access = std::make_shared<policy::Access>(request.settings, settings.permission_mode);
    session.workshop = tools::make_workshop(request.settings, request.beside);
    session.workshop.slash_commands =
        request.surface == Surface::interactive || request.surface == Surface::acp;
    // The store of a new session isn't open yet at this point, so the wish to save stands in for
    // it. A session kept by its host gets no terminals.
    session.workshop.terminals = !request.keeper && (session.store || request.save);
    if (request.surface == Surface::interactive && settings.monitor)
        session.workshop.monitors = std::make_shared<tools::monitor::Monitors>(session.access);
    // Has to come before the bridge is made, which is handed the servers as they are then.
    if (profile) narrow_servers(session.workshop, *profile);
    session.workshop.calls = std::make_shared<tools::CommandCalls>(session.access);
    session.workshop.bridge = std::make_shared<tools::CommandBridge>(
        session.workshop.calls, session.workshop.servers, session.workshop.slash_commands);
    session.setup.tools =
        with_clients_tools(tools::built_in_tools(session.workshop), std::move(request.tools));
    // The bridge gets the set before the profile narrows it on the next line. Swapping the two
    // would give it the narrowed set.
    session.workshop.bridge->set_own_tools(session.setup.tools);
    if (profile) session.setup.tools = tools_in_profile(session.setup.tools, *profile, settings);
    session.setup.profile = profile;
}

// Where it is kept. Who talks with a person goes on without such a place, and says so.
Result<void> open_store(PreparedSession& prepared, SessionRequest& request, const std::string& workspace) {
    AgentSession& session = prepared.session;
    // Needs the finished tools, because `must_know` asks them which calls change things. A session
    // taken from the request already has its store and passes both branches untouched.
    if (request.keeper && !session.store)
        session.store = sessions::open_hosted_session(
            std::move(request.keeper),
            {.workspace = workspace, .must_know = changes_things(session.setup.tools)});
    if (request.save && !session.store) {
        const bool interactive = request.surface == Surface::interactive;
        // Who can be told now needn't find out with the first turn.
        auto store =
            interactive && state_folder().empty()
                ? fail("HomeNotSet")
                : sessions::OpenSession::create_or_open({.workspace = workspace, .host = request.surface});
        // Only an interactive session goes on without a store. The others return the error, so
        // nobody takes an unsaved run for a saved one.
        if (!store && !interactive) return std::unexpected(std::move(store).error());
        if (store)
            session.store = std::move(*store);
        else
            prepared.notes.push_back("Sessions are not saved: " +
                                     (store.error() == "HomeNotSet"
                                          ? "HOME is not set, so zelk has no folder to keep them in."
                                          : "zelk could not open " + std::string(state_folder_label()) +
                                                "/sessions (" + std::string(store.error().name) + ").") +
                                     " This chat cannot be resumed.");
    }
    return {};
}

}  // namespace

std::string folder_gone_text(std::string_view before, std::string_view now) {
    return printable(before) + " no longer exists · this session now works in " + printable(now);
}

Result<std::shared_ptr<sessions::OpenSession>> open_saved(sessions::SessionSelector selector,
                                                          const Tell& tell) {
    constexpr int64_t kLockWait = 2000;
    // Settles which session is meant once. With the selector then set to that id, the opening, the
    // conversion and the second opening all speak of the same session.
    selector.id = TRY(sessions::OpenSession::find(selector));
    selector.kind = sessions::SessionSelector::Kind::by_id;
    // The present layout is tried first. Conversion follows only when the session isn't found or
    // its id isn't accepted. Any other error, such as one about a session that exists, goes
    // straight to the caller.
    auto opened = sessions::OpenSession::create_or_open(selector);
    // InvalidArgument: an id that only earlier versions gave.
    if (opened || (opened.error() != "SessionNotFound" && opened.error() != "InvalidArgument")) return opened;
    auto converted =
        sessions::convert_previous_layout_session(*sessions::SessionStore::of_home(), selector.id,
                                                  policy::are_stored_rules, Deadline::in_ms(kLockWait), tell);
    // Files that could not be taken along are told of one by one, if there is somebody to tell.
    // The converted session is then opened like any other.
    if (converted) {
        for (const sessions::LeftOutFile& file : converted->left_out)
            if (tell) tell(sessions::left_out_notice(selector.id, file));
        return sessions::OpenSession::create_or_open(selector);
    }
    // A reference, so that the text can be replaced in place before the error is moved out.
    Error& error = converted.error();
    if (error == "InvalidSessionFormat")
        error.text = sessions::unopenable_text(selector.id, {"Corrupt", std::move(error.text)});
    // If the older layout doesn't have the session either, the first error is returned. An id
    // refused with InvalidArgument therefore still reads as InvalidArgument and not as
    // SessionNotFound.
    return error == "SessionNotFound" ? std::move(opened) : std::unexpected(std::move(error));
}

Result<StoredSession> open_stored_session(const sessions::SessionSelector& selector, const Tell& tell) {
    StoredSession stored;
    // If loading fails, `stored` goes out of scope and lets go of its hold on the store.
    stored.store = TRY(open_saved(selector, tell));
    stored.loaded = TRY(stored.store->load());
    return stored;
}

Result<PreparedSession> prepare_session(SessionRequest request, const Cancel& cancel) {
    // A reference into the settings object. It stays valid when `request.settings` is moved into
    // the session below, because the object itself lives on there.
    const std::string& workspace = request.settings->workspace();
    const auto loaded = request.settings->now();
    // A person may have chosen otherwise since the program was started with its flags.
    config::Settings settings = loaded->settings;
    // The flags change this run's copy. The shared settings stay as they are.
    TRY(config::apply_overrides(request.overrides, settings));

    const ProfileRef profile = TRY(load_profile(workspace, request.profile));
    // Must be settled before make_tools(), which builds the access rules from this mode. With
    // `profile_sets_mode` the flag's mode is withheld from mode_in_profile().
    if (profile)
        settings.permission_mode =
            mode_in_profile(*profile, settings.permission_mode,
                            request.profile_sets_mode ? std::nullopt : request.overrides.permission_mode);

    PreparedSession prepared;
    AgentSession& session = prepared.session;
    // Comes before the model is chosen, since that choice starts from what the stored session had.
    if (request.stored) take_stored(prepared, request, workspace);
    Choice choice = TRY(
        choose(*loaded, settings, request.overrides, prepared.loaded.model_choice, profile, request.surface));
    session.route.model = choice.now;
    if (!choice.note.empty()) prepared.notes.push_back(std::move(choice.note));
    session.route.provider = providers::select_provider(session.route.model.provider, request.settings);
    // Comes before the check for a missing provider, so when both are missing, the trouble with
    // the credential is the one returned.
    const auto credential = TRY(find_credential(prepared, request, settings, cancel));
    if (!session.route.provider) return fail("ProviderNotConfigured");
    // The plan is asked about only if nobody has chosen a model, a credential is at hand, and the
    // provider is the gateway without an endpoint set by hand.
    if (choice.built_in && credential && !settings.gateway_endpoint &&
        session.route.model.provider.kind == ProviderKind::gateway)
        follow_plan(prepared, request, settings, *credential, cancel);
    // What the model can do is asked beside the start; people choose from the list, and some choices need it.
    const bool wants_list = request.surface != Surface::ask || session.route.model.effort != "auto" ||
                            session.route.model.fast_mode;
    // With a deadline of 0 ms and the result dropped, a list that fails to load doesn't stop the
    // start.
    if (wants_list && credential)
        (void)session.route.provider->load_models(*credential, cancel, Deadline::in_ms(0));
    // Only an effort given by flag, other than "auto", is checked. This follows follow_plan(), so
    // the test is made against the model that the run will really use.
    if (request.surface == Surface::ask && request.overrides.effort.value_or("auto") != "auto" && credential)
        TRY(check_effort(*session.route.provider, *credential, session.route.model, cancel));

    // Goes before open_store(), which reads the tools made here.
    make_tools(session, request, settings, profile);
    TRY(open_store(prepared, request, workspace));
    // Without a store the id stays empty.
    if (session.store) session.setup.session_id = session.store->id();
    session.setup.workspace_root = workspace;
    session.setup.surface = request.surface;
    session.setup.base_prompt = std::move(request.base_prompt);
    session.setup.system_texts = std::move(request.system_texts);
    session.setup.command_limit_ms = request.command_limit_ms;
    session.setup.persons_words = std::move(request.persons_words);
    // Made once the store is settled, because the inbox is given it. In an unsaved session that is
    // null.
    session.inbox = std::make_shared<sessions::Inbox>(session.store);
    if (session.workshop.monitors &&
        session.workshop.monitors->connect(session.inbox, session.setup.session_id))
        prepared.notes.emplace_back(
            "previous monitors were stopped when this session closed; the agent can start them again");
    session.warmer = std::make_shared<CacheWarmer>();
    // Decisions that can't be read stop the start, so a session doesn't go on without what its
    // person had decided.
    if (session.store) session.access->set_remembered(TRY(remembered_decisions(*session.store)));
    // The other surfaces leave the budget empty, and their retries have no end.
    if (request.surface == Surface::ask) session.setup.retry_budget_ms = unattended_retry_budget();
    // While the person types; else there is time once the first request is on its way.
    if (request.surface != Surface::ask) tools::get_ready(session.setup.tools);
    // `request.settings` is empty from here on, so later steps must go through `session.settings`.
    session.settings = std::move(request.settings);
    session.hooks = hooks_of(session, session.workshop.hooks);
    if (session.hooks) session.access->set_hooks(session.hooks->files());
    Texts earlier;
    // `request.stored` still tells that an earlier session goes on, although its contents were
    // moved out at the beginning. Its store is set in that case, so it can be used without a test.
    if (request.stored && !session.store->kept_by_host()) earlier.push_back(session.setup.session_id);
    // Who works for another agent may not run unseen what that one wrote.
    if (std::string helped = config::helped_session(); !helped.empty()) earlier.push_back(std::move(helped));
    // The callback keeps its own copies of the ids and the folder, as it may be called long after
    // this function has returned.
    if (!earlier.empty())
        session.access->set_earlier([earlier, workspace] { return earlier_changes(earlier, workspace); });
    if (session.hooks && request.surface == Surface::interactive) {  // others are told with the first prompt
        session.hooks->refresh();
        for (extensions::HookNews& news : session.hooks->news())
            prepared.notes.push_back(std::move(news.text));
    }
    // Looks at the tools after the profile has narrowed them, so a profile without "subagent" gets
    // no team.
    if (tools::find_tool(session.setup.tools, "subagent")) {
        session.team = std::make_shared<Team>(session);
        std::ranges::move(session.team->restore(prepared.loaded), std::back_inserter(prepared.notes));
    }
    // Written as the last step: a start that failed earlier leaves the stored choice as it was. An
    // empty `kept` means that there is nothing new to write.
    if (session.store && choice.kept) {
        auto kept = TRY(sessions::model_choice_json(*choice.kept));
        TRY(session.store->set(sessions::SessionSettingKey::prefs, kept));
    }
    return prepared;
}

// One prompt has its own sentence. Any other number is written with the plural: 3 gives "3 prompts
// you sent before zelk stopped were not delivered".
std::string undelivered_text(size_t prompts) {
    return prompts == 1
               ? "1 prompt you sent before zelk stopped was not delivered"
               : std::to_string(prompts) + " prompts you sent before zelk stopped were not delivered";
}

}  // namespace zelk::agent
