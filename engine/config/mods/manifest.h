#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"
#include "base/json/json.h"

// A mod is a folder that brings skills, agent profiles, themes, model connections and MCP servers. Its
// mod.json names it, and declares the last two.
namespace zelk::config::mods {

bool is_mod_name(std::string_view name);

struct Manifest {
    std::string name, version, description;
    json::Document document;

    json::Value connections() const { return document["providers"]; }  // absent, or an object
    json::Value servers() const { return document["mcp"]; }
};

// TooLarge, NotJson, NotObject, UnknownField, MissingName, BadName, MissingVersion, BadVersion,
// BadDescription, BadProviders, BadMcp.
Result<Manifest> parse_manifest(std::string text);
// mod.json in a mod's folder, never through a link. Also ManifestMissing, ManifestIrregular (a link or a
// special file), ManifestUnreadable, and OtherMod when another name was expected.
Result<Manifest> read_manifest(const Folder& folder, std::string_view expected = {});
// "mod.json needs a version."; empty for an error of something else.
std::string_view manifest_error_text(std::string_view error);

}  // namespace zelk::config::mods
