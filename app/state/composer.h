#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

namespace zelk::app {

void composer_edited(App& app, std::string text);    // the person typed
void set_composer_text(App& app, std::string text);  // we did
// A click did: before what the person has typed, in place of what the last such click put there.
void offer_composer_text(App& app, std::string text);
void append_composer_text(App& app, std::string_view text);  // so: below it; the task shows
// Prompts that won't be sent come back, before what is typed by now.
void take_back(App& app, const std::string& thread, std::deque<QueuedPrompt> prompts);
// After each change of what waits behind a thread's turn: a window that is killed finds it again.
void note_queue(App& app, const std::string& thread);
void restore_draft(App& app);  // what was written and not sent in the thread that is shown now
void add_to_draft(App& app, const std::string& draft, const DraftParts& added);
void attach_file(App& app, std::string absolute_path);  // once, however often it is chosen
void remove_attachment(App& app, std::string_view path);
void add_chip(App& app, std::string chip);
void remove_chip(App& app, std::string_view chip);
// A choice from the file list: attached where it exists, else left in the text. Relative to current_folder.
void insert_file_mention(App& app, std::string_view path);

std::string composer_draft(
    const App& app);  // the same for the composer as it is now; new tasks of a folder share one
std::string thread_draft(std::string_view id);      // where the store keeps what was typed in a thread
std::string queue_draft(std::string_view id);       // …and what waits there
std::string unheard_draft(std::string_view id);     // …and what its turn began with
std::string commit_draft(std::string_view draft);   // …and the message to commit its changes with
const std::string& current_folder(const App& app);  // of the shown thread, else where a new task works

}  // namespace zelk::app
