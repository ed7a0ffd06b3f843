/*
 * Keeps the list of models that a tab's provider offers, and answers questions about it. ask()
 * reads the list in a job and take() stores it, then runs the wish that when_listed left. asked_
 * counts the times the list was forgotten: a job remembers the count it started with, and its
 * answer is ignored once that differs.
 */
#include "engine/tui/commands/known_models.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/fuzzy_match.h"
#include "engine/config/active_settings.h"
#include "engine/providers/model_catalogue.h"
#include "engine/tui/app/agent_tab.h"

namespace zelk::tui {

using providers::ModelInfo;

void KnownModels::forget() {
    offered_ = {};
    loading_ = asking_ = false;
    // This makes the answers of jobs still running worthless.
    ++asked_;
    ++lists_read_;
    if (const auto lost = drop_wish()) say(tab_, Notice::Tone::warning, "model", *lost);
}

void KnownModels::renew() {
    // For another provider ask() does the forgetting itself, so it happens once either way.
    if (of_ == tab_.model().provider) forget();
    ask();
}

void KnownModels::ask() {
    const ProviderRef ref = tab_.model().provider;
    if (of_ != ref) {
        of_ = ref;
        forget();
    }
    if (asking_ || !tab_.provider()) return;
    auto started = tab_.jobs().start(
        "models",
        [this, asked = asked_, provider = tab_.provider(),
         settings = tab_.settings()->now()](const Jobs::Running& running) -> Jobs::Done {
            providers::hurry_lists();
            auto offered = providers::offered_models(*provider, settings->settings, running);
            if (providers::await_lists(running)) {
                // What is known so far is shown while the slower lists load. asking_ stays true,
                // because the job goes on.
                running.tell([this, asked, offered] {
                    if (asked == asked_) take(offered);
                });
                offered = providers::offered_models(*provider, settings->settings, running);
            }
            return [this, asked, offered] {
                // A late job must leave asking_ alone too: forget() has cleared it, and a newer
                // job may have set it again.
                if (asked != asked_) return;
                asking_ = false;
                take(offered);
            };
        });
    asking_ = started.has_value();
    loading_ = asking_ && offered_.models.empty() && lists_all();  // else they are there at once
}

void KnownModels::take(const providers::OfferedModels& offered) {
    // While loading, even an empty list is news, since the waiting is over. Otherwise an equal
    // list leaves the prompt's list as it is.
    const bool news = loading_ || !(offered == offered_);
    loading_ = false;
    offered_ = offered;
    if (news) {
        ++lists_read_;
        tab_.prompt().renew_list();
    }
    // The wish is taken out before it runs, so it runs once and f can leave a new one.
    if (auto wish = std::exchange(wish_, std::nullopt)) wish->f();
}

// There is room for one wish: a later one replaces the earlier without a word.
void KnownModels::when_listed(std::string query, std::function<void()> f) {
    wish_ = {std::move(query), std::move(f)};
}

std::optional<std::string> KnownModels::drop_wish(std::string_view why) {
    const auto wish = std::exchange(wish_, std::nullopt);
    if (!wish) return std::nullopt;
    return fmt::format("Model not changed: {} before the model list loaded. Run /model {} again.", why,
                       printable(wish->query));
}

bool KnownModels::lists_all() const {
    const ProviderRef& provider = tab_.model().provider;
    if (provider.kind != ProviderKind::connection) return true;
    const auto now = tab_.settings()->now();
    const auto* connection = config::find_connection(now->settings.connections, provider.connection);
    return connection && connection->fetch_models;
}

// The id must match exactly here, unlike in find().
ModelInfo KnownModels::info(std::string_view model) const {
    auto listed = std::ranges::find(offered_.models, model, &ModelInfo::id);
    if (listed != offered_.models.end()) return *listed;
    return tab_.provider() ? tab_.provider()->model_info(model) : ModelInfo{};
}

// An equal id wins at once, whatever matched before it; otherwise the best rank does, and the
// earlier model on a tie. The pointer leads into offered_ and is good only until the list is
// replaced.
const ModelInfo* KnownModels::find(std::string_view query) const {
    const ModelInfo* best = nullptr;
    int rank = 0;
    for (const ModelInfo& info : offered_.models) {
        if (equal_ignoring_case(info.id, query)) return &info;
        // The part after the last slash counts as well. Without a slash, npos + 1 is 0 and that is
        // the whole id.
        const MatchField fields[] = {{info.id}, {std::string_view(info.id).substr(info.id.rfind('/') + 1)}};
        auto match = fuzzy_match(query, fields);
        if (match && (!best || match->rank() > rank)) {
            best = &info;
            rank = match->rank();
        }
    }
    return best;
}

}  // namespace zelk::tui
