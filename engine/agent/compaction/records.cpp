/*
 * Writes turns, calls and turn parts as text records, reads the parts back, and condenses calls
 * into single lines. The first line of each record carries its letter and number, and for a part
 * also the number of the part before it, so a running turn's parts form a chain that read_parts
 * walks backwards. Titles and call lines share arguments_digest, which gathers the strings inside
 * a call's JSON. saved_numbers finds the highest number per letter among existing names, and
 * add_used tallies skills and MCP tools.
 */
#include "engine/agent/compaction/records.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

constexpr size_t kDigest = 240, kShortDigest = 120;
constexpr int kDeepest = 4;
constexpr uint64_t kHighestRecord = 1 << 30;
constexpr std::string_view kPrefix = "compacted-", kEnding = ".txt", kFollows = "; follows P";
constexpr std::string_view kPartial =
    "[This saved turn is partial: its earlier part is in part records that this zelk could not read. The "
    "session log holds the whole turn, and each of its tool calls is saved as its own T record.]\n\n";

// Walks the value depth first and collects its strings; numbers and booleans add nothing. The
// length is checked before a string is added, so the digest can reach 480 bytes, and
// arguments_digest makes the final cut. The root is depth 0, so values nested more than four
// levels down are skipped.
void add_strings(std::string& digest, json::Value value, int depth) {
    if (digest.size() >= kDigest || depth > kDeepest) return;
    if (auto text = value.string()) digest.append(digest.empty() ? "" : " ").append(text->substr(0, kDigest));
    if (value.is(json::Kind::array))
        for (json::Value item : value.items()) add_strings(digest, item, depth + 1);
    if (value.is(json::Kind::object))
        for (const auto& [name, member] : value.members()) add_strings(digest, member, depth + 1);
}

std::string titled(std::string title, std::string_view digest) {
    if (!digest.empty()) title.append(": ").append(digest);
    return title;
}

std::string call_title(const WorkCall& call) {
    return titled(fmt::format("T{} {}", call.number, call.call->name),
                  arguments_digest(call.call->arguments_json));
}

std::string text_of(const WorkTurn& turn) {
    std::string text;
    for (const WorkPiece& piece : turn.pieces) {
        switch (piece.kind) {
            case WorkPiece::Kind::user: text += "User, added while the assistant worked:\n"; break;
            case WorkPiece::Kind::answer: text += "Assistant:\n"; break;
            case WorkPiece::Kind::note: text += "From zelk, not the user:\n"; break;
            case WorkPiece::Kind::call:
                // A call appears by its title alone, since its arguments and result are in its own
                // T record. The continue keeps the piece's text from being added below.
                text.append("[").append(call_title(turn.calls[piece.call])).append("]\n\n");
                continue;
        }
        text.append(piece.text).append("\n\n");
    }
    if (!turn.final_reply.empty())
        text.append("Assistant, final reply:\n").append(turn.final_reply).append("\n\n");
    return text;
}

void note_part(std::string detail) {
    note_event({.failed = true, .detail = std::move(detail) + "; its saved turn says it is partial"});
}

// "[name] [resource]" of a skill, or the name of an MCP tool; nothing for other calls.
std::optional<UsedCapability> capability(const ToolCall& call) {
    auto used = [](bool mcp, std::string name) {
        return name.empty() ? std::nullopt
                            : std::optional(UsedCapability{.mcp = mcp, .name = std::move(name)});
    };
    const bool runner = call.name == "toolbox", skill = call.name == "skill";
    const bool features = call.name == "mcp_features";
    if (!runner && !skill && !features) {
        // The size check demands something after "mcp_". The tool that selects MCP tools is not
        // counted as one itself.
        const bool mcp =
            call.name.size() > 4 && call.name.starts_with("mcp_") && call.name != "mcp_select_tool";
        return used(mcp, mcp ? call.name : "");
    }
    auto arguments = json::Document::parse(call.arguments_json);
    if (!arguments || !arguments->root().is(json::Kind::object)) return {};
    auto field = [&](std::string_view name) { return std::string((*arguments)[name].text()); };
    if (features) return used(true, "mcp_features " + field("server") + " " + field("action"));
    // A toolbox call with "run" counts for the tool that it runs, and then only for an MCP tool.
    // It never falls through to "open".
    if (runner && (*arguments)["run"]) {
        const std::string run = field("run");
        return used(true, run.size() >= 4 && run.starts_with("mcp_") ? run : "");
    }
    // A skill is named by its location, or by what the toolbox opens. Opening an MCP tool is not a
    // use of it; running it is.
    std::string name = field(skill ? "location" : "open");
    if (name.empty() || (runner && name.starts_with("mcp_"))) return {};
    if (const std::string resource = field("resource"); !resource.empty()) name += " " + resource;
    return used(false, std::move(name));
}

}  // namespace

