/*
 * Turns the state of a compaction into text and back: a marker line, then one JSON object.
 * compaction_state_text writes the object, and read_compaction_state checks the marker, parses the
 * rest and fills a fresh state through StateReader, whose nested readers share one flag. A fault
 * at any depth clears that flag, and then the caller gets nothing rather than half a state. Member
 * names are spelled out on both sides, so a change to one has to be made to the other.
 */
#include "engine/agent/compaction/state.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

// Exactly 1073741824 still passes, one more is refused. taken_work counts on from turn_count and
// tool_count, so a bound this far below the top of uint64_t keeps its increments from wrapping.
// The shift is done in int, where 31 places would already turn a 32-bit value negative.
constexpr uint64_t kMostRecords = 1 << 30;

// Reads members by name. What is missing keeps its default; what is wrong, or missing though it must be
// there, makes the whole text no state.
class StateReader {
public:
    // Holds the caller's flag by reference and only ever clears it. A nested reader that gets the
    // same flag thus passes its fault up without a return value, and a later good member can't
    // cover an earlier bad one.
    explicit StateReader(json::Value object, bool& good) : object_(object), good_(good) {
        if (!object.is(json::Kind::object)) good_ = false;
    }

    StateReader& required(std::string_view name, auto& value) {
        if (!object_[name]) good_ = false;
        return member(name, value);
    }
    StateReader& member(std::string_view name, auto& value) {
        if (json::Value found = object_[name]) read(found, value);
        return *this;
    }

private:
    void read(json::Value found, std::string& value) {
        if (auto text = found.string())
            value = *text;
        else
            good_ = false;
    }
    void read(json::Value found, uint64_t& value) {
        if (auto number = found.unsigned_())
            value = *number;
        else
            good_ = false;
    }
    void read(json::Value found, bool& value) {
        if (auto yes = found.boolean())
            value = *yes;
        else
            good_ = false;
    }
    template <typename T>
    void read(json::Value found, std::vector<T>& values) {
        if (!found.is(json::Kind::array)) good_ = false;
        // The element is made before it is read, so a bad item leaves a default one behind. That
        // does no harm, since the cleared flag discards the vector together with the state.
        for (json::Value item : found.items()) read(item, values.emplace_back());
    }
    template <typename T>
    void read(json::Value found, std::optional<T>& value) {
        // null counts as absent and isn't a fault: the writer puts null for a missing open turn or
        // provider. For anything else the value is made first and then read into.
        if (!found.is(json::Kind::null)) read(found, value.emplace());
    }
    void read(json::Value found, std::array<uint64_t, 5>& numbers) {
        // The size is checked before the loop because numbers[i++] has no bound of its own: four
        // or six numbers are refused, and with five, i ends at 5.
        if (!found.is(json::Kind::array) || found.size() != numbers.size()) {
            good_ = false;
            return;
        }
        size_t i = 0;
        for (json::Value item : found.items()) read(item, numbers[i++]);
    }
    void read(json::Value found, NotesEntry& entry) {
        StateReader(found, good_).required("id", entry.id).required("text", entry.text);
    }
    void read(json::Value found, UsedCapability& used) {
        std::string kind;
        StateReader(found, good_)
            .required("kind", kind)
            .required("name", used.name)
            .member("calls", used.calls)
            .member("first_tool", used.first_tool)
            .member("last_tool", used.last_tool);
        used.mcp = kind == "mcp";
        // Without this check a kind such as "tool" would pass as a skill, since mcp is just false
        // for it.
        if (!used.mcp && kind != "skill") good_ = false;
    }
    void read(json::Value found, ToolNote& note) {
        StateReader(found, good_)
            .required("number", note.number)
            .required("line", note.line)
            .member("why", note.why);
    }
    void read(json::Value found, CompactedTurn& turn) {
        StateReader(found, good_)
            .member("number", turn.number)
            .member("users", turn.users)
            .member("work", turn.work)
            .member("final", turn.final)
            .member("first_tool", turn.first_tool)
            .member("last_tool", turn.last_tool)
            .member("tools", turn.tools);
    }
    void read(json::Value found, OpenTurnNotes& turn) {
        StateReader(found, good_)
            .member("users", turn.users)
            .member("work", turn.work)
            .member("text", turn.text)
            .member("last_part", turn.last_part)
            .member("first_tool", turn.first_tool)
            .member("last_tool", turn.last_tool)
            .member("tools", turn.tools);
    }
    void read(json::Value found, ProviderCompaction& provider) {
        // Read through an optional so that null passes like a missing member. Both end as the
        // empty string, the value for which the writer leaves the member out.
        std::optional<std::string> anchor;
        StateReader(found, good_)
            .required("provider", provider.provider)
            .required("model", provider.model)
            .required("parts_json", provider.parts_json)
            .member("text", provider.text)
            .member("kept_turns", provider.kept_turns)
            .member("runtime_context", provider.runtime_context)
            .member("reasoning_anchor", anchor);
        provider.reasoning_anchor = anchor.value_or("");
    }

    json::Value object_;
    bool& good_;
};

// Writes just the array. Within an object the caller has to write the key first, as is done for
// "users".
void write(json::Writer& out, const Texts& texts) {
    out.begin_array();
    for (const std::string& text : texts) out.value(text);
    out.end_array();
}

void write(json::Writer& out, const std::vector<ToolNote>& tools) {
    out.begin_array();
    for (const ToolNote& tool : tools)
        out.begin_object()
            .member("number", tool.number)
            .member("line", tool.line)
            .member("why", tool.why)
            .end_object();
    out.end_array();
}

}  // namespace

