/*
 * Keeps a document and its file in step by three kinds of background work: loads, saves and checks
 * of the disk. Each starts on the window thread with copies of what it needs, and its result comes
 * back there to change the state. Edits only raise a revision; comparing revisions tells whether
 * words are unsaved and whether a load was overtaken. What is on disk is known by a stamp, which
 * is quick to compare, and by a digest, which decides whether the bytes are ours. A check that
 * comes while other work is out is remembered and made afterwards.
 */
#include "app/studio/document_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/user_file.h"
#include "base/text/interface_language.h"
#include "engine/sessions/working_folders.h"
#include "ui/state/cx.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

// Counted anew from each edit. Also the pause before a moving hand is asked again.
constexpr auto kSaveDelay = 500ms;
constexpr auto kGoneAfter = 1600ms;  // many programs save by removing the file first
// From a first failed reload to the second try.
constexpr auto kRetryDelay = 800ms;
// The count stops before it: 999 names are tried, the last with "(unsaved 999)".
constexpr int kMostNames = 1000;

// A new file with these bytes, or none.
Result<void> write_new(const std::string& path, std::string_view bytes, mode_t mode) {
    // O_EXCL makes the open fail where the name is taken, even by a link, so nothing is ever
    // written over.
    const Fd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!file) return fail_errno(errno);
    auto written = write_all(file.get(), bytes);
    if (written && ::fsync(file.get()) != 0) written = fail_errno(errno);
    // The open above made this file, so a half-written one can go.
    if (!written) ::unlink(path.c_str());
    return written;
}

// "notes (unsaved).md", or the next free name.
std::optional<std::string> write_unsaved(const std::string& folder, std::string_view name,
                                         std::string_view bytes, mode_t mode) {
    constexpr std::string_view kBoard = ".zelkboard.json";  // it has to open as one again
    const std::string_view ending = file_ending(name);
    // "notes.md" has an ending of 3 with its dot, and gives "notes" and ".md". "b.zelkboard.json"
    // gives "b" and all 15 characters after it; by its last ending alone it would become
    // "b.zelkboard (unsaved).json".
    const size_t size = name.ends_with(kBoard) ? kBoard.size() : ending.empty() ? 0 : ending.size() + 1;
    const std::string stem(name.substr(0, name.size() - size)), last(name.substr(name.size() - size));
    for (int n = 1; n < kMostNames; ++n) {
        std::string path =
            join_path(folder, stem + (n == 1 ? " (unsaved)" : " (unsaved " + std::to_string(n) + ")") + last);
        const auto written = write_new(path, bytes, mode);
        if (written) return path;
        // Only a taken name is a reason to try the next one. A full disk or a missing right would
        // stop that, too.
        if (written.error() != "PathAlreadyExists") return {};
    }
    return {};
}

}  // namespace

// It has to be owned by a shared pointer: the callbacks hold it by weak_from_this(), which is
// empty otherwise, and their results would be dropped. Nothing is read before open().
std::shared_ptr<DocumentFile> DocumentFile::make(std::string path, DocumentMethods methods) {
    auto file = std::make_shared<DocumentFile>();
    file->state_.path = std::move(path);
    file->methods_ = std::move(methods);
    return file;
}

// `work` on a worker; its result comes back as done(file, result), if the document is still open.
template <typename Work, typename Done>
ui::Task DocumentFile::work(Work work, Done done) {
    // A std::function must be copyable, so the result sits behind a shared pointer and is moved
    // out when it is delivered.
    return ui::run_in_background([work = std::move(work), done = std::move(done), self = weak_from_this()](
                                     const Cancel& stop) mutable -> std::function<void()> {
        auto result = std::make_shared<std::invoke_result_t<Work&, const Cancel&>>(work(stop));
        return [self, done, result] {
            if (const auto file = self.lock()) done(*file, std::move(*result));
        };
    });
}

// Follows the file before it reads it, so that no change falls between the two. One that comes
// during the load is kept in `check_again_`.
void DocumentFile::open(DocumentWatch& watch) {
    watching_ = watch.watch(state_.path, [self = weak_from_this()] {
        if (const auto file = self.lock()) file->check_disk();
    });
    start_load();
}

