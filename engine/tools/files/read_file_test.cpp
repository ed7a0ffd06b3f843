/*
 * Runs the tool on small files in a temporary folder and compares its exact words. The cases cover
 * which lines are shown and how they are numbered, the failures with their advice, a folder
 * swapped between judging and reading, and images with their first frames. Most go through a
 * helper that does the whole call; the swap needs preparation and run as two separate steps.
 */
#include "engine/tools/files/read_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/json/writer.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// Each line holds its own number, so a wrong choice of lines shows at once in the output.
std::string numbers(int to) {
    std::string text;
    for (int i = 1; i <= to; ++i) text += std::to_string(i) + "\n";
    return text;
}

std::string content(const std::string& output) {
    // 9 is the length of "<content>". The closing tag is searched from the end, so the same tag
    // within a file wouldn't cut the result short.
    size_t from = output.find("<content>") + 9;
    return output.substr(from, output.rfind("</content>") - from);
}

TEST(ReadFile, ShowsTheLinesThatWereAskedFor) {
    test::TempFolder folder;
    // Three kinds of line end in one file: a bare line feed, CR LF, and none at all. The carriage
    // return stays in the output, and the last line is given a line feed.
    folder.write("three", "one\ntwo\r\nthree");
    folder.write("empty", "");
    folder.write("many", numbers(500));
    // The second line has 1,999 + 2 = 2,001 bytes, one over the limit, and byte 2,000 falls inside
    // the é. The cut must therefore come after 1,999.
    folder.write("wide", "short\n" + std::string(1999, 'x') + "é\n");
    struct Case {
        std::string arguments, shown;
        bool whole;
    };
    // `whole` is true only where the output holds the entire file, the empty one included. The
    // path with a space and a line feed around it shows that both are trimmed. At 99 and 100 the
    // shorter number is padded to the width of the longer.
    for (const Case& c : {
             Case{R"({"path":" three\n"})", "\n1\tone\n2\ttwo\r\n3\tthree\n", true},
             Case{R"({"path":"three","start_line":2})",
                  "\n2\ttwo\r\n3\tthree\n... [showing 2 of 3 lines; use start_line/line_count to read "
                  "more.]\n",
                  false},
             Case{R"({"path":"three","start_line":9,"line_count":0})",
                  "\n... [start_line 9 is beyond end of file; total lines 3]\n", false},
             Case{R"({"path":"empty"})", "\n", true},
             Case{R"({"path":"many","start_line":99,"line_count":2})",
                  "\n99 \t99\n100\t100\n... [showing 2 of 500 lines; use start_line/line_count to read "
                  "more.]\n",
                  false},
             // A character is never cut in half.
             Case{R"({"path":"wide","start_line":2})",
                  "\n2\t" + std::string(1999, 'x') +
                      "... (line truncated)\n... [showing 1 of 2 lines; use start_line/line_count to read "
                      "more.]\n",
                  false},
         }) {
        ToolOutput output = test::run_tool(read_file_tool(), folder.path(), c.arguments);
        EXPECT_EQ(content(output.result.output), c.shown) << c.arguments;
        EXPECT_EQ(output.result.whole_file_seen, c.whole) << c.arguments;
        // A start beyond the end is answered with a note and is no failure.
        EXPECT_FALSE(output.result.failed);
    }
    std::string many =
        test::run_tool(read_file_tool(), folder.path(), R"({"path":"many","line_count":5000})").result.output;
    // The request for 5,000 lines is lowered to 400, and the note gives the true total.
    EXPECT_NE(many.find("[showing 400 of 500 lines"), many.npos);
}

