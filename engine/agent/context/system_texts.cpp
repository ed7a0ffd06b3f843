/*
 * Puts the system messages of a request in a fixed order and marks where the provider's cache may
 * end: after the base prompt, after the last of the optional texts, and on the hooks' start
 * context. Texts that are empty add no message. Project instructions live in the session's
 * ContextMemory, are read again only when they are no longer current, and pass their notices on to
 * the caller, each once in a session.
 */
#include "engine/agent/context/system_texts.h"

#include "base/text/utf8.h"
#include "engine/agent/context/base_prompt.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/config/profiles/find_profile.h"

namespace zelk::agent {
namespace {

constexpr std::string_view kProfiles =
    "Agent profiles for the subagent tool's profile, a child's tools, permission mode, model, and prompt. "
    "Name one only when the task needs it; without one the child starts in the main profile and gets from "
    "you anything it leaves unset:";

// "main" needs no line: it is what one starts in without a profile.
std::string profile_list(const std::string& workspace) {
    constexpr size_t kMostShown = 160;
    std::string list(kProfiles);
    const auto listed = config::list_profiles(config::ProfilePlaces::of(workspace));
    for (const config::AgentProfile& profile : listed.profiles) {
        if (profile.name == "main") continue;
        list += "\n- " + profile.name;
        if (profile.source == config::ProfileSource::mod) list += " (from mod " + profile.mod + ")";
        if (profile.source == config::ProfileSource::project) list += " (from this repository)";
        std::string described(utf8_prefix(profile.description, kMostShown));
        // Line breaks and other control characters become blanks, so that a description from a mod
        // or repository stays on the line of its own profile.
        for (char& c : described)
            if (static_cast<unsigned char>(c) < 0x21 || c == 0x7f) c = ' ';
        // Compares the uncut size: exactly 160 bytes get no dots, 161 do.
        list += ": " + described + (profile.description.size() > kMostShown ? "..." : "");
    }
    return list;
}

const std::string& project_instructions(AgentSession& session, const config::ContextLimits& limits,
                                        Texts& notices, const Cancel& cancel) {
    ContextMemory& memory = context_memory(session);
    // Without a change the text in the memory serves again. The reference that is returned points
    // into that memory, so a later reading replaces the text behind it.
    if (memory.instructions.examined.empty() || !still_current(memory.instructions)) {
        memory.instructions = session_instructions({.workspace_root = session.setup.workspace_root,
                                                    .limits = limits,
                                                    .keep = instructions_by_hooks(session, cancel)});
        memory.instructions_told = false;
        for (const std::string& notice : memory.instructions.notices)
            if (memory.first_time(notice)) notices.push_back(notice);
    }
    return memory.instructions.text;
}

}  // namespace

std::vector<SystemMessage> system_texts(AgentSession& session, const Texts& runtime_context,
                                        const std::string& toolbox_menu, Texts& notices,
                                        const Cancel& cancel) {
    std::vector<SystemMessage> messages;
    auto add = [&](std::string_view text) {
        if (!text.empty()) messages.push_back({.text = std::string(text)});
    };
    for (const std::string& text : runtime_context) add(text);
    bool has_client = session.setup.surface == Surface::acp || session.setup.surface == Surface::libzelk;
    // The session's own prompt goes before both built-in ones; a profile then gets the chosen one
    // as its base.
    const std::string_view base = !session.setup.base_prompt.empty() ? session.setup.base_prompt
                                  : has_client                       ? client_base_prompt()
                                                                     : terminal_base_prompt();
    add(session.setup.profile ? config::prompt_in_profile(*session.setup.profile, base) : std::string(base));
    messages.back().cache_breakpoint = true;  // what follows may change from turn to turn
    add(toolbox_menu);
    for (const std::string& text : session.setup.system_texts) add(text);
    if (session.team) add(profile_list(session.setup.workspace_root));
    const auto now = session.settings->now();
    if (now->settings.project_instructions)
        add(project_instructions(session, now->settings.context_limits, notices, cancel));
    // Falls on whichever text came last. With none after the base prompt, the same message is
    // marked a second time, which changes nothing.
    messages.back().cache_breakpoint = true;
    // Has a mark of its own, so that a different start context leaves the cached part before it
    // usable.
    if (std::string start = session.hooks ? session.hooks->start_context() : std::string(); !start.empty())
        messages.push_back({.text = std::move(start), .cache_breakpoint = true});
    return messages;
}

}  // namespace zelk::agent
