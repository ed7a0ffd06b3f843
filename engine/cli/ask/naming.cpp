/*
 * Asks a model for a session title on a thread of its own while the turn runs, and stores the
 * title at the end if it came in time. begin() may be called for several turns; finish() comes
 * last.
 */
#include "engine/cli/ask/naming.h"

#include "base/trace/trace.h"
#include "engine/agent/session_title.h"

namespace zelk::cli {

void Naming::begin(const agent::AgentSession& session, const std::string& prompt) {
    if (first_prompt_.empty()) first_prompt_ = agent::opening_prompt(session, prompt);
    if (found_ || work_.running() || !agent::wants_title(session, prompt)) return;
    // The thread works on copies of the settings and the request, but uses this object's members,
    // so the object must outlive it.
    auto work = [this, settings = session.settings,
                 request = agent::TitleRequest{.model = session.route.model, .text = prompt}] {
        auto provider = providers::select_provider(request.model.provider, settings);
        if (!provider) return;
        auto title = agent::suggest_title(*provider, settings->now()->settings, request, cancel_);
        if (!title) return trace("ask", "no title: {}", title.error().name);
        title_ = *std::move(title);
        found_ = true;
        trace("ask", "the title is there");
    };
    if (auto started = Thread::start("ask-title", std::move(work))) work_ = *std::move(started);
}

void Naming::finish(sessions::OpenSession& session) {
    // Cancelling first keeps the join short. After it title_ can be read without a lock.
    cancel_.request();
    work_.join();
    if (!found_) return;
    if (auto stored = agent::store_suggested_title(session, first_prompt_, title_); !stored)
        trace("ask", "the title isn't stored: {}", stored.error().name);
}

}  // namespace zelk::cli
