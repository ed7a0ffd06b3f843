/*
 * Checks resolve_path against a small tree of links in two temporary folders: one serves as HOME
 * and holds the root, the other lies outside. A table pairs each path and its options with one
 * expected text, which is the real path on success and the name of the error otherwise. The empty
 * root and open_resolved are checked after it.
 */
#include "base/files/resolve_path.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(ResolvePath, FollowsLinksAndKeepsToTheRoot) {
    test::TempFolder home, outside;
    test::TempEnvironment home_folder("HOME", home.path().c_str());
    home.write("root/src/file", "");
    // Its path begins with the same letters as the root's, so a comparison that ignored where a
    // component ends would take it for inside.
    home.write("root-too/file", "");
    const std::string root = home / "root", out = outside.path();
    symlink("src", (root + "/in").c_str());
    symlink(out.c_str(), (root + "/out").c_str());
    // The target doesn't exist, yet where it points still decides: the cases below expect a
    // refusal even when the last components may be missing.
    symlink((out + "/missing").c_str(), (root + "/broken").c_str());
    symlink("loop", (root + "/loop").c_str());

    constexpr ResolveOptions kInside, kNamed{.reach = Reach::by_name},
        kNew{.reach = Reach::by_name, .may_be_missing = true}, kInsideNew{.may_be_missing = true},
        kLink{.reach = Reach::by_name, .may_be_missing = true, .follow_last = false};
    struct Case {
        std::string path;
        ResolveOptions options;
        std::string result;
    };
    for (const Case& c : {
             Case{".", kInside, root},
             Case{"in//./file", kInside, root + "/src/file"},
             Case{root + "/src", kInside, root + "/src"},
             Case{"../root-too/file", kInside, "PathOutsideWorkspace"},
             Case{"out", kInside, "PathOutsideWorkspace"},
             Case{"", kInside, "InvalidPath"},
             Case{"src/none", kInside, "FileNotFound"},
             Case{"loop", kInside, "SymLinkLoop"},
             // Where the text leads out, it may; where a link does behind its back, not.
             Case{"../root-too/file", kNamed, home / "root-too/file"},
             Case{"~/root-too", kNamed, home / "root-too"},
             Case{"~root", kNamed, "InvalidPath"},
             Case{out, kNamed, out},
             Case{"out", kNamed, "PathOutsideWorkspace"},
             Case{"in/new/file", kInsideNew, root + "/src/new/file"},
             Case{"broken/file", kNew, "PathOutsideWorkspace"},
             Case{"out/file", kNew, "PathOutsideWorkspace"},
             Case{"src/file/x", kNew, "NotDir"},
             Case{out + "/new/file", kNew, out + "/new/file"},
             Case{"in/../broken", kLink, root + "/broken"},
             Case{"in/new", kLink, root + "/src/new"},
         }) {
        auto resolved = resolve_path(root, c.path, c.options);
        EXPECT_EQ(resolved ? *resolved : resolved.error().name, c.result) << c.path;
    }
    EXPECT_EQ(resolve_path("", "x").error().name, "WorkspaceUnavailable");
    EXPECT_TRUE(open_resolved(root + "/src/file", O_RDONLY));
    // `in` is a link, so this path isn't a resolved one and is refused, though it leads to the
    // same file as the line above.
    EXPECT_EQ(open_resolved(root + "/in/file", O_RDONLY).error().name, "SymLinkLoop");
}

}  // namespace
}  // namespace zelk
