/*
 * Turns the folder of an earlier session layout into a session of the store. For one folder,
 * Conversion stores the files, replays the old turns as records into a staged session, and adds
 * settings, subagents and a list of what was left out; it shows only once it is published. Family
 * does this for a session and its subagents, which are published first and withdrawn should the
 * session itself fail. Of the two entry points, one converts strictly under the same id, while the
 * other makes a copy under a new id and puts up with damaged turns and rules.
 */
#include "engine/sessions/legacy/convert.h"

#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

#include "base/crypto/random.h"
#include "base/files/copy_tree.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/old_family.h"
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

// Bytes read of permissions.json, left-out files listed by name, and blobs that one record refers
// to.
constexpr size_t kMaxRules = 1 << 20, kMaxListed = 32, kMaxReferences = 4096;

// Calls whose arguments were no JSON object never ran: the conversation shows them with none, and the model
// learns why.
void repair_calls(ToolStep& step) {
    using enum ToolCall::Arguments;
    for (ToolCall& call : step.assistant.tool_calls) {
        if (call.argument_integrity == valid) continue;
        auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
        const bool answered = result != step.tool_results.end();
        // Marked as valid whatever happens next; the old value decides between the two repairs.
        const bool malformed = std::exchange(call.argument_integrity, valid) == malformed_json;
        // Arguments that are JSON but no object stay as they are where the provider ran the call
        // itself.
        if (!malformed && (call.provider_result || (answered && result->provider_native))) continue;
        trace("convert", "persisted_tool_arguments_repaired legacy {} {} {}", call.id, call.name,
              malformed ? "malformed_json" : "non_object_json");
        call.arguments_json = "{}";
        // Only malformed JSON gets its result replaced. A call with other arguments keeps the
        // result it had, and one without an answer gets none here.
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
        // These point at the old output. Were the handle kept, take_outputs, which runs next,
        // would look up that file and put its text back.
        result->output_handle.clear();
        result->preview.clear();
        // Read before the text is moved away in the next line.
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
    // Called between entries: the first call 150 ms or more after the start speaks, and a shorter
    // conversion says nothing.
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
    // The error at which reading stopped; the turns before it are kept.
    std::string damage;
    // There were permission rules, but they couldn't be used, and the copy has none.
    bool rules_dropped{};
};

// Converts one folder. The order is run, add_child for each subagent, finish, and then the caller
// publishes. It holds references to what it is given, and put_blob_ captures this, so those must
// outlive it and it can't be moved.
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
        // Their content goes into the log, or only saved work.
        std::set<std::string> done = {"session.json", "permissions.json", "history-cache.bin",
                                      "session.lock"};
        // In the single-file layout the turns don't come from an events.jsonl, so one that lies
        // there is kept like any other file.
        if (old_.layout != OldSession::Layout::single_file) done.insert("events.jsonl");
        if (old_.layout == OldSession::Layout::event_log_v1) done.insert("authority.json");
        // A terminal folder that wasn't copied whole is stored with the other files, so that its
        // losses are listed.
        if (with_terminal) done.insert("terminal");
        at_ = old_.created_ms;
        // Files come before turns: take_image and take_outputs look up in files_ what a turn
        // refers to.
        TRY(files_.store_all(done, staged_));
        patience_.look();
        auto read = read_old_turns(folder_, old_, [this](OldEntry entry) -> Result<void> {
            patience_.look();
            // Times never go back in the new log: entries of 10, 30 and 20 are written as 10, 30
            // and 30.
            at_ = std::max(at_, entry.at_ms);
            // Each set of rules replaces the one before, so the last stands. It is no entry of the
            // conversation and isn't counted.
            if (auto* found = std::get_if<OldRules>(&entry.what)) {
                rules_ = std::move(found->json);
                return {};
            }
            ++entries_;
            auto* turn = std::get_if<Turn>(&entry.what);
            auto written =
                turn ? write(std::move(*turn), entry.open) : write(std::get<OldCompaction>(entry.what));
            // Errors of the store go on as they are. Others mean that an old field breaks a rule
            // of the new records, and are reported with the entry's number, from 1, compactions
            // included.
            if (written || is_of_store(written.error())) return written;
            return fail(
                "InvalidSessionFormat",
                fmt::format("{} turn {} has a field the current format can't keep ({})",
                            old_.layout == OldSession::Layout::single_file ? "session.json" : "events.jsonl",
                            entries_, written.error().name));
        });
        // A rescue puts up with a damaged format only; other errors end it too. What was staged
        // before the damage stays.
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
            // The map from old path to digest is itself a blob, and the setting names it.
            const std::string map = TRY(put_blob_(names));
            // Blobs must be reachable from the log.
            SettingChanged moved{.key = SessionSettingKey::moved_files, .json = R"({"map":")" + map + "\"}"};
            moved.blobs.push_back(map);
            for (const auto& [path, file] : files_.stored()) {
                // A record refers to 4096 blobs at most. With 5000 files the first has the map and
                // 4095 digests, the second the other 905. Each repeats the same setting, so it
                // doesn't matter which is read last.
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
        // Both records are written together, so that the new log has no subagent that is still
        // running.
        TRY(add({ChildSpawned{child.id, child.work_id, child.spawn}}));
        return add({ChildFinished{child.id, child.work_id, child.outcome, child.finish}});
    }

    uint64_t turns() const { return numbers_.size(); }
    OldFiles& files() { return files_; }

