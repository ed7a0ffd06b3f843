#pragma once
#include <span>
#include <string_view>

#include "base/text/interface_language.h"

// What a tide can be begun from.
namespace zelk::app {

// As the form shows a schedule: each so many units, or at a time of the day.
enum class TideTimes { every, daily, weekdays };
struct TideWhen {
    TideTimes times{};
    std::string_view value;  // "1", or "08:00"
    size_t unit = 1;         // into kTideUnits
};
inline constexpr std::string_view kTideUnits = "mhd";

struct StarterTemplate {
    Phrase name, prompt;
    TideWhen when;
};
std::span<const StarterTemplate> starter_templates();

// The two choices of a sentence: "every DAY to CHECK BUILD & TESTS".
struct IntervalOption {
    Phrase label;
    std::string_view schedule;
    TideWhen when;
};
std::span<const IntervalOption> interval_options();
struct WorkOption {
    Phrase title, prompt;  // no prompt: the person writes one
};
std::span<const WorkOption> work_options();

}  // namespace zelk::app
