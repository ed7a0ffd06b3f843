#include "engine/sessions/legacy/convert.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/crypto/hash.h"
#include "base/files/copy_tree.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"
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
constexpr int kDepth = 8;
constexpr std::string_view kTrash = "trash+v1";

bool is_old_id(std::string_view id) {
    return is_session_id(id) && id != "v2" && id != "latest" && id != kTrash;
}

// Everything in an old folder, and what has become of it.
class OldFiles {
public:
    explicit OldFiles(const Folder& folder) : folder_(folder) {}

    // The file's bytes, in the new session from now on.
    Result<std::string> take(const std::string& path, const PutBlob& put_blob) {
        if (auto known = digests_.find(path); known != digests_.end()) return known->second;
        auto bytes = read(path);
        if (!bytes) return std::unexpected(bytes.error());
        std::string digest = TRY(put_blob(*bytes));
        digests_.emplace(path, digest);
        return digest;
    }
    Result<std::string> read(const std::string& path) const {
        const size_t slash = path.rfind('/');
        if (slash == path.npos) return read_file(folder_, path, kMaxBlobBytes);
        Folder below = TRY(open(path.substr(0, slash)));
        return read_file(below, path.substr(slash + 1), kMaxBlobBytes);
    }
    void leave_out(std::string path, Cause cause, uint64_t bytes = 0) {
        if (std::ranges::count(left_out_, path, &LeftOutFile::file) == 0)
            left_out_.push_back({cause, std::move(path), bytes});
    }

    // Takes what else lies there: a tool may still ask for it by name. `done`: what has been read.
    Result<void> take_rest(const std::set<std::string>& done, const PutBlob& put_blob) {
        return take_rest(folder_, "", done, put_blob, 0);
    }

    const std::map<std::string, std::string>& digests() const { return digests_; }
    std::vector<LeftOutFile>& left_out() { return left_out_; }

private:
    static bool is_of_store(const Error& error) {
        return error == "NoSpaceLeft" || error == "ReadOnlyFileSystem" || error == "OutOfMemory";
    }

    Result<Folder> open(std::string_view path) const {
        const size_t slash = path.find('/');
        Folder below = TRY(folder_.folder(path.substr(0, slash)));
        if (slash == path.npos) return below;
        return below.folder(path.substr(slash + 1));
    }

    Result<void> take_rest(const Folder& folder, const std::string& prefix, const std::set<std::string>& done,
                           const PutBlob& put_blob, int depth) {
        auto names = folder.names();
        if (!names || depth > kDepth) {
            leave_out(prefix, names ? Cause::too_deep : Cause::unreadable);
            return {};
        }
        std::ranges::sort(*names);
        for (const std::string& name : *names) {
            const std::string path = prefix.empty() ? name : prefix + "/" + name;
            if (done.contains(path) || digests_.contains(path)) continue;
            auto status = folder.status(name);
            const uint64_t size = status ? static_cast<uint64_t>(status->st_size) : 0;
            if (status && S_ISDIR(status->st_mode)) {
                if (auto below = folder.folder(name))
                    TRY(take_rest(*below, path, done, put_blob, depth + 1));
                else
                    leave_out(path, Cause::unreadable);
            } else if (!status || !S_ISREG(status->st_mode)) {
                leave_out(path, Cause::not_regular);
            } else if (size > kMaxBlobBytes) {
                leave_out(path, Cause::too_large, size);
            } else if (auto taken = take(path, put_blob); !taken) {
                if (is_of_store(taken.error())) return std::unexpected(taken.error());
                leave_out(path, Cause::unreadable, size);
            }
        }
        return {};
    }

    const Folder& folder_;
    std::map<std::string, std::string> digests_;  // by path
    std::vector<LeftOutFile> left_out_;
};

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

class Conversion {
public:
    Conversion(const Folder& folder, const OldSession& old, StagedSession& staged)
        : folder_(folder), old_(old), staged_(staged), files_(folder) {}

    Result<void> run(const CheckRules& check_rules) {
        at_ = old_.created_ms;
        TRY(read_old_turns(folder_, old_, [this](OldEntry entry) -> Result<void> {
            at_ = std::max(at_, entry.at_ms);
            if (auto* turn = std::get_if<Turn>(&entry.what)) return write(std::move(*turn), entry.open);
            if (auto* found = std::get_if<OldRules>(&entry.what)) {
                rules_ = std::move(found->json);
                return {};
            }
            return write(std::get<OldCompaction>(entry.what));
        }));
        at_ = std::max(at_, old_.updated_ms);
        return settings(check_rules);
    }

