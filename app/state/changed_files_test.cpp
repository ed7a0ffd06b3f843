/*
 * Builds threads by hand and checks the files and line counts that TouchedFiles gives, asking one
 * object again after the thread has changed.
 */
#include "app/state/changed_files.h"

#include <gtest/gtest.h>

namespace zelk::app {
namespace {

TEST(TouchedFiles, LeavesOutWhatWasUndone) {
    ThreadState thread{.id = "t", .folder = "/garden/sub"};
    auto edit = [&](std::string path, std::string text) {
        ToolCallItem call{.kind = "edit", .status = "completed"};
        call.diffs.push_back({.path = std::move(path), .old_text = "", .new_text = std::move(text)});
        thread.items.emplace_back(std::move(call));
    };
    thread.items.emplace_back(UserMessage{.text = "one"});
    edit("/garden/sub/a.txt", "1\n");
    thread.items.emplace_back(UserMessage{.text = "two"});
    // The same file as the first, but paths are told apart as written, so it gets an entry of its
    // own.
    edit("a.txt", "1\n2\n3\n");
    // This message gets no record below, so the edits after it belong to the turn of record 1.
    thread.items.emplace_back(UserMessage{.text = "said while it ran"});
    edit("/garden/b.txt", "1\n");
    edit("/garden/mine.txt", "1\n");

    TouchedFiles files;
    auto shown = [&] {
        std::string all;
        for (const TouchedFile& file : files.of(thread))
            all += file.path + " " + std::to_string(file.lines.added) + "\n";
        return all;
    };
    EXPECT_EQ(shown(), "/garden/sub/a.txt 1\na.txt 3\n/garden/b.txt 1\n/garden/mine.txt 1\n");
    // The undo left a file that had changed since.
    CheckpointRecord& second = thread.checkpoints[1];
    second.root = "/garden";
    second.undone = {{.path = "sub/a.txt"}, {.path = "b.txt"}};
    // The first edit stays: one message precedes it, and no record has a key below 1. mine.txt
    // stays because the record doesn't name it.
    EXPECT_EQ(shown(), "/garden/sub/a.txt 1\n/garden/mine.txt 1\n");
    // Changes the set of undone turns, so the cached counts are dropped and the 3 lines return.
    second.undone.reset();
    EXPECT_EQ(shown(), "/garden/sub/a.txt 1\na.txt 3\n/garden/b.txt 1\n/garden/mine.txt 1\n");
}

TEST(TouchedFiles, CountsNoEditThatFailed) {
    ThreadState thread{.id = "t", .folder = "/garden"};
    auto call = [&](std::string path, std::string status) {
        thread.items.emplace_back(ToolCallItem{.kind = "edit",
                                               .status = std::move(status),
                                               .diffs = {{.path = std::move(path), .new_text = "1\n"}}});
    };
    call("never.txt", "failed");
    call("once.txt", "completed");
    // Adds nothing to the 1 line counted, but as the last call it marks the file failed.
    call("once.txt", "failed");
    TouchedFiles files;
    ASSERT_EQ(files.of(thread).size(), 1u);
    EXPECT_EQ(files.of(thread)[0].path, "once.txt");
    EXPECT_EQ(files.of(thread)[0].lines.added, 1u);
    EXPECT_TRUE(files.of(thread)[0].failed);
}

}  // namespace
}  // namespace zelk::app
