#pragma once
#include <string>

#include "background/store/database.h"

namespace zelk::background {

// Brings a database of any earlier version to the newest one, step by step, each whole or not at all. The
// first versions of the window kept their settings in `app.json`: taken over once. Its text, empty where
// there is none.
Result<void> bring_up_to_date(Database& database, const std::string& app_json);

}  // namespace zelk::background
