/*
 * Checks the lists by what they draw and answer, not by how they are built. One test compares
 * whole rows and rounded counts, the other looks at headings, groups and search. A change of
 * spacing in model_list therefore shows up here as a different string.
 */
#include "engine/tui/commands/model_lists.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"

using namespace zelk::tui;

TEST(ModelLists, SayHowMuchEachModelTakes) {
    const std::vector<zelk::providers::ModelInfo> models{
        {.id = "large", .context_window = 1'050'000, .max_output_tokens = 131'072},
        {.id = "old", .max_output_tokens = 4'000},
        {.id = "dear", .fast = true, .price = zelk::providers::ModelPrice{3, 0.25}},
        {.id = "unknown"}};
    std::string drawn;
    // The last span of a row is known by its address and gets the newline, so the text reads as
    // the rows do.
    for (const Line& line : model_list(models, "old", {}).view(80, 9, Theme{}))
        for (const Span& span : line) drawn += span.text + (&span == &line.back() ? "\n" : "");
    // Blanks stand only before a later fact: "dear" keeps both columns open for its price, while
    // "unknown" ends at its name.
    EXPECT_EQ(drawn,
              "  large    1.05M context   128K output\n"
              "  old                        4K output\n"
              "  dear                                   $3/$0.25 per 1M  Fast \u26a1\ufe0e\n"
              "  unknown\n");
    for (auto [count, text] : {std::pair{999, "999"}, std::pair{1500, "2K"}, std::pair{131072, "128K"},
                               std::pair{999999, "1M"}, std::pair{1048576, "1M"}, std::pair{1500000, "1.5M"}})
        EXPECT_EQ(compact_count(count), text);
}

TEST(ModelLists, StandByMakersAndPlan) {
    const std::vector<zelk::providers::ModelInfo> models{{.id = "anthropic/claude"},
                                                         {.id = "ZAI/glm"},
                                                         {.id = "deepseek/flash", .in_plan = true},
                                                         {.id = "own"}};
    ListView list = model_list(models, "own", {});
    EXPECT_EQ(list.groups(), (std::vector<std::string>{"Anthropic", "Z.AI", "Others"}));
    // The name is in the second span of a row; a row with fewer spans counts as an empty line.
    auto drawn = [&] {
        std::string text;
        for (const Line& line : list.view(60, 12, Theme{}))
            text += line.size() > 1 ? line[1].text + "\n" : "\n";
        return text;
    };
    EXPECT_TRUE(drawn().starts_with("Quillet\ndeepseek/flash")) << drawn();
    EXPECT_TRUE(drawn().contains("All Models\nanthropic/claude")) << drawn();
    list.only("Z.AI");
    EXPECT_TRUE(drawn().contains("ZAI/glm") && !drawn().contains("own")) << drawn();
    EXPECT_TRUE(model_list({{{.id = "a/x"}, {.id = "a/y"}}}, "", {}).groups().empty()) << "one maker only";
    // Both ids contain "o3" and the longer one is given first, so the order of input alone would
    // select the wrong one.
    ListView several = model_list({{{.id = "a/o3-mini"}, {.id = "a/o3"}}}, "", {});
    several.filter("o3");
    EXPECT_EQ(several.selected()->name, "a/o3") << "named without its maker";
}
