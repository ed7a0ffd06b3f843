#include "app/tides/catalogue.h"

namespace zelk::app {
namespace {

using enum TideTimes;

constexpr StarterTemplate kTemplates[] = {
    {"Morning email brief", "Summarize my email every morning and flag anything urgent", {daily, "08:00"}},
    {"Daily repo changelog",
     "Summarize commits and changes in this project over the last 24 hours",
     {daily, "09:00"}},
    {"Hourly bug scan", "Look for new bugs, failing tests, or regressions in this repo", {every, "1"}},
    {"PR & issue triage", "Review open pull requests and issues and list top priorities", {daily, "10:00"}},
    {"Dependency audit", "Check outdated packages and security advisories once a day", {daily, "18:00"}}};

constexpr IntervalOption kIntervals[] = {{"hour", "1h", {every, "1", 1}},
                                         {"day", "08:00", {daily, "08:00"}},
                                         {"week", "7d", {every, "7", 2}},
                                         {"month", "30d", {every, "30", 2}},
                                         {"weekdays", "weekdays 09:00", {weekdays, "09:00"}}};

constexpr WorkOption kWork[] = {
    {"Summarize repo changes",
     "Summarize recent git commits, pull requests, and file changes in this workspace"},
    {"Check build & tests", "Run the project build and test suite and report any failures or regressions"},
    {"Daily inbox & tasks brief", "Summarize pending tasks, open issues, and key updates into a crisp brief"},
    {"Monitor site uptime", "Check site health, endpoints, and error logs and flag any regressions"},
    {"Custom prompt...", ""}};

}  // namespace

std::span<const StarterTemplate> starter_templates() { return kTemplates; }
std::span<const IntervalOption> interval_options() { return kIntervals; }
std::span<const WorkOption> work_options() { return kWork; }

}  // namespace zelk::app
