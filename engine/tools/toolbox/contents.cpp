/*
 * Gathers what an agent's toolbox holds and ranks the agent's own tools by the words of a search.
 * toolbox_contents reads the present state of the workshop's skills, servers and settings, each of
 * which may be missing; find_tools then works on a list of tools such as the one it returns.
 */
#include "engine/tools/toolbox/contents.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "engine/extensions/catalog_search.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/extensions/skills/skill_words.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/offering.h"

namespace zelk::tools {
namespace {

using extensions::mcp::Held;

// A word between letters or digits is part of another one.
bool has_word(std::string_view text, std::string_view word) {
    auto joins = [](char c) { return is_letter_or_digit(static_cast<unsigned char>(c)); };
    // Finds "file" in "read_file", because an underscore doesn't join, but not in "profile".
    // Adding to the position, rather than subtracting the word's size, keeps a word longer than
    // the text from wrapping around.
    for (size_t at = 0; at + word.size() <= text.size(); ++at) {
        const size_t end = at + word.size();
        if (equal_ignoring_case(text.substr(at, word.size()), word) && (at == 0 || !joins(text[at - 1])) &&
            (end == text.size() || !joins(text[end])))
            return true;
    }
    return false;
}

}  // namespace

ToolboxContents toolbox_contents(const ToolSet& own, const Workshop& workshop,
                                 const policy::Permissions& permissions) {
    ToolboxContents contents;
    // The skill pointers filled in below point into this object, so it has to be kept for as long
    // as they are used.
    contents.folder = workshop.skills ? workshop.skills->now() : std::make_shared<extensions::Skills>();
    const extensions::Skills& skills = *contents.folder;
    for (const uint32_t place : skills.told) contents.skills.push_back(&skills.all[place]);
    if (std::string words = extensions::words_for_problems(skills.problems); !words.empty())
        contents.notices.push_back(std::move(words));
    if (skills.untold > 0)
        contents.notices.push_back(
            fmt::format("{} skill{} left out because {} can't be shown to the model safely", skills.untold,
                        skills.untold == 1 ? " was" : "s were",
                        skills.untold == 1 ? "its name or path" : "their names or paths"));
    if (const auto catalog = workshop.servers ? workshop.servers->catalog() : nullptr)
        for (const auto& state : catalog->servers().states())
            if (state.entry.held == Held::no || state.entry.held == Held::missing_variable)
                contents.servers.push_back(state.entry.name);
    std::ranges::sort(contents.servers);
    const auto settings = workshop.settings ? workshop.settings->now() : nullptr;
    // Each reference shares ownership of the whole set while pointing at one tool in it, so the
    // tool outlives a change of sets. A null set adds nothing.
    for (size_t i = 0; own && i < own->size(); ++i)
        if (where_offered((*own)[i], settings ? &settings->settings : nullptr, permissions.rules,
                          permissions.mode) == Offered::in_toolbox)
            contents.tools.emplace_back(own, &(*own)[i]);
    return contents;
}

std::vector<ToolRef> find_tools(const std::vector<ToolRef>& tools, std::string_view words) {
    struct Hit {
        ToolRef tool;
        bool named{};
        unsigned in_name{}, all{};
    };
    const Texts asked = extensions::distinct_words(words);
    std::vector<Hit> hits;
    for (const ToolRef& tool : tools) {
        const ToolDefinition& about = tool->definition;
        Hit hit{.tool = tool, .named = extensions::mentions(words, about.name)};
        const std::string description = lower_ascii(about.description);
        for (const std::string& word : asked) {
            // In the name only a whole word counts, while in the description any part of one does.
            // A word found in both adds one to "all", not two.
            const bool in_name = has_word(about.name, word);
            hit.in_name += in_name;
            hit.all += in_name || description.contains(word);
        }
        if (hit.named || hit.all > 0) hits.push_back(std::move(hit));
    }
    // Tools that the words mention by name come first, then those that match more words, then
    // those with more of them in the name. For "read file", read_file goes before a tool that has
    // both words only in its description. Equal ones keep their order, as the sort is stable.
    std::ranges::stable_sort(hits, [](const Hit& a, const Hit& b) {
        if (a.named != b.named) return a.named;
        return a.all != b.all ? a.all > b.all : a.in_name > b.in_name;
    });
    std::vector<ToolRef> found;
    for (Hit& hit : hits) found.push_back(std::move(hit.tool));
    return found;
}

}  // namespace zelk::tools
