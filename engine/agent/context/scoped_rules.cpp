/*
 * Finds the instruction files that apply to the folders a turn touches and turns them into notes
 * for the model. Paths come from two sides: scoped_rules takes the files that the turn's record
 * gained, must_read_rules_first those that an action is about to touch. Both go through rules_at,
 * which keeps the folders and files known so far in the session's context memory. Rules found for
 * an action are queued, and their folders stay in unread_rules until scoped_rules runs next.
 */
#include "engine/agent/context/scoped_rules.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/instruction_file.h"
#include "engine/agent/turn/turn_hooks.h"

namespace zelk::agent {
namespace {

// What the conversation holds already, also when another process wrote it.
void recall(const History& history, std::vector<ContextSource>& rules) {
    for (const auto& entry : history)
        if (auto* turn = std::get_if<conversation::Turn>(entry.get()))
            for (const ContextNote& note : turn->execution.context_notes)
                rules.insert(rules.end(), note.sources.begin(), note.sources.end());
}

std::vector<ReachedFolders::Path> reached_paths(RunningTurn& turn) {
    std::vector<ReachedFolders::Path> paths;
    const auto& files = turn.log.record.execution.files;
    // The position is kept in the draft, so a later call goes on from here. An entry that is
    // skipped below isn't tried again, not even if its file appears later.
    for (; turn.draft.files_followed < files.size(); ++turn.draft.files_followed) {
        const TurnFileEntry& file = files[turn.draft.files_followed];
        if (file.action == TurnFileEntry::Action::unknown) continue;  // another agent was there
        auto path = resolve_path(turn.session.setup.workspace_root, file.path,
                                 {.reach = Reach::by_name, .may_be_missing = true});
        struct stat status;
        if (!path || ::stat(path->c_str(), &status) != 0) continue;
        paths.push_back({std::move(*path), S_ISDIR(status.st_mode)});
    }
    return paths;
}

// Rules of a folder outside the workspace are for a model that may read them itself.
bool may_read(const RunningTurn& turn, const std::string& path) {
    // Puts a read of the file to the policy as if the model had called for it: the call is
    // prepared and its action judged, but not run. No tool, a failed preparation or an error from
    // the judge all count as no.
    const tools::ToolRef tool = tools::find_tool(turn.tools, "read_file");
    if (!tool || !tool->prepare) return false;
    const auto permissions = turn.session.access->now();
    ToolCall call{.id = "zelk-instruction-read", .name = "read_file", .arguments_json = {}};
    json::Writer(call.arguments_json).begin_object().member("path", path).end_object();
    const std::string& root = turn.session.setup.workspace_root;
    auto prepared = tool->prepare(call, {.workspace_root = root,
                                         .cwd = root,
                                         .call_id = call.id,
                                         .mode = permissions->mode,
                                         .cancel = &turn.cancel});
    auto* run = prepared ? std::get_if<std::unique_ptr<tools::ToolRun>>(&*prepared) : nullptr;
    if (!run || !*run) return false;
    auto verdict = policy::judge((*run)->action(), *permissions, {.rules_only = true}, turn.cancel);
    if (!verdict) trace("agent", "rules outside the workspace are not read: {}", verdict.error().name);
    return verdict && verdict->decision == policy::Verdict::Decision::run;
}

// Where a file has changed, its folder counts as new. Whether any had.
bool forget_changed(ContextMemory& memory) {
    // Forgetting the file alone wouldn't do: its folder would still be listed as visited.
    return std::erase_if(memory.scoped_rules, [&](const ContextSource& file) {
               if (instruction_stamp(file.path) == file.stamp) return false;
               std::erase(memory.visited_folders, parent_path(file.path));
               return true;
           }) > 0;
}

// The first kind that fits decides: a file change gives its path, a command the folder it runs in,
// anything else its absolute targets. A relative target is left out. The parts in action.more are
// added in the same way, to any depth.
void add_paths(std::vector<ReachedFolders::Path>& paths, const policy::Action& action) {
    auto add = [&](const std::string& path) { paths.push_back({path, is_folder(path)}); };
    if (auto* change = std::get_if<policy::FileMutation>(&action.detail))
        add(change->path);
    else if (auto* run = std::get_if<policy::CommandAction>(&action.detail))
        add(run->cwd);
    else
        for (const std::string& target : action.targets)
            if (target.starts_with('/')) add(target);
    for (const policy::Action& part : action.more) add_paths(paths, part);
}

std::vector<SystemMessage> rules_at(RunningTurn& turn, std::vector<ReachedFolders::Path> paths) {
    AgentSession& session = turn.session;
    const auto now = session.settings->now();
    if (!now->settings.project_instructions) return {};
    ReachedFolders reached{.paths = std::move(paths)};
    if (reached.paths.empty()) return {};
    ContextMemory& memory = context_memory(session);
    // Recalled before forget_changed runs, so that rules from an earlier process are checked for
    // changes too. Once is enough, as later finds are added to the memory below.
    if (!std::exchange(memory.rules_recalled, true)) recall(session.dialogue.history, memory.scoped_rules);
    const bool again = forget_changed(memory);

    // Copied after forget_changed, so that a changed file is missing from these lists and can be
    // found anew.
    reached.visited_folders = memory.visited_folders;
    for (const ContextSource& file : memory.scoped_rules) reached.scoped_files.push_back(file.path);
    reached.loaded_files = reached.scoped_files;
    reached.may_read_outside = [&](const std::string& path) { return may_read(turn, path); };
    NestedInstructions found = nested_instructions({.workspace_root = session.setup.workspace_root,
                                                    .limits = now->settings.context_limits,
                                                    .keep = instructions_by_hooks(session, turn.cancel)},
                                                   reached);
    memory.visited_folders.insert(memory.visited_folders.end(), found.visited_folders.begin(),
                                  found.visited_folders.end());
    for (std::string& notice : found.notices)
        if (memory.first_time(notice))
            turn.host.report(SessionText{SessionText::Kind::aside, std::move(notice), "context", {}});

    std::vector<SystemMessage> notes;
    if (!found.text.empty()) {
        SystemMessage rules{.text = std::move(found.text), .in_place = true};
        if (again) rules.text.insert(0, "The rules below replace the earlier copy from the same file.\n\n");
        // The stamp goes along with the note, from which recall can take it, and into the memory,
        // where forget_changed compares it.
        for (const std::string& path : found.loaded_files)
            rules.sources.push_back({path, instruction_stamp(path)});
        memory.scoped_rules.insert(memory.scoped_rules.end(), rules.sources.begin(), rules.sources.end());
        turn.tell({.kind = Moment::Kind::rules_found, .text = rules.text});
        notes.push_back(std::move(rules));
    }
    if (!found.reminder.empty()) notes.push_back({.text = std::move(found.reminder), .in_place = true});
    return notes;
}

}  // namespace

// Empties unread_rules first: from here on, rules found for earlier actions hold no action back.
std::vector<SystemMessage> scoped_rules(RunningTurn& turn) {
    turn.draft.unread_rules.clear();
    return rules_at(turn, reached_paths(turn));
}

// True when an action reaches into a folder with unread rules. Say it changes /w/a/x.cpp and a
// rule file in /w/a is found: the rules are queued, /w/a becomes unread and the answer is true.
// Another call for /w/a/y.cpp is then true at once, without a search.
bool must_read_rules_first(RunningTurn& turn, const policy::Action& action) {
    std::vector<ReachedFolders::Path> paths;
    add_paths(paths, action);
    // Another call of this answer may have found them.
    Texts& unread = turn.draft.unread_rules;
    const auto is_ruled = [&](const ReachedFolders::Path& reached) {
        return std::ranges::any_of(
            unread, [&](const std::string& folder) { return is_inside(reached.path, folder); });
    };
    if (std::ranges::any_of(paths, is_ruled)) return true;
    // rules_at gets a copy of the paths, as they are needed again below.
    for (SystemMessage& note : rules_at(turn, paths)) {
        for (const ContextSource& file : note.sources) unread.emplace_back(parent_path(file.path));
        turn.log.queued.emplace_back(std::move(note));
    }
    // The lambda refers to unread itself, so it now sees the folders just added. A note without
    // sources, such as a reminder, adds none and holds nothing up.
    return std::ranges::any_of(paths, is_ruled);
}

}  // namespace zelk::agent
