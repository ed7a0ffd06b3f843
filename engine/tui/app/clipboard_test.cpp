/*
 * Runs the clipboard functions against small shell scripts that stand in for xclip and tmux. Each
 * test puts its folder first in PATH, so the scripts are found before installed programs, while
 * the system folders behind it still supply `head` and `cat`. The scripts check their arguments,
 * which pins down the exact command lines.
 */
#include "engine/tui/app/clipboard.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"

namespace zelk::tui {
namespace {

// xclip as it answers; which program is asked is told by its words.
TEST(DesktopClipboard, IsReadByXclip) {
    test::TempFolder folder;
    test::TempEnvironment path("PATH", (folder.path() + ":/usr/bin:/bin").c_str());
    // Writes the script anew for each case and gives back either the text or the error's name, so
    // one comparison covers both.
    auto answer = [&](const std::string& script, ClipboardKind kind = ClipboardKind::text) {
        folder.write("xclip", "#!/bin/sh\n" + script);
        ::chmod((folder / "xclip").c_str(), 0700);
        auto read = read_desktop_clipboard(kind, Cancel::never());
        return read ? *read : std::string(read.error().name);
    };
    EXPECT_EQ(answer("printf 'two\\nlines\\n'"), "two\nlines\n");
    // With other arguments the script prints nothing and fails, and the comparison with the PNG's
    // first bytes fails too.
    EXPECT_EQ(answer("[ \"$*\" = '-selection clipboard -o -t image/png' ] && printf '\\211PNG\\r\\n\\032\\n'",
                     ClipboardKind::image),
              "\x89PNG\r\n\x1a\n");
    EXPECT_EQ(answer("echo words", ClipboardKind::image), "") << "as it does with its own text";
    EXPECT_EQ(answer("echo 'Error: target STRING not available' >&2; exit 1"), "");
    EXPECT_EQ(answer("echo \"Error: Can't open display\" >&2; exit 1"), "ReadFailed");
    std::string large = "ReadTimedOut";  // as it may be where the machine is busy
    for (int tries = 0; tries < 10 && large == "ReadTimedOut"; ++tries)
        large = answer("head -c 17000000 /dev/zero");
    EXPECT_EQ(large, "ReadTooLarge");
}

// As tmux comes, it drops a program's own request to the terminal.
TEST(DesktopClipboard, IsThatOfTmuxWhereTheDesktopHasNone) {
    test::TempFolder folder;
    test::TempEnvironment path("PATH", (folder.path() + ":/usr/bin:/bin").c_str()), display("DISPLAY", ":9"),
        ssh("SSH_CONNECTION", nullptr), terminal("SSH_TTY", nullptr), tmux("TMUX", "/tmp/tmux,1,0");
    // This xclip fails, so the first copy has to go on to tmux although a desktop is there.
    folder.write("xclip", "#!/bin/sh\nexit 1\n");
    ::chmod((folder / "xclip").c_str(), 0700);
    folder.write("tmux", "#!/bin/sh\n[ \"$*\" = 'load-buffer -w -' ] && cat >" + folder / "copied");
    ::chmod((folder / "tmux").c_str(), 0700);
    ASSERT_TRUE(has_copying_program());
    EXPECT_TRUE(copy_by_program("words", Cancel::never()));
    EXPECT_EQ(folder.read("copied"), "words");
    // Now the session counts as a remote one: xclip isn't tried, and tmux alone must take the
    // text.
    test::TempEnvironment far("SSH_TTY", "/dev/pts/1");
    EXPECT_TRUE(copy_by_program("more", Cancel::never()));
    EXPECT_EQ(folder.read("copied"), "more");
}

}  // namespace
}  // namespace zelk::tui
