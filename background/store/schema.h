#pragma once
#include <string>

#include "background/store/database.h"

namespace zelk::background {

// zelk.db in the state folder, made where it is missing and private. One of an earlier version is brought up
// to date, step by step, each whole or not at all.
Result<Database> open_app_database(const std::string& folder);
Result<Database> open_empty_database();  // of the same form, and kept nowhere
// What the file holds, in such a one: SQLite opens it only where there is room to write. For a process that
// has no other connection to it, as those would lose their locks.
Result<Database> copy_app_database(const std::string& folder);
// Writes the memories that have changed there since into the file.
Result<void> return_memories(Database& copy, const std::string& folder);

}  // namespace zelk::background
