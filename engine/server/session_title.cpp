#include "engine/server/session_title.h"

#include <cstdlib>

#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/session_title.h"
#include "engine/server/prompt_input.h"
#include "engine/server/updates.h"
#include "engine/sessions/load/history.h"

namespace zelk::server {
namespace {

constexpr size_t kMostTurns = 6;

// `plain`: the title that the prompt alone gives, which this one is better than.
void take(ServerState& server, const std::string& session_id, const std::string& plain,
          const std::string& title) {
    ActiveSession* session = server.session.get();
    if (!session || session->id() != session_id) return;
    sessions::OpenSession& store = *session->agent()->store;
    auto stored = store.get(sessions::SessionSettingKey::title);
    const std::string quoted = json::quoted(title, json::Writer::Style::store);
    if (stored && *stored != json::quoted(plain, json::Writer::Style::store)) return;
    if (auto saved = store.set(sessions::SessionSettingKey::title, quoted); !saved)
        return trace("acp", "the title isn't stored: {}", saved.error().name);
    (void)server.client.update(session_id, session_info(title, wall_ms()));
}

}  // namespace

void name_session(ServerState& server, json::Value prompt) {
    ActiveSession& session = *server.session;
    if (session.naming.running() || !session.agent()->settings->now()->settings.session_titles ||
        std::getenv("ZELK_LOCAL_TITLES") || session.agent()->dialogue.history.size() > kMostTurns ||
        session.agent()->store->get(sessions::SessionSettingKey::title))
        return;
    auto text = read_text_blocks(prompt);
    if (!text || trim(*text).empty()) return;
    Turn turn;
    turn.user.text = *text;
    std::string plain = sessions::title_from({std::make_shared<const HistoryEntry>(std::move(turn))}).title;
    auto work = [&server, id = session.id(), plain = std::move(plain),
                 provider = session.agent()->route.provider, settings = session.agent()->settings->now(),
                 request =
                     agent::TitleRequest{.model = session.agent()->route.model, .text = std::move(*text)},
                 cancel = session.closing] {
        auto title = agent::suggest_title(*provider, settings->settings, request, cancel);
        if (!title) return trace("acp", "no title: {}", title.error().name);
        server.queue.post(
            [&server, id, plain, title = std::move(*title)] { take(server, id, plain, title); });
    };
    if (auto started = Thread::start("acp-title", std::move(work))) session.naming = std::move(*started);
}

}  // namespace zelk::server
