#include "engine/tui/app/start_notices.h"

#include <fmt/format.h>

#include "base/text/cut.h"
#include "base/version.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

std::string folder_name(const std::string& path) {
    const std::string name = path.substr(path.rfind('/') + 1);
    return name.empty() ? "workspace" : name;
}

}  // namespace

std::vector<Notice> start_notices(const config::LoadedSettings& settings, const std::string& workspace,
                                  bool resumes) {
    std::vector<Notice> notices;
    if (!resumes)
        notices.push_back({.title = {},
                           .text = fmt::format("zelk v{} {} · /help lists the commands", ZELK_VERSION,
                                               folder_name(workspace)),
                           .extra = {}});
    if (std::string warning = tape::take_warning(); !warning.empty())
        notices.push_back(
            {.tone = Tone::warning, .title = "recording", .text = std::move(warning), .extra = {}});
    Texts problems;
    for (const config::SettingsProblem& problem : settings.problems)
        if (std::string text = config::problem_text(problem); !text.empty())
            problems.push_back(std::move(text));
    const size_t count = problems.size();
    if (count == 1)
        notices.push_back({.tone = Tone::warning, .title = "config", .text = problems[0], .extra = {}});
    else if (count > 1)
        notices.push_back({.tone = Tone::warning,
                           .title = "config",
                           .text = fmt::format("{} configuration issues", count),
                           .extra = join(problems, "\n")});
    return notices;
}

std::string window_title(const std::string& workspace) {
    return fmt::format("zelk v{} | {}", ZELK_VERSION, folder_name(workspace));
}

}  // namespace zelk::tui
