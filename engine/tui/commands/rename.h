#pragma once
#include <memory>
#include <string_view>

#include "engine/agent/diagnostics/report.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/features.h"

namespace zelk::tui {

// /rename: the session gets that title, or one that a model finds in its latest messages.
void run_rename(Face& face, std::string_view title);

// Sessions get their title by themselves, after the first prompt and beside the turn. It never takes the
// place of one that a person gave.
std::unique_ptr<Feature> name_sessions(Face& face);
agent::ReportedTitle last_titling(Face& face, AgentId agent);  // that came by itself

}  // namespace zelk::tui
