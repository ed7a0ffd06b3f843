#pragma once
#include <string>
#include <string_view>

#include "base/json/json.h"

// Pictures that went with a task's messages. An engine that opens the task again has their bytes, and nobody
// knows their paths: each becomes a file of the window's own, named by what is in it.
namespace zelk::app {

// `picture` is the content of an engine's update. Empty: the window shows none of its kind.
std::string sent_picture_path(std::string_view task, json::Value picture);

// Writes the file, where the message is an update with a picture. Not on the UI thread.
void keep_sent_picture(json::Value message);

void delete_sent_pictures(const std::string& task);

}  // namespace zelk::app