void DocumentFile::start_load() {
    // A save still to come is called off: this load may be there to give up what was typed.
    autosave_ = {};
    waiting_.reset();
    loading_ = true;
    // The generation lets install() drop a load that a newer one has replaced, the revision shows
    // it whether somebody typed while the file was read.
    reading_ = work(
        [path = state_.path, read = methods_.load(), generation = ++generation_,
         revision = state_.revision](const Cancel& stop) {
            // Before the file is read: what is written meanwhile counts as a change.
            const auto stamp = document_stamp(path);
            return Loaded{read(path, stop), stamp, generation, revision};
        },
        [](DocumentFile& file, Loaded loaded) { file.install(std::move(loaded)); });
}

void DocumentFile::install(Loaded loaded) {
    // `loading_` stays set, as the newer load is still out.
    if (loaded.generation != generation_) return;
    loading_ = false;
    // Both `holds` and `moves` keep it waiting; look() brings it back here.
    if (hand() != Hand::free) {
        waiting_ = std::move(loaded);
        return;
    }
    const bool was_loaded = state_.load_state == LoadState::loaded;
    // Begun at revision 4 and back at 5: an edit came in between, and what was read is not shown
    // over it.
    if (state_.revision != loaded.revision) {
        part_from_disk(DiskState::changed_on_disk);
        if (state_.unsaved()) check_again_ = true;  // it may be as it was by now
    } else if (!loaded.document && was_loaded && loaded.document.error() == "FileNotFound") {
        check_again_ = true;  // what was read before stays, and the person is told
    } else if (!loaded.document && was_loaded && !std::exchange(failed_once_, true)) {
        // `failed_once_` is set by now, so a second failure goes on to the next branch and is
        // shown. A first load that fails has no second try.
        retry_ = ui::after(kRetryDelay, [self = weak_from_this(), revision = state_.revision] {
            const auto file = self.lock();
            if (!file || file->loading_) return;
            if (file->state_.revision == revision)
                file->start_load();
            else
                file->check_disk();  // somebody typed: their words don't go unasked
        });
        return;
    } else if (!loaded.document) {
        // Kept for a failed read, too. With the old stamp every later check would find a change
        // and read the same file again.
        stamp_ = loaded.stamp;
        // `load_state` stays as it is, because editable() hangs on it, and without that neither a
        // save nor save_beside() would write these words.
        if (was_loaded && state_.unsaved()) return ui::redraw();  // words that are nowhere else
        state_.load_state = LoadState::failed;
        state_.load_error = translated_notice(loaded.document.error());
    } else {
        stamp_ = loaded.stamp;
        {
            // A save on a worker may be using the digest at this moment.
            const std::lock_guard lock(last_write_->mutex);
            last_write_->digest = loaded.document->digest;
        }
        // Counts edits as settled even if they never reached the disk: the view is about to hold
        // the file's content in their place.
        state_.saved_revision = state_.revision;
        state_.disk_state = DiskState::in_step;
        state_.save_error.reset();
        state_.read_only_reason = std::move(loaded.document->read_only_reason);
        state_.load_state = LoadState::loaded;
        is_gone_ = Gone::no;
        failed_once_ = false;
        loaded.document->install();
        if (on_content) on_content();
    }
    ui::redraw();
    if (check_again_) check_disk();
}

// Goes through install() once more, so an edit made while this waited still keeps it from being
// shown.
void DocumentFile::look() {
    if (!waiting_ || hand() != Hand::free) return;
    install(*std::exchange(waiting_, std::nullopt));
}

// The revision rises at once, which is how loads and saves under way learn that they are behind.
// The new timer takes the place of the old.
void DocumentFile::schedule_autosave() {
    ++state_.revision;
    autosave_ = ui::after(kSaveDelay, [self = weak_from_this()] {
        if (const auto file = self.lock()) file->start_save(false);
    });
    ui::redraw();
}

