/*
 * Finds sessions by id in the store's root, opens their logs, takes their locks and removes them.
 * The root is opened on first use and kept; ids are checked before they serve as file names.
 * Errors from the file layer pass through store_error() or part_error(), so callers see a small
 * set of names. Removal renames a session into `.trash` first and deletes its files afterwards, so
 * that a break in between leaves nothing half deleted among the sessions.
 */
#include "engine/sessions/store/store.h"

#include <fcntl.h>

#include "base/files/home.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/index_queue.h"
#include "engine/sessions/store/log_end.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kLiveFolders[] = {"terminal", "session-files", "monitors"};

Error not_found_or(const Error& error) {
    return error == "FileNotFound" ? Error{"NotFound", {}} : store_error(error);
}

// A missing log comes back as Corrupt, not NotFound, because the session's folder is there.
Result<Fd> log_in(const Folder& session) {
    auto file = session.file("log.jsonl", O_RDONLY);
    return file ? std::move(file) : std::unexpected(part_error("log.jsonl", file.error()));
}

}  // namespace

// `path_` is built from the member `home_`, which must stay declared before it.
SessionStore::SessionStore(std::string home)
    : home_(std::move(home)), path_(home_ + "/sessions/v2"), index_(std::make_unique<IndexQueue>(*this)) {}
// Defined here because the header only declares IndexQueue, and unique_ptr needs the whole type to
// delete it.
SessionStore::~SessionStore() = default;

std::shared_ptr<SessionStore> SessionStore::of_home() {
    static std::mutex mutex;
    static std::shared_ptr<SessionStore> store;
    std::lock_guard lock(mutex);
    std::string home = state_folder();
    // When the state folder has changed, a new store takes the place of the old one; who still
    // holds the old one keeps it alive.
    if (!store || store->home_ != home) store = std::make_shared<SessionStore>(std::move(home));
    return store;
}

Result<const Folder*> SessionStore::root(bool create) {
    std::lock_guard lock(mutex_);
    if (home_.empty()) return fail("HomeNotSet");
    // A failure isn't kept, so the next call tries again. Once opened, `root_` isn't replaced, and
    // the pointer handed out is good as long as the store is.
    if (!root_) {
        auto opened = Folder::open(path_, Folder::Mode::any, create);
        if (!opened) {
            Error error = not_found_or(opened.error());
            if (!error.text.empty()) error.text = path_ + " can't be opened (" + error.text + ")";
            return std::unexpected(std::move(error));
        }
        root_ = *std::move(opened);
    }
    return &root_;
}

Result<Folder> SessionStore::session(std::string_view id) {
    if (!is_session_id(id)) return fail("NotFound");
    const Folder* sessions = TRY(root());
    auto folder = sessions->folder(id);
    if (folder) return folder;
    return folder.error() == "FileNotFound" ? fail("NotFound")
                                            : std::unexpected(part_error("its folder", folder.error()));
}

Result<Fd> SessionStore::log(std::string_view id) {
    const Folder folder = TRY(session(id));
    return log_in(folder);
}

Result<Folder> SessionStore::live_folder(std::string_view kind, std::string_view id, bool create) {
    auto home = TRY(Folder::open(home_, Folder::Mode::any, create));
    Folder::Mode mode = create ? Folder::Mode::repair_private : Folder::Mode::require_private;
    auto all = TRY(home.folder(kind, mode, create));
    return all.folder(id, mode, create);
}

Result<void> SessionStore::remove_live_folder(std::string_view kind, std::string_view id) {
    const auto home = TRY(Folder::open(home_));
    const auto all = TRY(home.folder(kind));
    return all.remove_tree(id);
}

void SessionStore::remove_live_folders(std::string_view id) {
    // Besides its folder a session may have a file here, "<id>.json", which the loop below
    // wouldn't reach.
    if (const auto monitors = Folder::open(home_ + "/monitors"))
        (void)monitors->remove_file(std::string(id) + ".json");  // mostly there is none
    for (std::string_view kind : kLiveFolders) {
        auto removed = remove_live_folder(kind, id);
        if (!removed && removed.error() != "FileNotFound")
            trace("session", "{} unsaved, {} stays: {}", id, kind, removed.error().name);
    }
}

bool is_session_id(std::string_view text) {
    // The root also holds the index files and folders such as `.tmp` and `.trash`; an id may not
    // be one of these names, hence no dot in front.
    return is_plain_name(text, 255, "-.") && text.front() != '.' && text != "index.jsonl" &&
           text != "index.lock";
}

Result<StoredLog> open_log(SessionStore& store, std::string_view id) {
    auto folder = TRY(store.session(id));
    Fd file = TRY(log_in(folder));
    struct stat status{};
    if (::fstat(file.get(), &status) != 0) return fail("Io");
    // The size is taken once, so lines that a writer appends meanwhile lie beyond `end`.
    const auto size = static_cast<uint64_t>(status.st_size);
    auto log = read_log_end(file.get(), size);
    // Only when the end of the log can't be read that way is the last whole line searched for.
    const uint64_t end = log ? log->whole : TRY(last_line_end(file.get(), size));
    return StoredLog{std::move(folder), std::move(file), end};
}

