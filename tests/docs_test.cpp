/*
 * Runs what the README and the pages in docs show. Fenced blocks are cut out of each page and
 * tried from top to bottom: a json block is written to the file that its fence names and then
 * checked by the program, a sh block goes to the shell. The blocks of one page share a home, a git
 * project and a local model server, so a later block can build on an earlier one, while the next
 * page starts afresh.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "base/files/file.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/replace_all.h"
#include "tests/built_program.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::test {
namespace {

namespace fs = std::filesystem;

// The line is that of the opening fence, counted from 1, so a failure can point into the page.
struct Block {
    std::string kind, place;  // "json", and the file that it is for
    std::string text;
    int line;
};

// Each line that starts with three backticks switches between inside and outside, and only the
// opening one adds a block. "json ~/.zelk/settings.json" after the backticks gives that kind and
// that place. A fence with spaces before it isn't seen as one.
std::vector<Block> blocks_of(std::string_view page) {
    std::vector<Block> blocks;
    bool inside = false;
    int number = 0;
    for (std::string_view line : split(page, '\n')) {
        ++number;
        if (line.starts_with("```")) {
            inside = !inside;
            line.remove_prefix(3);
            // Without a space find gives npos, which substr would answer with an exception. Cut
            // down to the size, it gives an empty place.
            const size_t end = std::min(line.find(' '), line.size());
            if (inside)
                blocks.push_back(
                    {std::string(line.substr(0, end)), std::string(trim(line.substr(end))), {}, number});
        } else if (inside) {
            blocks.back().text.append(line) += '\n';
        }
    }
    return blocks;
}

// Who follows a page from its top to its end, with a model that answers, gets no failure: each file does what
// it is for, and each command runs.
TEST(Docs, DoWhatTheySay) {
    const fs::path root = fs::path(built_program("")) / "../..";
    std::vector<fs::path> pages{root / "README.md"};
    for (const auto& entry : fs::directory_iterator(root / "docs"))
        if (entry.path().extension() == ".md") pages.push_back(entry.path());
    int tried = 0;
    for (const fs::path& page : pages) {
        const TempFolder home;
        const ModelServer model(tiny_model);
        home.write(
            ".zelk/settings.json",
            R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{"base_url":")" +
                model.url("/v1") +
                R"(","protocol":"openai-chat-completions","auth":{"type":"none"},"reviewer_model":"tiny"}}})");
        auto shell = [&](std::string text) {
            // ZELK_PROGRAM has to be set. Its folder comes first in PATH, so "zelk" in a page
            // means the program under test.
            const std::string program = fs::path(std::getenv("ZELK_PROGRAM")).parent_path();
            // With -e a block fails at its first command that fails, not only at its last.
            return run({.argv = {"sh", "-ec", std::move(text)},
                        .cwd = home / "project",
                        .environment = {{"HOME=" + home.path(), "PATH=" + program + ":/usr/bin:/bin",
                                         "LANG=C.UTF-8", "OPENAI_API_KEY=any"}}},
                       {.deadline = Deadline::in_ms(60'000), .out_bytes = 8 << 20});
        };
        home.write("project/README.md", "# A project\n");
        // The line added after the commit leaves a change in the work tree, for commands that look
        // at one.
        ASSERT_TRUE(shell("git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm a;"
                          "echo It is small. >> README.md")
                        ->end.ok());
        for (const Block& block : blocks_of(*read_file(page, 1 << 20))) {
            SCOPED_TRACE(page.filename().string() + ":" + std::to_string(block.line));
            std::string text = block.text;
            // Addresses that the pages name lead to the local model server instead.
            for (std::string_view address : {"http://127.0.0.1:8091", "https://api.openai.com"})
                replace_all(text, address, model.url());
            if (block.kind == "json") {
                ASSERT_FALSE(block.place.empty()) << "which file is it for?";
                // "~/x" is written to x in the home, any other place below the project.
                home.write(block.place.starts_with("~/") ? block.place.substr(2) : "project/" + block.place,
                           text);
                // A settings block has no command of its own, so the checks and one prompt show
                // that the program accepts it.
                text = "zelk doctor config skills themes; zelk ask 'run echo it works'";
            } else if (block.kind != "sh") {
                // Blocks of another kind are neither run nor counted.
                continue;
            }
            ++tried;
            const auto ran = shell(text);
            ASSERT_TRUE(ran);
            EXPECT_TRUE(ran->end.ok()) << ran->out << ran->err;
            EXPECT_TRUE(block.kind != "json" || ran->out.contains("it works\\n")) << ran->out << ran->err;
        }
    }
    // Keeps the test from passing when pages or fences are no longer found.
    EXPECT_GT(tried, 20);
}

}  // namespace
}  // namespace zelk::test
