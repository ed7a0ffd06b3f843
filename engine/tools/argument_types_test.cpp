/*
 * Checks typed_arguments against one schema that has a field of each type it converts, a string
 * field and one whose type is a list. An empty expected text stands for no result.
 */
#include "engine/tools/argument_types.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(ArgumentTypes, ReadsTextsAsWhatTheSchemaAsksFor) {
    const std::string schema =
        R"({"type":"object","properties":{"i":{"type":"integer"},"n":{"type":"number"},"b":{"type":"boolean"},)"
        R"("a":{"type":"array"},"o":{"type":"object"},"s":{"type":"string"},"any":{"type":["integer"]}}})";
    struct Case {
        std::string arguments, typed;  // empty: left alone
    };
    // Text must match exactly: " 1", "True" and "05" are refused, as is an object where an array
    // is asked for. A field the schema lacks, "other", is left alone too.
    for (const Case& c : std::vector<Case>{
             {R"({"s":"5","i":"5","n":"-2.50","b":"true"})", R"({"s":"5","i":5,"n":-2.50,"b":true})"},
             {R"({"a":"[1, \"x\"]","o":"{\"k\": {}}","i":"2.0"})", R"({"a":[1,"x"],"o":{"k":{}},"i":2.0})"},
             {R"({"i":"2.5","n":" 1","b":"True","a":"{}","o":"[]"})", ""},
             {R"({"i":"05","n":"","any":"5","other":"5","s":"true"})", ""},
             {R"({"i":7})", ""},
             {R"(["5"])", ""},
             {R"({"i":"5")", ""}})
        EXPECT_EQ(typed_arguments(schema, c.arguments).value_or(""), c.typed) << c.arguments;
    // A schema without properties names no type, so nothing is converted.
    EXPECT_EQ(typed_arguments("{}", R"({"i":"5"})"), std::nullopt);
}

}  // namespace
}  // namespace zelk::tools