// Three steps: names that callers act on stay, text included; names for a path of the wrong kind
// become AccessDenied with the old name as text; a full quota counts as a full disk. The rest is
// Io: "LockBusy" gives Io with the text "LockBusy".
Error store_error(const Error& error) {
    for (std::string_view kept :
         {"AccessDenied", "NoSpaceLeft", "ReadOnlyFileSystem", "FileTooBig", "OutOfMemory"})
        if (error == kept) return {kept, error.text};
    for (std::string_view refused :
         {"SymLinkLoop", "NotDir", "IsDir", "BadPathName", "PrivateStatePermissionsUnsupported"})
        if (error == refused) return {"AccessDenied", std::string(error.name)};
    if (error == "DiskQuota") return {"NoSpaceLeft", {}};
    return {"Io", std::string(error.name)};
}

bool lacks_room(const Error& error) { return error == "NoSpaceLeft" || error == "FileTooBig"; }

Error part_error(std::string_view part, const Error& error) {
    const std::string what(part);
    if (error == "FileNotFound") return {"Corrupt", what + " is missing"};
    if (error == "IsDir" || error == "DurablePathUnsafe") return {"DurablePathUnsafe", what + " is no file"};
    if (error == "SymLinkLoop" || error == "NotDir")
        return {"DurablePathUnsafe", what + " can't be opened (" + std::string(error.name) + ")"};
    return store_error(error);
}

Result<FileLock> take_lock(const Folder& folder, std::string_view name, Deadline deadline,
                           const Cancel& cancel) {
    auto lock = FileLock::take(folder, name, deadline, cancel);
    // Only a refusal over the file's modes is worth a second try. If the modes can't be set, the
    // first error is the answer.
    if (lock || lock.error() != "PrivateStatePermissionsUnsupported") return lock;
    const Fd file = TRY(folder.file(name, O_RDWR));
    if (::fchmod(file.get(), 0600) != 0) return lock;
    return FileLock::take(folder, name, deadline, cancel);
}

namespace {

// Those of its subagents: nobody finds them without it.
std::vector<std::string> sessions_below(SessionStore& store, std::string_view id) {
    auto summary_of = [&](std::string_view session) -> Result<LogSummary> {
        const StoredLog log = TRY(open_log(store, session));
        return summarize_log(log.file.get(), log.end);
    };
    std::vector<std::string> below;
    const auto parent = summary_of(id);
    // A log that can't be read names no subagents, and the session itself can still be deleted.
    if (!parent) return below;
    // A child counts only if its own log names this session as its parent; one that can't be read
    // is passed over.
    for (const ChildState& child : parent->state.children)
        if (auto its = summary_of(child.id); its && its->origin.parent == id) below.push_back(child.id);
    return below;
}

// Gone for everybody at once.
Result<void> move_to_trash(const Folder& root, std::string_view id) {
    auto moved = [&]() -> Result<void> {
        auto trash = TRY(root.folder(".trash", Folder::Mode::any, true));
        // An earlier folder with this id in the trash would make the rename fail, so it goes
        // first.
        TRY(trash.remove_tree(id));
        TRY(root.rename(id, trash, id));
        // The move is flushed before the slow deletion. From here a failure to delete is only
        // traced, since the session is already gone from the root.
        TRY(root.sync());
        // What an earlier process couldn't finish goes as well.
        auto leftovers = TRY(trash.names());
        for (const std::string& name : leftovers)
            if (auto removed = trash.remove_tree(name); !removed)
                trace("session", "{} stays in the trash: {}", name, removed.error().name);
        return {};
    }();
    return moved ? moved : std::unexpected(store_error(moved.error()));
}

}  // namespace

// Takes no lock, leaves the index alone and doesn't look for subagents, so it suits only a session
// that its maker has just published.
Result<void> withdraw_session(SessionStore& store, std::string_view id) {
    const Folder* root = TRY(store.root());
    return move_to_trash(*root, id);
}

Result<void> delete_session(SessionStore& store, std::string_view id) {
    auto folder = TRY(store.session(id));
    const Folder* root = TRY(store.root());
    // Held until this returns, through the move and the subagents, so that no writer takes the
    // session meanwhile.
    auto lock = take_lock(folder, "lock", Deadline::in_ms(0));
    if (!lock) return lock.error() == "LockBusy" ? fail("Busy") : std::unexpected(store_error(lock.error()));
    // Must come before the move: the logs are found by id in the root, where this one is missing
    // afterwards.
    const std::vector<std::string> below = sessions_below(store, id);
    TRY(move_to_trash(*root, id));
    note_deleted(store, id);
    // Each child is deleted in the same way with its own subagents. One that is busy stays and is
    // traced, and the parent's deletion still succeeds.
    for (const std::string& child : below)
        if (auto gone = delete_session(store, child); !gone)
            trace("session", "{}, of a subagent, stays: {}", child, gone.error().name);
    return {};
}

}  // namespace zelk::sessions
