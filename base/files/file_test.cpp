/*
 * Exercises reading, replacing and locking files against a real temporary folder, and checks the
 * outcome through modes, contents and the number of names left behind. The fixture opens that
 * folder once; tests change files behind the library's back with chmod, symlink or chown, call it
 * again and compare the result or the name of the error. Private files go through replace_file,
 * which settles on 0600, while replace_user_file carries over the mode, access list and group of
 * the file it replaces. Counting names at the end shows that neither success nor refusal leaves a
 * temporary file.
 */
#include "base/files/file.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstring>
#include <thread>

#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/files/user_file.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

class FileTest : public testing::Test {
protected:
    // Must stay declared before `folder`, whose initializer opens temp.path(); members are built
    // in the order they are declared.
    test::TempFolder temp;
    std::string at(std::string_view name) { return join_path(temp.path(), name); }
    Folder folder = *Folder::open(temp.path());
    // Folder::status doesn't follow links, so for a link this is the mode of the link itself, not
    // of its target.
    mode_t mode_of(std::string_view name) { return folder.status(name)->st_mode & 0777; }
};

TEST_F(FileTest, ReadsUpToItsLimit) {
    std::string text(70000, 'x');
    ASSERT_TRUE(replace_file(folder, "file", text));
    EXPECT_EQ(read_file(folder, "file", text.size(), true).value(), text);
    // The limit is inclusive: 70000 bytes pass with a limit of 70000, and fail with 69999 instead
    // of being cut short.
    EXPECT_EQ(read_file(folder, "file", text.size() - 1).error(), "StreamTooLong");
    EXPECT_FALSE(read_file("/proc/self/status", 1 << 20)->empty());  // its size is said to be 0
    EXPECT_EQ(read_file("/dev/zero", 10).error(), "DurablePathUnsafe");
}

TEST_F(FileTest, ReplacesPrivateFiles) {
    ASSERT_TRUE(replace_file(folder, "file", "old"));
    ASSERT_EQ(::chmod(at("file").c_str(), 0644), 0);
    ASSERT_TRUE(replace_file(folder, "file", "new", {.keep_mode = true}));
    EXPECT_EQ(mode_of("file"), 0644u);
    ASSERT_TRUE(replace_file(folder, "file", "newer"));
    EXPECT_EQ(mode_of("file"), 0600u);

    ASSERT_EQ(::symlink("file", at("link").c_str()), 0);
    EXPECT_EQ(replace_file(folder, "link", "").error(), "DurablePathUnsafe");
    ASSERT_EQ(::chmod(at("file").c_str(), 0400), 0);
    // Renaming a new file over this one would need rights to the folder only, so the refusal has
    // to come from a look at the file's own mode, 0400.
    EXPECT_EQ(replace_file(folder, "file", "").error(), "AccessDenied");
    EXPECT_EQ(read_file(folder, "file", 10).value(), "newer");
    EXPECT_EQ(folder.names()->size(), 2u);  // nothing half-written stays
}

TEST_F(FileTest, ReplacesTheUsersFilesAsTheyAre) {
    // A new user file gets what the umask leaves, here 0666 without 022, which is 0644. The mask
    // belongs to the whole process, so it is put back at the end.
    mode_t mask = ::umask(022);
    ASSERT_TRUE(replace_user_file(at("new"), "text"));
    EXPECT_EQ(mode_of("new"), 0644u);
    ASSERT_EQ(::chmod(at("new").c_str(), 0640), 0);
    ASSERT_EQ(::symlink("new", at("link").c_str()), 0);
    ASSERT_TRUE(replace_user_file(at("link"), "other"));
    // 0640 shows that the link has become a regular file with the mode of its former target, since
    // a link's own mode would be 0777. The target "new" keeps its old text.
    EXPECT_EQ(mode_of("link"), 0640u);
    EXPECT_EQ(read_file(folder, "new", 10).value(), "text");
    ASSERT_EQ(::chmod(at("new").c_str(), 0444), 0);
    EXPECT_EQ(replace_user_file(at("new"), "").error(), "AccessDenied");
    EXPECT_EQ(folder.names()->size(), 2u);
    ::umask(mask);
}

// A web server, say, that may read a file beside its owner.
TEST_F(FileTest, WhoeverMayReadAUsersFileStillMay) {
    constexpr const char* kList = "system.posix_acl_access";
    struct Entry {
        uint16_t tag, rights;
        uint32_t id;
    };
    constexpr uint32_t kNobody = UINT32_MAX;
    const struct {
        uint32_t version = 2;
        // The list is compared byte by byte below, which works because it has no padding: 4 bytes
        // of version and five entries of 8 make 44. Rights 6, 4 and 0 under the tags 1, 16 and 32
        // appear as mode 0640; with such a list the middle digit is the mask, not the group's own
        // 0.
        Entry entries[5]{{1, 6, kNobody}, {2, 4, 33}, {4, 0, kNobody}, {16, 4, kNobody}, {32, 0, kNobody}};
    } list;
    ASSERT_TRUE(replace_user_file(at("site"), "old"));
    if (::setxattr(at("site").c_str(), kList, &list, sizeof list, 0) != 0) GTEST_SKIP() << "no lists here";
    ASSERT_TRUE(replace_user_file(at("site"), "new"));
    std::string now(sizeof list, '\0');
    ASSERT_EQ(::getxattr(at("site").c_str(), kList, now.data(), now.size()), ssize_t{sizeof list});
    EXPECT_EQ(std::memcmp(now.data(), &list, sizeof list), 0);
    EXPECT_EQ(mode_of("site"), 0640u);
}

