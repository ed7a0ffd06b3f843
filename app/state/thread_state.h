#pragma once
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "app/state/checkpoints/restore.h"
#include "engine/conversation/asked_part.h"

namespace zelk::background {
class EngineConnection;
}
namespace zelk::sessions {
class BusyFolder;
}

// One thread (a task, a chat) as the window knows it: what its engine said, in the order in which it is
// shown. Texts are the engine's, the model's and the tools': they are escaped where they are drawn.
namespace zelk::app {

struct PendingTurn;  // app/state/checkpoints/turn_checkpoints.h

struct PlanEntry {
    std::string content, status;  // "pending", "in_progress", "completed"
};

// Where lines of a text stand in their file, which it may be stretches of: from `index` on they are numbered
// from `line` on.
struct LineStretch {
    uint32_t index = 0, line = 0;
};
struct DiffItem {
    std::string path;
    std::optional<std::string> old_text;  // none: the file is new
    std::string new_text;
    std::vector<LineStretch> old_lines = {}, new_lines = {};  // none: nobody knows
};

struct UserMessage {
    std::string text, message_id;
};
struct AgentMessage {
    std::string text, message_id;
};
struct Thought {
    std::string text;
    int64_t started_ms = 0;  // monotonic
    uint64_t elapsed_secs = 0;
    bool finished = false;
};
struct PlanItem {
    std::vector<PlanEntry> entries;
};
struct Notice {
    std::string severity, title, detail;  // "info", "warning"…
};
struct ErrorNotice {
    std::string text;
};
struct ToolCallItem {
    std::string id, name, title;
    std::string kind;    // "read", "edit", "execute", "search", "think", "fetch"… "other"
    std::string status;  // "pending", "in_progress", "completed", "failed"
    std::string output_text;
    std::vector<DiffItem> diffs;
    std::vector<std::string> locations;  // files
    std::string raw_input;               // the call's arguments as JSON; empty: none
    bool agent_works = false;            // a subagent goes on for it, though it has ended
    bool refused = false;                // the output says by whom
    bool stopped = false;                // by the person; its status is "failed" all the same

    bool broke() const { return status == "failed" && !stopped; }
    bool ended() const { return status == "completed" || status == "failed"; }
    bool may_change_files() const {
        return kind != "read" && kind != "list" && kind != "search" && kind != "think" && kind != "fetch";
    }
};
using TranscriptItem =
    std::variant<UserMessage, AgentMessage, Thought, PlanItem, Notice, ErrorNotice, ToolCallItem>;

struct ContextUsage {
    uint64_t used = 0, size = 0;  // tokens
};

struct EffortLevel {
    std::string value, name;
};
struct ConfigChoice {
    std::string value, name, group;  // no group: empty
    std::optional<std::vector<EffortLevel>> efforts;
};
// What can be chosen for a session: its model, effort, mode… as its engine offers it.
struct ConfigOption {
    std::string id, name;
    std::string category;  // "model", "thought_level", "mode" or another
    std::string current_value;
    std::vector<ConfigChoice> choices;
};

struct AvailableCommand {
    std::string name, description;
};

struct PermissionOption {
    std::string option_id, name;
    std::string kind;  // "allow_once", "allow_always", "reject_once", "reject_always"
};
// The engine waits for the person: may this call run, or what do they say to a question.
struct PermissionRequest {
    std::string title, kind;
    conversation::AskedParts asked;  // what a yes allows; of a question nothing
    std::string notes;               // what to think of before saying yes
    std::vector<PermissionOption> options;
    bool is_question = false;
    std::string request_id;                                    // as JSON, echoed in the answer
    std::shared_ptr<background::EngineConnection> connection;  // the one to answer on
};

struct QueuedPrompt {
    std::string text;     // as the transcript will show it
    std::string content;  // what is sent, as JSON
    // What it was made of in the composer, where it goes back if it is never sent.
    std::string typed;
    std::vector<std::string> chips, attached_paths;
    int64_t sent_ms = 0;  // by the wall clock
};

// What stands beside the text of a draft.
struct DraftParts {
    std::vector<std::string> chips;           // "/plan", "$skill"
    std::vector<std::string> attached_paths;  // absolute, each once
};

enum class LastTurn : uint8_t { none, completed, stopped, failed };  // stopped: by the person

struct ThreadState {
    std::string id;      // the engine's session id
    std::string folder;  // where it works
    std::string title;   // empty: none yet

    // Items are appended, or changed in place; none is ever removed or moved.
    std::vector<TranscriptItem> items;
    std::unordered_map<std::string, size_t> tool_calls;  // the place of each call in `items`, by its id

    uint64_t acts = 0;  // calls that have ended since it was opened, and may have changed files

    std::vector<PlanEntry> plan;  // the checklist as it stands
    std::optional<ContextUsage> usage;
    std::vector<ConfigOption> config_options;
    std::vector<AvailableCommand> available_commands;
    std::string recovery_message;               // set while the model is waited for again
    std::deque<PermissionRequest> permissions;  // the first one is shown, the others wait their turn
    std::deque<QueuedPrompt> queued_prompts;    // sent one after another when the turn ends

    std::shared_ptr<background::EngineConnection> connection;
    bool loaded = false;        // its engine holds the session
    bool opening = false;       // …and is asked to, right now
    bool fresh = false;         // a new task that had no prompt yet: it has no row in the sidebar
    bool unrecorded = false;    // it had prompts, but no turn: no session is left when its engine ends
    bool running = false;       // a turn is in progress
    bool commands_run = false;  // since the last one: a server that the agent has started

    std::optional<QueuedPrompt> unheard;  // what the turn that runs began with

    uint64_t stops = 0;      // how often the person stopped it
    int64_t stopped_ms = 0;  // monotonic, when they first did so in this turn; 0: they didn't
    bool rerouted = false;   // the turn goes on with another model than it began with

    LastTurn last_turn{};                       // how it ended
    size_t turn_start_index = 0;                // of the user message that began the turn
    int64_t turn_started_ms = 0;                // monotonic; 0: no turn yet
    std::map<size_t, uint64_t> turn_durations;  // whole seconds, by the turn's start index

    std::set<size_t> late_stops;  // turns that still get their note while a stored thread comes in

    std::shared_ptr<sessions::BusyFolder> busy_folder;  // while a turn runs
    std::shared_ptr<PendingTurn> pending_turn;          // whose files are watched; its prompt may still wait
    CheckpointRecords checkpoints;                    // what turns did to files, by the user message's number
    std::map<uint64_t, RestoreState> restore_states;  // …and their undo, where there is something to say

    const PermissionRequest* pending_permission() const {
        return permissions.empty() ? nullptr : &permissions.front();
    }
};

// The option with that category or id ("model", "mode", "thought_level"), or nullptr.
const ConfigOption* find_option(const std::vector<ConfigOption>& options, std::string_view key);

}  // namespace zelk::app