// One save at a time; what is typed meanwhile is saved after it. Unforced, it does nothing while
// the disk has parted from the document.
void DocumentFile::start_save(bool forced) {
    if (!methods_.save || !state_.editable() || saving_) return;
    if (!forced && (state_.disk_state != DiskState::in_step || !state_.unsaved())) return;
    // Open text alone, `holds`, doesn't stop a save. A moving hand is asked again every half
    // second, and `forced` is kept for then.
    if (hand() == Hand::moves) {
        autosave_ = ui::after(kSaveDelay, [self = weak_from_this(), forced] {
            if (const auto file = self.lock()) file->start_save(forced);
        });
        return;
    }
    saving_ = true;
    // The writer is made here, on the window thread, and runs on the worker. The work is detached
    // and shares `last_write_`, so it needs nothing of the document if that closes.
    work([path = state_.path, writer = methods_.save(), last = last_write_,
          forced](const Cancel&) { return write(path, writer, *last, forced); },
         [revision = state_.revision](DocumentFile& file, const Result<std::optional<FileStamp>>& stamp) {
             file.saving_ = false;
             file.saved(stamp, revision);
             ui::redraw();
             // Only after a save that went well: with an error that stays, this would start over
             // without end.
             if (stamp && file.state_.unsaved()) file.start_save(false);
             if (file.check_again_) file.check_disk();
         })
        .detach();
}

// Runs on a worker for start_save() and on the window thread for save_now(), so it touches no
// state but `last`.
Result<std::optional<FileStamp>> DocumentFile::write(const std::string& path, const DocumentWriter& writer,
                                                     LastWrite& last, bool forced) {
    const std::string bytes = TRY(writer());
    // save_now() may come while a worker still saves. It waits here, and then finds that save's
    // digest and takes the file for its own.
    const std::lock_guard lock(last.mutex);
    // Both digests may be none: then no file was there and none is there now, and it may be made.
    // A file where none was known is "FileChanged".
    const auto is_ours = [&last](const std::string& file) -> Result<void> {
        const auto now = TRY(content_hash(file));
        if (now == last.digest) return {};
        return fail(now ? "FileChanged" : "FileNotFound");
    };
    struct stat old{};
    if (::stat(path.c_str(), &old) == 0) {
        // Nor is a pipe that came in its place replaced, whoever asks for it.
        if (!S_ISREG(old.st_mode)) return fail(S_ISDIR(old.st_mode) ? "IsDir" : "DurablePathUnsafe");
        // Refused only if owner, group and others all lack the right to write: 0444 is, 0644
        // isn't.
        if ((old.st_mode & 0222) == 0) return fail("AccessDenied", translate("The file is read-only"));
    }
    UserFileOptions options{.follow_links = true};
    if (forced) {  // over what is there now, not over what comes while this is written
        make_folders_above(path, 0777);
        // `known` is empty where there is no file, so one that turns up during the write is a
        // change as well.
        if (const auto before = content_hash(path))
            options.still = [known = *before](const std::string& file) -> Result<void> {
                const auto now = TRY(content_hash(file));
                return now == known ? Result<void>() : fail("FileChanged");
            };
    } else {
        // Asked at once, before anything is written, and given along to be asked again during the
        // replacement.
        TRY(is_ours(path));
        options.still = is_ours;
    }
    // The undo of a turn that runs there asks before it takes this back.
    const sessions::BusyFolder busy(std::string(parent_path(path)), {});
    busy.changes(path);
    TRY(replace_user_file(path, bytes, options));
    last.digest = sha256(bytes);
    const auto stamp = document_stamp(path);
    // Somebody may have written since: then it has a stamp that no file has, and is looked at.
    const auto now = content_hash(path);
    return now && *now == last.digest ? stamp : FileStamp();
}

void DocumentFile::saved(const Result<std::optional<FileStamp>>& stamp, uint64_t revision) {
    if (stamp) {
        stamp_ = *stamp;
        // Results may come out of order: if save_now() has stored revision 6 before a worker
        // reports 5, it stays 6.
        state_.saved_revision = std::max(state_.saved_revision, revision);
        state_.disk_state = DiskState::in_step;
        state_.save_error.reset();
        if (on_content) on_content();
    } else if (stamp.error() == "FileChanged") {
        part_from_disk(DiskState::changed_on_disk);
    } else if (stamp.error() == "FileNotFound" && state_.disk_state == DiskState::in_step) {
        check_again_ = true;  // it may come back in a moment
    } else {
        state_.save_error = translated_notice(stamp.error());
    }
}

// A new state makes an old save error pointless. In the same state it stays, so the error of a
// forced save is not wiped away by the next check.
void DocumentFile::part_from_disk(DiskState state) {
    if (std::exchange(state_.disk_state, state) != state) state_.save_error.reset();
}

