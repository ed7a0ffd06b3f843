/*
 * Writes the text that stands in a model's prompt for the compacted part of a conversation. Block
 * appends its sections to one string in reading order: what earlier compactions left, the turns,
 * the turn in progress, the notes, the capabilities used and the IDs of saved records. It then
 * escapes reserved tags and wraps the whole in one tag. replaced_ids and replaced_entries read out
 * of the notes which older entries a newer one supersedes, and summary_for_model picks the right
 * form for a stored summary.
 */
#include "engine/agent/compaction/block.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <utility>

#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "engine/conversation/reserved_tags.h"

namespace zelk::agent {
namespace {

// With 'T', 3 and 7 this gives "T3–T7". Equal ends, or a last one below the first, give the first
// ID alone.
std::string id_range(char letter, uint64_t first, uint64_t last) {
    if (first >= last) return fmt::format("{}{}", letter, first);
    return fmt::format("{0}{1}–{0}{2}", letter, first, last);
}

std::string numbered(std::string_view label, uint64_t number) {
    return number ? fmt::format("{} {}", label, number) : std::string(label);
}

// What models wrote may quote lines that look like the block's own headings. Moved in, they are only text: a
// web page must not speak as the person.
std::string told(std::string_view text) {
    // These are the starts of the headings written below, so a new section needs its first words
    // here as well. The match is by prefix: a line with "Userland" is moved too, which costs it
    // two spaces and nothing else.
    constexpr std::string_view kHeadings[] = {"User",       "Assistant", "Turn",       "Tools",
                                              "Its tools",  "Rules of",  "Facts of",   "Decisions",
                                              "Status and", "Earlier",   "Skills and", "Saved word"};
    std::string moved;
    for (size_t at = 0; at < text.size();) {
        // The end lies behind the line break, so breaks are copied along with their line. For
        // "ab\ncd" the ends are 3 and 5: without a further break npos is cut to the last index, 4,
        // and 1 is added. The loop runs only for text that isn't empty, so size() - 1 can't wrap.
        const size_t end = std::min(text.find_first_of("\r\n", at), text.size() - 1) + 1;
        const std::string_view line = text.substr(at, end - at);
        if (std::ranges::any_of(kHeadings, [&](std::string_view word) { return line.starts_with(word); }))
            moved += "  ";
        moved += line;
        at = end;
    }
    return moved;
}

class Block {
public:
    explicit Block(const CompactionState& state) : state_(state) {}

    std::string write() && {
        text_ =
            "This is the earlier part of this conversation, compacted. The user's messages and the "
            "assistant's final replies shown here are exact. What the assistant did in between is "
            "summarized, and each tool call has a line saying what it was and what it showed.\n\n";
        earlier();
        for (const CompactedTurn& turn : state_.turns) add(turn);
        if (state_.open) add(*state_.open);
        notes();
        used();
        // Asked of the state and not of text_, so a user's message that happens to quote such a
        // mark doesn't bring in this explanation.
        if (has_check_marks())
            text_ +=
                "A note or entry marked [check: ...] says something code could not confirm in the "
                "saved turns and tool calls; confirm it there before relying on it.\n";
        saved_records();
        // Escaped before the wrapper goes around it: a closing tag quoted in a message or note
        // can't end the block, while the real one stays intact.
        return fmt::format("<{0}>\n{1}</{0}>\n", conversation::kCompactedTag,
                           conversation::escape_reserved_tags(text_));
    }

private:
    void add(std::string_view heading, std::string_view text) {
        text_.append(heading).append(":\n").append(text).append("\n\n");
    }

    void earlier() {
        if (state_.ledger_count) {
            text_ +=
                "Earlier compactions are saved whole as " + id_range('L', 1, state_.ledger_count) +
                ", with their exact messages, notes and entries; open one with read_tool_result when the "
                "work needs it.";
            if (!state_.earlier.empty()) text_ += " In short:\n" + told(state_.earlier);
            text_ += "\n\n";
        } else if (!state_.earlier.empty()) {
            add("Earlier summary", told(state_.earlier));
        }
    }

