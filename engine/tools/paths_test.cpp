/*
 * Pins down which path resolve_tool_path returns and the exact words of the refusals, using real
 * files in a temporary folder. Refusals have a form for the model and one for the user; the second
 * is expected to be empty where quoting changes nothing.
 */
#include "engine/tools/paths.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

TEST(ToolPaths, TellModelAndUserWhatToDoInstead) {
    test::TempFolder folder;
    const std::string& root = folder.path();
    folder.write("sub/file", "x");
    EXPECT_EQ(resolve_tool_path(root, "t", " \n"), root);
    EXPECT_EQ(resolve_tool_path(root, "t", " sub/file\n"), folder / "sub/file");
    struct Case {
        std::string root, path, model, user;
    };
    // The second path shows the quoting: its leading blank stays, the model gets entities such as
    // `&lt;`, and the user gets `\x1b` for the control character.
    for (const Case& c : {
             Case{root, "/etc",
                  "t reads only inside the workspace, and /etc is outside it. Use read_file for files "
                  "elsewhere.",
                  ""},
             Case{root, " <a>\x1b",
                  "t: no file or folder at  &lt;a&gt;&#x1b;. Check the path with glob_files.",
                  "t: no file or folder at  <a>\\x1b. Check the path with glob_files."},
             Case{"", "x", "t needs a workspace folder, and this session has none.", ""},
             Case{root, "sub/file/x", "t could not open sub/file/x (NotDir)", ""},
         }) {
        auto failed = resolve_tool_path(c.root, "t", c.path);
        // Stops the test here on success, because reading error() needs a failed result.
        ASSERT_FALSE(failed) << c.path;
        EXPECT_EQ(failed.error().result.output, c.model);
        EXPECT_EQ(failed.error().result.display_output, c.user);
    }
}

TEST(ToolPaths, ReadWholeTextFiles) {
    test::TempFolder folder;
    folder.write("file", "é");
    folder.write("broken", "\xff");
    // 4 << 20 is 4,194,304, the limit itself; one byte more has to be refused.
    folder.write("large", std::string((4 << 20) + 1, 'x'));
    auto read = [&](const std::string& name) {
        auto text = read_text_file(folder.path(), "t", folder / name);
        return text ? *text : text.error().result.output;
    };
    EXPECT_EQ(read("file"), "é");
    EXPECT_EQ(read("broken"), "t: broken is not UTF-8 text.");
    EXPECT_EQ(read("gone"), "t: no file at gone.");
    // An empty name gives the folder itself, which is shown as ".".
    EXPECT_EQ(read(""), "t: . is a folder, not a file.");
    EXPECT_EQ(
        read("large"),
        "t: large is larger than 4096 KiB, the most it reads. Use read_file with start_line for part of it.");
}

}  // namespace
}  // namespace zelk::tools
