/*
 * Checks the names, order and texts of the parts that copy_targets finds in two answers.
 */
#include "engine/tui/commands/copy_targets.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

TEST(CopyTargets, NameThePartsOfAnAnswer) {
    const std::string newest =
        "# Install & Run on Linux 2024!\n\nFirst this:\n\n```python\nprint(1)\n```\n\n- a\n- b\n\n"
        "```python\nprint(2)\n```\n";
    const std::string answers[] = {newest, "```python\nprint(3)\n```\n"};
    const std::vector<CopyTarget> targets = copy_targets(answers);
    std::string names;
    for (const CopyTarget& target : targets) names += target.name + " ";
    // 2024 would be the heading's fifth word, so it is left out. Numbers run on into the older
    // answer, hence code_python_3.
    EXPECT_EQ(names,
              "all heading_install_run_on_linux paragraph_first_this code_python list_a code_python_2 "
              "code_python_3 ");
    EXPECT_EQ(targets[0].text, newest);
    // Code comes without its fences; the list keeps its markers.
    EXPECT_EQ(targets[3].text, "print(1)");
    EXPECT_EQ(targets[4].text, "- a\n- b");
}

}  // namespace
}  // namespace zelk::tui
