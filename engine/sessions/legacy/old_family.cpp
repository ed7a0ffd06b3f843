/*
 * Turns what an earlier version kept about a session's subagents into a list of OldChild.
 * children.json is asked first and gives outcomes and spawn data; only where it is missing are the
 * binary index and its pages read, which give little more than names. Both ways are strict: one
 * malformed entry or page refuses the whole family instead of returning part of it. Errors name
 * the file they come from, except for a lack of memory, which is passed on as it is.
 */
#include "engine/sessions/legacy/old_family.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>

#include "base/files/file.h"
#include "base/json/json.h"
#include "engine/config/words.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/packed.h"
#include "engine/sessions/records/child_json.h"

namespace zelk::sessions {
namespace {

// Stands for "no number" in the packed files: an idle index must hold it in both of its last
// numbers, and a used slot must hold it as its value.
constexpr uint64_t kNone = UINT64_MAX;
constexpr size_t kSlotsOfPage = 64;

std::unexpected<Error> unfit_family(std::string_view file, std::string_view why) {
    return fail("InvalidSessionFormat", fmt::format("subagent/{} {}", file, why));
}
std::unexpected<Error> unreadable_family(std::string_view file, const Error& error) {
    // Running out of memory says nothing about the file, so it must not be reported as a bad
    // format.
    return error == "OutOfMemory" ? std::unexpected(error)
                                  : unfit_family(file, fmt::format("can't be read ({})", error.name));
}

bool one_of(json::Value value, std::initializer_list<std::string_view> words) {
    return value.string() && std::ranges::find(words, value.text()) != words.end();
}

// A child as it was written, with everything that a running one had.
bool is_child_entry(json::Value child, uint64_t schema) {
    constexpr std::array<std::string_view, 10> kKeys = {
        "id",           "kind",         "persistent",      "phase",
        "active",       "last_work_id", "work_generation", "last_request_fingerprint",
        "last_outcome", "last_failure"};
    // Schema 1 has no last_failure, the last of the keys, so its entries have nine members and the
    // others ten.
    const size_t known = schema == 1 ? 9 : 10;
    // With the right count, and each known key found below, there is no room for an unknown
    // member; duplicates were refused in parsing.
    if (!child.is(json::Kind::object) || child.size() != known) return false;
    for (size_t i = 0; i < known; ++i)
        if (!child[kKeys[i]]) return false;
    const json::Value active = child["active"], persistent = child["persistent"];
    // `persistent` and `kind` must agree: an object for a persistent child, null for a one_off.
    const bool lasts = child["kind"].text() == "persistent";
    return one_of(child["kind"], {"persistent", "one_off"}) &&
           persistent.is(lasts ? json::Kind::object : json::Kind::null) &&
           one_of(child["phase"], {"idle", "running", "finished", "interrupted", "awaiting_approval"}) &&
           (active.is(json::Kind::null) || active["id"].string()) && child["work_generation"].unsigned_() &&
           (child["last_work_id"].is(json::Kind::null) || child["last_work_id"].string()) &&
           (child["last_outcome"].is(json::Kind::null) ||
            one_of(child["last_outcome"], {"lost", "failed", "completed", "cancelled", "interrupted"}));
}

// Whom its parent can write to again: one that stays has a name. What it reported then is not owed now.
std::optional<std::string> spawn_of(json::Value stored) {
    // The fingerprint of the last request comes first; only if it isn't a string is that of the
    // active one taken.
    const json::Value request = stored["active"], last = stored["last_request_fingerprint"];
    ChildSpawn spawn{
        .agent = std::string(stored["persistent"]["agent"].text()),
        .fingerprint = std::string((last.string() ? last : request["request_fingerprint"]).text()),
        .profile = {},
        .purpose = {},
        .report = ChildReportRule::never,
        .permission_mode = config::parse_permission_mode(request["permission_mode"].text())};
    spawn.root.intent = request["root_user_intent_context"].text();
    spawn.root.complete = request["root_user_evidence_complete"].boolean().value_or(false);
    for (json::Value message : request["root_user_messages"].items()) {
        // The list is created with its first message, so without messages it stays unset rather
        // than empty.
        if (!spawn.root.messages) spawn.root.messages.emplace();
        spawn.root.messages->emplace_back(message.text());
    }
    // Read back at once, so that no record is made which its own reader would refuse; such a child
    // is kept without a spawn.
    std::string data = child_spawn_json(spawn);
    return read_child_spawn(data) ? std::optional(std::move(data)) : std::nullopt;
}

// Takes over what is there without judging it; read_list checks the same entry right afterwards
// and drops everything if it is unfit.
OldChild child_of(json::Value stored) {
    constexpr std::pair<std::string_view, ChildOutcome> kOutcomes[] = {
        {"completed", ChildOutcome::ok},
        {"failed", ChildOutcome::failed},
        {"cancelled", ChildOutcome::cancelled},
        {"interrupted", ChildOutcome::interrupted},
        {"lost", ChildOutcome::lost}};
    OldChild child{.id = std::string(stored["id"].text()),
                   .work_id = std::string(stored["last_work_id"].text()),
                   .outcome = ChildOutcome::interrupted,
                   .spawn = {},
                   .finish = {}};
    // The work's id falls back step by step: with no last_work_id and an active request "w7" it is
    // "w7", and with neither it is the child's own id.
    if (child.work_id.empty()) child.work_id = stored["active"]["id"].text();
    if (child.work_id.empty()) child.work_id = child.id;
    // A child without a last outcome, such as one still in its first work, keeps `interrupted`
    // from above.
    for (const auto& [word, outcome] : kOutcomes)
        if (stored["last_outcome"].text() == word) child.outcome = outcome;
    child.spawn = spawn_of(stored);
    // A finish is written only beside a spawn.
    if (child.spawn)
        child.finish =
            child_finish_json({.failure = std::string(stored["last_failure"].text()), .report = false});
    return child;
}

Result<std::vector<OldChild>> read_list(std::string text, const std::string& parent) {
    constexpr size_t kMaxChildren = 256;
    constexpr std::string_view kFile = "children.json";
    const auto document = json::Document::parse(std::move(text), {.refuse_duplicates = true});
    if (!document)
        return document.error() == "OutOfMemory" ? std::unexpected(document.error())
                                                 : unfit_family(kFile, "is not valid JSON");
    const json::Value root = document->root(), list = root["children"];
    const uint64_t schema = root["schema_version"].unsigned_().value_or(0);
    // Exactly four members: the generation checked here, and the schema, parent and children
    // checked below.
    if (root.size() != 4 || !root["generation"].unsigned_()) return unfit_family(kFile, "InvalidState");
    if (schema < 1 || schema > 2) return unfit_family(kFile, "UnsupportedSchema");
    // A list that names another parent, as in a copied folder, is not this session's.
    if (root["parent_id"].text() != parent) return unfit_family(kFile, "InvalidParentId");
    if (!list.is(json::Kind::array) || list.size() > kMaxChildren) return unfit_family(kFile, "InvalidState");
    std::vector<OldChild> children;
    for (json::Value stored : list.items()) {
        children.push_back(child_of(stored));
        // The id must be a valid old one and differ from the parent's, or the session would become
        // its own child.
        if (!is_child_entry(stored, schema) || !is_old_id(children.back().id) || children.back().id == parent)
            return unfit_family(kFile, "InvalidState");
    }
    return children;
}

struct FamilyIndex {
    uint64_t generation{}, slots{};
};
// Reads the index's fields in their fixed order. Numbers that aren't needed are still read, since
// each read moves the reader on to the next field.
std::optional<FamilyIndex> read_family_index(std::string_view file) {
    PackedReader in{file};
    if (in.bytes(8) != "ZKRELH01") return {};
    const auto version = in.number<uint32_t>();
    if (version < 1 || version > 3) return {};
    FamilyIndex index;
    // Version 1 has no generation and counts as 0, which its pages must match.
    if (version > 1) index.generation = in.number<uint64_t>();
    in.number<uint64_t>();
    index.slots = in.number<uint64_t>();
    // Only version 3 has this number; reading it for the others would shift all that follows.
    const uint64_t third = version == 3 ? in.number<uint64_t>() : 0;
    in.number<uint64_t>();
    const uint64_t fifth = in.number<uint64_t>();
    in.number<uint64_t>();
    const uint64_t seventh = in.number<uint64_t>();
    in.bytes(16);
    const uint64_t eighth = in.number<uint64_t>();
    const auto state = in.number<uint8_t>();
    const uint64_t from = in.number<uint64_t>(), to = in.number<uint64_t>();
    const std::string_view name = in.bytes(in.number<uint16_t>());
    // State 0 must be idle, with neither number set and no name; states 1 and 2 need the first
    // number and a valid id.
    const bool idle = from == kNone && to == kNone && name.empty();
    // One check after all reads is enough, because the reader remembers a failure in `bad`. Bytes
    // left over refuse the file too.
    if (in.bad || !in.rest.empty() || third > index.slots || fifth > index.slots || eighth > seventh ||
        state > 2 || (state == 0 ? !idle : from == kNone || !is_old_id(name)))
        return {};
    return index;
}

// The names in a page's slots: empty where one is free.
std::optional<std::vector<std::string>> read_family_page(std::string_view file, uint64_t number,
                                                         uint64_t generation) {
    PackedReader in{file};
    if (in.bytes(8) != "ZKRELP01") return {};
    const auto version = in.number<uint32_t>();
    // The page repeats its number, so one stored under another page's name is noticed.
    if (version < 1 || version > 2 || in.number<uint64_t>() != number) return {};
    // Pages of another generation than the index are refused, so that two states of the family
    // never mix. A version 1 page counts as generation 0.
    if ((version == 2 ? in.number<uint64_t>() : 0) != generation) return {};
    std::vector<std::string> names;
    // A page has all 64 slots, even the last one, whose surplus read_pages cuts off.
    while (names.size() < kSlotsOfPage) {
        const auto used = in.number<uint8_t>();
        const uint64_t value = in.number<uint64_t>();
        names.emplace_back(in.bytes(in.number<uint16_t>()));
        // A used slot needs a valid id and no number; a free one may hold any number but no name.
        if (in.bad || used > 1 || (used ? value != kNone || !is_old_id(names.back()) : !names.back().empty()))
            return {};
    }
    return in.rest.empty() ? std::optional(std::move(names)) : std::nullopt;
}

Result<std::vector<OldChild>> read_pages(const Folder& folder, const std::string& parent) {
    constexpr size_t kMaxIndex = 1024, kMaxPage = 32 << 10, kMaxFamily = 2050;
    constexpr std::string_view kIndex = "relationship-index.bin";
    std::vector<OldChild> children;
    const auto bytes = read_file(folder, kIndex, kMaxIndex);
    // Without an index there were no subagents, which is no error; a page missing below is one,
    // since the index promised it.
    if (!bytes && bytes.error() == "FileNotFound") return children;
    if (!bytes) return unreadable_family(kIndex, bytes.error());
    const auto index = read_family_index(*bytes);
    if (!index) return unreadable_family(kIndex, {"InvalidIndex", {}});
    // With 130 slots this reads pages 0, 1 and 2, and keeps 64, 64 and 2 of their names.
    for (uint64_t slot = 0; slot < index->slots; slot += kSlotsOfPage) {
        const uint64_t number = slot / kSlotsOfPage;
        const std::string file = fmt::format("relationship-page-{:016x}.bin", number);
        const auto page = read_file(folder, file, kMaxPage);
        if (!page && page.error() == "FileNotFound") return unfit_family(file, "is missing");
        if (!page) return unreadable_family(file, page.error());
        auto names = read_family_page(*page, number, index->generation);
        if (!names) return unreadable_family(file, {"InvalidIndex", {}});
        names->resize(std::min<uint64_t>(kSlotsOfPage, index->slots - slot));
        for (std::string& name : *names) {
            // A name that stands in several slots gives one child, in the place where it was first
            // seen.
            if (name.empty() || std::ranges::find(children, name, &OldChild::id) != children.end()) continue;
            // The limit is tested before adding, so 2050 children pass and one more refuses the
            // family.
            if (name == parent || children.size() == kMaxFamily)
                return unreadable_family(file, {"InvalidIndex", {}});
            // The pages tell nothing about work or outcome, so the child's id serves as its work's
            // id and it counts as interrupted, without spawn or finish.
            children.push_back({name, name, ChildOutcome::interrupted});
        }
    }
    return children;
}

}  // namespace

Result<std::vector<OldChild>> read_old_children(const Folder& folder, const std::string& parent) {
    constexpr size_t kMaxList = 512 << 10;
    auto below = folder.folder("subagent");
    if (!below && below.error() == "FileNotFound") return std::vector<OldChild>();
    if (!below) return unreadable_family("children.json", below.error());
    auto text = read_file(*below, "children.json", kMaxList);
    if (text) return read_list(*std::move(text), parent);
    // The pages are asked only when children.json doesn't exist. One that exists but can't be read
    // is an error, not a reason to fall back.
    return text.error() == "FileNotFound" ? read_pages(*below, parent)
                                          : unreadable_family("children.json", text.error());
}

}  // namespace zelk::sessions
