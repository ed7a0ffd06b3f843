#pragma once
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "app/state/git/git_status.h"
#include "app/state/page.h"
#include "app/state/project_ideas.h"
#include "app/state/thread_state.h"
#include "app/state/updates.h"
#include "app/state/worktrees/worktree_state.h"

namespace zelk::app {

struct SidebarThread {
    std::string id, title;
    std::string folder;  // where the thread works: the project's, or a place inside it
    uint64_t updated_ms = 0;
    std::string agent;                    // who works there, where it is a helper's session
    std::vector<SidebarThread> children;  // sessions that this one started
};
struct SidebarProject {
    std::string path, name;
    std::vector<SidebarThread> threads;  // the newest first
    bool gone = false;                   // its folder: only what was said there is left
};

// The text and what goes with it. The text input is the view's: it tells what was typed (composer_edited),
// and takes `text` over whenever `replaced` has changed.
struct Composer : DraftParts {
    std::string draft;  // whose these are (composer_draft)
    std::string text;
    std::string offered;    // what a click put there, as it stood then
    uint64_t replaced = 0;  // how often something other than typing changed the text

    enum class List { none, commands, files, skills };
    List list = List::none;  // what the composer offers while this is typed…
    std::string list_query;  // …and what was typed of it
};

struct Backstage;

// All that the window shows. Views read it; it is changed by the functions of app/state, on the UI thread
// alone. Other threads bring their results there (app/state/backstage.h).
struct App {
    App();
    ~App();
    App(const App&) = delete;
    App& operator=(const App&) = delete;

    // Threads
    std::unordered_map<std::string, ThreadState> threads;  // those that are open here, by id
    std::string current_thread_id;                         // the one that is shown; empty: none
    std::string opening_thread_id;                         // its engine is being started; empty: none
    std::vector<std::string> recent_threads;               // the last used at the end
    std::set<std::string> unread_threads, archived_threads, pinned_threads;

    // Projects
    std::vector<SidebarProject> projects;      // pinned ones first, then the newest
    std::set<std::string> collapsed_projects;  // by project key (app/state/projects.h)
    std::string working_folder;                // where a new task works

    WorktreeState worktrees;  // of tasks that have one of their own

    GitStatus git;                           // of the folder that is worked in; `refresh_folder` looks again
    std::vector<StarterIdea> project_ideas;  // for the kind of project that it is
    std::string git_folder;                  // whose both are
    std::string branch_error;                // why it is still the old branch
    struct {
        std::string text;     // that it runs, or what git said
        bool failed = false;  // nothing was committed
    } commit_status;          // of the last commit
    uint64_t commits = 0;     // that were made here

    Composer composer;
    std::vector<ConfigOption> config_options;  // what the pickers show while the thread has none of its own

    bool provider_missing = false;  // no task can begin before a model provider is connected

    UpdateState update;

    uint64_t attention_changes = 0;  // how often agents have changed what needs the person
    uint64_t settings_changes = 0;   // how often another window has changed some

    // One line about what went wrong, in the person's language. Shown for 8 seconds, or until it is clicked.
    std::string notice;

    // The same of what went well, or of what a person could do first; it lies nowhere in the way.
    std::string toast;

    Page page_over;  // covers the task; of the kind `task`: none does
    std::vector<Page> back_history, forward_history;

    // Wishes to the views, which clear them when they are done.
    struct PanelWish {
        std::string tab, thing;  // a kind of tab of the panel beside the conversation, and what it is to show
    };
    std::optional<PanelWish> panel_wish;
    bool focus_composer = false;     // the message box of the page that shows
    bool follow_transcript = false;  // show its end, and stay there

    std::unique_ptr<Backstage> backstage;
};

ThreadState* current_thread(App& app);  // nullptr when none is shown
const ThreadState* current_thread(const App& app);

// The options that the composer's pickers show.
const std::vector<ConfigOption>& shown_options(const App& app);

}  // namespace zelk::app
