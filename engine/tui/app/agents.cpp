/*
 * Keeps the agents as a flat list that stands for a tree: an entry names its parent's id, 0 at the
 * top, and stands behind that parent. Adding and removing climb those ids with below(). Ids come
 * from a counter and aren't used twice, so an old one finds nothing rather than another agent.
 * Tabs that are taken out belong to the caller.
 */
#include "engine/tui/app/agents.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <utility>

#include "base/contains.h"
#include "engine/tui/app/agent_tab.h"

namespace zelk::tui {
namespace {

bool waits_for_person(const AgentTab& tab) {
    return tab.needs_person() || (!tab.asks_parent() && !tab.questions().empty());
}

}  // namespace

Agents::Agents() = default;
Agents::~Agents() = default;

const Agents::Entry* Agents::find_entry(AgentId id) const {
    auto found = std::ranges::find(all_, id, &Entry::id);
    return found == all_.end() ? nullptr : &*found;
}

AgentTab* Agents::find(AgentId id) const {
    const Entry* entry = find_entry(id);
    return entry ? entry->tab.get() : nullptr;
}

AgentId Agents::top_id() const {
    AgentId top = shown_;
    while (const AgentId parent = parent_of(top)) top = parent;
    return top;
}

// Needs a shown entry, so not before the first add(). A tab that is to take over gets the prompts
// already.
AgentTab& Agents::for_prompts() const {
    const Entry& entry = *find_entry(shown_);
    return entry.next ? *entry.next : *entry.tab;
}

// An id is below itself. The climb ends at 0, and so in false, at the top or at an id without an
// entry.
bool Agents::below(AgentId id, AgentId parent) const {
    while (id && id != parent) {
        const Entry* entry = find_entry(id);
        id = entry ? entry->parent : 0;
    }
    return id != 0;
}

bool Agents::was_replaced(AgentId id) const { return contains(all_, id, &Entry::before); }

AgentId Agents::parent_of(AgentId id) const {
    const Entry* entry = find_entry(id);
    return entry ? entry->parent : 0;
}

std::string Agents::name_of(AgentId id) const {
    const Entry* entry = find_entry(id);
    if (!entry) return {};
    if (const auto& child = entry->tab->child()) return child->name;
    // A lone agent at the top is "main"; beside another one, the second added is "zelk 2".
    if (std::ranges::count(all_, AgentId{0}, &Entry::parent) < 2) return "main";
    return "zelk " + std::to_string(entry->number);
}

void Agents::note_finished() {
    for (Entry& entry : all_) {
        const bool ran = std::exchange(entry.ran, entry.tab->running());
        // Set by the first call that sees a running agent at rest, and kept until it is shown or
        // runs again.
        entry.finished = entry.id != shown_ && !entry.ran && (ran || entry.finished);
    }
}

std::string Agents::news() const {
    size_t waiting = 0, finished = 0;
    AgentId first = 0;
    for (const Entry& entry : all_) {
        // Those of its children come up with the one that shows.
        waiting += waits_for_person(*entry.tab) && !below(entry.id, shown_);
        if (entry.finished && !finished++) first = entry.id;
    }
    if (waiting == 1) return "1 agent requires attention";
    if (waiting) return std::to_string(waiting) + " agents require attention";
    if (!finished) return {};
    return name_of(first) + " finished" +
           (finished > 1 ? " and " + std::to_string(finished - 1) + " more finished" : "");
}

std::vector<AgentId> Agents::listed() const {
    auto rank = [](const Entry& entry) {
        return waits_for_person(*entry.tab) ? 0 : entry.tab->running() ? 1 : 2;
    };
    std::vector<const Entry*> order;
    for (const Entry& entry : all_) order.push_back(&entry);
    std::ranges::stable_sort(order, [&](const Entry* a, const Entry* b) {
        const int first = rank(*a), second = rank(*b);
        // Those that wait or run keep their order in all_; only idle ones go by their latest
        // activity.
        if (first != second || first < 2) return first < second;
        return a->tab->active_ms() > b->tab->active_ms();
    });
    std::vector<AgentId> listed;
    // Rank orders siblings only: a child that waits doesn't lift its parent.
    std::function<void(AgentId)> add_below = [&](AgentId parent) {
        for (const Entry* entry : order) {
            if (entry->parent != parent) continue;
            listed.push_back(entry->id);
            add_below(entry->id);
        }
    };
    add_below(0);
    return listed;
}

AgentId Agents::add(std::unique_ptr<AgentTab> tab, AgentId parent) {
    auto at = all_.end();
    if (parent) {
        // Behind the parent's last descendant: with 1, its child 2, and 3, a new child of 1 lands
        // between 2 and 3.
        at = std::ranges::find(all_, parent, &Entry::id);
        while (at != all_.end() && below(at->id, parent)) ++at;
    }
    all_.insert(at, {.id = ++last_,
                     .parent = parent,
                     .number = parent ? 0 : ++numbers_,
                     .tab = std::move(tab),
                     .next = {}});
    if (!shown_) shown_ = last_;
    return last_;
}

void Agents::show(AgentId id) {
    if (find_entry(id)) shown_ = id;
}

std::vector<std::unique_ptr<AgentTab>> Agents::take_below(AgentId id) {
    std::vector<std::unique_ptr<AgentTab>> taken;
    // From the back, so children go before their parents. With a parent erased first, below()
    // couldn't climb past the gap, and its children would stay.
    for (size_t i = all_.size(); i-- > 0;) {
        if (all_[i].id == id || !below(all_[i].id, id)) continue;
        taken.push_back(std::move(all_[i].tab));
        if (all_[i].next) taken.push_back(std::move(all_[i].next));
        all_.erase(all_.begin() + static_cast<ptrdiff_t>(i));
    }
    return taken;
}

Result<std::vector<std::unique_ptr<AgentTab>>> Agents::remove(AgentId id) {
    if (std::ranges::all_of(all_, [&](const Entry& entry) { return below(entry.id, id); }))
        return fail("LastInstance");
    const bool shows = below(shown_, id);
    const std::vector<AgentId> order = listed();
    const auto at = std::ranges::find(order, id);
    if (at == order.end()) return {};
    std::vector<std::unique_ptr<AgentTab>> taken = take_below(id);
    auto entry = std::ranges::find(all_, id, &Entry::id);
    taken.push_back(std::move(entry->tab));
    if (entry->next) taken.push_back(std::move(entry->next));
    all_.erase(entry);
    // Descendants are listed after their parent, so the one before it is still there. The check at
    // the top leaves at least one entry for front().
    if (shows) shown_ = at == order.begin() ? all_.front().id : *std::prev(at);
    return taken;
}

// Returns the one that waited until now, or `next` itself if the id has no entry.
std::unique_ptr<AgentTab> Agents::set_next(AgentId id, std::unique_ptr<AgentTab> next) {
    Entry* entry = find_entry(id);
    return entry ? std::exchange(entry->next, std::move(next)) : std::move(next);
}

std::vector<std::unique_ptr<AgentTab>> Agents::take_next(AgentId id) {
    // While the entry still has the id that its children name as their parent.
    std::vector<std::unique_ptr<AgentTab>> old = take_below(id);
    Entry& entry = *find_entry(id);
    old.push_back(std::exchange(entry.tab, std::move(entry.next)));
    // The id that the next line gives out: with last_ at 7 and id 3, the entry becomes 8 and
    // `before` keeps 3. This also covers a shown child that was just taken.
    if (!find_entry(shown_) || shown_ == id) shown_ = last_ + 1;
    entry.before = std::exchange(entry.id, ++last_);
    return old;
}

void Agents::note_ending(std::string session, std::shared_future<void> over) {
    // wait_for() needs valid futures, so `over` has to be one.
    std::erase_if(ending_, [](const auto& one) {
        return one.second.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    ending_.emplace_back(std::move(session), std::move(over));
}

// Without a match the future is invalid, so check valid() before waiting. One that is over may
// still be found, as only note_ending() drops those.
std::shared_future<void> Agents::ending(std::string_view session) const {
    auto found =
        std::ranges::find(ending_, session, [](const auto& one) { return std::string_view(one.first); });
    return found == ending_.end() ? std::shared_future<void>() : found->second;
}

}  // namespace zelk::tui
