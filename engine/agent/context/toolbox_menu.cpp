/*
 * Writes the list of skills, MCP servers and tools for the instructions, and the notes that later
 * say what changed. toolbox_menu runs first for a draft: it takes the menu from the turn records
 * or a compaction summary, and writes one only if it finds none, storing it with a hash in the
 * running turn's record. toolbox_news then compares the present contents with the hash of what the
 * model was told last. Both share the draft's ToldToolbox. Without a toolbox the model gets a
 * plain list of skills, or nothing in small talk.
 */
#include "engine/agent/context/toolbox_menu.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

#include "base/crypto/hash.h"
#include "base/files/resolve_path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/state.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/turn/running_turn.h"
#include "engine/extensions/skills/skill_list_text.h"
#include "engine/extensions/skills/skill_words.h"
#include "engine/tools/offering.h"
#include "engine/tools/toolbox/contents.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::agent {
namespace {

using config::ContextLimitName;

constexpr size_t kMostItems = 60, kMostDescribed = 100, kMostMenu = 32768, kMostNamed = 3582;
constexpr uint64_t kNoLimit = 64 << 20;

struct Kind {
    std::string_view heading, word, many;
};
// The order is that of the lists in Items, and code below relies on it by index: 0 for skills, 1
// for servers, 2 for tools.
constexpr Kind kKinds[] = {
    {"Skills", "skill", "skills"}, {"MCP servers", "mcp_server", "MCP servers"}, {"Tools", "tool", "tools"}};
struct Item {
    std::string_view name, description, location;  // the last only where the name alone isn't enough
};
using Items = std::array<std::vector<Item>, std::size(kKinds)>;  // of contents that outlive them

Items items_of(const tools::ToolboxContents& contents) {
    Items items;
    std::map<std::string_view, size_t> named;
    // Counted before any entry is written, so that all bearers of a shared name get their
    // location, the first one too. A name that occurs once gets none.
    for (const extensions::Skill* skill : contents.skills) ++named[skill->name];
    for (const extensions::Skill* skill : contents.skills)
        items[0].push_back({skill->name, skill->description,
                            named[skill->name] > 1 ? std::string_view(skill->location) : ""});
    for (const std::string& server : contents.servers) items[1].push_back({server, {}, {}});
    for (const tools::ToolRef& tool : contents.tools)
        items[2].push_back({tool->definition.name, tool->definition.description, {}});
    return items;
}

bool is_empty(const Items& items) { return std::ranges::all_of(items, &std::vector<Item>::empty); }

// Covers kinds and names in their order, not descriptions or locations, so an edited description
// doesn't count as a change. The zero byte after each part keeps neighbours apart: "ab", "c" is
// other input than "a", "bc".
uint64_t hash_of(const Items& items) {
    std::string names;
    for (size_t kind = 0; kind < items.size(); ++kind)
        for (const Item& item : items[kind])
            names.append(kKinds[kind].word).append(1, '\0').append(item.name).append(1, '\0');
    return stable_hash(names);
}

// The first sentence, or as much of it as there is room for.
std::string described(std::string_view text, size_t most) {
    constexpr std::string_view kWhite = " \t\r\n\v\f";
    text = trim(text, kWhite);
    // A period counts only at the end or before white space: "Reads v1.2 files. Then more."
    // becomes "Reads v1.2 files."
    for (size_t at = text.find('.'); at != text.npos; at = text.find('.', at + 1))
        if (at + 1 == text.size() || is_white_space(static_cast<unsigned char>(text[at + 1]))) {
            text = text.substr(0, at + 1);
            break;
        }
    std::string_view some = text;
    if (text.size() > most) {
        some = utf8_prefix(text, most);
        const size_t blank = some.find_last_of(kWhite);
        // Goes back to a whole word unless that costs half of the text or more: with the last
        // blank at byte 20 of 100, the cut stays inside the word.
        if (blank != some.npos && blank > some.size() / 2) some = some.substr(0, blank);
        while (!some.empty() && std::string_view(",;: \t\r\n\v\f").contains(some.back()))
            some.remove_suffix(1);
    }
    // Escaped after the cut, so that no entity is split. The line may thus be longer than `most`;
    // fitted_menu measures the menu as it is written.
    std::string line = escape_markup(collapse_white_space(some));
    return line.empty() || some.size() == text.size() || some.ends_with('.') ? line : line + "…";
}

constexpr std::string_view kIntro =
    "Skills, MCP servers, and tools you can use through the toolbox tool are listed below; they are not in "
    "your tool list.\n"
    "With toolbox, open a name to read a skill or see a tool's arguments, search for what you need, or run a "
    "tool. To use an MCP server, search it with its name as server, then run what you find.\n"
    "Use named skills and clearly matching skills before substantive work, and read a selected skill "
    "completely, including its required references. A listed server is not a reason to use MCP.\n";
constexpr std::string_view kFromCommands =
    "When an MCP tool's result would be large or needs filtering, run it from a shell command instead: zelk "
    "mcp call TOOL_NAME '<JSON arguments>' > FILE. Only what the command prints returns to you. It works "
    "until that command ends, also after the shell call returns.\n";
constexpr std::string_view kEnd = "</toolbox>\n";

std::string write_menu(const Items& items, size_t most_items, size_t most_described) {
    std::string menu(kIntro);
    if (!items[1].empty()) menu += kFromCommands;
    menu += "<toolbox>\n";
    for (size_t kind = 0; kind < items.size(); ++kind) {
        const std::vector<Item>& all = items[kind];
        if (all.empty()) continue;
        menu.append(kKinds[kind].heading).append("\n");
        for (const Item& item : all | std::views::take(most_items)) {
            menu += "- " + escape_markup(item.name);
            if (!item.location.empty()) menu += " (open as " + escape_markup(item.location) + ")";
            const std::string about = most_described ? described(item.description, most_described) : "";
            if (!about.empty()) menu += ": " + about;
            menu += '\n';
        }
        // Entries beyond `most_items` are counted, not named: 2000 skills with 60 shown leave "and
        // 1940 more skills".
        if (all.size() > most_items)
            menu += fmt::format("- and {} more {}: find them with toolbox search\n", all.size() - most_items,
                                kKinds[kind].many);
    }
    return menu.append(kEnd);
}

// As it fits: descriptions go first, then the last entries. `cut`: whether something had to.
std::string fitted_menu(const Items& items, uint64_t most, bool& cut) {
    size_t most_items = kMostItems, most_described = kMostDescribed;
    std::string menu = write_menu(items, most_items, most_described);
    // Steps for a menu that stays too big: descriptions of 100, 50, 25 and 0 bytes, then 30, 15,
    // 7, 3, 1 and 0 entries for each kind. Each step writes the menu anew, so the count of further
    // entries stays right.
    while (menu.size() > most && most_items > 0) {
        cut = true;
        if (most_described == 0)
            most_items /= 2;
        else
            most_described = most_described / 2 < 25 ? 0 : most_described / 2;
        menu = write_menu(items, most_items, most_described);
    }
    if (menu.size() <= most) return menu;
    // Even without entries it is too long. The rest is cut after a whole line and closed again,
    // but only if the opening tag is still in it; otherwise the model gets no menu at all.
    const size_t line = most < kEnd.size() ? menu.npos : menu.rfind('\n', most - kEnd.size());
    if (line == menu.npos || line < menu.find("<toolbox>")) return {};
    return menu.substr(0, line + 1).append(kEnd);
}

struct Budget {
    uint64_t bytes{};
    bool in_characters{};
    std::string words{};  // for the person: what it is, and who set it
};
Budget budget_of(const RunningTurn& turn) {
    constexpr auto kName = ContextLimitName::skill_catalog_bytes;
    const auto now = turn.session.settings->now();
    const auto limit = config::context_limit(now->settings.context_limits, kName);
    Budget budget{.bytes = limit.most(kNoLimit)};
    const uint64_t window = turn.model.info.context_window.value_or(0);
    const bool standard = limit.from == config::ContextLimit::From::default_;
    // A limit that nobody set follows the context window: 200'000 gives 4 * 4'000 = 16'000 bytes,
    // 3'000 gives 240. An unknown window gives 8000.
    if (standard) budget.bytes = window ? 4 * std::max<uint64_t>(1, window / 50) : 8000;
    budget.words = config::context_limit_notice(kName, limit, budget.bytes);
    budget.in_characters = standard && window == 0;
    // Needs the word in the notice: without it, find gives npos and replace throws
    // std::out_of_range.
    if (budget.in_characters) budget.words.replace(budget.words.find("bytes"), 5, "characters");
    return budget;
}

// The toolbox is looked into many times in a session, so a text is reported only the first time.
void notify(RunningTurn& turn, std::string text) {
    if (context_memory(turn.session).first_time(text))
        turn.host.report(SessionText{SessionText::Kind::aside, std::move(text), "context", {}});
}

std::string were(size_t count, std::string_view things) {
    return fmt::format("{} {}{}", count, things, count == 1 ? " was" : "s were");
}

// How long a description may be, where a person wants something else than the standard.
std::optional<uint64_t> most_described(const RunningTurn& turn) {
    const auto now = turn.session.settings->now();
    const auto limit = context_limit(now->settings.context_limits, ContextLimitName::skill_description_bytes);
    if (limit.from == config::ContextLimit::From::default_) return std::nullopt;
    return limit.most(kNoLimit);
}

void tell_clipped(RunningTurn& turn, size_t clipped) {
    constexpr auto kName = ContextLimitName::skill_description_bytes;
    if (clipped == 0) return;
    const auto limit = context_limit(turn.session.settings->now()->settings.context_limits, kName);
    notify(turn, were(clipped, "skill description") + " cut to " +
                     context_limit_notice(kName, limit, limit.most(kNoLimit)));
}

void clip_skills(RunningTurn& turn, std::vector<Item>& skills) {
    const auto most = most_described(turn);
    size_t clipped = 0;
    for (Item& skill : skills) {
        // Without a limit that a person set, kNoLimit leaves practically every description whole.
        // The cut only narrows the view; the text itself stays in the toolbox's contents.
        const std::string_view some = utf8_prefix(skill.description, most.value_or(kNoLimit));
        if (some.size() == skill.description.size()) continue;
        skill.description = some;
        ++clipped;
    }
    tell_clipped(turn, clipped);
}

bool has_toolbox(const RunningTurn& turn) {
    const tools::ToolRef toolbox = tools::find_tool(turn.session.setup.tools, tools::kToolbox);
    const auto access = turn.session.access->now();
    return toolbox && !turn.order.small_talk &&
           tools::where_offered(*toolbox, nullptr, access->rules, access->mode) == tools::Offered::in_request;
}

tools::ToolboxContents look_inside(RunningTurn& turn) {
    const AgentSession& session = turn.session;
    tools::ToolboxContents contents =
        tools::toolbox_contents(session.setup.tools, session.workshop, *session.access->now());
    for (std::string& notice : contents.notices) notify(turn, std::move(notice));
    return contents;
}

// For a model without a toolbox.
std::string skill_list(RunningTurn& turn) {
    constexpr size_t kMostLeftOut = 8, kMostOfName = 256;
    const tools::ToolboxContents contents = look_inside(turn);
    const Budget budget = budget_of(turn);
    const std::string& workspace = turn.session.setup.workspace_root;
    const extensions::SkillListText list =
        skill_list_text(*contents.folder, real_path(workspace).value_or(workspace),
                        {budget.bytes, budget.in_characters, most_described(turn)});
    tell_clipped(turn, list.clipped);
    if (list.shortened)
        notify(turn, were(list.shortened, "skill description") + " shortened to fit " + budget.words);
    if (const size_t count = list.left_out.size()) {
        std::string names;
        // Names up to eight, each escaped and cut by itself; ten skills left out end in "+2 more".
        for (size_t i = 0; i < std::min(count, kMostLeftOut); ++i)
            names.append(i ? ", " : "").append(cut_end(escape_markup(list.left_out[i]), kMostOfName, "..."));
        if (count > kMostLeftOut) names += fmt::format(", +{} more", count - kMostLeftOut);
        notify(turn, fmt::format("{} left out of the list for the model ({}) to fit {}", were(count, "skill"),
                                 names, budget.words));
    }
    return extensions::tag_for_problems(contents.folder->problems) + list.text;
}

uint64_t compactions(const History& history) {
    for (const auto& entry : std::views::reverse(history))
        if (auto* summary = std::get_if<CompactedSummary>(entry.get())) return summary->compaction_count;
    return 0;
}

// As the conversation has it. A compaction keeps the menu, but of this turn's notes none.
ToldToolbox told_toolbox(const RunningTurn& turn) {
    ToldToolbox told;
    std::optional<uint64_t> noted;
    // Called from the newest record to the oldest. The first note found counts, as it is the last
    // thing the model was told, and the search ends at the first menu. A note in the running
    // turn's record is passed over if a compaction came after it, since the count stored with it
    // no longer agrees.
    auto take = [&](const TurnRecord& record) {
        const bool gone = &record == &turn.log.record.execution &&
                          record.toolbox_noted_compactions != compactions(turn.session.dialogue.history);
        if (!noted && !gone) noted = record.toolbox_noted_hash;
        if (record.toolbox_menu_hash) told = {record.toolbox_menu, *record.toolbox_menu_hash, 0};
        return told.menu.has_value();
    };
    if (!take(turn.log.record.execution)) {
        // A summary ends the search whether or not a menu can be read from it; if not,
        // toolbox_menu writes a new one.
        for (const auto& entry : std::views::reverse(turn.session.dialogue.history)) {
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                auto state = read_compaction_state(summary->summary);
                if (state && state->toolbox_menu_hash)
                    told = {std::move(state->toolbox_menu), *state->toolbox_menu_hash, 0};
                break;
            }
            if (take(std::get<conversation::Turn>(*entry).execution)) break;
        }
    }
    // Without a note, the model knows what the menu lists. A menu with hash A and a later note
    // with hash B give known = B.
    told.known = noted.value_or(told.in_menu);
    return told;
}