private:
    // The one way into the staged session. Both checks pass over the whole batch before the first
    // record is added, so one that breaks a rule leaves none of its batch behind.
    Result<void> add(std::vector<Record> records) {
        TRY(shorten_items(put_blob_, records));
        for (Record& record : records) {
            auto* item = std::get_if<Item>(&record);
            // Hands blobs that no item names yet to the items that have room. What finds none
            // stays in loose_ for the next batch.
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
        // Until the first turn is written numbers_ is empty, so this keeps the first prompt for
        // set_title.
        if (numbers_.empty()) {
            const auto shown = title_from(turn.user);
            if (shown.from_text) first_prompt_ = shown.title;
        }
        for (ImageAttachment& image : turn.user.images) TRY(take_image(image));
        for (ToolStep& step : turn.execution.tool_steps) {
            // Before take_outputs, since a repaired result no longer refers to a file.
            repair_calls(step);
            for (ToolResult& result : step.tool_results) take_outputs(result);
        }
        // A turn is its start, its prompt, what it did and one record that ends it, all in a
        // single batch.
        std::vector<Record> records = {TurnStarted{}};
        auto add_to = [&](std::vector<Record> more) { std::ranges::move(more, std::back_inserter(records)); };
        add_to(TRY(prompt_records(turn.user)));
        WrittenTurn written;
        const SaveResult save = [this](ToolResult& result) { return save_result(put_blob_, result); };
        // The old session stopped while this turn ran. It is written as far as it got and then
        // ended as a crash.
        if (open) {
            turn.interruption.reset();
            add_to(TRY(new_records(turn, written, save)));
            records.push_back(TurnInterrupted{InterruptReason::crash});
        } else {
            add_to(TRY(ending_records(turn, written, save)));
            // An interrupted turn is recorded either as failed or as cancelled; one without an
            // interruption is committed.
            if (turn.interruption)
                records.push_back(TurnInterrupted{turn.interruption->failed ? InterruptReason::failed
                                                                            : InterruptReason::cancel});
            else
                records.push_back(TurnCommitted{});
        }
        TRY(add(std::move(records)));
        // The place in this list is the turn's index in the old session, the value its number in
        // the new log. Compactions are translated with it.
        numbers_.push_back(staged_.state().last_turn);
        return {};
    }

    Result<void> write(const OldCompaction& compaction) {
        CompactionRecord record{.summary = compaction.summary.summary,
                                .removed_turn_count = compaction.summary.removed_turns,
                                .compaction_count = compaction.summary.compaction_count};
        // With numbers_ 1, 2, 3 a keep_turn of 2 becomes turn 3. Without an index, or with one
        // past the end, the record names no turn to keep from.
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
        // The file must be the very picture that the turn recorded. Otherwise the picture is
        // listed as left out, and the turn goes on without it.
        if (!stored || stored->digest != image.snapshot_sha256) {
            files_.leave_out(image.snapshot_path, Cause::unavailable);
            return {};
        }
        // The content is in the store already, so the digest alone names it from here on.
        image.bytes = std::make_shared<const std::string>();
        image.snapshot_path.clear();
        return {};
    }

    // What lies in files of its own. A lost output costs itself.
    void take_outputs(ToolResult& result) {
        // An image list that isn't there loses its handle and is listed; the result's text isn't
        // touched by that.
        if (!result.image_handle.empty()) {
            const std::string path = output_path(result.image_handle);
            const OldFiles::Stored* stored = files_.find(path);
            if (!stored) files_.leave_out(path, Cause::unavailable);
            result.image_handle = stored ? image_list_handle("result-" + stored->digest + ".txt") : "";
        }
        if (result.output_handle.empty()) return;
        // The old handle is taken away first, so the early returns below leave none that leads
        // nowhere.
        const std::string path = output_path(std::exchange(result.output_handle, ""));
        const OldFiles::Stored* stored = files_.find(path);
        // A file of another size than recorded counts as lost. A recorded size of 0 says nothing
        // and isn't compared.
        if (!stored || (result.stored_bytes && result.stored_bytes != stored->bytes)) {
            if (result.output.size() == result.stored_bytes) return;  // all of it stands in the turn
            files_.leave_out(path, Cause::unavailable);
            result.output = lost_output_text(result.preview);
            return;
        }
        result.output_handle = "result-" + stored->digest + ".txt";
        result.stored_bytes = stored->bytes;
        // An incomplete result keeps the shorter text that stood in the turn.
        if (result.completeness != ToolResult::Completeness::complete) return;
        // The model read all of it. With a preview only its length is written down.
        auto text = result.preview.empty() ? staged_.read_blob(stored->digest) : fail("NotNeeded");
        // Where the text isn't needed or can't be read, blanks of the same length take its place,
        // so that the length is still right.
        result.output = text ? *std::move(text) : std::string(stored->bytes, ' ');
    }
    static std::string output_path(std::string_view handle) {
        // Keeps what is behind the last slash: "a/x.txt" becomes "tool-results/x.txt". Without a
        // slash rfind gives npos, and npos + 1 is 0, so the whole handle is kept.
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
        // Rules from the log count only where permissions.json is missing. A file that is there
        // but can't be read isn't replaced by them.
        const bool logged = !rules && rules.error() == "FileNotFound" && !rules_.empty();
        if (logged) rules = rules_;
        // Having no rules at all is fine. Unusable are those that check_rules turns down and a
        // file that can't be read.
        const bool unusable = rules ? !check_rules(*rules) : rules.error() != "FileNotFound";
        // A strict conversion fails here, so that no session silently goes on without its rules; a
        // rescue drops them and says so.
        if (unusable && !rescued_) return fail("InvalidSessionFormat", unusable_rules(rules, logged));
        if (unusable) rescued_->rules_dropped = true;
        if (rules && !unusable) set(permissions, std::string(trim(*rules)));
        set(language, quoted(old_.language));
        set_title(records);
        // The session was created with its origin workspace, so only a later move needs a setting.
        if (old_.workspace != old_.origin_workspace) set(workspace, quoted(old_.workspace));
        // The client's folder is optional, and so is each file in it: what can't be read, is no
        // UTF-8 or isn't a JSON object is passed over.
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

    // Lists show the first prompt where nobody gave a title.
    void set_title(std::vector<Record>& records) {
        // The old title comes first, then the display's unless it is longer than 240 bytes or only
        // the placeholder, then the first prompt. With none of them no title is written.
        constexpr size_t kMaxTitle = 240;
        std::string title = old_.title;
        if (const auto display = title.empty() ? read_old_display(folder_) : std::nullopt;
            display && display->title.size() <= kMaxTitle && display->title != "Untitled session")
            title = display->title;
        if (title.empty()) title = first_prompt_;
        if (!title.empty())
            records.push_back(SettingChanged{.key = SessionSettingKey::title,
                                             .json = json::quoted(title, json::Writer::Style::store)});
    }

    std::string left_out_json() {
        // Indexed by the value of Cause, so the names must stand in the order of that enum.
        constexpr std::string_view kCauses[] = {"too_large", "not_regular", "unreadable", "too_deep",
                                                "unavailable"};
        std::string text;
        json::Writer out(text, json::Writer::Style::store);
        const auto& left = files_.left_out();
        out.begin_object()
            .member("fingerprint", left.empty() ? files_.digest().value_or("") : "")
            .key("left_out")
            .begin_array();
        // Of 40 files 32 are listed, while left_out_total still says 40.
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
    uint64_t entries_ = 0;           // that were read
    // Blobs that were put into the store but that no item names yet; add empties it.
    std::vector<std::string> loose_;
    const PutBlob put_blob_ = [this](std::string_view bytes) -> Result<std::string> {
        std::string digest = TRY(staged_.put_blob(bytes));
        loose_.push_back(digest);
        return digest;
    };
};

// Whether all of it came along: what didn't is treated as any other file.
Result<bool> copy_terminal(SessionStore& store, const Folder& old, const std::string& id) {
    constexpr int kDepth = 8;
    auto source = old.folder("terminal");
    // False here as well: run then looks for a terminal among the other files and finds none.
    if (!source) return false;
    Folder live = TRY(store.live_folder("terminal", id, true));
    // An attempt that was broken off may have left part of a copy under this id.
    TRY(live.remove_tree("terminal"));
    Folder target = TRY(live.folder("terminal", Folder::Mode::any, true));
    return copy_tree(*source, target, kDepth, [&](std::string_view name, const Error& why) {
        trace("convert", "{}: {} of its terminal isn't copied: {}", id, name, why.name);
    });
}

}  // namespace

std::string left_out_notice(const std::string& id, const LeftOutFile& file) {
    return fmt::format(
        "This session was converted without {}{} because {}. Its earlier folder {}/sessions/{} "
        "keeps it.",
        printable(file.file), file.member == id ? "" : " of its subagent " + printable(file.member),
        left_out_reason(file), state_folder_label(), printable(file.member));
}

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
    // Held as long as the Member lives, and so through the whole conversion.
    std::optional<FileLock> lock;
};

