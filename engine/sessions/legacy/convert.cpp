#include "engine/sessions/legacy/convert.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

#include "base/crypto/random.h"
#include "base/files/copy_tree.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/old_files.h"
#include "engine/sessions/legacy/old_session.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/turn_items.h"
#include "engine/sessions/store/append_rules.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/saved_outputs.h"
#include "engine/sessions/store/staged_session.h"
#include "engine/sessions/store/turn_writer.h"

namespace zelk::sessions {
namespace {

using Cause = LeftOutFile::Cause;

constexpr size_t kMaxRules = 1 << 20, kMaxListed = 32, kMaxReferences = 4096;

struct OldChild {
    std::string id, work_id;
    ChildOutcome outcome{};
};

// The subagents whose sessions are kept beside this one.
Result<std::vector<OldChild>> read_children(const Folder& folder, const std::string& parent) {
    constexpr size_t kMaxFile = 512 << 10, kMaxChildren = 256;
    constexpr std::pair<std::string_view, ChildOutcome> kOutcomes[] = {
        {"completed", ChildOutcome::ok},
        {"failed", ChildOutcome::failed},
        {"cancelled", ChildOutcome::cancelled},
        {"interrupted", ChildOutcome::interrupted},
        {"lost", ChildOutcome::lost}};
    std::vector<OldChild> children;
    auto below = folder.folder("subagent");
    auto text = below ? read_file(*below, "children.json", kMaxFile) : std::unexpected(below.error());
    if (!text && text.error() == "FileNotFound") return children;
    auto unfit = [](std::string_view why) {
        return fail("InvalidSessionFormat", "subagent/children.json " + std::string(why));
    };
    if (!text) return unfit(fmt::format("can't be read ({})", text.error().name));
    const auto document = json::Document::parse(*std::move(text));
    if (!document) return unfit("is not valid JSON");
    const uint64_t schema = (*document)["schema_version"].unsigned_().value_or(0);
    const json::Value list = (*document)["children"];
    if (schema < 1 || schema > 2) return unfit("UnsupportedSchema");
    if ((*document)["parent_id"].text() != parent) return unfit("InvalidParentId");
    if (!list.is(json::Kind::array) || list.size() > kMaxChildren) return unfit("InvalidState");
    for (json::Value stored : list.items()) {
        OldChild child{.id = std::string(stored["id"].text()),
                       .work_id = std::string(stored["last_work_id"].text()),
                       .outcome = ChildOutcome::interrupted};
        if (!is_old_id(child.id) || child.id == parent) return unfit("InvalidState");
        if (child.work_id.empty()) child.work_id = stored["active"]["id"].text();
        if (child.work_id.empty()) child.work_id = child.id;
        for (const auto& [word, outcome] : kOutcomes)
            if (stored["last_outcome"].text() == word) child.outcome = outcome;
        children.push_back(std::move(child));
    }
    return children;
}

// Calls whose arguments were no JSON object never ran: the conversation shows them with none, and the model
// learns why.
void repair_calls(ToolStep& step) {
    using enum ToolCall::Arguments;
    for (ToolCall& call : step.assistant.tool_calls) {
        if (call.argument_integrity == valid) continue;
        auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
        const bool answered = result != step.tool_results.end();
        const bool malformed = std::exchange(call.argument_integrity, valid) == malformed_json;
        if (!malformed && (call.provider_result || (answered && result->provider_native))) continue;
        trace("convert", "persisted_tool_arguments_repaired legacy {} {} {}", call.id, call.name,
              malformed ? "malformed_json" : "non_object_json");
        call.arguments_json = "{}";
        if (!malformed || !answered) continue;
        std::string text;
        json::Writer(text)
            .begin_object()
            .key("error")
            .begin_object()
            .member("type", "tool_execution_failed")
            .member("tool_name", call.name)
            .member("message", "Tool arguments were not valid JSON.")
            .member("suggestion",
                    "Reissue the tool call with complete valid JSON arguments matching the tool schema.")
            .end_object()
            .end_object();
        result->output_handle.clear();
        result->preview.clear();
        result->output_bytes = result->stored_bytes = text.size();
        result->output = std::move(text);
        result->completeness = ToolResult::Completeness::complete;
        result->failed = true;
        result->provider_native = false;
    }
}

// Says once that it takes a while.
class Patience {
public:
    explicit Patience(std::function<void(std::string_view)> tell) : tell_(std::move(tell)) {}
    void look() {
        constexpr int64_t kPatienceMs = 150;
        if (told_ || monotonic_ms() - began_ms_ < kPatienceMs) return;
        told_ = true;
        if (tell_) tell_("Converting this session from the previous session format…");
    }

private:
    const std::function<void(std::string_view)> tell_;
    const int64_t began_ms_ = monotonic_ms();
    bool told_ = false;
};

// For who rescues a session: what can't be read is missing in its copy.
struct Rescued {
    std::string damage;
    bool rules_dropped{};
};

class Conversion {
public:
    Conversion(const Folder& folder, const OldSession& old, StagedSession& staged, Patience& patience,
               Rescued* rescued)
        : folder_(folder),
          old_(old),
          staged_(staged),
          patience_(patience),
          rescued_(rescued),
          files_(folder) {}

