/*
 * Installs skills into zelk's own folder, either through a tool of its own or for a shell command
 * that is nothing but a line adding skills. The shell tool asks installs_skill first and then
 * calls install_by_command, so such a line reaches no shell. Both ways meet in install, which
 * writes the text for the model, and differ in how they word a failure.
 */
#include "engine/tools/skills/install_skill.h"

#include <fmt/format.h>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/extensions/skills/skill_install.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kInstallSkill = "install_skill";
constexpr int64_t kPatienceMs = 2000;

using Catalog = std::shared_ptr<extensions::SkillCatalog>;

// An unavailable catalogue and a source with no matching skills come back as ordinary text, not as
// errors, so callers report them as answers. Errors are left for cancelled or failed installs.
Result<std::string> install(const Catalog& skills, extensions::SkillToInstall wanted,
                            const ToolContext& context) {
    const std::string root = extensions::own_skill_folder();
    if (!skills || root.empty()) return "Skill installation is unavailable in this runtime.";
    // Set here for both callers, and on a copy, from the folder of the call that runs rather than
    // the one that was prepared.
    wanted.folder = context.cwd;
    const auto names = TRY(extensions::install_skills(root, wanted, *context.cancel));
    // From here on the skills are installed. The wait below only gives the catalogue up to
    // kPatienceMs to take notice, so its result is dropped: running out of time must not turn a
    // finished install into a failure.
    if (names.empty())
        return "No matching skills were installed into zelk from " + escape_markup(wanted.source) + ".";
    (void)skills->wait(skills->look(), Deadline::in_ms(kPatienceMs), *context.cancel);
    std::string text = fmt::format("Installed {} skill(s) into zelk.\n", names.size());
    for (const std::string& name : names) text += "- " + escape_markup(name) + "\n";
    return text;
}

Result<Prepared> prepare_install(const Catalog& skills, const ToolCall& call) {
    Arguments arguments(kInstallSkill, call.arguments_json);
    extensions::SkillToInstall wanted{.source = arguments.text("source")};
    wanted.skill = arguments.optional_text("skill");
    // Checked after both fields are read, so a fault in either one is refused before anything is
    // described.
    if (arguments.refusal()) return *arguments.refusal();
    policy::Action action = policy::describe_plain(call, false);
    // The source owner/tools with the skill pdf gives the target owner/tools#pdf, so an approval
    // shows which skill is meant.
    action.targets = {wanted.source + (wanted.skill ? "#" + *wanted.skill : "")};
    return make_run(std::move(action),
                    [skills, wanted = std::move(wanted)](const ToolContext& context) -> Result<ToolOutput> {
                        auto text = install(skills, wanted, context);
                        if (text) return answer(std::move(*text));
                        // Cancellation stays an error for the caller to handle; other failures
                        // become an output that the model can read.
                        if (text.error() == "Cancelled") return std::unexpected(std::move(text).error());
                        ToolOutput failed =
                            failure("install_skill failed: " + std::string(text.error().name));
                        // The model gets only the error's name. The user sees its message if there
                        // is one, made printable, or else a notice for the name.
                        const auto& [name, said] = text.error();
                        failed.result.display_output = said.empty() ? error_notice(name) : printable(said);
                        return failed;
                    });
}

}  // namespace

Tool install_skill_tool(const Catalog& skills) {
    return {
        .definition =
            {.name = std::string(kInstallSkill),
             .description = "Install a skill into zelk's skill storage when the user asks. Pass the source "
                            "as given; zelk checks it.",
             .parameters =
                 R"({"type":"object","properties":{"source":{"type":"string","description":"A GitHub )"
                 R"(repository, a local path, a URL of the hosted skills catalogue, owner/repository@skill, )"
                 R"(or an npx skills add command."},"skill":{"type":"string","description":"Which skill to )"
                 R"(install from a source that has several."}},"required":["source"]})"},
        .verb_now = "Installing skill",
        .verb_done = "Installed skill",
        .subject = "source",
        .prepare = [skills](const ToolCall& call, const ToolContext&) {
            return prepare_install(skills, call);
        }};
}

// No shell will interpret the line, so one that holds shell syntax is turned down and runs as a
// normal command: "npx skills add owner/tools" may qualify, but with "&& ls" after it does not.
bool installs_skill(std::string_view command) {
    command = trim(command);
    return extensions::is_skills_add_line(command) &&
           command.find_first_of(";&|<>$`(){}\\\"'*?#!\n") == command.npos;
}

Result<ToolOutput> install_by_command(const Catalog& skills, std::string_view command,
                                      const ToolContext& context) {
    // The whole line is passed as the source, so taking it apart is left to install_skills. Call
    // this only when installs_skill has accepted the line.
    auto text = install(skills, {.source = std::string(command)}, context);
    if (text) return answer(std::move(*text));
    if (text.error() == "Cancelled") return std::unexpected(std::move(text).error());
    // Reported under the name shell, because that is the tool the model called.
    ToolOutput failed = failure(failure_json({.tool = "shell",
                                              .message = "Tool execution failed",
                                              .details = {{"error", std::string(text.error().name)}},
                                              .suggestion = {}}));
    failed.result.display_output = error_notice(text.error().name);
    return failed;
}

}  // namespace zelk::tools