// Opens an old folder and locks it. A missing folder or lock file is SessionNotFound, which
// callers may pass over; a lock that others hold is SessionBusy; whatever else goes wrong is a
// format error with its reason.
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
    auto taken = take_lock(member.folder, "session.lock", lock_wait);
    if (!taken && taken.error() == "FileNotFound") return fail("SessionNotFound");  // just converted
    if (!taken && taken.error() != "LockBusy")
        return fail("InvalidSessionFormat",
                    fmt::format("session.lock can't be opened ({})", taken.error().name));
    if (!taken) return fail("SessionBusy");
    member.lock = *std::move(taken);
    return member;
}

struct Target {  // the new session
    std::string id;
    // Set only for a subagent. convert_member then creates the session as a child and accepts a
    // folder that is marked as one.
    const std::string* parent = nullptr;  // of a subagent's
    // Brings over the subagents, once all of the session's own could be read.
    std::function<Result<std::vector<OldChild>>()> bring_children;
};

Result<ConvertedSession> convert_member(SessionStore& store, const Member& member, const Target& target,
                                        const CheckRules& check_rules, Patience& patience, Rescued* rescued) {
    auto old = read_old_session(member.folder, member.id);
    if (!old) return old.error() == "NotFound" ? fail("SessionNotFound") : std::unexpected(old.error());
    // A subagent's folder isn't converted on its own, only along with its parent.
    if (old->child && !target.parent) return fail("SessionNotFound");
    SessionCreated identity{.id = target.id, .workspace = old->origin_workspace};
    if (target.parent)
        identity.role = SessionRole::child, identity.host = SessionHost::child,
        identity.parent = *target.parent;
    auto staged =
        TRY(StagedSession::begin(store, identity, static_cast<uint64_t>(old->created_ms), Folder()));
    Conversion conversion(member.folder, *old, staged, patience, rescued);
    // One function for all the steps, so that whichever fails, the same cleanup follows.
    auto done = [&]() -> Result<void> {
        // Comes first, because run must know whether the terminal still has to be stored as files.
        const bool with_terminal = TRY(copy_terminal(store, member.folder, target.id));
        TRY(conversion.run(check_rules, with_terminal));
        // A copy without a single turn would have nothing to go on from.
        if (rescued && conversion.turns() == 0) return fail("InvalidForkPoint");
        // Not before the session's own turns were read: one that can't be converted brings over no
        // subagents.
        if (target.bring_children)
            for (const OldChild& child : TRY(target.bring_children())) TRY(conversion.add_child(child));
        TRY(conversion.finish());
        return staged.publish();
    }();
    if (!done) {
        // The terminal was copied before publishing and would be left over. If the store has a
        // session of this id after all, the folders are that one's and stay.
        if (!store.session(target.id)) store.remove_live_folders(target.id);
        return std::unexpected(done.error());
    }
    return ConvertedSession{.turns = conversion.turns(),
                            .files = conversion.files().stored().size(),
                            .left_out = std::move(conversion.files().left_out())};
}

