/*
 * Keeps snapshots of a work tree in a separate git repository by running the git program there,
 * under a lock that the PrivateStore holds. open() makes or checks that repository; changes()
 * compares the files with the store's index; take() brings the index up to date from that and
 * writes a tree. It comes after changes(), whose stale_, index_written_ and known_tree_ it uses.
 * commit() wraps a tree, and keep() gives commits their names. Objects may be borrowed from the
 * source repository until keep() copies them in.
 */
#include "base/git/private_store.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <unordered_set>

#include "base/crypto/hash.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/git/config.h"
#include "base/git/stamped_index.h"
#include "base/git/work_tree_files.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

using std::string, std::string_view;
using Words = std::vector<string>;

constexpr string_view kRefs = "refs/zelk/";
constexpr size_t kMostOutput = size_t{1} << 30, kMaxRefs = 64 << 20, kMaxAttributes = 1 << 20;
constexpr size_t kPackedAtOnce = 20'000, kMostPrivate = 10'000;
constexpr uint32_t kSubmoduleMode = 0160000;

// Given with -c to the commands that command() builds, where they outweigh the store's
// configuration file. With gc.auto=0 and maintenance.auto=false git doesn't tidy up by itself,
// which leaves that to prune().
constexpr string_view kStoreSettings[]{
    "core.hooksPath=/dev/null", "core.fsmonitor=false", "core.untrackedCache=false", "core.splitIndex=false",
    "core.logAllRefUpdates=false", "core.safecrlf=false", "core.protectHFS=false", "core.protectNTFS=false",
    "core.symlinks=true", "core.looseCompression=1", "index.sparse=false", "index.version=2", "gc.auto=0",
    "maintenance.auto=false", "commit.gpgSign=false",
    // An object that is empty after a power failure would never be written again.
    "core.fsync=default,loose-object", "core.fsyncMethod=batch"};

// 40 digits for SHA-1, 64 for SHA-256. Ids go into command lines and lists, where another text
// could be read as an option or as a second line.
bool is_id(string_view text) { return is_hex(text, 40) || is_hex(text, 64); }

bool is_ref_name(string_view name) {
    constexpr size_t kLongestPart = 128;
    for (;;) {
        const string_view part = name.substr(0, name.find('/'));
        if (!is_plain_name(part, kLongestPart)) return false;
        if (part.size() == name.size()) return true;
        name.remove_prefix(part.size() + 1);
    }
}

// For a list with colons between: such a name stands in quotes there.
string quoted_folder(const string& path) {
    if (!path.contains(':') && !path.starts_with('"')) return path;
    string quoted = "\"";
    for (char c : path) {
        // The path a:b"c becomes "a:b\"c", which git reads as one folder instead of two.
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    return quoted + '"';
}

template <typename Use>
void each_piece(string_view text, char end, Use use) {
    // The last end closes a piece and opens none: "a\n\nb\n" gives "a", an empty piece and "b".
    while (!text.empty()) {
        const size_t size = std::min(text.find(end), text.size());
        use(text.substr(0, size));
        text.remove_prefix(std::min(size + 1, text.size()));
    }
}

bool is_readable(const string& path) {
    const Fd file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file) return errno == ELOOP;  // a link is read as such
    struct stat status;
    return ::fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode);
}

// What git says when a file of the store holds something else than it should. The configuration names no path
// in all cases, but nobody else's is read.
bool tells_of_damage(string_view said, string_view store) {
    constexpr string_view kSigns[]{
        "is corrupt",           "is empty",  "unexpected line", "unterminated line",
        "does not match index", "too small", "too short",       "not a GIT packfile"};
    if (said.contains("bad config") || said.contains("key does not contain a section")) return true;
    // The signs count just in a line that names the store, since the same words can concern the
    // repository that lends its objects.
    for (string_view line : split(said, '\n'))
        if (line.contains(store) &&
            std::ranges::any_of(kSigns, [&](string_view sign) { return line.contains(sign); }))
            return true;
    return false;
}

// "fatal: failed to encode 'PATH' from UTF-16 to UTF-8": attributes can ask for what a file doesn't hold.
string_view path_without_encoding(string_view said) {
    constexpr string_view kStart = "failed to encode '";
    const size_t at = said.find(kStart);
    if (at == said.npos) return {};
    said.remove_prefix(at + kStart.size());
    // Searched from the end, because a path can hold a quote or even "' from " itself. If this
    // isn't found, the whole rest is returned.
    return said.substr(0, said.rfind("' from "));
}

