#include "base/json/partial.h"

#include <gtest/gtest.h>

namespace zelk::json {
namespace {

TEST(PartialJson, TellsAMemberAsSoonAsItIsWhole) {
    struct Case {
        std::string_view text, found;
        size_t depth = 1;
    };
    for (const Case& c :
         {Case{R"({"path":"src/main.cpp","content":"int ma)", "src/main.cpp"},
          Case{R"({"n":[1,{"path":"x"}], "path" : "a")", "a"}, Case{R"({"path":"src/ma)", "-"},
          Case{R"({"pa)", "-"}, Case{R"({"request":{"path":"x"}})", "-"},
          Case{R"({"request":{"path":"x")", "x", 2}, Case{R"({"say":"\",\"path\":\"x\"","path":"y"})", "y"},
          Case{R"({"path":"a\"b"})", "-"}, Case{R"({"path":""})", "-"}, Case{R"({"path":1,"x":"y"})", "-"},
          Case{"[[[[[[[[[\"path", "-"}, Case{"{]", "-"}})
        EXPECT_EQ(partial_string(c.text, "path", c.depth).value_or("-"), c.found) << c.text;
}

}  // namespace
}  // namespace zelk::json
