#include "engine/agent/session_title.h"

#include <gtest/gtest.h>

namespace zelk::agent {
namespace {

TEST(SessionTitle, IsOnePlainLineOfTheAnswer) {
    struct Case {
        std::string answer, title;
    };
    for (const Case& c : std::vector<Case>{
             {"<think>a title, then</think>\n\n**Title:** Fix the \001build.\nBecause", "Fix the build."},
             {"<think>on and on", ""},
             {"\" ** \"", ""},
             {std::string(59, 'a') + "é", std::string(59, 'a')}})  // no half character
        EXPECT_EQ(clean_title(c.answer), c.title) << c.answer;
}

}  // namespace
}  // namespace zelk::agent
