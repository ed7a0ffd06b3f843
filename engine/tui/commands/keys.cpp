/*
 * Ties the program's own keys to what they do, and gathers the errands that run beside a turn.
 * find_key turns a pressed key into a chord and looks it up in kKeys. stop_errand and errand_news
 * each go through their sources in a fixed order and end at the first that has something.
 */
#include "engine/tui/commands/keys.h"

#include <algorithm>
#include <iterator>

#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/paster.h"
#include "engine/tui/commands/agent_commands.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/commands/permission_commands.h"
#include "engine/tui/commands/session_commands.h"
#include "engine/tui/commands/shortcuts.h"
#include "engine/tui/diagnostics/report_commands.h"
#include "engine/tui/hooks/hook_desk.h"
#include "engine/tui/hooks/trust_command.h"
#include "engine/tui/transcript/whole_conversation.h"
#include "engine/tui/updates/update_restart.h"

namespace zelk::tui {
namespace {

constexpr config::KeyChord ctrl(char key) { return {.key = static_cast<unsigned char>(key), .ctrl = true}; }
constexpr config::KeyChord kShiftTab{.named = true, .key = 1, .shift = true};
// The key is given by its index in key_names, so a change of order there stops the build here.
static_assert(config::key_names[kShiftTab.key] == "tab");

// An entry without a use has a reserved chord, described in config/shortcuts.h. Only those with a
// true at the end also work over any menu.
constexpr KeyEntry kKeys[] = {
    {ctrl('o'), open_whole_conversation, {}, true},
    {ctrl('v'),
     [](Face& face) {
         // Over a menu only text is wanted, since an image would have no place there.
         face.paster.paste(face.layers.menu_open() ? Paster::Wanted::text
                                                   : Paster::Wanted::whatever_is_there);
     },
     "pastes an image or a text from the clipboard", true},
    {ctrl('p'), open_model_menu},
    {ctrl('x'), open_agents_menu},
    {ctrl('t'), next_effort},
    {ctrl('g'), restart_for_update},
    {{.key = 'r', .super = true}, look_at_all_sessions, "finds a session of any folder"},
    {kShiftTab, next_mode, "changes the permission mode"},
    {ctrl('z'), [](Face& face) { face.screen.suspend(); }, "suspends zelk; fg brings it back"},
    {ctrl('l'), [](Face& face) { face.screen.repaint_all(); }, "draws the screen anew"},
};

// Each stops its own errand and returns whether there was one to stop.
constexpr bool (*kErrands[])(Face&) = {
    [](Face& face) { return Accounts(face, face.agents.shown_id()).stop_preparing(); },
    [](Face& face) { return face.kept<AccountDesk>().stop(); },
};

}  // namespace

// any_of ends at the first true, so one call stops one errand, and account preparation comes
// before the account desk.
bool stop_errand(Face& face) {
    return std::ranges::any_of(kErrands, [&](auto stop) { return stop(face); });
}

// One piece of news at a time: hooks come before trust, and trust before the trace.
std::string errand_news(Face& face) {
    std::string news = face.kept<HookDesk>().news();
    if (news.empty()) news = trust_news(face);
    return news.empty() ? trace_news(face) : news;
}

std::span<const KeyEntry> keys() { return kKeys; }

// A key that has no chord is never looked up. The pointer leads into kKeys and stays good.
const KeyEntry* find_key(const Key& key) {
    const auto chord = chord_of(key);
    const auto* found = chord ? std::ranges::find(kKeys, *chord, &KeyEntry::chord) : std::end(kKeys);
    return found == std::end(kKeys) ? nullptr : found;
}

}  // namespace zelk::tui
