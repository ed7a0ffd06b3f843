#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/app_state.h"

namespace zelk::app {

// Sends the text with the composer's chips and attachments, or queues it behind the running turn. What can't
// go now stays in the composer, and `notice` says why.
void submit_composer_message(App& app, std::string_view text);

// What a person says, with what goes along.
struct Message {
    std::string text{};
    std::vector<std::string> chips{}, attached_paths{};
};

// Says it in a thread that is open, past the composer, which stays as it is. The thread is shown from then on
// unless the person is to `stay` where they are. False, with a notice: it can't be said now.
bool send_message_to_thread(App& app, const std::string& thread, const Message& message, bool stay);

// Puts it where the next task of that folder begins: before what is typed there, or in its draft.
void put_prompt_in_folder(App& app, const std::string& folder, const Message& message);

}  // namespace zelk::app