    Result<void> run(const CheckRules& check_rules, bool with_terminal) {
        std::set<std::string> done = {"session.json",  "events.jsonl",      "permissions.json",
                                      "recovery.json", "history-cache.bin", "session.lock"};
        if (old_.layout == OldSession::Layout::event_log_v1) done.insert("authority.json");
        if (with_terminal) done.insert("terminal");
        at_ = old_.created_ms;
        TRY(files_.store_all(done, staged_));
        patience_.look();
        auto read = read_old_turns(folder_, old_, [this](OldEntry entry) -> Result<void> {
            patience_.look();
            at_ = std::max(at_, entry.at_ms);
            if (auto* turn = std::get_if<Turn>(&entry.what)) return write(std::move(*turn), entry.open);
            if (auto* found = std::get_if<OldRules>(&entry.what)) {
                rules_ = std::move(found->json);
                return {};
            }
            return write(std::get<OldCompaction>(entry.what));
        });
        if (!read && (!rescued_ || read.error() != "InvalidSessionFormat")) return read;
        if (!read) rescued_->damage = std::move(read).error().text;
        at_ = std::max(at_, old_.updated_ms);
        return settings(check_rules);
    }

    // What must come last: what was left out, and where the others are.
    Result<void> finish() {
        if (!files_.stored().empty()) {
            std::string names;
            json::Writer out(names, json::Writer::Style::store);
            out.begin_object();
            for (const auto& [path, file] : files_.stored()) out.member(path, file.digest);
            out.end_object();
            const std::string map = TRY(put_blob_(names));
            // Blobs must be reachable from the log.
            SettingChanged moved{.key = SessionSettingKey::moved_files, .json = R"({"map":")" + map + "\"}"};
            moved.blobs.push_back(map);
            for (const auto& [path, file] : files_.stored()) {
                if (moved.blobs.size() == kMaxReferences) {
                    TRY(add({moved}));
                    moved.blobs.clear();
                }
                moved.blobs.push_back(file.digest);
            }
            TRY(add({std::move(moved)}));
        }
        return add({SettingChanged{.key = SessionSettingKey::v1_source, .json = left_out_json()}});
    }

    // Of a child whose session came over as well.
    Result<void> add_child(const OldChild& child) {
        TRY(add({ChildSpawned{child.id, child.work_id, {}}}));
        return add({ChildFinished{child.id, child.work_id, child.outcome, {}}});
    }

