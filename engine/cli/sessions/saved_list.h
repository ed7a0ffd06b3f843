/*
 * Declares the `zelk sessions` command and, apart from it, the two renderings of a page, so that
 * tests can call them without a store.
 */
#pragma once
#include "engine/cli/command_table.h"
#include "engine/cli/sessions/table.h"
#include "engine/sessions/list/pages.h"

namespace zelk::cli {

Result<int> run_sessions(const Invocation& invocation);  // `zelk sessions`

struct SavedList {
    sessions::SessionListPage page;
    bool all = false;  // of every workspace
};
std::string saved_list_json(const SavedList& list);
std::string saved_list_text(const SavedList& list, const ListingTerminal& terminal);

}  // namespace zelk::cli
