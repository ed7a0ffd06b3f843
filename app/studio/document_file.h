#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "app/studio/document_watch.h"
#include "app/studio/read_document.h"
#include "base/sync/cancel.h"
#include "ui/state/task.h"

// The file of an open document, whatever it holds: read in the background, saved half a second after the last
// edit, followed when others change it. Nobody's words are lost: where both sides have changed, both versions
// stand until the person has chosen.
namespace zelk::app {

enum class LoadState : uint8_t { loading, loaded, failed };
enum class DiskState : uint8_t {
    changed_on_disk,  // by somebody else, while there were unsaved edits here
    missing,
    in_step,
};

struct DocumentFileState {
    std::string path;  // absolute
    // Why the last save failed, for the person. Beside a `disk_state`: one that was to write in spite of it.
    std::optional<std::string> save_error;
    std::optional<std::string> read_only_reason;  // it is never written; the reason may be empty
    LoadState load_state = LoadState::loading;
    std::string load_error;
    DiskState disk_state = DiskState::in_step;
    uint64_t revision = 0, saved_revision = 0;  // how many edits there were, and how many are on disk

    bool editable() const { return load_state == LoadState::loaded && !read_only_reason; }
    bool unsaved() const { return revision != saved_revision; }
};

// What the person has under the hand.
enum class Hand : uint8_t {
    free,
    holds,  // a cell's or an item's text is open: what was read from disk waits, so that no word lands in
            // another one
    moves,  // half a gesture or half a composed letter is in the document: saves wait, too
};

struct ReadDocument {
    std::function<void()> install;  // puts what was read into the view, on the window thread
    std::optional<std::string> read_only_reason = {};
    std::optional<Digest> digest = {};  // of all bytes of the file; none: it can't be saved over
};
using DocumentReader = std::function<Result<ReadDocument>(const std::string& path, const Cancel&)>;
using DocumentWriter = std::function<Result<std::string>()>;

// What a kind of document brings along. These four are called on the window thread. They belong to the view,
// so they hold it weakly (`view.weak()`).
struct DocumentMethods {
    // For each load, also when others changed the file. The reader runs on a worker, and brings values:
    // errors with a text are shown with it.
    std::function<DocumentReader()> load;
    // A copy of the document, or shared unchanging parts; the writer makes the file's bytes of it, on a
    // worker. None: the file is never written.
    std::function<DocumentWriter()> save = {};
    // Asked before each save and before anything that was read is shown. None: always free. When the hand
    // lets go the view only has to be drawn anew.
    std::function<Hand()> hand = {};
    // The document closes: what is open becomes an edit.
    std::function<void()> settle = {};
};

class DocumentFile : public std::enable_shared_from_this<DocumentFile> {
public:
    static std::shared_ptr<DocumentFile> make(std::string path, DocumentMethods methods);

    const DocumentFileState& state() const { return state_; }
    const std::string& path() const { return state_.path; }

    // The document was changed here: by each edit. Saves it by itself.
    void schedule_autosave();
    // Reads it anew: also to take the version on disk in place of what was typed, or another part of the
    // file.
    void start_load();
    // Now, rather than by itself. Forced: over whatever is on disk.
    void start_save(bool forced);

    // What follows is called by who opens and closes documents.
    void open(DocumentWatch& watch);  // begins to read and to follow it
    void look();                      // what waited for the hand goes on when that is free
    // Waits for the disk. False: there is something that can't be saved.
    bool save_now();
    // The way out of what `save_now` couldn't save: a file beside it, never over anything. Its path; none:
    // there is nothing to save.
    std::optional<std::string> save_beside();
    // The file holds something new, by a load or a save.
    std::function<void()> on_content;

private:
    // What this document last read from the file or wrote to it. Saves hold the lock from their look at the
    // file to their end.
    struct LastWrite {
        std::mutex mutex;
        std::optional<Digest> digest;
    };
    struct Loaded {
        Result<ReadDocument> document;
        std::optional<FileStamp> stamp;
        uint64_t generation, revision;  // as they were when it began
    };
    struct Check {
        std::optional<FileStamp> known, now;
        bool same_content = false;
    };
    static Result<std::optional<FileStamp>> write(const std::string& path, const DocumentWriter& writer,
                                                  LastWrite& last, bool forced);
    static Check check(const std::string& path, std::optional<FileStamp> known, LastWrite& last);

    Hand hand() const { return methods_.hand ? methods_.hand() : Hand::free; }
    template <typename Work, typename Done>
    ui::Task work(Work work, Done done);
    void install(Loaded loaded);
    void saved(const Result<std::optional<FileStamp>>& stamp, uint64_t revision);
    void part_from_disk(DiskState state);
    void check_disk();
    void on_disk_change(const Check& check);

    DocumentFileState state_;
    DocumentMethods methods_;
    std::optional<FileStamp> stamp_;
    const std::shared_ptr<LastWrite> last_write_ = std::make_shared<LastWrite>();
    uint64_t generation_ = 0;  // of the newest load; others are dropped
    bool loading_ = false, saving_ = false, checking_ = false;
    bool check_again_ = false;  // something happened on disk meanwhile
    bool failed_once_ = false;  // a reload: somebody may still be writing
    enum class Gone : uint8_t { no, just_now, for_long } is_gone_ = Gone::no;
    std::optional<Loaded> waiting_;
    ui::Task reading_, autosave_, gone_, retry_;
    ui::Subscription watching_;
};

}  // namespace zelk::app
