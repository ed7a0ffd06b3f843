#include "engine/tui/app/prompt_queue.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

// A subagent's session is its parent's affair: its screen can only tell.
TEST(PromptQueue, WithoutAStoreMissesWhatCameBack) {
    PromptQueue queue;
    queue.keep({{.text = "saved by its inbox", .input_id = 3}, {.text = "by nobody"}});
    EXPECT_EQ(queue.unsent().lost, 2u);
    queue.withdraw_undelivered();
    EXPECT_EQ(queue.unsent().lost, 0u);
}

}  // namespace
}  // namespace zelk::tui
