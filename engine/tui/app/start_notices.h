#pragma once
#include <string>
#include <vector>

#include "engine/config/settings.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::agent {
struct AgentSession;
struct SessionText;
}  // namespace zelk::agent

namespace zelk::tui {

// What stands above the first prompt: the program's name, unless a conversation is gone on with, that the
// terminal is recorded, and what of the settings wasn't used.
std::vector<Notice> start_notices(const config::LoadedSettings& settings, const std::string& workspace,
                                  bool resumes);

// What the model is given, above the first prompt in the whole conversation: provider, prompt, tools, skills
// and servers.
agent::SessionText model_gets(const agent::AgentSession& session, const ModelChoice& model);

std::string window_title(const std::string& workspace);  // "zelk v0.0.20 | src"

}  // namespace zelk::tui