void remove_file(const string& path) {
    if (::unlink(path.c_str()) != 0 && errno != ENOENT)
        trace("git", "{} stays: {}", path, error_from_errno(errno).name);
}

}  // namespace

PrivateStore::PrivateStore(StorePlace place, Deadline deadline, Cancel cancel, FileLock lock)
    : place_(std::move(place)), deadline_(deadline), cancel_(std::move(cancel)), lock_(std::move(lock)) {}

Result<PrivateStore> PrivateStore::open(StorePlace place, Deadline deadline, Cancel cancel) {
    const Folder parent = TRY(Folder::open(string(parent_path(place.folder)), Folder::Mode::any, true));
    const string lock_name = string(file_name(place.folder)) + ".lock";
    // The lock lies beside the store's folder and not in it, because make() and set_aside() remove
    // or rename that folder. For "x/store" it is "x/store.lock".
    FileLock lock = TRY(FileLock::take(parent, lock_name, deadline, cancel));
    PrivateStore store(std::move(place), deadline, std::move(cancel), std::move(lock));
    // Comes before make(), which needs sha256_ for the format of the new store and settings_ for
    // its command.
    store.read_settings();
    if (!is_git_folder(store.place_.folder)) TRY(store.make(parent));
    TRY(store.read_format());
    TRY(store.write_attributes());
    make_folders_above(store.place_.index, 0700);
    // Every git that writes here holds our lock as well: this one was left behind by a git that was killed.
    remove_file(store.place_.index + ".lock");
    return store;
}

// It gets its name when it is whole.
Result<void> PrivateStore::make(const Folder& parent) {
    const string name(file_name(place_.folder)), fresh = name + ".new";
    TRY(parent.remove_tree(fresh));
    const Folder folder = TRY(parent.folder(fresh, Folder::Mode::repair_private, true));
    Command init = command({"init", "-q", "--bare",
                            "--template=", sha256_ ? "--object-format=sha256" : "--object-format=sha1", "."});
    // These name the final folder, the work tree and the index, while init has to work on the
    // fresh folder that it is started in.
    std::erase_if(*init.environment, [](const string& entry) {
        return entry.starts_with("GIT_DIR=") || entry.starts_with("GIT_WORK_TREE=") ||
               entry.starts_with("GIT_INDEX_FILE=");
    });
    init.cwd = place_.folder + ".new";
    TRY(finish(std::move(init), {}));
    // The old folder goes only after init has succeeded. If the program ends between this and the
    // rename, no store stands under the name and the next open() makes one.
    TRY(parent.remove_tree(name));
    remove_file(place_.index);  // it knows objects that are gone
    return parent.rename(fresh, name);
}

// A repository that was made anew may name its objects in another way: then it lends nothing.
Result<void> PrivateStore::read_format() {
    const string config = TRY(read_file(place_.folder + "/config", kMaxAttributes));
    const bool sha256 = config.contains("sha256");
    // Compared before sha256_ is overwritten: until here it holds what read_settings() found in
    // the source, from now on the store's own format. A SHA-1 store beside a SHA-256 source
    // borrows nothing and stays SHA-1.
    lends_ = place_.source && sha256 == sha256_;
    sha256_ = sha256;
    return {};
}

Result<void> PrivateStore::write_attributes() const {
    // Git lets info/attributes outweigh the .gitattributes files of the tree, so this line turns
    // conversion off for all paths and the bytes are stored as they are. With as_git the source's
    // own file is copied instead, and the text is empty if there is none.
    string text = "* -text -eol -ident -filter -working-tree-encoding\n";
    if (place_.as_git) {
        text.clear();
        if (place_.source)
            text =
                TRY(read_git_file(AT_FDCWD, place_.source->common_dir + "/info/attributes", kMaxAttributes))
                    .value_or("");
    }
    const Folder folder = TRY(Folder::open(place_.folder));
    const Folder info = TRY(folder.folder("info", Folder::Mode::any, true));
    const auto before = TRY(read_git_file(info.fd(), "attributes", kMaxAttributes));
    if (before.value_or("") == text) return {};
    return replace_file(info, "attributes", text);
}