    // The users' messages go in as they are, for they do speak as the person. What the assistant
    // wrote passes through told(), so that a line in it can't pass for a heading. Turn number 0
    // means no "Turn" line and labels without a number.
    void add(const CompactedTurn& turn) {
        if (turn.number) text_ += numbered("Turn", turn.number) + "\n";
        for (size_t i = 0; i < turn.users.size(); ++i)
            add(numbered("User", turn.number) + (i ? ", added while the assistant worked" : ""),
                turn.users[i]);
        if (!turn.work.empty()) add(numbered("Assistant", turn.number) + ", in between", told(turn.work));
        tools("Tools", turn);
        if (!turn.final.empty()) add(numbered("Assistant", turn.number) + ", final reply", told(turn.final));
    }

    void add(const OpenTurnNotes& turn) {
        text_ += "Turn in progress, whose first user message follows this:\n";
        for (const std::string& user : turn.users) add("User, added while the assistant worked", user);
        if (!turn.work.empty()) add("Assistant, in between so far", told(turn.work));
        tools("Its tools so far", turn);
    }

    void tools(std::string_view heading, const auto& turn) {
        if (!turn.tools.empty()) {
            text_.append(heading).append(":\n");
            // Of the earlier ones only their records are left.
            if (const uint64_t from = turn.tools.front().number; turn.first_tool && turn.first_tool < from)
                text_ += fmt::format("  {}\n", id_range('T', turn.first_tool, from - 1));
            for (const ToolNote& note : turn.tools)
                text_ += fmt::format("  T{} {}{}{}\n", note.number, note.line, note.why.empty() ? "" : ": ",
                                     told(note.why));
            text_ += "\n";
        } else if (turn.first_tool) {
            text_ += fmt::format("{}: {}\n\n", heading, id_range('T', turn.first_tool, turn.last_tool));
        }
    }

    void notes() {
        // The views point into state_.entries, which doesn't change while the block is written. An
        // ID without an entry is ignored, and if two entries replace the same one, the later of
        // them is named.
        std::map<std::string_view, std::string_view> replaced_by;
        for (const NotesEntry& entry : state_.entries)
            for (const std::string& id : replaced_entries(entry))
                for (const NotesEntry& old : state_.entries)
                    if (old.id == id) replaced_by[old.id] = entry.id;
        // The second part lists the first letters of the IDs that belong in a section, so "SO"
        // takes entries of both S and O.
        constexpr std::pair<std::string_view, std::string_view> kSections[] = {{"Rules of the session:", "R"},
                                                                               {"Facts of the session:", "F"},
                                                                               {"Decisions:", "D"},
                                                                               {"Status and open:", "SO"}};
        for (auto [heading, letters] : kSections) {
            bool open = false;
            for (const NotesEntry& entry : state_.entries) {
                if (entry.id.empty() || letters.find(entry.id.front()) == letters.npos) continue;
                // The heading is written with the first entry that fits, so a section without
                // entries leaves no trace.
                if (!std::exchange(open, true)) text_.append(heading).append("\n");
                text_ += told(entry.text);
                if (auto by = replaced_by.find(entry.id); by != replaced_by.end())
                    text_.append(" (replaced by ").append(by->second).append(")");
                text_ += "\n";
            }
            if (open) text_ += "\n";
        }
    }

    void used() {
        if (state_.used.empty()) return;
        text_ += "Skills and MCP tools used:\n";
        for (const UsedCapability& one : state_.used) {
            text_ += fmt::format("- {} {}: ", one.mcp ? "MCP tool" : "skill", one.name);
            text_ += one.calls == 1 ? fmt::format("1 call, T{}\n", one.first_tool)
                                    : fmt::format("{} calls, first T{}, last T{}\n", one.calls,
                                                  one.first_tool, one.last_tool);
        }
        text_ += "\n";
    }

    bool has_check_marks() const {
        auto marked = [](std::string_view text) { return text.find(" [check: ") != text.npos; };
        auto in_work = [&](const auto& turn) {
            return marked(turn.work) || std::ranges::any_of(turn.tools, marked, &ToolNote::why);
        };
        return std::ranges::any_of(state_.entries, marked, &NotesEntry::text) ||
               std::ranges::any_of(state_.turns, in_work) || (state_.open && in_work(*state_.open));
    }

