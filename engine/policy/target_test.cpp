#include "engine/policy/target.h"

#include <gtest/gtest.h>

namespace zelk::policy {
namespace {

TEST(Target, NamesHostsInOneWay) {
    struct Case {
        std::string_view url, target;  // empty: refused
    };
    for (const Case& c :
         {Case{" HTTPS://Docs.Example.ORG:8443/a?b#c ", "domain:docs.example.org"},
          Case{"https://example.org./", "domain:example.org"},
          Case{"https://user:word@evil.example/good.example", "domain:evil.example"},
          Case{"https://[::1]/", "domain:[::1]"}, Case{"https://*.example.org/", ""},
          Case{"https://a..b/", ""}, Case{"https:///etc/passwd", ""}, Case{"example.org", ""}}) {
        auto action = describe_fetch({.id = "1", .name = "web_fetch"}, c.url);
        ASSERT_EQ(action.has_value(), !c.target.empty()) << c.url;
        EXPECT_EQ(action ? action->targets[0] : "", c.target);
    }
}

TEST(Target, NamesServersToolsSafely) {
    EXPECT_EQ(mcp_tool_name("My server", "read.file"), "mcp_My_server_read_file");
    EXPECT_EQ(mcp_tool_name("", ""), "mcp_server_tool");
}

TEST(Target, MarksWhatChangesACommandsMeaning) {
    CommandAction run{.command = "ls", .shell_path = "/bin/bash", .env = CommandAction::Env::user};
    EXPECT_EQ(marked_command(run), "@zelk-terminal-env:user:9:/bin/bash::ls");
    run.env = CommandAction::Env::clean;
    run.run = CommandAction::Run::tty;
    run.placement = CommandAction::Placement::isolated;
    EXPECT_EQ(marked_command(run),
              "@zelk-placement:isolated/default:setup:@zelk-shell-mode:tty:"
              "@zelk-terminal-env:clean:9:/bin/bash::ls");
}

}  // namespace
}  // namespace zelk::policy
