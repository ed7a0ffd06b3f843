#include "engine/tools/toolbox/toolbox.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "engine/tools/offering.h"
#include "engine/tools/toolbox/skills.h"

namespace zelk::tools {
namespace {

struct Skills : ToolboxSkills {
    std::vector<Skill> all{{"review", "How to review a change.", "skill:1:0/review"},
                           {"folder_tree", "Draws trees.", "skill:1:0/folder_tree"}};
    Result<std::vector<Skill>> list(Texts& notices, const Cancel&) override {
        notices.push_back("1 skill can't be read");
        return all;
    }
    Result<std::optional<ToolOutput>> open(const Wanted& wanted, const ToolContext&) override {
        if (wanted.resource == "broken") return fail("AccessDenied");
        for (const Skill& skill : all)
            if (skill.name == wanted.name || skill.location == wanted.location) {
                ToolOutput output;
                output.result.output = wanted.name + wanted.location + wanted.resource;
                return output;
            }
        return std::nullopt;
    }
};

struct ToolboxTest : testing::Test {
    ToolboxTest() { workshop.skills = std::make_shared<Skills>(); }

    ToolOutput use(const std::string& arguments) {
        const ToolSet own = built_in_tools(workshop);
        const ToolRef toolbox = find_tool(own, "toolbox");
        ToolContext context;
        context.tools = own;
        context.mode = mode;
        context.cancel = context.steer = &Cancel::never();
        auto prepared = toolbox->prepare({.name = "toolbox", .arguments_json = arguments}, context);
        return *std::get<std::unique_ptr<ToolRun>>(*prepared)->run(context);
    }

    Workshop workshop = make_workshop(std::make_shared<config::ActiveSettings>(config::LoadedSettings(), ""));
    PermissionMode mode = PermissionMode::auto_;
};

TEST_F(ToolboxTest, OpensWhatHasAName) {
    struct Case {
        std::string arguments, says;
    };
    for (const Case& c : {
             Case{R"({"open":"json_query"})",
                  "\nRun it with toolbox run: \"json_query\" and arguments matching"},
             Case{R"({"open":"read_file","kind":"tool"})",  // offered as it is
                  "No tool named read_file is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"open":"folder_tree"})",
                  "folder_tree is in the toolbox menu as a skill and as a tool. Open it again with kind "
                  "\"skill\" or kind \"tool\"."},
             Case{R"({"open":"folder_tree","kind":"skill"})", "folder_tree"},
             Case{R"({"open":"review"})", "skill:1:0/review"},
             Case{R"({"open":"review","offset":9,"resource":"a.md"})", "reviewa.md"},  // goes on by its name
             Case{R"({"open":"review","resource":"broken"})", "skill failed: AccessDenied"},
             Case{R"({"open":"/no<such>"})",
                  "Nothing named /no&lt;such&gt; is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"open":"docs","kind":"mcp_server"})",
                  "No MCP server named docs is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"run":"toolbox"})", "toolbox can't run toolbox."},
             Case{R"({"run":"fly"})", "No tool named fly is in the toolbox. Use toolbox search to find it."},
         }) {
        const std::string output = use(c.arguments).result.output;
        EXPECT_TRUE(output.ends_with(c.says) || output.contains(c.says + " this schema.")) << output;
    }
}

TEST_F(ToolboxTest, FindsSkillsAndToolsThatFit) {
    auto search = [&](std::string words) {
        const ToolOutput output = use(R"({"search":")" + words + "\"}");
        return *json::Document::parse(output.result.output);
    };
    auto found = search("review a change between two files");
    EXPECT_EQ(found["skills"][0]["name"].text(), "review");
    EXPECT_EQ(found["tools"][0]["name"].text(), "diff_files");
    EXPECT_TRUE(found["tools"][0]["arguments"]["properties"]);
    EXPECT_EQ(found["counts"]["skills"].integer(), 1);
    EXPECT_EQ(search("json")["tools"][0]["name"].text(), "json_query")
        << "a part of the name is a word of it";
    auto nothing = search("xylophone");
    EXPECT_EQ(nothing["state"].text(), "no_match");
    EXPECT_FALSE(nothing["tools"]);
}

TEST_F(ToolboxTest, HidesWhatRulesDeny) {
    config::LoadedSettings loaded;
    loaded.settings.permission_rules = {{"json_query", "*", policy::PermissionRule::Decision::deny}};
    workshop.settings = std::make_shared<config::ActiveSettings>(std::move(loaded), "");
    EXPECT_TRUE(use(R"({"open":"json_query","kind":"tool"})").result.failed);
    mode = PermissionMode::full_access;
    EXPECT_FALSE(use(R"({"open":"json_query","kind":"tool"})").result.failed);
}

TEST(Offering, FollowsPlacementAndRules) {
    using Decision = policy::PermissionRule::Decision;
    config::Settings settings;
    const std::vector<policy::PermissionRule> rules{{"bash", "*", Decision::deny},
                                                    {"web_fetch", "*", Decision::deny},
                                                    {"edit", "/etc/*", Decision::deny}};
    struct Case {
        std::string name;
        Offered as;
        PermissionMode mode = PermissionMode::ask;
        Tool::Group group{};
    };
    for (const Case& c :
         {Case{"read_file", Offered::in_request}, Case{"git_history", Offered::in_toolbox},
          Case{"git_history", Offered::in_request, {}, Tool::Group::host},  // the client's own
          Case{"shell", Offered::nowhere}, Case{"monitor", Offered::nowhere},
          Case{"shell", Offered::in_request, PermissionMode::full_access},
          Case{"web_fetch", Offered::in_request}, Case{"edit_file", Offered::in_request}}) {
        const Tool tool{.definition = {c.name, "", "{}"}, .group = c.group};
        EXPECT_EQ(where_offered(tool, &settings, rules, c.mode), c.as) << c.name;
    }
}

}  // namespace
}  // namespace zelk::tools