// Families may have hundreds of members, each with files that are open at once.
class ManyFiles {
public:
    ManyFiles() {
        constexpr rlim_t kEnough = 16384;
        // Does nothing if the limit can't be read or is high enough already.
        if (::getrlimit(RLIMIT_NOFILE, &before_) != 0 || before_.rlim_cur >= kEnough) return;
        // Only the soft limit is raised, and at most to the hard one: with a hard limit of 4096 it
        // becomes 4096. This needs no privilege, but it holds for the whole process until the
        // destructor puts it back.
        const rlimit more{.rlim_cur = std::min(kEnough, before_.rlim_max), .rlim_max = before_.rlim_max};
        raised_ = ::setrlimit(RLIMIT_NOFILE, &more) == 0;
    }
    ~ManyFiles() {
        if (raised_) ::setrlimit(RLIMIT_NOFILE, &before_);
    }
    ManyFiles(const ManyFiles&) = delete;
    ManyFiles& operator=(const ManyFiles&) = delete;

private:
    rlimit before_{};
    bool raised_ = false;
};

// A session with its subagents, each of which is published before it: one that can be seen has all of them.
class Family {
public:
    Family(SessionStore& store, const CheckRules& check_rules, Patience& patience)
        : store_(store), check_rules_(check_rules), patience_(patience) {}

