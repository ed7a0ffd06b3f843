#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/policy/action.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// What the person is asked about an action, in the program's own words.
std::string approval_title(const policy::ApprovalRequest& request);
std::string_view approval_kind(const policy::Action& action);  // "Command"
std::string approval_question(const policy::Action& action);

// Why they are asked, and what they should think of first; one line each, none where there is nothing to say.
std::vector<Line> approval_reasons(const policy::ApprovalRequest& request, const Theme& theme);

// "Edit src/a.c +3 -1": of a long path the end shows, of a too long name nothing does.
Line change_title(const policy::FileMutation& change, int columns, const Theme& theme);

// The end of a text, with "…" where it was cut.
std::string end_of(std::string_view text, int columns);

}  // namespace zelk::tui
