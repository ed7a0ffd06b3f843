/*
 * Takes the catalogue through slow, good, failing and empty answers with switches that the fetch
 * function reads. Lists last as long as the process, so each step builds on those before, and
 * `fetched` counts the loads that began.
 */
#include "engine/providers/model_catalogue.h"

#include <gtest/gtest.h>

#include <atomic>

namespace zelk::providers {
namespace {

TEST(ModelCatalogue, EachLoginHasAListThatNobodyWaitsForTwice) {
    using Models = std::vector<ModelInfo>;
    static std::atomic<int> fetched = 0;  // the last load may outlive the test
    static std::atomic<bool> held = true, broken = false, empty = false;
    auto ask = [&](const char* token, Deadline deadline = {}) {
        auto fetch = [token]() -> Result<Models> {
            ++fetched;
            held.wait(true);
            if (broken) return fail("HttpStatus");
            return empty ? Models() : Models{{.id = token}};
        };
        return listed_models("here", {.token = Secret(token)}, fetch, {}, deadline);
    };
    EXPECT_EQ(ask("red", Deadline::in_ms(1)).error(), "Timeout") << "a slow list holds nobody up";
    EXPECT_EQ(ask("red", Deadline::in_ms(1)).error(), "Timeout");
    held = false;
    held.notify_all();
    // Joins the load that the two timed-out calls left running, hence one fetch in all.
    EXPECT_EQ(ask("red")->front().id, "red");
    EXPECT_EQ(fetched, 1);
    EXPECT_EQ(ask("blue")->front().id, "blue") << "what one key may use is no business of another";
    broken = true;
    EXPECT_EQ(ask("green").error(), "HttpStatus");
    EXPECT_EQ(ask("green").error(), "HttpStatus");
    // One each for red, blue and green: the second green falls into the pause after the failure.
    EXPECT_EQ(fetched, 3) << "a server in trouble isn't asked again at once";

    broken = false;
    empty = true;
    TestClock clock(wall_ms());
    while (fetched < 5) {  // each begins when the one before has ended
        // Just over five minutes, so the list is due each time. Once the fifth load begins, the
        // fourth has brought its empty answer.
        clock.advance(300'001);
        ASSERT_EQ(ask("red")->size(), 1u) << "a server that suddenly lists nothing isn't believed";
    }
}

}  // namespace
}  // namespace zelk::providers