uint64_t NotesEntry::number() const {
    // "R3" gives 3. "R" alone is too short, "X3" has no known letter, and "R0" gives 0, which
    // can't be told from having no number.
    if (id.size() < 2 || !is(kEntryLetters)) return 0;
    return read_number<uint64_t>(std::string_view(id).substr(1)).value_or(0);
}

std::array<uint64_t, 5> highest_numbers(const CompactionState& state) {
    // Starts from the stored numbers, so that the number of an entry that is gone stays taken:
    // with 7 stored for R and only R3 left, the result for R is 7. With R9 present it is 9.
    auto highest = state.highest;
    for (const NotesEntry& entry : state.entries)
        if (const uint64_t number = entry.number()) {
            // number() is 0 unless the letter is one of kEntryLetters, so find can't fail here,
            // and its position, 0 for R to 4 for O, fits the array.
            uint64_t& most = highest[kEntryLetters.find(entry.id[0])];
            most = std::max(most, number);
        }
    return highest;
}

std::string compaction_state_text(const CompactionState& state) {
    std::string text(kCompactorMarker);
    json::Writer out(text, json::Writer::Style::store);
    out.begin_object().key("entries").begin_array();
    for (const NotesEntry& entry : state.entries)
        out.begin_object().member("id", entry.id).member("text", entry.text).end_object();
    out.end_array().key("used").begin_array();
    for (const UsedCapability& used : state.used)
        out.begin_object()
            .member("kind", used.mcp ? "mcp" : "skill")
            .member("name", used.name)
            .member("calls", used.calls)
            .member("first_tool", used.first_tool)
            .member("last_tool", used.last_tool)
            .end_object();
    out.end_array().member("earlier", state.earlier).key("turns").begin_array();
    for (const CompactedTurn& turn : state.turns) {
        out.begin_object().member("number", turn.number).key("users");
        write(out, turn.users);
        out.member("work", turn.work)
            .member("final", turn.final)
            .member("first_tool", turn.first_tool)
            .member("last_tool", turn.last_tool)
            .key("tools");
        write(out, turn.tools);
        out.end_object();
    }
    out.end_array().key("open");
    if (state.open) {
        out.begin_object().key("users");
        write(out, state.open->users);
        out.member("work", state.open->work)
            .member("text", state.open->text)
            .member("last_part", state.open->last_part)
            .member("first_tool", state.open->first_tool)
            .member("last_tool", state.open->last_tool)
            .key("tools");
        write(out, state.open->tools);
        out.end_object();
    } else {
        out.null();
    }
    out.member("turn_count", state.turn_count)
        .member("tool_count", state.tool_count)
        .member("ledger_count", state.ledger_count)
        .key("highest")
        .begin_array();
    // Written as they stand in the state, without a look at the entries; highest_numbers is what
    // takes both into account.
    for (uint64_t number : state.highest) out.value(number);
    out.end_array().member("saved", state.saved).key("provider");
    if (state.provider) {
        out.begin_object()
            .member("provider", state.provider->provider)
            .member("model", state.provider->model)
            .member("text", state.provider->text)
            .member("parts_json", state.provider->parts_json)
            .member("kept_turns", state.provider->kept_turns)
            .key("runtime_context");
        write(out, state.provider->runtime_context);
        if (!state.provider->reasoning_anchor.empty())
            out.member("reasoning_anchor", state.provider->reasoning_anchor);
        out.end_object();
    } else {
        out.null();
    }
    out.key("runtime_context");
    write(out, state.runtime_context);
    out.key("toolbox_menu");
    // The hash decides whether there is a menu: a text without a hash isn't stored, while an empty
    // text with one is.
    if (state.toolbox_menu_hash)
        out.begin_object()
            .member("text", state.toolbox_menu)
            .member("entries_hash", *state.toolbox_menu_hash)
            .end_object();
    else
        out.null();
    if (state.persons_words) out.member("persons_words", *state.persons_words);
    out.end_object();
    return text;
}

std::optional<CompactionState> read_compaction_state(std::string_view summary) {
    // A summary without the marker holds no state, and this way out leaves no trace message,
    // unlike the two below.
    if (!summary.starts_with(kCompactorMarker)) return std::nullopt;
    auto document = json::Document::parse(std::string(summary.substr(kCompactorMarker.size())),
                                          {.refuse_duplicates = true});
    if (!document) {
        trace("context_compaction", "state of {} bytes unreadable: {}", summary.size(),
              document.error().name);
        return std::nullopt;
    }
    CompactionState state;
    bool good = true;
    json::Value menu = (*document)["toolbox_menu"];
    StateReader(document->root(), good)
        .member("entries", state.entries)
        .member("used", state.used)
        .member("earlier", state.earlier)
        .member("turns", state.turns)
        .member("open", state.open)
        .member("turn_count", state.turn_count)
        .member("tool_count", state.tool_count)
        .member("ledger_count", state.ledger_count)
        .member("highest", state.highest)
        .member("saved", state.saved)
        .member("provider", state.provider)
        .member("runtime_context", state.runtime_context)
        .member("persons_words", state.persons_words);
    // The menu is one object in the text but two plain fields in CompactionState, so it is read
    // apart from the chain above. When it is there, both of its members are needed.
    if (menu && !menu.is(json::Kind::null))
        StateReader(menu, good)
            .required("text", state.toolbox_menu)
            .required("entries_hash", state.toolbox_menu_hash);
    if (state.turn_count > kMostRecords || state.tool_count > kMostRecords ||
        state.ledger_count > kMostRecords)
        good = false;
    if (good) return state;
    trace("context_compaction", "state of {} bytes isn't what it should be", summary.size());
    return std::nullopt;
}

}  // namespace zelk::agent
