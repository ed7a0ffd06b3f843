/*
 * Turns the text of a mod.json into a checked Manifest, or into the name of the first rule it
 * breaks. read_manifest loads the file from a mod's folder, maps file errors to manifest errors
 * and hands the text to parse_manifest, which checks size, syntax, field names and then each value
 * in turn. The parsed document moves into the Manifest, so providers and mcp are checked here only
 * for their kind and number of entries, and what is in them is read from there later.
 */
#include "engine/config/mods/manifest.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::config::mods {
namespace {

constexpr size_t kMostManifestBytes = 64 << 10;

struct ManifestWords {
    std::string_view error, text;
};
// Sentences by error name. An error without a row here gets empty text, so a new fail() above or
// below needs a row as well. The limits spelled out in words repeat the numbers in the checks and
// must change together with them.
constexpr ManifestWords kManifestWords[]{
    {"ManifestMissing", "mod.json is missing."},
    {"ManifestIrregular", "mod.json is not a regular file."},
    {"ManifestUnreadable", "could not read mod.json."},
    {"OtherMod", "mod.json names a different mod."},
    {"TooLarge", "mod.json is larger than 64 KiB."},
    {"NotJson", "mod.json is not valid JSON."},
    {"NotObject", "mod.json must hold one JSON object."},
    {"BadName",
     "The mod name uses lowercase letters, digits and hyphens only, does not start with a hyphen, and is at "
     "most 64 characters."},
    {"MissingVersion", "mod.json needs a version."},
    {"BadVersion",
     "The mod version uses letters, digits, dots, plus signs and hyphens only, and is at most 64 "
     "characters."},
    {"BadDescription",
     "The mod description must be plain text of at most 512 bytes, with no control or bidirectional "
     "formatting characters."},
    {"BadProviders", "The mod providers must be an object with at most 32 entries."},
    {"BadMcp", "The mod mcp servers must be an object with at most 32 entries."},
    {"UnknownField", "mod.json has a field zelk does not know."},
    {"MissingName", "mod.json needs a name."}};

// Characters that could make the text look like something else where it is shown.
bool is_misleading(char32_t c) {
    // Tab and newline are below 0x20, so a description is a single line. Besides control
    // characters this covers line and paragraph separators and the marks, embeddings, overrides
    // and isolates that change text direction.
    return c < 0x20 || (c >= 0x7f && c <= 0x9f) || c == 0x61c || c == 0x200e || c == 0x200f ||
           (c >= 0x2028 && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069);
}

bool is_description(const json::Value& value) {
    const auto text = value.string();
    // The UTF-8 check has to pass before the loop, which steps by whole characters. The limit
    // counts bytes, so "é" uses two of the 512.
    if (!text || text->size() > 512 || !is_utf8(*text)) return false;
    for (size_t at = 0; at < text->size();) {
        const Utf8Step next = utf8_step(*text, at);
        if (is_misleading(next.character)) return false;
        at += next.size;
    }
    return true;
}

bool is_version(std::string_view version) {
    return !version.empty() && version.size() <= 64 && std::ranges::all_of(version, [](char c) {
        return is_letter_or_digit(c) || c == '.' || c == '+' || c == '-';
    });
}

}  // namespace

bool is_mod_name(std::string_view name) {
    // The empty check must stay ahead of name[0]. "a-1" and "a-" pass; "-a", "A" and "a_b" do not.
    return !name.empty() && name.size() <= 64 && name[0] != '-' &&
           std::ranges::all_of(name, [](char c) { return is_lower(c) || is_digit(c) || c == '-'; });
}

Result<Manifest> parse_manifest(std::string text) {
    // read_manifest already stops reading at this size, but text from another caller is limited
    // only here. Exactly 65536 bytes pass, 65537 do not.
    if (text.size() > kMostManifestBytes) return fail("TooLarge");
    auto document = json::Document::parse(std::move(text), {.refuse_duplicates = true});
    if (!document) return fail("NotJson");
    const json::Value root = document->root();
    if (!root.is(json::Kind::object)) return fail("NotObject");
    // Comes before the checks for required fields, so {"skills": 1} is an UnknownField and not a
    // MissingName.
    for (auto [key, value] : root.members())
        if (!is_one_of(key, {"name", "version", "description", "providers", "mcp"}))
            return fail("UnknownField");
    auto is_list = [](const json::Value& value) {
        constexpr size_t kMostEntries = 32;
        // An absent field is fine, but an explicit null is a value that is not an object, so it
        // fails.
        return !value || (value.is(json::Kind::object) && value.size() <= kMostEntries);
    };
    if (!root["name"].string()) return fail("MissingName");
    if (!is_mod_name(root["name"].text())) return fail("BadName");
    if (!root["version"].string()) return fail("MissingVersion");
    if (!is_version(root["version"].text())) return fail("BadVersion");
    if (root["description"] && !is_description(root["description"])) return fail("BadDescription");
    if (!is_list(root["providers"])) return fail("BadProviders");
    if (!is_list(root["mcp"])) return fail("BadMcp");
    // Braces evaluate from left to right, so the three strings are copied out before the document
    // they are read from is moved.
    return Manifest{std::string(root["name"].text()), std::string(root["version"].text()),
                    std::string(root["description"].text()), *std::move(document)};
}

Result<Manifest> read_manifest(const Folder& folder, std::string_view expected) {
    auto text = read_file(folder, "mod.json", kMostManifestBytes);
    if (!text) {
        const std::string_view error = text.error().name;
        if (error == "FileNotFound") return fail("ManifestMissing");
        if (error == "StreamTooLong") return fail("TooLarge");
        const bool is_odd = is_one_of(error, {"SymLinkLoop", "DurablePathUnsafe", "NotDir", "IsDir"});
        return fail(is_odd ? "ManifestIrregular" : "ManifestUnreadable");
    }
    Manifest manifest = TRY(parse_manifest(*std::move(text)));
    // An empty expected name accepts whatever valid name the file gives.
    if (!expected.empty() && manifest.name != expected) return fail("OtherMod");
    return manifest;
}

std::string_view manifest_error_text(std::string_view error) {
    const auto found = std::ranges::find(kManifestWords, error, &ManifestWords::error);
    return found == std::end(kManifestWords) ? std::string_view() : found->text;
}

}  // namespace zelk::config::mods
