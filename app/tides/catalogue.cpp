/*
 * Keeps three fixed tables and hands each out as a span over static storage, so references to rows
 * stay good for the whole run. Menus remember a row by its index, so the order of the rows is part
 * of what a stored choice means.
 */
#include "app/tides/catalogue.h"

#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using enum TideTimes;

// The hourly scan names no unit and gets the default 1, which is h in kTideUnits: every 1 hour.
constexpr StarterTemplate kTemplates[] = {
    {"Morning email brief"_t,
     "Summarize my email every morning and flag anything urgent"_t,
     {daily, "08:00"}},
    {"Daily repo changelog"_t,
     "Summarize commits and changes in this project over the last 24 hours"_t,
     {daily, "09:00"}},
    {"Hourly bug scan"_t, "Look for new bugs, failing tests, or regressions in this repo"_t, {every, "1"}},
    {"PR & issue triage"_t,
     "Review open pull requests and issues and list top priorities"_t,
     {daily, "10:00"}},
    {"Dependency audit"_t, "Check outdated packages and security advisories once a day"_t, {daily, "18:00"}}};

// Each row says its schedule twice, as text for creating at once and in parts for filling the
// form, and the two must agree: "7d" is {every, "7", 2}, as kTideUnits[2] is d.
constexpr IntervalOption kIntervals[] = {{"hour"_t, "1h", {every, "1", 1}},
                                         {"day"_t, "08:00", {daily, "08:00"}},
                                         {"week"_t, "7d", {every, "7", 2}},
                                         {"month"_t, "30d", {every, "30", 2}},
                                         {"weekdays"_t, "weekdays 09:00", {weekdays, "09:00"}}};

// A row is known as the free choice by its empty prompt, not by being last.
constexpr WorkOption kWork[] = {
    {"Summarize repo changes"_t,
     "Summarize recent git commits, pull requests, and file changes in this workspace"_t},
    {"Check build & tests"_t,
     "Run the project build and test suite and report any failures or regressions"_t},
    {"Daily inbox & tasks brief"_t,
     "Summarize pending tasks, open issues, and key updates into a crisp brief"_t},
    {"Monitor site uptime"_t, "Check site health, endpoints, and error logs and flag any regressions"_t},
    {"Custom prompt..."_t, {}}};

}  // namespace

std::span<const StarterTemplate> starter_templates() { return kTemplates; }
std::span<const IntervalOption> interval_options() { return kIntervals; }
std::span<const WorkOption> work_options() { return kWork; }

}  // namespace zelk::app
