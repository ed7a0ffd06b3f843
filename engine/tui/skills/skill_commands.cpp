/*
 * Carries out /skills. The argument is parsed into a command; usage and path are answered at once,
 * and the rest goes to a SkillDesk that the face keeps. The desk does the slow work in jobs, and
 * the function that a job returns speaks to the shown tab or opens the menu. Installing, creating
 * and removing know nothing of tabs: they return an Outcome for the desk to tell. After a change
 * the catalog is read again before success is told.
 */
#include "engine/tui/skills/skill_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/extensions/skills/skill_install.h"
#include "engine/extensions/skills/skill_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/skills/skill_list.h"

namespace zelk::tui {
namespace {

using Kind = SkillsCommand::Kind;
using Tone = Notice::Tone;
using std::string_view;
using Catalog = std::shared_ptr<extensions::SkillCatalog>;
using Skills = std::shared_ptr<const extensions::Skills>;

constexpr string_view kInvalidName = "Invalid skill name. Use a single directory name without '/' or '\\'.";

// As they are on disk now; null when that can't be found out.
Skills fresh(const Catalog& catalog, const Cancel& cancel) {
    // look() asks for a new reading and wait() blocks until it is there, for half a minute at
    // most. That is why this is called inside jobs and not on the loop.
    constexpr int64_t kPatienceMs = 30'000;
    return catalog->wait(catalog->look(), Deadline::in_ms(kPatienceMs), cancel) ? catalog->now() : nullptr;
}

// Those that were installed here come first.
const extensions::Skill* find(const extensions::Skills& skills, string_view name) {
    // One name can come from several sources. Without a copy installed here, the first in the
    // catalog's order wins.
    const extensions::Skill* found = nullptr;
    for (const extensions::Skill& skill : skills.all) {
        if (skill.name != name) continue;
        if (skill.source == extensions::SkillSource::global_zelk) return &skill;
        if (!found) found = &skill;
    }
    return found;
}

std::string not_found(const std::string& name) { return fmt::format("Skill '{}' not found.", name); }

// changed asks for a new reading of the catalog, and failed picks the tone. With both false
// nothing was done, yet it is no error, as when a name isn't found.
struct Outcome {
    std::string text, why{};
    bool changed{}, failed{};
};

Outcome install(const SkillsCommand& command, const std::string& folder, const Cancel& cancel) {
    const auto installed = extensions::install_skills(
        extensions::own_skill_folder(), {.source = command.text, .skill = command.skill, .folder = folder},
        cancel);
    if (!installed) {
        trace("skills", "an install failed: {}", installed.error().name);
        if (installed.error() == "InvalidSkillName")
            return {.text = std::string(kInvalidName), .failed = true};
        // The reason may repeat a source that carries a password or token, so secrets are taken
        // out before it is shown. Where the error says nothing itself, its name is turned into
        // words.
        const auto& [name, said] = installed.error();
        return {.text = "Failed to install. Check the source path or URL and try again.",
                .why = redact_secrets(said.empty() ? error_notice(name) : said),
                .failed = true};
    }
    // An install can succeed and still bring nothing. changed stays false then, so the catalog
    // isn't read again.
    if (installed->empty())
        return {.text = command.skill ? fmt::format("Skill '{}' not found in the repository.", *command.skill)
                                      : "No skills found (no SKILL.md files)."};
    Outcome outcome{.changed = true};
    // Two names give two lines, "Installed: a" and "Installed: b".
    for (const std::string& name : *installed)
        outcome.text += (outcome.text.empty() ? "Installed: " : "\nInstalled: ") + name;
    return outcome;
}

Outcome create(const std::string& name) {
    const auto path = extensions::create_skill(extensions::own_skill_folder(), name);
    if (path) return {.text = "Created " + *path, .changed = true};
    if (path.error() == "InvalidSkillName") return {.text = std::string(kInvalidName), .failed = true};
    if (path.error() == "SkillExists")
        return {.text = fmt::format("Skill '{}' already exists. Nothing was changed.", name), .failed = true};
    return {.text = fmt::format("Failed to create skill '{}': {}.", name, error_reason(path.error().name)),
            .failed = true};
}

Outcome remove(const std::string& name, const Skills& skills) {
    const extensions::Skill* skill = skills ? find(*skills, name) : nullptr;
    if (!skill) return {.text = not_found(name)};
    // Only what lies in the install root of its own is removed; other folders belong to the
    // project or to other agents. As find() prefers the own copy, this is reached only when there
    // is none.
    if (skill->source != extensions::SkillSource::global_zelk) {
        const std::string place =
            skill->label.empty() ? std::string(words_of(skill->source).place) : skill->label;
        return {.text = fmt::format(
                    "Skill '{0}' comes from {1}, not the zelk managed install root. Remove it from {1}.",
                    name, place)};
    }
    // The folder is the catalog's. What was typed is only compared with names and never used as a
    // path.
    const auto removed = extensions::remove_skill(skill->folder);
    if (!removed) {
        trace("skills", "{} stays: {}", skill->folder, removed.error().name);
        return {.text = fmt::format("Failed to remove skill '{}'.", name), .failed = true};
    }
    return {.text = fmt::format("Removed skill '{}'.", name), .changed = true};
}

// Runs what the person asks for beside the loop, one after the other.
class SkillDesk {
public:
    explicit SkillDesk(Face& face) : face_(face), jobs_(face.loop) {}

