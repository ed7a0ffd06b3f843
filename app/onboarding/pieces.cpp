/*
 * Makes the small parts from which the pages of the first start are put together, and keeps no
 * state of its own. enters() gives an element its fade, and layer() is an empty one as large as
 * the page that has it already. A headline takes its lines ready-made: balanced_lines() can break
 * them beforehand, by the estimate of line_weight() and without a font, while headline() measures
 * them with the real one and shrinks them until they fit.
 */
#include <algorithm>
#include <cmath>

#include "app/chat/heading.h"
#include "app/onboarding/pages.h"
#include "base/text/utf8.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

constexpr float kEnterSeconds = 0.26f, kLongestDelay = 0.18f, kLift = 8;
constexpr char32_t kWideFrom = 0x2E81;  // letters of East Asia

}  // namespace

// 5.5 percent of the width: 55 at 1000, 32 below about 582 and 90 above about 1636.
float Size::margin() const { return std::clamp(0.055f * width, 32.f, 90.f); }

// The wait is a part of the animation. With a delay of 0.05 it takes 0.31 seconds, and for the
// first 16 percent of them the element stays unseen.
ui::Element enters(ui::Element element, std::string name, float delay) {
    delay = std::min(delay, kLongestDelay);
    const float seconds = kEnterSeconds + delay, start = delay / seconds;
    return std::move(element).animate(
        {.name = std::move(name), .seconds = seconds, .change = [start](ui::Look& look, float progress) {
             const float left = 1 - std::clamp((progress - start) / (1 - start), 0.f, 1.f);
             // Fast at first and slow at the end: halfway after the wait it is 94 percent there,
             // and half a pixel is left of the lift.
             const float there = 1 - left * left * left * left;
             // Multiplied and added, so that an opacity or shift of the element's own still holds
             // and is all that remains at the end.
             look.opacity *= there;
             look.shift_y += kLift * (1 - there);
         }});
}

ui::Element layer(std::string name, float delay) {
    return enters(ui::row().absolute(0, 0).full(), std::move(name), delay);
}

ui::Element headline(std::vector<std::string> lines, float size, float most_width, const ui::Theme& theme) {
    ui::TextStyle style{.colour = theme.text,
                        .size = size,
                        .letter_spacing = -0.025f * size,
                        .font = ui::kSans,
                        .weight = ui::Weight::bold,
                        .slant = ui::Slant::upright};
    std::vector<ui::Element> made;
    // Not 0, since it is a divisor below: without lines, or with empty ones, nothing would be
    // measured.
    float widest = 1;
    for (std::string& line : lines) {
        made.push_back(heading_with_font_pair(std::move(line), theme.text));
        widest = std::max(widest, ui::shape(*made.back().shows<ui::Text>(), style, INFINITY)->width);
    }
    // One factor for all lines, from the widest. At a size of 60 with a widest line of 800 and
    // room for 600 it is 0.75, which makes all of them 45. The spacing of the letters grows with
    // the size, so the measured width shrinks in step.
    const float fits = std::min(1.f, most_width / widest), own = fits * size;
    ui::Element block = ui::column();
    for (ui::Element& line : made) {
        // A line is 1.3 times its size high and gives back 0.15 above and below, so the lines
        // follow each other at exactly their size.
        style.size = own, style.line_height = 1.3f * own, style.letter_spacing = -0.025f * own;
        // Close together, though each has room for its long letters.
        block.add(std::move(line).text(style).margin(ui::Edges{0, -0.15f * own, 0, -0.15f * own}));
    }
    return block;
}

ui::Element nav_button(std::string id, std::string_view icon, std::string label, bool primary,
                       const ui::Theme& theme) {
    return ui::text_button(std::move(id), std::move(label), primary, theme)
        .height(42)
        .padding(20, 0)
        .gap(9)
        .text_size(14.5f)
        .child(ui::icon(icon, 16, primary ? theme.on_accent : theme.text));
}

// A letter from kWideFrom on counts as 1.8, so two Latin letters and a Chinese one make 3.8.
float line_weight(std::string_view words) {
    float weight = 0;
    for (size_t at = 0; at < words.size();) {
        const Utf8Step letter = utf8_step(words, at);
        weight += letter.character < kWideFrom ? 1.f : 1.8f;
        at += letter.size;
    }
    return weight;
}

// Tries each space and keeps the one whose longer side is shortest; of equals, the first. "one two
// three" gives 9 at the first space and 7 at the second, so it becomes "one two" and "three".
// Words without a space stay one line, so callers can't count on two.
std::vector<std::string> balanced_lines(const std::string& words) {
    size_t best = std::string::npos;
    float least = 0;
    for (size_t at = words.find(' '); at != std::string::npos; at = words.find(' ', at + 1)) {
        const std::string_view all = words;
        const float wider = std::max(line_weight(all.substr(0, at)), line_weight(all.substr(at + 1)));
        if (best == std::string::npos || wider < least) best = at, least = wider;
    }
    if (best == std::string::npos) return {words};
    return {words.substr(0, best), words.substr(best + 1)};
}

}  // namespace zelk::app