    Result<ConvertedSession> convert(const Member& root, Deadline lock_wait) {
        std::vector<OldChild> children = TRY(read_old_children(root.folder, root.id));
        std::optional<ManyFiles> many;
        // Kept in an optional of this function, so the raised limit lasts until the family is
        // done.
        if (children.size() > 64) many.emplace();
        std::vector<Member> members;
        // All subagents are opened and locked before the first is converted, so a busy one stops
        // the family while nothing has been published. One whose folder is gone is passed over.
        for (const OldChild& child : children) {
            auto member = open_member(store_, child.id, lock_wait, true);
            if (member) members.push_back(*std::move(member));
            if (!member && member.error() != "SessionNotFound") return std::unexpected(member.error());
        }
        auto bring_children = [&]() -> Result<std::vector<OldChild>> {
            for (const Member& member : members) TRY(bring(member, root.id));
            // Only subagents that the store now has are recorded in the parent's log; those that
            // were gone or deleted aren't.
            std::erase_if(children, [&](const OldChild& child) { return !store_.session(child.id); });
            return children;
        };
        auto converted = convert_member(store_, root, {root.id, nullptr, bring_children}, check_rules_,
                                        patience_, nullptr);
        if (!converted) {
            // Takes back only what this run published. Subagents that were there from an earlier
            // run stay.
            for (const std::string& id : brought_) (void)withdraw_session(store_, id);
            return converted;
        }
        take(root.id, *std::move(converted));
        // Only now that the session itself is published, and only for members that lost no file.
        // The old folder of another still has what was left out.
        for (const std::string& id : whole_) retire_old_folder(store_, id);
        return std::move(all_);
    }

private:
    Result<void> bring(const Member& member, const std::string& parent) {
        // Also true of a subagent that was deleted from the store, which isn't brought back. An
        // earlier run's copy counts as whole only if everything in the old folder has arrived.
        if (is_known(store_, member.id)) {  // since a run that was killed
            if (all_has_arrived(store_, member.id, member.folder)) whole_.push_back(member.id);
            return {};
        }
        auto part =
            convert_member(store_, member, {member.id, &parent, {}}, check_rules_, patience_, nullptr);
        if (!part && part.error() == "SessionNotFound") return {};
        if (!part) return std::unexpected(std::move(part).error());
        brought_.push_back(member.id);
        take(member.id, *std::move(part));
        return {};
    }

    void take(const std::string& id, ConvertedSession part) {
        trace("convert", "session={} turns={} files={} left_out={}", id, part.turns, part.files,
              part.left_out.size());
        // Only a member that came over without a loss may have its old folder retired.
        if (part.left_out.empty()) whole_.push_back(id);
        all_.turns += part.turns;
        all_.files += part.files;
        for (LeftOutFile& file : part.left_out) {
            // The conversion of one folder doesn't say whose file it was; left_out_notice needs
            // that to name the subagent and its folder.
            file.member = id;
            all_.left_out.push_back(std::move(file));
        }
    }

