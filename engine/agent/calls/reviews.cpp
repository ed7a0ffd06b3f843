/*
 * Runs the safety reviews of a turn. The turn's thread prepares a ground, a fixed picture of the
 * conversation with the provider and credential in use; a review on whatever thread takes the
 * current ground, builds a hearing from it and hands that to the policy code. Each model call made
 * for it is collected under the mutex, until settle moves calls and usage into the turn's record.
 * The ground has to be prepared before a review, else the hearing has no reviewer.
 */
#include "engine/agent/calls/reviews.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/conversation/persons_words.h"
#include "engine/agent/turn/running_turn.h"
#include "engine/conversation/usage.h"
#include "engine/policy/outcomes.h"
#include "engine/providers/call_record.h"

namespace zelk::agent {
namespace {

constexpr size_t kMostResults = 17;  // one more than is shown tells that there are older ones

// The last results with their calls, in their order.
std::vector<ModelMessage> latest_results(const std::vector<ModelMessage>& messages) {
    std::vector<ModelMessage> latest;
    size_t results = 0;
    // Walks from the newest back, so results are met before the answer that called them. The count
    // is checked only at an answer with calls, so no result is left without its call: with 10
    // calls an answer, the walk ends after two answers and returns 20 results, not 17.
    for (size_t i = messages.size(); i-- > 0;) {
        if (auto* result = std::get_if<ToolResult>(&messages[i])) {
            ++results;
            // Only these four fields are copied, so images and previews don't go to the reviewer.
            latest.push_back(ToolResult{.call_id = result->call_id,
                                        .tool_name = result->tool_name,
                                        .output = result->output,
                                        .output_handle = result->output_handle});
        } else if (auto* answer = std::get_if<AssistantMessage>(&messages[i])) {
            if (answer->tool_calls.empty()) continue;
            // Calls that the provider executed itself count as results here, so they bring the
            // walk to its end too.
            results +=
                static_cast<size_t>(std::ranges::count_if(answer->tool_calls, &ToolCall::provider_executed));
            latest.push_back(AssistantMessage{.tool_calls = answer->tool_calls});
            if (results >= kMostResults) break;
        }
    }
    std::ranges::reverse(latest);
    return latest;
}

}  // namespace

// Goes from oldest to newest: words inherited with the session, its history, what began this turn,
// then the messages of the turn so far. A resumed turn adds what it resumes in place of the
// prompt.
std::string persons_words(const RunningTurn& turn) {
    PersonsWords words;
    words.add_inherited(turn.session.setup.persons_words);
    for (const auto& entry : turn.session.dialogue.history) words.add(*entry);
    turn.order.resumed ? words.add(*turn.order.resumed) : words.add(turn.order.prompt);
    for (const ModelMessage& message : turn.log.messages) words.add(message);
    return words.text();
}

void tell_missing_reviewer(const RunningTurn& turn, const policy::Verdict& open) {
    // Who started a subagent hears it, not the subagent's own page.
    if (open.review != policy::ReviewOutcomeCode::reviewer_unconfigured ||
        turn.session.setup.surface == Surface::subagent)
        return;
    const auto now = turn.session.settings->now();
    const ModelChoice& used = turn.session.route.model;
    const config::Connection* connection =
        config::find_connection(now->settings.connections, used.provider.connection);
    // first_time stands last, so that the one telling isn't used up when there is no connection to
    // name.
    if (!connection || connection->mod || !context_memory(turn.session).first_time("reviewer_model")) return;
    turn.host.report(SessionText{
        SessionText::Kind::notice,
        fmt::format(
            "Auto mode has no reviewer for {}, so it asks you. To name one, add \"reviewer_model\": {} "
            "beside its \"protocol\" in {}: the model that you use will do.",
            connection->id, json::quoted(used.model), config::user_settings_label()),
        {},
        {}});
}

// Not changed once it is shared. A review holds its own pointer, so a later prepare can put
// another ground in place while that review goes on.
struct TurnReviews::Ground {
    std::string words;
    std::vector<ModelMessage> conversation;
    std::shared_ptr<providers::Provider> provider;
    providers::ResolvedCredential credential;
};

void TurnReviews::prepare(const RunningTurn& turn) {
    if (turn.session.access->now()->mode != PermissionMode::auto_) return;
    // Built without the lock; only the exchange of the pointer needs it.
    auto ground = std::make_shared<Ground>();
    ground->words = persons_words(turn);
    ground->conversation = latest_results(turn.draft.request.messages);
    ground->provider = turn.model.provider;
    ground->credential = turn.model.credential;
    std::lock_guard lock(mutex_);
    ground_ = std::move(ground);
}

void TurnReviews::prepare_late(const RunningTurn& turn) {
    {
        // The lock is let go before prepare, which takes the same mutex and would otherwise block
        // for good. A ground that is there already stays.
        std::lock_guard lock(mutex_);
        if (ground_) return;
    }
    prepare(turn);
}

// Who reviews, and why nobody does.
policy::Hearing TurnReviews::hearing(const RunningTurn& turn, const std::shared_ptr<const Ground>& ground) {
    using enum policy::ReviewOutcomeCode;
    const auto now = turn.session.settings->now();
    const config::Settings& settings = now->settings;
    // Each early return leaves `reviewer` unset and gives the reason in no_reviewer; this is the
    // reason unless a case below sets another.
    policy::Hearing hearing{.no_reviewer = reviewer_unconfigured};
    if (!ground || !ground->provider) return hearing;

    auto provider = ground->provider;
    auto credential = std::make_shared<providers::ResolvedCredential>(ground->credential);
    std::string model = settings.review_model;
    const bool by_gateway = provider->identity().provider.kind == ProviderKind::gateway;
    // Without a review_model in the settings, the provider's own reviewer model is used, except on
    // a gateway with provider_strict. With one, the review goes through the gateway: the turn's
    // provider if it is one already, else one selected here with its own credential.
    if (model.empty()) {
        model = provider->identity().reviewer_model;
        if (model.empty()) return hearing;
        if (by_gateway && settings.provider_strict) {
            hearing.no_reviewer = routing_restricted;
            return hearing;
        }
    } else if (!by_gateway) {
        const ProviderRef gateway{};
        auto found = providers::resolve_provider_credential(
            gateway, settings, std::nullopt, providers::RefreshPolicy::if_needed, nullptr, turn.cancel);
        provider = providers::select_provider(gateway, turn.session.settings);
        if (!found || !*found || !provider) {
            hearing.no_reviewer = transport_unconfigured;
            return hearing;
        }
        *credential = std::move(**found);
    }

    // Holds `this` and the turn by reference, so both must outlive the hearing. Provider and
    // credential are shared, and the model is copied.
    hearing.reviewer = [this, &turn, provider, credential, model](
                           const providers::ModelRequest& asked,
                           const Cancel& cancel) -> providers::ModelResult {
        providers::ModelRequest request = asked;
        request.model = model;
        request.session_id = turn.session.setup.session_id;
        request.turn = turn.order.number;
        // The smaller of what the model can give and what was asked: 8192 and 1024 make 1024, and
        // 8192 with nothing asked stays 8192. If the model's maximum isn't known, the request
        // keeps its own.
        if (const auto most = provider->model_info(model).max_output_tokens)
            request.max_output_tokens = std::min(*most, request.max_output_tokens.value_or(*most));
        const int64_t started = monotonic_ms();
        auto answer = provider->send_chat(request, *credential, [](const providers::StreamEvent&) {}, cancel);
        ModelCallRecord call = providers::record_call(provider->identity().provider, model, started, answer);
        call.showed_text = false;  // its words are for us alone
        turn.host.report(call);
        // Locked only after the answer is in, so reviews on other threads don't wait for this one.
        // A failed call is recorded too, but only an answer adds usage.
        std::lock_guard lock(mutex_);
        calls_.push_back(std::move(call));
        if (answer) conversation::add_usage(usage_, answer->usage);
        return answer;
    };
    hearing.persons_words = ground->words;
    hearing.conversation = ground->conversation;
    if (auto* files = turn.session.files())
        hearing.saved_output = [files](std::string_view handle) -> Result<std::string> {
            return *TRY(files->read_output(handle));
        };
    return hearing;
}

Result<policy::Verdict> TurnReviews::review(const RunningTurn& turn, const policy::Action& action,
                                            const ToolDefinition* tool, const Cancel& cancel) {
    std::shared_ptr<const Ground> ground;
    {
        std::lock_guard lock(mutex_);
        ground = ground_;
    }
    policy::Hearing hearing = this->hearing(turn, ground);
    hearing.tool = tool;
    // By address, so that all reviews of this turn draw on one count.
    hearing.reviews_left = &left_;
    hearing.by_subagent = turn.session.setup.surface == Surface::subagent;
    return policy::review(action, hearing, cancel);
}

void TurnReviews::settle(RunningTurn& turn) {
    std::vector<ModelCallRecord> calls;
    UsageRecord usage;
    {
        std::lock_guard lock(mutex_);
        // Usage grows only together with calls_, so no calls means nothing to bill.
        if (calls_.empty()) return;
        calls.swap(calls_);
        // Emptied along with the calls, so a second settle doesn't bill them again.
        usage = std::exchange(usage_, {});
    }
    for (ModelCallRecord& call : calls) {
        // Places the call in the turn's order by how many tool steps and steering entries there
        // are at this moment.
        call.after_tool_step_count = turn.log.record.execution.tool_steps.size();
        call.after_steering_count = turn.log.record.execution.steering.size();
        turn.log.record.execution.model_calls.push_back(std::move(call));
    }
    conversation::add_usage(turn.counts.usage, usage);
    if (auto* store = turn.session.saved_in()) (void)store->add_usage(usage);
}

}  // namespace zelk::agent
