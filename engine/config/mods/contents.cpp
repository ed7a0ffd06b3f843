/*
 * Lists the skills, profiles and themes that lie in a mod's folder. scan_contents runs list_kind
 * once for each kind, with a function that looks at one name and returns the item or nothing. What
 * doesn't fit is left out without an error, and a kind whose folder is missing or can't be read
 * comes out empty.
 */
#include "engine/config/mods/contents.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/plain_name.h"

namespace zelk::config::mods {
namespace {

constexpr size_t kMostListed = 256;

bool is_file(const Folder& folder, std::string_view name) {
    auto status = folder.status(name);
    return status && S_ISREG(status->st_mode);
}

// `describe` answers what to list for a name, or nothing.
template <typename Item>
Contents::Named<Item> list_kind(const Folder& mod, std::string_view kind, auto describe) {
    Contents::Named<Item> found;
    auto folder = mod.folder(kind);
    auto names = folder ? folder->names() : std::unexpected(folder.error());
    if (!names) return found;
    // Sorted before the cut, so that the same 256 are listed whatever order the folder gives its
    // names in.
    std::ranges::sort(*names);
    for (const std::string& name : *names) {
        std::optional<Item> item = describe(*folder, name);
        if (!item) continue;
        if (found.listed.size() < kMostListed)
            found.listed.push_back(*std::move(item));
        else
            ++found.more;
    }
    // Items can sort differently from their file names: a-b.json comes before a.json, but the
    // theme a comes before a-b.
    std::ranges::sort(found.listed);
    return found;
}

}  // namespace

bool is_profile_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, [](char c) {
        return is_lower(c) || is_digit(c) || c == '-' || c == '_';
    });
}

bool is_theme_name(std::string_view name) {
    // The dot is among the permitted characters, so the two names that stand for folders are
    // excluded by hand.
    return is_plain_name(name, 64, "-.") && name != "." && name != "..";
}

Contents scan_contents(const Folder& mod) {
    Contents contents;
    contents.skills = list_kind<std::string>(
        mod, kSkills, [](const Folder& skills, const std::string& name) -> std::optional<std::string> {
            auto skill = skills.folder(name);
            // The folder must have opened before it's looked into, so the order of these
            // conditions matters.
            if (name.starts_with('.') || !skill || !is_file(*skill, "SKILL.md")) return {};
            return name;
        });
    contents.profiles = list_kind<Contents::Profile>(
        mod, kProfiles,
        [](const Folder& profiles, const std::string& name) -> std::optional<Contents::Profile> {
            auto profile = profiles.folder(name);
            if (!is_profile_name(name) || name == "main" || !profile) return {};
            auto text = read_file(*profile, "profile.json", 64 << 10);
            // A profile.json that is missing, over 64 KiB or not valid doesn't hide the profile:
            // it's still listed, with sets_permission_mode false.
            auto document = text ? json::Document::parse(*std::move(text), {.refuse_duplicates = true})
                                 : std::unexpected(text.error());
            return Contents::Profile{name, document && bool((*document)["permission_mode"])};
        });
    contents.themes = list_kind<std::string>(
        mod, kThemes, [](const Folder& themes, const std::string& name) -> std::optional<std::string> {
            constexpr std::string_view kEnding = ".json";
            if (!name.ends_with(kEnding)) return {};
            std::string theme = name.substr(0, name.size() - kEnding.size());
            return is_theme_name(theme) && is_file(themes, name) ? std::optional(std::move(theme))
                                                                 : std::nullopt;
        });
    return contents;
}

}  // namespace zelk::config::mods
