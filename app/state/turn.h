#pragma once
#include <string_view>

#include "app/state/app_state.h"

// From the composer to the engine and back: sending, queueing, stopping, and the answers to its questions.
namespace zelk::app {

// Sends the text with the composer's chips and attachments, or queues it behind the running turn. What can't
// go now stays in the composer, and `notice` says why.
void submit_composer_message(App& app, std::string_view text);
void stop_current_task(App& app);  // the turn, what waits behind it, and every open question
void remove_queued_prompt(App& app, size_t place);

// The answer to the question that is shown; an empty id refuses without a choice.
void answer_permission(App& app, std::string_view option_id);
void answer_question_text(App& app, std::string_view text);  // in the person's own words

}  // namespace zelk::app
