/*
 * Checks the names, model ids, headers and programs of a connection, and turns an error's name
 * into a sentence for people. The checks return bare error names; fail_at() adds where the value
 * stands and the explanation from the table. A ConfigPath is a chain from the innermost level to
 * the outermost, and only the outermost says whether the entry belongs to a mod.
 */
#include "engine/config/connection_checks.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

#ifndef ZELK_DOCUMENTATION
// A macro and not a constant, because the table below joins it with the string literals around it.
// A build may define its own.
#define ZELK_DOCUMENTATION "https://zelk.example"
#endif

namespace zelk::config {

namespace {

struct Explanation {
    std::string_view error, text;
};
// Searched by the exact error name. An error without an entry here gets an empty explanation.
constexpr Explanation kExplanations[]{
    {"DuplicateField", "another key here names the same thing, perhaps in other letter case; keep one"},
    {"UnknownField", "zelk doesn't know this field; check its spelling or remove it"},
    {"MissingField", "this field is required; add it"},
    {"LimitExceeded", "this is over zelk's limit; make it shorter, or use fewer entries"},
    {"InvalidObject", "this must be a JSON object"},
    {"InvalidProviderId", "a connection's name starts with a letter and uses letters, digits, _, and -"},
    {"ReservedProviderId",
     "gateway, google, codex, and grok are zelk's own providers; give the connection another name"},
    {"InvalidProtocol", "the protocol is openai-chat-completions, openai-responses, or anthropic-messages"},
    {"InvalidBaseUrl", "base_url is an http or https URL with no user, query, or fragment"},
    {"InsecureBaseUrl", "base_url uses https, or http only for localhost, 127.0.0.1, or [::1]"},
    {"InvalidAuth",
     "auth is {\"type\": \"none\"}, {\"type\": \"bearer\", \"env\": \"VARIABLE\"}, or "
     "{\"type\": \"command\", \"command\": [\"program\", \"argument\"]} where program is a bare "
     "name or an absolute path"},
    {"InvalidEnvironmentName",
     "a variable's name uses letters, digits, and _, and does not start with a digit"},
    {"InvalidToolChoiceMode", "tool_choice_mode is omit or send"},
    {"InvalidModelId", "a model id is text with no control characters and no spaces at either end"},
    {"InvalidModelMetadata", "zelk can't use this value; " ZELK_DOCUMENTATION
                             "/docs/configure-zelk/custom-model-connections lists each field"},
    {"InvalidRequestFields", "request fields are a JSON object with non-empty keys, nested at most 16 deep"},
    {"ReservedRequestField", "zelk writes this field itself; remove it"},
    {"InvalidEffortLevel",
     "an effort level's name uses letters, digits, -, _, and ., and is not auto, adaptive, or default"},
    {"InvalidHeader", "a header's value is {\"env\": \"VARIABLE\"}, the environment variable that holds it"},
    {"InvalidHeaderName", "a header's name uses letters, digits, and !#$%&'*+-.^_`|~"},
    {"ReservedHeader", "zelk sets this header itself; remove it"},
    {"InvalidTimeout", "a timeout is a whole number of milliseconds from 1 to 86400000"},
    {"InvalidConnectionOption", "this is true or false"},
};

// The letters of names that need no quotes in a path; connection names and header names build on
// it too.
bool is_plain(char c) { return is_letter(c) || is_digit(c) || c == '_' || c == '-'; }

}  // namespace

std::string_view connection_error_text(std::string_view error, bool of_mod) {
    // Goes before the table, whose text for the same error allows a bare name or an absolute path.
    if (of_mod && error == "InvalidAuth")
        return "auth is {\"type\": \"none\"}, {\"type\": \"bearer\", \"env\": \"VARIABLE\"}, or "
               "{\"type\": \"command\", \"command\": [\"program\", \"argument\"]}; a mod's program must stay "
               "inside the mod";
    auto found = std::ranges::find(kExplanations, error, &Explanation::error);
    return found == std::end(kExplanations) ? std::string_view() : found->text;
}

std::string ConfigPath::text() const {
    std::vector<std::string_view> names;
    // Collects from the innermost level outwards, so the loop below runs backwards to print the
    // outermost first. With more than eight levels the innermost ones are dropped.
    for (const ConfigPath* level = this; level; level = level->parent) names.push_back(level->name);
    std::string out;
    for (size_t i = names.size(), shown = 0; i-- > 0 && shown < 8; ++shown) {
        // Cut to 48 bytes without splitting a character. Whether quotes are needed is decided by
        // the whole name: "a.b" gets them, so that its dot doesn't look like another level.
        std::string_view whole = names[i], part = utf8_prefix(whole, 48);
        bool quote = whole.empty() || !std::ranges::all_of(whole, is_plain);
        if (shown) out += '.';
        if (quote) out += '"';
        // Control characters from the file become '?', so a name can't break the line or steer the
        // terminal where the error is shown.
        for (char c : part) out += (unsigned char)c < 0x20 || c == 0x7f ? '?' : c;
        if (part.size() < whole.size()) out += "…";
        if (quote) out += '"';
    }
    return out;
}

// Walks up to the outermost level, the one that carries of_mod.
std::unexpected<Error> fail_at(const ConfigPath& path, std::string_view error) {
    const ConfigPath* first = &path;
    while (first->parent) first = first->parent;
    return fail(error, path.text() + ": " + std::string(connection_error_text(error, first->of_mod)));
}

// An absolute path is returned as it stands, and so is a bare name, left for the search path. Only
// a relative path with a slash is joined to the mod's folder.
Result<std::string> resolve_program(std::string_view program, std::string_view mod_folder) {
    if (program.empty() || program.contains('\0')) return fail("InvalidProgram");
    if (program[0] == '/') return std::string(program);
    if (!program.contains('/')) {  // found on the search path
        if (!mod_folder.empty() && (program == "." || program == "..")) return fail("InvalidProgram");
        return std::string(program);
    }
    // Without a mod there is no folder that "bin/token" could be relative to. A ".." is refused
    // wherever it stands, so even "bin/../token" fails, though it would stay inside.
    if (mod_folder.empty() || program.ends_with('/') || contains(split(program, '/'), ".."))
        return fail("InvalidProgram");
    std::string path = normal_path(mod_folder, program);
    constexpr size_t kLongest = 4096;
    return path.size() > kLongest ? fail("PathTooLong") : Result<std::string>(std::move(path));
}

// Length is checked first: 65 characters give LimitExceeded even when they are also invalid.
Result<void> check_connection_name(std::string_view name) {
    if (name.size() > 64) return fail("LimitExceeded");
    if (name.empty() || !is_letter(name.front()) || !std::ranges::all_of(name, is_plain))
        return fail("InvalidProviderId");
    // Letter case doesn't matter, so "Codex" is refused like "codex".
    for (std::string_view own : {"gateway", "codex", "grok"})
        if (equal_ignoring_case(name, own)) return fail("ReservedProviderId");
    return {};
}

Result<void> check_model_id(std::string_view id) {
    if (id.size() > 1024) return fail("LimitExceeded");
    // Without the cast, bytes from 0x80 up would be negative where char is signed, and every
    // non-ASCII id would count as having control characters.
    bool control = std::ranges::any_of(id, [](char c) { return (unsigned char)c < 0x20 || c == 0x7f; });
    // A trimmed copy of another length shows that there was space at an end; spaces inside are
    // allowed.
    if (id.empty() || control || trim(id).size() != id.size() || !is_utf8(id)) return fail("InvalidModelId");
    return {};
}

bool is_reserved_header(std::string_view name) {
    for (std::string_view own : {"host", "authorization", "content-type", "content-length", "accept",
                                 "accept-encoding", "user-agent", "connection", "transfer-encoding"})
        if (equal_ignoring_case(name, own)) return true;
    return false;
}

bool is_header_name(std::string_view name) {
    return !name.empty() && std::ranges::all_of(name, [](char c) {
        // is_plain() already covers letters, digits, '_' and '-', so only the other signs are
        // listed.
        return is_plain(c) || std::string_view("!#$%&'*+.^`|~").find(c) != std::string_view::npos;
    });
}

}  // namespace zelk::config
