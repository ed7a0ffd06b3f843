#include "app/sidebar/thread_title.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>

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

// From the first messages of the session's log.
std::string title_from_log(std::string_view id) {
    if (!is_file_name(id)) return {};
    Fd file(
        ::open(state_path("sessions/v2/" + std::string(id) + "/log.jsonl").c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return {};
    std::string text(kMostLogBytes, '\0');
    ssize_t got = ::pread(file.get(), text.data(), text.size(), 0);
    text.resize(got > 0 ? static_cast<size_t>(got) : 0);
    std::string fallback;
    json::Document record;
    for (std::string_view line : split_lines(text)) {
        if (!line.contains(R"("user")") || !record.read(line) || record["type"].text() != "user") continue;
        const std::string shown = shown_prompt(strip_context_blocks(record["data"]["text"].text()));
        std::string_view words = shown;
        if (words.empty() || words[0] == '<' || background::looks_like_secret(words)) continue;
        std::string title = title_from_message(words);
        if (is_placeholder_title(title) || title == translate("New task")) continue;
        if (title != translate("Quick chat") && title != "Quick chat") return title;
        fallback = std::move(title);
    }
    return fallback;
}

struct Remembered {
    uint64_t updated_ms;
    std::string title;
};
std::mutex titles_mutex;
std::unordered_map<std::string, Remembered> titles;

}  // namespace

std::string resolve_thread_title(std::string_view id, std::string_view stored_title, uint64_t updated_ms) {
    std::string_view stored = strip_context_blocks(stored_title);
    const bool is_ours = shown_prompt(stored) != stored;  // what a chip says to the model
    if (!is_placeholder_title(stored) && stored != translate("New task") && !is_ours)
        return std::string(stored);
    std::string key(id);
    {
        std::lock_guard lock(titles_mutex);
        auto found = titles.find(key);
        if (found != titles.end() && found->second.updated_ms == updated_ms) return found->second.title;
    }
    std::string title = title_from_log(id);
    if (title.empty()) title = "Session · " + key.substr(key.size() - std::min<size_t>(key.size(), 5));
    std::lock_guard lock(titles_mutex);
    if (titles.size() >= kMostRemembered) titles.clear();
    titles[std::move(key)] = {updated_ms, title};
    return title;
}

}  // namespace zelk::app
