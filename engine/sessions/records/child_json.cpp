/*
 * Turns the start and the end of a subagent's work into one JSON object each, and back. Both
 * directions use the same word tables and the same size limit, so a change to a key, a word or a
 * limit has to suit the writer and the reader together. The two readers differ in strictness: a
 * start without a valid agent and fingerprint is an error, while an end that can't be read becomes
 * a default one.
 */
#include "engine/sessions/records/child_json.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/enum_words.h"
#include "base/text/hex.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

// The readers refuse a text above kMostBytes before parsing it. kMostRootMessages is checked only
// in reading.
constexpr size_t kMostBytes = 4096, kMostFailure = 256, kMostRootMessages = 256;

// These words are what stands in stored records. If one is changed, older lines with it no longer
// match: a report rule then reads as never, a permission mode or a stop cause as none.
constexpr auto kReports = enum_words<ChildReportRule>({{ChildReportRule::final, "final"},
                                                       {ChildReportRule::every_turn, "every_turn"},
                                                       {ChildReportRule::never, "never"}});
constexpr auto kPermissions = enum_words<PermissionMode>(
    {{PermissionMode::ask, "ask"}, {PermissionMode::auto_, "auto"}, {PermissionMode::full_access, "yolo"}});
constexpr auto kStops = enum_words<ChildStop>({{ChildStop::user_stop, "user_stop"},
                                               {ChildStop::zelk_quit, "zelk_quit"},
                                               {ChildStop::user_close, "user_close"}});

// Takes 1 to 64 bytes of lower-case letters, digits, '_' and '-'. The flag only bars '_' and '-'
// from the first place, so "7up" passes with it and "-up" doesn't.
bool is_word(std::string_view text, bool starts_with_letter) {
    auto fits = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
    };
    return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, fits) &&
           !(starts_with_letter && (text[0] == '_' || text[0] == '-'));
}

}  // namespace

// Writes the whole record up to three times, each time with less of the person's requests, and
// stops at the first that fits. If all comes to 5,000 bytes and the messages make up 2,000 of
// them, the second round is kept, with null for the messages.
std::string child_spawn_json(const ChildSpawn& spawn) {
    enum Kept { all, without_root_requests, replaces_only };
    // Indexed by Kept, so both must keep the same order.
    constexpr std::string_view kLabels[] = {"all", "without_root_requests", "replaces_only"};
    std::string started_with =
        spawn.started_with ? profile_snapshot_json(*spawn.started_with) : std::string();
    // Too large a snapshot is dropped whole, as a piece of JSON cut short couldn't be parsed. The
    // rest of the record is still written.
    if (started_with.size() > kMostSnapshotBytes) {
        trace("subagent", "what {} started with isn't kept: bytes={} limit={}", spawn.agent,
              started_with.size(), kMostSnapshotBytes);
        started_with.clear();
    }
    std::string text;
    for (const Kept kept : {all, without_root_requests, replaces_only}) {
        text.clear();
        json::Writer out(text, json::Writer::Style::store);
        out.begin_object();
        write_or_null(out, "agent", spawn.agent);
        out.member("fingerprint", spawn.fingerprint);
        write_or_null(out, "profile", spawn.profile);
        out.member("report", kReports[spawn.report]).key("by");
        // Null stands for the parent; the reader takes anything but "user" as that.
        spawn.by == ChildStarter::user ? out.value("user") : out.null();
        write_or_null(out, "purpose", spawn.purpose);
        if (!spawn.replaces.empty()) out.member("replaces", spawn.replaces);
        if (!spawn.call.empty()) out.member("call", spawn.call);
        // Without the mode the reader skips the root requests as well, so the last round leaves
        // them all out together.
        if (spawn.permission_mode && kept != replaces_only) {
            const bool with_messages = spawn.root.messages && kept == all;
            out.member("permission_mode", kPermissions[*spawn.permission_mode]);
            if (!spawn.root.intent.empty()) out.member("root_user_intent_context", spawn.root.intent);
            // The key is written even without messages: null reads back as no list, while [] reads
            // back as a list that is known to be empty.
            out.key("root_user_messages");
            if (with_messages) {
                out.begin_array();
                for (const std::string& message : *spawn.root.messages) out.value(message);
                out.end_array();
            } else {
                out.null();
            }
            // Messages that were left out can't count as complete, whatever the caller said.
            out.member("root_user_evidence_complete", spawn.root.complete && with_messages);
        }
        // Already JSON text, so it goes in as it is and not as a quoted string.
        if (!started_with.empty()) out.key("started_with").raw(started_with);
        out.end_object();
        if (text.size() > kMostBytes) continue;
        if (kept != all)
            trace("subagent", "admission cut from a spawn line kept={} bytes={} limit={}", kLabels[kept],
                  text.size(), kMostBytes);
        break;
    }
    return text;
}

