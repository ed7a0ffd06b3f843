#include "engine/agent/turn/start.h"

#include <algorithm>
#include <set>

#include "base/trace/trace.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/turn/effort.h"
#include "engine/agent/turn/request_options.h"
#include "engine/agent/turn/small_talk.h"
#include "engine/conversation/image.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::agent {
namespace {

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
    const History& history = turn.session.history;
    const auto* last = history.empty() ? nullptr : std::get_if<conversation::Turn>(history.back().get());
    return last && last->interruption && last->user.text == turn.prompt.text ? history.back() : nullptr;
}

bool only_messages(const HistoryEntry& entry) {
    const auto* turn = std::get_if<conversation::Turn>(&entry);
    return turn && turn->execution.tool_steps.empty() && turn->execution.files.empty() &&
           turn->user.images.empty();
}

bool needs_no_work(const RunningTurn& turn) {
    const AgentSession& session = turn.session;
    return session.surface != Surface::subagent && session.base_prompt.empty() &&
           turn.prompt.images.empty() && !turn.resumed && is_small_talk(turn.prompt.text) &&
           switched_on("ZELK_TRIVIAL_FAST_PATH") &&
           std::ranges::all_of(session.history, [](const auto& entry) { return only_messages(*entry); });
}

// All but the turn's own messages, which prepare_request_items adds.
void fill_request(RunningTurn& turn) {
    AgentSession& session = turn.session;
    providers::ModelRequest& request = turn.request;
    if (turn.resumed) session.history.push_back(turn.resumed);
    begin_request(turn, turn.resumed != nullptr);
    if (turn.resumed) session.history.pop_back();
    request.tools.clear();
    if (turn.small_talk) {
        request.system = {{.text = std::string(kSmallTalkPrompt)}};
        return;
    }
    if (std::string_view pace = effort_instruction(turn.effort.value_or("")); !pace.empty())
        request.system.push_back({.text = std::string(pace)});
    if (session.tools)
        for (const tools::Tool& tool : *session.tools) request.tools.push_back(tool.definition);
}

}  // namespace

Result<void> choose_model(RunningTurn& turn) {
    const AgentSession& session = turn.session;
    turn.provider = session.provider ? session.provider : providers::select_provider(session.model.provider);
    if (!turn.provider) return fail("ProviderNotConfigured");
    auto credential = TRY(providers::resolve_provider_credential(session.model.provider, session.credential,
                                                                 providers::RefreshPolicy::if_needed, nullptr,
                                                                 turn.cancel));
    if (!credential)
        return fail("MissingCredentials",
                    providers::missing_credential_text(session.model.provider, session.credential, false));
    turn.credential = std::move(*credential);
    turn.model = turn.provider->model_info(session.model.model);
    if (session.model.effort != "auto") turn.effort = session.model.effort;
    return {};
}

Result<std::optional<Ending>> start_turn(RunningTurn& turn, PromptBegun::How how) {
    AgentSession& session = turn.session;
    if (how == PromptBegun::How::resumed) turn.resumed = broken_off(turn);
    const bool resumes = turn.resumed != nullptr;
    if (resumes && session.crashes >= 3) {
        Ending ending{
            .outcome = TurnEnd::Outcome::failed,
            .finish_reason = "crash_loop",
            .notice = "This turn crashed zelk three times, so zelk stopped it. Send a message to go on."};
        ending.error = Error{"CrashLoop", {}};
        return ending;
    }
    TRY(check_images(turn.prompt, resumes));
    TRY(choose_model(turn));

    if (resumes) {
        // The replayed history ends with what it had done; its record goes on here.
        turn.record = std::get<conversation::Turn>(*turn.resumed);
        session.history.pop_back();
        if (std::string said = std::exchange(turn.record.assistant, {}).text; !said.empty()) {
            // The start of an answer stays, and what follows is an answer of its own.
            turn.messages.emplace_back(AssistantMessage{.text = std::move(said)});
            turn.messages.emplace_back(resuming_message());
            turn.resumed = std::make_shared<const HistoryEntry>(turn.record);
            TRY(add_to_record(turn.record.execution, turn.messages));
        }
        turn.record.interruption.reset();
    } else {
        UserMessage prompt;
        prompt.content = turn.prompt;
        turn.messages.emplace_back(std::move(prompt));
        turn.record.user = turn.prompt;
    }
    turn.small_talk = needs_no_work(turn);
    fill_request(turn);
    turn.recorded = turn.messages.size();
    if (auto* store = session.saved_in()) {
        auto number = store->begin_turn(turn.prompt, resumes);
        if (number) {
            turn.number = *number;
            if (resumes && !turn.messages.empty())
                if (auto recorded = store->record(turn.record); !recorded)
                    turn.save_error = std::move(recorded).error();
        } else if (session.surface == Surface::ask) {  // a run of one turn settles that itself
            if (resumes) session.history.push_back(turn.resumed);
            return std::unexpected(std::move(number).error());
        } else {
            trace("agent", "the session goes on unsaved: {}", number.error().name);
            session.store_failed = true;
            turn.save_error = std::move(number).error();
        }
    }
    turn.begun = true;
    TRY(settle_request_options(turn));
    return std::nullopt;
}

Result<void> renew_request(RunningTurn& turn) {
    fill_request(turn);
    turn.in_request = 0;
    turn.vision_asked = false;
    return settle_request_options(turn);
}

Result<void> change_route(RunningTurn& turn, const ModelRoute& route) {
    AgentSession& session = turn.session;
    const bool other_provider = !(session.model.provider == route.model.provider);
    session.model = route.model;
    if (other_provider) {
        session.provider.reset();
        session.account_id.clear();
    }
    if (other_provider || route.credential) session.credential = route.credential;
    turn.effort.reset();
    TRY(choose_model(turn));
    turn.host.report(session.model);
    const ToldContext told = turn.told;  // what this turn was told is in its messages
    TRY(renew_request(turn));
    turn.told = told;
    return {};
}

}  // namespace zelk::agent
