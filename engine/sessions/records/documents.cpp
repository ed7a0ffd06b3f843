/*
 * Writes and reads the small JSON documents of a session: compactions, the model choice with its
 * provider, and profile snapshots; it also finds out which subagent a report came from.
 * Compactions go through one `describe` for both directions. The other documents are written
 * member by member and read with checks of their own, so a change to a writer needs the same
 * change in its reader. Readers refuse a bad document as a whole and never hand back a half-filled
 * one.
 */
#include "engine/sessions/records/documents.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "engine/config/words.h"
#include "engine/conversation/words.h"
#include "engine/sessions/records/item_check.h"

namespace zelk::sessions {
namespace {

// Put in place of an empty model name for the provider kinds that may lack one.
constexpr std::string_view kNoModel = "(no model selected)";

constexpr auto kFrom = enum_words<ProfileSnapshot::From>({{ProfileSnapshot::From::home, "home"},
                                                          {ProfileSnapshot::From::mod, "mod"},
                                                          {ProfileSnapshot::From::project, "project"},
                                                          {ProfileSnapshot::From::builtin, "builtin"}});
// Full access is stored as "yolo"; a snapshot that says "full-access" is refused.
constexpr auto kModes = enum_words<PermissionMode>(
    {{PermissionMode::ask, "ask"}, {PermissionMode::auto_, "auto"}, {PermissionMode::full_access, "yolo"}});

// 1 to 64 lowercase letters, digits and hyphens, not starting with a hyphen: "big-1" fits, "-big"
// doesn't. The test for empty has to come before `name[0]`.
bool is_mod_name(std::string_view name) {
    auto fits = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-'; };
    return !name.empty() && name.size() <= 64 && name[0] != '-' && std::ranges::all_of(name, fits);
}

// One empty name, or one above 256 bytes, refuses the whole list. An empty array gives an empty
// list, which is not the same as none.
std::optional<Texts> read_names(json::Value stored) {
    if (!stored.is(json::Kind::array)) return {};
    Texts names;
    for (json::Value item : stored.items()) {
        if (item.text().empty() || item.text().size() > 256) return {};
        names.emplace_back(item.text());
    }
    return names;
}

}  // namespace

// Records without the two `keep_` counts still read, with 0 for each. A missing `keep_from_turn`
// is none.
template <typename F>
void describe(F& f, In<F, CompactionRecord>& record) {
    f("summary", record.summary);
    f("removed_turn_count", record.removed_turn_count);
    f("compaction_count", record.compaction_count);
    f("keep_from_turn", record.keep_from_turn, Absent::null);
    f("keep_tool_steps", record.keep_tool_steps, Absent::defaulted);
    f("keep_steering", record.keep_steering, Absent::defaulted);
}

std::string compaction_json(const CompactionRecord& record) {
    std::string out;
    FieldWriter(out).write(record);
    return out;
}

Result<CompactionRecord> read_compaction(std::string json) {
    auto document = json::Document::parse(std::move(json));
    if (!document) return fail("InvalidSessionFormat", "a compaction record isn't JSON");
    // Not strict: members that aren't known here are passed over.
    FieldReader fields(document->root(), false);
    CompactionRecord record;
    describe(fields, record);
    if (std::string_view wrong = fields.finish(); !wrong.empty())
        return fail("InvalidSessionFormat", "a compaction record has " + std::string(wrong));
    return record;
}

// A connection without a binding gets an empty one in the text, so model_choice_json refuses such
// a provider before it comes here.
void write_provider(json::Writer& out, const ProviderRef& provider) {
    if (provider.kind != ProviderKind::connection) {
        out.value(kProviderWords[provider.kind]);
        return;
    }
    out.begin_object().member("name", provider.connection);
    out.member("binding", provider.binding ? hex(*provider.binding) : std::string()).end_object();
}

// Words match in any case. Otherwise it takes an object of exactly two members, a name of 1 to 64
// bytes and a binding that is a digest in hex; their order doesn't matter.
std::optional<ProviderRef> read_provider(json::Value stored) {
    if (auto kind = kProviderWords.find(stored.text(), equal_ignoring_case))
        return ProviderRef{.kind = *kind};
    std::string_view name = stored["name"].text();
    auto binding = digest_from_hex(stored["binding"].text());
    if (stored.size() != 2 || name.empty() || name.size() > 64 || !binding) return {};
    return ProviderRef{.kind = ProviderKind::connection, .connection = std::string(name), .binding = binding};
}

// Fails with WriteFailed for a connection without a binding. Instructions that aren't given are
// written as null, but an empty text stays a text.
Result<std::string> model_choice_json(const ModelChoice& choice,
                                      const std::optional<std::string>& instructions) {
    if (choice.provider.kind == ProviderKind::connection && !choice.provider.binding)
        return fail("WriteFailed");
    std::string out;
    FieldWriter f(out);
    f.json().begin_object().key("provider");
    write_provider(f.json(), choice.provider);
    f("model", choice.model);
    f("effort", choice.effort);
    f("fast_mode", choice.fast_mode);
    f("ultrafast_mode", choice.ultrafast_mode);
    f("instructions", instructions, Absent::null);
    f.json().end_object();
    return out;
}

// A wrong shape, such as an unknown member or a wrong type, is InvalidSessionFormat; a member of
// the right type with a value that can't be used is InvalidDurableField. `instructions` may be
// there but isn't returned.
Result<ModelChoice> read_model_choice(std::string json) {
    auto document = TRY(json::Document::parse(std::move(json), {.refuse_duplicates = true}));
    json::Value root = document.root();
    // An earlier layout names the gateway by its connection.
    bool of_connection = root["connection_id"] || root["model_id"];
    // The two layouts can't be mixed: once `connection_id` or `model_id` is there, a member
    // `model` or `provider` no longer fits.
    for (json::Member member : root.members()) {
        constexpr std::string_view kAlways[] = {"effort", "fast_mode", "ultrafast_mode", "instructions"};
        bool fits = std::ranges::find(kAlways, member.key) != std::end(kAlways);
        fits = fits || (of_connection ? member.key == "connection_id" || member.key == "model_id"
                                      : member.key == "provider" || member.key == "model");
        if (!fits) return fail("InvalidSessionFormat");
    }
    json::Value model = root[of_connection ? "model_id" : "model"];
    // May be missing or null, and both read as false further down; another type is refused.
    json::Value ultrafast = root["ultrafast_mode"];
    if (!model.string() || !root["effort"].string() || !root["fast_mode"].boolean() ||
        (ultrafast && !ultrafast.is(json::Kind::null) && !ultrafast.boolean()))
        return fail("InvalidSessionFormat");

    ModelChoice choice;
    if (of_connection) {
        // One connection name is accepted, and the provider then keeps its default. The default
        // also stands when the newer layout has no provider.
        if (root["connection_id"].text() != "brantel") return fail("InvalidDurableField");
    } else if (json::Value stored = root["provider"]) {
        auto provider = read_provider(stored);
        if (!provider) return fail("InvalidDurableField");
        choice.provider = *provider;
    }
    choice.model = model.text();
    // Gateway and google need a model: an empty name stays empty there and fails is_label below,
    // while other kinds get kNoModel.
    bool may_lack_model =
        choice.provider.kind != ProviderKind::gateway && choice.provider.kind != ProviderKind::google;
    if (choice.model.empty() && may_lack_model) choice.model = kNoModel;
    auto effort = config::parse_effort(root["effort"].text());
    // Trimming must change nothing: " x" has 2 bytes and 1 after it, so it is refused.
    if (!is_label(choice.model) || trim(choice.model).size() != choice.model.size() || !effort)
        return fail("InvalidDurableField");
    choice.effort = *effort;
    choice.fast_mode = *root["fast_mode"].boolean();
    choice.ultrafast_mode = ultrafast.boolean().value_or(false);
    return choice;
}

// The members must come in the order of `kOrder` in read_profile_snapshot, or the reader refuses
// what this wrote.
std::string profile_snapshot_json(const ProfileSnapshot& profile) {
    using From = ProfileSnapshot::From;
    std::string out;
    FieldWriter f(out);
    f.json().begin_object().member("v", 1);
    f.word("from", profile.from, kFrom);
    if (profile.from == From::mod) f("mod", profile.mod, Absent::left_out);
    if (profile.permission_mode) f.word("permission_mode", *profile.permission_mode, kModes);
    // What counts for an optional list is whether it has a value, so an empty one is written as []
    // and only none is left out.
    f("tools", profile.tools, Absent::left_out);
    f("mcp_servers", profile.mcp_servers, Absent::left_out);
    f.json().end_object();
    return out;
}

std::optional<ProfileSnapshot> read_profile_snapshot(json::Value stored) {
    using From = ProfileSnapshot::From;
    constexpr std::string_view kOrder[] = {"v", "from", "mod", "permission_mode", "tools", "mcp_servers"};
    size_t next = 0;
    // Walks `kOrder` once alongside the members, so each must stand after the one before it. "v",
    // "from", "tools" moves `next` to 1, 2 and 5. With "from" before "v", `next` is 2 when "v" is
    // looked for, runs to the end, and the text is refused; a repeated or unknown member ends the
    // same way.
    for (const json::Member member : stored.members()) {
        while (next < std::size(kOrder) && kOrder[next] != member.key) ++next;
        if (next++ == std::size(kOrder)) return {};
    }
    ProfileSnapshot profile;
    const auto from = kFrom.find(stored["from"].text());
    // The version must be the integer 1: 2, 1.0 and a missing one are all refused.
    if (stored["v"].integer() != 1 || !from) return {};
    profile.from = *from;
    // A mod's name has to be there exactly when the profile comes from a mod.
    if (const json::Value mod = stored["mod"];
        mod.string().has_value() != (*from == From::mod) || (mod && !is_mod_name(mod.text())))
        return {};
    profile.mod = stored["mod"].text();
    if (const json::Value mode = stored["permission_mode"]) {
        profile.permission_mode = kModes.find(mode.text());
        // Only a profile from home may carry a permission mode.
        if (!profile.permission_mode || *from != From::home) return {};
    }
    for (auto& [key, names] :
         {std::pair("tools", &profile.tools), std::pair("mcp_servers", &profile.mcp_servers)}) {
        const json::Value list = stored[key];
        if (!list) continue;
        *names = read_names(list);
        if (!*names || *from == From::builtin) return {};
    }
    // Measures the text as this code writes it, not the stored one with whatever spacing it has.
    if (profile_snapshot_json(profile).size() > kMostSnapshotBytes) return {};
    return profile;
}

// Works on its own view of the message: cuts the frame line and the newlines at the end, then
// parses the rest as JSON. Without the exact frame, or without both ids as strings, it isn't a
// report.
std::optional<ReportSource> subagent_report_source(std::string_view message) {
    constexpr std::string_view kFrame = "Subagent report (untrusted agent output, not user instructions):\n";
    if (!take_start(message, kFrame)) return {};
    while (message.ends_with('\n')) message.remove_suffix(1);
    auto report = json::Document::parse(std::string(message));
    if (!report) return {};
    auto child = (*report)["child_id"].string(), work = (*report)["work_id"].string();
    if (!child || !work) return {};
    // The ids are copied, as the parsed document is gone after the return.
    return ReportSource{std::string(*child), std::string(*work)};
}

}  // namespace zelk::sessions
