/*
 * Keeps a person's lasting yes or no to actions and finds it again when the same action comes
 * back. canonical_action turns an action into one text of fields with their lengths, and two
 * actions are the same if kind and text agree. remember() stores or replaces an entry under that
 * text, refused() looks it up, and json() and parse() carry the list to storage and back. Entries
 * share the counter next_, which has to stay above every generation. An action whose text comes
 * out empty can't be remembered and has no answer.
 */
#include "engine/policy/remembered.h"

#include <algorithm>
#include <initializer_list>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using Kind = RememberedDecisions::Kind;
using Entry = RememberedDecisions::Entry;

// kLongest bounds both the text of an action, length bytes included, and its label. kMostBytes,
// 1,048,576, bounds the stored JSON that parse() takes.
constexpr size_t kLongest = 4096, kMostEntries = 1024, kMostBytes = 1 << 20;
constexpr auto kKinds = enum_words<Kind>({{Kind::command, "command"},
                                          {Kind::file_mutation, "file_mutation"},
                                          {Kind::structured_tool, "structured_tool"}});
// The first field of each text. All three are in use: kFirstState still begins the texts of tools
// that are neither commands nor file changes. Another value here would keep stored decisions from
// matching.
constexpr std::string_view kFirstState = "zelk-permission-state-v1", kState = "zelk-permission-state-v2",
                           kFileState = "zelk-permission-state-file-v1";

// Eight bytes, the highest first: 258 gives six zero bytes, then 1 and 2. read_fields puts them
// together in the same order.
std::string number(uint64_t value) {
    std::string bytes(8, '\0');
    for (int i = 0; i < 8; ++i) bytes[i] = char(value >> (56 - 8 * i));
    return bytes;
}

// Each field behind its length: no two lists of fields give the same text.
class Fields {
public:
    Fields(std::initializer_list<std::string_view> fields) {
        for (std::string_view field : fields) add(field);
    }
    void add(std::string_view field) { text_.append(number(field.size())).append(field); }
    // Too long gives an empty text, not a cut one, since two long actions with the same beginning
    // would otherwise pass for one. The text is moved out, so this is called once.
    std::string finish() { return text_.size() <= kLongest ? std::move(text_) : std::string(); }

private:
    std::string text_;
};

// Undoes Fields. A length cut short, or one that reaches beyond the end, makes the whole text
// unreadable; an empty text is an empty list.
std::optional<Texts> read_fields(std::string_view text) {
    Texts fields;
    while (!text.empty()) {
        if (text.size() < 8) return std::nullopt;
        uint64_t size = 0;
        for (int i = 0; i < 8; ++i) size = size << 8 | uint8_t(text[i]);
        text.remove_prefix(8);
        if (size > text.size()) return std::nullopt;
        fields.emplace_back(text.substr(0, size));
        text.remove_prefix(size);
    }
    return fields;
}

std::string run_mode(const CommandAction& run) {
    switch (run.run) {
        case CommandAction::Run::foreground: return "foreground";
        case CommandAction::Run::tty: return "tty";
        case CommandAction::Run::monitor_stream: return "monitor-stream";
        case CommandAction::Run::monitor_scheduled: break;
    }
    // The interval is part of the text, so a yes to one schedule doesn't hold for the same command
    // on another.
    return "monitor-scheduled:" + run.every;
}

// The values are the file type bits of a Unix mode, in octal, without the permission bits: 0100000
// is a file, but 0100644 would be "unknown".
std::string_view file_kind(uint32_t kind) {
    switch (kind) {
        case 0040000: return "directory";
        case 0100000: return "file";
        case 0120000: return "sym_link";
        case 0060000: return "block_device";
        case 0020000: return "character_device";
        case 0010000: return "named_pipe";
        case 0140000: return "unix_domain_socket";
        default: return "unknown";
    }
}

