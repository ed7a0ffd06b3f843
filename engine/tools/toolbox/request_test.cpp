/*
 * Checks how toolbox calls are read, from both ends: which inner call a "run" stands for, and
 * which refusal the model gets for a bad request. An empty expected string means the other
 * outcome, that there is no inner call or that the request is accepted.
 */
#include "engine/tools/toolbox/request.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(ToolboxRequests, StandForCallsOfOtherTools) {
    struct Case {
        std::string arguments, call;
    };
    // Arguments may come as an object or as a string with an object inside, and both give the same
    // kind of text. Missing and null arguments become "{}". The last four have no inner call: an
    // array as arguments, two actions, the toolbox itself, and an open.
    for (const Case& c : {
             Case{R"({"run":"read_file","arguments":{"path":"a"}})", R"(read_file {"path":"a"})"},
             Case{R"({"run":"read_file","arguments":"{\"path\":1}"})", R"(read_file {"path":1})"},
             Case{R"({"run":"mcp_a_b"})", "mcp_a_b {}"},
             Case{R"({"open":null,"kind":null,"run":"read_file","arguments":{"path":"a"},"limit":null})",
                  R"(read_file {"path":"a"})"},
             Case{R"({"run":"update_plan","arguments":null,"search":null})", "update_plan {}"},
             Case{R"({"run":"read_file","arguments":"[]"})", ""},
             Case{R"({"run":"read_file","search":"x"})", ""},
             Case{R"({"run":"toolbox"})", ""},
             Case{R"({"open":"mcp_a_b"})", ""},
         }) {
        const ToolCall call{.id = "1", .name = "toolbox", .arguments_json = c.arguments};
        auto inner = call_in_toolbox(call);
        EXPECT_EQ(inner ? inner->name + " " + inner->arguments_json : "", c.call) << c.arguments;
        // Without an inner call "1" is compared with itself, so this only tests those that have
        // one.
        EXPECT_EQ(inner ? inner->id : "1", call.id);
    }
}

TEST(ToolboxRequests, WantExactlyOneThing) {
    struct Case {
        std::string arguments, refusal;
    };
    // The call with "open":7 breaks two rules, and the one met first is reported. The limit of 21
    // and the search of 4097 bytes are each one over what is allowed.
    for (const Case& c : {
             Case{R"([1])", "toolbox arguments must be an object"},
             Case{R"({"open":7,"run":"x"})", "toolbox open, run, and search take a string"},
             Case{R"({"open":null})", "toolbox open, run, and search take a string"},
             Case{R"({"open":" "})", "toolbox open and run must not be empty"},
             Case{R"({"open":"a","run":"b"})", "toolbox takes exactly one of open, run, or search"},
             Case{"{}", "toolbox needs one of open, run, or search"},
             Case{R"({"open":"a","limit":2})", "toolbox limit goes with search"},
             Case{R"({"search":"a","limit":21})", "toolbox limit must be a whole number from 1 to 20"},
             Case{R"({"search":"a","cursor":"c"})",
                  "toolbox cursor goes with a search of one server: pass the same server again"},
             Case{R"({"search":")" + std::string(4097, 'a') + "\"}", "toolbox search is too long"},
             Case{R"({"search":"","server":"docs"})", ""},
         }) {
        auto read = read_toolbox_request(c.arguments);
        auto* refusal = std::get_if<std::string>(&read);
        // The arguments are shortened in the message because one case is over 4096 bytes long.
        EXPECT_EQ(refusal ? *refusal : "", c.refusal) << c.arguments.substr(0, 80);
    }
}

}  // namespace
}  // namespace zelk::tools