    uint64_t turns() const { return numbers_.size(); }
    OldFiles& files() { return files_; }

private:
    Result<void> add(std::vector<Record> records) {
        TRY(shorten_items(put_blob_, records));
        for (Record& record : records) {
            auto* item = std::get_if<Item>(&record);
            while (item && !loose_.empty() && item->blobs.size() < kMaxReferences) {
                if (std::ranges::count(item->blobs, loose_.back()) == 0) item->blobs.push_back(loose_.back());
                loose_.pop_back();
            }
        }
        TRY(check_records(records));
        TRY(fit_records(records, staged_.state()));
        for (const Record& record : records) TRY(staged_.add(record, static_cast<uint64_t>(at_)));
        return {};
    }

    Result<void> write(Turn turn, bool open) {
        if (numbers_.empty()) {
            const auto shown = title_from({std::make_shared<const HistoryEntry>(Turn{.user = turn.user})});
            if (shown.from_text) first_prompt_ = shown.title;
        }
        for (ImageAttachment& image : turn.user.images) TRY(take_image(image));
        for (ToolStep& step : turn.execution.tool_steps) {
            repair_calls(step);
            for (ToolResult& result : step.tool_results) take_outputs(result);
        }
        std::vector<Record> records = {TurnStarted{}};
        auto add_to = [&](std::vector<Record> more) { std::ranges::move(more, std::back_inserter(records)); };
        add_to(TRY(prompt_records(turn.user)));
        WrittenTurn written;
        const SaveResult save = [this](ToolResult& result) { return save_result(put_blob_, result); };
        if (open) {
            turn.interruption.reset();
            add_to(TRY(new_records(turn, written, save)));
            records.push_back(TurnInterrupted{InterruptReason::crash});
        } else {
            add_to(TRY(ending_records(turn, written, save)));
            if (turn.interruption)
                records.push_back(TurnInterrupted{turn.interruption->failed ? InterruptReason::failed
                                                                            : InterruptReason::cancel});
            else
                records.push_back(TurnCommitted{});
        }
        TRY(add(std::move(records)));
        numbers_.push_back(staged_.state().last_turn);
        return {};
    }

    Result<void> write(const OldCompaction& compaction) {
        CompactionRecord record{.summary = compaction.summary.summary,
                                .removed_turn_count = compaction.summary.removed_turns,
                                .compaction_count = compaction.summary.compaction_count};
        if (compaction.keep_turn && *compaction.keep_turn < numbers_.size()) {
            record.keep_from_turn = numbers_[*compaction.keep_turn];
            record.keep_tool_steps = compaction.keep_steps;
            record.keep_steering = compaction.keep_steering;
        }
        return add({Compacted{.json = compaction_json(record)}});
    }

    // Its item names the blob that has the bytes.
    Result<void> take_image(ImageAttachment& image) {
        if (image.bytes && !image.bytes->empty()) {  // they stood in the turn
            image.snapshot_sha256 = TRY(put_blob_(*image.bytes));
            return {};
        }
        if (image.snapshot_path.empty()) return {};
        const OldFiles::Stored* stored = files_.find(image.snapshot_path);
        if (!stored || stored->digest != image.snapshot_sha256) {
            files_.leave_out(image.snapshot_path, Cause::unavailable);
            return {};
        }
        image.bytes = std::make_shared<const std::string>();
        image.snapshot_path.clear();
        return {};
    }

    // What lies in files of its own. A lost output costs itself.
    void take_outputs(ToolResult& result) {
        if (!result.image_handle.empty()) {
            const std::string path = output_path(result.image_handle);
            const OldFiles::Stored* stored = files_.find(path);
            if (!stored) files_.leave_out(path, Cause::unavailable);
            result.image_handle = stored ? image_list_handle("result-" + stored->digest + ".txt") : "";
        }
        if (result.output_handle.empty()) return;
        const std::string path = output_path(std::exchange(result.output_handle, ""));
        const OldFiles::Stored* stored = files_.find(path);
        if (!stored || (result.stored_bytes && result.stored_bytes != stored->bytes)) {
            if (result.output.size() == result.stored_bytes) return;  // all of it stands in the turn
            files_.leave_out(path, Cause::unavailable);
            result.output = lost_output_text(result.preview);
            return;
        }
        result.output_handle = "result-" + stored->digest + ".txt";
        result.stored_bytes = stored->bytes;
        if (result.completeness != ToolResult::Completeness::complete) return;
        // The model read all of it. With a preview only its length is written down.
        auto text = result.preview.empty() ? staged_.read_blob(stored->digest) : fail("NotNeeded");
        result.output = text ? *std::move(text) : std::string(stored->bytes, ' ');
    }
    static std::string output_path(std::string_view handle) {
        return "tool-results/" + std::string(handle.substr(handle.rfind('/') + 1));
    }