void PrivateStore::read_settings() {
    for (string_view setting : kStoreSettings) settings_.insert(settings_.end(), {"-c", string(setting)});
    string modes = "true", ends = "false";
    if (place_.source) {
        const GitConfig config = read_git_config(place_.source);
        sha256_ = file_settings(config, place_.source).sha256_objects;
        if (place_.as_git) {
            if (const auto* found = config.find("core", "filemode"))
                trusts_modes_ = parse_git_bool(found->value).value_or(true);
            if (const auto* found = config.find("core", "autocrlf")) {
                // "input" isn't a truth value, so it is looked for before parse_git_bool() is
                // asked. A value that can't be read becomes "false".
                const bool input = found->value && *found->value == "input";
                ends = input ? "input" : parse_git_bool(found->value).value_or(false) ? "true" : "false";
            }
            if (const auto* found = config.find("core", "eol");
                found && found->value && (*found->value == "lf" || *found->value == "crlf"))
                settings_.insert(settings_.end(), {"-c", "core.eol=" + *found->value});
        }
    }
    if (!trusts_modes_) modes = "false";
    settings_.insert(settings_.end(), {"-c", "core.fileMode=" + modes, "-c", "core.autocrlf=" + ends});
}

Command PrivateStore::command(Words words) const {
    return command(std::move(words), {.index = place_.index});
}

// LC_ALL=C keeps git's messages in English, which tells_of_damage() and path_without_encoding()
// search. GIT_LITERAL_PATHSPECS=1 makes a name such as "a*" stand for that file alone. The index
// comes from the view, so that part() and prune() can work beside the store's own.
Command PrivateStore::command(Words words, const View& view) const {
    Command command{
        .argv = {place_.program, "--no-pager", "--no-replace-objects"},
        .cwd = place_.work_tree,
        .environment = Words{"PATH=/usr/bin:/bin", "LC_ALL=C",
                             "HOME=" + place_.folder,  // nothing of a person's lies there
                             "XDG_CONFIG_HOME=" + place_.folder, "GIT_CONFIG_GLOBAL=/dev/null",
                             "GIT_CONFIG_NOSYSTEM=1", "GIT_ATTR_NOSYSTEM=1", "GIT_DEFAULT_REF_FORMAT=files",
                             "GIT_LITERAL_PATHSPECS=1", "GIT_TERMINAL_PROMPT=0", "GIT_NO_LAZY_FETCH=1",
                             "GIT_ALLOW_PROTOCOL=none", "GIT_AUTHOR_NAME=zelk capture",
                             "GIT_AUTHOR_EMAIL=capture@zelk.invalid", "GIT_COMMITTER_NAME=zelk capture",
                             "GIT_COMMITTER_EMAIL=capture@zelk.invalid", "GIT_DIR=" + place_.folder,
                             "GIT_WORK_TREE=" + place_.work_tree, "GIT_INDEX_FILE=" + view.index}};
    // Git finds borrowed objects in the source's folder but writes new ones here. It doesn't write
    // again what it finds there, so an object can be lacking in the store until copy_in() has run.
    if (lends_ && view.borrows)
        command.environment->push_back("GIT_ALTERNATE_OBJECT_DIRECTORIES=" +
                                       quoted_folder(place_.source->common_dir + "/objects"));
    command.argv.insert(command.argv.end(), settings_.begin(), settings_.end());
    command.argv.insert(command.argv.end(), std::make_move_iterator(words.begin()),
                        std::make_move_iterator(words.end()));
    return command;
}

Result<string> PrivateStore::git(Words words, string_view input) const {
    return git(std::move(words), input, {.index = place_.index});
}

Result<string> PrivateStore::git(Words words, string_view input, const View& view) const {
    return finish(command(std::move(words), view), input);
}

Result<string> PrivateStore::finish(Command command, string_view input) const {
    if (!input.empty()) command.in = Command::Stream::pipe;
    // Should we be killed, the lock stays until this git has ended too.
    constexpr int kLock = 9;
    command.extra_fds = {{lock_.fd(), kLock}};
    auto done = run(std::move(command), {.deadline = deadline_, .out_bytes = kMostOutput}, cancel_, input);
    if (!done && done.error() == "FileNotFound") return fail("GitMissing");
    if (!done) return std::unexpected(done.error());
    if (done->stop == RunResult::Stop::cancelled) return fail("Cancelled");
    if (done->stop == RunResult::Stop::timeout) return fail("Timeout");
    // Told apart before GitFailed, because callers answer that one with another try or a new
    // index, and neither mends a damaged store.
    if (!done->end.ok() && tells_of_damage(done->err, place_.folder + "/"))
        return fail("StoreDamaged", string(trim(done->err)));
    // Output that was cut counts as a failure: half a list would pass for a whole one.
    if (!done->end.ok() || done->out_cut) return fail("GitFailed", string(trim(done->err)));
    return std::move(done->out);
}

