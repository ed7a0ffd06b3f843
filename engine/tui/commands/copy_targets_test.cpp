#include "engine/tui/commands/copy_targets.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

TEST(CopyTargets, NameThePartsOfAnAnswer) {
    const std::string answer =
        "# Install & Run on Linux 2024!\n\nFirst this:\n\n```python\nprint(1)\n```\n\n- a\n- b\n\n"
        "```python\nprint(2)\n```\n";
    std::string names;
    for (const CopyTarget& target : copy_targets(answer)) names += target.name + " ";
    EXPECT_EQ(names, "all heading_install_run_on_linux paragraph code_python list code_python_2 ");
    EXPECT_EQ(copy_targets(answer)[0].text, answer);
    EXPECT_EQ(copy_targets(answer)[3].text, "print(1)");
    EXPECT_EQ(copy_targets(answer)[4].text, "- a\n- b");
}

}  // namespace
}  // namespace zelk::tui
