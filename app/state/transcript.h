#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/thread_state.h"
#include "base/json/json.h"

// How the updates of an engine become a thread's transcript. What is missing or of the wrong kind in them
// counts as not said.
namespace zelk::app {

// One `update` of a session/update. The title and what else the window keeps beside the
// thread is the caller's.
void apply_update(ThreadState& thread, json::Value update);

// Chunks of one message grow together; a chunk of another one begins a new item.
enum class Speaker { user, agent, thought };
void append_chunk(ThreadState& thread, Speaker speaker, std::string_view text,
                  std::string_view message_id = {});

// The checklist, and the turn's item of it.
void set_plan(ThreadState& thread, std::vector<PlanEntry> entries);
void finish_thoughts(ThreadState& thread);
void add_item(ThreadState& thread, TranscriptItem item);

Notice stopped_notice();  // by the person
// While a stored thread comes in: the note behind a turn that was stopped after its answer.
void add_late_stop(ThreadState& thread);
// What the engine notes on its own, as of a server that waits for approval, is no message: a new task stays
// one.
bool has_messages(const ThreadState& thread);
bool has_begun(const ThreadState& thread);                        // it has some, or asks for something
const UserMessage* last_user_message(const ThreadState& thread);  // null: none
size_t count_user_messages(const ThreadState& thread, size_t before = SIZE_MAX);

// What a call is about, in one short text: its command, file, pattern or address; may be empty.
std::string tool_call_subject(const ToolCallItem& call);

// Readers of the protocol's lists
std::vector<ConfigOption> read_config_options(json::Value array);
std::vector<PlanEntry> read_plan_entries(json::Value array);
std::vector<PermissionOption> read_permission_options(json::Value array);
ToolCallItem read_tool_call(json::Value call);

}  // namespace zelk::app