    Result<void> settings(const CheckRules& check_rules) {
        using enum SessionSettingKey;
        std::vector<Record> records;
        auto set = [&](SessionSettingKey key, std::string json) {
            records.push_back(SettingChanged{.key = key, .json = std::move(json)});
        };
        auto quoted = [](std::string_view text) { return json::quoted(text, json::Writer::Style::store); };
        if (old_.model)
            if (auto choice = model_choice_json(*old_.model)) set(prefs, *std::move(choice));
        auto rules = read_file(folder_, "permissions.json", kMaxRules);
        if (!rules && rules.error() == "FileNotFound" && !rules_.empty()) rules = rules_;
        if (rules && !check_rules(*rules)) rules = fail("InvalidPermissionState");
        const bool unusable = !rules && rules.error() != "FileNotFound";
        if (unusable && !rescued_)
            return fail("InvalidSessionFormat",
                        fmt::format("permissions.json can't be read ({})", rules.error().name));
        if (unusable) rescued_->rules_dropped = true;
        if (rules) set(permissions, *std::move(rules));
        set(language, quoted(old_.language));
        // Lists show the first prompt where nobody gave a title.
        if (const std::string& shown = old_.title.empty() ? first_prompt_ : old_.title; !shown.empty())
            set(title, quoted(shown));
        if (old_.workspace != old_.origin_workspace) set(workspace, quoted(old_.workspace));
        if (auto client = folder_.folder("client")) {
            auto prompt = read_file(*client, "system-prompt.txt", 64 << 10);
            if (prompt && is_utf8(*prompt)) set(client_prompt, quoted(*prompt));
            auto identities = read_file(*client, "mcp-tool-identities.json", 256 << 10);
            auto object =
                identities ? json::Document::parse(*identities) : std::unexpected(identities.error());
            if (object && object->root().is(json::Kind::object))
                set(tool_identities, std::string(object->root().raw()));
        }
        return add(std::move(records));
    }

    std::string left_out_json() {
        constexpr std::string_view kCauses[] = {"too_large", "not_regular", "unreadable", "too_deep",
                                                "unavailable"};
        std::string text;
        json::Writer out(text, json::Writer::Style::store);
        const auto& left = files_.left_out();
        out.begin_object()
            .member("fingerprint", left.empty() ? files_.digest().value_or("") : "")
            .key("left_out")
            .begin_array();
        for (size_t i = 0; i < std::min(left.size(), kMaxListed); ++i)
            out.begin_object()
                .member("file", left[i].file)
                .member("cause", kCauses[static_cast<size_t>(left[i].cause)])
                .member("bytes", left[i].bytes)
                .end_object();
        out.end_array().member("left_out_total", left.size()).end_object();
        return text;
    }

    const Folder& folder_;
    const OldSession& old_;
    StagedSession& staged_;
    Patience& patience_;
    Rescued* const rescued_;
    OldFiles files_;
    std::string first_prompt_, rules_;
    int64_t at_ = 0;                 // of the record that is written
    std::vector<uint64_t> numbers_;  // of the turns, in the new log
    std::vector<std::string> loose_;
    const PutBlob put_blob_ = [this](std::string_view bytes) -> Result<std::string> {
        std::string digest = TRY(staged_.put_blob(bytes));
        loose_.push_back(digest);
        return digest;
    };
};

Result<bool> copy_terminal(SessionStore& store, const Folder& old, const std::string& id, OldFiles& files) {
    constexpr int kDepth = 8;
    auto source = old.folder("terminal");
    if (!source) return false;
    Folder live = TRY(store.live_folder("terminal", id, true));
    TRY(live.remove_tree("terminal"));
    Folder target = TRY(live.folder("terminal", Folder::Mode::any, true));
    return copy_tree(*source, target, kDepth, [&](std::string_view name, const Error& why) {
        files.leave_out("terminal/" + std::string(name),
                        why == "TooDeep" ? Cause::too_deep : Cause::unreadable);
    });
}

}  // namespace

