/*
 * Gets a turn ready for its first model request, and rebuilds that request when the model is
 * switched midway. start_turn decides whether the prompt goes on with a broken-off turn, picks
 * provider and credential through choose_model, fills the log and the draft, and then begins the
 * turn in the store. An error or an Ending on the way stops the turn. take_tools keeps the
 * request's tool list in line with the set in force. change_route repeats the choice of model and
 * the filling of the request on the same RunningTurn.
 */
#include "engine/agent/turn/start.h"

#include <set>

#include "base/json/writer.h"
#include "base/text/script.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/earlier_calls.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/turn/called_skills.h"
#include "engine/agent/turn/effort.h"
#include "engine/agent/turn/request_options.h"
#include "engine/agent/turn/small_talk.h"
#include "engine/config/agent_bridge.h"
#include "engine/conversation/image.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/renewal.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/store/store.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/mcp/loaded_tools.h"
#include "engine/tools/web/web_search.h"

namespace zelk::agent {
namespace {

// Ids must be nonzero and unique within the prompt. With `stored`, each image must also load; a
// file that is gone is reported as MissingImageSnapshot, and other load errors pass through
// unchanged.
Result<void> check_images(const UserContent& prompt, bool stored) {
    std::set<uint64_t> ids;
    for (const ImageAttachment& image : prompt.images) {
        if (image.id == 0) return fail("InvalidImageId");
        if (!ids.insert(image.id).second) return fail("DuplicateImageId");
        if (!stored) continue;
        if (auto loaded = conversation::load_image(image); !loaded) {
            if (loaded.error() == "FileNotFound") return fail("MissingImageSnapshot");
            return std::unexpected(loaded.error());
        }
    }
    return {};
}

// The last turn, when it broke off and this one goes on with it.
std::shared_ptr<const HistoryEntry> broken_off(const RunningTurn& turn) {
    // An empty history, or a last entry that is no Turn, gives null here. The shared pointer
    // returned below keeps the entry alive after start_turn has taken it out of the history.
    const History& history = turn.session.dialogue.history;
    const auto* last = history.empty() ? nullptr : std::get_if<conversation::Turn>(history.back().get());
    return last && last->interruption && last->user.text == turn.order.prompt.text ? history.back() : nullptr;
}

// The writing of the newest prompt whose writing is clear.
void note_language(sessions::OpenSession& store, std::string_view prompt) {
    const ScriptShare script = main_script(prompt);
    // An unclear script leaves the language noted earlier as it was.
    if (!script.clear || store.kept_by_host()) return;
    // The setting is kept in quoted form, so the tag is quoted before the comparison; an equal
    // value saves the write. A failed write is only traced and doesn't hold up the turn.
    const std::string tag = json::quoted(language_tag(script.script));
    if (store.get(sessions::SessionSettingKey::language).value_or("") == tag) return;
    if (auto set = store.set(sessions::SessionSettingKey::language, tag); !set)
        trace("agent", "the language isn't noted: {}", set.error().name);
}

// A greeting counts only as the first prompt of a plain session. With a history, a profile, a base
// prompt, an image or a resumed turn there may be something to work on.
bool needs_no_work(const RunningTurn& turn) {
    const AgentSession& session = turn.session;
    return session.setup.surface != Surface::subagent && session.setup.base_prompt.empty() &&
           !session.setup.profile && turn.order.prompt.images.empty() && !turn.order.resumed &&
           session.dialogue.history.empty() && is_small_talk(turn.order.prompt.text) &&
           switched_on("ZELK_TRIVIAL_FAST_PATH");
}

// All but the turn's own messages, which prepare_request_items adds.
void fill_request(RunningTurn& turn) {
    AgentSession& session = turn.session;
    providers::ModelRequest& request = turn.draft.request;
    // start_turn has taken the resumed turn out of the history, so it is lent back for the length
    // of begin_request and removed again.
    if (turn.order.resumed) session.dialogue.history.push_back(turn.order.resumed);
    begin_request(turn, turn.order.resumed != nullptr);
    if (turn.order.resumed) session.dialogue.history.pop_back();
    // With no set in force, take_tools sees even the same set as before as new, and fills the
    // emptied list again. For small talk both stay empty.
    turn.tools.reset();
    request.tools.clear();
    // The short prompt replaces all system texts, and the early return keeps the effort
    // instruction and the tools out of the request.
    if (turn.order.small_talk) {
        request.system = {{.text = std::string(kSmallTalkPrompt)}};
        return;
    }
    if (std::string_view pace = effort_instruction(turn.model.effort.value_or("")); !pace.empty())
        request.system.push_back({.text = std::string(pace)});
    // take_tools goes first, because express_with is handed the set it puts in force.
    take_tools(turn);
    express_with(turn.tools, request.messages);
}

}  // namespace

void take_tools(RunningTurn& turn) {
    if (turn.order.small_talk) return;
    const AgentSession& session = turn.session;
    auto now =
        tools::tools_of_step(session.setup.tools, session.workshop, *session.access->now(), turn.tools);
    // Only the gateway searches the web.
    if (session.route.model.provider.kind != ProviderKind::gateway)
        now = tools::without_web_search(now, turn.tools);
    // An unchanged set leaves the request's definitions untouched. Otherwise they are rebuilt from
    // the new set, so that what the model is offered and what turn.tools holds don't drift apart.
    if (now == turn.tools) return;
    turn.tools = std::move(now);
    turn.draft.request.tools.clear();
    for (const tools::Tool& tool : *turn.tools) turn.draft.request.tools.push_back(tool.definition);
}

bool is_at_bridge(const AgentSession& session) {
    const auto now = session.settings->now();
    // A connection that is no longer in the settings gives null here and counts as no bridge.
    const auto* connection =
        config::find_connection(now->settings.connections, session.route.model.provider.connection);
    return session.route.model.provider.kind == ProviderKind::connection && connection &&
           config::is_agent_bridge(connection->base_url);
}

Result<void> choose_model(RunningTurn& turn) {
    const AgentSession& session = turn.session;
    // The window that serves agent programs may have another port by now.
    turn.model.provider = session.route.provider && !is_at_bridge(session)
                              ? session.route.provider
                              : providers::select_provider(session.route.model.provider, session.settings);
    if (!turn.model.provider) return fail("ProviderNotConfigured");
    const auto now = session.settings->now();
    // Three results are told apart below: a credential, none without an error, and an error. Of
    // the errors, only CredentialTemporarilyUnavailable lets the choice go on, since a login may
    // be awaited instead.
    auto found = providers::resolve_provider_credential(
        session.route.model.provider, now->settings, session.route.credential,
        providers::RefreshPolicy::if_needed, nullptr, turn.cancel);
    const bool for_now = !found && found.error() == "CredentialTemporarilyUnavailable";
    if (!found && !for_now) {
        Error error = std::move(found).error();
        // Only an interactive session gets a text made for the person. The error keeps its name
        // either way, so callers can still tell it apart.
        if (session.setup.surface == Surface::interactive)
            if (std::string text = providers::failed_credential_text(
                    session.route.model.provider, now->settings, session.route.credential, error.name);
                !text.empty())
                error.text = std::move(text);
        return std::unexpected(std::move(error));
    }
    auto credential = found ? std::move(*found) : std::nullopt;
    // The turn can wait: for the issuer, or for the person to sign in.
    if (!credential && (for_now || turn.host.person_can_help()))
        credential =
            providers::awaited_login(session.route.model.provider, now->settings, session.route.credential);
    // With no login to wait for, the temporary failure goes back as it came and isn't reported as
    // a missing credential.
    if (!credential && for_now) return std::unexpected(std::move(found).error());
    if (!credential)
        return fail("MissingCredentials",
                    providers::missing_credential_text(
                        session.route.model.provider, now->settings, session.route.credential,
                        session.setup.surface == Surface::interactive, session.setup.session_id));
    // An awaited login is no credential yet, so it isn't put to the route's login. If a real one
    // is refused there, the turn's model doesn't get it.
    if (!providers::is_awaited(*credential) && !turn.session.route.login.take(*credential))
        return std::unexpected(providers::credential_error("CredentialAuthorityChanged"));
    turn.model.credential = std::move(*credential);
    turn.model.info = turn.model.provider->model_info(session.route.model.model);
    if (session.route.model.effort != "auto") turn.model.effort = session.route.model.effort;
    return {};
}

Result<std::optional<Ending>> start_turn(RunningTurn& turn, const PromptBegun& begun) {
    AgentSession& session = turn.session;
    const SkillLook skills(session);
    // broken_off compares the prompt as it was typed, so this must come before the hooks' text
    // replaces it below. Without begun.resumes, the same words typed again start a new turn.
    if (begun.resumes) turn.order.resumed = broken_off(turn);
    const bool resumes = turn.order.resumed != nullptr;
    // Up to two crashes the turn is resumed. From the third on it ends here, before the store is
    // touched and with its entry still in the history.
    if (resumes && session.dialogue.crashes >= 3) {
        Ending ending{
            .outcome = TurnEnd::Outcome::failed,
            .finish_reason = "crash_loop",
            .notice = "This turn crashed zelk three times, so zelk stopped it. Send a message to go on."};
        ending.error = Error{"CrashLoop", {}};
        return ending;
    }
    TRY(check_images(turn.order.prompt, resumes));
    TRY(choose_model(turn));
    turn.order.prompt.text = begun.prompt.text;  // as hooks want it; it would have come back as it was typed
    if (const auto& servers = session.workshop.servers; servers && !turn.order.small_talk) {
        // A braced list is evaluated from left to right: the loaded tools are looked at after the
        // servers were refreshed, and the catalog is asked last. Each may give an empty text,
        // which isn't reported.
        std::string notices[] = {
            servers->refresh(), session.workshop.loaded->look_again(session.workshop, *session.access->now()),
            servers->catalog() ? servers->catalog()->take_left_out() : std::string()};
        for (std::string& notice : notices)
            if (!notice.empty())
                turn.host.report(SessionText{SessionText::Kind::attention, std::move(notice), {}, {}});
    }
    // Must come before the resumed entry leaves the history, because a history of one entry would
    // then look empty. The text judged is the one the hooks left.
    turn.order.small_talk = needs_no_work(turn);
    std::string called;
    if (!turn.order.small_talk) called = TRY(skills.settle(turn, begun.skills));

    if (resumes) {
        // The replayed history ends with what it had done; its record goes on here.
        turn.log.record = std::get<conversation::Turn>(*turn.order.resumed);
        session.dialogue.history.pop_back();
        if (std::string said = std::exchange(turn.log.record.assistant, {}).text; !said.empty()) {
            // The start of an answer stays, and what follows is an answer of its own.
            turn.log.messages.emplace_back(AssistantMessage{.text = std::move(said)});
            turn.log.messages.emplace_back(resuming_message());
            turn.order.resumed = std::make_shared<const HistoryEntry>(turn.log.record);
            TRY(add_to_record(turn.log.record.execution, turn.log.messages));
        }
        // Cleared only in the running record; the entry in `resumed` is const and keeps its mark.
        turn.log.record.interruption.reset();
    } else {
        UserMessage prompt;
        prompt.content = turn.order.prompt;
        turn.log.messages.emplace_back(std::move(prompt));
        turn.log.record.user = turn.order.prompt;
    }
    // The record already covers these messages: a new prompt as its user part, a resumed answer
    // through add_to_record. So the count is 1 for a new turn, and 2 or 0 for a resumed one. The
    // skills' text is added after the count and still has to be recorded.
    turn.log.recorded = turn.log.messages.size();
    if (!called.empty())
        turn.log.messages.emplace_back(SystemMessage{.text = std::move(called), .in_place = true});
    fill_request(turn);
    if (auto* store = session.saved_in()) {
        auto number = store->begin_turn(turn.order.prompt, resumes, turn.cancel);
        if (number) {
            turn.order.number = *number;
            note_language(*store, turn.order.prompt.text);
            // The answer may have moved to another part of the record, so the store gets the new
            // form at once. A failure is kept in save_error and the turn runs on.
            if (resumes && !turn.log.messages.empty())
                if (auto recorded = store->record(turn.log.record); !recorded)
                    turn.log.save_error = std::move(recorded).error();
        } else if (session.setup.surface == Surface::ask) {  // a run of one turn settles that itself
            if (resumes) session.dialogue.history.push_back(turn.order.resumed);
            return std::unexpected(std::move(number).error());
        } else {
            trace("agent", "the session goes on unsaved: {}", number.error().name);
            // The turn goes on without a number from the store. A mere lack of room doesn't mark
            // the session's store as failed.
            session.store_failed = !sessions::lacks_room(number.error());
            turn.log.save_error = std::move(number).error();
        }
    }
    // Set even when the store refused the prompt. Errors returned above leave it false, while one
    // from settle_request_options finds it true.
    turn.order.begun = true;
    TRY(settle_request_options(turn));
    return std::nullopt;
}

Result<void> renew_request(RunningTurn& turn) {
    fill_request(turn);
    // The request's messages were begun anew, so none of the turn's own count as added. Whether
    // the model sees has to be looked up again too, as it may be another model.
    turn.draft.in_request = 0;
    turn.draft.vision_asked = false;
    return settle_request_options(turn);
}

void take_route(AgentSession& session, const ModelRoute& route) {
    Route& now = session.route;
    // Compared before now.model is overwritten; afterwards the two would be equal.
    const bool other_provider = !(now.model.provider == route.model.provider);
    now.model = route.model;
    if (other_provider) now.provider = providers::select_provider(now.model.provider, session.settings);
    // A switch of model alone, with no credential given, keeps credential and login. Another
    // provider takes the route's credential even if that is empty, so the old provider's isn't
    // carried over.
    if (other_provider || route.credential) {
        now.credential = route.credential;
        now.login.forget();
    }
}

Result<void> change_route(RunningTurn& turn, const ModelRoute& route) {
    AgentSession& session = turn.session;
    take_route(session, route);
    session.route.login.forget();  // whoever signed in meanwhile: the person says go on
    // choose_model leaves the effort alone for "auto", so a change from "high" to "auto" would
    // otherwise keep "high".
    turn.model.effort.reset();
    TRY(choose_model(turn));
    turn.host.report(session.route.model);
    const ToldContext told = turn.draft.told;  // what this turn was told is in its messages
    // Comes after choose_model, because the request is filled with the effort chosen there.
    TRY(renew_request(turn));
    turn.draft.told = told;
    return {};
}

}  // namespace zelk::agent