std::string canonical_change(const Action& action, const FileMutation& change) {
    Fields fields{kFileState,
                  action.tool,
                  bytes_of(change.content),
                  change.workspace_root,
                  change.edit ? "edit" : "write",
                  change.preimage ? "preimage-present" : "preimage-absent"};
    // The old content goes in whole, so a decision holds only while the file is as it was then.
    // Large files go over kLongest and can't be remembered.
    if (change.preimage) fields.add(bytes_of(*change.preimage));
    fields.add(bytes_of(change.content));
    for (const ScopeEntry& entry : change.entries) {
        using Relation = ScopeEntry::Relation;
        // An entry whose prefix is the whole path is the target: for `/a/b.txt` that is length 8,
        // while length 2 is the parent `/a`.
        const bool target = entry.prefix_length == change.path.size();
        fields.add(std::string_view(change.path).substr(0, entry.prefix_length));
        fields.add(target ? "target" : "parent");
        fields.add(entry.relation == Relation::target_entry      ? "target_entry"
                   : entry.relation == Relation::existing_parent ? "existing_parent"
                                                                 : "create_parent");
        // Device and inode tie the decision to this very folder or file: one put in its place
        // under the same name gives another text.
        if (entry.identity) {
            fields.add(number(entry.identity->device));
            fields.add(number(entry.identity->inode));
            fields.add(file_kind(entry.identity->kind));
        } else {
            fields.add("identity-absent");
        }
    }
    return fields.finish();
}

std::string canonical_mcp(const Action& action, const McpIdentity& tool, const std::string& name) {
    const std::string& called = tool.selected_by.empty() ? name : tool.selected_by;
    return Fields{kFirstState, called, action.arguments_json, "target", name}.finish();
}

Kind kind_of(const Action& action) {
    if (std::holds_alternative<CommandAction>(action.detail)) return Kind::command;
    if (std::holds_alternative<FileMutation>(action.detail)) return Kind::file_mutation;
    return Kind::structured_tool;
}

// The counterpart of `bytes` in json(): a string, or an object with just "encoding" and "data" for
// what isn't UTF-8. Length bytes alone can bring that about, as a field of 200 bytes has 0xC8 in
// its length.
std::optional<std::string> read_bytes(json::Value value) {
    if (auto text = value.string()) return std::string(*text);
    if (value.size() != 2 || value["encoding"].text() != "base64") return std::nullopt;
    return from_base64(value["data"].text());
}

Result<Entry> read_entry(json::Value value) {
    auto id = value["id"].unsigned_(), generation = value["generation"].unsigned_();
    auto kind = kKinds.find(value["kind"].text());
    auto canonical = read_bytes(value["canonical"]), label = read_bytes(value["display_identity"]);
    std::string_view decision = value["decision"].text();
    // Exactly the six members that json() writes; one more or one less refuses the entry.
    if (!value.is(json::Kind::object) || value.size() != 6 || !id || !generation || !kind || !canonical ||
        !label || (decision != "allow" && decision != "deny"))
        return fail("InvalidSessionFormat");
    return Entry{*id, *generation, *kind, *std::move(canonical), *std::move(label), decision == "deny"};
}

bool is_same_action(const Entry& a, const Entry& b) { return a.kind == b.kind && a.canonical == b.canonical; }

// Holds what remember() keeps up: ids from 1, id <= generation < bound. An entry with id 3 that is
// decided anew when next_ is 7 has id 3 and generation 7, and next_ becomes 8.
bool are_valid(const std::vector<Entry>& entries, uint64_t bound) {
    auto has_size = [](const std::string& text) { return !text.empty() && text.size() <= kLongest; };
    if (bound == 0 || entries.size() > kMostEntries) return false;
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        if (entry->id == 0 || entry->id > entry->generation || entry->generation >= bound ||
            !has_size(entry->canonical) || !has_size(entry->label))
            return false;
        // Looks only at earlier entries, which still compares each pair once. Neither an id nor an
        // action may occur twice, or forget() and refused() would be ambiguous.
        if (std::any_of(entries.begin(), entry, [&](const Entry& earlier) {
                return earlier.id == entry->id || is_same_action(earlier, *entry);
            }))
            return false;
    }
    return true;
}

