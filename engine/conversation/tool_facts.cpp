/*
 * Keeps one constant table of facts about built-in tools and provider searches, and looks tools up
 * in it by name. The lookup gives a pointer into the table or null, and the shown name is worked
 * out on top of that. The table is static and never changes, so pointers and spans into it stay
 * good after the call.
 */
#include "engine/conversation/tool_facts.h"

#include <algorithm>

namespace zelk::conversation {

// Rows fill ToolFacts by position, so a field moved or put between others in the struct shifts
// what the rows mean. A row that stops early gets the defaults: toolbox ends after its foreign
// names, so it is neither movable nor on demand.
std::span<const ToolFacts> tool_facts() {
    using enum CallKind;
    using File = TurnFileEntry::Action;
    // The same value as the field's default. Names such as read and search are in both enums, so
    // those of File are written with it.
    constexpr File none = File::unknown;
    // In the order in which the settings list those that move.
    static constexpr ToolFacts kTools[] = {
        // name, subject, kind, file, rule word, protocol kind, failed verb, foreign names, movable, on demand
        {"glob_files", "pattern", search, File::search, "glob", "read", "match", {"Glob"}, true},
        {"grep_files", "pattern", search, File::search, "grep", "search", "search", {"Grep"}, true},
        {"read_file", "path", read, File::read, "read", "read", "read", {"Read"}, true},
        {"write_file", "path", change, File::write, "edit", "edit", "write", {"Write"}, true},
        {"edit_file", "path", change, File::edit, "edit", "edit", "edit", {"Edit", "MultiEdit"}, true},
        {"web_fetch", "url", page, none, "", "fetch", "fetch", {"WebFetch"}, true},
        {"web_search", "query", web_search, none, "", "search", "search", {"WebSearch"}, true},
        {"shell", "command", command, none, "bash", "execute", "run", {"Bash"}, true},
        {"monitor", "", other, none, "", "other", "run", {}, true, true},
        {"install_skill", "", other, none, "skill", "other", "install", {}, true, true},
        {"subagent", "", subagent, none, "", "other", "run", {"Task", "Agent"}, true},
        {"ask_user_question", "", question, none, "", "other", "ask", {"AskUserQuestion"}, true},
        {"read_tool_result", "handle", more_output, none, "", "other", "read", {}, true},
        {"file_outline", "", search, none, "", "read", "outline", {}, true},
        {"regex_search", "pattern", search, none, "", "search", "search", {}, true},
        {"json_query", "", other, none, "", "read", "read", {}, true, true},
        {"diff_files", "", other, none, "", "read", "diff", {}, true, true},
        {"update_plan", "", other, none, "", "think", "run", {}, true},
        {"find_symbol", "", search, none, "", "search", "search", {}, true},
        {"git_history", "", other, none, "", "read", "read", {}, true, true},
        {"folder_tree", "", search, none, "", "read", "map", {}, true, true},
        {"toolbox", "", catalogue, none, "", "other", "run", {}},
        {"vision", "", other, none, "", "other", "inspect", {}},

        // Of a provider, and of older conversations.
        {"exa_search", "query", web_search, none, "", "search", "run", {}, false, false, "web_search"},
        {"perplexity_search", "query", web_search, none, "", "search", "run", {}, false, false, "web_search"},
        {"parallel_search", "query", web_search, none, "", "search", "run", {}, false, false, "web_search"},
        {"web_search_preview", "query", web_search, none, "", "other", "run", {}},
        {"google_search", "query", web_search, none, "", "other", "run", {}},
        {"run_command", "command", command, none, "bash", "execute", "run", {}},
        {"terminal", "", other, none, "", "execute", "run", {}},
        {"skill", "", other, none, "", "other", "run", {"Skill"}},
    };
    return kTools;
}

const ToolFacts* facts_of(std::string_view tool) {
    const auto all = tool_facts();
    // Compares the exact name alone: read_file is found, but its foreign name Read gives null.
    const auto found = std::ranges::find(all, tool, &ToolFacts::name);
    return found == all.end() ? nullptr : &*found;
}

std::string_view shown_tool_name(std::string_view tool) {
    const ToolFacts* facts = facts_of(tool);
    // exa_search becomes web_search, while shell, which has no shown_as, and unknown names come
    // back as they were. In that case the result is the caller's own view and lives no longer than
    // its text.
    return facts && !facts->shown_as.empty() ? facts->shown_as : tool;
}

}  // namespace zelk::conversation
