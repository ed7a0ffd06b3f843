/*
 * Checks that with a limit of one file the list still names folders beyond it, after the file and
 * with a closing slash.
 */
#include "app/chat/mention_files.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(MentionFiles, NameTheFoldersBeyondTheLimit) {
    const test::TempFolder project;
    for (const char* file : {"a/b/1", "c/1", "d/e/1"}) project.write(file, "");
    EXPECT_EQ(list_mention_files(project.path(), Cancel::never(), 1),
              (std::vector<std::string>{"a/b/1", "a/", "a/b/", "c/", "d/"}));
}

}  // namespace
}  // namespace zelk::app