std::string left_out_reason(const LeftOutFile& file) {
    switch (file.cause) {
        case Cause::too_large:
            return fmt::format("it is {} bytes, more than the {} the new store keeps in one file", file.bytes,
                               kMaxBlobBytes);
        case Cause::not_regular: return "it is not a file or folder";
        case Cause::unreadable: return "it can't be read";
        case Cause::too_deep: return "it is nested deeper than the copy goes";
        case Cause::unavailable: return "it is missing or not what its result records";
    }
    return {};
}

namespace {

// One folder, and who works on it with an earlier version holds its lock.
struct Member {
    std::string id;
    Folder folder;
    std::optional<FileLock> lock;
};

Result<Member> open_member(const SessionStore& store, const std::string& id, Deadline lock_wait,
                           bool subagent) {
    auto sessions = old_sessions(store);
    auto folder = sessions ? sessions->folder(id) : std::unexpected(sessions.error());
    if (!folder) {
        if (folder.error() == "FileNotFound") return fail("SessionNotFound");
        return fail("InvalidSessionFormat",
                    fmt::format("its folder can't be opened ({})", folder.error().name));
    }
    Member member{id, *std::move(folder), {}};
    TRY(check_only_owner_writes(member.folder, id, subagent));
    if (!member.folder.exists("session.lock").value_or(false)) return member;
    auto taken = take_lock(member.folder, "session.lock", lock_wait);
    if (!taken && taken.error() != "LockBusy")
        return fail("InvalidSessionFormat",
                    fmt::format("session.lock can't be opened ({})", taken.error().name));
    if (!taken) return fail("SessionBusy");
    member.lock = *std::move(taken);
    return member;
}

struct Target {  // the new session
    std::string id;
    const std::string* parent = nullptr;  // of a subagent's
    std::vector<OldChild> children;       // whose sessions came over
};

Result<ConvertedSession> convert_member(SessionStore& store, const Member& member, const Target& target,
                                        const CheckRules& check_rules, Patience& patience, Rescued* rescued) {
    auto old = read_old_session(member.folder, member.id);
    if (!old) return old.error() == "NotFound" ? fail("SessionNotFound") : std::unexpected(old.error());
    if (old->child && !target.parent) return fail("SessionNotFound");
    SessionCreated identity{.id = target.id, .workspace = old->origin_workspace};
    if (target.parent)
        identity.role = SessionRole::child, identity.host = SessionHost::child,
        identity.parent = *target.parent;
    auto staged =
        TRY(StagedSession::begin(store, identity, static_cast<uint64_t>(old->created_ms), Folder()));
    Conversion conversion(member.folder, *old, staged, patience, rescued);
    bool with_terminal = false;
    auto done = [&]() -> Result<void> {
        with_terminal = TRY(copy_terminal(store, member.folder, target.id, conversion.files()));
        TRY(conversion.run(check_rules, with_terminal));
        if (rescued && conversion.turns() == 0) return fail("InvalidForkPoint");
        for (const OldChild& child : target.children) TRY(conversion.add_child(child));
        TRY(conversion.finish());
        return staged.publish();
    }();
    if (!done) {
        if (!store.session(target.id)) store.remove_live_folders(target.id);
        return std::unexpected(done.error());
    }
    return ConvertedSession{.turns = conversion.turns(),
                            .files = conversion.files().stored().size(),
                            .left_out = std::move(conversion.files().left_out())};
}

}  // namespace