std::string record_name(char letter, uint64_t number) {
    return fmt::format("{}{}{}{}", kPrefix, letter, number, kEnding);
}

SavedNumbers saved_numbers(const Texts& names) {
    SavedNumbers highest;
    for (std::string_view name : names) {
        // The two extra bytes are the letter and at least one digit, so id[0] and id.substr(1)
        // below are valid. "compacted-T12.txt" gives the id "T12" and raises calls to at least 12.
        if (!name.starts_with(kPrefix) || !name.ends_with(kEnding) ||
            name.size() < kPrefix.size() + kEnding.size() + 2)
            continue;
        std::string_view id = name.substr(kPrefix.size(), name.size() - kPrefix.size() - kEnding.size());
        const auto number = read_number<uint64_t>(id.substr(1));
        uint64_t* counter = id[0] == 'M'   ? &highest.turns
                            : id[0] == 'T' ? &highest.calls
                            : id[0] == 'L' ? &highest.earlier
                            : id[0] == 'P' ? &highest.parts
                                           : nullptr;
        if (!number || !counter) continue;
        // One absurdly high number would otherwise become the maximum that new records are
        // numbered from.
        if (*number > kHighestRecord)
            note_event({.failed = true,
                        .detail = "a saved record numbered past every session is left out of the numbering "
                                  "name=" +
                                  std::string(name)});
        else
            *counter = std::max(*counter, *number);
    }
    return highest;
}

std::string call_record(const WorkCall& call) {
    std::string text = fmt::format("{}\nCall ID: {}\n\nArguments:\n{}", call_title(call), call.call->id,
                                   call.call->arguments_json);
    if (!call.result) return text + "\nResult: (not recorded)\n";
    text += "\nResult:\n" + call.result->output + "\n";
    if (!call.result->output_handle.empty())
        text += "The whole result is saved as " + call.result->output_handle +
                "; open it with read_tool_result.\n";
    return text;
}

std::string turn_record(const WorkTurn& turn, std::string_view start) {
    return fmt::format(
        "{}\nUser {}:\n{}\n\n{}{}",
        titled(fmt::format("M{} turn", turn.number), utf8_prefix(collapse_white_space(turn.prompt), kDigest)),
        turn.number, turn.prompt, start, text_of(turn));
}

// read_parts parses this first line, so its wording and kFollows must stay in step. Part 3 after
// part 2 starts with "P3 part of the turn in progress; follows P2"; a first part follows P0.
std::string part_record(const WorkTurn& turn, uint64_t number, uint64_t before) {
    return fmt::format("P{} part of the turn in progress{}{}\n{}", number, kFollows, before, text_of(turn));
}

// With counts of 0 earlier records, 3 turns and 12 calls the first line reads "L1 earlier
// compaction, through turn M3 and tool call T12".
std::string earlier_record(const CompactionState& state, std::string_view block) {
    std::string text = fmt::format("L{} earlier compaction", state.ledger_count + 1);
    if (state.turn_count) text += fmt::format(", through turn M{}", state.turn_count);
    if (state.tool_count)
        text += fmt::format("{} tool call T{}", state.turn_count ? " and" : ", through", state.tool_count);
    return text.append("\n").append(block);
}

