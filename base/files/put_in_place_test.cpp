/*
 * Plays the other writer against put_in_place() and take_away(), and checks which text the file
 * ends up with. The `may_go` callback is the way in: it runs in the middle of the replacement, so
 * whatever it does to the folder happens at the worst moment. The second test reads from inotify
 * what a watching editor would hear.
 */
#include "base/files/put_in_place.h"

#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

// Whatever an editor saves while a file is replaced, its last words stay under the file's name.
TEST(PutInPlace, NeverLosesWhatSomebodyElseWrites) {
    test::TempFolder place;
    const Folder folder = *Folder::open(place.path());
    const auto read = [&](const std::string& name) { return place.read(name); };
    const auto is_old = [&](const std::string& name) { return place.read(name) == "old"; };

    struct Case {
        std::string before, saved_meanwhile, after, error;
    };
    for (const Case& it :
         {Case{"old", "", "new", ""}, Case{"edited", "", "edited", "FileChanged"},
          Case{"edited", "edited again", "edited again", "FileChanged"}, Case{"", "", "", "FileChanged"}}) {
        SCOPED_TRACE(it.before + " " + it.saved_meanwhile);
        (void)folder.remove_file("file");
        if (!it.before.empty()) place.write("file", it.before);
        place.write("fresh", "new");
        // By now the two files have changed places, so `name` is "fresh" and holds the former
        // text. In the third case the save replaces our "new" under "file"; changing back brings
        // out "edited again", which isn't ours, so a further exchange puts it back.
        auto done = put_in_place(folder, "fresh", "file", [&](const std::string& name) {
            const bool may = is_old(name);
            if (!it.saved_meanwhile.empty()) {  // as editors do it
                place.write("saved", it.saved_meanwhile);
                (void)folder.rename("saved", "file");
            }
            return may;
        });
        EXPECT_EQ(done ? "" : done.error().name, it.error);
        EXPECT_EQ(*folder.exists("file") ? read("file") : "", it.after);
    }

    place.write("file", "edited");
    place.write("fresh", "new");
    // Removes our file after the exchange and answers false. Nothing is left to change places
    // with, so "edited" must return by a plain rename.
    const auto remove_ours = [&](const std::string&) { return !folder.remove_file("file"); };
    EXPECT_EQ(put_in_place(folder, "fresh", "file", remove_ours).error().name, "FileChanged");
    EXPECT_EQ(read("file"), "edited");

    place.write("file", "edited again");
    place.write("fresh", "new");
    // Without a callback nothing may stand under the name, so the fresh file goes and the other
    // one stays.
    EXPECT_EQ(put_in_place(folder, "fresh", "file", nullptr).error().name, "FileChanged");
    EXPECT_FALSE(*folder.exists("fresh"));
    EXPECT_EQ(take_away(folder, "file", "aside", is_old).error().name, "FileChanged");
    EXPECT_EQ(read("file"), "edited again");
    place.write("file", "old");
    EXPECT_TRUE(take_away(folder, "file", "aside", is_old));
    EXPECT_FALSE(*folder.exists("file"));
}

// Editors hear of files by their names: the last word on this one must not be that it went away.
TEST(PutInPlace, TellsWatchersThatTheFileIsThere) {
    test::TempFolder place;
    const Folder folder = *Folder::open(place.path());
    place.write("file", "old");
    place.write("fresh", "new");
    // Set up after both writes, so that only the replacement is heard. Without IN_NONBLOCK the
    // read below would hang if no event came.
    const Fd events(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ASSERT_GE(::inotify_add_watch(events.get(), place.path().c_str(), IN_MOVE | IN_DELETE), 0);
    ASSERT_TRUE(put_in_place(folder, "fresh", "file", [](const std::string&) { return true; }));
    // The buffer is read as inotify_event, so it needs that alignment.
    alignas(inotify_event) char buffer[4096];
    const ssize_t size = ::read(events.get(), buffer, sizeof buffer);
    uint32_t last = 0;
    for (ssize_t at = 0; at < size;) {
        const auto& event = *reinterpret_cast<const inotify_event*>(buffer + at);
        if (event.name == std::string_view("file")) last = event.mask;
        // Events differ in length: `len` counts the name with its padding.
        at += static_cast<ssize_t>(sizeof event + event.len);
    }
    EXPECT_EQ(last, uint32_t{IN_MOVED_TO});
}

}  // namespace
}  // namespace zelk