std::string changed_text(const Items& items) {
    if (is_empty(items))
        return "The toolbox is now empty: nothing the toolbox menu above lists can be opened or run.\n";
    std::string text =
        "The toolbox now holds something other than the toolbox menu above lists. This is what it holds now, "
        "by name; open any of them with toolbox:\n";
    for (size_t kind = 0; kind < items.size(); ++kind) {
        if (items[kind].empty()) continue;
        std::string names;
        size_t written = 0;
        for (const Item& item : items[kind]) {
            const std::string name = (written ? ", " : "") + escape_markup(item.name);
            // Stops at the first name that would pass the limit; it and those after it are only
            // counted. If even the first is too long, the line has just the count.
            if (names.size() + name.size() > kMostNamed) break;
            names += name;
            ++written;
        }
        text.append(kKinds[kind].heading).append(": ").append(names);
        if (const size_t more = items[kind].size() - written)
            text += fmt::format("{}and {} more: find them with toolbox search", written ? ", " : "", more);
        text += '\n';
    }
    return text;
}

}  // namespace

std::string toolbox_menu(RunningTurn& turn) {
    ToldToolbox& told = turn.draft.toolbox;
    // Stays empty on the return below, which is how toolbox_news knows that it has nothing to
    // compare.
    told = {};
    if (!has_toolbox(turn)) return turn.order.small_talk ? std::string() : skill_list(turn);
    told = told_toolbox(turn);
    // Returned word for word even if the toolbox has changed since: another text would make the
    // provider's cached start of the request useless. toolbox_news tells the difference.
    if (told.menu) return *told.menu;

    const tools::ToolboxContents contents = look_inside(turn);
    Items items = items_of(contents);
    clip_skills(turn, items[0]);
    const Budget budget = budget_of(turn);
    bool cut = false;
    // An empty toolbox still gets a menu, though one without a list. It counts as written, so what
    // is added later comes as a note and not as a new menu.
    told.menu = is_empty(items) ? "" : fitted_menu(items, std::min<uint64_t>(budget.bytes, kMostMenu), cut);
    told.menu->insert(0, extensions::tag_for_problems(contents.folder->problems));
    // Hash of all entries, also those that fitted_menu left out: a cut alone never leads to a
    // note.
    told.in_menu = told.known = hash_of(items);
    if (cut) notify(turn, "The list of skills and tools for the model was cut to fit " + budget.words);
    trace("toolbox", "menu bytes={} cut={}", told.menu->size(), cut);
    TurnRecord& record = turn.log.record.execution;
    record.toolbox_menu = *told.menu;
    record.toolbox_menu_hash = told.in_menu;
    return *told.menu;
}

std::string toolbox_news(RunningTurn& turn) {
    ToldToolbox& told = turn.draft.toolbox;
    if (!told.menu) return {};
    const tools::ToolboxContents contents = look_inside(turn);
    const Items items = items_of(contents);
    const uint64_t now = hash_of(items);
    // Compares and remembers in one step, so the next call in the same draft is quiet. Only the
    // last state told counts: a toolbox that changes and then changes back gives two notes.
    if (std::exchange(told.known, now) == now) return {};
    turn.log.record.execution.toolbox_noted_hash = now;
    // Lets told_toolbox see whether a compaction has since removed the note.
    turn.log.record.execution.toolbox_noted_compactions = compactions(turn.session.dialogue.history);
    trace("toolbox", "the model is told of a change");
    return changed_text(items);
}

}  // namespace zelk::agent
