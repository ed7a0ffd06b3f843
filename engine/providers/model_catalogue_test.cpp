#include "engine/providers/model_catalogue.h"

#include <gtest/gtest.h>

#include <atomic>

namespace zelk::providers {
namespace {

TEST(ModelCatalogue, EachLoginHasAListThatNobodyWaitsForTwice) {
    using Models = std::vector<ModelInfo>;
    std::atomic<int> fetched = 0;
    std::atomic<bool> held = true, broken = false;
    auto ask = [&](const char* token, Deadline deadline = {}) {
        auto fetch = [&, token]() -> Result<Models> {
            ++fetched;
            held.wait(true);
            if (broken) return fail("HttpStatus");
            return Models{{.id = token}};
        };
        return listed_models("here", {.token = Secret(token)}, fetch, {}, deadline);
    };
    EXPECT_EQ(ask("red", Deadline::in_ms(1)).error(), "Timeout") << "a slow list holds nobody up";
    EXPECT_EQ(ask("red", Deadline::in_ms(1)).error(), "Timeout");
    held = false;
    held.notify_all();
    EXPECT_EQ(ask("red")->front().id, "red");
    EXPECT_EQ(fetched, 1);
    EXPECT_EQ(ask("blue")->front().id, "blue") << "what one key may use is no business of another";
    broken = true;
    EXPECT_EQ(ask("green").error(), "HttpStatus");
    EXPECT_EQ(ask("green").error(), "HttpStatus");
    EXPECT_EQ(fetched, 3) << "a server in trouble isn't asked again at once";
}

}  // namespace
}  // namespace zelk::providers
