/*
 * Runs partial_string over cut, nested and malformed texts, looking for path each time; a dash
 * stands for no answer.
 */
#include "base/json/partial.h"

#include <gtest/gtest.h>

namespace zelk::json {
namespace {

TEST(PartialJson, TellsAMemberAsSoonAsItIsWhole) {
    struct Case {
        std::string_view text, found;
    };
    // The path within n lies too deep to count, and nine open arrays exceed the eight that can be
    // tracked.
    for (const Case& c :
         {Case{R"({"path":"src/main.cpp","content":"int ma)", "src/main.cpp"},
          Case{R"({"n":[1,{"path":"x"}], "path" : "a")", "a"}, Case{R"({"path":"src/ma)", "-"},
          Case{R"({"pa)", "-"}, Case{R"({"request":{"path":"x"}})", "-"},
          Case{R"({"say":"\",\"path\":\"x\"","path":"y"})", "y"}, Case{R"({"path":"a\"b"})", "-"},
          Case{R"({"path":""})", "-"}, Case{R"({"path":1,"x":"y"})", "-"}, Case{"[[[[[[[[[\"path", "-"},
          Case{"{]", "-"}})
        EXPECT_EQ(partial_string(c.text, "path").value_or("-"), c.found) << c.text;
}

}  // namespace
}  // namespace zelk::json
