/*
 * Puts the problems of a skill scan into words for three readers: a warning for a person, a
 * one-line tag for a model, and trace lines. All three take the same list and tell a root that
 * couldn't be read from a single candidate that was skipped, since only the first leaves the
 * number of missing skills unknown. Paths in the warning are escaped and then cut, in that order,
 * so that the cut has to respect entities as well as UTF-8.
 */
#include "engine/extensions/skills/skill_words.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::extensions {
namespace {

using Kind = SkillProblem::Kind;

constexpr auto kCauses =
    enum_words<Kind>({{Kind::invalid_metadata, "invalid_metadata"},
                      {Kind::linked_candidate_unavailable, "linked_candidate_unavailable"},
                      {Kind::unreadable, "unreadable"},
                      {Kind::oversized, "oversized"}});

std::string quoted_path(const std::string& path) {
    // Counts bytes of the escaped path; the quotes and the dots come on top of it.
    constexpr size_t kMost = 4096;
    const std::string escaped = escape_markup(path);
    const std::string_view some = escaped_prefix(escaped, kMost);
    // The dots appear only if something was cut: a path that just fits is shown without them.
    return fmt::format("\"{}{}\"", some, some.size() < escaped.size() ? "..." : "");
}

std::string reason(const SkillProblem& problem) {
    switch (problem.kind) {
        case Kind::unreadable:
            return "SKILL.md is unreadable or not a regular file; fix the file type or access, then reload "
                   "skills";
        case Kind::oversized:
            return fmt::format(
                "its frontmatter exceeds the supported {}-byte metadata header; shorten the "
                "name/description header, then reload skills",
                kMostHeaderBytes);
        case Kind::linked_candidate_unavailable:
            return "its linked skill directory could not be resolved to an authorized readable directory; "
                   "repair or remove the link, or authorize its external location, then reload skills";
        // Handled behind the switch, so that the function returns a text on each path through it.
        case Kind::invalid_metadata: break;
    }
    return fmt::format(
        "its metadata is invalid ({}); use one safe name and an optional inline description "
        "or a >, >-, or | block, then reload skills",
        header_fault_word(problem.fault));
}

std::string where_more_stands() {
    if (!trace_on("skills")) return "; relaunch with ZELK_TRACE=1 to write a trace log";
    // Trimmed, so a variable that holds nothing but white space counts as unset and the default
    // log is named.
    const std::string_view own = trim(environment_variable("ZELK_TRACE_LOG"));
    return "; see " + json::quoted(own.empty() ? state_path("logs/trace.log") : std::string(own)) +
           " for details";
}

}  // namespace

// Expects text in which each "&" begins an entity that ends with ";". The result is a view into
// the argument and lives no longer than that.
std::string_view escaped_prefix(std::string_view escaped, size_t bytes) {
    std::string_view some = utf8_prefix(escaped, bytes);
    const size_t entity = some.rfind('&');
    // Only the last "&" can have lost its end. Of "a&amp;b", 4 bytes give "a&am", which has no ";"
    // after the "&" and shrinks to "a"; 6 bytes give "a&amp;", which stays. Text that wasn't cut
    // is left alone.
    if (some.size() < escaped.size() && entity != some.npos && some.find(';', entity) == some.npos)
        some = some.substr(0, entity);
    return some;
}

std::string words_for_problems(const std::vector<SkillProblem>& problems) {
    // With six problems the first four are told in full and the other two are only counted.
    constexpr size_t kMost = 4;
    if (problems.empty()) return {};
    std::string text = "skill discovery warning: ";
    for (size_t i = 0; i < std::min(problems.size(), kMost); ++i) {
        const SkillProblem& problem = problems[i];
        if (i) text += "; ";
        if (problem.whole_root)
            text += "inventory incomplete because root " + quoted_path(problem.path) +
                    " could not be read, so an unknown number of skills may be missing; fix access to the "
                    "root and reload skills";
        else
            text += "candidate " + quoted_path(problem.path) + " was skipped because " + reason(problem);
    }
    if (problems.size() > kMost)
        text += fmt::format("; {} omitted", counted(problems.size() - kMost, "additional diagnostic"));
    return text + where_more_stands();
}

std::string tag_for_problems(const std::vector<SkillProblem>& problems) {
    if (problems.empty()) return {};
    // Five problems of which two are roots give 3 skipped candidates, 2 incomplete roots and
    // "unknown" for what is missing. The count can't exceed the size of the list, so the unsigned
    // subtraction below doesn't wrap.
    const auto roots = std::ranges::count(problems, true, &SkillProblem::whole_root);
    return fmt::format(
        "<skill_discovery_warning skipped_candidate_count=\"{}\" incomplete_root_count=\"{}\" "
        "missing_from_incomplete_roots=\"{}\" />\n",
        problems.size() - static_cast<size_t>(roots), roots, roots ? "unknown" : "0");
}

void trace_problems(const std::vector<SkillProblem>& problems) {
    if (!trace_on("skills")) return;
    for (const SkillProblem& problem : problems) {
        // A fault in the header is traced by its own word; the other kinds are traced as "io",
        // with the word from the table as their cause.
        const bool header = problem.kind == Kind::invalid_metadata;
        trace("skills", "discovery_diagnostic source={} scope={} kind={} cause={} path={} path_bytes={}",
              words_of(problem.source).id, problem.whole_root ? "root" : "candidate",
              header ? "invalid_metadata" : "io",
              header ? header_fault_word(problem.fault) : kCauses[problem.kind], json::quoted(problem.path),
              problem.path.size());
    }
}

// The view may point into the skill's own label, so the skill has to outlive it.
std::string_view shown_source(const Skill& skill) {
    return skill.label.empty() ? words_of(skill.source).shown : std::string_view(skill.label);
}

}  // namespace zelk::extensions
