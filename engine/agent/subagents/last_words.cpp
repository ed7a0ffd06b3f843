/*
 * Reads back from a saved subagent's log what its reports and its viewers need, in pages from the
 * end. last_words walks backwards until it meets a turn of the given work, while read_saved takes
 * the newest page and the model from the log's summary. Where the log can't be read, both return
 * what they have so far, at worst an empty value, and no error.
 */
#include "engine/agent/subagents/last_words.h"

#include <ranges>

#include "engine/sessions/load/turn_pages.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/documents.h"

namespace zelk::agent {
namespace {

constexpr uint64_t kPageBytes = 256 << 10;

Result<sessions::TurnPage> page_before(const sessions::StoredLog& log, uint64_t end) {
    return sessions::turns_before(log, sessions::blobs_beside(log), end, kPageBytes, Cancel::never());
}

}  // namespace

LastWords last_words(const std::string& child_id, const std::string& work_id) {
    // Bounds the search to 64 pages, 16 MiB in steps of 256 KiB, counted by the page limit and not
    // by what a page held.
    constexpr uint64_t kMostBytes = 16 << 20;
    LastWords last;
    auto store = sessions::SessionStore::of_home();
    auto log = sessions::open_log(*store, child_id);
    if (!log) return last;
    for (uint64_t end = log->end, read = 0; end > 0 && read < kMostBytes; read += kPageBytes) {
        auto page = page_before(*log, end);
        if (!page || page->entries.empty()) break;
        // Newest first, so if several turns belong to the same work, the latest one answers.
        for (const sessions::StoredEntry& entry : std::views::reverse(page->entries)) {
            const auto* turn = std::get_if<conversation::Turn>(&entry.entry);
            if (!turn || turn->user.work_id != work_id) continue;
            return {.text = turn->assistant.text, .complete = !turn->interruption && !entry.broken_off};
        }
        end = page->begin;
    }
    return last;
}

SavedChild read_saved(const std::string& child_id) {
    SavedChild saved;
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), child_id);
    if (!log) return saved;
    if (auto summary = sessions::summarize_log(log->file.get(), log->end))
        if (const auto& prefs = summary->state.setting(sessions::SessionSettingKey::prefs))
            if (auto choice = sessions::read_model_choice(*prefs)) saved.model = std::move(*choice);
    auto page = page_before(*log, log->end);
    if (!page) return saved;
    saved.begin = page->begin;
    for (sessions::StoredEntry& stored : page->entries)
        saved.last_turns.push_back(std::make_shared<const HistoryEntry>(std::move(stored.entry)));
    return saved;
}

}  // namespace zelk::agent