Result<void> PrivateStore::set_aside() const {
    const Folder parent = TRY(Folder::open(string(parent_path(place_.folder))));
    const string name(file_name(place_.folder)), aside = name + string(kAside);
    trace("git", "{} is damaged and set aside", place_.folder);
    TRY(parent.remove_tree(aside));
    remove_file(place_.index);
    return parent.rename(name, aside);
}

// Returns an error in all cases, so that callers can pass it on. With the file gone, the next
// changes() begins with a first index.
std::unexpected<Error> PrivateStore::drop_index(string_view why) const {
    trace("git", "{} is made anew: {}", place_.index, why);
    remove_file(place_.index);
    return fail("IndexUnusable", string(why));
}

// For each object its size, or nothing when it isn't there.
Result<Words> PrivateStore::ask_sizes(const Words& ids, bool borrowed) const {
    if (ids.empty()) return {};
    string input;
    for (const string& id : ids) (input += id) += '\n';
    // Git answers in the order of the ids, one line each: "12" for an object of 12 bytes, "ID
    // missing" for one it doesn't find. The blank tells them apart. With borrowed false, what only
    // the source has counts as missing.
    const string said = TRY(git({"cat-file", "--buffer", "--batch-check=%(objectsize)"}, input,
                                {.index = place_.index, .borrows = borrowed}));
    Words sizes;
    sizes.reserve(ids.size());
    each_piece(said, '\n', [&](string_view line) { sizes.emplace_back(line.contains(' ') ? "" : line); });
    if (sizes.size() != ids.size()) return fail("GitFailed");
    return sizes;
}

// The repository's own, so that only what differs from it has to be read. Byte by byte, a file counts as
// unread whose object has another size: git has converted it.
Result<void> PrivateStore::make_first_index() {
    if (!lends_) return {};
    const auto theirs = read_stamped_index(place_.source->git_dir + "/index", sha256_);
    if (!theirs) {
        trace("git", "the index of {} isn't used: {}", place_.work_tree, theirs.error().name);
        return ask_first_index();
    }
    const WorkTreeFiles files(place_.work_tree, place_.below, place_.excludes, place_.refuses);
    std::vector<StampedEntry> entries;
    Words ids;
    for (const StampedEntry& entry : theirs->entries) {
        if (!entry.plain || !files.may_hold(entry.path)) continue;
        if (entry.mode() == kSubmoduleMode && !place_.as_git) continue;
        entries.push_back(entry);
        ids.push_back(hex(entry.id()));
    }
    if (entries.empty()) return {};
    const Words sizes = TRY(ask_sizes(ids, true));
    size_t kept = 0;
    // Swapping moves the kept entries forward in their old order, which an index needs: A, X, B
    // without X becomes A, B, X and is cut to two. Nothing behind i has moved, so sizes[i] still
    // belongs to entries[i]. With as_git the object just has to exist, except for a submodule,
    // whose commit lies in another repository. Otherwise a file of 12 bytes whose object has 10 is
    // dropped and later shows up as new.
    for (size_t i = 0; i < entries.size(); ++i)
        if (place_.as_git ? !sizes[i].empty() || entries[i].mode() == kSubmoduleMode
                          : sizes[i] == std::to_string(entries[i].size()))
            std::swap(entries[kept++], entries[i]);
    entries.resize(kept);
    return write_stamped_index(place_.index, entries, theirs->written, sha256_);
}

// Git itself reads an index in several parts. Without stamps every file is read anew, but those are known
// that it tracks though they are ignored.
Result<void> PrivateStore::ask_first_index() {
    const auto list = ask_tracked(place_.work_tree, deadline_, cancel_, place_.program);
    if (!list && (list.error() == "Cancelled" || list.error() == "Timeout"))
        return std::unexpected(list.error());
    if (!list) return {};  // it is damaged
    const WorkTreeFiles files(place_.work_tree, place_.below, place_.excludes, place_.refuses);
    Words entries, ids;
    each_piece(*list, '\0', [&](string_view entry) {  // "100644 ID 0\tPATH"
        const size_t tab = entry.find('\t');
        // A stage other than 0 belongs to an unfinished merge, where one path can have several
        // entries.
        if (tab == entry.npos || !entry.substr(0, tab).ends_with(" 0")) return;
        if (entry.starts_with("16") && !place_.as_git) return;
        if (!files.may_hold(entry.substr(tab + 1))) return;
        entries.emplace_back(entry);
        // The mode takes six digits and a blank, so the id starts at 7 and ends before the next
        // blank.
        ids.emplace_back(entry.substr(7, entry.find(' ', 7) - 7));
    });
    const Words sizes = TRY(ask_sizes(ids, true));
    string known;
    for (size_t i = 0; i < entries.size(); ++i)
        if (!sizes[i].empty() || entries[i].starts_with("16")) (known += entries[i]) += '\0';
    if (!known.empty()) TRY(git({"update-index", "-z", "--index-info"}, known));
    return {};
}