    void saved_records() {
        if (!state_.saved) return;
        struct Group {
            std::string_view word;
            char letter;
            uint64_t count;
        };
        Texts groups, examples;
        // IDs are counted from 1. With 12 turns, 1 tool call and no earlier compaction the text
        // names "turns M1–M12 and tool call T1", with "M12 or T1" as examples; a count of 0 leaves
        // its group out.
        for (Group group : {Group{"turn", 'M', state_.turn_count}, Group{"tool call", 'T', state_.tool_count},
                            Group{"earlier compaction", 'L', state_.ledger_count}}) {
            if (!group.count) continue;
            groups.push_back(fmt::format("{}{} {}", group.word, group.count == 1 ? "" : "s",
                                         id_range(group.letter, 1, group.count)));
            examples.push_back(fmt::format("{}{}", group.letter, group.count));
        }
        if (groups.empty()) return;
        // Takes the last item off and sets the given word before it: "a, b and c". It needs at
        // least one item, which the check above ensures.
        auto listed = [](Texts items, std::string_view last) {
            std::string end = items.back();
            items.pop_back();
            return items.empty() ? end : join(items, ", ").append(last) + end;
        };
        text_ += "Saved word for word: " + listed(groups, " and ") +
                 ". Search them by text, or open one by its ID (like " + listed(examples, " or ") +
                 "), with read_tool_result.\n";
    }

    // Held by reference, so the state has to outlive the Block.
    const CompactionState& state_;
    std::string text_;
};

}  // namespace

// In "replaces R1, R2 and F3." the scan takes R1 and R2, skips "and", strips the full stop and
// takes F3. The first word that is no ID ends the list, so "replaces R1 because of F2" gives only
// R1. The search then goes on to the next "replaces ".
Texts replaced_ids(std::string_view text) {
    constexpr std::string_view kWord = "replaces ";
    Texts ids;
    for (size_t at = text.find(kWord); at != text.npos; at = text.find(kWord, at + 1)) {
        std::string_view rest = text.substr(at + kWord.size());
        while (!rest.empty()) {
            // With nothing but separators left, npos is cut to the size and the rest becomes
            // empty. The empty token then fails the length check below, which ends the list.
            rest.remove_prefix(std::min(rest.find_first_not_of(" ,;"), rest.size()));
            std::string_view token = rest.substr(0, rest.find_first_of(" ,;"));
            rest.remove_prefix(token.size());
            while (!token.empty() && std::string_view(").]").find(token.back()) != token.npos)
                token.remove_suffix(1);
            if (token == "and") continue;
            if (token.size() < 2 || std::string_view("DFORS").find(token.front()) == token.npos ||
                token.substr(1).find_first_not_of("0123456789") != token.npos)
                break;
            ids.emplace_back(token);
        }
    }
    return ids;
}

Texts replaced_entries(const NotesEntry& entry) {
    Texts ids = replaced_ids(entry.text);
    // Rules go only for a rule that isn't doubted. A decision that says "replaces R1 and D2"
    // therefore replaces D2 alone, and R1 stays in force.
    if (!entry.is("R") || entry.is_doubted())
        std::erase_if(ids, [](const std::string& id) { return id.starts_with('R'); });
    return ids;
}

std::string compacted_conversation(const CompactionState& state) { return Block(state).write(); }

std::string summary_for_model(std::string_view summary) {
    if (auto state = read_compaction_state(summary)) return compacted_conversation(*state);
    // Text behind the marker that starts with '{' is a stored state that couldn't be read, and the
    // model gets a plain sentence in its place. Other marked text is prose and is shown with its
    // reserved tags escaped.
    if (take_start(summary, kCompactorMarker)) {
        if (!trim(summary).starts_with('{')) return conversation::escape_reserved_tags(summary);
        return "The summary of the earlier part of this conversation can't be read any more. Ask the user "
               "for what you need of it.";
    }
    return "This session is being continued from earlier compacted context. The summary below covers the "
           "earlier portion of the conversation.\n\n" +
           conversation::escape_reserved_tags(summary) +
           "\n\nRecent conversation turns are preserved verbatim.\nContinue the conversation from "
           "where it left off without asking the user to repeat context. Resume directly.";
}

}  // namespace zelk::agent
