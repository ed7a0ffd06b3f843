/*
 * Finds the skill somebody names and, if there is none or more than one, words the answer for the
 * model. `find_skill` yields a skill or a trouble, and `words_for_trouble` turns that trouble,
 * with the same list and name, into text. Names and locations are escaped before they are
 * measured, since escaping makes them longer and the limit is on the final bytes. Long ones are
 * shortened, and where even that leaves no room a fixed sentence without them is used.
 */
#include "engine/extensions/skills/skill_lookup.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/counted.h"
#include "base/text/display.h"
#include "engine/extensions/skills/skill_words.h"

namespace zelk::extensions {
namespace {

using Trouble = FoundSkill::Trouble;

// Shortens escaped text to `most` bytes and marks a cut with three dots. The dots come on top of
// `most`, so callers set three bytes aside for them.
struct Clipped {
    Clipped(std::string escaped, size_t most) : text(std::move(escaped)) {
        const std::string_view some = escaped_prefix(text, most);
        // Has to be known before the resize, after which both sizes are equal.
        const bool cut = some.size() < text.size();
        text.resize(some.size());
        if (cut) text += "...";
    }
    std::string text;
};

std::string ambiguous(const Skills& skills, const std::string& name, uint64_t most) {
    constexpr std::string_view kRetry =
        "-byte tool-result limit. Refresh available skills and retry with an advertised name and location.";
    const auto twins = static_cast<size_t>(
        std::ranges::count_if(skills.told, [&](uint32_t place) { return skills.all[place].name == name; }));
    // Leaving locations out makes the ending much longer than the plain full stop, so its length
    // depends on how many are listed.
    auto ending = [&](size_t listed) {
        const size_t left = twins - listed;
        if (left == 0) return std::string(".");
        return fmt::format("; {} omitted by the {}{}", counted(left, "additional advertised location"), most,
                           kRetry);
    };
    std::string text = "Skill \"" + escape_markup(name) +
                       "\" is ambiguous. Retry with the name and one advertised location: ";
    size_t listed = 0;
    for (const uint32_t place : skills.told) {
        const Skill& skill = skills.all[place];
        if (skill.name != name) continue;
        const std::string one = (listed ? ", \"" : "\"") + escape_markup(skill.location) + "\"";
        // Counts the ending the text would need if this location were the last one listed. So the
        // text fits wherever the loop stops.
        if (text.size() + one.size() + ending(listed + 1).size() > most) break;
        text += one;
        ++listed;
    }
    if (listed > 0) return text + ending(listed);
    return fmt::format(
        "Requested skill name is ambiguous; all {} advertised locations were omitted by the {}{}", twins,
        most, kRetry);
}

std::string not_found(const std::string& name, uint64_t most) {
    constexpr std::string_view kBefore = "Skill \"";
    constexpr std::string_view kAfter =
        "\" not found. Refresh available skills and retry with an advertised name.";
    constexpr size_t kFrame = kBefore.size() + kAfter.size();
    // With no more room than the frame and the dots, nothing of the name could be shown. Returning
    // here also keeps the subtractions below from wrapping around.
    if (most <= kFrame + 3)
        return "Skill not found. Refresh available skills and retry with an advertised name.";
    std::string escaped = escape_markup(name);
    // The frame is 79 bytes. At a limit of 100, a name of up to 21 bytes stays whole, and a longer
    // one gets 18 and the dots.
    const size_t room = escaped.size() <= most - kFrame ? escaped.size() : most - kFrame - 3;
    return std::string(kBefore) + Clipped(std::move(escaped), room).text + std::string(kAfter);
}

std::string at_location(const SkillName& wanted, std::string_view middle, std::string_view after,
                        std::string_view otherwise, uint64_t most) {
    const size_t frame = middle.size() + after.size() + 13;  // 7 before, and two cuts
    if (frame >= most) return std::string(otherwise);
    std::string name = escape_markup(wanted.name), location = escape_markup(wanted.location);
    // The name is served first, with at most 256 bytes, and the location gets the rest. With room
    // for 300 and a name of 400, that is 256 and 44.
    const size_t room = most - frame, of_name = std::min({room, name.size(), size_t{256}});
    return "Skill \"" + Clipped(std::move(name), of_name).text + std::string(middle) +
           Clipped(std::move(location), room - of_name).text + std::string(after);
}

}  // namespace

FoundSkill find_skill(const Skills& skills, const SkillName& wanted) {
    // A location decides alone and is looked up among all skills, also those the model isn't told
    // of. A name that doesn't fit it is a trouble of its own, not a reason to search by name.
    if (!wanted.location.empty()) {
        const auto found = std::ranges::find_if(skills.all, [&](const Skill& skill) {
            return skill.location == wanted.location || skill.folder == wanted.location;
        });
        if (found == skills.all.end()) return {nullptr, Trouble::not_found};
        if (!wanted.name.empty() && found->name != wanted.name) return {nullptr, Trouble::other_name};
        // Points into `skills.all`, so it holds only as long as that list is neither changed nor
        // destroyed.
        return {&*found, Trouble::none};
    }
    FoundSkill found{nullptr, Trouble::not_found};
    for (const uint32_t place : skills.told) {  // a copy makes nothing unclear
        const Skill& skill = skills.all[place];
        if (skill.name != wanted.name) continue;
        // A second match takes back the first, so the caller never gets one of several by chance.
        if (found.skill) return {nullptr, Trouble::ambiguous};
        found = {&skill, Trouble::none};
    }
    return found;
}

std::string words_for_trouble(const Skills& skills, const SkillName& wanted, Trouble trouble, uint64_t most) {
    if (trouble == Trouble::ambiguous) return ambiguous(skills, wanted.name, most);
    // Without a location `find_skill` can't report `other_name`, so only the name is left to speak
    // of.
    if (wanted.location.empty()) return not_found(wanted.name, most);
    if (trouble == Trouble::other_name)
        return at_location(
            wanted, "\" does not match the skill advertised at location \"",
            "\". Refresh available skills and retry with the advertised name and location.",
            "Skill name and location do not match one advertised skill. Refresh available skills and retry "
            "with the advertised name and location.",
            most);
    return at_location(wanted, "\" was not found at advertised location \"",
                       "\". Refresh available skills and retry with an advertised name and location.",
                       "Skill was not found at the advertised location. Refresh available skills and retry "
                       "with an advertised name and location.",
                       most);
}

}  // namespace zelk::extensions
