/*
 * Runs a document through loads, saves and changes from outside, with a plain string in place of a
 * view. A test opens a file in a temporary folder, waits until its text is in `words`, then edits
 * through `type` or writes to the file behind the document's back. Timers move with `pass_time`,
 * while workers and the watch are waited for with `comes`; where a result needs both, time is
 * passed inside the wait. The state, the words and the bytes on disk are compared, as a mistake
 * may show in only one of them.
 */
#include "app/studio/document_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>

#include "base/files/resolve_path.h"
#include "engine/sessions/working_folders.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/state/loop.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

// A document that is its text.
class DocumentFileTest : public testing::Test {
protected:
    // The methods refer to the fixture itself, so all documents of a test share one `words` and
    // one `hand`.
    std::shared_ptr<DocumentFile> open(const std::string& name) {
        auto made = DocumentFile::make(
            home / name, {.load =
                              [this] {
                                  return [this](const std::string& path,
                                                const Cancel&) -> Result<ReadDocument> {
                                      ++reads;
                                      // The digest must be of the whole file, and it is, as every
                                      // text here is shorter than 100 bytes.
                                      auto read = TRY(read_file_prefix(path, 100));
                                      // Stands for a file that is there but can't be understood.
                                      if (read.bytes == "broken") return fail("Broken", "It is broken");
                                      return ReadDocument{
                                          .install = [this, text = read.bytes] { words = text, ++installs; },
                                          .digest = sha256(read.bytes)};
                                  };
                              },
                          .save = [this] { return [text = words] { return Result<std::string>(text); }; },
                          .hand = [this] { return hand; }});
        made->open(watch);
        return made;
    }
    // The words change before the edit is reported, because a save copies them when it starts.
    void type(DocumentFile& file, std::string text) {
        words = std::move(text);
        file.schedule_autosave();
    }
    std::string on_disk(const std::string& name) {
        auto read = read_file_prefix(home / name, 100);
        return read ? read->bytes : "(none)";
    }
    bool comes(const std::function<bool()>& condition) { return window->wait_for(condition); }

    test::TempFolder home;
    // Members are made in the order they stand in: the folder has to come before the variable that
    // points into it.
    test::TempEnvironment state{"ZELK_HOME", (home / ".zelk").c_str()};
    std::unique_ptr<ui::Application> application = *ui::Application::start({.headless = true});
    // Shows nothing; it is there to pass time and to wait.
    std::shared_ptr<ui::Window> window =
        application->open({}, [](const ui::Context&) { return ui::Element(); });
    DocumentWatch watch;
    std::string words;
    int installs = 0;
    // Atomic because the reader counts on a worker. `installs` changes on the window thread only.
    std::atomic<int> reads = 0;
    Hand hand = Hand::free;
};

