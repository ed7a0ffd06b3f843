/*
 * Runs a real git in a temporary folder and compares what read_status makes of its output with the
 * expected lines. A second check feeds it output that ends in the middle of a name.
 */
#include "base/git/status.h"

#include <gtest/gtest.h>

#include "base/git/run.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

using namespace std::string_view_literals;

// Without a repository no entry is compared with an index, so the text shows what the parsing
// alone yields.
std::string shown(std::string_view output) {
    std::string all;
    for (const StatusEntry& entry : read_status(output, {}))
        all +=
            entry.letters + " " + entry.path + (entry.old_path.empty() ? "" : " < " + entry.old_path) + "\n";
    return all;
}

TEST(GitStatus, ReadsWhatGitSaysOfEachPath) {
    test::TempFolder home;
    // Git looks in HOME for the user's settings, which could change what status prints.
    const test::TempEnvironment settings("HOME", home.path().c_str());
    const std::string folder = home / "work";
    const auto git = [&](std::vector<std::string> words) {
        words.insert(words.begin(), {"-c", "user.name=a", "-c", "user.email=a@b"});
        auto result = run(persons_git(folder, std::move(words)), {});
        EXPECT_TRUE(result && result->end.ok()) << (result ? result->err : result.error().text);
        return result ? result->out : "";
    };
    const std::string lines = "1\n2\n3\n4\n5\n6\n";
    home.write("work/.gitignore", "built\n");
    // The last name holds an arrow and a newline, which the -z format passes on unquoted.
    for (const char* name : {"a", "b", "c", "d -> e\n"})
        home.write(std::string("work/") + name, name + lines);
    git({"init", "-q"});
    git({"add", "-A"});
    git({"commit", "-qm", "first"});
    // By default status finds renames but no copies.
    git({"config", "status.renames", "copies"});
    git({"mv", "a", "R"});
    home.write("work/copy", "b" + lines);
    // Git looks for the source of a copy among changed files only, so b has to change as well.
    home.write("work/b", "b" + lines + "7\n");
    git({"add", "-A"});
    // The file stays on disk, so c appears twice: deleted in the index and untracked.
    git({"rm", "-q", "--cached", "c"});
    home.write("work/R", "a" + lines + "7\n");
    home.write("work/d -> e\n", "");
    home.write("work/new/1", "");
    home.write("work/built/1", "");
    const std::string output = git({"status", "--porcelain", "-z", "--ignored"});
    EXPECT_EQ(shown(output),
              "RM R < a\n"
              "M  b\n"
              "D  c\n"
              "C  copy < b\n"
              " M d -> e\n\n"
              "?? c\n"
              "?? new/\n"
              "!! built/\n");
    EXPECT_EQ(shown("?? whole\0?? ha"sv), "?? whole\n") << "of what was cut, half a name is none";
}

}  // namespace
}  // namespace zelk::git
