#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "app/state/app_state.h"
#include "base/json/json.h"

// A turn from its prompt to its end, and the questions that come up on the way.
namespace zelk::app {

void stop_current_task(App& app);     // the turn, what waits behind it, and every open question
void remove_queued_prompt(App& app);  // the one that would go next

// The answer to the question that is shown; an empty id refuses without a choice.
void answer_permission(App& app, std::string_view option_id);
// The same for any thread, shown or not; false when that one doesn't wait for it any more.
bool answer_request(App& app, const std::string& thread, std::string_view request_id,
                    std::string_view option_id);
void answer_question_text(App& app, std::string_view text);  // in the person's own words

// What the engine itself asks where a limit is reached has answers of its own alone: by others the turn would
// end.
bool takes_own_words(const PermissionRequest& request);
// The answer that ends the turn for another model, which the chat then offers.
bool leads_to_models(const PermissionRequest& request, std::string_view option_id);
// A question, or an answer to choose: the agent's words as they are, the engine's in the person's language.
std::string shown_words(const PermissionRequest& request, const std::string& words);
conversation::AskedParts shown_parts(const PermissionRequest& request);  // what a yes allows
std::string shown_notes(const PermissionRequest& request);               // what to think of before a yes

// Shows the prompt and sends it. The thread is not running.
void begin_turn(App& app, ThreadState& thread, QueuedPrompt prompt);
void begin_queued_turn(App& app, ThreadState& thread);  // with the first prompt that waits
// With the engine's answer to the prompt, or why there is none. The next queued prompt follows at once.
void end_turn(App& app, ThreadState& thread, Result<json::Document> reply);

// While the window closes: the prompt that went out last, if its engine hasn't come to keeping it.
std::optional<QueuedPrompt> take_unkept(ThreadState& thread);

// Whether a task works there, in a folder around it or in one inside it, be it of this window or not: nobody
// else may change its files then.
bool is_task_running_in(const App& app, const std::string& folder);

// The machine stays awake while turns run, as far as the person wants that.
void update_keep_awake(App& app);

std::string session_params(std::string_view id);   // of session/cancel
std::string turn_times_pref(std::string_view id);  // where the store keeps how long a thread's turns took

}  // namespace zelk::app
