#pragma once
#include <cstdint>
#include <future>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace zelk::tui {

class AgentTab;

using AgentId = uint64_t;  // one agent with one session; never given twice, 0: none

// The agents of this program, one of which always shows. Who will come back later keeps an id.
class Agents {
public:
    struct Entry {
        AgentId id{}, parent{}, before{};  // before: whose place it took
        unsigned number{};                 // of the place, for people
        bool ran{}, finished{};            // finished: since it last showed
        std::unique_ptr<AgentTab> tab;
        std::unique_ptr<AgentTab> next;  // another session on its way into this place
    };

    Agents();
    ~Agents();

    AgentTab& shown() const { return *find_entry(shown_)->tab; }
    AgentId shown_id() const { return shown_; }
    AgentId top_id() const;            // the one that shows, or whose subagent that is
    AgentTab& for_prompts() const;     // `next` of the one that shows, or itself
    AgentTab* find(AgentId id) const;  // null: it has ended
    // As they came, children behind their parent. The first is the main one.
    const std::vector<Entry>& all() const { return all_; }
    // Those who need the person, those who work, then the last that was active; children behind their
    // parents.
    std::vector<AgentId> listed() const;
    void note_finished();  // after everything that may have ended a turn
    // Of those that don't show: "2 agents require attention", or "zelk 2 finished"; mostly empty.
    std::string news() const;
    bool below(AgentId id, AgentId parent) const;  // or the same
    AgentId parent_of(AgentId id) const;
    bool was_replaced(AgentId id) const;    // by another session
    std::string name_of(AgentId id) const;  // "main", or "zelk 2" where there are more of the person's own

    AgentId add(std::unique_ptr<AgentTab> tab, AgentId parent = 0);  // the first one shows
    void show(AgentId id);
    // It and all below it, for whoever ends them; who was listed before it shows. LastInstance.
    Result<std::vector<std::unique_ptr<AgentTab>>> remove(AgentId id);

    std::unique_ptr<AgentTab> set_next(AgentId id, std::unique_ptr<AgentTab> next);  // answers the one before
    // It is open and takes the place, under an id of its own. Answers the old ones, to be ended.
    std::vector<std::unique_ptr<AgentTab>> take_next(AgentId id);

    // Sessions that are given back beside the loop: who opens one of them again waits for that.
    void note_ending(std::string session, std::shared_future<void> over);
    std::shared_future<void> ending(std::string_view session) const;  // not valid: none of that name

private:
    const Entry* find_entry(AgentId id) const;
    Entry* find_entry(AgentId id) { return const_cast<Entry*>(std::as_const(*this).find_entry(id)); }
    std::vector<std::unique_ptr<AgentTab>> take_below(AgentId id);

    std::vector<Entry> all_;
    AgentId shown_{}, last_{};
    unsigned numbers_{};
    std::vector<std::pair<std::string, std::shared_future<void>>> ending_;
};

}  // namespace zelk::tui