Result<std::vector<ChangedPath>> PrivateStore::changes() {
    const bool is_new = ::access(place_.index.c_str(), F_OK) != 0;
    if (is_new) TRY(make_first_index());
    WorkTreeFiles files(place_.work_tree, place_.below, place_.excludes, place_.refuses);
    // While the files are looked at, others read the index. Mostly nothing has changed, and its tree is
    // wanted.
    Result<StampedIndex> index;
    Result<std::vector<WorkTreeFiles::File>> look;
    // Cleared first, so that the tree of an earlier call isn't taken for this one's if the thread
    // doesn't start.
    known_tree_ = fail("");
    {
        auto tree = is_new ? Result<Thread>(fail(""))
                           : Thread::start("store-tree", [&] { known_tree_ = git({"write-tree"}); });
        auto reading =
            Thread::start("store-index", [&] { index = read_stamped_index(place_.index, sha256_); });
        look = files.find(deadline_, cancel_);
        if (!reading) index = read_stamped_index(place_.index, sha256_);
    }  // waits for both
    if (!index && index.error() == "IndexUnusable") {
        drop_index(index.error().text);
        TRY(make_first_index());
        index = read_stamped_index(place_.index, sha256_);
    }
    if (!index) return std::unexpected(index.error());

    const auto found = TRY(std::move(look));
    refused_ = files.refused();
    ignored_ = std::move(files.ignored());
    submodules_ = files.repositories();
    private_.clear();
    stale_.clear();
    index_written_ = index->written;
    std::vector<ChangedPath> changes;
    auto known_change = [&](const StampedEntry& old, const struct stat& status) {
        // The place of the entry in the index's bytes. take() gives it to forget_stamps() before
        // git updates the index.
        stale_.push_back(static_cast<size_t>(old.record.data() - index->bytes.data()));
        changes.push_back({.path = old.path, .size = static_cast<uint64_t>(status.st_size), .known = true});
    };
    auto entry = index->entries.begin();
    const auto end = index->entries.end();
    // Settles an index entry for which the search found no file, then moves on to the next. A
    // folder where a file was counts as gone, unless the entry is a submodule.
    auto settle_missing = [&] {
        struct stat status;
        switch (files.look(entry->path, status)) {
            case WorkTreeFiles::Look::unknown: break;  // as it was when it could be seen
            case WorkTreeFiles::Look::folder:
                if (entry->mode() == kSubmoduleMode) {
                    submodules_.push_back(entry->path);
                    break;
                }
                [[fallthrough]];
            case WorkTreeFiles::Look::gone:
                changes.push_back({.path = entry->path, .known = true, .gone = true});
                break;
            case WorkTreeFiles::Look::there:  // ignored since, but in the index
                if (!entry->fits(status) || index->is_too_young(status)) known_change(*entry, status);
        }
        ++entry;
    };
    // Both lists have to be in the order of their paths, as they are merged in one pass. With a,
    // b, d in the index and b, c found, a is settled as missing, b is compared, c is new and d is
    // settled after the loop.
    for (const auto& file : found) {
        while (entry != end && entry->path < file.path) settle_missing();
        const bool known = entry != end && entry->path == file.path;
        if (!known)
            changes.push_back({.path = file.path, .size = static_cast<uint64_t>(file.status.st_size)});
        else if (!entry->fits(file.status) || index->is_too_young(file.status))
            known_change(*entry, file.status);
        if (known) ++entry;
    }
    while (entry != end) settle_missing();
    std::ranges::sort(submodules_);  // those that the index has as well were met twice
    submodules_.erase(std::ranges::unique(submodules_).begin(), submodules_.end());
    for (const auto& file : found) {
        // Neither group nor others have a right to it: 0600 counts, while 0640 leaves 040 and
        // doesn't. Above kMostPrivate the list is emptied rather than cut.
        if (S_ISREG(file.status.st_mode) && !(file.status.st_mode & 077)) private_.push_back(file.path);
        if (private_.size() <= kMostPrivate) continue;
        private_.clear();  // new files are so here anyway
        break;
    }
    return changes;
}

