/*
 * Turns a SettingsProblem into the sentence a person reads. problem_text first looks for a fixed
 * text about an environment variable, then for problems whose own text is already complete, then
 * for a few special wordings; what is left becomes the file's name followed by reason().
 * is_blocking chooses between "is ignored: " and a plain colon. A new code that is added to none
 * of the switches counts as not blocking and shows its raw text.
 */
#include "base/files/home.h"
#include "engine/config/directories.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

using Code = SettingsProblem::Code;

// {"a", "b", "c"} gives "a, b, or c", and a single name stays as it is.
std::string listed(const std::vector<std::string>& names) {
    std::string out;
    for (const std::string& name : names) {
        // Compares addresses to find the last element, so a name that occurs twice does no harm.
        // The loop must go by reference, since a copy would never have the address of back().
        if (!out.empty()) out += &name == &names.back() ? ", or " : ", ";
        out += name;
    }
    return out;
}

// What each variable takes; empty for the problems of a file.
std::string_view variable_text(Code code) {
    switch (code) {
        case Code::env_ultrafast: return "ZELK_ULTRAFAST accepts 1, true, on, yes, 0, false, off, or no";
        case Code::env_provider_order:
            return "ZELK_PROVIDER_ORDER accepts comma-separated provider slugs (letters, digits, '-'), at "
                   "most 8, with no repeats";
        case Code::env_provider_strict:
            return "ZELK_PROVIDER_STRICT accepts 1, true, on, yes, 0, false, off, or no";
        case Code::env_review_model:
            return "ZELK_REVIEW_MODEL accepts a model id: UTF-8 text of at most 1024 bytes with no control "
                   "characters";
        case Code::env_permission_mode: return "ZELK_PERMISSION_MODE accepts ask, auto, or full-access";
        case Code::env_max_agent_steps:
            return "ZELK_MAX_AGENT_STEPS accepts a whole number, or 0 for no limit";
        case Code::env_auto_compact_percent:
            return "ZELK_AUTO_COMPACT_PERCENT accepts a whole number from 10 to 80";
        // Empty text tells problem_text to go on to the other wordings.
        default: return {};
    }
}

// The part after the file's name and a colon, so each phrase starts in lower case, has no full
// stop, and says "it" for the file. Where problem.text is used, it goes into the sentence
// unchanged.
std::string reason(const SettingsProblem& problem) {
    switch (problem.code) {
        case Code::unusable_file:
            return "zelk can't read it as settings" + (problem.text.empty() ? "" : "; " + problem.text);
        case Code::file_too_large: return "it is too large to read";
        case Code::unsafe_path: return "it is not a regular file";
        case Code::permissions_unsupported: return "zelk can't keep it private to you on this file system";
        case Code::invalid_model: return "its model is not a model id zelk can use";
        case Code::user_only_key:
            return problem.text + " is ignored, since only " + user_settings_label() + " can set it";
        case Code::workspace_preferences:
            return "some preferences are under workspaces, where zelk no longer reads them";
        case Code::backup_available: return "a backup you can restore is at " + problem.text;
        case Code::retired_key:
            return "it sets skill_match_fuzzy, which zelk no longer reads; remove it, since zelk now loads a "
                   "skill only when it is asked for by name";
        case Code::invalid_context_limits:
            return "each context_limits key must be one of " + listed(context_limit_words()) +
                   ", with a whole number of bytes or \"off\"";
        case Code::invalid_tool_placement:
            return "each tool_placement key must be a built-in tool that can move (" +
                   listed(movable_tools()) + "), with \"always\" or \"on_demand\"";
        case Code::shortcuts_problem:
            return "the shortcuts map is ignored, and other settings still load; " +
                   (problem.text == "shortcuts" ? "" : problem.text + "; ") +
                   "bind each key to a command or a model preset (see zelk config schema), at most 32 "
                   "shortcuts";
        case Code::additional_directories_problem:
            return "additional_directories is ignored: it must be a list of at most " +
                   std::to_string(kMostAdditionalDirectories) +
                   " different absolute folder paths for this workspace";
        case Code::invalid_skill_symlink_authorities:
            return "skill_symlink_authorities must be a list of at most 32 absolute folder paths with no .. "
                   "parts";
        default: return problem.text;
    }
}

}  // namespace

// The codes for which problem_text says that the file as a whole is ignored. Problems that cost
// only one setting, such as user_only_key or shortcuts_problem, do not belong here, because their
// sentences say that just this part is ignored.
bool is_blocking(SettingsProblem::Code code) {
    switch (code) {
        case Code::unusable_file:
        case Code::file_too_large:
        case Code::unsafe_path:
        case Code::permissions_unsupported:
        case Code::invalid_model:
        case Code::retired_key:
        case Code::invalid_context_limits:
        case Code::invalid_tool_placement:
        case Code::invalid_skill_symlink_authorities: return true;
        default: return false;
    }
}

std::string user_settings_label() { return std::string(state_folder_label()) + "/settings.json"; }

std::string problem_text(const SettingsProblem& problem) {
    // Has to come first: these problems concern a variable, and the code below would blame a
    // settings file for them.
    if (std::string_view text = variable_text(problem.code); !text.empty()) return std::string(text);
    // These bring a whole sentence of their own, such as "mod two: provider z is already in ...",
    // so no file name is put before it.
    if (problem.code == Code::proxy_ignored || problem.code == Code::gateway_base_url_ignored ||
        problem.code == Code::mod_connection_problem)
        return problem.text;
    // About the state folder and not one setting, so it is a full warning that does not go through
    // reason().
    if (problem.code == Code::access_narrowed)
        return "Other users could write to " + std::string(state_folder_label()) +
               ", so zelk took that access away. If you didn't write " + user_settings_label() +
               " yourself, check it.";
    // Everything from here on is told of one of two files, the project's or the user's own.
    std::string file = problem.in_project_file ? ".zelk.json" : user_settings_label();
    if (problem.code == Code::older_tool_placement_words)
        return "In " + file + ", tool_placement uses older words: " + problem.text;
    // file_too_large in a project gives ".zelk.json is ignored: it is too large to read".
    // backup_available does not block, so it has only the colon: ".zelk.json: a backup you can
    // restore is at ...".
    return file + (is_blocking(problem.code) ? " is ignored: " : ": ") + reason(problem);
}

}  // namespace zelk::config
