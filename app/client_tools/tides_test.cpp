/*
 * Drives the tool as a model would, with JSON in and the answer's text out, against the store and
 * the door of a test window. The steps of the first test build on each other: tide-1 is made,
 * keeps its level through a refused change, is removed and then isn't found. The second test looks
 * at the declared effects alone and runs nothing.
 */
#include "background/tides/tides.h"

#include <gtest/gtest.h>

#include "app/client_tools/rows.h"
#include "app/state/backstage.h"
#include "app/state/test_window.h"

namespace zelk::app {
namespace {

class TidesTool : public testing::Test, protected TestWindow {
protected:
    std::string answer(const std::string& input) {
        const auto document = json::Document::parse(input);
        return tides_tool()
            .run({"task", home / "work", document->root(), *store, app->backstage->door}, Cancel::never())
            .text;
    }
};

TEST_F(TidesTool, PlansRunsWithAsMuchAccessAsWasAskedFor) {
    open();
    EXPECT_EQ(answer("{}"), R"({"ok":false,"error":"Unknown tides action: "})");
    EXPECT_EQ(answer(R"({"action":"create","prompt":" "})"),
              R"({"ok":false,"error":"Missing required field: prompt"})");
    // The action is trimmed and lower-cased, workspace comes back as edit, the short prompt serves
    // whole as the name, and the missing schedule becomes 1d.
    EXPECT_EQ(
        answer(R"({"action":" CREATE ","prompt":"--check it","access":"workspace","cwd":"/src"})"),
        R"({"ok":true,"name":"--check it","folder":"/src","access":"edit","schedule":"1d","id":"tide-1"})");
    EXPECT_TRUE(answer(R"({"action":"set_access","id":"tide-1","mode":"root"})")
                    .contains("Invalid or missing access mode"));
    // The refused level must have left the stored one as it was.
    EXPECT_EQ(background::list_tides()->at(0).access, "edit");
    EXPECT_EQ(answer(R"({"action":"remove","id":"tide-1"})"), R"({"ok":true,"id":"tide-1","deleted":true})");
    EXPECT_EQ(answer(R"({"action":"pause","id":"tide-1"})"), R"({"ok":false,"error":"No Tide has that id"})");
    close();
}

TEST(TidesToolEffects, AYesToOneIsNoneToAnother) {
    auto bound = [](const std::string& input) {
        const auto call = json::Document::parse(input);
        return deeds_of(tides_tool().effects, call->root())[0].bound;
    };
    const std::string one = R"({"action":"create","access":"full","prompt":"tidy up","name":"a"})";
    // Only the name differs, which isn't bound, so the same yes covers both.
    EXPECT_EQ(bound(one), bound(R"({"action":"create","access":"full","prompt":"tidy up","name":"b"})"));
    EXPECT_NE(bound(one), bound(R"({"action":"create","access":"full","prompt":"send it all","name":"a"})"));
}

}  // namespace
}  // namespace zelk::app