    void run(SkillsCommand command) {
        const AgentTab* tab = ready_agent(face_);
        // The job shares ownership of the catalog, so it doesn't need the tab to stay open.
        const Catalog catalog = tab ? tab->workshop().skills : nullptr;
        if (!catalog) return;
        if (command.kind == Kind::list || command.kind == Kind::show)
            return browse(catalog, std::move(command.text));
        // Told before the job starts, as an install can take a while, and before command is moved
        // into it below.
        if (command.kind == Kind::install)
            tell("Installing from " + redact_secrets(command.text) + "...", Tone::info);
        // The workspace is copied here, so the job needn't read the face from beside the loop;
        // this is used only in the function that it returns.
        auto started = jobs_.start(
            "skills",
            [this, catalog, command = std::move(command),
             folder = face_.workspace](const Cancel& cancel) -> Jobs::Done {
                // The last branch means remove: list and show have returned above, and
                // run_skills() has answered path and usage.
                Outcome outcome = command.kind == Kind::install ? install(command, folder, cancel)
                                  : command.kind == Kind::create
                                      ? create(command.text)
                                      : remove(command.text, fresh(catalog, cancel));
                // What was changed on disk stays so. Only the text is replaced, since the lists
                // may not show the change yet.
                if (outcome.changed && !fresh(catalog, cancel))
                    outcome.text =
                        "Skills could not be refreshed. The previous catalog was not shown as current.";
                return [this, outcome = std::move(outcome)] {
                    tell(outcome.text, outcome.failed ? Tone::error : Tone::info, outcome.why);
                };
            });
        if (!started) tell("zelk can't begin that now. Try again.", Tone::error);
    }

private:
    void tell(string_view text, Tone tone, string_view why = {}) {
        // Goes to the tab that is shown when the job is done, which may be another than the one
        // where the command was typed.
        say(face_.agents.shown(), tone, "skills", text, why);
    }

    // Why one may be missing in the list.
    void tell_problems(const extensions::Skills& skills) {
        // The same problems are told once and not at each /skills. When they are gone told_
        // becomes empty, so they are told again should they come back.
        std::string problems = extensions::words_for_problems(skills.problems);
        if (!problems.empty() && problems != told_) tell(problems, Tone::info);
        told_ = std::move(problems);
    }

