#pragma once
#include <string>

#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct ClientTool;

// Does one thing on the desktop, or several in a batch, and answers what came of it as a JSON object with
// "ok". Any thread may call.
std::string use_desktop(json::Value input, const Cancel& cancel);
ClientTool computer_tool();   // by which agents do the same
void stop_desktop_workers();  // with the window, and when the person says stop

}  // namespace zelk::app
