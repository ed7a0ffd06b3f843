#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/app_state.h"

namespace zelk::app {

// A person's message as the conversation shows it. What went with it stands at its end, a line each: pictures
// and films as images, others by name.
struct SentMessage {
    std::string text;
    std::vector<std::string> files;  // paths, or only names
};
SentMessage split_message(std::string_view message);

void write_again(App& app, const SentMessage& message);  // into the composer, with the files that are there

// As a new message, with its files. What is being written meanwhile stays where it is.
void send_again(App& app, const std::string& message);

}  // namespace zelk::app
