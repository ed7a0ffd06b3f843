#include "app/state/thread_title.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "app/state/prompt_content.h"
#include "background/notes/secret_text.h"
#include "base/files/fd.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostLogBytes = 98304;
constexpr size_t kMostRemembered = 4096;

bool is_file_name(std::string_view id) {
    return !id.empty() &&
           std::ranges::all_of(id, [](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; });
}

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
    Fd file(::open(session_log_path(id).c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return {};
    std::string text(kMostLogBytes, '\0');
    ssize_t got = ::pread(file.get(), text.data(), text.size(), 0);
    text.resize(got > 0 ? static_cast<size_t>(got) : 0);
    std::string fallback, asked;  // asked: the first message, until it has an answer
    bool is_first = true;
    json::Document record;
    for (std::string_view line : split_lines(text)) {
        if ((!line.contains(R"("user")") && !line.contains(R"("assistant")")) || !record.read(line)) continue;
        if (const std::string_view said = record["data"]["text"].text();
            record["type"].text() == "assistant" && !asked.empty() && !trim(said).empty()) {
            std::string title = title_from_exchange(std::exchange(asked, {}), said);
            if (!is_generic_title(title)) return title;
        }
        if (record["type"].text() != "user") continue;
        if (std::exchange(is_first, false) && !given.empty() &&
            !is_first_line(record["data"]["text"].text(), given))
            return std::string(given);
        const std::string shown = shown_prompt(strip_context_blocks(record["data"]["text"].text()));
        std::string_view words = shown;
        if (words.empty() || words[0] == '<' || background::looks_like_secret(words)) continue;
        std::string title = title_from_message(words);
        if (is_placeholder_title(title) || title == translate("New task")) continue;
        if (title != translate("Quick chat") && title != "Quick chat") return title;
        if (fallback.empty()) asked = words;
        fallback = std::move(title);
    }
    return fallback;
}

struct Remembered {
    uint64_t updated_ms;
    std::string stored, title;
};
std::mutex titles_mutex;
std::unordered_map<std::string, Remembered> titles;

}  // namespace

std::string session_log_path(std::string_view id) {
    return state_path("sessions/v2/" + std::string(id) + "/log.jsonl");
}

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
