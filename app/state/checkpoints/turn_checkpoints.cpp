/*
 * Keeps a snapshot of a project folder around each turn, so that the turn's file changes can be
 * undone or redone. Sending a prompt queues a snapshot and puts a PendingTurn on the thread; the
 * end of the turn takes it off again, compares the files and stores a record. A restore changes
 * that record, and the next prompt tells the agent which files differ from what it last heard.
 * Slow work runs in one queue per folder, and each job hands back an act that changes the app's
 * state before the next job begins. That order lets the end of a turn rely on its start.
 */
#include "app/state/checkpoints/turn_checkpoints.h"

#include <poll.h>

#include <algorithm>
#include <set>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/checkpoints/longest_save.h"
#include "app/state/folder_state.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "app/state/updates.h"
#include "app/state/worktrees/worktrees.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

// In order: characters kept of a prompt, the fewest that may place a record by its words alone,
// file names shown to the person, and file names told to the agent.
constexpr size_t kPromptKey = 80, kSureKey = 8, kNamed = 8, kTold = 20;

using FolderJob = std::move_only_function<StageDoor::Act(const Cancel&)>;

// A folder has an entry in folder_jobs for as long as one of its jobs runs, even when none waits
// behind it. The entry goes only when a job has ended and the queue is empty.
void run_next(App& app, const std::string& folder) {
    auto& jobs = app.backstage->folder_jobs;
    const auto queue = jobs.find(folder);
    if (queue->second.empty()) {
        jobs.erase(queue);
        return restart_when_idle(app);
    }
    FolderJob job = std::move(queue->second.front());
    queue->second.pop_front();
    app.backstage->run([job = std::move(job)](const Cancel& stop) mutable { return job(stop); },
                       [folder](App& state, StageDoor::Act then) {
                           // The act comes first: the next job may need what it sets, as the end
                           // of a turn needs the start. A job queued by the act itself finds the
                           // entry still there and just waits in line.
                           then(state);
                           run_next(state, folder);
                       });
}

// After all that was asked for this folder before.
void run_in_folder(App& app, const std::string& folder, FolderJob job) {
    // A new entry means that nothing runs for this folder, so the job starts at once. Otherwise
    // the running job starts it through run_next.
    const auto [queue, is_idle] = app.backstage->folder_jobs.try_emplace(folder);
    queue->second.push_back(std::move(job));
    if (is_idle) run_next(app, folder);
}

// By these words a turn is found again in a transcript.
std::string without_white_space(std::string_view text) {
    std::string all = collapse_white_space(text);
    std::erase(all, ' ');
    return all;
}

// A picture's path is gone once the window has closed. Records of before end with it, or amid its mark.
std::string_view without_pictures(std::string_view key) {
    constexpr std::string_view kPicture = "![Image](";
    key = key.substr(0, key.find(kPicture));
    // Looks for a mark that the length limit has cut, longest piece first: "look![Ima" becomes
    // "look". A plain "Stop!" loses its last character too, which does no harm, as the shorter key
    // is still found in the message.
    for (size_t size = kPicture.size(); --size > 0;)
        if (key.ends_with(kPicture.substr(0, size))) return key.substr(0, key.size() - size);
    return key;
}

// Pictures are cut off before counting, and the steps are whole characters, so that no UTF-8
// sequence is split. A prompt that begins with a picture has an empty key.
std::string prompt_key(std::string_view text) {
    const std::string words = without_white_space(text);
    const std::string_view all = without_pictures(words);
    size_t end = 0;
    for (size_t i = 0; i < kPromptKey && end < all.size(); ++i) end += utf8_step(all, end).size;
    return std::string(all.substr(0, end));
}

// Whether the turn has begun with something that may change files.
bool has_acted(const ThreadState& thread) {
    // Only the items since the start of the turn count, and a call that is still pending doesn't.
    return std::any_of(thread.items.begin() + static_cast<ptrdiff_t>(thread.turn_start_index),
                       thread.items.end(), [](const TranscriptItem& item) {
                           const auto* call = std::get_if<ToolCallItem>(&item);
                           return call && call->status != "pending" && call->may_change_files();
                       });
}

