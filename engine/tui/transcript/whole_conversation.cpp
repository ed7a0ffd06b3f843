#include "engine/tui/transcript/whole_conversation.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "engine/sessions/load/turn_pages.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/transcript/full_view.h"

namespace zelk::tui {
namespace {

using sessions::TurnPage;

constexpr uint64_t kPage = 256 << 10;  // of the log

sessions::ReadBlob blobs_of(sessions::OpenSession& session) {
    return [&session](std::string_view digest) -> Result<std::string> {
        return std::string(*TRY(session.read_blob(digest)));
    };
}

Result<sessions::StoredLog> log_of(const sessions::OpenSession& session) {
    return sessions::open_log(*sessions::SessionStore::of_home(), session.id());
}

Result<TurnPage> read_turns(sessions::OpenSession& session, uint64_t begin, uint64_t end, FullView::Side side,
                            const Cancel& cancel) {
    sessions::StoredLog log = TRY(log_of(session));
    if (side == FullView::Side::end)
        return sessions::turns_before(log, blobs_of(session), end, std::min(kPage, end - begin), cancel);
    log.end = end;
    return sessions::turns_from(log, blobs_of(session), begin, kPage, cancel);
}

class WholeConversation : public FullView {
public:
    WholeConversation(Loop& loop, AgentTab& tab)
        : FullView(tab.transcript(),
                   [this](uint64_t begin, uint64_t end, Side side) { read(begin, end, side); }),
          store_(tab.store()),
          jobs_(loop) {}

private:
    void read(uint64_t begin, uint64_t end, Side side) {
        auto started = jobs_.start(
            "turns", [this, store = store_, begin, end, side](const Cancel& cancel) -> Jobs::Done {
                auto page = std::make_shared<Result<TurnPage>>(read_turns(*store, begin, end, side, cancel));
                return [this, page] { add(std::move(*page)); };
            });
        if (!started) add(std::unexpected(started.error()));
    }

    const std::shared_ptr<sessions::OpenSession> store_;
    Jobs jobs_;
};

}  // namespace

LastTurns read_last_turns(sessions::OpenSession& session, uint64_t short_log, const Cancel& cancel) {
    LastTurns last;
    auto log = log_of(session);
    if (!log || log->end < short_log) return last;
    auto page = sessions::turns_before(*log, blobs_of(session), log->end, kPage, cancel);
    if (!page) return last;
    last.begin = page->begin;
    for (sessions::StoredEntry& stored : page->entries)
        if (std::holds_alternative<Turn>(stored.entry))
            last.turns.push_back(std::make_shared<const HistoryEntry>(std::move(stored.entry)));
    return last;
}

void open_whole_conversation(Face& face) {
    face.layers.open(std::make_unique<WholeConversation>(face.loop, face.agents.shown()), Layers::Over::all);
}

}  // namespace zelk::tui
