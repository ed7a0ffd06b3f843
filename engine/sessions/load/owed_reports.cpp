/*
 * Finds the finished work of subagents whose report the conversation still lacks, by playing the
 * log through once. A spawn puts work into begun, its finish moves it to ended, and a child_report
 * item takes it out again. What is left in ended at the end of the log is owed.
 */
#include "engine/sessions/load/owed_reports.h"

#include <algorithm>

#include "engine/sessions/records/child_json.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::sessions {
namespace {

struct Owed {
    std::vector<ChildEntry> begun, ended;

    // One child can have several pieces of work, so both ids must match.
    static auto find(std::vector<ChildEntry>& list, std::string_view child, std::string_view work) {
        return std::ranges::find_if(
            list, [&](const ChildEntry& entry) { return entry.id == child && entry.work_id == work; });
    }

    void take(ChildSpawned& spawned) {
        const std::string json = spawned.json.value_or("");
        // Nobody waits for what asked for no report, or can't be read.
        const auto spawn = read_child_spawn(json);
        if (!spawn) return;
        // New work that replaces an earlier piece makes that one's report needless, even though it
        // has ended.
        if (auto before = find(ended, spawned.child, spawn->replaces); before != ended.end())
            ended.erase(before);
        begun.push_back({spawned.child, spawned.work_id, {}, json, {}});
    }
    void take(ChildFinished& finished) {
        auto work = find(begun, finished.child, finished.work_id);
        // A finish whose spawn was not taken, because it was unreadable or before the fork, owes
        // nothing.
        if (work == begun.end()) return;
        work->outcome = word(finished.outcome);
        work->finish_data = finished.json.value_or("");
        // Work without a report leaves begun all the same, and is then forgotten.
        if (read_child_finish(work->finish_data).report) ended.push_back(std::move(*work));
        begun.erase(work);
    }
    void take(const Item& item) {
        if (item.type != "child_report") return;
        auto document = json::Document::parse(item.json);
        if (!document) return;
        auto work = find(ended, (*document)["child"].text(), (*document)["work_id"].text());
        if (work != ended.end()) ended.erase(work);
    }
};

// Most lines are something else, and needn't be read.
bool may_matter(const LogLine& line) {
    // The search in the text is only a rough sieve: an item that merely quotes the word passes
    // too, and take() then checks its type.
    return line.kind == "child_spawned" || line.kind == "child_finished" ||
           (line.kind == "item" && line.members.contains("\"child_report\""));
}

}  // namespace

Result<std::vector<ChildEntry>> owed_reports(const DurableSession& session) {
    const auto& fork = session.identity().forked_from;
    Owed owed;
    LogReader log = TRY(session.read_log());
    while (auto line = TRY(log.next())) {
        if (!may_matter(*line) || (fork && line->seq <= fork->seq)) continue;
        auto record = TRY(read_record(line->kind, line->members));
        if (!record) continue;
        if (auto* spawned = std::get_if<ChildSpawned>(&*record)) owed.take(*spawned);
        if (auto* finished = std::get_if<ChildFinished>(&*record)) owed.take(*finished);
        if (auto* item = std::get_if<Item>(&*record)) owed.take(*item);
    }
    return std::move(owed.ended);
}

}  // namespace zelk::sessions