Result<ConvertedSession> convert_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules, Deadline lock_wait,
                                                         const std::function<void(std::string_view)>& tell) {
    if (!is_old_id(id)) return fail("SessionNotFound");
    Patience patience(tell);
    const Member root = TRY(open_member(store, id, lock_wait, false));
    if (!is_session_id(id))
        return fail("InvalidSessionFormat",
                    fmt::format("the session id {} is not one the new store can keep", id));
    if (store.session(id)) return ConvertedSession{.already_there = true};
    if (is_known(store, id)) return fail("SessionNotFound");  // it was deleted

    // Its subagents first: a session that can be seen has all of them.
    std::vector<OldChild> children = TRY(read_children(root.folder, id));
    std::vector<Member> members;
    for (const OldChild& child : children) {
        auto member = open_member(store, child.id, lock_wait, true);
        if (member) members.push_back(*std::move(member));
        if (!member && member.error() != "SessionNotFound") return std::unexpected(member.error());
    }
    ConvertedSession converted;
    std::vector<std::string> whole;
    auto take = [&](const Member& member, ConvertedSession part) {
        trace("convert", "session={} turns={} files={} left_out={}", member.id, part.turns, part.files,
              part.left_out.size());
        if (part.left_out.empty()) whole.push_back(member.id);
        converted.turns += part.turns;
        converted.files += part.files;
        for (LeftOutFile& file : part.left_out) {
            file.member = member.id;
            converted.left_out.push_back(std::move(file));
        }
    };
    for (const Member& member : members) {
        if (is_known(store, member.id)) continue;
        auto part = convert_member(store, member, {member.id, &id, {}}, check_rules, patience, nullptr);
        if (!part && part.error() == "SessionNotFound") continue;
        if (!part) return part;
        take(member, *std::move(part));
    }
    std::erase_if(children, [&](const OldChild& child) { return !store.session(child.id); });
    take(root, TRY(convert_member(store, root, {id, nullptr, std::move(children)}, check_rules, patience,
                                  nullptr)));
    for (const std::string& member : whole) retire_old_folder(store, member);
    return converted;
}

Result<RecoveredSession> recover_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules) {
    if (!is_old_id(id)) return fail("NotFound");
    auto root = open_member(store, id, Deadline::in_ms(0), false);
    if (!root) return root.error() == "SessionNotFound" ? fail("NotFound") : std::unexpected(root.error());
    Patience patience({});
    Rescued rescued;
    Target target{.id = random_id(), .children = {}};
    for (OldChild& child : read_children(root->folder, id).value_or(std::vector<OldChild>())) {
        auto member = open_member(store, child.id, Deadline::in_ms(0), true);
        Rescued of_child;
        const Target copy{.id = random_id(), .parent = &target.id, .children = {}};
        auto made = member ? convert_member(store, *member, copy, check_rules, patience, &of_child)
                           : std::unexpected(member.error());
        if (!made) {
            trace("convert", "subagent {} of {} stays behind: {}", child.id, id, made.error().name);
            continue;
        }
        child.id = copy.id;
        target.children.push_back(std::move(child));
    }
    auto made = convert_member(store, *root, target, check_rules, patience, &rescued);
    if (!made) {
        for (const OldChild& child : target.children) {
            (void)delete_session(store, child.id);
            store.remove_live_folders(child.id);
        }
        return made.error() == "SessionNotFound" ? fail("NotFound") : std::unexpected(made.error());
    }
    RecoveredSession recovered{.id = target.id,
                               .turns = made->turns,
                               .permissions_dropped = rescued.rules_dropped,
                               .live_files_copied = true,
                               .damage = std::move(rescued.damage),
                               .losses = {}};
    for (const LeftOutFile& file : made->left_out) {
        if (file.file.starts_with("terminal/")) recovered.live_files_copied = false;
        recovered.losses.push_back({.blob = file.file, .problem = "missing"});
    }
    return recovered;
}

}  // namespace zelk::sessions