TEST_F(DocumentFileTest, SavesHalfASecondAfterTheLastEditAndFollowsOthers) {
    home.write("a", "one");
    const auto file = open("a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    // After the loop 800 ms have passed since "two" but only 400 since "three". Had the first
    // timer gone on, "two" would be on disk by now; 100 ms more complete the half second after
    // "three".
    for (const char* text : {"two", "three"}) {
        type(*file, text);
        window->pass_time(400ms);
    }
    EXPECT_EQ(on_disk("a"), "one");
    EXPECT_TRUE(file->state().unsaved());
    window->pass_time(100ms);
    ASSERT_TRUE(comes([&] { return !file->state().unsaved(); }));
    EXPECT_EQ(on_disk("a"), "three");

    // With nothing unsaved here, the other version is taken without a question.
    home.write("a", "theirs");
    ASSERT_TRUE(comes([&] { return words == "theirs"; }));
    EXPECT_FALSE(file->state().unsaved());
    EXPECT_EQ(installs, 2);  // not for what was saved here
}

TEST_F(DocumentFileTest, ATurnDoesntPassWhatAPersonSavesForItsOwn) {
    home.write("work/a", "one");
    const sessions::BusyFolder turn(home / "work", "task");
    const auto file = open("work/a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    // The open document alone, which only reads, doesn't count as sharing the folder.
    EXPECT_FALSE(turn.was_shared());
    type(*file, "two");
    // Writes on this thread, so what the turn has learned can be asked right after it.
    ASSERT_TRUE(file->save_now());
    EXPECT_TRUE(turn.was_shared());
    EXPECT_EQ(turn.changed_by_others(), (std::vector<std::string>{*real_path(home / "work/a")}));
}

TEST_F(DocumentFileTest, BothVersionsStandUntilOneIsChosen) {
    home.write("a", "one");
    const auto file = open("a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    // First ours is written over theirs, then theirs is taken. In the second round "mine" is on
    // disk already, yet typing it again is an edit: revisions are counted, texts are not compared.
    for (const bool takes_theirs : {false, true}) {
        type(*file, "mine");
        home.write("a", "theirs");
        ASSERT_TRUE(comes([&] { return file->state().disk_state == DiskState::changed_on_disk; }));
        // Four times the save delay, to show that no timer decides for the person. The two
        // unforced saves after it are refused as well.
        window->pass_time(2s);
        file->start_save(false);
        EXPECT_FALSE(file->save_now());
        EXPECT_EQ(words, "mine");
        EXPECT_EQ(on_disk("a"), "theirs");
        takes_theirs ? file->start_load() : file->start_save(true);
        ASSERT_TRUE(comes([&] { return file->state().disk_state == DiskState::in_step; }));
        EXPECT_EQ(on_disk("a"), takes_theirs ? "theirs" : "mine");
        EXPECT_EQ(words, on_disk("a"));
    }
    type(*file, "mine");  // no version of ours takes the place of a pipe
    ASSERT_EQ(::unlink((home / "a").c_str()), 0);
    ASSERT_EQ(::mkfifo((home / "a").c_str(), 0600), 0);
    ASSERT_TRUE(comes([&] { return file->state().disk_state == DiskState::changed_on_disk; }));
    // To have parted from the disk is no failed save. An error comes only when the forced save
    // meets the pipe.
    EXPECT_FALSE(file->state().save_error);
    file->start_save(true);
    EXPECT_TRUE(comes([&] { return file->state().save_error.has_value(); }));
    ASSERT_EQ(::unlink((home / "a").c_str()), 0);
    home.write("a", "others");
    // Takes the first free name away, so the copy has to become "(unsaved 2)" and the older one
    // stays.
    home.write("a (unsaved)", "older");
    ASSERT_TRUE(comes([&] { return file->state().disk_state == DiskState::changed_on_disk; }));
    EXPECT_EQ(file->save_beside(), home / "a (unsaved 2)");
    EXPECT_EQ(on_disk("a (unsaved 2)"), "mine");

    home.write("b.zelkboard.json", "two");
    const auto board = open("b.zelkboard.json");
    ASSERT_TRUE(comes([&] { return words == "two"; }));
    // `words` belongs to the board from here on. Its double ending has to stay in one piece behind
    // "(unsaved)".
    type(*board, "mine");
    EXPECT_EQ(board->save_beside(), home / "b (unsaved).zelkboard.json");
}

TEST_F(DocumentFileTest, NothingIsReplacedUnderTheHand) {
    home.write("a", "one");
    const auto file = open("a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    hand = Hand::moves;
    home.write("a", "two");
    type(*file, "half");
    // Time for the save to come up twice. Each time the hand still moves, and it is put off.
    window->pass_time(1s);
    EXPECT_EQ(on_disk("a"), "two");
    ASSERT_TRUE(comes([&] { return file->state().disk_state == DiskState::changed_on_disk; }));
    file->start_load();
    // No work is out any more, so the load is back and waits in the document. Without this the
    // next line would prove nothing.
    ASSERT_TRUE(comes([] { return !ui::loop::work_is_out(); }));
    EXPECT_EQ(words, "half");
    hand = Hand::free;
    // The load began after the edit, so their revisions agree and "two" takes the place of "half",
    // as was asked for.
    file->look();
    EXPECT_EQ(words, "two");
}

// Somebody else is writing, and for a moment it can't be read.
TEST_F(DocumentFileTest, WordsTypedBeforeASecondLookStay) {
    home.write("a", "one");
    const auto file = open("a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    home.write("a", "broken");
    ASSERT_TRUE(comes([&] { return reads == 2 && !ui::loop::work_is_out(); }));
    // Half of the 800 ms before the second try. The edit that follows raises the revision, so the
    // try only looks at the disk and finds both sides changed.
    window->pass_time(400ms);
    type(*file, "mine");
    ASSERT_TRUE(comes([&] {
        window->pass_time(100ms);
        return file->state().disk_state == DiskState::changed_on_disk;
    }));
    EXPECT_EQ(words, "mine");
}

TEST_F(DocumentFileTest, AFileThatGoesMayComeBack) {
    home.write("a", "one");
    const auto file = open("a");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    const auto state = [&] { return file->state().disk_state; };
    ASSERT_EQ(::rename((home / "a").c_str(), (home / "b").c_str()), 0);
    // Needs 1600 ms on the clock and a check on either side of them, so time passes in small steps
    // between the looks.
    ASSERT_TRUE(comes([&] {
        window->pass_time(100ms);
        return state() == DiskState::missing;
    }));
    // Its save comes due after half a second and is refused while the file is missing.
    type(*file, "two");  // waits for a place
    window->pass_time(1s);
    ASSERT_EQ(::rename((home / "b").c_str(), (home / "a").c_str()), 0);
    // The file comes back with "one", the content last read here, so it is in step again and the
    // waiting "two" is written without a new edit.
    ASSERT_TRUE(comes([&] { return on_disk("a") == "two" && state() == DiskState::in_step; }));

    home.write("a", "broken");  // twice: somebody may still be writing
    // The first failure shows nothing. Only the second, 800 ms later, makes the document fail.
    ASSERT_TRUE(comes([&] {
        window->pass_time(100ms);
        return file->state().load_state == LoadState::failed;
    }));
    EXPECT_EQ(file->state().load_error, "It is broken");
    // A failed document still follows its file, and a readable version brings it back.
    home.write("a", "well");
    EXPECT_TRUE(comes([&] { return words == "well" && file->state().load_state == LoadState::loaded; }));
}

TEST_F(DocumentFileTest, SavesThroughLinksAndNotWhereNobodyMayWrite) {
    home.write("a", "one");
    // Rights that a newly made file would hardly have by itself, so a replacement that forgot them
    // would show.
    ASSERT_EQ(::chmod((home / "a").c_str(), 0660), 0);
    ASSERT_EQ(::symlink("a", (home / "link").c_str()), 0);
    const auto file = open("link");
    ASSERT_TRUE(comes([&] { return words == "one"; }));
    type(*file, "two");
    EXPECT_TRUE(file->save_now());
    struct stat status{};
    // lstat doesn't follow links: it tells that "a" kept its rights and, below, that "link" is
    // still a link and not a file in its place.
    ASSERT_EQ(::lstat((home / "a").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0660U);
    EXPECT_EQ(on_disk("a"), "two");
    ASSERT_EQ(::lstat((home / "link").c_str(), &status), 0);
    EXPECT_TRUE(S_ISLNK(status.st_mode));

    // The save looks at the mode bits and not at what the system would let it do, so this holds
    // for root, too.
    ASSERT_EQ(::chmod((home / "a").c_str(), 0444), 0);
    type(*file, "three");
    EXPECT_FALSE(file->save_now());
    EXPECT_EQ(file->state().save_error, "The file is read-only");
    EXPECT_EQ(on_disk("a"), "two");
}

}  // namespace
}  // namespace zelk::app
