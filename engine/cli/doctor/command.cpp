#include "engine/cli/doctor/command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"
#include "engine/cli/console.h"
#include "engine/cli/dispatch.h"
#include "engine/cli/doctor/findings.h"

namespace zelk::cli {
namespace {

struct Area {
    std::string_view name, summary, reach, reaches;  // as people and as programs read it
    DoctorFindings (*check)() = nullptr;             // none: not in this build
};
constexpr Area kAreas[] = {
    {"install", "this zelk and any other zelk on PATH", "local", "local"},
    {"config", "settings, .zelk.json, env values, hooks", "local", "local"},
    {"auth", "your credential, and the provider's model list", "network", "network"},
    {"mcp", "MCP config, and each approved server's tools", "starts servers", "servers", check_mcp_area},
    {"sessions", "your 64 newest saved sessions", "local", "local", check_sessions_area},
    {"git", "git, and gh for zelk pr and zelk issue", "network", "network"},
    {"skills", "skill files that do not load", "local", "local"},
    {"themes", "theme files that do not load", "local", "local"}};

const Area* find_area(std::string_view word) {
    const Area* area = std::ranges::find(kAreas, word, &Area::name);
    return area == std::end(kAreas) ? nullptr : area;
}

// `word`: that names no area; none: there was no word at all.
Result<int> refuse(std::optional<std::string> word, bool json) {
    std::string message = "name what to check, or use --all";
    if (word) {
        std::vector<std::string_view> names;
        for (const Area& area : kAreas) names.push_back(area.name);
        message = "unknown area " + (json ? *word : printable(*word));
        const std::string_view near = word->size() > 64 ? "" : nearest_name(*word, names, 2);
        if (!near.empty()) message += fmt::format(" (did you mean {}?)", near);
    }
    if (!json) {
        std::string text = "zelk doctor: " + message + "\n\n";
        for (const Area& area : kAreas)
            text += fmt::format("  {:<11}{:<49}{}\n", area.name, area.summary, area.reach);
        TRY(write_err(text + "\nExample: zelk doctor mcp sessions\n"));
        return 2;
    }
    std::string text;
    json::Writer writer(text);
    writer.begin_object().member("kind", "doctor").member("error", message);
    writer.member("code", word ? "DoctorAreaUnknown" : "DoctorAreaMissing").key("areas").begin_array();
    for (const Area& area : kAreas)
        writer.begin_object()
            .member("name", area.name)
            .member("summary", area.summary)
            .member("reaches", area.reaches)
            .end_object();
    writer.end_array().end_object();
    TRY(write_out(text + "\n"));
    return 2;
}

constexpr std::string_view kStatusWords[] = {"ok", "warn", "fail"};
std::string_view word(DoctorFinding::Status status) { return kStatusWords[static_cast<size_t>(status)]; }

std::string text_of(const DoctorFindings& findings) {
    std::string text;
    for (const DoctorFinding& finding : findings) {
        text += fmt::format(
            "  {:<13}{}{}\n", finding.check,
            finding.status == DoctorFinding::Status::ok ? "" : fmt::format("{}: ", word(finding.status)),
            printable(finding.detail));
        if (!finding.fix.empty()) text += fmt::format("{:15}fix: {}\n", "", printable(finding.fix));
    }
    return text;
}

using Checked = std::vector<std::pair<std::string_view, DoctorFindings>>;  // by area

size_t count(const Checked& checked, DoctorFinding::Status status) {
    size_t all = 0;
    for (const auto& [area, findings] : checked)
        all += static_cast<size_t>(std::ranges::count(findings, status, &DoctorFinding::status));
    return all;
}

std::string json_of(const Checked& checked) {
    std::string text;
    json::Writer writer(text);
    writer.begin_object().member("kind", "doctor");
    for (auto status : {DoctorFinding::Status::ok, DoctorFinding::Status::warn, DoctorFinding::Status::fail})
        writer.member(std::string(word(status)) + "_count", count(checked, status));
    writer.key("areas").begin_array();
    for (const auto& [area, findings] : checked) writer.value(area);
    writer.end_array().key("checks").begin_array();
    for (const auto& [area, findings] : checked)
        for (const DoctorFinding& finding : findings)
            writer.begin_object()
                .member("name", finding.check)
                .member("area", area)
                .member("status", word(finding.status))
                .member("detail", finding.detail)
                .member("fix", finding.fix)
                .end_object();
    writer.end_array().end_object();
    return text + "\n";
}

}  // namespace

Result<int> run_doctor(const Invocation& invocation) {
    std::vector<const Area*> areas;
    std::optional<std::string> unknown;
    std::string missing;  // what this build doesn't have yet
    bool json = false;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        if (item->flag == "--json")
            json = true;
        else if (!item->flag.empty())
            missing = item->flag;
        else if (const Area* area = find_area(item->value); !area)
            unknown = unknown ? unknown : std::string(item->value);
        else if (!area->check)
            missing = item->value;
        else if (std::ranges::find(areas, area) == areas.end())
            areas.push_back(area);
    }
    if (reader.problem()) return fail("InvalidLocalSurfaceArgs");
    if (unknown) return refuse(unknown, json);
    if (!missing.empty()) return not_in_this_build("doctor " + missing);
    if (areas.empty()) return refuse(std::nullopt, json);
    std::ranges::sort(areas);
    Checked checked;
    std::string text;
    for (const Area* area : areas) {
        checked.emplace_back(area->name, area->check());
        text += text_of(checked.back().second);
    }
    TRY(write_out(json ? json_of(checked) : text));
    return count(checked, DoctorFinding::Status::fail) ? 1 : 0;
}

}  // namespace zelk::cli
