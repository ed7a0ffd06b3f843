#include "app/state/thread_title.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "app/state/prompt_content.h"
#include "background/notes/secret_text.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"
#include "engine/sessions/load/log_items.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

constexpr size_t kMostLogBytes = 98304;
constexpr size_t kMostRemembered = 4096;

bool is_file_name(std::string_view id) { return is_plain_name(id, 255); }

// What the engine calls a session until somebody names it.
bool is_first_line(std::string_view prompt, std::string_view title) {
    constexpr size_t kMost = 240;
    for (std::string_view line : split(prompt, '\n'))
        if (!trim(line).empty()) return utf8_prefix(collapse_white_space(line), kMost) == title;
    return false;
}

// From the first messages of the session's log, as a task that is worked on gets its own. A name that was
// given to it stays.
std::string title_from_log(std::string_view id, std::string_view given) {
    if (!is_file_name(id)) return {};
    const auto log = sessions::SessionStore::of_home()->log(id);
    if (!log) return {};
    std::string title, fallback, asked;  // asked: the first message, until it has an answer
    bool is_first = true;
    auto look = [&](const sessions::LogItem& item) {  // whether to go on
        const std::string_view said = item.data["text"].text();
        if (item.kind == sessions::LogItem::Kind::assistant) {
            if (asked.empty() || trim(said).empty()) return true;
            std::string found = title_from_exchange(std::exchange(asked, {}), said);
            if (is_generic_title(found)) return true;
            title = std::move(found);
            return false;
        }
        if (std::exchange(is_first, false) && !given.empty() && !is_first_line(said, given)) {
            title = given;
            return false;
        }
        std::string words = shown_prompt(strip_context_blocks(said));
        if (words.empty() || words[0] == '<' || background::looks_like_secret(words)) return true;
        std::string found = title_from_message(words);
        if (is_placeholder_title(found) || found == translate("New task")) return true;
        if (found != translate("Quick chat") && found != "Quick chat") {
            title = std::move(found);
            return false;
        }
        if (fallback.empty()) asked = std::move(words);
        fallback = std::move(found);
        return true;
    };
    (void)sessions::read_log_items(log->get(), {.to = kMostLogBytes}, sessions::kMessages, look,
                                   Cancel::never());
    return title.empty() ? fallback : title;
}

struct Remembered {
    uint64_t updated_ms;
    std::string stored, title;
};
std::mutex titles_mutex;
std::unordered_map<std::string, Remembered> titles;

}  // namespace

std::string resolve_thread_title(std::string_view id, std::string_view stored_title, uint64_t updated_ms) {
    std::string_view stored = strip_context_blocks(stored_title);
    const bool is_ours = shown_prompt(stored) != stored;  // what a chip says to the model
    if (is_placeholder_title(stored) || stored == translate("New task") || is_ours) stored = {};
    if (!stored.empty() && title_from_message(stored) == stored) return std::string(stored);
    std::string key(id);
    {
        std::lock_guard lock(titles_mutex);
        auto found = titles.find(key);
        if (found != titles.end() && found->second.updated_ms == updated_ms && found->second.stored == stored)
            return found->second.title;
    }
    std::string title = title_from_log(id, stored);
    if (title.empty()) title = stored;
    if (title.empty()) title = "Session · " + key.substr(key.size() - std::min<size_t>(key.size(), 5));
    std::lock_guard lock(titles_mutex);
    if (titles.size() >= kMostRemembered) titles.clear();
    titles[std::move(key)] = {updated_ms, std::string(stored), title};
    return title;
}

}  // namespace zelk::app
