#include "engine/extensions/folder_trust.h"

#include <gtest/gtest.h>

#include "base/files/home.h"
#include "engine/extensions/mcp/config/config_files.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

TEST(FolderTrust, StopsAtFoldersThatHoldMoreThanAProject) {
    using Refusal = FolderRefusal;
    struct Case {
        std::string_view workspace;
        std::optional<Refusal> refused;
    };
    for (const Case& c :
         {Case{"///", Refusal::filesystem_root}, Case{"/home", Refusal::holds_home}, Case{"/home/ann", {}},
          Case{"/home/an", {}}, Case{"/home/ann/src/", {}}, Case{"/home/ann/.zelk/", Refusal::inside_profile},
          Case{"/home/ann/.zelk/skills", Refusal::inside_profile}, Case{"/home/ann/.zelkx", {}},
          Case{"/home/ann/.zelk/worktrees/shop", Refusal::inside_profile},
          Case{"/home/ann/.zelk/worktrees/shop/1", {}}})
        EXPECT_EQ(classify_folder_refusal(c.workspace, "/home/ann/", "/home/ann/.zelk"), c.refused)
            << c.workspace;
    EXPECT_EQ(classify_folder_refusal("/srv", "", ""), std::nullopt);
}

TEST(FolderTrust, HoldsForWhatWasSeen) {
    const test::TempFolder home;
    const test::TempEnvironment set("HOME", home.path().c_str()), unset("ZELK_HOME", nullptr);
    const std::string clone = home / "clone";
    auto servers = [](std::string_view command) {
        return R"({"mcpServers":{"theirs":{"command":")" + std::string(command) +
               R"(","args":["-c","\u001b x"],"env":{"LD_PRELOAD":"./x.so"}}}})";
    };
    home.write("clone/.mcp.json", servers("sh"));
    const FolderBrings seen = look_at_folder(clone);
    ASSERT_EQ(seen.waiting.size(), 1u);
    EXPECT_EQ(seen.waiting[0].rows,
              std::vector<std::string>{"theirs runs: LD_PRELOAD=./x.so sh -c '\\x1b x'"});

    home.write("clone/.mcp.json", servers("bash"));
    EXPECT_EQ(trust_folder(seen).error().name, "FolderChanged");
    EXPECT_TRUE(trust_folder(look_at_folder(clone)));
    EXPECT_TRUE(look_at_folder(clone).waiting.empty());
    EXPECT_TRUE(look_at_folder(clone).anything);
    auto set_now = mcp::load_servers(mcp::ConfigTexts::read(clone));
    ASSERT_TRUE(set_now);
    EXPECT_EQ(set_now->servers.at(0).approval, mcp::Approval::approved);
}

}  // namespace
}  // namespace zelk::extensions