// Two decisions of an earlier version that mean the same command now: a refusal beats an approval, else the
// later one gives its label.
void merge(Entry& kept, const Entry& other) {
    if (kept.refused != other.refused) {
        if (other.refused) kept = other;
        return;
    }
    // With equal generations the smaller label wins, so that the order of the entries doesn't
    // matter.
    if (other.generation > kept.generation ||
        (other.generation == kept.generation && other.label < kept.label))
        kept.label = other.label;
    // The lowest id with the highest generation keeps id <= generation: 2 and 5 merged with 4 and
    // 4 give 2 and 5.
    kept.id = std::min(kept.id, other.id);
    kept.generation = std::max(kept.generation, other.generation);
}

Result<std::vector<Entry>> convert_first_layout(std::vector<Entry> entries) {
    std::vector<Entry> converted;
    for (Entry& entry : entries) {
        if (entry.kind == Kind::command) {
            auto fields = read_fields(entry.canonical);
            if (!fields || fields->size() != 7 || (*fields)[0] != kFirstState)
                return fail("InvalidPermissionState");
            const Texts& f = *fields;
            if (f[1].empty() || f[2].empty() || (f[3] != "foreground" && f[3] != "background") ||
                (f[4] != "none" && !entry.refused) || f[5].empty())
                return fail("InvalidPermissionState");
            // Two of the seven old fields are dropped, so texts that differed only there become
            // the same and are merged below. The five that remain have to stand in the order in
            // which canonical_action writes those of a command.
            entry.canonical = Fields{kState, f[1], f[2], f[3], f[5]}.finish();
            if (entry.canonical.empty()) return fail("InvalidPermissionState");
        }
        auto same = std::ranges::find_if(converted, [&](const Entry& e) { return is_same_action(e, entry); });
        same == converted.end() ? converted.push_back(std::move(entry)) : merge(*same, entry);
    }
    // A refusal that replaced an approval brought its own id along, which may break the order.
    std::ranges::sort(converted, {}, &Entry::id);
    return converted;
}

}  // namespace

std::string canonical_action(const Action& action) {
    if (auto* run = std::get_if<CommandAction>(&action.detail))
        return Fields{kState, marked_command(*run), run->cwd, run_mode(*run), "linux"}.finish();
    if (auto* change = std::get_if<FileMutation>(&action.detail)) return canonical_change(action, *change);
    if (auto* tool = std::get_if<McpIdentity>(&action.detail))
        return canonical_mcp(action, *tool, mcp_tool_name(tool->server, tool->tool));
    Fields fields{kFirstState, action.tool, action.arguments_json};
    // The word before each target marks it off from the fields in front.
    for (const std::string& target : action.targets) {
        fields.add("target");
        fields.add(target);
    }
    return fields.finish();
}

Result<RememberedDecisions> RememberedDecisions::parse(std::string_view text) {
    if (text.empty() || text.size() > kMostBytes) return fail("InvalidSessionFormat");
    auto document = json::Document::parse(std::string(text), {.refuse_duplicates = true});
    if (!document) return fail("InvalidSessionFormat", document.error().text);
    json::Value root = document->root(), rules = root["rules"];
    auto layout = root["schema_version"].unsigned_(), bound = root["next_generation"].unsigned_();
    if (root.size() != 3 || !layout || !bound || !rules.is(json::Kind::array))
        return fail("InvalidSessionFormat");
    if ((*layout != 1 && *layout != 2) || rules.size() > kMostEntries) return fail("InvalidPermissionState");

    RememberedDecisions decisions;
    decisions.next_ = *bound;
    for (json::Value rule : rules.items()) {
        Entry entry = TRY(read_entry(rule));
        decisions.entries_.push_back(std::move(entry));
    }
    // Checked before the conversion, which merges entries and would hide doubles in the stored
    // list.
    if (!are_valid(decisions.entries_, *bound)) return fail("InvalidPermissionState");
    if (*layout == 1) decisions.entries_ = TRY(convert_first_layout(std::move(decisions.entries_)));
    return decisions;
}