// Only the size, the parse, the agent, the fingerprint and the profile's form can make this fail.
// Anything else that is missing or unknown falls back to a default.
Result<ChildSpawn> read_child_spawn(std::string_view json, std::string* agent) {
    if (json.empty() || json.size() > kMostBytes) return fail("InvalidState");
    auto document = json::Document::parse(std::string(json));
    if (!document) return fail("InvalidState");
    const json::Value root = document->root();
    ChildSpawn spawn{.agent = std::string(root["agent"].text()),
                     .fingerprint = std::string(root["fingerprint"].text()),
                     .profile = std::string(root["profile"].text()),
                     .purpose = std::string(root["purpose"].text())};
    spawn.replaces = root["replaces"].text();
    spawn.call = root["call"].text();
    // Has to come before the checks below, so that the caller learns the name even if the
    // fingerprint is bad. It stays untouched if the JSON can't be parsed or the name is no word.
    if (agent && is_word(spawn.agent, true)) *agent = spawn.agent;
    if (!is_any_hex(spawn.fingerprint, 64, 64) || !is_word(spawn.agent, true) ||
        (!spawn.profile.empty() && !is_word(spawn.profile, false)))
        return fail("InvalidState");
    // One that says nothing of reports wants none.
    spawn.report = kReports.find(root["report"].text()).value_or(ChildReportRule::never);
    if (root["by"].text() == "user") spawn.by = ChildStarter::user;
    // A snapshot counts only beside a profile. One that can't be read is traced and left unset,
    // and the record still holds.
    if (const json::Value started = root["started_with"]; started && !spawn.profile.empty()) {
        spawn.started_with = read_profile_snapshot(started);
        if (!spawn.started_with) trace("subagent", "what {} started with can't be read", spawn.agent);
    }
    spawn.permission_mode = kPermissions.find(root["permission_mode"].text());
    const json::Value messages = root["root_user_messages"];
    // With 257 messages the mode is kept, but intent, messages and completeness all stay at their
    // defaults: a list is never taken in part.
    if (!spawn.permission_mode || messages.size() > kMostRootMessages) return spawn;
    spawn.root.intent = root["root_user_intent_context"].text();
    spawn.root.complete = root["root_user_evidence_complete"].boolean().value_or(false);
    if (messages.is(json::Kind::array)) {
        spawn.root.messages.emplace();
        for (json::Value message : messages.items()) spawn.root.messages->emplace_back(message.text());
    }
    return spawn;
}

// Cause, unrun and closed are written only when they differ from the defaults that the reader
// fills in; report and by always are.
std::string child_finish_json(const ChildFinish& finish) {
    std::string text;
    json::Writer out(text, json::Writer::Style::store);
    out.begin_object();
    if (!finish.failure.empty()) {
        std::string_view kept = finish.failure;
        const bool cut = kept.size() > kMostFailure;
        // Leaves room for the three dots: a failure of 300 bytes becomes at most 253 and "...", so
        // 256, while one of exactly 256 stays whole.
        if (cut) kept = utf8_prefix(kept, kMostFailure - 3);
        out.member("failure", std::string(kept) + (cut ? "..." : ""));
    }
    out.member("report", finish.report).member("by", finish.by == ChildStarter::user ? "user" : "parent");
    if (finish.cause) out.member("cause", kStops[*finish.cause]);
    if (finish.unrun) out.member("unrun", finish.unrun);
    if (finish.closed) out.member("closed", true);
    out.end_object();
    return text;
}

// Has no way to fail: an empty, oversized or broken text gives a finish by the parent that is to
// be reported, so a damaged record doesn't silence the news.
ChildFinish read_child_finish(std::string_view json) {
    ChildFinish finish;
    if (json.empty() || json.size() > kMostBytes) return finish;
    auto document = json::Document::parse(std::string(json));
    if (!document) return finish;
    const json::Value root = document->root();
    finish.failure = root["failure"].text();
    // Missing means true here, unlike a start, where a missing rule means never.
    finish.report = root["report"].boolean().value_or(true);
    if (root["by"].text() == "user") finish.by = ChildStarter::user;
    finish.cause = kStops.find(root["cause"].text());
    finish.unrun = root["unrun"].unsigned_().value_or(0);
    finish.closed = root["closed"].boolean().value_or(false);
    return finish;
}

// Gives the same words that the finish record stores.
std::string_view word(ChildStop cause) { return kStops[cause]; }

}  // namespace zelk::sessions