// The files that the turn's own tool calls name, sorted and each once. A call of another kind
// counts only if it brought diffs; a failed one never does.
std::vector<std::string> reported_paths(const ThreadState& thread) {
    std::set<std::string> paths;
    for (size_t i = thread.turn_start_index; i < thread.items.size(); ++i) {
        const auto* call = std::get_if<ToolCallItem>(&thread.items[i]);
        if (!call || call->status == "failed") continue;
        const bool changes = call->kind == "edit" || call->kind == "move" || call->kind == "delete";
        if (!changes && call->diffs.empty()) continue;
        paths.insert(tool_call_subject(*call));
        for (const DiffItem& diff : call->diffs) paths.insert(diff.path);
        paths.insert(call->locations.begin(), call->locations.end());
    }
    std::erase_if(paths, [](const std::string& path) { return path.empty() || path.contains('\n'); });
    return {paths.begin(), paths.end()};
}

// Runs when the snapshot is ready or the time is up. Nothing is sent if the thread has closed, or
// if its turn has ended or given way to a newer one, which the comparison of pointers shows.
// `sent` is set before the call, as finish_turn_checkpoint makes no record of a turn without it.
void send_now(App& app, const std::string& id, const std::shared_ptr<PendingTurn>& turn,
              const SendPrompt& send) {
    const auto found = app.threads.find(id);
    if (found == app.threads.end() || found->second.pending_turn != turn || turn->sent) return;
    turn->sent = true;
    send(app, found->second);
}

std::vector<std::string> undone_paths(const CheckpointRecord& record) {
    std::vector<std::string> paths;
    if (record.undone)
        for (const FileChange& change : *record.undone) paths.push_back(change.path);
    return paths;
}

// With 23 paths this gives 20 names and ", and 3 more". The names land between tags in a JSON
// string, so they are made valid UTF-8 and their markup is escaped.
std::string file_names(const std::set<std::string>& paths) {
    std::vector<std::string> first;
    for (const std::string& path : paths)
        if (first.size() < kTold) first.push_back(escape_markup(to_valid_utf8(path)));
    std::string names = join(first, ", ");
    if (paths.size() > kTold) names += ", and " + std::to_string(paths.size() - kTold) + " more";
    return names;
}

// A command's words are read by the engine, which finds none behind others.
bool is_command(json::Value parts) {
    for (json::Value part : parts.items()) {
        const std::string_view text = trim(part["text"].text());
        if (text.empty()) continue;
        // The first word decides: in "/review src/a.cpp" the blank is at 7, which leaves the six
        // characters "review", a command. "/home/me/a.txt" has a further slash in its first word
        // and is taken for a path.
        return text.starts_with('/') && !text.substr(1, text.find_first_of(" \t\r\n") - 1).contains('/');
    }
    return false;
}

// Notes in the records what the agent has now been told. The lists are those from when the prompt
// was written, so an undo made during the turn still counts as news for the next prompt.
void remember_told(App& app, ThreadState& thread, const PendingTurn& turn) {
    if (turn.told.empty()) return;
    auto apply = [told = turn.told](CheckpointRecords& records) {
        for (const auto& [ord, paths] : told)
            if (const auto record = records.find(ord); record != records.end()) record->second.told = paths;
    };
    // The records in memory change at once, for the next prompt to compare with; the stored ones
    // follow in the folder's queue.
    apply(thread.checkpoints);
    // A record is stored under its own number, which may be another than its place in the transcript.
    std::map<std::string, std::vector<std::string>> by_id;
    for (const auto& [ord, paths] : turn.told)
        if (const auto record = thread.checkpoints.find(ord); record != thread.checkpoints.end())
            by_id[record->second.id] = paths;
    run_in_folder(app, turn.folder, [id = thread.id, by_id = std::move(by_id)](const Cancel&) {
        (void)change_checkpoint_records(id, [&](CheckpointRecords& records) {
            for (auto& [ord, record] : records)
                if (const auto paths = by_id.find(record.id); paths != by_id.end())
                    record.told = paths->second;
        });
        return [](App&) {};
    });
}

