/*
 * Checks that failure_json masks a token both in the message and in a detail that is text.
 */
#include "engine/tools/answer.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(FailureJson, MasksSecrets) {
    std::string token = "ghp_" + std::string(36, 'a');
    std::string text = failure_json({.tool = "shell",
                                     .message = "no access with " + token,
                                     .details = {{"command", "push " + token}, {"status", int64_t{1}}},
                                     .suggestion = {}});
    EXPECT_FALSE(text.contains(token)) << text;
    // The number must come through unmasked and without quotes.
    EXPECT_TRUE(text.contains(R"("status":1)")) << text;
}

}  // namespace
}  // namespace zelk::tools