TEST(ReadFile, SaysWhatToDoInstead) {
    test::TempFolder folder;
    folder.write("file", "x");
    mkdir((folder / "sub").c_str(), 0700);
    // A link that lies in the workspace but leads out of it.
    symlink("/etc/passwd", (folder / "out").c_str());
    // Nobody writes to this pipe, so an open that waits for a writer would hang the test.
    mkfifo((folder / "pipe").c_str(), 0600);
    struct Case {
        std::string arguments, part;
    };
    // Each case has a single thing wrong, from arguments that don't parse to paths that can't be
    // read. Only a part of the answer is compared, as the rest is advice.
    for (
        const Case& c : {
            Case{"", "read_file arguments must be valid JSON"},
            Case{"[]", "read_file arguments must be an object"},
            Case{R"({"path":"a","path":"b"})", "read_file arguments must be valid JSON"},
            Case{"{}", R"(read_file requires string field "path")"},
            Case{R"({"path":7})", R"(read_file field "path" must be a string)"},
            Case{R"({"path":" "})", R"(read_file field "path" must not be empty)"},
            Case{R"({"path":"file","start_line":-1})",
                 R"(read_file field "start_line" must be a positive integer)"},
            Case{R"({"path":"file","line_count":"9"})",
                 R"(read_file field "line_count" must be a positive integer)"},
            Case{
                R"({"path":"gone"})",
                R"("message":"read_file failed","details":{"field":"path","path":"gone","error":"FileNotFound"})"},
            Case{R"({"path":"sub"})", "read_file requires a regular file"},
            Case{R"({"path":"pipe"})", "read_file requires a regular file"},
            Case{R"({"path":"out"})", "PathOutsideWorkspace"},
        }) {
        ToolOutput output = test::run_tool(read_file_tool(), folder.path(), c.arguments);
        EXPECT_TRUE(output.result.failed) << c.arguments;
        EXPECT_NE(output.result.output.find(c.part), std::string::npos) << output.result.output;
    }
}

// What was judged is what is read: a folder that turned into a link meanwhile is not followed.
TEST(ReadFile, ReadsOnlyTheFileThatWasJudged) {
    test::TempFolder folder;
    folder.write("sub/file", "harmless");
    folder.write("secret/file", "secret");
    ToolContext context;
    context.workspace_root = folder.path();
    // Prepared by hand, so that the folder can be changed before the run.
    auto prepared =
        read_file_tool().prepare({.name = "read_file", .arguments_json = R"({"path":"sub/file"})"}, context);
    auto& run = std::get<std::unique_ptr<ToolRun>>(prepared.value());
    // The rules were given the full path of the file as it was then.
    EXPECT_EQ(run->action().targets, Texts{folder / "sub/file"});
    // From here the same path leads through a link to the other file. The link stays inside the
    // workspace, so it can't be refused for leading out.
    rename((folder / "sub").c_str(), (folder / "old").c_str());
    symlink("secret", (folder / "sub").c_str());
    ToolOutput output = run->run(context).value();
    EXPECT_TRUE(output.result.failed);
    // Failing isn't enough: the answer must not carry the other file's content either.
    EXPECT_EQ(output.result.output.find("secret"), std::string::npos);
}

TEST(ReadFile, AttachesImagesAndTheFirstFrameOfAnimations) {
    test::TempFolder folder;
    // The lengths are given because the data has zero bytes, at which a plain literal would end.
    std::string head(
        "GIF89a\2\0\2\0\x80\0\0"
        "\0\0\0\xff\xff\xff",
        19);
    std::string picture(",\0\0\0\0\2\0\2\0\0\2\2\x84\x51\0", 15);
    folder.write("still.gif", head + picture + ";");
    // 19 + 5 + 15 + 15 + 1 = 55 bytes, against 19 + 15 + 1 = 35 for the still one; both sizes
    // appear in the answers below.
    folder.write("moving.gif", head + std::string("!\xff\1x\0", 5) + picture + picture + ";");
    // Neither UTF-8 nor the start of an image, so that only the last kind of answer is left.
    folder.write("junk", "\xff\xfe\1");

    ToolOutput still = test::run_tool(read_file_tool(), folder.path(), R"({"path":"still.gif"})");
    EXPECT_EQ(content(still.result.output), "image attached (image/gif, 35 bytes)");
    ToolOutput moving = test::run_tool(read_file_tool(), folder.path(), R"({"path":"moving.gif"})");
    EXPECT_EQ(content(moving.result.output),
              "image attached (image/gif, 55 bytes): the first frame only, since the image is animated");
    ASSERT_EQ(moving.result.images.size(), 1u);
    // Both animations' pictures are the one in the still file, so the extracted frame must equal
    // that file byte for byte, without the extra block.
    EXPECT_EQ(*moving.result.images[0].base64, *still.result.images.at(0).base64);
    EXPECT_EQ(content(test::run_tool(read_file_tool(), folder.path(), R"({"path":"junk"})").result.output),
              "binary or non-utf8 file omitted (3 bytes)");
}

}  // namespace
}  // namespace zelk::tools
