/*
 * Checks that the lock of a SharedFile covers the whole span from reading to replacing, that a
 * text which couldn't be read is not replaced, and that FileLock lets readers in together but
 * keeps a sole holder out.
 */
#include "base/files/shared_file.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(SharedFile, LosesNoChangeOfTwoWriters) {
    test::TempFolder temp;
    auto count_up = [&] {
        auto folder = *Folder::open(temp.path());
        for (int i = 0; i < 50; ++i) {
            // Lives to the end of the round, so the lock is held over both the read and the
            // replacement; otherwise two writers could extend the same old text and one "x" would
            // be lost.
            auto file = SharedFile::open(folder, "count");
            ASSERT_TRUE(file) << file.error().name;
            ASSERT_TRUE(file->replace(file->text() + "x"));
        }
    };
    std::thread other(count_up);
    count_up();
    other.join();
    EXPECT_EQ(SharedFile::open(*Folder::open(temp.path()), "count")->text(), std::string(100, 'x'));
}

TEST(SharedFile, IsNeverWrittenOverUnread) {
    test::TempFolder temp;
    auto folder = *Folder::open(temp.path());
    ASSERT_TRUE(replace_file(folder, "large", "12345"));
    EXPECT_EQ(SharedFile::open(folder, "large", 4).error().name, "StreamTooLong");
    ASSERT_TRUE(folder.folder("odd", Folder::Mode::any, true));
    EXPECT_FALSE(SharedFile::open(folder, "odd"));

    ::chmod(temp.write("copied", "old").c_str(), 0644);
    auto copied = SharedFile::open(folder, "copied");
    ASSERT_TRUE(copied && copied->replace("new"));
    struct stat now;
    ASSERT_EQ(::stat((temp / "copied").c_str(), &now), 0);
    EXPECT_EQ(now.st_mode & 0777, 0600u);
}

TEST(FileLock, CanBeSharedByReaders) {
    test::TempFolder temp;
    auto folder = *Folder::open(temp.path());
    auto take = [&](Share share) { return FileLock::take(folder, "lock", Deadline::in_ms(0), {}, share); };
    auto one = take(Share::readers), two = take(Share::readers);
    EXPECT_TRUE(one && two);
    // Both readers' locks are still held here, and a deadline of 0 ms leaves no time to wait.
    EXPECT_EQ(take(Share::nobody).error().name, "LockBusy");
}

}  // namespace
}  // namespace zelk