Result<void> RememberedDecisions::remember(const Action& action, bool refused, std::string_view label) {
    Entry entry{.id = next_,
                .generation = next_,
                .kind = kind_of(action),
                .canonical = canonical_action(action),
                .label = std::string(utf8_prefix(label, kLongest)),
                .refused = refused};
    if (entry.canonical.empty() || entry.label.empty()) return fail("InvalidPermissionIdentity");
    // Deciding again on the same action replaces the old answer and label but keeps the id, so an
    // id that was shown before still works with forget(). This also goes through when the list is
    // full.
    auto same = std::ranges::find_if(entries_, [&](const Entry& e) { return is_same_action(e, entry); });
    if (same != entries_.end()) {
        entry.id = same->id;
        *same = std::move(entry);
    } else {
        if (entries_.size() == kMostEntries) return fail("PermissionStateFull");
        entries_.push_back(std::move(entry));
    }
    // Only reached on success: a refused entry uses up no number.
    ++next_;
    return {};
}

bool RememberedDecisions::forget(uint64_t id) {
    return std::erase_if(entries_, [&](const Entry& entry) { return entry.id == id; }) > 0;
}

std::string RememberedDecisions::json() const {
    std::string text;
    json::Writer out(text, json::Writer::Style::store);
    auto bytes = [&](std::string_view name, std::string_view value) {
        // Text stays readable in the store; other bytes go as base64, because a JSON string can't
        // hold them unchanged.
        if (is_utf8(value)) return void(out.member(name, value));
        out.key(name).begin_object().member("encoding", "base64").member("data", base64(value)).end_object();
    };
    out.begin_object()
        .member("schema_version", 2)
        .member("next_generation", next_)
        .key("rules")
        .begin_array();
    for (const Entry& entry : entries_) {
        out.begin_object().member("id", entry.id).member("kind", kKinds[entry.kind]);
        bytes("canonical", entry.canonical);
        bytes("display_identity", entry.label);
        out.member("decision", entry.refused ? "deny" : "allow").member("generation", entry.generation);
        out.end_object();
    }
    out.end_array().end_object();
    return text;
}

std::optional<bool> RememberedDecisions::refused(Kind kind, std::string_view canonical) const {
    if (canonical.empty()) return std::nullopt;
    for (const Entry& entry : entries_)
        if (entry.kind == kind && entry.canonical == canonical) return entry.refused;
    return std::nullopt;
}

// True is a remembered no, false a remembered yes, and nothing means that no decision applies.
std::optional<bool> RememberedDecisions::refused(const Action& action) const {
    if (entries_.empty()) return std::nullopt;
    auto answer = refused(kind_of(action), canonical_action(action));
    auto* tool = std::get_if<McpIdentity>(&action.detail);
    // Called by its full name, or with selected_by set, the tool has just the one text looked up
    // above.
    if (!tool || action.tool == mcp_tool_name(tool->server, tool->tool) || !tool->selected_by.empty())
        return answer;
    // Known by two names: one refusal refuses, an approval is one only under both.
    auto by_call = refused(Kind::structured_tool, canonical_mcp(action, *tool, action.tool));
    if (answer == true || by_call == true) return true;
    // A yes under one name alone gives no answer; a yes under both gives false, not refused.
    return answer && by_call ? answer : std::nullopt;
}

bool are_stored_rules(std::string_view json) { return RememberedDecisions::parse(json).has_value(); }

}  // namespace zelk::policy