void show_restored(App& app, ThreadState& thread, uint64_t ord, RestoreOutcome outcome) {
    // The state has to go first: emplace wouldn't replace it, and a RestoreRuns left behind would
    // turn away every later request for this turn.
    thread.restore_states.erase(ord);
    if (auto* changed = std::get_if<ChangedFiles>(&outcome)) {
        thread.restore_states.emplace(ord, std::move(*changed));
        return;
    }
    if (const auto* why = std::get_if<NotRestored>(&outcome)) {
        thread.restore_states.emplace(
            ord, translate(*why == NotRestored::expired
                               ? "The saved files for this turn have expired."_t
                               : "Nothing was changed. The project folder could not be opened."_t));
        return;
    }
    auto& restored = std::get<Restored>(outcome);
    std::vector<std::string> notes;
    if (restored.kept == 1) notes.push_back(translate("1 file kept."));
    if (restored.kept > 1)
        notes.push_back(translate("{n} files kept.", {{"n", std::to_string(restored.kept)}}));
    if (!restored.failed.empty())
        notes.push_back(
            translate("Could not change: {files}", {{"files", format_file_list(restored.failed)}}));
    // The new record says which files are undone now; with_restored_files reads that for the next
    // prompt.
    thread.checkpoints[ord] = std::move(restored.record);
    if (!notes.empty()) thread.restore_states.emplace(ord, join(notes, " "));
    note_new_work(app, thread.folder);
    refresh_folder(app);
}

}  // namespace

// Ten paths give the first eight and "and 2 more", in the order of the caller.
std::string format_file_list(const std::vector<std::string>& paths) {
    std::vector<std::string> first(paths.begin(),
                                   paths.begin() + static_cast<ptrdiff_t>(std::min(paths.size(), kNamed)));
    if (paths.size() > kNamed)
        first.push_back(translate("and {n} more", {{"n", std::to_string(paths.size() - kNamed)}}));
    return join(first, ", ");
}

void prepare_checkpoints(App& app, const std::string& folder) {
    const auto real = real_path(folder);
    // Once for each real folder while the app runs, so a link and its target count as one. The
    // queue has the same key as that of send_after_snapshot: a first prompt's snapshot waits
    // behind this one.
    if (!real || !app.backstage->prepared_folders.insert(*real).second) return;
    run_in_folder(app, *real, [real = *real](const Cancel& stop) {
        (void)record_turn_start(real, stop);
        return [](App&) {};
    });
}

// Read when a prompt is queued, so that a change holds from the next prompt on.
std::chrono::milliseconds longest_save{1500};

// Starts two jobs: the snapshot, in the folder's queue, and a wait for it outside that queue.
// Inside, the wait would stand behind the snapshot and could not limit the time. `saved` serves as
// a signal between them, not to cancel anything.
void send_after_snapshot(App& app, ThreadState& thread, const QueuedPrompt& prompt, SendPrompt send) {
    auto turn = std::make_shared<PendingTurn>();
    const size_t messages = count_user_messages(thread);
    // The place of the latest user message, counted from zero: with three messages it is 2.
    turn->ord = messages > 0 ? messages - 1 : 0;
    turn->prompt = prompt_key(prompt.text);
    const auto folder = real_path(thread.folder);
    if (!folder) {
        // Without a real folder there is nothing to save. The prompt leaves at once, and with no
        // pending turn its end makes no record.
        thread.pending_turn = nullptr;
        return send(app, thread);
    }
    turn->folder = *folder;
    thread.pending_turn = turn;

    const Cancel saved;
    run_in_folder(app, turn->folder, [=, id = thread.id](const Cancel& stop) -> StageDoor::Act {
        // Held by a pointer so that the act, whose captures are const, can still move the result
        // out.
        auto start = std::make_shared<Captured<TurnStartCapture>>(record_turn_start(turn->folder, stop));
        return [=](App& state) {
            const auto found = state.threads.find(id);
            // What the turn has changed already would be kept by an undo.
            const bool late = turn->sent && found != state.threads.end() &&
                              found->second.pending_turn == turn && has_acted(found->second);
            // For a late snapshot `start` stays at CaptureProblem::slow, its first value, and
            // record_turn_end is given that.
            if (!late) turn->start = std::move(*start);
            saved.request();
        };
    });
    app.backstage->run(
        [saved, longest = longest_save](const Cancel& stop) {
            (void)wait_for_fd(saved.fd(), POLLIN, Deadline::in(longest), stop);
            // Saved, too slow or stopped: the prompt is handed to send_now in each case, so the
            // result of the wait doesn't matter.
            return 0;
        },
        [=, id = thread.id](App& state, int) { send_now(state, id, turn, send); });
}