TEST_F(FileTest, AFileOfAGroupStaysTheGroups) {
    if (::getuid() != 0) GTEST_SKIP() << "nobody else can be played";
    constexpr gid_t kTeam = 2000;
    constexpr uid_t kOther = 2001, kUs = 2002;
    ASSERT_TRUE(replace_user_file(at("shared"), "old"));
    ASSERT_EQ(::chown(at("shared").c_str(), kOther, kTeam), 0);
    ASSERT_EQ(::chmod(at("shared").c_str(), 0660), 0);
    // The child runs as another user and must be able to create and rename files in this folder.
    ASSERT_EQ(::chmod(temp.path().c_str(), 0777), 0);
    const pid_t us = ::fork();
    if (us == 0) {
        // Groups go first and the user last, because after setuid the process may no longer change
        // its groups. The child can then write the file only as a member of kTeam.
        const bool is_us = ::setgroups(1, &kTeam) == 0 && ::setgid(kUs) == 0 && ::setuid(kUs) == 0;
        ::_exit(is_us && replace_user_file(at("shared"), "new") ? 0 : 1);
    }
    int end = 0;
    ASSERT_EQ(::waitpid(us, &end, 0), us);
    // Expectations in the child wouldn't reach this process, so its exit status carries the
    // result: 0 only when the switch of user and the replacement both worked.
    ASSERT_EQ(end, 0);
    EXPECT_EQ(read_file(folder, "shared", 10).value(), "new");
    // A file created by the child would belong to its own group, 2002, unless the replacement
    // hands it to 2000.
    EXPECT_EQ(folder.status("shared")->st_gid, kTeam) << "the others could read it no longer";
}

TEST_F(FileTest, AUsersFileStaysPrivateBehindItsLinkWhileItIsReplaced) {
    ASSERT_TRUE(replace_user_file(at("secret"), "old"));
    ASSERT_EQ(::chmod(at("secret").c_str(), 0600), 0);
    ASSERT_EQ(::symlink("secret", at("link").c_str()), 0);
    bool may = false;
    const UserFileOptions options{.follow_links = true,
                                  .still = [&](const std::string& target) -> Result<void> {
                                      EXPECT_EQ(target, *real_path(at("secret")));
                                      // Kept in a variable so that the names outlive the Result
                                      // they came from while the loop runs.
                                      const auto names = folder.names().value();
                                      for (const std::string& name : names)
                                          if (name != "link") {
                                              // This covers the new file waiting beside the old
                                              // one too: it must not be readable by others even
                                              // before it takes the name. The link is left out
                                              // because its own mode isn't 0600.
                                              EXPECT_EQ(mode_of(name), 0600U) << name;
                                          }
                                      return may ? Result<void>() : fail("FileChanged");
                                  }};
    EXPECT_EQ(replace_user_file(at("link"), "new", options).error(), "FileChanged");
    EXPECT_EQ(read_file(folder, "secret", 10).value(), "old");
    // The callback holds `may` by reference, so the same options now let the replacement through.
    may = true;
    ASSERT_TRUE(replace_user_file(at("link"), "new", options));
    EXPECT_EQ(read_file(folder, "secret", 10).value(), "new");
    EXPECT_EQ(folder.names()->size(), 2U);
}

TEST_F(FileTest, LocksAgainstOthers) {
    auto held = FileLock::take(folder, "x.lock", {});
    ASSERT_TRUE(held);
    EXPECT_EQ(mode_of("x.lock"), 0600u);
    EXPECT_EQ(FileLock::take(folder, "x.lock", Deadline::in_ms(0)).error(), "LockBusy");
    Cancel cancel;
    // The outcome is the same whether the request comes before or during the wait, so the test
    // needs no sleep.
    std::jthread waits([&] { EXPECT_EQ(FileLock::take(folder, "x.lock", {}, cancel).error(), "Cancelled"); });
    cancel.request();
    waits.join();
    std::jthread gets([&] { EXPECT_TRUE(FileLock::take(folder, "x.lock", {})); });
    { FileLock released = std::move(*held); }
    // Joined before the chmod, or the thread could meet the mode 0666 and fail for the wrong
    // reason.
    gets.join();
    ASSERT_EQ(::chmod(at("x.lock").c_str(), 0666), 0);
    EXPECT_EQ(FileLock::take(folder, "x.lock", {}).error(), "PrivateStatePermissionsUnsupported");
}

TEST_F(FileTest, EndsBeforeTheFirstChangeWhenATestAsksForIt) {
    auto change = [&] {
        ::setenv("ZELK_TEST_FAIL_ON_DURABLE_MUTATION", "1", 1);
        (void)replace_file(folder, "file", "text");
    };
    // The statement runs in a child process, so neither the variable nor the exit touches the
    // other tests, while the folder is shared and can be checked afterwards.
    EXPECT_EXIT(change(), testing::ExitedWithCode(86), "");
    EXPECT_FALSE(folder.exists("file").value());
}

}  // namespace
}  // namespace zelk
