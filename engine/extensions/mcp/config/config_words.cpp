/*
 * Turns faults, problems and error names into sentences for a person. describe handles a
 * ConfigProblem: it picks the label of the file, then words by kind, and takes reasons from the
 * tables or from file_reason. Errors have two ways in: words_for_config_error goes by the name
 * alone, while words_for_file_error also has a path and looks at the disk when the name doesn't
 * tell enough. Text that comes from a file, such as a server's name or a link's target, is mostly
 * cut to a length and made printable first.
 */
#include "engine/extensions/mcp/config/config_words.h"

#include <fmt/core.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"

namespace zelk::extensions::mcp {
namespace {

using Kind = ConfigProblem::Kind;

// Each is a clause without a full stop, since describe puts it between "was skipped: " and the
// closing ".". A new EntryFault needs its words here, as words_for looks nowhere else.
constexpr auto kFaultWords = enum_words<EntryFault>({
    {EntryFault::not_object, "it isn't a JSON object"},
    {EntryFault::url_without_type, "it has a \"url\" but no \"type\"; add \"type\": \"http\""},
    {EntryFault::command, "it needs a \"command\", with any \"args\" as strings"},
    {EntryFault::type, "its \"type\" isn't valid"},
    {EntryFault::url, "its \"url\" isn't valid"},
    {EntryFault::url_insecure, "zelk uses plain http only for localhost, 127.0.0.1 and [::1]; use https"},
    {EntryFault::url_credentials, "its \"url\" has a user name or password in it; remove it"},
    {EntryFault::url_fragment, "its \"url\" has a #fragment; remove it"},
    {EntryFault::url_space_or_control,
     "its \"url\" has a space or control character in it; remove it, or write a space as %20"},
    {EntryFault::url_no_host, "its \"url\" has no host name"},
    {EntryFault::url_scheme, "its \"url\" must start with https:// (or http:// for localhost)"},
    {EntryFault::headers, "its \"headers\" isn't valid"},
    {EntryFault::authorization,
     "zelk won't send its Authorization header; put the token in \"bearer_token_env\", or sign in with "
     "login"},
    {EntryFault::oauth, "its \"oauth\" isn't valid"},
    {EntryFault::env, "its \"env\" isn't valid"},
    {EntryFault::bearer_token_env, "its \"bearer_token_env\" isn't valid"},
    {EntryFault::enabled, "its \"enabled\" isn't valid"},
    {EntryFault::shared, "its \"shared\" isn't valid"},
    {EntryFault::required, "its \"required\" isn't valid"},
    {EntryFault::startup_timeout_ms, "its \"startup_timeout_ms\" isn't valid"},
    {EntryFault::operation_timeout_ms, "its \"operation_timeout_ms\" isn't valid"},
    {EntryFault::restart_limit, "its \"restart_limit\" isn't valid"},
    {EntryFault::variable, "a ${...} in it isn't valid"},
    {EntryFault::name, "its name has a character zelk won't print"},
    {EntryFault::other, "zelk can't read it"},
    {EntryFault::empty_name, "its name cannot be empty"},
    {EntryFault::program_too_long, "its \"command\" is too long"},
    {EntryFault::program_outside, "its \"command\" must stay inside the mod"},
});

// Plain names for kinds that have no sentence of their own in describe, such as
// environment_expansion_limit_exceeded.
constexpr auto kKindNames = enum_words<Kind>({
    {Kind::invalid_json, "invalid_json"},
    {Kind::root_must_be_object, "root_must_be_object"},
    {Kind::servers_must_be_object, "servers_must_be_object"},
    {Kind::invalid_entry, "invalid_entry"},
    {Kind::missing_environment_variable, "missing_environment_variable"},
    {Kind::environment_expansion_limit_exceeded, "environment_expansion_limit_exceeded"},
    {Kind::approved_rejected_overlap, "approved_rejected_overlap"},
    {Kind::ignored_alias, "ignored_alias"},
    {Kind::ignored_key, "ignored_key"},
    {Kind::misspelled_key, "misspelled_key"},
    {Kind::mod_clash, "mod_clash"},
});

constexpr size_t kNameBytes = 160, kVariableBytes = 128, kLinkBytes = 240;

// The empty text becomes "unknown", so a sentence never has a bare '' where a name belongs.
std::string shown(std::string_view text, size_t bytes) {
    return text.empty() ? "unknown" : cut_printable(text, bytes);
}

// Why a whole file was skipped, again as a clause for describe to finish. The kinds not listed
// rest on file_fault, which load_servers fills for a project file it couldn't read.
std::string file_reason(const ConfigProblem& problem) {
    switch (problem.kind) {
        case Kind::invalid_json: return "it isn't valid JSON (" + problem.json_fault + ")";
        case Kind::root_must_be_object: return "it isn't a JSON object";
        case Kind::servers_must_be_object:
            return fmt::format("its \"{}\" isn't a JSON object",
                               problem.source == Source::project ? "mcpServers" : "mcp");
        default: return std::string(problem.file_fault.empty() ? "zelk can't read it" : problem.file_fault);
    }
}

}  // namespace

std::string_view words_for(EntryFault fault) { return kFaultWords[fault]; }

// A mod's name goes before the source, so a problem with a mod set is always placed in that mod's
// mod.json.
std::string config_file_label(Source source, std::string_view mod) {
    if (!mod.empty()) return fmt::format("{}/mods/{}/mod.json", state_folder_label(), shown(mod, kNameBytes));
    if (source == Source::project) return ".mcp.json";
    return fmt::format("{}/mcp.json", state_folder_label());
}

// The kinds with sentences of their own return from the switch. The rest go on below, where an
// empty server name means that the whole file was skipped and not one entry.
std::string describe(const ConfigProblem& problem) {
    const std::string label = config_file_label(problem.source, problem.mod);
    const std::string name = shown(problem.server, kNameBytes);
    auto skipped = [&](std::string_view why) {
        return fmt::format("{} server '{}' was skipped: {}.", label, name, why);
    };
    switch (problem.kind) {
        case Kind::misspelled_key:
            if (!problem.key)
                return "the profile has a key that looks like a misspelling of its servers key.";
            return fmt::format("{}: {}.", label, describe(*problem.key));
        case Kind::ignored_key:
            return fmt::format("{} server '{}' sets \"{}\", which zelk ignores; remove it.", label, name,
                               problem.variable);
        case Kind::missing_environment_variable: {
            const std::string variable = shown(problem.variable, kVariableBytes);
            // In a format string doubled braces stand for single ones, so for TOKEN the end reads
            // "${TOKEN:-default}". The variable is therefore passed twice: once for its name, once
            // for the advice.
            return fmt::format(
                "{} server '{}' field {} requires environment variable '{}'; set it or use "
                "${{{}:-default}}.",
                label, name, problem.field.empty() ? "value" : problem.field, variable, variable);
        }
        case Kind::mod_clash:
            return fmt::format("MCP server '{}' is defined by multiple mods ({}), so neither loads.", name,
                               problem.variable.empty() ? "multiple mods" : problem.variable);
        case Kind::ignored_alias:
            return skipped(
                "the file has both \"mcp\" and \"mcpServers\", and zelk reads only \"mcp\"; merge "
                "them into one");
        default: break;
    }
    // Must come before the test for invalid_entry: load_servers uses that same kind, without a
    // server, for a project file that can't be read.
    if (problem.server.empty())
        return fmt::format("{} was skipped: {}, so zelk loads none of its servers.", label,
                           file_reason(problem));
    // The fault is optional, so a problem that lacks one still gets words: "zelk can't read it".
    if (problem.kind == Kind::invalid_entry)
        return skipped(words_for(problem.fault.value_or(EntryFault::other)));
    return skipped(kKindNames[problem.kind]);
}

std::string words_for_config_error(const Error& error) {
    // Names are matched whole, and this table is asked first. Timeout and LockBusy share their
    // words, because for the person both mean to try again.
    static constexpr std::pair<std::string_view, std::string_view> kWords[] = {
        {"AccessDenied", "permission denied"},
        {"OutOfMemory", "out of memory"},
        {"CurrentFolderGone", "the folder you are in is gone; go to another one"},
        {"SymLinkLoop",
         "an MCP config file is a link that loops or passes through too many links; replace it with a plain "
         "file"},
        {"DurablePathUnsafe", "an MCP config file isn't a plain file; replace it with one"},
        {"Timeout", "another zelk is changing the MCP config; try again"},
        {"LockBusy", "another zelk is changing the MCP config; try again"},
        {"Unreadable", "the file isn't valid JSON, or repeats a key; fix it by hand first"},
        {"HomeNotSet", "HOME is not set to an absolute path"},
        {"StreamTooLong", "an MCP config file is over 1 MB, the most zelk reads; make it smaller"},
        {"Exists", "that name is already in the file; remove it first"},
        {"NotAnObject", "the file's servers aren't a JSON object; fix it by hand first"},
        {"BothKeys", "the file has both \"mcp\" and \"mcpServers\"; merge them into one"},
        {"ApprovalsUnreadable", "mcp-approved.json, beside your settings, can't be read; mend or remove it"},
        {"TooDeep", "the file is nested more than 64 levels deep; flatten it by hand first"},
    };
    for (auto [name, words] : kWords)
        if (error == name) return std::string(words);
    // Names outside the table that don't start with McpConfig get the general notice. Those below
    // are known to be about the user's mcp.json, so their sentences can start with its label.
    if (!error.name.starts_with("McpConfig")) return error_notice(error.name);
    const std::string file = config_file_label(Source::user);
    // The text is the clause json_fault made when parsing, for example: "a" stands there twice.
    if (error == "McpConfigInvalidJson") return file + " isn't valid JSON: " + error.text;
    if (error == "McpConfigNotPlainFile") return file + " isn't a plain file; replace it with one";
    if (error == "McpConfigLinkLoop")
        return file + " is a link that loops or passes through too many links; replace it with a plain file";
    if (error == "McpConfigTooLarge") return file + " is over 1 MB, the most zelk reads; make it smaller";
    return file + " has a server entry zelk can't read";
}

// These sentences start with "it", so the caller has to name the file first. Where the disk must
// be asked, it shows the path as it is now, which may differ from when the error arose.
std::string words_for_file_error(std::string_view error, const std::string& path) {
    if (error == "SymLinkLoop")
        return "it is a link that loops or passes through too many links; replace it with a plain file";
    if (error == "StreamTooLong") return "it is over 1 MB, the most zelk reads; make it smaller";
    // Only these two names leave open whether the path is a link, a file with a second hard link
    // or something else. For the others the name is enough.
    if (error != "DurablePathUnsafe" && error != "Linked") return words_for_config_error(Error{error, {}});
    char target[4096];
    const ssize_t length = ::readlink(path.c_str(), target, sizeof target);
    // readlink fails for what isn't a link, and it writes no closing zero, so the length is needed
    // to bound the text. A result that fills the whole buffer may be cut short; it isn't shown,
    // and the path then falls through to the last sentence.
    if (length > 0 && static_cast<size_t>(length) < sizeof target) {
        // The target is shown as the link stores it, so a relative one stays relative. White space
        // is folded before the cut, so a line break in it can't split the sentence.
        const std::string link = cut_printable(
            collapse_white_space(std::string_view(target, static_cast<size_t>(length))), kLinkBytes);
        return fmt::format("it's a link to {}, and zelk edits only a plain file; edit {}", link, link);
    }
    struct stat status;
    // lstat looks at the path itself; stat would follow a link and report on its target. If even
    // this fails, there is nothing more to learn, and the error's name has to do.
    if (::lstat(path.c_str(), &status) != 0) return words_for_config_error(Error{error, {}});
    // Being a regular file, it can't have been turned down for its type, so the words give the
    // other reason, a second hard link.
    if (S_ISREG(status.st_mode))
        return "it has another hard link, and zelk edits only a plain file; edit it by hand";
    return "it isn't a plain file; replace it with one";
}

}  // namespace zelk::extensions::mcp
