/*
 * Saves prompts into a temporary state folder and reads them back, to check what is recalled for
 * each workspace, how damaged and overgrown files are mended, and that PromptSaver keeps the
 * order.
 */
#include "engine/tui/composer/prompt_history.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>

#include "tests/temp_folder.h"

using namespace zelk;
using namespace zelk::tui;

class PromptHistory : public testing::Test {
protected:
    std::vector<std::string> prompts(std::string_view workspace = "/w") {
        auto read = read_prompts(workspace);
        // An error comes back as its name in the list, so that a failed read shows up in the
        // comparison.
        return read ? *read : std::vector<std::string>{std::string(read.error().name)};
    }
    test::TempFolder folder_;
    // Declared after folder_, whose path it needs when it is built.
    test::TempEnvironment home_{"ZELK_HOME", (folder_ / "home").c_str()};
    using Texts = std::vector<std::string>;
};

TEST_F(PromptHistory, RemembersPromptsOfEachWorkspace) {
    EXPECT_EQ(prompts(), Texts{});
    // The second b in a row is dropped although another workspace's prompt was saved in between.
    // The later a stays, since the newest prompt before it is a different one.
    for (const char* text : {"a", "b\n\"c\"", "b\n\"c\"", "a", "not \xff text"}) {
        ASSERT_TRUE(save_prompt("/w", text));
        ASSERT_TRUE(save_prompt("/other \"place\"", "elsewhere"));
    }
    EXPECT_EQ(prompts(), (Texts{"a", "b\n\"c\"", "a", "not \xff text"}));
    EXPECT_EQ(prompts("/other \"place\""), Texts{"elsewhere"});
    ASSERT_TRUE(save_prompt("/w", std::string(300 << 10, 'x')));
    EXPECT_EQ(prompts().size(), 4u) << "too long to keep";
}

TEST_F(PromptHistory, MendsWhatAKilledWriterLeft) {
    ASSERT_TRUE(save_prompt("/w", "whole"));
    std::string line = folder_.read("home/history.jsonl");
    EXPECT_TRUE(line.ends_with(R"(,"workspace_root":"/w","text":"whole"})"
                               "\n"))
        << line;
    folder_.write("home/history.jsonl", "no json\n" + line + line.substr(0, 40));
    EXPECT_EQ(prompts(), Texts{"whole"});
    ASSERT_EQ(::chmod((folder_ / "home/history.jsonl").c_str(), 0644), 0);
    ASSERT_TRUE(save_prompt("/w", "next"));
    EXPECT_EQ(prompts(), (Texts{"whole", "next"}));
}

TEST_F(PromptHistory, KeepsTheNewestWhenTheFileGrows) {
    std::string lines;
    for (int i = 0; i < 1200; i++) {
        // A line with a four-digit number has 974 bytes, so 1200 lines exceed 1 MiB and saving
        // compacts them. A thousand of them fit, so the count is the limit that applies.
        lines += R"({"schema_version":1,"timestamp_ms":1,"workspace_root":"/w","text":")" +
                 std::to_string(i) + std::string(900, 'x') + "\"}\n";
    }
    folder_.write("home/history.jsonl", lines);
    ASSERT_TRUE(save_prompt("/w", "last"));
    std::string kept = folder_.read("home/history.jsonl");
    EXPECT_EQ(std::ranges::count(kept, '\n'), 1000);
    EXPECT_LE(kept.size(), 1u << 20);
    Texts recalled = prompts();
    EXPECT_EQ(recalled.size(), 100u);
    EXPECT_EQ(recalled.back(), "last");
    // The 100 recalled are "last" and the 99 before it, from 1199 down to 1101.
    EXPECT_TRUE(recalled.front().starts_with("1101x"));
}

TEST_F(PromptHistory, SavesInTheOrderOfSending) {
    Texts sent;
    {
        // The inner scope ends with the saver, which joins its thread, so all 20 prompts are
        // written before they are read.
        PromptSaver saver("/w");
        for (int i = 0; i < 20; i++) saver.save(sent.emplace_back(std::to_string(i)));
    }
    EXPECT_EQ(prompts(), sent);
}