bool DocumentFile::save_now() {
    // First of all, as it may make an edit, and only then is it known whether something is
    // unsaved.
    if (methods_.settle) methods_.settle();
    if (!methods_.save || !state_.unsaved() || !state_.editable()) return true;
    // Doesn't choose between two versions: whoever closes the document has to.
    if (state_.disk_state != DiskState::in_step) return false;
    const auto stamp = write(state_.path, methods_.save(), *last_write_, false);
    saved(stamp, state_.revision);
    ui::redraw();
    if (check_again_) check_disk();
    return stamp.has_value();
}

std::optional<std::string> DocumentFile::save_beside() {
    if (!methods_.save || !state_.unsaved() || !state_.editable()) return {};
    const auto bytes = methods_.save()();
    if (!bytes) return {};
    struct stat old{};
    // The copy gets the rights of the original, and the owner can always read and write it: 0444
    // becomes 0644.
    const mode_t mode = ::stat(state_.path.c_str(), &old) == 0 ? old.st_mode & 0777 : 0600;
    const std::string_view name = file_name(state_.path);
    if (auto path = write_unsaved(std::string(parent_path(state_.path)), name, *bytes, mode | 0600))
        return path;
    const std::string ours = state_path("unsaved");  // no room or no right beside it
    // Only for the owner, folder and file, whatever the original allowed.
    make_folders_above(join_path(ours, name), 0700);
    return write_unsaved(ours, name, *bytes, 0600);
}

void DocumentFile::check_disk() {
    // Sets or clears the mark in one go. Whichever work is out looks at it when it comes back and
    // calls this again.
    check_again_ = loading_ || saving_ || checking_;
    if (check_again_) return;
    checking_ = true;
    work([path = state_.path, known = stamp_,
          last = last_write_](const Cancel&) { return check(path, known, *last); },
         [](DocumentFile& file, const Check& found) {
             file.checking_ = false;
             file.on_disk_change(found);
             if (file.check_again_) file.check_disk();
         })
        .detach();
}

// An equal stamp spares reading the file. With another one the bytes decide, so a file that was
// only touched, or written with the same content, is no change.
DocumentFile::Check DocumentFile::check(const std::string& path, std::optional<FileStamp> known,
                                        LastWrite& last) {
    Check found{known, document_stamp(path), false};
    if (found.now == known) {
        found.same_content = true;
    } else if (found.now) {
        std::optional<Digest> digest;
        {
            // Held just for the copy, so that hashing a large file keeps no save waiting.
            const std::lock_guard lock(last.mutex);
            digest = last.digest;
        }
        if (digest) {
            const auto now = content_hash(path);
            found.same_content = now && *now == digest;
        }
    }
    return found;
}

void DocumentFile::on_disk_change(const Check& check) {
    // The check compared with a stamp that may no longer hold, so its finding is dropped and a new
    // one made.
    if (loading_ || saving_ || stamp_ != check.known) {
        check_again_ = true;
        return;
    }
    if (!check.now) {
        if (!check.known) return;  // there was none before
        if (is_gone_ == Gone::no) {
            // The first look that finds no file only starts the clock, and looks before it runs
            // out change nothing. After 1600 ms the timer checks once more, and only if the file
            // is still gone is it called missing.
            is_gone_ = Gone::just_now;
            gone_ = ui::after(kGoneAfter, [self = weak_from_this()] {
                const auto file = self.lock();
                if (!file || file->is_gone_ == Gone::no) return;
                file->is_gone_ = Gone::for_long;
                file->check_disk();
            });
        } else if (is_gone_ == Gone::for_long && state_.disk_state != DiskState::missing) {
            part_from_disk(DiskState::missing);
            ui::redraw();
        }
        return;
    }
    const bool was_gone = std::exchange(is_gone_, Gone::no) != Gone::no;
    // A file that was moved away and back may have its old stamp. It goes on from here all the
    // same, to end `missing` and save what waited.
    if (check.now == check.known && !was_gone) return;
    if (check.same_content) {
        stamp_ = check.now;
        if (std::exchange(state_.disk_state, DiskState::in_step) != DiskState::in_step) ui::redraw();
        start_save(false);  // words that waited
    } else if (!state_.unsaved()) {
        // Nothing typed here can be lost, so the other version is simply taken.
        start_load();
    } else if (state_.disk_state != DiskState::changed_on_disk) {
        part_from_disk(DiskState::changed_on_disk);
        ui::redraw();
    }
}

}  // namespace zelk::app
