#include <gtest/gtest.h>

#include "app/client_tools/rows.h"
#include "app/desktop_control/actions.h"
#include "app/desktop_control/computer_use.h"
#include "base/json/json.h"

namespace zelk::app {
namespace {

std::string use(std::string input) {
    return use_desktop(json::Document::parse(std::move(input))->root(), Cancel::never());
}

TEST(ComputerUse, StepsRunInTurnAndTellWhatTheyDid) {
    EXPECT_EQ(use(R"({"action":"batch"})"),
              R"({"ok":false,"error":"batch requires an 'actions' array of step objects"})");
    EXPECT_EQ(
        use(R"({"action":"batch","actions":[{"op":"wait","ms":5},7,{"action":"wait"}]})"),
        R"({"ok":false,"count":2,"results":[{"step":0,"action":"wait","result":{"ok":true,"waited_ms":10}},)"
        R"({"step":1,"action":"","ok":false,"error":"Expected a step object with a non-batch action, e.g. )"
        R"({\"action\":\"wait\",\"ms\":500}"}]})");
    EXPECT_EQ(use(R"({"action":"circle","x":0.5})"), R"({"ok":true,"shown":"point"})");
}

// What a person is asked about.
TEST(ComputerUse, LookingAndActingAreTwoPermissions) {
    const ClientTool tool = computer_tool();
    struct Case {
        std::string_view input, permissions;
    };
    for (const Case& each :
         {Case{R"({"action":"pill","text":"x"})", ""}, Case{R"({"action":"screenshot"})", "look "},
          Case{R"({"action":"clipboard_get"})", "act "}, Case{R"({"action":"unheard of"})", "act "},
          Case{R"({"action":"batch","actions":[{"action":"wait"},{"action":"list_apps"},{"op":"type"}]})",
               "look act "}}) {
        std::string permissions;
        const auto input = json::Document::parse(std::string(each.input));
        for (const conversation::CallDeed& deed : deeds_of(tool.effects, input->root()))
            if (deed.kind != conversation::CallEffect::Kind::nothing) permissions += deed.permission + " ";
        EXPECT_EQ(permissions, each.permissions) << each.input;
    }
    const auto batch = json::Document::parse(
        R"({"action":"batch","actions":[{"action":"click","x":0.5,"y":0.25},{"action":"type","text":"all\nof it"}]})");
    EXPECT_EQ(desktop_call_words(batch->root()), "Click at 50 %, 25 %\nType: all\nof it");
}

}  // namespace
}  // namespace zelk::app
