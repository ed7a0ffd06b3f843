#include "engine/agent/turn/start.h"

#include <set>

#include "engine/agent/conversation/request_items.h"
#include "engine/agent/turn/effort.h"
#include "engine/agent/turn/request_options.h"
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

Result<void> select_model(RunningTurn& turn) {
    const AgentSession& session = turn.session;
    turn.provider = session.provider ? session.provider : providers::select_provider(session.model.provider);
    if (!turn.provider) return fail("ProviderNotConfigured");
    auto credential = TRY(providers::resolve_provider_credential(session.model.provider, session.credential,
                                                                 providers::RefreshPolicy::if_needed, nullptr,
                                                                 turn.cancel));
    if (!credential)
        return fail("MissingCredentials",
                    providers::missing_credential_text(session.model.provider, session.credential,
                                                       session.surface == Surface::interactive));
    turn.credential = std::move(*credential);
    turn.model = turn.provider->model_info(session.model.model);
    if (session.model.effort != "auto") turn.effort = session.model.effort;
    return {};
}

// The last turn, when it broke off and this one goes on with it.
const conversation::Turn* broken_off(const RunningTurn& turn) {
    const History& history = turn.session.history;
    const auto* last = history.empty() ? nullptr : std::get_if<conversation::Turn>(history.back().get());
    return last && last->interruption && last->user.text == turn.prompt.text ? last : nullptr;
}

}  // namespace

Result<std::optional<Ending>> start_turn(RunningTurn& turn, PromptBegun::How how) {
    AgentSession& session = turn.session;
    const conversation::Turn* before = how == PromptBegun::How::resumed ? broken_off(turn) : nullptr;
    if (before && session.crashes >= 3) {
        Ending ending{
            .outcome = TurnEnd::Outcome::failed,
            .finish_reason = "crash_loop",
            .notice = "This turn crashed zelk three times, so zelk stopped it. Send a message to go on."};
        ending.error = Error{"CrashLoop", {}};
        return ending;
    }
    TRY(check_images(turn.prompt, before != nullptr));
    TRY(select_model(turn));

    if (before) {
        // The replayed history ends with what it had done; its record goes on here.
        turn.record = *before;
        turn.record.interruption.reset();
        turn.record.assistant = {};
    }
    begin_request(turn, before != nullptr);
    providers::ModelRequest& request = turn.request;
    if (std::string_view pace = effort_instruction(turn.effort.value_or("")); !pace.empty())
        request.system.push_back({.text = std::string(pace)});
    if (session.tools)
        for (const tools::Tool& tool : *session.tools) request.tools.push_back(tool.definition);

    turn.prompt_at = turn.messages.size();
    if (!before) {
        UserMessage prompt;
        prompt.content = turn.prompt;
        turn.messages.emplace_back(std::move(prompt));
        turn.record.user = turn.prompt;
    }
    turn.recorded = turn.messages.size();
    if (session.store) turn.number = TRY(session.store->begin_turn(turn.prompt, before != nullptr));
    if (before) session.history.pop_back();
    turn.begun = true;
    TRY(settle_request_options(turn));
    return std::nullopt;
}

}  // namespace zelk::agent