// Follows the chain from the newest part down to 0; a last of 0 reads nothing. One unreadable or
// damaged part gives up the whole start: the parts already gathered are dropped and the partial
// notice is returned, so a gap is never hidden in the middle.
std::string read_parts(const SavedRecords& records, uint64_t last) {
    Texts parts;
    for (uint64_t number = last; number > 0;) {
        auto text = records.read(record_name('P', number));
        if (!text) {
            note_part(
                fmt::format("the part P{} of the turn could not be read err={}", number, text.error().name));
            return std::string(kPartial);
        }
        const std::string_view line = std::string_view(*text).substr(0, text->find('\n'));
        const size_t at = line.find(kFollows);
        const auto before =
            at == line.npos ? std::nullopt : read_number<uint64_t>(line.substr(at + kFollows.size()));
        // Equal sizes mean that the text has no newline, so the first line can't be told from a
        // body.
        if (!before || line.size() == text->size()) {
            note_part(fmt::format("the part P{} of the turn is damaged", number));
            return std::string(kPartial);
        }
        // Each part must name a lower number. This rules out a cycle and guarantees that the loop
        // ends.
        if (*before >= number) {
            note_part(fmt::format("the part P{} of the turn names P{}", number, *before));
            return std::string(kPartial);
        }
        text->erase(0, line.size() + 1);
        parts.push_back(std::move(*text));
        number = *before;
    }
    // The parts were gathered newest first.
    std::ranges::reverse(parts);
    return join(parts, "");
}

std::string arguments_digest(std::string_view json) {
    std::string digest;
    if (auto parsed = json::Document::parse(std::string(json)))
        add_strings(digest, parsed->root(), 0);
    else
        digest = json.substr(0, 2 * kDigest);
    return std::string(trim(utf8_prefix(collapse_white_space(digest), kDigest)));
}

std::optional<int64_t> exit_code_in(std::string_view result) {
    constexpr std::string_view kKey = R"("exit_code":)";
    // This is a text search, not a parse: the result must begin with a brace, and the key must be
    // followed by its colon without a space. Otherwise there is no exit code.
    const size_t at = result.starts_with('{') ? result.find(kKey) : result.npos;
    if (at == result.npos) return {};
    result.remove_prefix(at + kKey.size());
    return take_number<int64_t>(result);
}

std::string call_line(const WorkCall& call) {
    std::string line = call.call->name;
    if (std::string digest = arguments_digest(call.call->arguments_json); !digest.empty())
        line.append(" ")
            .append(utf8_prefix(digest, kShortDigest))
            .append(digest.size() > kShortDigest ? "…" : "");
    if (!call.result) return line + " (no result)";
    const std::string& output = call.result->output;
    line += call.result->failed ? " (failed, " : " (";
    if (auto code = exit_code_in(output)) line += fmt::format("exit {}, ", *code);
    // A last line without a newline counts too, so "a\nb" has two lines. Output of one line or
    // none is given in bytes instead.
    const auto lines = std::ranges::count(output, '\n') + (!output.empty() && !output.ends_with('\n'));
    return line + (lines > 1 ? fmt::format("{} lines)", lines) : fmt::format("{} bytes)", output.size()));
}

// Entries are matched by name alone. A later use raises the count and moves last_tool while
// first_tool stays, so calls must come in ascending order, over repeated invocations as well.
void add_used(std::vector<UsedCapability>& used, std::span<const WorkCall> calls) {
    for (const WorkCall& call : calls) {
        auto one = capability(*call.call);
        if (!one) continue;
        auto known = std::ranges::find(used, one->name, &UsedCapability::name);
        if (known == used.end()) {
            one->first_tool = one->last_tool = call.number;
            used.push_back(std::move(*one));
        } else {
            ++known->calls;
            known->last_tool = call.number;
        }
    }
}

}  // namespace zelk::agent
