/*
 * Checks two functions that rewrite the JSON of a terminal call: one takes the call out of a
 * "request" wrapper, the other completes or cleans a write. Both return an optional, and the tests
 * show an absent one as "-", so "-" means that there is no rewrite.
 */
#include "engine/tools/terminal_arguments.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(TerminalArguments, AreUnwrappedOnlyWhereNothingIsLost) {
    constexpr std::string_view kActions[] = {"open", "write"};
    struct Case {
        std::string_view sent, meant;
    };
    // Another member beside the wrapper ("x") would be lost, and "sing" isn't in kActions, so
    // neither is unwrapped.
    for (const Case& c : {Case{R"({"request":{"action":"open", "id":1}})", R"({"action":"open","id":1})"},
                          Case{R"({"request":{"action":"open"},"x":1})", "-"},
                          Case{R"({"request":{"action":"sing"}})", "-"}, Case{R"({"request":)", "-"}})
        EXPECT_EQ(unwrap_terminal_request(c.sent, kActions).value_or("-"), c.meant) << c.sent;
}

TEST(TerminalArguments, WritesSayWhatTheyWrite) {
    // Names the action for a request: one with an input is a write, and an empty word names none.
    auto infer = [](json::Value request) -> std::string_view { return request["input"] ? "write" : ""; };
    struct Case {
        std::string_view sent, meant;
    };
    // A lease that only says null goes, even padded and in capitals, but a read keeps its own.
    for (const Case& c :
         {Case{R"({"action":"write","lease":" NULL ","x":1})", R"({"action":"write","x":1})"},
          Case{R"({"action":"write","lease":"l1","input":{"keys":["a"]}})", "-"},
          Case{R"({"action":"read","lease":null})", "-"},
          Case{R"({"request":{"input":{"keys":["a"]}},"why":"x"})",
               R"({"request":{"action":"write","write":{"kind":"keys","keys":["a"]}},"why":"x"})"},
          Case{R"({"action":"write","input":{"keys":[],"text":""}})", "-"},
          Case{R"({"action":"write","input":{"clicks":1}})", "-"}, Case{R"([1])", "-"}})
        EXPECT_EQ(repair_terminal_write(c.sent, infer).value_or("-"), c.meant) << c.sent;
}

}  // namespace
}  // namespace zelk::tools
