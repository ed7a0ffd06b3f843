/*
 * Installs the skills that come with the program and renews outdated copies, without undoing what
 * a person did. Two records steer it: a version marker inside each skill, and one list of names
 * already given out, which tells a removed skill from a new one.
 */
#include "app/extensions/managed_skills.h"

#include <string>
#include <string_view>
#include <vector>

#include "app/assets/assets.h"
#include "app/config/own_skills.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

// A changed skill text reaches existing copies only when this version changes, too.
constexpr std::string_view kVersion = "1.2.2", kMarker = ".zelk-managed-version", kText = "SKILL.md",
                           kGiven = ".zelk-managed";  // the names of all that were ever installed
constexpr std::string_view kSkills[] = {
    "zelk-cross-device",      "zelk-office-suite", "zelk-sites-builder",    "zelk-tides-automation",
    "zelk-attention-planner", "zelk-mcp-mastery",  "zelk-deep-engineering", "zelk-design-motion",
    "zelk-motion-lab",        "zelk-icon-craft",   "zelk-ui-audit"};

// Ours, and not of this version; or not there at all.
bool wants_writing(const Folder& skill) {
    const auto marker = read_file(skill, kMarker, 64);
    // A text without a marker is taken for a person's own skill and stays.
    if (!marker) return marker.error() == "FileNotFound" && !read_file(skill, kText, 1 << 20);
    return trim(*marker) != kVersion || !read_file(skill, kText, 1 << 20);
}

void install(const Folder& skills, std::string_view name) {
    const auto skill = skills.folder(name, Folder::Mode::any, true);
    if (!skill || !wants_writing(*skill)) return;
    const std::string_view text = asset("skills/" + std::string(name) + ".md");
    // The marker comes last: if the text cannot be written, the next run still sees work to do.
    if (replace_file(*skill, kText, text, {.mode = 0644}))
        (void)replace_file(*skill, kMarker, std::string(kVersion) + "\n", {.mode = 0644});
}

}  // namespace

void install_managed_skills() {
    const auto skills = Folder::open(make_skill_folder());
    if (!skills) return;
    const std::string before = read_file(*skills, kGiven, 64 << 10).value_or("");
    // These views point into `before`, so new names are added to the copy.
    const std::vector<std::string_view> given = split_lines(before);
    std::string now = before;
    for (std::string_view name : kSkills) {
        const bool known = contains(given, name);
        // A check that fails counts as present, so an error is not taken for a removal.
        if (known && !skills->exists(name).value_or(true)) continue;  // a person has removed it
        install(*skills, name);
        if (!known) now.append(name).append("\n");
    }
    if (now != before) (void)replace_file(*skills, kGiven, now, {.mode = 0644});
}

}  // namespace zelk::app
