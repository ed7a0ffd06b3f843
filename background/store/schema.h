#pragma once
#include <string>

#include "background/store/database.h"

namespace zelk::background {

// zelk.db in the state folder, made where it is missing and private. One of an earlier version is brought up
// to date, step by step, each whole or not at all.
Result<Database> open_app_database(const std::string& folder);
Result<Database> open_empty_database();  // of the same form, and kept nowhere

}  // namespace zelk::background
