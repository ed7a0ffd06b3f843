/*
 * Tests the toolbox from the outside: JSON arguments go in, and the text or JSON of the result is
 * checked. The fixture writes two skills to a temporary folder and builds a workshop on it, and
 * use() then makes the tools and runs one call. Installing skills and the choice of where a tool
 * is offered are tested here too, as both decide what the toolbox holds.
 */
#include "engine/tools/toolbox/toolbox.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/tools/offering.h"
#include "engine/tools/skills/install_skill.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// "folder_tree" is also the name of a built-in tool, which gives the tests a name that stands for
// two things.
struct ToolboxTest : testing::Test {
    ToolboxTest() {
        add("review", "How to review a change.");
        add("folder_tree", "Draws trees.");
        workshop = make_workshop(
            std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder / "work"));
        // The skill files must be written before this look, and it must have ended before a test
        // asks for them, or a skill could be missing.
        EXPECT_TRUE(workshop.skills->wait(workshop.skills->look(), Deadline::in_ms(60'000), Cancel::never()));
    }
    // Tests count on these exact bytes: a changed header moves the offsets that OpensWhatHasAName
    // expects.
    void add(const std::string& name, const std::string& description) {
        folder.write("work/skills/" + name + "/SKILL.md",
                     "---\nname: " + name + "\ndescription: " + description + "\n---\nDo it.");
    }

    // Tools and context are made anew for each call, so a test may change `workshop` or `mode` in
    // between. The arguments must be ones that prepare accepts: for a refusal, std::get throws.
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

    // Stays ahead of `home` and `workshop`: members are made in this order and destroyed in
    // reverse, so the folder is there before HOME points to it and until both are gone.
    test::TempFolder folder;
    const test::TempEnvironment home{"HOME", folder.path().c_str()};
    Workshop workshop;
    PermissionMode mode = PermissionMode::auto_;
};

// Goes through the branches of open by kind, by name and by location, and through the failures of
// run.
TEST_F(ToolboxTest, OpensWhatHasAName) {
    struct Case {
        std::string arguments, says;
    };
    // Offsets count from the start of the file, header included. That of "review" has 4 + 13 + 37
    // + 4 = 58 bytes, so 58 is where "Do it." begins, and its 6 bytes lead to 64.
    for (const Case& c : {
             Case{R"({"open":"json_query"})",
                  "\nRun it with toolbox run: \"json_query\" and arguments matching"},
             Case{R"({"open":"read_file","kind":"tool"})",  // offered as it is
                  "No tool named read_file is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"open":"folder_tree"})",
                  "folder_tree is in the toolbox menu as a skill and as a tool. Open it again with kind "
                  "\"skill\" or kind \"tool\"."},
             Case{R"({"open":"folder_tree","kind":"skill"})", "Do it.\n</skill_content>"},
             Case{R"({"open":")" + workshop.skills->now()->all[1].location + R"("})",
                  "Do it.\n</skill_content>"},
             Case{R"({"open":"review","offset":58})", "next_offset=\"64\">\nDo it.\n</skill_content>"},
             Case{R"({"open":"review","resource":"../x"})", "skill failed: InvalidSkillResourcePath"},
             Case{R"({"open":"/no<such>"})",
                  "Nothing named /no&lt;such&gt; is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"open":"docs","kind":"mcp_server"})",
                  "No MCP server named docs is in the toolbox menu. Use toolbox search to find it."},
             Case{R"({"run":"toolbox"})", "toolbox can't run toolbox."},
             Case{R"({"run":"fly"})", "No tool named fly is in the toolbox. Use toolbox search to find it."},
         }) {
        const std::string output = use(c.arguments).result.output;
        // The first case stops at "matching", so only the second check can fit it. The others must
        // be the end of the output.
        EXPECT_TRUE(output.ends_with(c.says) || output.contains(c.says + " this schema.")) << output;
    }
}

// The skill has no header, so it goes by the name of its folder. The "<" in it shows that names
// are escaped in the answer but taken as they are when opened.
TEST_F(ToolboxTest, HasSkillsInstalled) {
    folder.write("new/pick<me/SKILL.md", "Do that.");
    const ToolRef tool = find_tool(built_in_tools(workshop), "install_skill");
    ToolContext context;
    // "new" is a relative source and is found from here.
    context.cwd = folder.path();
    context.cancel = context.steer = &Cancel::never();
    // Gives the refusal when there is one, otherwise the action's first target and the output, so
    // one string shows both what was asked for and what came of it.
    auto install = [&](const std::string& arguments) -> std::string {
        auto prepared = tool->prepare({.name = "install_skill", .arguments_json = arguments}, context);
        if (auto* refusal = std::get_if<std::string>(&*prepared)) return *refusal;
        auto& run = *std::get<std::unique_ptr<ToolRun>>(*prepared);
        return run.action().targets.at(0) + ": " + run.run(context)->result.output;
    };
    EXPECT_EQ(install(R"({"source":"new"})"), "new: Installed 1 skill(s) into zelk.\n- pick&lt;me\n");
    EXPECT_TRUE(use(R"({"open":"pick<me"})").result.output.contains("Do that.")) << "it is there at once";
    // A single skill is added to the target after "#". Finding none that fits is told in words,
    // unlike a source that isn't there.
    EXPECT_EQ(install(R"({"source":"new","skill":"x"})"),
              "new#x: No matching skills were installed into zelk from new.");
    EXPECT_EQ(install(R"({"source":"/none"})"), "/none: install_skill failed: SkillInstallFailed");
    EXPECT_TRUE(install("{}").contains("\"source\""));

    EXPECT_TRUE(installs_skill(" npx skills add owner/repo "));
    // Each strays in one way: a second command behind it, npm for npx, "skill" for "skills".
    for (const char* other : {"npx skills add a/b && rm -r c", "npm skills add a/b", "npx skill add a/b"})
        EXPECT_FALSE(installs_skill(other)) << other;
}

// The answer to a search is JSON, and with it come the arguments of the tools found, so that they
// can be run without opening them first.
TEST_F(ToolboxTest, FindsSkillsAndToolsThatFit) {
    auto search = [&](std::string words) {
        const ToolOutput output = use(R"({"search":")" + words + "\"}");
        return *json::Document::parse(output.result.output);
    };
    auto found = search("review a change between two files");
    EXPECT_EQ(found["skills"][0]["name"].text(), "review");
    EXPECT_EQ(found["tools"][0]["name"].text(), "diff_files");
    EXPECT_TRUE(found["tools"][0]["arguments"]["properties"]);
    // "folder_tree" shares no word with the search, so one skill is counted and not two.
    EXPECT_EQ(found["counts"]["skills"].integer(), 1);
    EXPECT_EQ(search("json")["tools"][0]["name"].text(), "json_query")
        << "a part of the name is a word of it";
    auto nothing = search("xylophone");
    EXPECT_EQ(nothing["state"].text(), "no_match");
    EXPECT_FALSE(nothing["tools"]);
}

// The kind leads past the skills straight to the tools, so the result depends on the rule alone.
TEST_F(ToolboxTest, HidesWhatRulesDeny) {
    config::LoadedSettings loaded;
    loaded.settings.permission_rules = {{"json_query", "*", policy::PermissionRule::Decision::deny}};
    workshop.settings = std::make_shared<config::ActiveSettings>(std::move(loaded), "");
    EXPECT_TRUE(use(R"({"open":"json_query","kind":"tool"})").result.failed);
    // The rule is still in the settings, but with full access the toolbox doesn't ask the rules.
    mode = PermissionMode::full_access;
    EXPECT_FALSE(use(R"({"open":"json_query","kind":"tool"})").result.failed);
}

// Checks where_offered by itself: in the request, in the toolbox or nowhere, by tool, mode, rules
// and group.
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
    // A mode written as {} is the zero value of the enum; it doesn't take the default from Case.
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