Result<size_t> PrivateStore::count_others(const TrackedPaths& tracked) const {
    const auto ours = TRY(read_stamped_index(place_.index, sha256_));
    return static_cast<size_t>(std::ranges::count_if(
        ours.entries, [&](const StampedEntry& entry) { return !tracked.has_file(entry.path); }));
}

Result<string> PrivateStore::take(std::vector<ChangedPath>& changes) {
    // Taken out in any case, so that a later take() can't use a tree from before the index
    // changed.
    const auto known = std::exchange(known_tree_, fail(""));
    if (changes.empty() && known) return string(trim(*known));
    // Has to come before update-index, while the offsets in stale_ still fit the file.
    TRY(forget_stamps(place_.index, stale_, index_written_));
    stale_.clear();
    constexpr int kMostGivenUp = 32;
    bool again = false;
    // Each round sorts the changes anew, because gone may have been set since. It is set in the
    // caller's list, which then tells what was left out of the tree.
    for (int given_up = 0;;) {
        string removed, added;
        for (ChangedPath& change : changes) {
            if (!change.gone && !is_readable(join_path(place_.work_tree, change.path))) change.gone = true;
            (change.gone ? removed : added) += change.path + '\0';
        }
        if (!removed.empty()) TRY(git({"update-index", "-z", "--force-remove", "--stdin"}, removed));
        if (added.empty()) break;
        // --remove drops a path that vanished meanwhile, and --replace lets a file take the place
        // of a folder or the other way round.
        auto done = git({"update-index", "-z", "--add", "--remove", "--replace", "--stdin"}, added);
        if (done) break;
        if (done.error() != "GitFailed") return std::unexpected(done.error());
        const auto wrong =
            std::ranges::find(changes, path_without_encoding(done.error().text), &ChangedPath::path);
        // Up to 32 files that can't be encoded are left out, one in each round. After that such a
        // failure counts like others: it gets a single further round, and the next one is
        // returned.
        if (wrong != changes.end() && ++given_up <= kMostGivenUp) {
            wrong->gone = true;
            continue;
        }
        // Else a file shrank or went while git read it.
        if (std::exchange(again, true)) return std::unexpected(done.error());
    }
    auto tree = git({"write-tree"});
    // Git refuses the tree when an object that the index names can't be found, for instance
    // because the source no longer has it. Then only a new index helps.
    if (!tree && tree.error() == "GitFailed") return drop_index(tree.error().text);
    if (!tree) return tree;
    return string(trim(*tree));
}

Result<string> PrivateStore::part(string_view tree, const Words& paths) {
    if (!is_id(tree)) return fail("InvalidArgument");
    const std::unordered_set<string_view> wanted(paths.begin(), paths.end());
    // With -r the list has files under their full paths and no folders, so a folder's name in
    // paths picks nothing.
    const string all = TRY(git({"ls-tree", "-r", "-z", "--full-tree", string(tree)}));
    string chosen;
    each_piece(all, '\0', [&](string_view entry) {
        if (wanted.contains(entry.substr(entry.find('\t') + 1))) (chosen += entry) += '\0';
    });
    const View view{.index = place_.index + ".part"};
    remove_file(view.index);
    remove_file(view.index + ".lock");
    // With nothing chosen no index is written, and write-tree makes the empty tree.
    if (!chosen.empty()) TRY(git({"update-index", "-z", "--index-info"}, chosen, view));
    auto part = git({"write-tree"}, {}, view);
    remove_file(view.index);
    if (!part) return part;
    return string(trim(*part));
}

Result<string> PrivateStore::commit(string_view tree, string_view parent, string_view message) {
    if (!is_id(tree) || (!parent.empty() && !is_id(parent))) return fail("InvalidArgument");
    Words words{"commit-tree", string(tree)};
    if (!parent.empty()) words.insert(words.end(), {"-p", string(parent)});
    Command asked = command(std::move(words));
    // Gives, for instance, "GIT_AUTHOR_DATE=@1700000000 +0000". The @ makes git take the number as
    // seconds since 1970, however small it is.
    const string date = "_DATE=@" + std::to_string(wall_ms() / 1000) + " +0000";
    asked.environment->insert(asked.environment->end(), {"GIT_AUTHOR" + date, "GIT_COMMITTER" + date});
    return string(trim(TRY(finish(std::move(asked), message))));
}

