/*
 * Checks the arithmetic of window.h on literal bodies and numbers, with no provider or session.
 * The three tests follow the order of use: measuring a body, correcting the estimate, dividing the
 * window.
 */
#include "engine/agent/context/window.h"

#include <gtest/gtest.h>

namespace zelk::agent {
namespace {

TEST(Window, ImagesAreNoText) {
    struct Case {
        std::string_view start, end;  // around the image's data
    };
    // One body for each place where image data is looked for: a url object, a base64 source, a
    // tool's output and a prompt file.
    for (
        const Case& c :
        {Case{
             R"({"messages":[{"role":"user","content":[{"type":"text","text":"hi"},{"type":"image_url","image_url":{"url":")",
             R"("}}]}]})"},
         Case{R"({"messages":[{"role":"user","content":[{"type":"image","source":{"type":"base64","data":")",
              R"("}}]}]})"},
         Case{R"({"input":[{"type":"function_call_output","output":[{"type":"input_image","image_url":")",
              R"("}]}]})"},
         Case{
             R"({"prompt":[{"role":"user","content":[{"type":"file","mediaType":"image/png","data":{"type":"data","data":")",
             R"("}}]}]})"}}) {
        auto body = [&](std::string_view data) { return std::string(c.start).append(data).append(c.end); };
        auto one = measure_request(body(std::string(4000, 'A')), true);
        auto other = measure_request(body(std::string(8000, 'B')), true);
        // The same body with empty data, counted as plain text: equal tokens show that image data
        // adds nothing and that the text around it is complete.
        auto none = measure_request(body(""), false);
        ASSERT_TRUE(one && other && none) << c.start;
        EXPECT_EQ(one->tokens, none->tokens) << c.start;
        EXPECT_EQ(one->tokens, other->tokens);
        EXPECT_TRUE(one->images && one->images != other->images);
    }
    // Two lists in one body are refused even though both are empty.
    EXPECT_EQ(measure_request(R"({"input":[],"messages":[]})", true).error(), "InvalidRequestMeasurement");
}

TEST(Window, WhatTheProviderCountedPutsEstimatesRight) {
    // Its value doesn't matter, only whether the two sides have the same one.
    Digest image{1};
    struct Case {
        RequestSize now, before;
        uint64_t counted, expected;
    };
    // Without images bytes scale: 4000 / 2000 * 700 = 1400, and a tiny body still costs 1. With
    // the same images the estimates' difference is applied: 1500 - 100 and 1500 + 200. The last
    // case would be twice UINT64_MAX and stops at the maximum.
    for (const Case& c :
         {Case{{4000, 900, {}}, {2000, 1, {}}, 700, 1400}, Case{{1, 1, {}}, {2000, 1, {}}, 700, 1},
          Case{{1, 900, image}, {1, 1000, image}, 1500, 1400},
          Case{{1, 1200, image}, {1, 1000, image}, 1500, 1700},
          Case{{1, 1200, image}, {1, 1000, {}}, 1500, 1200},  // other images
          Case{{UINT64_MAX, 1, {}}, {1, 1, {}}, 2, UINT64_MAX}})
        EXPECT_EQ(calibrated_tokens(c.now, {c.before, c.counted}), c.expected);
}

TEST(Window, RoomIsKeptForTheAnswer) {
    struct Case {
        uint32_t window;
        std::optional<uint32_t> answer;
        int percent;
        uint64_t usable, compact_at;
    };
    // The first meets the 72'000 cap. In the second 5 percent is raised to 10, so 8'000 of 80'000.
    // In the third the answer fills the window: 32'768 - 4'096 = 28'672, and 100 percent is
    // lowered to 80, which gives 22'937 rounded down.
    for (const Case& c : {Case{200'000, {}, 50, 200'000, 72'000}, Case{100'000, 20'000, 5, 80'000, 8'000},
                          Case{32'768, 32'768, 100, 28'672, 22'937}}) {
        providers::ModelInfo model{.context_window = c.window, .max_output_tokens = c.answer};
        WindowBudget budget = window_budget(model, c.percent);
        EXPECT_EQ(budget.usable, c.usable);
        EXPECT_EQ(budget.compact_at, c.compact_at);
    }
}

}  // namespace
}  // namespace zelk::agent