// Compares, for each record, the files undone now with those the agent was told of. If a.cpp is
// undone and only b.cpp was told, a.cpp is named as undone and b.cpp as back in place. The content
// comes back as it was if there is no news, no pending turn to note it in, or no valid JSON.
std::string with_restored_files(ThreadState& thread, const std::string& content) {
    const auto parts = json::Document::parse(content);
    if (!thread.pending_turn || thread.checkpoints.empty() || !parts || is_command(parts->root()))
        return content;
    const std::string base = real_path(thread.folder).value_or(thread.folder);
    std::set<std::string> undone, back;
    std::map<uint64_t, std::vector<std::string>> told;
    for (const auto& [ord, record] : thread.checkpoints) {
        auto name = [&](const std::string& path) {
            std::string full = join_path(record.root, path);
            // Files in the thread's folder get a short name: with base "/w/src", "/w/src/a.c"
            // becomes "a.c". The slash keeps "/w/src2" from passing as part of it.
            return full.starts_with(base + "/") ? full.substr(base.size() + 1) : full;
        };
        const std::vector<std::string> now = undone_paths(record);
        const std::set<std::string_view> are_undone(now.begin(), now.end()),
            were_told(record.told.begin(), record.told.end());
        for (const std::string& path : now)
            if (!were_told.contains(path)) undone.insert(name(path));
        for (const std::string& path : record.told)
            if (!are_undone.contains(path)) back.insert(name(path));
        // Also when the list is empty: that is how a record whose files are all back loses its old
        // `told`.
        told[ord] = now;
    }
    // A file may be undone in one turn and back in another; it is then named only as undone.
    for (const std::string& path : undone) back.erase(path);
    if (undone.empty() && back.empty()) return content;
    std::string text = "<system-reminder>\nThe user changed files with Undo or Redo.";
    if (!undone.empty())
        text +=
            " Your earlier changes to these files were undone, and they are back to their previous "
            "content: " +
            file_names(undone) + ".";
    if (!back.empty())
        text += " Your earlier changes to these files were undone before and are now back in place: " +
                file_names(back) + ".";
    text += " Read them again before editing.\n</system-reminder>";
    // Only a proposal so far. It reaches the records when the turn ends and the agent has read the
    // prompt.
    thread.pending_turn->told = std::move(told);
    std::string all = "[";
    json::Writer(all).begin_object().member("type", "text").member("text", text).end_object();
    for (json::Value part : parts->root().items()) (all += ',') += part.raw();
    return all + ']';
}

void finish_turn_checkpoint(App& app, ThreadState& thread, bool heard) {
    const auto turn = std::exchange(thread.pending_turn, nullptr);
    // A turn that ends before its prompt has left makes no record, and with pending_turn cleared,
    // send_now won't send it later.
    if (!turn || !turn->sent) return;
    if (heard) remember_told(app, thread, *turn);
    // Gathered now, since the thread may be in its next turn by the time the job runs.
    TurnEndRequest request{.folder = turn->folder,
                           .thread = thread.id,
                           .prompt = turn->prompt,
                           .ord = turn->ord,
                           .busy = thread.busy_folder,
                           .reported_paths = reported_paths(thread)};
    if (request.busy) request.busy->rest();
    // Behind its first look: that one has ended when this begins.
    run_in_folder(app, turn->folder,
                  [turn, request = std::move(request)](const Cancel& stop) -> StageDoor::Act {
                      // This reads `start` away from the UI thread. It can, because the act that
                      // sets it has run before this job begins.
                      auto record = record_turn_end(request, turn->start, stop);
                      return [=](App& state) mutable {
                          const auto found = state.threads.find(request.thread);
                          if (!record || found == state.threads.end()) return;
                          // Asked before the record is moved away.
                          const bool has_files = !record->changes.empty();
                          found->second.checkpoints[record->ord] = *std::move(record);
                          if (!has_files) return;
                          run_in_folder(state, request.folder, [turn](const Cancel& now) {
                              tend_checkpoint_store(turn->start->store, now);
                              return [](App&) {};
                          });
                      };
                  });
}

