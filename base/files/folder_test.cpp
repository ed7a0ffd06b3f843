/*
 * Checks which files and folders a Folder opens, which modes it demands or repairs, and that
 * removal never goes through a link. Each test prepares real entries in a temporary folder with
 * plain system calls, then compares the error for ordinary use with the one for private state. The
 * steps within a test build on each other: a mode or link set early is what later lines are
 * refused for, so their order matters.
 */
#include "base/files/folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/file.h"
#include "base/files/path.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

// Follows links, unlike Folder::status. The zeroed struct makes a failed stat return 0 rather than
// a random mode.
mode_t mode_of(const std::string& path) {
    struct stat status{};
    EXPECT_EQ(::stat(path.c_str(), &status), 0) << path;
    return status.st_mode & 0777;
}

class FolderTest : public testing::Test {
protected:
    test::TempFolder temp;
    std::string at(std::string_view name) { return join_path(temp.path(), name); }
    // Needs `temp` to be built already, so it has to be declared after it.
    Folder folder = *Folder::open(temp.path());
};

TEST_F(FolderTest, OpensRegularFilesOnly) {
    ASSERT_TRUE(replace_file(folder, "plain", "text"));
    ASSERT_EQ(::symlink("plain", at("link").c_str()), 0);
    ASSERT_EQ(::link(at("plain").c_str(), at("second").c_str()), 0);
    ASSERT_EQ(::mkfifo(at("pipe").c_str(), 0600), 0);
    ASSERT_EQ(::mkdir(at("inner").c_str(), 0755), 0);
    // Each name is tried twice, first for ordinary and then for private use. Only the missing file
    // keeps its error in both.
    struct Case {
        std::string_view name, error, private_error;
    };
    for (const Case& c :
         {Case{"link", "SymLinkLoop", "DurablePathUnsafe"},
          Case{"pipe", "DurablePathUnsafe", "DurablePathUnsafe"},  // and does not wait for it
          Case{"inner", "IsDir", "DurablePathUnsafe"}, Case{"a/b", "BadPathName", "DurablePathUnsafe"},
          Case{"..", "BadPathName", "DurablePathUnsafe"}, Case{"gone", "FileNotFound", "FileNotFound"}}) {
        EXPECT_EQ(folder.file(c.name, O_RDONLY).error(), c.error) << c.name;
        EXPECT_EQ(folder.file(c.name, O_RDWR, 0600, true).error(), c.private_error) << c.name;
    }
    EXPECT_TRUE(folder.file("second", O_RDONLY));
    // "plain" and "second" are one file with two links, which ordinary use allows and private use
    // doesn't.
    EXPECT_EQ(folder.file("second", O_RDONLY, 0, true).error(), "DurablePathUnsafe");
    // Brings the count back to one, so the next refusal can only come from the mode 0640.
    ASSERT_TRUE(folder.remove_file("second"));
    ASSERT_EQ(::chmod(at("plain").c_str(), 0640), 0);
    // A refused file is not emptied either.
    EXPECT_EQ(folder.file("plain", O_WRONLY | O_TRUNC, 0, true).error(),
              "PrivateStatePermissionsUnsupported");
    EXPECT_EQ(read_file(folder, "plain", 100).value(), "text");
}

TEST_F(FolderTest, MakesAndKeepsFoldersPrivate) {
    using enum Folder::Mode;
    ASSERT_TRUE(Folder::open(at("a/b/c"), require_private, true));
    // "a" was made on the way to "c", and it is closed to others as well.
    EXPECT_EQ(mode_of(at("a")), 0700u);
    ASSERT_EQ(::chmod(at("a").c_str(), 0755), 0);
    EXPECT_EQ(folder.folder("a", require_private).error(), "PrivateStatePermissionsUnsupported");
    EXPECT_TRUE(folder.folder("a", repair_private));
    EXPECT_EQ(mode_of(at("a")), 0700u);
    // 0500 still lets the owner pass through the folder, which opening "link/b" below depends on.
    ASSERT_EQ(::chmod(at("a").c_str(), 0500), 0);  // closed on purpose
    EXPECT_EQ(folder.folder("a", repair_private).error(), "AccessDenied");
    ASSERT_EQ(::symlink("a", at("link").c_str()), 0);
    EXPECT_EQ(folder.folder("link").error(), "SymLinkLoop");
    // With its slash left on, the kernel would follow the link; the path is trimmed first, so the
    // link is seen and refused.
    EXPECT_EQ(Folder::open(at("link/")).error(), "SymLinkLoop");
    EXPECT_EQ(folder.folder("link", repair_private, true).error(), "DurablePathUnsafe");
    // A link above the last component is accepted here, and refused for the same path by
    // open_without_links.
    EXPECT_TRUE(Folder::open(at("link/b")));
    EXPECT_EQ(Folder::open_without_links(at("link/b")).error(), "SymLinkLoop");
}

TEST_F(FolderTest, RemovesTreesButNotWhatLinksPointTo) {
    ASSERT_TRUE(Folder::open(at("kept"), Folder::Mode::any, true));
    ASSERT_TRUE(Folder::open(at("gone/deep/er"), Folder::Mode::any, true));
    ASSERT_TRUE(replace_user_file(at("kept/file"), "text"));
    ASSERT_TRUE(replace_user_file(at("gone/deep/file"), "text"));
    // Resolved from gone/deep, this leads to "kept", so a removal that followed it would empty
    // that folder.
    ASSERT_EQ(::symlink("../../kept", at("gone/deep/link").c_str()), 0);
    // Without the write bit nothing in this folder can be deleted by an ordinary owner;
    // remove_tree has to add it first.
    ASSERT_EQ(::chmod(at("gone/deep").c_str(), 0500), 0);
    ASSERT_TRUE(folder.remove_tree("gone"));
    // The second call finds nothing and still succeeds.
    ASSERT_TRUE(folder.remove_tree("gone"));
    EXPECT_EQ(folder.names().value(), std::vector<std::string>{"kept"});
    ASSERT_EQ(::symlink("kept", at("link").c_str()), 0);
    remove_path_tree(at("link/file"));  // the way there holds a link
    EXPECT_EQ(read_file(at("kept/file"), 4).value(), "text");
    // The slash at the end doesn't hide the name: the folder goes with the file in it.
    remove_path_tree(at("kept/"));
    EXPECT_FALSE(folder.exists("kept").value());
}

}  // namespace
}  // namespace zelk
