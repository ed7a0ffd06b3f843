/*
 * Checks that what a person is shown covers what a yes allows: long blanks are counted, links
 * resolved, scripts changed unasked are laid open, and the parts survive the way to a client and
 * back. Actions are built by the describe functions, turned into parts by asked_parts, and mostly
 * compared as one text with a line end between the parts. One test needs a real file on disk, in a
 * temporary folder.
 */
#include "engine/policy/asked_parts.h"

#include <gtest/gtest.h>

#include "base/json/writer.h"
#include "engine/policy/access.h"
#include "engine/policy/target.h"
#include "tests/temp_folder.h"

namespace zelk::policy {
namespace {

using conversation::text_of;

// The environment is set to the user's, which brings the line about the shell; the default
// arguments "{}" count as none.
Action run_of(std::string text, std::string arguments = "{}") {
    return describe_command(
        {.id = "1", .name = "shell", .arguments_json = std::move(arguments)},
        {.command = std::move(text), .shell_path = "/bin/bash", .env = CommandAction::Env::user});
}

TEST(AskedParts, HoldAllThatAYesAllows) {
    const std::string gap(6000, ' '), lines(40, '\n');
    std::string wide;
    // 30 rounds of three blanks make 90 characters but 30 * (3 + 2 + 3) = 240 bytes; the expected
    // 90 shows that characters are counted.
    for (int i = 0; i < 30; ++i) wide += "\u3000\u00a0\u2800";
    const std::string arguments = R"({"query": "weather", "text": "a secret"})";
    Action search = describe_read({.id = "1", .name = "grep_files", .arguments_json = R"({"path":"link"})"},
                                  "/home/alex/.ssh/id_rsa");
    // The same place comes twice now, and is still expected once.
    search.more.push_back(search);
    Action client = run_of("npm run dev", R"({"action":"start","then":"open"})");
    // With a client's tool the name and arguments follow, though the command was already shown.
    client.host_tool = true;
    // Nor does a yes to a script stand for what nobody has seen of it.
    Action test = run_of("npm test");
    CommittedFilePresentation script;
    script.review_lines = {{.text = "new", .kind = DiffLine::Kind::addition}};
    // No working folder is set, so the remark gives the script's whole path.
    std::get<CommandAction>(test.detail).unseen = {
        {"/project/package.json", std::make_shared<const CommittedFilePresentation>(script)}};
    struct Case {
        Action action;
        std::string_view text;
    };
    // Of the 40 line ends 39 are told as empty lines, and the two blanks before "rm x" stay, as
    // they are that line's indentation. "make" has no arguments worth showing, so nothing follows
    // it.
    for (const Case& c :
         {Case{run_of("make"), "# runs in your shell (/bin/bash)\nmake"},
          Case{test,
               "# runs in your shell (/bin/bash)\nnpm test\nWhat it runs is decided by "
               "/project/package.json, which was changed unasked:\n+new"},
          // What a run of blanks pushes out of sight runs, too.
          Case{run_of("ls -la" + gap + "; touch x"),
               "# runs in your shell (/bin/bash)\nls -la\n… 6000 blanks\n; touch x"},
          Case{run_of("ls" + wide + "; touch x"),
               "# runs in your shell (/bin/bash)\nls\n… 90 blanks\n; touch x"},
          Case{run_of("ls" + lines + "  rm x"),
               "# runs in your shell (/bin/bash)\nls\n… 39 empty lines\n  rm x"},
          Case{describe_mcp({.id = "1", .name = "mcp_web_find", .arguments_json = arguments},
                            {.server = "web", .tool = "find"}),
               "mcp_web_find\n{\"query\": \"weather\", \"text\": \"a secret\"}"},
          Case{search, "/home/alex/.ssh/id_rsa\nread_file\n{\"path\":\"link\"}"},
          Case{client,
               "# runs in your shell (/bin/bash)\nnpm run dev\nshell\n"
               R"({"action":"start","then":"open"})"},
          Case{describe_typing({.id = "1", .name = "shell"},
                               {.command = "python3", .text = "import os\r", .screen = ">>> "}),
               "python3\n>>> \nimport os\\x0d"}})
        EXPECT_EQ(text_of(asked_parts(c.action)), c.text);
    // A changed script makes the question one that must be read.
    EXPECT_TRUE(conversation::must_be_read(asked_parts(test)));
}

TEST(AskedParts, ShowAFileThatAnotherAgentChangedAsItIs) {
    const test::TempFolder project;
    project.write("package.json", "{}");
    Action test = run_of("npm test");
    const std::string path = project / "package.json";
    // Only the path is given, not the change, so the rows have to come from the file itself.
    std::get<CommandAction>(test.detail).unseen = {unknown_change(path)};
    // The blank before {} is the sign of a row that is neither added nor removed.
    EXPECT_TRUE(text_of(asked_parts(test)).ends_with(path + ", which was changed unasked:\n {}"));
}

TEST(AskedParts, AreTheSameForAClient) {
    auto change = std::make_shared<CommittedFilePresentation>();
    change->review_lines = {{.text = "old", .kind = DiffLine::Kind::deletion},
                            {.text = "new", .kind = DiffLine::Kind::addition}};
    Action edit = describe_path({.id = "1", .name = "edit_file"}, "/project/a.c", false);
    edit.detail =
        FileMutation{.path = "/project/a.c", .workspace_root = "/project", .edit = true, .preview = change};
    // One action with a diff and one with a command, so that both kinds of parts make the trip
    // through JSON.
    for (const Action& action : {edit, run_of("make")}) {
        const conversation::AskedParts parts = asked_parts(action);
        std::string sent;
        json::Writer out(sent);
        conversation::write_asked_parts(out, parts);
        EXPECT_EQ(conversation::read_asked_parts(json::Document::parse(sent)->root()), parts);
        // Of the two, the edit may be passed over and the command may not.
        EXPECT_EQ(conversation::must_be_read(parts), parts[0].text != "Edit a.c");
    }
    // The path is told from the workspace's root, and with a preview at hand no arguments follow.
    EXPECT_EQ(text_of(asked_parts(edit)), "Edit a.c\n-old\n+new");
}

}  // namespace
}  // namespace zelk::policy
