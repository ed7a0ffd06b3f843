#include "engine/tools/wording/titles.h"

#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/paths.h"
#include "engine/tools/results/read_result.h"

namespace zelk::tools {
namespace {

constexpr int kMaxColumns = 4096;

std::string joined(std::string_view verb, std::string_view subject) {
    std::string title(verb);
    return subject.empty() ? title : title + " " + one_line(subject, kMaxColumns);
}

}  // namespace

std::optional<std::string> call_subject(const Tool& tool, json::Value arguments) {
    std::string_view subject = trim(arguments[tool.subject].text());
    // A skill's file stands for its folder.
    if (subject.starts_with('/') || subject.starts_with("skill:")) {
        constexpr std::string_view kSkillFile = "/SKILL.md";
        subject = without_trailing_slashes(subject);
        if (subject.ends_with(kSkillFile)) subject.remove_suffix(kSkillFile.size());
    }
    if (subject.empty()) return std::nullopt;
    return std::string(subject);
}

std::string call_title(const Tool* tool, const ToolCall& call, std::string_view workspace_root, When when) {
    bool now = when == When::now;
    if (!tool) return joined(now ? "Trying a tool zelk doesn't have:" : "Used", call.name);

    auto arguments = json::Document::parse(call.arguments_json);
    if (!arguments || !arguments->root().is(json::Kind::object))
        return now ? joined("Trying", call.name) + " with arguments zelk can't read" : "Completed tool call";
    if (call.name == "read_tool_result")
        if (auto words = result_read_words(arguments->root()))
            return joined(now ? words->verb_now : words->verb_done, words->subject);

    auto subject = call_subject(*tool, arguments->root());
    if (subject && tool->subject == "path") subject = shown_path(workspace_root, *subject);
    return joined(now ? tool->verb_now : tool->verb_done, subject.value_or(tool->noun));
}

}  // namespace zelk::tools
