/*
 * Finds the sessions whose messages contain some words, by reading the stored logs one after
 * another. The words are lowered once here and each message is lowered before comparing. A session
 * without a log is passed over, and a stop request ends the loop with what was found so far.
 */
#include "app/sidebar/conversation_search.h"

#include "app/state/thread_title.h"
#include "base/text/letters.h"
#include "engine/sessions/load/log_items.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

bool log_says(int log, std::string_view words, const Cancel& stop) {
    bool says = false;
    // Each item overwrites says, so look returns false at the first hit to end the reading while
    // it is still true.
    auto look = [&](const sessions::LogItem& item) {
        std::string_view text = item.data["text"].text();
        if (item.kind == sessions::LogItem::Kind::user) text = strip_context_blocks(text);
        says = lower_letters(text).contains(words);
        return !says;
    };
    (void)sessions::read_log_items(log, {}, sessions::kMessages, look, stop);
    return says;
}

}  // namespace

std::set<std::string> search_conversations(const std::vector<std::string>& sessions, std::string_view words,
                                           const Cancel& stop) {
    std::set<std::string> found;
    const std::string wanted = lower_letters(words);
    auto store = sessions::SessionStore::of_home();
    for (const std::string& id : sessions) {
        if (stop.requested()) break;
        if (auto log = store->log(id); log && log_says(log->get(), wanted, stop)) found.insert(id);
    }
    return found;
}

}  // namespace zelk::app
