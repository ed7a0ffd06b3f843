#pragma once
#include <string>

#include "engine/conversation/choices.h"
#include "engine/sessions/open_session.h"

namespace zelk::tools {

// Finds what compactions have put away: turns, tool calls and earlier compactions, the best matches with
// excerpts, as a model reads them. EmptySearch when no query has a word, and the errors of the store.
Result<std::string> search_saved(const Texts& queries, sessions::OpenSession& session);

}  // namespace zelk::tools
