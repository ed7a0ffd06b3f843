/*
 * Judges a model by its name, which is lower-cased once and then searched for known parts. The
 * window comes from the first row that matches, and the ability to make images from a separate
 * list, so neither answer depends on the other.
 */
#include "app/config/model_guess.h"

#include <algorithm>
#include <string>

#include "base/text/cut.h"

namespace zelk::app {
namespace {

struct Window {
    // Has to be in lower case, or it could never be found in the lowered name.
    std::string_view part;
    uint64_t tokens;
};
// The first that the name holds.
constexpr Window kWindows[] = {{"gemini-2", 1'000'000},
                               {"gemini-3", 1'000'000},
                               {"gemini-4", 1'000'000},
                               {"gemini-1.5-pro", 1'000'000},
                               {"gpt-6", 1'000'000},
                               {"gpt-5", 1'000'000},
                               {"gpt-4.1", 1'000'000},
                               {"claude-opus-4", 200'000},
                               {"claude-sonnet-4", 200'000},
                               {"claude-sonnet-5", 200'000},
                               {"claude-3", 200'000},
                               {"grok-4", 256'000},
                               {"grok-3", 256'000},
                               {"deepseek", 128'000},
                               {"kimi", 128'000},
                               {"qwen3", 128'000},
                               {"o3", 200'000},
                               {"o4", 200'000},
                               {"codex", 200'000},
                               {"apple", 8192}};
constexpr uint64_t kUsualWindow = 128'000;

constexpr std::string_view kDraw[] = {
    "gpt-image", "dall-e", "imagen", "flux", "gemini-2.0-flash-exp-image", "gemini-2.5-flash-image",
    "ideogram"};

}  // namespace

ModelGuess guess_model(std::string_view model) {
    const std::string name = lower_ascii(model);
    // A part may stand anywhere, so a prefix as in openai/gpt-5 does no harm. The order of the
    // rows decides between several matches. gemini-2.5-flash-image matches gemini-2 and gets
    // 1,000,000 tokens, and it is in kDraw, too, so it makes images.
    const auto window =
        std::ranges::find_if(kWindows, [&](const Window& each) { return name.contains(each.part); });
    // A name without a known part, an empty one included, gets 128,000 tokens.
    return {.context_window = window == std::end(kWindows) ? kUsualWindow : window->tokens,
            .makes_images =
                std::ranges::any_of(kDraw, [&](std::string_view part) { return name.contains(part); })};
}

}  // namespace zelk::app
