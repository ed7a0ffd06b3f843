#pragma once
#include <string>
#include <string_view>
#include <vector>

// What makes a short title of a line that somebody wrote to an agent.
namespace zelk::background {

std::string_view strip_list_markers(std::string_view line);  // "- 1. Fix it" is "Fix it"
std::string_view strip_lead_in(std::string_view text);       // "hey, can you please fix it" is "fix it"

bool looks_like_url(std::string_view word);
bool looks_like_path(std::string_view word);
std::string_view path_file_name(std::string_view word);  // empty: it has none

// Without links and marks; paths by their last part.
std::vector<std::string> clean_title_words(std::string_view text);

// At most 48 characters, whole words, the first letter a capital. `prefix` ("Plan:") may be empty.
std::string compose_title(const std::vector<std::string>& words, std::string_view prefix = {});

std::string_view mode_title_prefix(std::string_view command);  // "plan": "Plan:"; empty: none
std::string command_only_title(std::string_view command);      // "plan": "Project plan"

}  // namespace zelk::background