void load_checkpoints(App& app, const std::string& thread) {
    app.backstage->run(
        [thread](const Cancel&) { return load_checkpoint_records(thread); },
        [thread](App& state, CheckpointRecords stored) {
            const auto found = state.threads.find(thread);
            if (found == state.threads.end()) return;
            std::vector<std::string> messages;
            for (const TranscriptItem& item : found->second.items)
                if (const auto* message = std::get_if<UserMessage>(&item))
                    messages.push_back(without_white_space(message->text));
            CheckpointRecords placed = std::move(found->second.checkpoints);  // the newer ones
            CheckpointRecords read;
            for (auto& [ord, record] : stored) {
                const std::string_view key = without_pictures(record.prompt);
                // An empty key is found in any message, so such a record stays at its own number,
                // if there is a message with it.
                if (ord < messages.size() && messages[ord].contains(key)) {
                    read.insert_or_assign(ord, std::move(record));
                    continue;
                }
                // Where the oldest messages aren't shown, the others have moved up.
                auto has_key = [&](const std::string& message) { return message.contains(key); };
                // Say the record has number 5 and the two oldest messages aren't shown: its key
                // turns up only in message 3, and it goes there. A short key, or one found in
                // several messages, could name the wrong turn, so the record is left out.
                if (count_characters(key) < kSureKey || std::ranges::count_if(messages, has_key) != 1)
                    continue;
                const auto place = std::ranges::find_if(messages, has_key) - messages.begin();
                // Doesn't push out a record already at this place, while one that matches by its
                // own number replaces whatever is there.
                read.try_emplace(static_cast<uint64_t>(place), std::move(record));
            }
            // Adds a stored record only where none in memory has the number.
            placed.merge(read);
            found->second.checkpoints = std::move(placed);
        });
}

// While a restore of this turn runs, a second request does nothing. With a task at work in the
// folder the request is refused, not queued; otherwise RestoreRuns stays until show_restored takes
// it away.
void request_turn_restore(App& app, ThreadState& thread, uint64_t ord, RestoreMode mode) {
    const auto state = thread.restore_states.find(ord);
    if (state != thread.restore_states.end() && std::holds_alternative<RestoreRuns>(state->second)) return;
    const auto record = thread.checkpoints.find(ord);
    if (record == thread.checkpoints.end()) return;
    thread.restore_states.erase(ord);
    if (is_task_running_in(app, record->second.root)) {
        thread.restore_states.emplace(
            ord, translate("A task is running in this folder. Try again when it finishes."));
        return;
    }
    thread.restore_states.emplace(ord, RestoreRuns());
    // The same key as for the thread's turns, so the restore comes after the snapshots and
    // comparisons already asked for. If the folder can't be resolved, the record's root stands in.
    const std::string folder = real_path(thread.folder).value_or(record->second.root);
    run_in_folder(app, folder,
                  [=, id = thread.id, of = record->second](const Cancel& stop) -> StageDoor::Act {
                      auto outcome = std::make_shared<RestoreOutcome>(restore_turn_files(id, of, mode, stop));
                      return [=](App& now) {
                          const auto found = now.threads.find(id);
                          if (found != now.threads.end())
                              show_restored(now, found->second, ord, std::move(*outcome));
                      };
                  });
}

}  // namespace zelk::app