// The commit, and what it has that the one before it hasn't; nothing where that isn't its parent.
Result<Words> PrivateStore::new_objects(const string& commit, const string& before) const {
    // -t lists the changed folders beside the files, and --no-renames leaves one path behind each
    // record.
    const string said = TRY(
        git({"diff-tree", "-r", "-t", "-m", "--no-abbrev", "--no-renames", "-z", "--format=%T %P", commit}));
    Words objects{commit};
    bool follows = false, is_path = false;
    each_piece(said, '\0', [&](string_view piece) {
        // The first piece is "TREE PARENT". A merge has several parents there and a first commit
        // none; neither equals before, and the result is empty.
        if (objects.size() == 1) {
            objects.emplace_back(piece.substr(0, piece.find(' ')));
            follows = piece.substr(std::min(piece.find(' ') + 1, piece.size())) == before;
        } else if (is_path || !trim(piece).starts_with(':')) {
            is_path = false;
        } else {  // ":040000 040000 OLD NEW M"
            // The next piece is then a path, even if it begins with a colon.
            is_path = true;
            Words words;
            each_piece(trim(piece), ' ', [&](string_view word) { words.emplace_back(word); });
            if (words.size() == 5 && words[4] != "D" && words[1] != "160000") objects.push_back(words[3]);
        }
    });
    return follows ? objects : Words();
}

// All that these objects need, as far as the store doesn't have it by itself.
Result<void> PrivateStore::copy_in(const Words& ids, const string& before) {
    Words objects;
    // The short way: if before is the parent, it was named already and is whole, so only objects
    // that differ between the two commits can be lacking. Otherwise git lists what can be reached.
    if (ids.size() == 1 && !before.empty())
        if (auto found = new_objects(ids.front(), before)) objects = *std::move(found);
    if (objects.empty()) {
        string input;
        for (const string& id : ids) (input += id) += '\n';
        const Words list{"rev-list", "--objects", "--no-object-names", "--stdin"};
        Words fresh = list;
        fresh.insert(fresh.end(), {"--not", "--all"});  // what is named already is whole
        auto needed = git(fresh, input);
        if (!needed && needed.error() == "GitFailed") needed = git(list, input);
        if (!needed && needed.error() == "GitFailed") return drop_index(needed.error().text);
        if (!needed) return std::unexpected(needed.error());
        each_piece(*needed, '\n', [&](string_view id) { objects.emplace_back(id); });
    }
    // Asked without the source, so what is only borrowed comes back empty and is moved to the
    // front for packing.
    const Words sizes = TRY(ask_sizes(objects, false));
    size_t lacking = 0;
    for (size_t i = 0; i < objects.size(); ++i)
        if (sizes[i].empty()) std::swap(objects[lacking++], objects[i]);
    objects.resize(lacking);
    // What is packed stays when time runs out: so a huge repository is whole after some tries.
    for (size_t at = 0; at < objects.size(); at += kPackedAtOnce) {
        string missing;
        for (size_t i = at; i < std::min(objects.size(), at + kPackedAtOnce); ++i)
            (missing += objects[i]) += '\n';
        // Git reads the borrowed objects from the source and writes the pack into the store.
        // --window=0 spares it the search for deltas.
        TRY(git({"pack-objects", "-q", "--window=0", place_.folder + "/objects/pack/pack"}, missing));
    }
    return {};
}

// All refs stand in one file, so that they change together whatever happens.
Result<std::map<string, string, std::less<>>> PrivateStore::read_refs(const Folder& folder) const {
    const string text = TRY(read_git_file(folder.fd(), "packed-refs", kMaxRefs)).value_or("");
    std::map<string, string, std::less<>> named;
    each_piece(text, '\n', [&](string_view line) {
        const size_t space = line.find(' ');
        if (space != line.npos && is_id(line.substr(0, space)))
            named.emplace(line.substr(space + 1), line.substr(0, space));
    });
    return named;
}

Result<string> PrivateStore::named(string_view ref) const {
    const Folder folder = TRY(Folder::open(place_.folder));
    const auto refs = TRY(read_refs(folder));
    const auto found = refs.find(string(kRefs) + string(ref));
    // A name that isn't there gives an empty id and no error.
    return found == refs.end() ? "" : found->second;
}

