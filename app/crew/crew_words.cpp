/*
 * Turns the crew's state into short texts for the person: who does what, which tool is at work,
 * how long and how much, and who wrote a message. The functions keep no state and return new
 * strings. Sentences go through translate with named places, so that a language can order the
 * words its own way.
 */
#include "app/crew/crew_words.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/crew/talk.h"
#include "background/crew/words.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::app {

using background::CrewRelay, background::CrewTeammate, background::RelayPass;

std::string mate_doing_text(const CrewRelay& relay) {
    if (!relay.step) return {};
    const background::RelayMate& mate = relay.mates[relay.step->mate];
    // Comes before the table, because a fix is told by whose finding is being fixed and not by the
    // role. Without a handoff that name is left empty.
    if (relay.step->pass == RelayPass::fix)
        return translate("{name} is fixing what {from} found",
                         {{"name", mate.name}, {"from", relay.handoff ? relay.handoff->from : ""}});
    // Indexed by the mate's kind: the order must stay that of the enum, and a new kind needs a
    // phrase here.
    constexpr Phrase kDoing[] = {"{name} is finding the code"_t,   "{name} is making the change"_t,
                                 "{name} is reviewing the diff"_t, "{name} is running the check"_t,
                                 "{name} is updating the docs"_t,  "{name} is checking the scope"_t};
    return translate(kDoing[static_cast<size_t>(mate.kind)], {{"name", mate.name}});
}

std::string tool_step_text(std::string_view tool, std::string_view target, std::string_view folder) {
    // With the folder "/home/a/work", "/home/a/work/docs/intro.md" becomes "docs/intro.md". The
    // slashes go too, so the rest doesn't look like a path from the root.
    if (!folder.empty() && target.starts_with(folder)) {
        target.remove_prefix(folder.size());
        while (target.starts_with('/')) target.remove_prefix(1);
    }
    // A command may have several lines; it is brought onto one and then cut, so that a long one
    // doesn't fill the page.
    const std::string subject = background::clip_chars(collapse_white_space(target), 90);
    struct Step {
        std::string_view tool;
        Phrase words;
    };
    constexpr Step kSteps[] = {
        {"shell", "Running {x}"_t},
        {"read_file", "Reading {x}"_t},
        {"file_outline", "Reading {x}"_t},
        {"read_tool_result", "Reading {x}"_t},
        {"edit_file", "Editing {x}"_t},
        {"write_file", "Editing {x}"_t},
        {"web_fetch", "Looking up {x}"_t},
        {"web_search", "Looking up {x}"_t},
        {"diff_files", "Comparing {x}"_t},
        {"grep_files", "Searching for {x}"_t},
        {"glob_files", "Searching for {x}"_t},
        {"find_symbol", "Searching for {x}"_t},
        {"regex_search", "Searching for {x}"_t},
    };
    const auto known = std::ranges::find(kSteps, tool, &Step::tool);
    if (known != std::end(kSteps)) return translate(known->words, {{"x", subject}});
    // A tool without a phrase shows its own name: "list_things" on "src" gives "list things src".
    // The trim drops the space left by an empty target.
    std::string words(tool);
    std::ranges::replace(words, '_', ' ');
    return std::string(trim(words + " " + subject));
}

// Parts of a second are dropped: 42900 gives "42s", 187000 gives "3m 07s". There are no hours, so
// 3600000 gives "60m 00s".
std::string crew_duration(uint64_t ms) {
    const uint64_t seconds = ms / 1000;
    return seconds < 60 ? fmt::format("{}s", seconds) : fmt::format("{}m {:02}s", seconds / 60, seconds % 60);
}

// 999 stays as it is, 1000 gives "1.0k" and 1500000 gives "1.5M".
std::string compact_count(uint64_t count) {
    if (count < 1000) return std::to_string(count);
    const bool millions = count >= 1'000'000;
    return fmt::format("{:.1f}{}", static_cast<double>(count) / (millions ? 1e6 : 1e3), millions ? "M" : "k");
}

// A message without a bot is the person's, or Zelk's if it was delegated. A bot's current name is
// looked up, so renaming a teammate renames its old messages as well.
std::string sender_name(const background::CrewMessage& message, const std::vector<CrewTeammate>& teammates) {
    if (!message.from_bot) return is_delegated(message) ? "Zelk" : translate("You");
    const auto known = std::ranges::find(teammates, *message.from_bot, &CrewTeammate::id);
    if (known != teammates.end()) return known->name;
    // The sender is no longer in the list, as after a removal: "crew:scout" is shown as "scout".
    std::string_view id = *message.from_bot;
    constexpr std::string_view kStart = "crew:";
    while (id.starts_with(kStart)) id.remove_prefix(kStart.size());
    return std::string(id);
}

}  // namespace zelk::app
