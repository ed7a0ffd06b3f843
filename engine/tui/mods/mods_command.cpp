/*
 * Runs /mods as zelk's own "mod" command, and gives the palette its verbs with the installed mods
 * behind them. The typed text is split as a shell would do it, then the desk that the face keeps
 * starts the command as a job.
 */
#include "engine/tui/mods/mods_command.h"

#include <algorithm>
#include <string>

#include "base/crypto/random.h"
#include "base/text/cut.h"
#include "engine/config/mods/installed.h"
#include "engine/policy/shell_tokens.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/own_command.h"
#include "engine/tui/mcp/mcp_commands.h"
#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {
namespace {

class ModsDesk {
public:
    explicit ModsDesk(Face& face) : face_(face), jobs_(face.loop) {}

    void run(const std::vector<std::string>& words) {
        OwnCommand command{.about = "mods", .words = {"mod"}, .in_session = {}};
        command.words.insert(command.words.end(), words.begin(), words.end());
        // Drawn once for the desk, so all of its runs pass the same value.
        command.environment = {"ZELK_MODS_IN_SESSION=" + session_};
        command.at_once = true;
        // The flag is ignored: the MCP desk looks again however the command ended.
        command.ended = [this](bool) { face_.kept<McpDesk>().look_again(); };
        run_own_command(face_, jobs_, std::move(command));
    }

private:
    Face& face_;
    // What was shown here may be installed by a "--yes" from here.
    const std::string session_ = random_hex(16);
    Jobs jobs_;
};

}  // namespace

void run_mods(Face& face, std::string_view typed) {
    const auto words = policy::shell_tokens(typed);
    // Nothing is started for a line that can't be split.
    if (!words)
        return say(face.agents.shown(), Notice::Tone::error, "mods",
                   "/mods: that command line has an unmatched quote or a character zelk does not take here.");
    face.kept<ModsDesk>().run(*words);
}

std::vector<PaletteWord> mods_words(Face&) {
    // goes_on marks the verbs that need something behind them, so tab adds a blank there. "update"
    // also works alone and goes without it.
    std::vector<PaletteWord> words{
        {.name = "list", .detail = "installed mods"},
        {.name = "show", .detail = "what a mod brings", .goes_on = true},
        {.name = "add", .detail = "install from a folder or git URL", .goes_on = true},
        {.name = "update", .detail = "one mod, or every one"},
        {.name = "enable", .detail = "switch a mod on", .goes_on = true},
        {.name = "disable", .detail = "switch a mod off", .goes_on = true},
        {.name = "remove", .detail = "remove a mod", .goes_on = true}};
    // A folder that can't be opened counts as one without mods. If its names can't be read, the
    // verbs are still offered by themselves.
    auto folder = config::mods::open_mods(config::mods::mods_folder());
    auto names = folder ? folder->names() : std::vector<std::string>();
    if (!names) return words;
    std::ranges::sort(*names);
    for (std::string name : *names) {
        // A mod that is switched off carries kOff at the end of its name. That is cut off before
        // the name is checked and shown.
        const bool off = name.ends_with(config::mods::kOff);
        if (off) name.resize(name.size() - config::mods::kOff.size());
        if (!config::mods::is_mod_name(name)) continue;
        for (PaletteWord& verb : words)
            if (is_one_of(verb.name, {"show", "update", "remove", off ? "enable" : "disable"}))
                verb.next.push_back({.name = name, .detail = off ? "off" : "on"});
    }
    return words;
}

}  // namespace zelk::tui
