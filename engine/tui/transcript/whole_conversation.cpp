/*
 * Shows a session's stored log in a layer over everything, and reads the last turns of a session
 * for others. The full view asks for ranges of the log; WholeConversation starts a job for each,
 * and the function that the job returns hands the page back to the view. Both ways of reading open
 * the log anew and take at most one page of it at a time.
 */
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

// 256 << 10 is 262,144.
constexpr uint64_t kPage = 256 << 10;  // of the log

// A subagent's is read like its parent's, whoever has it open.
Result<TurnPage> read_turns(const std::string& session, uint64_t begin, uint64_t end, FullView::Side side,
                            const Cancel& cancel) {
    sessions::StoredLog log = TRY(sessions::open_log(*sessions::SessionStore::of_home(), session));
    // Reading backwards must not go past `begin`: with begin 100,000 and end 150,000 it asks for
    // 50,000, not a whole page. `end` may not lie before `begin`, as the difference is unsigned.
    if (side == FullView::Side::end)
        return sessions::turns_before(log, sessions::blobs_beside(log), end, std::min(kPage, end - begin),
                                      cancel);
    // turns_from takes no end of its own, so the range's end goes in through the log.
    log.end = end;
    return sessions::turns_from(log, sessions::blobs_beside(log), begin, kPage, cancel);
}

// It goes when another agent shows, or another session takes this one's place.
class WholeConversation : public FullView {
public:
    // FullView is built before face_, agent_ and jobs_, so the callbacks given to it may be called
    // only once this constructor is done.
    explicit WholeConversation(Face& face)
        : FullView(
              face.agents.shown().transcript(),
              [this](uint64_t begin, uint64_t end, Side side) { read(begin, end, side); },
              [this](std::function<Pieces()> output) { read_output(std::move(output)); }),
          face_(face),
          agent_(face.agents.shown_id()),
          jobs_(face.loop) {}

    bool key(const Key& key) override { return shows() && FullView::key(key); }
    View view(const Room& room, const Theme& theme) override {
        if (!shows()) return {};
        // The waiting read is taken out of early_ before it runs, so it can't be started twice.
        if (early_ && !session().empty()) std::exchange(early_, nullptr)();
        return FullView::view(room, theme);
    }

private:
    bool shows() {
        // Once closed it stays closed, even if the same agent shows again.
        closed |= face_.agents.shown_id() != agent_;
        return !closed;
    }
    const std::string& session() const { return face_.agents.shown().session_id(); }
    void read(uint64_t begin, uint64_t end, Side side) {
        if (!shows()) return;
        if (session().empty()) {  // it shows before its session is open
            early_ = [this, begin, end, side] { read(begin, end, side); };
            return;
        }
        auto started = jobs_.start(
            "turns", [this, id = session(), begin, end, side](const Cancel& cancel) -> Jobs::Done {
                auto page = std::make_shared<Result<TurnPage>>(read_turns(id, begin, end, side, cancel));
                return [this, page] { add(std::move(*page)); };
            });
        // A job that can't start is reported to the view as a failed page, so the request still
        // gets its answer.
        if (!started) add(std::unexpected(started.error()));
    }

    void read_output(const std::function<Pieces()>& output) {
        auto started = jobs_.start("output", [this, output](const Cancel&) -> Jobs::Done {
            auto pieces = std::make_shared<Pieces>(output());
            return [this, pieces] { add_part(std::move(*pieces)); };
        });
        // Without a job the output is made right here, so the part still arrives.
        if (!started) add_part(output());
    }

    Face& face_;
    const AgentId agent_;
    std::function<void()> early_;
    // Declared last and so destroyed first, while the members that its callbacks use are still
    // there.
    Jobs jobs_;
};

}  // namespace

// A log that can't be opened or read gives the same empty result as one shorter than `short_log`.
// Entries other than turns are dropped, but `begin` is that of the whole page, so what lies before
// it can be read on from there.
LastTurns read_last_turns(sessions::OpenSession& session, uint64_t short_log, const Cancel& cancel) {
    LastTurns last;
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), session.id());
    if (!log || log->end < short_log) return last;
    auto page = sessions::turns_before(*log, sessions::blobs_beside(*log), log->end, kPage, cancel);
    if (!page) return last;
    last.begin = page->begin;
    for (sessions::StoredEntry& stored : page->entries)
        if (std::holds_alternative<Turn>(stored.entry))
            last.turns.push_back(std::make_shared<const HistoryEntry>(std::move(stored.entry)));
    return last;
}

void open_whole_conversation(Face& face) {
    face.layers.open(std::make_unique<WholeConversation>(face), Layers::Over::all);
}

}  // namespace zelk::tui