    // What must come last: what was left out, and where the others are.
    Result<void> finish(bool with_terminal) {
        std::set<std::string> done = {"session.json",  "events.jsonl",      "permissions.json",
                                      "recovery.json", "history-cache.bin", "session.lock"};
        if (old_.layout == OldSession::Layout::event_log_v1) done.insert("authority.json");
        if (with_terminal) done.insert("terminal");
        TRY(files_.take_rest(done, put_blob_));
        if (!files_.digests().empty()) {
            std::string names;
            json::Writer out(names, json::Writer::Style::store);
            out.begin_object();
            for (const auto& [path, digest] : files_.digests()) out.member(path, digest);
            out.end_object();
            const std::string map = TRY(put_blob_(names));
            TRY(add({SettingChanged{.key = SessionSettingKey::moved_files,
                                    .json = R"({"map":")" + map + "\"}",
                                    .blobs = {map}}}));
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
        // Blobs must be reachable from the log.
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
        for (ImageAttachment& image : turn.user.images) take_image(image);
        for (ToolStep& step : turn.execution.tool_steps)
            for (ToolResult& result : step.tool_results) take_outputs(result);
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

    void take_image(ImageAttachment& image) {
        if (image.bytes || image.snapshot_path.empty()) return;
        auto bytes = files_.read(image.snapshot_path);
        if (!bytes || sha256_hex(*bytes) != image.snapshot_sha256 || !put_blob_(*bytes)) {
            files_.leave_out(image.snapshot_path, Cause::unavailable);
            return;
        }
        image.bytes = std::make_shared<const std::string>(*std::move(bytes));
        image.snapshot_path.clear();
    }

    // What lies in files of its own. A lost output costs itself.
    void take_outputs(ToolResult& result) {
        if (!result.image_handle.empty()) {
            const std::string path = output_path(result.image_handle);
            auto digest = files_.take(path, put_blob_);
            if (!digest) files_.leave_out(path, Cause::unavailable);
            result.image_handle = digest ? image_list_handle("result-" + *digest + ".txt") : "";
        }
        if (result.output_handle.empty()) return;
        const std::string path = output_path(std::exchange(result.output_handle, ""));
        const auto digest = files_.take(path, put_blob_);
        if (!digest || (result.stored_bytes && result.stored_bytes != sizes_[*digest])) {
            if (result.output.size() == result.stored_bytes) return;  // all of it stands in the turn
            files_.leave_out(path, Cause::unavailable);
            result.output = lost_output_text(result.preview);
            return;
        }
        result.output_handle = "result-" + *digest + ".txt";
        result.stored_bytes = sizes_[*digest];
        const bool whole = result.completeness == ToolResult::Completeness::complete;
        if (!whole || result.output.size() == result.stored_bytes) return;
        if (auto text = staged_.read_blob(*digest)) result.output = *std::move(text);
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
        if (!rules && rules.error() != "FileNotFound")
            return fail("InvalidSessionFormat",
                        fmt::format("permissions.json can't be read ({})", rules.error().name));
        if (rules) set(permissions, *std::move(rules));
        set(language, quoted(old_.language));
        // Lists show the first prompt where nobody gave a title.
        if (const std::string& shown = old_.title.empty() ? first_prompt_ : old_.title; !shown.empty())
            set(title, quoted(shown));
        if (old_.workspace != old_.origin_workspace) set(workspace, quoted(old_.workspace));
        return add(std::move(records));
    }

    std::string left_out_json() {
        constexpr std::string_view kCauses[] = {"too_large", "not_regular", "unreadable", "too_deep",
                                                "unavailable"};
        std::string text;
        json::Writer out(text, json::Writer::Style::store);
        const auto& left = files_.left_out();
        out.begin_object().member("fingerprint", "").key("left_out").begin_array();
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
    OldFiles files_;
    std::string first_prompt_, rules_;
    int64_t at_ = 0;                 // of the record that is written
    std::vector<uint64_t> numbers_;  // of the turns, in the new log
    std::vector<std::string> loose_;
    std::map<std::string, uint64_t> sizes_;  // of the blobs
    const PutBlob put_blob_ = [this](std::string_view bytes) -> Result<std::string> {
        std::string digest = TRY(staged_.put_blob(bytes));
        loose_.push_back(digest);
        sizes_[digest] = bytes.size();
        return digest;
    };
};

// The old folder is gone for everybody at once; what can't be removed goes the next time.
void retire(const Folder& sessions, const std::string& id) {
    auto removed = [&]() -> Result<void> {
        Folder trash = TRY(sessions.folder(kTrash, Folder::Mode::require_private, true));
        TRY(trash.remove_tree(id));
        TRY(sessions.rename(id, trash, id));
        return trash.remove_tree(id);
    }();
    trace("convert", "old folder {}: {}", id, removed ? "removed" : removed.error().name);
}

Result<bool> copy_terminal(SessionStore& store, const Folder& old, const std::string& id, OldFiles& files) {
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

Result<Folder> old_sessions(const SessionStore& store) {
    return Folder::open(store.path().substr(0, store.path().rfind('/')));
}

bool is_known(SessionStore& store, const std::string& id) {
    if (store.session(id)) return true;
    const auto index = load_index(store);
    const IndexEntry* entry = index ? index->find(id) : nullptr;
    return entry && entry->deleted;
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

Result<Member> open_member(const SessionStore& store, const std::string& id, Deadline lock_wait) {
    auto sessions = old_sessions(store);
    auto folder = sessions ? sessions->folder(id) : std::unexpected(sessions.error());
    if (!folder) {
        if (folder.error() == "FileNotFound") return fail("SessionNotFound");
        return fail("InvalidSessionFormat",
                    fmt::format("its folder can't be opened ({})", folder.error().name));
    }
    Member member{id, *std::move(folder), {}};
    if (!member.folder.exists("session.lock").value_or(false)) return member;
    auto taken = take_lock(member.folder, "session.lock", lock_wait);
    if (!taken) return fail(taken.error() == "LockBusy" ? "SessionBusy" : "InvalidSessionFormat");
    member.lock = *std::move(taken);
    return member;
}

Result<ConvertedSession> convert_member(SessionStore& store, const Member& member, const std::string* parent,
                                        const std::vector<OldChild>& children,
                                        const CheckRules& check_rules) {
    auto old = read_old_session(member.folder, member.id);
    if (!old) return old.error() == "NotFound" ? fail("SessionNotFound") : std::unexpected(old.error());
    if (old->child && !parent) return fail("SessionNotFound");
    SessionCreated identity{.id = member.id, .workspace = old->origin_workspace};
    if (parent)
        identity.role = SessionRole::child, identity.host = SessionHost::child, identity.parent = *parent;
    auto staged =
        TRY(StagedSession::begin(store, identity, static_cast<uint64_t>(old->created_ms), Folder()));
    Conversion conversion(member.folder, *old, staged);
    TRY(conversion.run(check_rules));
    for (const OldChild& child : children) TRY(conversion.add_child(child));
    const bool with_terminal = TRY(copy_terminal(store, member.folder, member.id, conversion.files()));
    auto published = conversion.finish(with_terminal);
    if (published) published = staged.publish();
    if (!published) {
        if (with_terminal) store.remove_live_folders(member.id);
        return std::unexpected(published.error());
    }
    return ConvertedSession{.turns = conversion.turns(),
                            .files = conversion.files().digests().size(),
                            .left_out = std::move(conversion.files().left_out())};
}

}  // namespace

Result<ConvertedSession> convert_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules, Deadline lock_wait) {
    if (!is_old_id(id)) return fail("SessionNotFound");
    const Member root = TRY(open_member(store, id, lock_wait));
    if (store.session(id)) return ConvertedSession{.already_there = true};
    if (is_known(store, id)) return fail("SessionNotFound");  // it was deleted

    // Its subagents first: a session that can be seen has all of them.
    std::vector<OldChild> children = TRY(read_children(root.folder, id));
    std::vector<Member> members;
    for (const OldChild& child : children) {
        auto member = open_member(store, child.id, lock_wait);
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
        auto part = convert_member(store, member, &id, {}, check_rules);
        if (!part && part.error() == "SessionNotFound") continue;
        if (!part) return part;
        take(member, *std::move(part));
    }
    std::erase_if(children, [&](const OldChild& child) { return !store.session(child.id); });
    take(root, TRY(convert_member(store, root, nullptr, children, check_rules)));
    if (auto sessions = old_sessions(store))
        for (const std::string& member : whole) retire(*sessions, member);
    return converted;
}

Result<std::vector<std::string>> list_previous_layout_sessions(SessionStore& store) {
    std::vector<std::string> ids;
    auto sessions = old_sessions(store);
    if (!sessions)
        return sessions.error() == "FileNotFound" ? Result<std::vector<std::string>>(ids)
                                                  : std::unexpected(sessions.error());
    for (std::string& id : TRY(sessions->names())) {
        if (!is_old_id(id) || is_known(store, id)) continue;
        auto folder = sessions->folder(id);
        if (folder && !folder->exists("session.json").value_or(true)) continue;
        auto old = folder ? read_old_session(*folder, id) : fail("InvalidSessionFormat");
        if (old ? old->child : old.error() == "NotFound") continue;
        ids.push_back(std::move(id));
    }
    std::ranges::sort(ids);
    return ids;
}

}  // namespace zelk::sessions
