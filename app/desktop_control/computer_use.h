#pragma once
#include <string>

#include "base/json/json.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// Does one thing on the desktop, or several in a batch, and answers what came of it as a JSON object with
// "ok". Any thread may call.
std::string use_desktop(json::Value input, const Cancel& cancel);
void stop_desktop_workers();  // with the window, and when the person says stop

}  // namespace zelk::app