    SessionStore& store_;
    const CheckRules& check_rules_;
    Patience& patience_;
    ConvertedSession all_;
    std::vector<std::string> brought_, whole_;  // published by now; whose old folders may go
};

}  // namespace

Result<ConvertedSession> convert_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules, Deadline lock_wait,
                                                         const std::function<void(std::string_view)>& tell) {
    if (!is_old_id(id)) return fail("SessionNotFound");
    Patience patience(tell);
    auto converted = [&]() -> Result<ConvertedSession> {
        // The lock is taken before the store is asked, so a conversion that another process was
        // busy with has ended by the time of the check below.
        const Member root = TRY(open_member(store, id, lock_wait, false));
        // Old ids could take forms that the new store can't keep.
        if (!is_session_id(id))
            return fail("InvalidSessionFormat",
                        fmt::format("the session id {} is not one the new store can keep", id));
        if (store.session(id)) return ConvertedSession{.already_there = true};
        // Known but without a session means deleted. Converting it once more would bring it back.
        if (is_known(store, id))
            return fail("InvalidSessionFormat",
                        fmt::format("the session {} was deleted from the new store", id));
        return Family(store, check_rules, patience).convert(root, lock_wait);
    }();
    // Another process may have been quicker.
    if (!converted && converted.error() != "SessionBusy" && store.session(id))
        return ConvertedSession{.already_there = true};
    return converted;
}

// Makes a copy under a new id and keeps all that can be read. The old folder isn't retired and
// nothing waits for a lock: a session in use is an error at once.
Result<RecoveredSession> recover_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules) {
    if (!is_old_id(id)) return fail("NotFound");
    auto root = open_member(store, id, Deadline::in_ms(0), false);
    if (!root) return root.error() == "SessionNotFound" ? fail("NotFound") : std::unexpected(root.error());
    Patience patience({});
    Rescued rescued;
    std::vector<std::string> brought;
    const std::string copy_id = random_id();
    auto bring_children = [&]() -> Result<std::vector<OldChild>> {
        std::vector<OldChild> children;
        // A list of subagents that can't be read counts as empty, so that the session itself can
        // still be rescued.
        for (OldChild& child : read_old_children(root->folder, id).value_or(std::vector<OldChild>())) {
            auto member = open_member(store, child.id, Deadline::in_ms(0), true);
            Rescued of_child;
            // Each copy gets an id of its own and points to the parent's copy, which is published
            // after it.
            const Target copy{.id = random_id(), .parent = &copy_id, .bring_children = {}};
            auto made = member ? convert_member(store, *member, copy, check_rules, patience, &of_child)
                               : std::unexpected(member.error());
            // A subagent that fails costs only itself, unlike in a strict conversion.
            if (!made) {
                trace("convert", "subagent {} of {} stays behind: {}", child.id, id, made.error().name);
                continue;
            }
            // The parent's log must name the copy and not the old subagent.
            child.id = copy.id;
            brought.push_back(copy.id);
            children.push_back(std::move(child));
        }
        return children;
    };
    auto made =
        convert_member(store, *root, {copy_id, nullptr, bring_children}, check_rules, patience, &rescued);
    if (!made) {
        // The copies of the subagents are published by now and would be left without a parent.
        for (const std::string& child : brought) {
            (void)withdraw_session(store, child);
            store.remove_live_folders(child);
        }
        return made.error() == "SessionNotFound" ? fail("NotFound") : std::unexpected(made.error());
    }
    RecoveredSession recovered{.id = copy_id,
                               .turns = made->turns,
                               .permissions_dropped = rescued.rules_dropped,
                               .live_files_copied = true,
                               .damage = std::move(rescued.damage),
                               .losses = {}};
    for (const LeftOutFile& file : made->left_out) {
        // One missing file of the terminal is enough for the copy to count as incomplete.
        if (file.file.starts_with("terminal/")) recovered.live_files_copied = false;
        recovered.losses.push_back({.blob = file.file, .problem = "missing"});
    }
    return recovered;
}

}  // namespace zelk::sessions