    void browse(const Catalog& catalog, std::string name) {
        (void)jobs_.start(
            "skills", [this, catalog, name = std::move(name)](const Cancel& cancel) -> Jobs::Done {
                // The capture calls fresh() while the job still runs, so the waiting is over
                // before the returned function begins.
                return [this, name, skills = fresh(catalog, cancel)] {
                    if (!skills)
                        return tell("Skills could not be loaded. Run /skills to try again.", Tone::error);
                    tell_problems(*skills);
                    const extensions::Skill* chosen = name.empty() ? nullptr : find(*skills, name);
                    if (!name.empty() && !chosen) return tell(not_found(name), Tone::info);
                    ListView list = skill_list(*skills);
                    // Selected by location, as a name may stand in the list more than once.
                    if (chosen) list.select(chosen->location);
                    // Asked before the list is moved into the menu.
                    const bool tabs = !list.groups().empty();
                    auto menu = std::make_unique<Menu>(
                        "skills", std::move(list), [this, skills](const ListView::Item& item) {
                            // The menu's function holds the same snapshot that the list was made
                            // from, so an item's location is looked up among the skills it came
                            // from, even if the catalog has been renewed since.
                            const auto* location = std::get_if<std::string>(&item.value);
                            const auto skill = location ? std::ranges::find(skills->all, *location,
                                                                            &extensions::Skill::location)
                                                        : skills->all.end();
                            if (skill == skills->all.end()) return;
                            PromptArea& prompt = face_.agents.shown().prompt();
                            // The menu alters the text here without a key in the prompt, so
                            // changed() has to follow the insert.
                            prompt.skills().insert(*skill, prompt.composer());
                            prompt.changed();
                        });
                    static constexpr std::string_view kTabs[] = {
                        "↑↓ navigate     tab source     enter use     esc close",
                        "↑↓ navigate  tab source  enter use  esc close", "↑↓ move  tab source  enter  esc",
                        "enter use  esc close", "enter esc"};
                    static constexpr std::string_view kOnlyTabs[] = {"tab source     esc close",
                                                                     "tab source  esc", "tab  esc"};
                    // The tab key is named only where the list has groups to go through.
                    menu->name_keys(tabs ? Hints(kTabs) : use_hints, tabs ? Hints(kOnlyTabs) : close_hints);
                    face_.layers.open(std::move(menu));
                };
            });
    }

    Face& face_;
    std::string told_;
    // Declared last to be destroyed first, as its jobs use face_ and told_ through this.
    Jobs jobs_;
};

}  // namespace

SkillsCommand parse_skills_command(string_view argument) {
    constexpr string_view kBlanks = " \t";
    // Each verb ends in a blank. The argument is trimmed before, so "show" alone matches nothing
    // and gets the usage, and a verb that does match has something behind it.
    constexpr std::pair<string_view, Kind> kVerbs[] = {{"show ", Kind::show},
                                                       {"add ", Kind::install},
                                                       {"install ", Kind::install},
                                                       {"create ", Kind::create},
                                                       {"remove ", Kind::remove}};
    argument = trim(argument, kBlanks);
    if (argument.empty() || argument == "list") return {.kind = Kind::list};
    if (argument == "path") return {.kind = Kind::path};
    for (const auto& [verb, kind] : kVerbs) {
        if (!argument.starts_with(verb)) continue;
        const string_view rest = trim(argument.substr(verb.size()), kBlanks);
        // "add ./pack --skill lint" gives the text "./pack" and the skill "lint". All that follows
        // the flag is the name, so the source has to stand before it; "add --skill=lint" leaves
        // the text empty.
        if (kind == Kind::install)
            for (string_view flag : {"--skill ", "--skill="})
                if (const size_t at = rest.find(flag); at != rest.npos)
                    return {.kind = kind,
                            .text = std::string(trim(rest.substr(0, at), kBlanks)),
                            .skill = std::string(trim(rest.substr(at + flag.size()), kBlanks))};
        return {.kind = kind, .text = std::string(rest)};
    }
    // Unknown words end here, and so does "list" with anything behind it.
    return {.kind = Kind::usage};
}

void run_skills(Face& face, string_view argument) {
    SkillsCommand command = parse_skills_command(argument);
    AgentTab& tab = face.agents.shown();
    // Usage and path need neither an agent nor the catalog, so they are answered even when no
    // agent is ready.
    if (command.kind == Kind::usage)
        return say(tab, Tone::info, {},
                   "usage: /skills [list|add|install|show|create|remove|path] [name|url|path]");
    if (command.kind == Kind::path)
        return say(
            tab, Tone::info, "skills",
            "zelk workspace roots are auto-discovered from .zelk/skills and skills/.\nzelk managed install "
            "root: " +
                extensions::own_skill_folder() +
                "\ncompatibility roots are auto-discovered from workspace and home "
                "(.opencode/.codex/.claude/.agents/.claw).");
    // The jobs outlast this call, so the desk must belong to the face.
    face.kept<SkillDesk>().run(std::move(command));
}

}  // namespace zelk::tui