Result<void> PrivateStore::keep(const std::vector<StoreRef>& refs) {
    const Folder folder = TRY(Folder::open(place_.folder));
    // The refs are changed in this copy and written at the end, so an invalid argument halfway
    // leaves the file as it was.
    auto named = TRY(read_refs(folder));

    Words ids;
    string before;
    for (const StoreRef& ref : refs) {
        if (!is_ref_name(ref.name) || (!ref.id.empty() && !is_id(ref.id))) return fail("InvalidArgument");
        const string name = string(kRefs) + ref.name;
        const auto below = named.lower_bound(name + "/");
        if (ref.id.empty()) {
            // The range holds the names below this one: for "a" it takes "a/b", but not "a-b" or
            // "a0".
            named.erase(below, named.lower_bound(name + "0"));  // which follows the slash
            named.erase(name);
            continue;
        }
        // A name can't be a folder of names as well.
        if (below != named.end() && below->first.starts_with(name + "/")) return fail("InvalidArgument");
        // Goes up the name: "refs/zelk/a/b/c" asks for "refs/zelk/a/b" and "refs/zelk/a", then
        // stops at the slash that ends kRefs.
        for (size_t slash = name.rfind('/'); slash > kRefs.size(); slash = name.rfind('/', slash - 1))
            if (named.contains(string_view(name).substr(0, slash))) return fail("InvalidArgument");
        // before ends up as the former id of the last ref that was set, empty for a new name;
        // copy_in() uses it only when there is one id.
        before = std::exchange(named[name], ref.id);
        ids.push_back(ref.id);
    }
    // Done before the refs are written, so that no name stands for a commit whose objects aren't
    // here yet.
    if (!ids.empty()) TRY(copy_in(ids, before));

    // Promises git that the names are in order, which std::map sees to.
    string text = "# pack-refs with: sorted \n";
    for (const auto& [name, id] : named) text += id + " " + name + "\n";
    remove_unfinished(folder, "packed-refs");
    return replace_file(folder, "packed-refs", text);
}

Result<std::vector<StoreRef>> PrivateStore::refs(string_view below) {
    while (below.ends_with('/')) below.remove_suffix(1);
    if (!below.empty() && !is_ref_name(below)) return fail("InvalidArgument");
    const string said = TRY(git({"for-each-ref", "--format=%(refname) %(objectname) %(committerdate:unix)",
                                 string(kRefs) + string(below)}));
    std::vector<StoreRef> refs;
    each_piece(said, '\n', [&](string_view line) {
        // Both numbers point behind a blank. An object without a commit date leaves the last field
        // empty, which strtoll turns into 0.
        const size_t id = line.find(' ') + 1, date = line.find(' ', id) + 1;
        refs.push_back({.name = string(line.substr(kRefs.size(), id - 1 - kRefs.size())),
                        .id = string(line.substr(id, date - 1 - id)),
                        .at_ms = std::strtoll(string(line.substr(date)).c_str(), nullptr, 10) * 1000});
    });
    return refs;
}

// Only among what the store has by itself: what the index borrows isn't copied for this.
Result<void> PrivateStore::prune(int64_t older_than_ms) {
    const View view{.index = place_.index + ".part", .borrows = false};
    remove_file(view.index);
    remove_file(view.index + ".lock");
    // Git counts what the index names as in use and can fail on an object it doesn't find. So the
    // scratch index gets just the entries whose object the store has.
    if (const auto index = read_stamped_index(place_.index, sha256_)) {
        Words ids;
        for (const StampedEntry& entry : index->entries) ids.push_back(hex(entry.id()));
        const Words sizes = TRY(ask_sizes(ids, false));
        std::vector<StampedEntry> own;
        for (size_t i = 0; i < ids.size(); ++i)
            if (!sizes[i].empty()) own.push_back(index->entries[i]);
        TRY(write_stamped_index(view.index, own, index->written, sha256_));
    }
    // At 1,000,000 ms with an age of 400,000 the limit is "@600". An age that reaches back beyond
    // 1970 ends at "@0".
    const string before = "@" + std::to_string(std::max<int64_t>(0, wall_ms() - older_than_ms) / 1000);
    // repack -A takes unreachable objects out of the packs and leaves them as single files, unless
    // they are older than the limit. prune then removes the old single files, and runs only after
    // a repack that succeeded.
    auto done = git({"repack", "-A", "-d", "-q", "-n", "--unpack-unreachable=" + before}, {}, view);
    if (done) done = git({"prune", "--expire=" + before}, {}, view);
    remove_file(view.index);
    if (!done) return std::unexpected(done.error());
    return {};
}

}  // namespace zelk::git
